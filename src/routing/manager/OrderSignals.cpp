#include "routing/manager/OrderSignals.h"

#include <array>

#include "core/KestroDateUtils.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr uint64_t kSameClosing = static_cast<uint64_t>(TKrellClosingType::Unknown);
constexpr int64_t kSameStrategy = -2;  // both: the report leaves what the order has

// Whether a report does more to its order than to tell how much more of it has traded: it takes trades back,
// or it answers a request, and what waits for that answer must hear of it.
bool IsAnswer(const KrellOrderRec& report) {
  switch (report.ExecType) {
    using enum TKrellExecType;
    case PartialFill:
    case Fill:
    case Trade:
    case OrderStatus:
      return false;
    default:
      return true;
  }
}

bool IsSameOrder(const KrellOrderRec& a, const KrellOrderRec& b) {
  return !a.strClOrdID.empty() && a.strClOrdID == b.strClOrdID && a.nBrokerID == b.nBrokerID &&
         a.strAccountID == b.strAccountID && a.strSubAccountID == b.strSubAccountID &&
         a.nKestroID == b.nKestroID && a.nMessageID == b.nMessageID;
}

// Makes one report of two of which the order would only keep the newer one; `next` is then the other one.
// Where event ids and dates disagree, or more than executions has changed, both have to be applied.
bool Merge(KrellOrderRec& waiting, KrellOrderRec& next) {
  if (!IsSameOrder(waiting, next) || IsAnswer(waiting) || IsAnswer(next)) return false;
  if (waiting.dPrice != next.dPrice || waiting.nQtd != next.nQtd) return false;
  const int dates = CompareDateTimeMs(next.dtLastUpdate, waiting.dtLastUpdate);
  if (next.nEventID < waiting.nEventID && dates < 0) return true;  // the order would drop it
  if (next.nEventID < waiting.nEventID || dates < 0) return false;
  if (static_cast<uint64_t>(next.octClosing) == kSameClosing) next.octClosing = waiting.octClosing;
  if (next.nStrategyID == kSameStrategy) next.nStrategyID = waiting.nStrategyID;
  // Positions follow fill by fill.
  next.lstReplaced = std::move(waiting.lstReplaced);
  if (waiting.nCumQtd != next.nCumQtd)
    next.lstReplaced.push_back({waiting.nCumQtd, waiting.nEventID, waiting.Age});
  std::swap(waiting, next);
  return true;
}

// On its way a request gets several results, each of which replaces the one before. Its last one stays.
bool IsOnItsWay(TOrderEventStatus result) {
  using enum TOrderEventStatus;
  return result == Starting || result == SentToKrellProxy || result == SentToKrell ||
         result == SentToBroker || result == SentToMarket;
}

bool Merge(KrellMessageResultRec& waiting, KrellMessageResultRec& next) {
  if (!IsOnItsWay(waiting.ResultCode) || next.nMessageID == TMessageID::None ||
      next.nMessageID != waiting.nMessageID || next.nBrokerID != waiting.nBrokerID) {
    return false;
  }
  if (next.strClOrdID.empty()) next.strClOrdID = waiting.strClOrdID;
  if (IdValue(next.nKestroID) <= 0) next.nKestroID = waiting.nKestroID;
  std::swap(waiting, next);
  return true;
}

template <class Record>
bool MergeAs(TOrderSignal* last, TOrderSignal& next) {
  Record* const waiting = last ? std::get_if<Record>(last) : nullptr;
  Record* const record = std::get_if<Record>(&next);
  return waiting && record && Merge(*waiting, *record);
}

}  // namespace

void TOrderSignalJobs::Put(TOrderSignalJob job) {
  TOrderSignal* const last = m_Jobs.empty() ? nullptr : m_Jobs.back().Signal.get();
  const bool merged =
      MergeAs<KrellOrderRec>(last, *job.Signal) || MergeAs<KrellMessageResultRec>(last, *job.Signal);
  auto* const leftOut = std::exchange(job.pLeftOut, nullptr);
  if (!merged) {
    m_Jobs.push_back(std::move(job));
  } else if (leftOut) {
    *leftOut = std::move(*job.Signal);  // freed outside the lock of the queue
  }
}

TOrderSignalJob TOrderSignalJobs::Take() {
  TOrderSignalJob job = std::move(m_Jobs.front());
  m_Jobs.pop_front();
  return job;
}

void TOrderSignalJobs::TakeAll(std::vector<TOrderSignalJob>& jobs) {
  while (!Empty()) jobs.push_back(Take());
}

std::string OrderIdsText(const KrellOrderRec& order) {
  return RecordText(" Conta=", order.strAccountID, " SubConta=", order.strSubAccountID,
                    " ClOrdID=", order.strClOrdID, " TaskID=", order.nTaskID, " WalletID=", order.nWalletID,
                    " MessageID=", order.nMessageID, " KestroID=", order.nKestroID);
}
std::string OrderResultText(const KrellMessageResultRec& result) {
  return RecordText(" ClOrdID=", result.strClOrdID, " MessageID=", result.nMessageID,
                    " Status=", OrderEventStatusToString(result.ResultCode), " Message=", result.strMessage);
}

namespace {

std::string Text(const KrellMessageResultRec& result) { return OrderResultText(result); }
std::string Text(const KrellOrderRec& order) {
  return RecordText(OrderIdsText(order), " Status=", KrellOrderStatusToString(order.Status),
                    " Origem=", OrderSourceTypeToString(order.ostOrigin));
}
std::string Text(const KrellNewOrderRec& order) {
  return RecordText(" Conta=", order.strAccountID, " SubConta=", order.strSubAccountID,
                    " ClOrdID=", order.strClOrdID, " WalletID=", order.nWalletID,
                    " MessageID=", order.nMessageID, " KestroID=", order.nKestroID,
                    " Status=", KrellOrderStatusToString(TKrellOrderStatus::ClientCreated));
}
std::string Text(const KrellOrderHistoryListRec& history) {
  return RecordText(" Conta=", history.strAccountID, " WalletID=", history.nWalletID,
                    " Type=", ReportEndTypeToString(history.ResultType));
}
std::string Text(const KrellOrderHistoryChecksumRec& checksum) {
  return RecordText(" Conta=", checksum.strAccount, " Checksum=", checksum.nChecksum);
}

// The place of a record among those of a signal.
template <class Record, class... Records>
constexpr size_t KindOf(const std::variant<Records...>*) {
  size_t kind = 0;
  static_cast<void>(((std::is_same_v<Record, Records> || (++kind, false)) || ...));
  return kind;
}

}  // namespace

template <class Record>
std::string PendingOrderSignalToString(const Record& record) {
  constexpr size_t kKind = KindOf<Record>(static_cast<const TOrderSignal*>(nullptr));
  return RecordText(PendingOrderSignalKindToString(kKind), " : BrokerID=", record.nBrokerID) + Text(record);
}
template std::string PendingOrderSignalToString(const KrellMessageResultRec&);
template std::string PendingOrderSignalToString(const KrellOrderRec&);
template std::string PendingOrderSignalToString(const KrellNewOrderRec&);
template std::string PendingOrderSignalToString(const KrellOrderHistoryListRec&);
template std::string PendingOrderSignalToString(const KrellOrderHistoryChecksumRec&);

std::string PendingOrderSignalToString(const TOrderSignal& signal) {
  return std::visit([](const auto& record) { return PendingOrderSignalToString(record); }, signal);
}

std::string_view PendingOrderSignalKindToString(size_t kind) {
  static constexpr std::array<std::string_view, std::variant_size_v<TOrderSignal>> kNames = {
      "MessageResultType", "OrderFullType", "OrderOCOType", "OrderHistoryType", "OrderHistoryChecksum"};
  return kind < kNames.size() ? kNames[kind] : "undefined";
}

}  // namespace kestro
