#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/Thread.h"
#include "records/MarketRequestRecords.h"

namespace kestro {

// Is given a list of instruments that was asked for.
class ISecurityListNotifiable {
 public:
  virtual void OnSecurityList(const TSecurityAssetIDList& List, const SecurityList& Request) = 0;

 protected:
  ~ISecurityListNotifiable() = default;
};

// The list of a type with an identifier of its own, as an earlier run has stored it. Nothing when there is
// none, or when it is too old.
std::optional<TSecurityAssetIDList> LoadSecurityList(TSecurityListType slType, std::string_view strID);

// Lists of instruments: what is known is handed out at once, everything else is asked of the market-data
// server, once. On the connector thread.
class TSecurityListManager final {
 public:
  TSecurityListManager();
  ~TSecurityListManager();
  TSecurityListManager(const TSecurityListManager&) = delete;
  TSecurityListManager& operator=(const TSecurityListManager&) = delete;

  // The requester must stay until it has the list, or leave.
  void RequestSecurityList(ISecurityListNotifiable* Requester, const SecurityList& Request);
  void RemoveSubscriber(const ISecurityListNotifiable* Requester);
  // Null when they are not known.
  const TSecurityAssetIDList* TryGetAllTickers(uint8_t nBolsa) const;
  bool MarkFirstRequest(uint8_t nBolsa, const std::string& strTicker);  // true once for each ticker

 private:
  using TKey = std::pair<TSecurityListType, std::string>;
  struct TPendingResult {
    SecurityList Asked;  // of the server
    SecurityList Request;
    ISecurityListNotifiable* Requester = nullptr;
  };

  void AddResult(TResultSecurityList Result);
  TSecurityAssetIDList* FindList(const SecurityList& Request);
  TSecurityAssetIDList& JoinMarrowick();
  TSecurityListType TypeToAsk(const SecurityList& Request) const;

  std::map<TKey, TSecurityAssetIDList> m_dctLists;  // empty ones are still to come
  std::set<std::pair<uint8_t, std::string>> m_FirstRequests;
  std::vector<TPendingResult> m_lstPending;
  platform::Window m_Window;  // for the server's answers
};

}  // namespace kestro
