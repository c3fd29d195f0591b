// What the back office, the performance report and the tables of brokerage say of an account.
#include "core/RuntimeInformationU.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "routing/accounts/AccountWorld.h"
#include "routing/accounts/RoteamentoGroupAccountU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro::test {
namespace {

const TAssetIdentifier kCoin{"BTC/USDT", 13, 0};

class AccountBackOffice : public AccountWorld {
 protected:
  // The order matters: the leverages are saved, the service thread is stopped, and only then is
  // the new account made, which has to find on disk what the old one left.
  void Restart() {
    m_Account->SaveLeveragesToFile();
    platform::StopServiceThread();
    NewAccount();
  }
};

TEST_F(AccountBackOffice, KeepsLeveragesAndModesOverARestart) {
  // The sell leverage is left out at first. The second argument of GetLeverage picks the side: 0
  // and 1 give the buy leverage, here 10, while 2 gives the sell leverage, which stays 1 until the
  // config names one.
  TPositionAccoutConfig config{.strTicker = kCoin.strTicker,
                               .pmPositionMode = TPositionMode::Hedge,
                               .mtMargin = TMarginType::mtCross,
                               .dLeverBuy = 10,
                               .nBolsa = kCoin.nBolsa,
                               .mtMarginAllowed = TMarginType::mtBoth};
  EXPECT_TRUE(m_Account->UpdateBackOfficeAccountConfig(config));
  // The same config again changes nothing, and the result says so.
  EXPECT_FALSE(m_Account->UpdateBackOfficeAccountConfig(config));
  EXPECT_EQ(m_Account->GetLeverage(kCoin, 0).dLeverage, 10);
  EXPECT_EQ(m_Account->GetLeverage(kCoin, 2).dLeverage, 1);
  config.dLeverSell = 5;
  EXPECT_TRUE(m_Account->UpdateBackOfficeAccountConfig(config));

  Restart();
  EXPECT_EQ(m_Account->GetLeverage(kCoin, 1).dLeverage, 10);
  const TTModeConfigInfo mode = m_Account->GetModeTickerConfig(kCoin, 2);
  EXPECT_EQ(mode.dLeverage, 5);
  EXPECT_EQ(mode.pmPositionMode, TPositionMode::Hedge);
  EXPECT_EQ(mode.mtMarginAllowed, TMarginType::mtBoth);

  const std::string path = GetModuleFolder() + "roteamento/Leverages/7_4711_Leverages.lvg";
  const std::string file = platform::ReadWholeFile(path);
  // Each round cuts the complete text kept in memory, not the file left by the round before, so
  // every length from 0 to one short of the whole is tried. A new account then has to come up with
  // either the saved 10 or the default 1, and never with a number made of half a record.
  for (size_t length = 0; length < file.size(); ++length) {  // damaged anywhere
    platform::WriteWholeFile(path, file.substr(0, length));
    NewAccount();
    const double leverage = m_Account->GetLeverage(kCoin, 1).dLeverage;
    EXPECT_TRUE(leverage == 10 || leverage == 1) << length;
  }
}

TEST_F(AccountBackOffice, AsksOnceForTheModeOfATicker) {
  // Stands in for the broker and notes each ticker it is asked about. Its state can be changed
  // while the account is using it, so that one test covers the time before and after the
  // connection.
  struct TCounter final : TIdleAccountBroker {
    TBrokerConnectionState ConnectionState() const override { return State; }
    bool SendAccountPositionConfigRequest(std::string_view, uint8_t, std::string_view ticker) override {
      lstAsked.emplace_back(ticker);
      return true;
    }
    TBrokerConnectionState State = TBrokerConnectionState::hcsDisconnected;
    std::vector<std::string> lstAsked;
  } broker;
  // Declared after the broker, and so destroyed before it: the account goes on calling the broker
  // it was given.
  TRoteamentoAccount account(broker, "1", "Ana", {}, 1, {});
  // Nothing can be sent while the broker is disconnected, so the ticker is put aside.
  // RequestPendingConfigTicker sends it later, and asking again while the answer is outstanding
  // adds no second request.
  account.AccountPositionConfig(kCoin, false);
  broker.State = TBrokerConnectionState::hcsBrokerConnected;
  account.RequestPendingConfigTicker();
  account.AccountPositionConfig(kCoin, false);
  EXPECT_EQ(broker.lstAsked, std::vector<std::string>{kCoin.strTicker});
  // The answer has come, so an ordinary call is content with what is known. Passing true asks
  // again all the same, which makes the second request.
  account.UpdateBackOfficeAccountConfig({.strTicker = kCoin.strTicker, .nBolsa = kCoin.nBolsa});
  account.AccountPositionConfig(kCoin, false);
  EXPECT_EQ(broker.lstAsked.size(), 1);
  account.AccountPositionConfig(kCoin, true);
  EXPECT_EQ(broker.lstAsked.size(), 2);
}

// ---- Performance reports

constexpr uint32_t kSubscribeReport = WM_PERFORMANCE_SUBSCRIBE_REQUEST,
                   kRequestReport = WM_PERFORMANCE_REQUEST;

TEST_F(AccountBackOffice, AsksForEarlierReportsOnceItIsSubscribed) {
  // Takes the messages out of the feed as it counts them, so each call sees only what was sent
  // since the one before.
  const auto asked = [&](uint32_t message) { return Sent<RequestPerformance>(message); };
  m_Account->SubscribeReport(nullptr, false);
  m_Account->SubscribeReport(nullptr, false);  // refused
  const auto subscriptions = asked(kSubscribeReport);
  ASSERT_EQ(subscriptions.size(), 1);
  // Today comes with the subscription and needs no request of its own. The two ranges that follow
  // are merged while they wait: the earliest start is 10 days ago, and the end is cut to
  // yesterday.
  m_Account->RequestReport(kToday, kToday, false);
  m_Account->RequestReport(kToday - 10, kToday - 8, false);  // both wait, together
  m_Account->RequestReport(kToday - 5, kToday, false);
  const KrellReportPerformance answer{.nMessageID = subscriptions[0].nMessageID};
  // The first answer to the subscription does not yet release the waiting request; the second one
  // does.
  m_Account->HistoryResultReportPerformance(answer);
  EXPECT_EQ(asked(kRequestReport).size(), 0);
  m_Account->HistoryResultReportPerformance(answer);
  const auto requests = asked(kRequestReport);
  ASSERT_EQ(requests.size(), 1);
  EXPECT_EQ(requests[0].dtStart, kToday - 10);
  // The end carries a time of day, so only its date is compared.
  EXPECT_EQ(DatePartOf(requests[0].dtEnd), kToday - 1);
  m_Account->HistoryResultReportPerformance({.nMessageID = requests[0].nMessageID});
  // The answered request covered the days from 10 to 1 before today. The range from 7 to 6 lies
  // within it, so nothing is sent.
  m_Account->RequestReport(kToday - 7, kToday - 6, false);  // is there
  EXPECT_EQ(asked(kRequestReport).size(), 0);

  // After the clearing, the whole sequence runs again under a new message ID: one subscription,
  // two answers to it, then one request for the earlier days.
  m_Account->ServerClearReportPerformance();  // asks for all of it again
  const auto again = asked(kSubscribeReport);
  ASSERT_EQ(again.size(), 1);
  m_Account->HistoryResultReportPerformance({.nMessageID = again[0].nMessageID});
  m_Account->HistoryResultReportPerformance({.nMessageID = again[0].nMessageID});
  EXPECT_EQ(asked(kRequestReport).size(), 1);
}

TEST_F(AccountBackOffice, FilesOperationsByTheDayOnWhichTheyClosed) {
  // Each operation brings one trade. isFull tells whether the record replaces what is known of the
  // operation or is merely added to it.
  const auto operation = [](uint64_t id, TDateTime close, bool isFull = true) {
    OperationPerformance performance;
    performance.nOperationID = id;
    performance.AssetID = {"PETR4", 'B', 0};
    performance.dtClose = close;
    performance.bFull = isFull;
    performance.lstTrades = {{.nTradeID = static_cast<int64_t>(id)}};
    return performance;
  };
  // An operation without a closing date is still open and belongs to today, as does one closed
  // today. The one closed yesterday goes to the history.
  m_Account->UpdateReportPerformance(operation(1, 0));
  m_Account->UpdateReportPerformance(operation(2, kToday + 0.1));
  m_Account->UpdateReportPerformance(operation(3, kToday - 1));
  EXPECT_EQ(m_Account->OperationHistoryReport().size(), 1);
  ASSERT_EQ(m_Account->OperationTodayReport().size(), 2);
  EXPECT_EQ(m_Account->OperationTodayReport()[1].nOperationID, 1);  // the open one is last
  // Closing moves operation 1 to the front, as 0.05 lies before the 0.1 of operation 2. The record
  // is partial, so its trade joins the one already there and makes two; the full record after it
  // brings the number back to one.
  m_Account->UpdateReportPerformance(operation(1, kToday + 0.05, false));
  EXPECT_EQ(m_Account->OperationTodayReport()[0].nOperationID, 1);
  EXPECT_EQ(m_Account->OperationTodayReport()[0].lstTrades.size(), 2);  // a change adds to it
  m_Account->UpdateReportPerformance(operation(1, kToday + 0.05));
  EXPECT_EQ(m_Account->OperationTodayReport()[0].lstTrades.size(), 1);
  m_Account->UpdateReportPerformance(operation(4, 1));  // no date either
  EXPECT_EQ(m_Account->OperationTodayReport().size(), 3);
}

// ---- Brokerage

TEST_F(AccountBackOffice, ReadsTheTablesOfBrokerageAndLeavesThemAlone) {
  const RegistryKey account(RegistryPaths().strRoteamentoKey + "Brokerage\\7\\4711");
  // Writes one row of a table as text below the key of the account. All rows have to be there
  // before NewAccount, which reads them.
  const auto add = [&](const std::string& path,
                       std::initializer_list<std::pair<const char*, const char*>> values) {
    for (const auto& [name, value] : values) RegWriteString(account.Subkey(path), name, value);
  };
  add("BOV\\0", {{"BrokerageType", "0"}, {"Brokerage", "2,5"}, {"Percentage", "0.5"}, {"Start", "5/3/2024"}});
  add("BOV\\1", {{"BrokerageType", "1"}, {"Brokerage", "3"}, {"Start", "31/2/2024"}});  // no such day
  add("BOV\\2", {{"BrokerageType", "2"}, {"ISSTax", "1"}, {"Start", "5/3/2024"}});
  add("BOV\\3", {{"BrokerageType", "3"}, {"Start", "5/3/2024"}});  // says nothing
  add("BMF\\WIN", {{"Order", "1"}, {"Contract", "0,25"}, {"Start", "1/1/2024"}});
  add("Tallowmere\\82\\0", {{"BrokerageType", "9"}, {"Brokerage", "7"}, {"Start", "1/1/2024"}});
  add("MARROWICK\\0", {{"BrokerageType", "9"}, {"Brokerage", "8"}, {"Start", "1/1/2024"}});
  RegistryKey(RegistryPaths().strRoteamentoKey + "Brokerage\\7\\empty\\BOV").Create();

  NewAccount();
  const TBrokerageTables& tables = m_Account->Brokerage();
  // Of the four rows two remain: row 1 has an impossible date and row 3 names no charge. Row 2
  // counts although it has only a tax.
  EXPECT_EQ(tables.m_lstBrokerageBovespa.Count(), 2);
  const TBrokerageDesc* const stocks = tables.m_lstBrokerageBovespa.Find(TTipoAtivo::Ativo);
  ASSERT_TRUE(stocks);
  // Currency counts ten-thousandths and the comma is the decimal sign: "2,5" becomes 25,000 and
  // "0,25" becomes 2,500.
  EXPECT_EQ(stocks->curOrder, (Currency{25'000}));
  EXPECT_EQ(stocks->sPercentage, 5);  // "." only groups digits
  // The day comes before the month: "5/3/2024" is 5 March.
  EXPECT_EQ(stocks->dtStart, MakeDateTime(2024, 3, 5));
  EXPECT_TRUE(tables.m_lstBrokerageBovespa.Find(TTipoAtivo::Unknown));
  EXPECT_EQ(tables.m_lstBrokerageBMF.Find("WIN")->curContract, (Currency{2'500}));
  EXPECT_EQ(tables.m_dctBrokerageTallowmere.Find(82)->Find(TTipoAtivo::FII)->curOrder, (Currency{70'000}));

  // Refreshing must not write or delete what was entered for the account: its four tables are
  // still there, even with rows that could not be used. Only the entry of the other account, which
  // holds no row, is gone.
  m_Account->RefreshAccountBrokerage();
  platform::StopServiceThread();
  EXPECT_EQ(account.Subkeys().size(), 4);
  EXPECT_FALSE(RegistryEntryExists(RegistryPaths().strRoteamentoKey + "Brokerage\\7\\empty"));
}

// Other software reads both dates. No older one takes their place, nor none at all.
TEST_F(AccountBackOffice, KeepsWhenPositionsWereLastClosed) {
  const TDateTime month = MonthStartOfDate(GetSynchronizedNow());
  // Reaching back 40 days from the first of a month always skips the whole previous month, so
  // older lies in the month before it; before lies in the previous month, first and second in the
  // current one.
  const TDateTime older = month - 40, before = month - 3.5, first = month + 0.25, second = month + 0.5;
  const struct {
    TDateTime dtLast, dtLastMonth;  // as they are stored; 0: nothing is
    TDateTime dtClosed;             // what the server reports; 0: the operation is open
    TDateTime dtNewLast, dtNewLastMonth;
  } cases[] = {
      {0, 0, 0, 0, 0},
      {0, 0, 1, 0, 0},  // no date either
      {0, older, 0, 0, older},
      {0, 0, first, first, 0},
      {0, 0, before, before, before},
      {before, older, 0, before, before},  // a month has begun
      {before, older, first, first, before},
      {first, before, 0, first, before},
      {first, before, second, second, before},
      {second, before, first, second, before},
      {second, before, older, second, before},
  };
  const RegistryKey key(RegistryPaths().strRoteamentoKey);
  // Formats a date just as the registry holds it, because the checks compare text. A missing value
  // and a date of 0 both read "nothing".
  const auto text = [](TDateTime date) {
    return date == 0 ? "nothing" : FloatToStr(date, RegistryFormatSettings());
  };
  const auto stored = [&](const char* name) {
    const auto value = key.Read(name);
    return value ? std::string(value->data) : "nothing";
  };
  for (const auto& [last, lastMonth, closed, newLast, newLastMonth] : cases) {
    SCOPED_TRACE(text(last) + " " + text(lastMonth) + " " + text(closed));
    for (const auto& [name, date] :
         {std::pair{"dtLastClosing", last}, {"dtLastClosingLastMonth", lastMonth}}) {
      // A value has to be deleted when the case has none, or the one from the case before would be
      // read.
      date == 0 ? DeleteRegistryValue(key, name) : RegWriteString(key, name, text(date));
    }
    NewAccount();
    platform::StopServiceThread();
    // Loading alone already moves a date from an earlier month into the second value, before any
    // report. With before and older stored, the second value becomes before, the later of the two.
    EXPECT_EQ(stored("dtLastClosingLastMonth"), text(std::max(lastMonth, last < month ? last : 0)));
    KrellReportPerformance report;
    report.lstOperation.emplace_back().dtCloseVis = closed;
    m_Account->HistoryResultReportPerformance(std::move(report));
    // Saving goes through the service thread, so the registry is read only after that thread has
    // been stopped.
    m_Account->SaveToReg();
    platform::StopServiceThread();
    EXPECT_EQ(stored("dtLastClosing"), text(newLast));
    EXPECT_EQ(stored("dtLastClosingLastMonth"), text(newLastMonth));
  }
}

TEST_F(AccountBackOffice, WorksOutTheBrokerageOfPositions) {
  const RegistryKey table(RegistryPaths().strRoteamentoKey + "Brokerage\\7\\4711\\BOV\\0");
  for (const auto& [name, value] :
       {std::pair{"BrokerageType", "255"}, {"Brokerage", "2,5"}, {"Start", "5/3/2020"}})
    RegWriteString(table, name, value);
  NewAccount();
  const KrellNewOrderRec request = Request();
  Send(request);
  KrellOrderRec report = Report(request, TKrellOrderStatus::Filled, 100);
  // The server reports -1.00, but the account's own table says 2.50 per order, and the table wins:
  // 25,000 in ten-thousandths, not multiplied by the 100 shares.
  report.curBrokerage = {-10'000};
  report.lstTrade = {{.dtDate = m_Events.m_dtNow, .dPrice = 30, .nQtd = 100}};
  m_Account->NewOrderFull(report);
  const TRoteamentoAccountAsset* const asset = m_Account->GetPositionAsset(request.AssetID, 0);
  ASSERT_TRUE(asset);
  EXPECT_EQ(asset->TodayBrokerage(), (Currency{25'000}));
  // Working it out again must replace the charge and not add to it, or 2.50 would become 5.00.
  m_Account->RecalcOpenBrokerage();
  m_Account->RefreshAccountBrokerage();
  EXPECT_EQ(asset->TodayBrokerage(), (Currency{25'000}));
  EXPECT_EQ(asset->OpenBrokerage(), (Currency{25'000}));
}

TEST_F(AccountBackOffice, GroupsAccountsThatAreKnown) {
  TAccountDescription known = TAccountDescription::Create(TBrokerID{7}, "4711");
  // The feed is part of what identifies an account. Without it, the description would not match
  // the account added below, and the group would hold two.
  known.ftFeedID = m_Account->FeedID();
  TRoteamentoGroupAccount group("mine", {known});
  EXPECT_EQ(group.Accounts().size(), 1);
  // The account is already in the group, so the number stays at one and its description is
  // replaced by the current one. A null account is ignored.
  group.AddAccount(m_Account.get());
  group.AddAccount(nullptr);
  ASSERT_EQ(group.Accounts().size(), 1);
  EXPECT_EQ(group.Accounts().begin()->strTitular, "Ana");  // as the account describes itself
  group.RemoveAccount(*m_Account);
  EXPECT_FALSE(group.HasAccount(known));
}

}  // namespace
}  // namespace kestro::test
