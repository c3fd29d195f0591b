#pragma once

#include <string_view>

#include "net/ClientDataTypesU.h"
#include "records/LoginRecords.h"

namespace kestro {

// Who logs in, and where. The Info server comes first; the others follow once it has accepted the user.
class IDataFeedLogin {
 public:
  virtual void DoFirstLogin(const LoginRec& login) = 0;   // at the Info server
  virtual void DoFullLogin(const LoginRec& login) = 0;    // then at the market-data and routing servers
  virtual void DoChangeLogin(const LoginRec& login) = 0;  // these log in anew, as somebody else
  virtual void DoHardLogin() = 0;                         // ends the sessions that the user has elsewhere

  // Asks the Info server for a new market-data token.
  virtual void RequestNewToken() = 0;
  // Hands a new token to the market-data clients.
  virtual void NewToken(const TSecretText& a_strToken) = 0;

  virtual void DoLoginSSO(const TSSOInfo& infoSSO) = 0;
  virtual void ResetTokenSSO() = 0;
  virtual void SetBypassRetry(bool bRetry) = 0;
  virtual void ChangePassword(const PasswordRec& request) = 0;
  virtual void RecoverPassword(const PasswordRec& request) = 0;

  virtual void SendLogout(bool a_bCloseSocket) = 0;
  virtual bool AnyClientLogged() const = 0;
  virtual bool GetHardLogout() const = 0;  // some server has sent the user away

 protected:
  ~IDataFeedLogin() = default;
};

}  // namespace kestro
