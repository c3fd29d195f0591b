/*
 * Sets up one real account with test doubles around it: a broker, a feed that records what is
 * sent, and events that give the time and note what the account tells. The account reaches them
 * through the broker reference and through global pointers, which the fixture sets before it
 * builds the account and clears after destroying it. A test makes a Request, hands it over with
 * Send and plays the server's part with Report or Answer. The clock in m_Events and the counters
 * for ids and events are shared, so each report is newer than the one before.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/RoutingRequests.h"
#include "support/IdleRouting.h"
#include "support/RecordingFeed.h"
#include "support/Support.h"

namespace kestro::test {

// Counts days; the fraction is the time of day, so 45000.5 is noon.
inline constexpr TDateTime kToday = 45'000;

class TEvents final : public TIdleRoutingEvents {
 public:
  TDateTime ServerClock(bool) const override { return m_dtNow; }
  bool ClockSynchronizedWithServer() const override { return true; }
  IAccountBroker* FindBroker(TBrokerID) override { return m_Broker; }
  void RefreshOrderStatus(IAccountBroker*, TRoteamentoBasicAccount*, TRoteamentoOrder* Order) override {
    // Keeps the values as they are at this moment, so a test can look back at each state that was
    // told.
    m_lstTold.push_back(Order->Values());
  }

  TDateTime m_dtNow = kToday + 0.5;
  // Given for any broker id. Not owned; the fixture sets it before the first account exists.
  IAccountBroker* m_Broker = nullptr;
  std::vector<TOrderValues> m_lstTold;
};

// Knows the last request for orders, which the next list answers.
class TAccountFeed final : public TRecordingFeed {
 public:
  // Reads the id before the message is moved on to the base class. A newer request overwrites an
  // older one that has not been answered.
  bool TellKrell(platform::Message request) override {
    if (request.id == WM_KRELL_ORDER_HISTORY)
      m_nAsked = static_cast<const KrellOrderHistoryRec*>(request.payload.get())->nMessageID;
    return TRecordingFeed::TellKrell(std::move(request));
  }
  TMessageID m_nAsked = TMessageID::None;
};

// A broker with one account.
class TBroker final : public TIdleAccountBroker {
 public:
  TBrokerConnectionState ConnectionState() const override { return m_State; }
  bool CanSendOrder(uint8_t, TKrellOrderType type) const override { return type != TKrellOrderType::Funari; }
  std::vector<std::string> GetListValidity(uint8_t) const override { return {"X", "Y", "Z"}; }
  std::vector<std::string> GetListOrderTypes(uint8_t) const override { return {"Market", "", "Limit"}; }
  // Whatever id is asked for, the answer is the one account.
  TRoteamentoAccount* GetAccountByID(std::string_view) override { return m_Account; }
  TRoteamentoBasicAccount* GetBasicAccountByID(std::string_view, std::string_view) override {
    return m_Account;
  }
  bool SendCancel(std::string_view, std::string_view strClOrdID, const TSecretText& strSenha,
                  TOrderSourceType Origin, std::string_view, int64_t, std::string& strMessage) override {
    // Without a connection nothing is noted. Otherwise the id is noted before the account decides,
    // so m_lstCancelled also has cancels that the account then declines.
    if (m_State != TBrokerConnectionState::hcsBrokerConnected) return false;
    EXPECT_EQ(strSenha.Reveal(), "digest");
    m_lstCancelled.emplace_back(strClOrdID);
    return m_Account->AddOrderCancel(strClOrdID, GetNewMessageID({}, 0), strMessage, Origin);
  }
  bool SendSubAccountPlanAssetList(std::string_view, const SubAccountPlanDesc&, std::string&,
                                   SubAccountPlanListRequest Request) override {
    m_lstPlanAssets.push_back(std::move(Request));
    return true;
  }

  TBrokerConnectionState m_State = TBrokerConnectionState::hcsBrokerConnected;
  // Not owned: NewAccount points it to each new account.
  TRoteamentoAccount* m_Account = nullptr;
  std::vector<std::string> m_lstCancelled;
  std::vector<SubAccountPlanListRequest> m_lstPlanAssets;
};

// An account with everything that it asks.
class AccountWorld : public testing::Test {
 protected:
  AccountWorld() {
    // The globals come before the account, which may look for them as soon as it is built.
    g_ExchangeManager = &m_Exchanges;
    g_DataFeeder = &m_Feed;
    g_RoutingEvents = &m_Events;
    m_Events.m_Broker = &m_Broker;
    NewAccount();
  }
  ~AccountWorld() override {
    // The account goes first, while the globals still point to living objects.
    m_Account.reset();
    g_RoutingEvents = nullptr;
    g_DataFeeder = nullptr;
    g_ExchangeManager = nullptr;
  }

  void NewAccount(TUserType type = TUserType::utOwner) {
    // Ends the old account before the new one is built, so that two never exist side by side.
    m_Account.reset();
    m_Account = std::make_unique<TRoteamentoAccount>(m_Broker, "4711", "Ana", type, uint8_t{1},
                                                     std::vector<uint8_t>{});
    // Set before Init, so that a lookup through the broker during Init finds the new account.
    m_Broker.m_Account = m_Account.get();
    m_Account->Init();
  }

  // Each call takes a new message id and a new local id, the first being 1001. To send the same
  // request twice, keep the record and do not call this again.
  KrellNewOrderRec Request(double price = 30, int64_t quantity = 100) {
    return {.nMessageID = m_Broker.GetNewMessageID({}, 0),
            .nKestroID = TLocalOrderID{++m_nLastLocal},
            .AssetID = {"PETR4", 'B', 0},
            .dPrice = price,
            .nQtd = quantity,
            .TipoOrdem = TKrellOrderType::Limit,
            .Side = TKrellOrderSide::Buy,
            .TipoStop = TKrellStopType::Unknown};
  }
  TRoteamentoOrder* Send(const KrellNewOrderRec& request) {
    return m_Account->AddOrderMessage(request, m_strError);
  }

  // What the server reports of a request.
  KrellOrderRec Report(const KrellNewOrderRec& request, TKrellOrderStatus status, int64_t traded = 0) {
    // The traded quantity has to suit the status, as nothing here derives one from the other:
    // Filled for an order of 100 needs traded = 100, or the report would say that 100 are still
    // open.
    KrellOrderRec report;
    report.strSubAccountID = request.strSubAccountID;
    report.AssetID = request.AssetID;
    report.strClOrdID = "S" + IdToStr(request.nKestroID);
    report.nMessageID = request.nMessageID;
    report.nKestroID = request.nKestroID;
    report.dPrice = request.dPrice;
    report.nQtd = request.nQtd;
    report.TipoOrdem = request.TipoOrdem;
    report.Side = request.Side;
    report.Status = status;
    report.ExecType = TKrellExecType{static_cast<uint8_t>(status)};
    report.nCumQtd = traded;
    report.nLeavesQtd = request.nQtd - traded;
    report.dtCreationDate = m_Events.m_dtNow;
    report.nEventID = ++m_nLastEvent;
    // Moves the shared clock on by one second, so the update is later than the creation, and the
    // next report later still.
    report.dtLastUpdate = m_Events.m_dtNow = m_Events.m_dtNow + 1.0 / 86'400;
    report.dtCloseDate = IsClosedStatus(status) ? report.dtLastUpdate : 0;
    report.nTaskID = report.nStrategyID = -1;
    return report;
  }

  // A list of orders that the account has asked for; else one that the server sends by itself.
  bool Answer(KrellOrderHistoryListRec list = {}) {
    // Takes the id out: a second Answer without a new request in between has no id and counts as a
    // list the server sends by itself.
    list.nMessageID = std::exchange(m_Feed.m_nAsked, TMessageID::None);
    return m_Account->OrderHistory(list);
  }

  // The first lists of a session: of today, and of the days before.
  void TakeFirstLists() {
    m_Account->RequestOrderHistory();
    // The second turn uses the id of whatever the account has asked for by then.
    for (int list = 0; list < 2; ++list) Answer();
  }

  // The requests of one kind that have gone to the server since the last call, whatever their number.
  template <class Record>
  std::vector<Record> Sent(uint32_t message) {
    std::vector<Record> records;
    // Empties the feed: letters of other kinds are dropped, so a test cannot ask for a second kind
    // afterwards.
    for (auto& letter : m_Feed.Take()) {
      if (letter.Message.id == message) records.push_back(std::move(*letter.Message.Take<Record>()));
    }
    return records;
  }

  // Must stay the first member: members are built in the order they are declared, and the language
  // has to be written before the others exist.
  struct TEnglish {  // from the first text on
    TEnglish() { RegWriteStringPath("Software\\Brevanti\\KestroDLL\\1.0\\Preferences", "Language", "1"); }
  } const m_English;
  TExchangeManager m_Exchanges;
  TAccountFeed m_Feed;
  TEvents m_Events;
  TBroker m_Broker;
  // Declared after the broker, feed and events it uses, so it would also be destroyed before them.
  std::unique_ptr<TRoteamentoAccount> m_Account;
  std::string m_strError;
  int64_t m_nLastLocal = 1'000, m_nLastEvent = 0;
};

}  // namespace kestro::test
