/*
 * Sets up position tests in which the clock, prices, broker and accounts live in memory under the
 * test's control. The assets and events objects install themselves in global pointers while they
 * exist, so the routing code reaches them without being handed them. A test sets prices, builds
 * server messages with the fixture's helpers, passes order reports through an account into its
 * position, then checks the position and what the broker and events objects recorded. Requests are
 * counted or stored, not carried out, so any answer has to come from the test.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "assets/AssetScene.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "records/CurrencyTable.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/orders/IOrderAccount.h"
#include "routing/orders/OrderListU.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "support/IdleRouting.h"
#include "support/PositionAge.h"
#include "support/Support.h"

namespace kestro::test {

constexpr auto kBuy = TKrellOrderSide::Buy;
constexpr auto kSell = TKrellOrderSide::Sell;
const TAssetIdentifier kStock{"PETR4", 'B', 0};

// Assets whose prices the test sets.
class TTestAssets final : public ITradedAssets {
 public:
  // The global holds one instance at a time, and the destructor clears it, so a second instance
  // must not overlap the first.
  explicit TTestAssets(const TScene& scene) : m_Scene(scene) { g_TradedAssets = this; }
  ~TTestAssets() { g_TradedAssets = nullptr; }

  TTradedAsset* Find(const TAssetIdentifier& id) override {
    const auto found = m_Assets.find(id.ToString());
    return found == m_Assets.end() ? nullptr : found->second.get();
  }
  TConversionRate GetConversionRate(std::string_view source, std::string_view dest, uint8_t) override {
    // Equal or empty currencies need no conversion: the answer is OK and dRate keeps its default.
    // A pair missing from Rates answers ccrWait, which lets a test play out a rate that has not
    // arrived yet.
    if (source.empty() || dest.empty() || source == dest) return {.ccrRes = TCurrencyConvertResult::ccrOK};
    const auto rate = Rates.find(CurrencyPair(source, dest));
    if (rate == Rates.end()) return {.ccrRes = TCurrencyConvertResult::ccrWait};
    return {.ccrRes = TCurrencyConvertResult::ccrOK, .dRate = rate->second};
  }
  TConversionRate GetPastRate(std::string_view source, std::string_view dest, const TAssetIdentifier& id,
                              TDateTime date) override {
    // The date is part of the key and must match exactly, time of day included. Without a match
    // the current rate stands in, so a test that does not care about history need only fill Rates.
    const auto rate = PastRates.find({CurrencyPair(source, dest), date});
    if (rate == PastRates.end()) return GetConversionRate(source, dest, id.nBolsa);
    return {.ccrRes = TCurrencyConvertResult::ccrOK, .dRate = rate->second};
  }
  TConversionRate GetPastPrice(const TAssetIdentifier& id, TDateTime date) override {
    // Prices share the map with rates, under a pair whose second half is empty. Unlike GetPastRate
    // there is no fallback to the current price: a missing date answers ccrWait.
    const auto price = PastRates.find({CurrencyPair(id.strTicker, {}), date});
    if (price == PastRates.end()) return {.ccrRes = TCurrencyConvertResult::ccrWait};
    return {.ccrRes = TCurrencyConvertResult::ccrOK, .dRate = price->second};
  }
  // The count grows when a test adds a pair or date, but not when it overwrites the value of an
  // existing one.
  uint32_t ArrivedRates() const override { return static_cast<uint32_t>(Rates.size() + PastRates.size()); }
  void AddSubscriber(const TAssetIdentifier& id, ITradedAssetNotifiable* subscriber) override {
    // One subscriber is kept per asset: emplace leaves the first in place if another follows.
    // Removal goes by asset alone, whichever subscriber asks.
    Subscribers.emplace(id.ToString(), subscriber);
  }
  void RemoveSubscriber(const TAssetIdentifier& id, ITradedAssetNotifiable*) override {
    Subscribers.erase(id.ToString());
  }

  void SetPrice(const TAssetIdentifier& id, double price, const TNewTickerInfo* info = nullptr,
                double lastClose = 0, int daysAgo = 0) {
    const std::unique_ptr<TAsset> asset = m_Scene.Make(id.strTicker, id.nBolsa);
    if (info) asset->AddDescription(*info);
    FullQuoteAssetSignal quote;
    quote.AssetID = id;
    quote.dtDate = GetSynchronizedNow() - daysAgo;
    quote.curClose = price;
    quote.AssetState = TTickerState::tsOpened;
    asset->GetQuote().Add(quote);
    FullLastCloseAssetSignal closes;
    closes.dAdjustedLastDayClose = lastClose;
    asset->GetQuote().Add(closes);
    // This replaces the asset from an earlier call, so pointers that Find returned before are no
    // longer valid. It comes before the notice below, so a subscriber that calls Find from its
    // handler gets the new price.
    m_Assets[id.ToString()] = std::make_unique<TTradedAsset>(*asset);
    const auto subscriber = Subscribers.find(id.ToString());
    if (subscriber != Subscribers.end()) subscriber->second->AssetCotationChange(*m_Assets[id.ToString()]);
  }

  std::map<std::string, double> Rates;                            // by pair
  std::map<std::pair<std::string, TDateTime>, double> PastRates;  // "BTC/" has the prices of BTC
  // Not owned: a subscriber must remove itself before it is destroyed, or a later SetPrice would
  // call it.
  std::map<std::string, ITradedAssetNotifiable*> Subscribers;

 private:
  const TScene& m_Scene;
  std::map<std::string, std::unique_ptr<TTradedAsset>> m_Assets;
};

// It is 14:00, when the stock exchange trades, whenever the test runs.
struct TTradingHours {
  TTradingHours() {
    // A day is 1.0, so 14.0 / 24 adds fourteen hours to today's date.
    const TDateTime afternoon = CurrentDate() + 14.0 / 24;
    SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(afternoon), CaptureTimeMarker()));
  }
};

class TTestEvents final : public TIdleRoutingEvents {
 public:
  TTestEvents() { g_RoutingEvents = this; }
  ~TTestEvents() override { g_RoutingEvents = nullptr; }

  // Both clocks stand still at dtNow and ignore their flag, so time passes only when the test
  // changes that field.
  TDateTime ServerClock(bool) const override { return dtNow; }
  TDateTime KrellClock(bool) const override { return dtNow; }
  bool ClockSynchronizedWithServer() const override { return bSynchronized; }
  bool HasServerTime() const override { return bHasServerTime; }
  // The two conversions undo each other. With nHoursBehind = 3, 14:00 becomes 11:00 local, and
  // 11:00 local becomes 14:00 again.
  TDateTime ConvertKrellToLocalTime(TDateTime time) const override { return time - nHoursBehind / 24.0; }
  TDateTime ConvertLocalToKrellTime(TDateTime time) const override { return time + nHoursBehind / 24.0; }
  int64_t GetAssetOrderNumber(const TAssetIdentifier&, const TAccountDescription&, TKrellOrderSide) override {
    return nOpenOrders;
  }
  bool HasFinancialSubscribers() const override { return bFollowed; }
  void SafeAddUpdateFinancialResult(RotBasicAssetInfo) override { ++nRefreshes; }
  void UpdateFinancialResult(IAccountBroker*, TRoteamentoBasicAccount*, TRoteamentoBasicAsset*,
                             TFinancialResultChangeType type, bool) override {
    LastChange = type;
  }
  // The request is only stored. A test reads the list to see what would be sent once the cancels
  // are done.
  void ZeroAfterCancels(ZeroOrderRec zero) override { lstZeros.push_back(std::move(zero)); }
  void ReverseAfterCancels(ReverseOrderRec reverse) override { lstReverses.push_back(std::move(reverse)); }

  // Changing this moves the clocks of this class only, not the server time marker that
  // TTradingHours has set.
  TDateTime dtNow = CurrentDate() + 14.0 / 24;  // today, 14:00
  int nHoursBehind = 0;                         // the user's time, behind the server's
  int64_t nOpenOrders = 0;
  bool bSynchronized = true, bHasServerTime = true, bFollowed = false;
  int nRefreshes = 0;
  TFinancialResultChangeType LastChange{};
  std::vector<ZeroOrderRec> lstZeros;
  std::vector<ReverseOrderRec> lstReverses;
};

class TTestBroker final : public TIdleAccountBroker {
 public:
  bool IsMocked() const override { return bMocked; }
  void SendKestroRiskInnerAction(const TAccountDescription&, TKestroRiskActionType) override { ++nAsked; }
  void SendKestroRiskInnerCreate(TKestroRiskInner rule) override { lstRules.push_back(std::move(rule)); }

  bool RequestPairPosition(std::string_view, std::string_view, std::string_view ticker, uint8_t exchange,
                           bool) override {
    // The request is accepted, but no position follows; the test has to deliver one itself.
    lstPairs.push_back({std::string(ticker), exchange, 0});
    return true;
  }

  // bNewTest is read once, when an account is constructed. The fixture's own account already
  // exists when a test body starts, so a test that sets the flag must then create another account.
  bool bMocked = false, bNewTest = false;
  int nAsked = 0;
  std::vector<TAssetIdentifier> lstPairs;
  std::vector<TKestroRiskInner> lstRules;
};

// An account with its orders and its position.
class TTestAccount final : public IOrderAccount, public IPositionAccount {
 public:
  explicit TTestAccount(TTestBroker& broker, std::string account = "123", std::string subAccount = {})
      : m_Broker(broker), m_Description(TAccountDescription::Create(TBrokerID{7}, account, subAccount)) {
    m_Description.bCorretoraIsNewTest = broker.bNewTest;
    // Built in the body, not in the initializer list, because it receives this account and may
    // call back into it: by now the description is complete and the order lists exist.
    Position.emplace(*this);
    Position->Init();
  }

  TBrokerID CorretoraID() const override { return m_Description.nCorretoraID; }
  int32_t AgentID() const override { return 0; }
  const std::string& AccountID() const override { return m_Description.strAccountID; }
  const std::string& NomeTitular() const override { return m_Description.strTitular; }
  std::string GetSubTitular(std::string_view) const override { return {}; }
  TUserType UserType() const override { return {}; }
  uint8_t CurrencyID() const override { return 1; }
  uint8_t FeedID() const override { return 0; }
  bool BrokerIsTest() const override { return false; }
  bool CanEditStopPrice(uint8_t) const override { return false; }
  uint8_t GetProtocolVersion() const override { return 3; }
  const TBrokerageTables& Brokerage() const override { return m_Brokerage; }
  TDateTime Clock() const override { return m_Broker.Clock(); }

  const TAccountDescription& GetAccountDescription() const override { return m_Description; }
  IAccountBroker& Corretora() const override { return m_Broker; }
  // Report fills only Orders, so a replay test has to put its orders into Replays itself.
  const TOrderList& PositionOrders(bool bReplay) const override { return bReplay ? Replays : Orders; }
  TLeverageInfo GetLeverage(const TAssetIdentifier&, int32_t) const override { return {.dLeverage = 1}; }
  bool HasPendingCancelOrders(const TAssetIdentifier&, int64_t) const override { return bPendingCancels; }
  bool HasPendingCancelOrders() const override { return bPendingCancels; }
  bool AreOrdersAwaited() const override { return bAwaitedOrders; }
  bool IsDayOver() const override { return false; }

  // What the server reports of an order goes to the position, as accounts do it.
  TRoteamentoOrder& Report(const KrellOrderRec& report) {
    TRoteamentoOrder* order = Orders.Find(report.strClOrdID, TMessageID::None, TLocalOrderID::None);
    // Read before the update, which changes the order in place and would lose the old value. A new
    // order had no brokerage, so it starts from an empty Currency.
    const Currency before = order ? order->Brokerage() : Currency{};
    if (order) {
      Orders.Update(*order, [&] { order->UpdateOrder(report); });
    } else {
      order = &Orders.Add(std::make_unique<TRoteamentoOrder>(*this, report));
    }
    // The position comes last, because PositionOrders hands it this same list, which must already
    // hold the new state of the order.
    Position->UpdateOrder(*order, before);
    return *order;
  }

  bool bPendingCancels = false, bAwaitedOrders = false;
  TOrderList Orders, Replays;
  // Declared after the order lists, so it is destroyed before them.
  std::optional<TRoteamentoAccountPosition> Position;

 private:
  TTestBroker& m_Broker;
  TAccountDescription m_Description;
  TBrokerageTables m_Brokerage;
};

class TPositionTest : public testing::Test {
 protected:
  TRoteamentoAccountAsset& Stock(TTestAccount& account) {
    TRoteamentoAccountAsset* const asset = account.Position->GetPositionAsset(kStock, 0);
    // Throwing ends the test with a readable failure instead of dereferencing null.
    if (!asset) throw std::runtime_error("The account has no position in the stock");
    return *asset;
  }
  TRoteamentoAccountAsset& Stock() { return Stock(Account); }

  // A pair of coins, traded by tenths.
  TAssetIdentifier AddCoin(double price, double minNotional = 0, uint8_t code = '4') {
    ExchangeInfoRec exchange;
    exchange.nExchange = code;
    exchange.bIsRerize = true;
    // The exchange gets the same code as the asset below, so the two belong together. No
    // conversion rate is added: converting USDT to another currency answers ccrWait until the test
    // fills Rates.
    Scene.Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(exchange));
    TNewTickerInfo info;
    info.AssetID = {"BTC/USDT", code, 0};
    info.strCurrency = "USDT";
    info.strBaseAsset = "BTC";
    info.dQtdIncrement = 0.1;
    info.sContractMultiplier = 1;
    info.dMinNotional = minNotional;
    Assets.SetPrice(info.AssetID, price, &info);
    return info.AssetID;
  }

  // An order that has traded this so far.
  KrellOrderRec Order(const std::string& id, TKrellOrderSide side, std::vector<KrellTradeRec> trades,
                      int64_t quantity = 0) const {
    KrellOrderRec report;
    report.AssetID = kStock;
    report.strClOrdID = id;
    report.Side = side;
    report.TipoOrdem = TKrellOrderType::Limit;
    // The average is weighted by quantity. Trades of 100 at 10.00 and 300 at 12.00 give 4600 / 400
    // = 11.50.
    double value = 0;
    for (const KrellTradeRec& trade : trades) {
      report.nCumQtd += trade.nQtd;
      value += trade.dPrice * static_cast<double>(trade.nQtd);
    }
    // Without trades the average keeps its default, which avoids dividing by zero.
    if (report.nCumQtd > 0) report.sAvgPrice = value / static_cast<double>(report.nCumQtd);
    // The order is never smaller than what it traded. With 400 traded, leaving quantity out gives
    // 400, none left and Filled; a quantity of 1000 leaves 600 and PartiallyFilled.
    report.nQtd = std::max(quantity, report.nCumQtd);
    report.nLeavesQtd = report.nQtd - report.nCumQtd;
    report.Status = report.nLeavesQtd == 0 ? TKrellOrderStatus::Filled : TKrellOrderStatus::PartiallyFilled;
    report.dtCreationDate = report.dtLastUpdate = Events.dtNow;
    if (report.nLeavesQtd == 0) report.dtCloseDate = Events.dtNow;
    report.lstTrade = std::move(trades);
    // Ids run 1, 2, 3 across all orders of a test, so a report built later has the higher id.
    report.nEventID = ++m_nEvents;
    report.Age = NextPositionAge(static_cast<int64_t>(Events.dtNow));
    report.curBrokerage = {-10'000};
    return report;
  }
  KrellTradeRec Trade(int64_t quantity, double price, double second = 0) const {
    // The offset is in seconds, of which a day has 86,400; a negative one puts the trade before
    // dtNow.
    return {.dtDate = Events.dtNow + second / 86'400, .dPrice = price, .nQtd = quantity};
  }
  // The server's view of today's trades and of the position that they leave.
  AccountOpenPositionRec Open(int64_t quantity, double price, int64_t event = 0) const {
    AccountOpenPositionRec position;
    position.AssetID = kStock;
    // The sign of the quantity picks the side: -300 becomes a sell of 300.
    position.apConsolidated = {quantity > 0 ? kBuy : kSell, std::abs(quantity), price};
    // Zero would otherwise count as a sell, so a flat position is reset to the default, without
    // side or price.
    if (quantity == 0) position.apConsolidated = {};
    position.apIntraday = position.apConsolidated;
    // The default 0 is below any id from Order, whose first is 1. Pass an order's id to say that
    // the position already includes it.
    position.nLastEventID = event;
    position.Age = NextPositionAge(static_cast<int64_t>(Events.dtNow));
    return position;
  }
  AccountTotalPositionRec Daily(int64_t bought, double buyPrice, int64_t sold, double sellPrice) const {
    AccountTotalPositionRec position;
    position.AssetID = kStock;
    // Intraday and consolidated get the same figures, as if nothing was carried over from earlier
    // days.
    position.nIntradayBuyQtd = position.nConsolBuyQtd = bought;
    position.nIntradaySellQtd = position.nConsolSellQtd = sold;
    position.dIntradayBuyAvgPrice = position.dConsolBuyAvgPrice = buyPrice;
    position.dIntradaySellAvgPrice = position.dConsolSellAvgPrice = sellPrice;
    return position;
  }

  // The order of these members matters. The server time is set before the others are built, and
  // the account comes last of the objects because it needs the broker and the two globals; it is
  // also destroyed before them.
  TTradingHours Hours;
  TScene Scene;
  TTestEvents Events;
  TTestAssets Assets{Scene};
  TTestBroker Broker;
  TTestAccount Account{Broker};
  // Mutable so that the const Order can count. Each test gets a new fixture, so ids start again at
  // 1.
  mutable int64_t m_nEvents = 0;
};

}  // namespace kestro::test
