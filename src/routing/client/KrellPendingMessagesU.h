#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/KestroTimerU.h"
#include "records/RoutingIds.h"

namespace kestro {

// The kinds of requests that the server has to answer in time.
enum class TMessageType : uint8_t { mtOrder, mtTradeHistory, mtVellundTask, mtTaskHistory, mtCareHistory };

// Whose answers end a request: those of the routing service, or those of algorithmic orders.
enum class TAnswerKind : uint8_t { Routing, Algorithms };

struct TPendingMessage {
  TMessageID nMsgID{};
  TBrokerID nBrokerID{};
  std::string strAccount;
  TMessageType mtType{};
  int64_t nNumber = 0;     // in the order in which they were sent
  int64_t nTimeStamp = 0;  // when it was sent, its turn came, or it was last partly answered; HighResNowNs
};

// The requests of one connection that wait for their answer. When one waits too long, the server's side is
// stuck, however alive the line may be. Looks at it with each answer to another request and, when none comes
// at all, by a timer.
class TKrellPendingMessages final {
 public:
  // All that wait, the one that took too long first. From then on they are not waited for any more.
  using TOverdueEvent = std::function<void(std::vector<TPendingMessage> lstPending, bool bByTimer)>;
  explicit TKrellPendingMessages(TOverdueEvent evOverdue);

  void Register(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount, TMessageType mtType);
  // The request that it answers; an empty account stands for any. Nothing when it answers none.
  std::optional<TPendingMessage> Answered(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount,
                                          TAnswerKind kind);
  // A part of a longer answer: the time starts anew.
  void PartlyAnswered(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount, TAnswerKind kind);
  // Those that will get no answer of their own any more.
  void Forget(TBrokerID nBrokerID, TMessageType mtType, TMessageID nMsgID);
  void CheckAges();  // after an answer; may raise the event
  void Clear();      // of the connection before
  void StopTimer() { m_tmrMsgEvents.SetEnabled(false); }

  size_t Count() const { return m_dicPendingMsgID.size(); }
  int64_t Total() const { return m_nMsgsTotal; }  // registered on this connection

  // Milliseconds a request may wait from its turn on: by type when others are answered, and when none is.
  std::array<int64_t, 5> m_arAgeLimits{5'000, 30'000, 10'000, 30'000, 30'000};
  uint32_t m_nSilenceLimit = 60'000;

 private:
  using TWaiting = std::list<TPendingMessage>;  // the oldest first
  struct TKey {
    TMessageID nMsgID;
    TBrokerID nBrokerID;
    TAnswerKind kind;
    bool operator==(const TKey&) const = default;
  };
  struct THash {
    size_t operator()(const TKey& key) const;
  };
  using TIndex = std::unordered_multimap<TKey, TWaiting::iterator, THash>;

  TWaiting& Waiting(TMessageType type) { return m_arWaiting[static_cast<size_t>(type)]; }
  TIndex::iterator Find(const TKey& key, std::string_view account);
  TPendingMessage Remove(TIndex::iterator found);
  void LetNextWait(int64_t nNumber, TMessageType mtFirst = TMessageType::mtOrder);
  void OnMsgEventsProc();
  void ArmTimer(int64_t milliseconds);
  void RaiseOverdue(const TPendingMessage* first, bool byTimer);

  const TOverdueEvent m_evOverdue;
  std::array<TWaiting, 5> m_arWaiting;
  TIndex m_dicPendingMsgID;
  int64_t m_nMsgsTotal = 0;
  TKestroTimer m_tmrMsgEvents;
};

}  // namespace kestro
