#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "core/WindowMessages.h"
#include "net/CustomClientU.h"

namespace kestro {

// The exchanges that one staging server serves together with this one; none when there is no such server.
TServerExchanges FindExchangeGroup(const TServerExchangeRec& exchange);

// What every market-data client offers to the data feed, which makes one for each group of exchanges.
class TCustomLumeranClient : public TCustomClient {
 public:
  using TCustomClient::TCustomClient;

  bool IsReplayClient() const { return GetServiceType() == BrevantiServiceType::Replay; }
  bool AcceptsAnyServer() const override { return GetExchanges().empty(); }
  bool MatchExchanges(const TServerExchanges& a_arExchanges) const;  // serves exactly these
  void SetHardLogin() { Request(WM_SET_HARD_LOGIN); }
  void NewToken(const TSecretText& a_strToken) { Request(WM_NEW_TOKEN, a_strToken); }

  std::atomic<bool> m_bPrimary{false};  // feeds the server clock
  std::atomic<bool> m_bActive{false};   // of a replay client: a replay is under way
};

}  // namespace kestro
