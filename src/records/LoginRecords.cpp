#include "records/LoginRecords.h"

#include "core/Text.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

std::string LoginTypeToString(TLoginType type) {
  constexpr TCodeName kNames[] = {{0, "User Email"},       {1, "Document"},       {100, "Generic"},
                                  {102, "Facebook"},       {103, "Google"},       {104, "Apple"},
                                  {105, "Facebook Token"}, {106, "Google Token"}, {107, "SSO Token"},
                                  {255, "Unknown"}};
  return CodeToName(kNames, type, "");
}

std::string LoginTypeToProviderCode(TLoginType type) {
  constexpr TCodeName kCodes[] = {{103, "1"}, {104, "2"}, {106, "1"}};
  return CodeToName(kCodes, type, "");
}

std::string BrevantiServiceTypeToString(BrevantiServiceType service) {
  constexpr TCodeName kNames[] = {
      {0, "Lumeran"}, {13, "LumeranReplay"}, {19, "Krell"}, {20, "Info"}, {255, "Unknown"}};
  return CodeToName(kNames, service, "");
}

std::string HashingAlgorithmToString(THashingAlgorithmType type) {
  constexpr TCodeName kNames[] = {{0, "Brevanti"}, {1, "Halvik"}};
  return CodeToName(kNames, type);
}

const TSecretText& LoginRec::GetPassword() const {
  return arPassword[0].empty() ? arPassword[1] : arPassword[0];
}

std::string LoginRec::GetUserIdentifier() const { return LowerCase(Trim(strLogin)); }

std::string LoginRec::ToString() const {
  std::string text =
      RecordText(" LoginType=", LoginTypeToString(bxtLoginType), " UserLen=", TextLength(strLogin),
                 " SSOTokenLen=", TextLength(strTokenSSO.Reveal()),
                 " TokenLen=", TextLength(strToken.Reveal()), " Expiration=", DateToLogString(dtExpiration),
                 " 2FALen=", TextLength(str2FAPin.Reveal()), " 2FAResend=", bReqResendPin);
  for (size_t slot = 0; slot < arPassword.size(); ++slot) {
    text += RecordText(" ", HashingAlgorithmToString(static_cast<THashingAlgorithmType>(slot)),
                       " Len=", TextLength(arPassword[slot].Reveal()));
  }
  return text;
}

TLoginType LoginRec::GuessLoginType(std::string_view login) {
  return login.find('@') != login.npos ? TLoginType::UserEmail : TLoginType::Document;
}

}  // namespace kestro
