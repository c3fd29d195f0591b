/*
 * Checks which days a wallet report asks the server for and how it sorts the operations that come
 * back. The fixture reads the requests that were sent, remembers the ID of the last one and
 * answers with it, or with TMessageID::None for what the service sends unasked. Nothing is
 * requested before such a first message, so the tests begin with one.
 */
#include "core/WindowMessages.h"
#include "records/WalletRecords.h"
#include "routing/accounts/AccountWorld.h"
#include "wallets/WalletReportU.h"

namespace kestro {
namespace {

using test::kToday;

class WalletReport : public test::AccountWorld {
 protected:
  // The whole days that the server was asked for since the last call.
  std::vector<std::pair<TDateTime, TDateTime>> Asked() {
    std::vector<std::pair<TDateTime, TDateTime>> days;
    for (const RequestPerformance& request : Sent<RequestPerformance>(WM_WALLET_PERFORMANCE_REQUEST)) {
      EXPECT_EQ(request.nWalletID, 5);
      // Kept so that a test can answer this very request, as the report matches answers to what it
      // waits for.
      m_nAwaited = request.nMessageID;
      days.emplace_back(request.dtStart, DatePartOf(request.dtEnd));
    }
    return days;
  }
  void Answer(TMessageID id, TOperationList operations = {}) {
    m_Report.HistoryResultReportPerformance({.nMessageID = id, .lstOperation = std::move(operations)});
  }
  static OperationPerformance Operation(uint64_t id, TDateTime closed, size_t trades, bool isFull) {
    OperationPerformance operation{.nOperationID = id, .bFull = isFull, .dtClose = closed};
    operation.lstTrades.resize(trades);
    return operation;
  }

  using TDays = std::vector<std::pair<TDateTime, TDateTime>>;
  // Declared before m_Report, which is constructed from it; members are initialised in the order
  // of their declaration.
  const TNewWallet m_Wallet = [] {
    TNewWallet wallet;
    wallet.nWalletID = 5;
    return wallet;
  }();
  TWalletReport m_Report{m_Wallet};
  TMessageID m_nAwaited{};
};

TEST_F(WalletReport, AsksForDaysThatItLacks) {
  m_Report.RequestReport(kToday - 3, kToday, false);
  EXPECT_EQ(Asked(), TDays()) << "the service has said nothing yet";
  Answer(TMessageID::None);
  EXPECT_EQ(Asked(), (TDays{{kToday - 3, kToday - 1}})) << "today comes by itself";
  m_Report.RequestReport(kToday - 5, kToday - 4, false);
  m_Report.RequestReport(kToday - 6, kToday - 5, false);
  EXPECT_EQ(Asked(), TDays()) << "one at a time";
  Answer(m_nAwaited);
  // The two requests made while one was under way go out as one range, from the earliest day to
  // yesterday, including days that were answered before.
  EXPECT_EQ(Asked(), (TDays{{kToday - 6, kToday - 1}}));

  m_Report.ClearRequests();  // the line is lost before the answer
  Answer(TMessageID::None);
  EXPECT_EQ(Asked(), (TDays{{kToday - 6, kToday - 1}}));
  Answer(m_nAwaited);
  m_Report.RequestReport(kToday - 2, kToday, false);
  m_Report.RequestReport(kToday, kToday, false);
  EXPECT_EQ(Asked(), TDays()) << "they are here";
}

TEST_F(WalletReport, KeepsEachOperationOnce) {
  // Operation 1 closed yesterday and goes to the history; operation 2 closed today.
  Answer(TMessageID::None, {Operation(1, kToday - 1, 2, true), Operation(2, kToday + 0.4, 1, true)});
  // A closing time of 0 still counts as today. The next update is not full, so its 2 trades join
  // the 1 that is here and make 3.
  EXPECT_TRUE(m_Report.UpdateReportPerformance(Operation(3, 0, 1, true), false));
  EXPECT_TRUE(m_Report.UpdateReportPerformance(Operation(3, kToday + 0.5, 2, false), false));
  ASSERT_EQ(m_Report.OperationTodayReport().size(), 2u);
  EXPECT_EQ(m_Report.OperationTodayReport()[1].lstTrades.size(), 3u) << "the new ones are added";

  m_Events.m_dtNow = kToday + 1.5;
  m_Report.DateChanged();
  EXPECT_TRUE(m_Report.OperationTodayReport().empty());
  // Operation 2 comes again after it has moved to the history with the change of day. The history
  // holds 1, 2 and 3, not four entries.
  Answer(TMessageID::None, {Operation(2, kToday + 0.4, 1, true)});
  EXPECT_EQ(m_Report.OperationHistoryReport().size(), 3u);
}

}  // namespace
}  // namespace kestro
