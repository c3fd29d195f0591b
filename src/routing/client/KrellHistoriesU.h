#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/KestroTimerU.h"
#include "records/KrellOrderRecords.h"
#include "routing/client/KrellPendingMessagesU.h"

namespace kestro {

class IKrellSession;

// After a login thousands of accounts want their histories. These queues let only a few downloads run at a
// time and start the next one when one has ended. They live on the thread of the routing connection.

// Order histories. One that stalls makes room for others, and is asked for again later.
class TKrellOrderHistories final {
 public:
  explicit TKrellOrderHistories(IKrellSession& session);

  void RequestOrderHistory(KrellOrderHistoryRec History);
  void IncreaseHistoryPriority(TBrokerID nBrokerID, std::string_view strAccount);
  void RemoveHistoryRequest(TBrokerID nBrokerID,
                            std::string_view strAccount);  // no account: all of the broker
  void RequestNextOrderHistory();                          // as many as may run
  void Clear();                                            // of the connection before
  void StopTimer() { m_tmrOrderHistoryTimeout.SetEnabled(false); }

  // From the decoder
  void OrderHistoryPacketReceived();  // a part of one has come: none stalls
  struct TEnded {
    bool bFound = false;
    bool bHistory = false;  // as it was asked for
  };
  TEnded OrderHistoryReceived(TBrokerID nBrokerID, std::string_view strAccount, TMessageID nMessageID);
  // The window of the account's download, if there is one.
  void GetOrderHistoryDates(TBrokerID nBrokerID, std::string_view strAccount, TDateTime& dtStart,
                            TDateTime& dtEnd) const;

  static constexpr size_t kMostDownloads = 10;
  uint32_t m_nStallLimit = 90'000;      // milliseconds without any progress
  int64_t m_nGiveUpPause = 5 * 60'000;  // after the third try

 private:
  struct TRequestEntry {
    KrellOrderHistoryRec Request;
    int64_t nTimeSent = 0;  // HighResNowNs
    uint32_t nTryCount = 0;

    bool IsFor(TBrokerID nBrokerID, std::string_view strAccount) const {
      return Request.nBrokerID == nBrokerID && Request.strAccountID == strAccount;
    }
    std::string Describe(std::string_view strAccountLabel = " Conta=") const;
  };
  using TEntries = std::deque<TRequestEntry>;

  bool CanRetry(const TRequestEntry& entry) const;
  TEntries::iterator FindRetry();
  void SendEntry(TRequestEntry entry, bool isRetry);
  void OnOrderHistoryTimeout();
  void UpdateTimer();

  IKrellSession& m_Session;
  TEntries m_lstPending, m_lstDownloading, m_lstTimedOut;
  TKestroTimer m_tmrOrderHistoryTimeout;
};

// Other histories: of trades, and of what the service of algorithmic orders keeps. The watch over unanswered
// requests ends a connection on which one of them stalls.
template <class Request>
class TKrellDownloads final {
 public:
  struct TKind {
    std::string_view strName;  // "TradeHistory", as logs have it
    size_t nMostDownloads;
    TMessageType mtType;
    void (*Log)(std::string_view text);
  };
  // Sends the request; the answer is whether it has left.
  using TSend = std::function<bool(const Request& request)>;

  TKrellDownloads(IKrellSession& session, TKind kind, TSend send = nullptr)
      : m_Session(session), m_Kind(kind), m_Send(std::move(send)) {}
  void SetSend(TSend send) { m_Send = std::move(send); }

  void Add(Request request);
  void RequestNext();  // as many as may run
  // The end of a download. Without a message id the first of the account has ended.
  void Received(TBrokerID nBrokerID, std::string_view strAccount, TMessageID nMessageID = TMessageID::None);
  void Remove(TBrokerID nBrokerID);
  void Clear();

 private:
  IKrellSession& m_Session;
  const TKind m_Kind;
  TSend m_Send;
  std::deque<Request> m_lstPending, m_lstDownloading;
};

// Asks for the tasks or the care orders of an account.
struct TTaskHistoryRequest {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
  TDateTime dtBegin = 0, dtEnd = 0;
  bool bHistory = false;
};

extern template class TKrellDownloads<KrellTradeHistoryRec>;
extern template class TKrellDownloads<TTaskHistoryRequest>;

}  // namespace kestro
