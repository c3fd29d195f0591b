#pragma once

#include <optional>

#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"

namespace kestro {

struct TNewWallet;

// The performance report of a wallet: its operations, as the server works them out. Those of today come by
// themselves once the report is subscribed, earlier days when they are asked for.
class TWalletReport final {
 public:
  explicit TWalletReport(const TNewWallet& Wallet) : m_Wallet(Wallet) {}  // which must outlive it

  const TOperationList& OperationHistoryReport() const { return m_lstOperationHistoryReport; }
  const TOperationList& OperationTodayReport() const { return m_lstOperationTodayReport; }
  const TOperationList& OperationReplayReport() const { return m_lstOperationReplayReport; }

  void HistoryResultReportPerformance(KrellReportPerformance History);
  // Whether a list took it
  bool UpdateReportPerformance(OperationPerformance Performance, bool bFromFull);
  void SubscribeResultReportPerformance(const KrellReportPerformance& History, bool bFakeRequest);
  // Whole days. What is held already is not asked for again.
  void RequestReport(TDateTime dtStart, TDateTime dtEnd, bool bFakeRequest);
  void ClearRequests();  // at the end of a day and of a connection
  void DateChanged();

 private:
  TMessageID GetNewMessageID();

  const TNewWallet& m_Wallet;
  TOperationList m_lstOperationHistoryReport, m_lstOperationTodayReport, m_lstOperationReplayReport;
  TDateTime m_dtLastStartRequestReport = 0, m_dtLastEndRequestReport = 0;  // what was asked for; 0: nothing
  TMessageID m_nMsgWaitingResult = TMessageID::None;                       // 0: nothing is awaited
  TOperationSubscribeStatus m_ossSubscribeStatus{};
  std::optional<TOrderRequestRec> m_PendingRequestReport;  // until an answer has come
  int64_t m_nLastMessageID = 10'001;                       // for a wallet without a broker
};

}  // namespace kestro
