/*
 * Puts a real routing manager between a recording feed and a recording host, so that a test can
 * play both the server and the program around the library. TManagerWorld publishes the three
 * through process-wide pointers, so one world can live at a time. Posted reports do nothing until
 * Settle dispatches them on the calling thread; the manager's requests then land in the feed and
 * its news in the host. ReportOf closes the circle by turning a request taken from the feed into
 * the server's answer.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "api/IHostRouting.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "records/KestroAPIPersistent.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/KrellReports.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "support/RecordingFeed.h"
#include "support/Support.h"
#include "support/TradedMarket.h"

namespace kestro::test {

inline const TSecretText kPassword = std::string(32, 'a');
inline const TAssetIdentifier kPetr{"PETR4", 'B', 0};
constexpr TBrokerID kBroker{1000};

// What the host is told, which must never happen under the routing lock.
class TToldHost final : public IHostRouting {
 public:
  void OnOrderChange(const TOrderValues& Order) override { Hear(Order.strClOrdID, Orders, Order); }
  void OnMissedChange(const TOrderValues& Order) override { Hear(Order.strClOrdID, Missed, Order); }
  void PositionChange(TBrokerID, const std::string&, const std::string& strAccountID,
                      const std::string&) override {
    Hear("position " + strAccountID, Positions, strAccountID);
  }
  void DoOrderHistory(TBrokerID, const std::string& strAccountID, const std::string&,
                      const std::vector<TOrderValues>& lstOrders) override {
    Hear("history " + strAccountID, Histories, lstOrders);
  }
  bool WantsHistoryOrders() const override { return true; }
  void InvokeKrellResultCallback(const KrellTextMessageRec& Text) override {
    Hear("text", Texts, Text.strMessage);
  }
  void RoutingStateChange(int32_t nState) override { Hear("state", States, nState); }

  std::vector<TOrderValues> Orders, Missed;
  std::vector<std::string> Positions, Texts;
  std::vector<std::vector<TOrderValues>> Histories;
  std::vector<int32_t> States;
  std::vector<std::string> All;  // in the order in which it was told

 private:
  // Notes a call twice: as a short key in All, for checks of order across kinds, and as a value in
  // the list of its own kind. The lock check looks at the calling thread; being an EXPECT, it
  // fails the test but still records the call.
  template <class T>
  void Hear(std::string what, std::vector<T>& list, const T& value) {
    EXPECT_FALSE(g_RoutingLock.IsHeldHere());
    All.push_back(std::move(what));
    list.push_back(value);
  }
};

// Requests may come from several threads.
class TLockedFeed final : public TRecordingFeed {
 public:
  bool TellKrell(platform::Message request) override {
    const std::lock_guard lock(m_Mutex);
    // The message id decides what the payload points to, so the cast must stay behind this check.
    // The record is copied because the base class takes over the message, payload included, in the
    // next statement.
    if (request.id == WM_KRELL_ORDER_HISTORY)
      m_OrdersAsked.push_back(*static_cast<const KrellOrderHistoryRec*>(request.payload.get()));
    return TRecordingFeed::TellKrell(std::move(request));
  }
  // Take empties the feed, so letters with another id are dropped on the way. After one step of a
  // test, a second call for a different message finds nothing of the first batch.
  template <class Record>
  std::vector<Record> Sent(uint32_t message) {
    const std::lock_guard lock(m_Mutex);
    std::vector<Record> records;
    for (auto& letter : Take()) {
      if (letter.Message.id != message) continue;
      if (auto record = letter.Message.Take<Record>()) records.push_back(std::move(*record));
    }
    return records;
  }
  std::vector<KrellOrderHistoryRec> TakeOrdersAsked() {
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_OrdersAsked, {});
  }

 private:
  std::mutex m_Mutex;
  std::vector<KrellOrderHistoryRec> m_OrdersAsked;
};

// The connector thread with a routing manager, as the connection to the server feeds it.
class TManagerWorld {
 public:
  TManagerWorld() {
    // Day 45,000.5 is noon, and ReportOf dates its orders from the same moment, so they count as
    // orders of today.
    SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(45'000.5), CaptureTimeMarker()));
    SetDeltaTimeWithServer(0);  // of a test before in this process, as the next ones
    g_ClockRoutingLogin = platform::BootTime{};
    g_nRoutingLogin = 0;
    TRoteamentoAccount::ConfirmationTime = std::chrono::minutes(1);
    g_DataFeeder = &Feed;
    g_HostRouting = &Host;
    g_bLoginDone = true;
    Start();
  }
  ~TManagerWorld() {
    // The manager goes first, while the feed and the host that it may still call can be reached.
    Stop();
    g_HostRouting = nullptr;
    g_DataFeeder = nullptr;
  }
  // Can be called again after Stop, which gives a new manager with the same feed and host. The
  // event pointer is set before AfterCreate and the other two after it; Stop clears it last, once
  // the manager is gone.
  void Start() {
    Manager = std::make_unique<TRoteamentoManager>();
    g_RoutingEvents = Manager.get();
    Manager->AfterCreate();
    g_Roteamento = Manager.get();
    g_RoteamentoManager = Manager.get();
  }
  void Stop() {
    g_Roteamento = nullptr;
    g_RoteamentoManager = nullptr;
    Manager.reset();
    g_RoutingEvents = nullptr;
  }

  // As the connection posts a report, and until all that came before is done.
  template <uint32_t nMessage>
  void Report(TBrokerID id, TKrellReport<nMessage> record) {
    SafePostMessage(Manager->GetHandle(), nMessage,
                    std::make_unique<TKrellReport<nMessage>>(std::move(record)), IdValue(id));
  }
  // Gives up after a minute. ASSERT leaves just this helper, so the test goes on after a timeout,
  // already marked as failed.
  void Settle(const std::function<bool()>& isDone) { ASSERT_TRUE(WaitFor(isDone, std::chrono::seconds(60))); }
  // Handlers may post more while they run; the loop goes on until the queue is empty, so such
  // follow-ups are done too.
  void Settle() {  // what is posted and not delayed
    platform::Message message;
    while (platform::PeekMessage(message)) platform::DispatchMessage(message);
  }

  bool HasAppliedOrders() {
    const TRoutingGuard guard(g_RoutingLock);
    return Manager->HasProcessAllPendingOrders();
  }

  // All that the server tells of a broker after a login.
  void LogIn(TBrokerID id = kBroker, std::vector<std::string> accounts = {"ACC1"}) {
    BrokerPermissionRec permission{.bEnabled = true,
                                   .bEditStop = true,
                                   .arStrategyType = {TKrellTradeStrategy::Normal},
                                   .arValidateType = {TOrderValidity::Day, TOrderValidity::GoodTillCancel},
                                   .arOrderType = {TKrellOrderType::Market, TKrellOrderType::Limit}};
    // The broker comes before its accounts, and the connected state last; one Settle then handles
    // the three in that order. With bAuthenticatePasswd set, an order without a password is
    // refused.
    Report<WM_KRELL_BROKER_DESC>(id, {.strNome = "Broker",
                                      .strNomeCompleto = "Whole Broker",
                                      .nAgenteID = 7,
                                      .batAccessType = TBrokerAccessType::batDMA1,
                                      .lstPermission = {permission},
                                      .bHasOCOSupport = true,
                                      .bAuthenticatePasswd = true});
    std::vector<AccountDesc> descriptions;
    for (std::string& account : accounts)
      descriptions.push_back(
          {.strContaID = std::move(account), .strTitular = "Ana", .bValid = true, .pcCurrency = 1});
    Report<WM_KRELL_ACCOUNT_LIST>(id, std::move(descriptions));
    Report<WM_KRELL_CONNECTION_STATE>(id, {id, TBrokerConnectionState::hcsBrokerConnected, 3});
    Settle();
  }

  // No account has orders, on whichever days it asks for.
  void AnswerWithoutOrders() {
    // An answer can lead an account to ask for further days, so rounds are repeated until one
    // brings no new request. Each answer repeats the message id of its request.
    for (auto asked = Feed.TakeOrdersAsked(); !asked.empty(); asked = Feed.TakeOrdersAsked()) {
      for (const KrellOrderHistoryRec& request : asked) {
        Manager->SafeAddOrderHistory({.nBrokerID = request.nBrokerID,
                                      .strAccountID = request.strAccountID,
                                      .ResultType = TReportEndType::Final,
                                      .nMessageID = request.nMessageID});
      }
      Settle();
    }
  }

  TRoteamentoAccount* Account(std::string_view account = "ACC1", TBrokerID id = kBroker) {
    TCorretora* const broker = Manager->GetCorretoraByID(id);
    return broker ? broker->GetAccountByID(account) : nullptr;
  }

  // Passes the manager's checks as it stands after LogIn, so a test can spoil one field and know
  // the cause of a refusal. Its worth is 30 times 100, or 3,000.
  SendOrderRec Order(int64_t quantity = 100) const {
    SendOrderRec order;
    order.AccDesc = TAccountDescription::Create(kBroker, "ACC1");
    order.AssetID = kPetr;
    order.strPassword = kPassword;
    order.dPrice = 30;
    order.dStopPrice = -1;
    order.nQtd = quantity;
    order.TipoOrdem = TKrellOrderType::Limit;
    order.Side = TKrellOrderSide::Buy;
    return order;
  }
  // Copies ids, price and quantity from the request so that the two agree. Local id 5 becomes "S5"
  // as the server's id. The event number also sets the time of the update: event 2 is two seconds
  // after noon, so the higher number is the newer report.
  static KrellOrderRec ReportOf(const KrellNewOrderRec& order, TKrellOrderStatus status, int64_t traded,
                                int64_t event) {
    KrellOrderRec report;
    report.nBrokerID = order.nBrokerID;
    report.strAccountID = order.strAccountID;
    report.AssetID = order.AssetID;
    report.strClOrdID = "S" + IdToStr(order.nKestroID);
    report.nMessageID = order.nMessageID;
    report.nKestroID = order.nKestroID;
    report.dPrice = order.dPrice;
    report.nQtd = order.nQtd;
    report.TipoOrdem = order.TipoOrdem;
    report.Side = order.Side;
    report.Status = status;
    report.ExecType = TKrellExecType{static_cast<uint8_t>(status)};
    report.nCumQtd = traded;
    report.nLeavesQtd = order.nQtd - traded;
    report.sAvgPrice = traded ? order.dPrice : 0;
    report.dtCreationDate = 45'000.5;
    report.dtLastUpdate = 45'000.5 + static_cast<double>(event) / 86'400;
    report.nEventID = event;
    report.nTaskID = report.nStrategyID = -1;
    report.dtCloseDate = IsClosedStatus(status) ? report.dtLastUpdate : 0;
    return report;
  }

  // Members are made in the order of their declaration, so the language is in the registry before
  // the market, the feed, the host and the manager exist. Tests compare texts such as "Invalid
  // Qty" word for word.
  struct TEnglish {  // from the first text on
    TEnglish() { RegWriteStringPath("Software\\Brevanti\\KestroDLL\\1.0\\Preferences", "Language", "1"); }
  } const English;
  TTradedMarket Market;
  TLockedFeed Feed;
  TToldHost Host;
  std::unique_ptr<TRoteamentoManager> Manager;
};

}  // namespace kestro::test
