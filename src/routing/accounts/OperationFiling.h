#pragma once

#include <cstddef>
#include <string>

#include "records/PositionRecords.h"

// What the performance reports of accounts and wallets have in common.
namespace kestro {

// Puts an operation into the list where it belongs: of today, of earlier days or of a replay. What changes
// one that is known is merged into it. False when its replay is over: nothing took it.
bool FileOperation(OperationPerformance Performance, TOperationList& lstToday, TOperationList& lstHistory,
                   TOperationList& lstReplay);

// For the logs: whether operations have come to these lists, or gone, since this was made.
class TOperationCounts final {
 public:
  TOperationCounts(const TOperationList& lstToday, const TOperationList& lstHistory,
                   const TOperationList& lstReplay);
  bool HaveChanged() const;
  std::string ChangeText() const;

 private:
  const TOperationList &m_lstToday, &m_lstHistory, &m_lstReplay;
  const size_t m_nToday, m_nHistory, m_nReplay;
};

// For the logs: what an answer of the server is about, and how many operations it brings.
std::string AnswerText(const KrellReportPerformance& History);
std::string OperationCountText(const KrellReportPerformance& History);

}  // namespace kestro
