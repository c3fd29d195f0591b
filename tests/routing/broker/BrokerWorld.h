/*
 * Sets up one broker for tests, with fakes for what it asks of the program and a record of what it
 * sends. The constructor points two globals at the fixture's feed and events and then takes the
 * broker through its start-up calls; the destructor drops the broker before it clears them. A test
 * logs in, drives the broker and reads its messages with Sent. Reading empties the feed, so a
 * count covers what was sent since the last read. As the globals are shared, worlds must not
 * overlap.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "records/KrellOrderRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "support/IdleRouting.h"
#include "support/RecordingFeed.h"
#include "support/Support.h"
#include "support/TradedMarket.h"

namespace kestro::test {

inline constexpr TBrokerID kBroker{12};
inline const TAssetIdentifier kStock{"PETR4", 'B', 0};

class TBrokerEvents final : public TIdleRoutingEvents {
 public:
  TDateTime ServerClock(bool) const override { return m_dtNow; }
  IAccountBroker* FindBroker(TBrokerID id) override { return id == kBroker ? m_Broker : nullptr; }
  void ForgetAccount(TRoteamentoBasicAccount& Account) override {
    m_lstForgotten.push_back(Account.AccountID());
  }

  // The whole part is the day and the fraction the time, so this is noon. Report moves it on by a
  // second each time.
  TDateTime m_dtNow = 45'000.5;
  IAccountBroker* m_Broker = nullptr;
  std::vector<std::string> m_lstForgotten;
};

// A broker, what it asks, and what it sends. On a thread with messages.
class TBrokerWorld {
 public:
  TBrokerWorld() {
    g_DataFeeder = &Feed;
    g_RoutingEvents = &Events;
    NewBroker();
  }
  // The broker goes first, so that its destructor still finds both globals set.
  ~TBrokerWorld() {
    Broker.reset();
    g_RoutingEvents = nullptr;
    g_DataFeeder = nullptr;
  }

  // As after a new start
  void NewBroker() {
    // Cleared before the old broker is freed, so that FindBroker can't hand out a dangling pointer
    // in between.
    Events.m_Broker = nullptr;
    Broker.reset();
    Broker = std::make_unique<TCorretora>(kBroker);
    // Set before the start-up calls, so that a lookup by id during them finds the new broker.
    Events.m_Broker = Broker.get();
    Broker->AfterCreate();
    Broker->PopulateDictionaryWithLoadedAccountsFromFile();
  }
  void SaveBroker() {
    std::vector<std::function<void()>> writes;
    Broker->SaveBroker(writes);
    WriteBrokerFiles(writes);
  }

  static BrokerPermissionRec Permission(TBrokerPermissionGroup group = TBrokerPermissionGroup::bpgBovespa) {
    return {.bEditStop = true,
            .arStrategyType = {TKrellTradeStrategy::DayTrade},
            .arValidateType = {TOrderValidity::Day, TOrderValidity::GoodTillCancel},
            .arOrderType = {TKrellOrderType::Market, TKrellOrderType::Limit, TKrellOrderType::StopLimit},
            .PermissionGroup = group};
  }
  static BrokerDesc Definition() {
    return {.strNome = "Açores",
            .strNomeCompleto = "Corretora dos Açores",
            .nAgenteID = 3,
            .nKrellAgentID = 7,
            .batAccessType = TBrokerAccessType::batDMA1,
            .lstPermission = {Permission()},
            .bHasOCOSupport = true,
            .bHasSwing = true,
            .bServerDelvane = true,
            .mtMarginAllowed = TMarginType::mtBoth,
            .pmPositionAllowed = TPositionMode::Hedge,
            .bAuthenticatePasswd = true,
            .bRealTimeMargin = true};
  }
  static AccountDesc Account(std::string id) {
    return {.strContaID = std::move(id), .strTitular = "Ana", .bValid = true, .pcCurrency = 1};
  }

  // Described, connected, with these accounts
  void LogIn(std::vector<std::string> accounts = {"4711"}) {
    Broker->UpdateBrokerDefinition(Definition());
    Broker->ChangeConnectionState(TBrokerConnectionState::hcsBrokerConnected, 3);
    List(accounts);
    // Drops what the login itself sent, so that tests count their own messages only.
    Feed.Take();
  }
  bool List(const std::vector<std::string>& accounts) {
    Broker->BeginAccountList();
    bool isChanged = false;
    // The update stands left of the "or" so that it runs for each account. The other way round,
    // the first change would keep the rest of the list from being sent.
    for (const std::string& id : accounts) isChanged = Broker->UpdateAccountList({Account(id)}) || isChanged;
    return Broker->EndAccountList() || isChanged;
  }

  // The account has no orders, on whichever days it asks for.
  void AnswerWithoutOrders() {
    TRoteamentoAccount& account = *Broker->GetAccountByID("4711");
    account.OrderHistory({});
    // The requests are gathered once, before the first answer, and each answer carries the id of
    // its request.
    for (const KrellOrderHistoryRec& request : Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY))
      account.OrderHistory({.nMessageID = request.nMessageID});
  }

  static SendOrderRec Order(double price = 30, int64_t quantity = 100) {
    return {.AccDesc = TAccountDescription::Create(kBroker, "4711"),
            .AssetID = kStock,
            .strPassword = "digest",
            .dPrice = price,
            .dStopPrice = -1,
            .nQtd = quantity,
            .TipoOrdem = TKrellOrderType::Limit,
            .Side = TKrellOrderSide::Buy};
  }
  TRoteamentoOrder* Send(SendOrderRec order) { return Broker->SendOrder(std::move(order), strMessage); }

  // The server's report of an order, which gives it the id "S1"
  KrellOrderRec Report(const TRoteamentoOrder& order, std::string clOrdID,
                       TKrellOrderStatus status = TKrellOrderStatus::New) {
    // Starting from the order's own record keeps the ids by which the account recognises the
    // order.
    KrellOrderRec report = order.GetKrellOrderRec();
    report.nBrokerID = kBroker;
    report.strAccountID = "4711";
    report.strClOrdID = std::move(clOrdID);
    report.Status = status;
    // Nothing is filled yet, so the whole quantity is still open.
    report.nLeavesQtd = report.nQtd;
    // One second is 1/86,400 of a day. The clock moves with the report, so a later report also has
    // a later time.
    report.dtCreationDate = report.dtLastUpdate = Events.m_dtNow = Events.m_dtNow + 1.0 / 86'400;
    report.nTaskID = report.nStrategyID = -1;
    report.nEventID = ++m_nLastEvent;
    return report;
  }
  // An order that the server has accepted
  TRoteamentoOrder& OpenOrder(const std::string& clOrdID, SendOrderRec order = Order()) {
    TRoteamentoOrder* const sent = Send(std::move(order));
    EXPECT_NE(sent, nullptr) << strMessage;
    const KrellOrderRec report = Report(*sent, clOrdID);
    TRoteamentoOrder* const known = Broker->GetAccountByID("4711")->NewOrderFull(report).Order;
    // The report must lead to the order that was sent, not to a second one beside it.
    EXPECT_EQ(known, sent);
    Feed.Take();
    return *known;
  }

  template <class Record>
  std::vector<Record> Sent(uint32_t message) {
    std::vector<Record> records;
    // Take empties the feed, so letters with other messages are lost here. To look at two kinds
    // after one action, take the feed once and sort it yourself.
    for (auto& letter : Feed.Take()) {
      if (letter.Message.id == message) records.push_back(std::move(*letter.Message.Take<Record>()));
    }
    return records;
  }

  // Members are built in the order of their declaration, so the language is set before the market,
  // the feed and the broker exist.
  struct TEnglish {  // from the first text on
    TEnglish() { RegWriteStringPath("Software\\Brevanti\\KestroDLL\\1.0\\Preferences", "Language", "1"); }
  } const m_English;
  TTradedMarket Market;
  TRecordingFeed Feed;
  TBrokerEvents Events;
  std::unique_ptr<TCorretora> Broker;
  std::string strMessage;

 private:
  int64_t m_nLastEvent = 0;
};

}  // namespace kestro::test
