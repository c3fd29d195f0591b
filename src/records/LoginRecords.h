#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "logging/LogU.h"
#include "records/CodeTable.h"

namespace kestro {

enum class TLoginType : uint8_t {
  UserEmail = 0,
  Document = 1,
  Generic = 100,
  Facebook = 102,
  Google,
  Apple,
  FacebookToken,
  GoogleToken,
  SSOToken,
  Unknown = 255
};
std::string LoginTypeToString(TLoginType type);
// The "provider" of a sign-in request; empty for kinds that have none.
std::string LoginTypeToProviderCode(TLoginType type);

std::string BrevantiServiceTypeToString(BrevantiServiceType service);

KESTRO_CODES(TPlatform, Desktop, MobileIOS, MobileAndroid, Web, MobileIOSBig, MobileAndroidBig, DesktopMac,
             PluginBookmap);
inline std::string PlatformToString(TPlatform platform) { return CodeToName(platform); }

// Whose form of password digest.
enum class THashingAlgorithmType : uint8_t { hatBrevanti, hatHalvik };
std::string HashingAlgorithmToString(THashingAlgorithmType type);

// Who logs in, and with what. Holds secrets, never the password itself: hand it on, but show and store only
// ToString(), which tells lengths.
struct LoginRec {
  TLoginType bxtLoginType = TLoginType::Unknown;
  std::string strLogin;
  std::array<TSecretText, 2> arPassword;  // digests, by THashingAlgorithmType
  TSecretText strTokenSSO;
  TSecretText strToken;
  TSecretText strIdToken;
  TDateTime dtExpiration = 0;  // of the token
  TSecretText str2FAPin;
  bool bReqResendPin = false;
  TPlatform paPlatform = TPlatform::Desktop;

  void Clear() { *this = {}; }
  void ClearPassword() { arPassword = {}; }
  bool HasPassword() const { return !GetPassword().empty(); }
  const TSecretText& GetPassword() const;  // the first digest there is
  // One text for each user, the same in every session. Empty for a login without a name.
  std::string GetUserIdentifier() const;
  std::string ToString() const;

  static bool SamePassword(const LoginRec& a, const LoginRec& b) { return a.arPassword == b.arPassword; }
  static TLoginType GuessLoginType(std::string_view login);
};

}  // namespace kestro
