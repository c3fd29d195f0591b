#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/MessageUtilsU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {

// What the server says of orders: the results of requests, reports, exits that the server made for an order,
// histories and their checksums. In the order in which logs number them.
using TOrderSignal = std::variant<KrellMessageResultRec, KrellOrderRec, KrellNewOrderRec,
                                  KrellOrderHistoryListRec, KrellOrderHistoryChecksumRec>;

std::string_view PendingOrderSignalKindToString(size_t kind);
// For the log: which order or account it is about. Also takes one of its records, and copies none.
std::string PendingOrderSignalToString(const TOrderSignal& signal);
template <class Record>
std::string PendingOrderSignalToString(const Record& record);
// Parts of it, from behind the broker on
std::string OrderIdsText(const KrellOrderRec& order);
std::string OrderResultText(const KrellMessageResultRec& result);

struct TOrderSignalJob {
  TOrderSignalJob(TOrderSignal signal, std::optional<TOrderSignal>* leftOut = nullptr)  // NOLINT
      : Signal(std::make_unique<TOrderSignal>(std::move(signal))), pLeftOut(leftOut) {}

  std::unique_ptr<TOrderSignal> Signal;   // large: it stays where it is while the queues change
  std::optional<TOrderSignal>* pLeftOut;  // where the sender gets the one that need not wait
};

// All of them wait in one queue and are applied in the order in which they came. Of several reports or
// results that follow one another at once, those are left out that the next one replaces in every respect.
class TOrderSignalJobs final {
 public:
  static constexpr std::string_view kClass = "TOrderSignalQueue";

  void Put(TOrderSignalJob job);
  void Put(std::vector<TOrderSignalJob>&& jobs) {
    for (TOrderSignalJob& job : jobs) Put(std::move(job));
  }
  TOrderSignalJob Take();
  void TakeAll(std::vector<TOrderSignalJob>& jobs);
  size_t Size() const { return m_Jobs.size(); }
  bool Empty() const { return m_Jobs.empty(); }

 private:
  std::deque<TOrderSignalJob> m_Jobs;
};
using TOrderSignalQueue = TJobQueue<TOrderSignalJob, TOrderSignalJobs>;

}  // namespace kestro
