#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "logging/LogU.h"
#include "platform/Socket.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"

// Records and codes that server clients, protocol processors, the login manager and the data feed exchange.
namespace kestro {

// Why a connection was closed.
enum class TCloseReasonType : uint8_t {
  crUnknown = 0,
  crBuildSocket = 1,
  crExecute = 2,  // the client logs out
  crHandleLumeranConnect = 3,
  crReconnectPing = 4,
  crReconnectConnection = 5,
  crReconnectHistoricTimer = 6,
  crFWSocketDataAvaiable = 7,
  crProcessNewTrade = 8,
  crProcessNewDailySignal = 9,
  crProcessNewAgentTrade = 10,
  crOrderTimeout = 11,
  crProcessFullTinyBook = 12,
  crProcessFullOfferBook = 13,
  crProcessFullPriceBook = 14,
  crProcessBookOffer = 15,
  crProcessBookPrice = 16,
  crBufferCorrupted = 17,
  crBufferException = 18,
  crFWSocketClosed = 19,
  crDisconnectAlive = 20,
};
std::string CloseReasonToStr(TCloseReasonType reason);

// Which set of servers a client uses.
enum class TConnectionMode : uint8_t { cmDefault = 0, cmForceProduction = 1, cmForceStaging = 2 };
std::string ConnectionModeToStr(TConnectionMode mode);

KESTRO_CODES(TConnectionState, csDisconnected, csConnecting, csConnectedWaiting, csConnectedNotLogged,
             csConnectedLogged);
std::string ConnectionStateToStr(TConnectionState state);
// What users read of a state: nothing, as this library gives states no captions.
inline std::string ConnectionStateToStrNoLock(TConnectionState state) {
  return state <= TConnectionState::csConnectedLogged ? "" : "ConnectionStateError";
}

std::string SocketStateToStr(platform::SocketState state);

// Of a data service that travels on a connection.
enum class TServiceConnectionStatus : uint8_t {
  scsDisconnected = 0,
  scsConnecting = 1,
  scsConnected = 2,
  scsServiceDisconnected = 3,
  scsServiceConnecting = 4,
  scsServiceConnected = 5,
};
std::string ConnectionStatusToStr(TServiceConnectionStatus status);

// How a login ended, as the servers say it.
enum class TLoginResultType : uint8_t {
  OK = 0,
  Error = 4,
  Relogin = 6,
  MultipleAcc = 7,
  BlockedPass = 8,
  InvalidPass = 9,
  ValidationOK = 10,
  WrongService = 11,
  ExpiredPass = 12,
  WrongPass = 14,
  ConnError = 16,
  BlockedVersion = 17,
  ImproperAuth = 18,
  InvalidToken = 19,
  ExpiredToken = 20,
  TwoFactor = 22,
  WrongPIN = 23,
  WrongToken = 24,
  UnsafeConnection = 28,
  None = 255,
};
std::string LoginResultToStr(TLoginResultType result);
// Whether only the user can help: the same login would be refused again and again, and block the account.
bool NeedsNewLogin(TLoginResultType result);
std::string LoginAnswerToStr(uint8_t answer);  // of a server's logout answer

enum class TCharSet : uint8_t { csNumbers = 0, csNumbersAndLetters = 1 };  // of a two-factor PIN

// One exchange that a server serves or a client asks for. Lists are stored and hashed as packed triples.
struct TServerExchangeRec {
  uint8_t nExchange = 0;
  uint8_t nFeedType = 0;  // 1 real time, 2 delayed
  uint8_t nAssetType = 0;

  bool operator==(const TServerExchangeRec&) const = default;
  bool IsDelayed() const { return nFeedType == 2; }
  std::string ToString() const;  // "B,1,0"
  // Reads "66,1,0"; a missing part leaves its field alone. Throws for a part that is no number.
  void FromString(std::string_view text);
};
static_assert(sizeof(TServerExchangeRec) == 3);

using TServerExchanges = std::vector<TServerExchangeRec>;

struct TServerExchangeHash {
  size_t operator()(const TServerExchangeRec& value) const {
    return size_t{value.nExchange} << 16 | size_t{value.nFeedType} << 8 | value.nAssetType;
  }
};

bool HasServerExchange(std::span<const TServerExchangeRec> exchanges, uint8_t exchange);
// The first entry of the exchange; without one, its real-time feed.
TServerExchangeRec FindServerExchange(std::span<const TServerExchangeRec> exchanges, uint8_t exchange);
bool IsServerExchangeFeedType2(std::span<const TServerExchangeRec> exchanges, uint8_t exchange);
// An empty list stands for every exchange.
bool ContainsServerExchangeRec(std::span<const TServerExchangeRec> exchanges, const TServerExchangeRec& item);
// Here an empty list has nothing in common with any other.
bool IntersectsServerExchanges(std::span<const TServerExchangeRec> a, std::span<const TServerExchangeRec> b);
// Adds what is missing. To an empty list nothing is added, since it holds everything already.
void AddServerExchanges(TServerExchanges& exchanges, std::span<const TServerExchangeRec> added);
std::string ServerExchangeCodesToStr(std::span<const TServerExchangeRec> exchanges);  // "B, F"
std::string ServerExchangesToStr(std::span<const TServerExchangeRec> exchanges);      // "B,1,0;F,1,0"

// A change of a connection's state, for the login manager (WM_CONNECTION_STATE).
struct ConnectionStateRec {
  std::string strServer;  // the address when known
  TConnectionState csState = TConnectionState::csDisconnected;
  BrevantiServiceType nstClient = BrevantiServiceType::Lumeran;
  int32_t nClientIndex = -1;  // -1 where a service has one client
  TServerExchanges arExchanges;
};

struct LoginInfoType {
  TLoginResultType LoginResult = TLoginResultType::OK;
  std::string strMessage;
  uint8_t nQtd2FA = 0;  // characters of the two-factor PIN
  TCharSet csValidCharSet = TCharSet::csNumbers;
  TSecretText strToken;
  bool bBypassRetry = false;
  bool bHardLogout = false;
  uint8_t nCurrency = 0;
  TServerExchanges arExchanges;  // granted to the session
};

struct TLoginFailRec {
  TLoginResultType actResult = TLoginResultType::OK;
  BrevantiServiceType nstService = BrevantiServiceType::Lumeran;
  int32_t nClientIndex = -1;
  bool bWasLogged = false;
  bool bLogged = false;
  bool bHardLogout = false;
  bool bHardLogin = false;
};

// Asks for a new password, or for the recovery of a lost one.
struct PasswordRec {
  uint8_t bxtLoginType = 255;
  std::string strLogin;
  std::string strConfirmation;
  TSecretText strPassword;
  TSecretText strNewPassword;
};

struct THardLogoutRec {
  BrevantiServiceType nstService = BrevantiServiceType::Lumeran;
  int32_t nClientIndex = -1;
  TLoginResultType actResult = TLoginResultType::OK;
  std::string strMessage;
};

struct TSSOInfo {
  TSecretText strCode;
  std::string strUrlCallback;
  TSecretText strCodeVerifier;
};

struct TAssetIDTranslation {
  TAssetIdentifier OriginalAssetID;
  TAssetIdentifier TranslatedAssetID;
  int32_t nReplayID = 0;
};

// Version of a data file that a server sends: the first line of the file, "//05/03/2024 14:07:09.250,br".
struct TServerVersion {
  TDateTime dtVersion = 0;
  std::string strMultiRegionID;

  bool operator==(const TServerVersion&) const = default;
  // False, and an empty version, for any other line.
  static bool TryParse(std::string_view a_strLine, TServerVersion& a_svVersion);
};

// A list of servers as the Info server has sent it, for the files thread to keep (WM_SERVER_FILE_UPDATE).
struct TServerFileUpdateRec {
  TConnectionMode Mode = TConnectionMode::cmDefault;
  BrevantiServiceType Service = BrevantiServiceType::Unknown;
  std::vector<std::string> Lines;
};

}  // namespace kestro
