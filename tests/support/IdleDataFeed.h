/*
 * Stands in for the data feed with methods that open no connection and keep nothing. Logins,
 * requests and messages end where they arrive, so no answer or state change follows from them.
 * Queries give the zero or empty value of their type, apart from ServerFileUpdate and
 * IsKrellLogged, which say true. Since there is no shared state, related answers do not follow
 * each other, and a test has to override together those that must agree.
 */
#pragma once

#include "datafeed/IDataFeedManager.h"

namespace kestro::test {

// A data feed that does nothing, for tests to override what they look at.
class TIdleDataFeed : public IDataFeedManager {
 public:
  void DoFirstLogin(const LoginRec&) override {}
  void DoFullLogin(const LoginRec&) override {}
  void DoChangeLogin(const LoginRec&) override {}
  void DoHardLogin() override {}
  void RequestNewToken() override {}
  void NewToken(const TSecretText&) override {}
  void DoLoginSSO(const TSSOInfo&) override {}
  void ResetTokenSSO() override {}
  void SetBypassRetry(bool) override {}
  void ChangePassword(const PasswordRec&) override {}
  void RecoverPassword(const PasswordRec&) override {}
  void SendLogout(bool) override {}
  bool AnyClientLogged() const override { return {}; }
  bool GetHardLogout() const override { return {}; }
  void SetExchanges(const TServerExchanges&) override {}
  TServerExchanges GetExchanges() const override { return {}; }
  // Gives an empty record for any exchange instead of failing, while HasExchange says false for
  // the same one.
  TServerExchangeRec GetExchange(uint8_t) const override { return {}; }
  bool HasExchange(uint8_t) const override { return {}; }
  bool IsLumeranConnected(uint8_t) const override { return {}; }
  bool IsExchangeConnected(uint8_t) const override { return {}; }
  int32_t GetLumeranConnectionCount() const override { return {}; }
  uint8_t GetLumeranConnectionState() const override { return {}; }
  std::string GetLumeranConnectionHint(std::string_view) const override { return {}; }
  void DisconnnectLumeran(int32_t) override {}
  void ChangePrimaryLumeran(int32_t) override {}
  bool IsLumeranServerInUse(const ICustomClient*, std::string_view, std::string_view,
                            std::string_view) const override {
    return {};
  }
  void StartDataRequest(BrevantiServiceType, const TServerExchanges&) override {}
  void AddExchangeTimeZoneOffset(uint8_t, int32_t) override {}
  std::string GetInfoAddress() const override { return {}; }
  std::string GetKrellAddress() const override { return {}; }
  std::string GetLumeranAddress() const override { return {}; }
  std::string GetLumeranReplayAddress() const override { return {}; }
  std::string GetLumeranRTAddress() const override { return {}; }
  std::string GetServerAddressInfo() const override { return {}; }
  void SetServerAddress(std::string_view) override {}
  void ConnectService(BrevantiServiceType) override {}
  void DisconnnectService(BrevantiServiceType) override {}
  void ReconnectService(BrevantiServiceType) override {}
  void ConnectReplayService(uint8_t) override {}
  void ForceConnectService(TConnectionMode) override {}
  TConnectionMode GetConnectionMode() const override { return {}; }
  // The call is dropped without being made, so a caller that waits for its effect waits in vain
  // unless a test overrides this.
  void RequestFromLumeran(const TServerRequest&, TLumeranCall) override {}
  void TellLumeran(const TServerRequest&, const TLumeranCall&) override {}
  // False every time, since RequestFromLumeran keeps nothing that could be cancelled.
  bool CancelPendingRequest(const TServerRequest&) override { return {}; }
  void TellAllLumerans(const TLumeranCall&) override {}
  void TellInfo(platform::Message) override {}
  // Reports that the message was not taken, even though IsKrellLogged says true. A test of sending
  // overrides this one.
  bool TellKrell(platform::Message) override { return {}; }
  void InitializeServices() override {}
  void Start() override {}
  void Release() override {}
  // Returns at once, as Start() sets nothing going.
  void WaitFor() override {}
  void SetHasRoteamento(bool) override {}
  // Answers with the zero value of the state, not with the state found in the record.
  TConnectionState ConnectionStateChanged(const ConnectionStateRec&) override { return {}; }
  bool ServerFileUpdate(BrevantiServiceType, std::vector<std::string>) override { return true; }
  void ConfigureProxy() override {}
  void LogSocketsRcvBytes() const override {}
  // Leaves the three flags as they are, so the caller has to set them before the call or it reads
  // values that were never written.
  void GetThreadStatus(bool&, bool&, bool&) const override {}
  platform::WindowId GetWndHandle() const override { return {}; }
  IPingManager* GetPing() const override { return {}; }
  bool GetInfoReady() const override { return {}; }
  bool HasKrellClient() const override { return {}; }
  TConnectionState GetLumeranState() const override { return {}; }
  TConnectionState GetKrellState() const override { return {}; }
  // Fixed, and not derived from GetKrellState, which stays at its zero value.
  bool IsKrellLogged() const override { return true; }
  TConnectionState GetInfoState() const override { return {}; }

 protected:
  ~TIdleDataFeed() = default;
};

}  // namespace kestro::test
