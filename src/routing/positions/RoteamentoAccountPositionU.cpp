/*
 * Brings the assets of one account or sub-account together as its position and passes orders,
 * trades, position lists and date changes on to them. The account's description, broker and order
 * lists are reached through m_BasicAccount. UpdatePositionList and RecalcOpenBrokerage let others
 * have g_RoutingLock in between, so what they hold on to must stay valid meanwhile.
 * GetPositionAsset requests missing pairs from the broker and notes them in m_lstPendingAssets
 * until the asset is made, a position list ends or the date changes. GetDailyRiskResult adds up
 * the assets for the risk limits.
 */
#include "routing/positions/RoteamentoAccountPositionU.h"

#include <map>
#include <unordered_set>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/TextUtilsU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/OrderListU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {

// The account is held by reference and has to outlive the position.
TRoteamentoAccountPosition::TRoteamentoAccountPosition(IPositionAccount& BasicAccount)
    : m_BasicAccount(BasicAccount) {
  AwaitPositions();
}
TRoteamentoAccountPosition::~TRoteamentoAccountPosition() = default;

const TAccountDescription& TRoteamentoAccountPosition::GetAccDesc() const {
  return m_BasicAccount.GetAccountDescription();
}
IAccountBroker* TRoteamentoAccountPosition::GetCorretora() const { return &m_BasicAccount.Corretora(); }
bool TRoteamentoAccountPosition::GetBrokerIsTest() const { return m_BasicAccount.Corretora().IsTest(); }
bool TRoteamentoAccountPosition::HasDayTrade(uint8_t a_Exchange) const {
  return m_BasicAccount.Corretora().HasDayTrade(a_Exchange);
}
bool TRoteamentoAccountPosition::IsDayTrade() const { return m_BasicAccount.Corretora().IsDayTrade(); }

// Without an account number there is no key, and the path is empty. For loading,
// ResolveAccountRegistryKey settles the key from name and base; otherwise both are simply joined,
// so that broker 15 gets a key below ControlRisk\15.
std::string TRoteamentoAccountPosition::GetPathControlRisk(bool a_bFromLoad) const {
  const TAccountDescription& account = GetAccDesc();
  if (account.strAccountID.empty()) return {};
  const std::string base = RegistryPaths().strRoteamentoKey + "ControlRisk\\" + IdToStr(account.nCorretoraID);
  const std::string name = NameForStorage(account.strAccountID);
  return a_bFromLoad ? ResolveAccountRegistryKey(name, base) : base + "\\" + name;
}

// Assets

std::unique_ptr<TRoteamentoBasicAsset> TRoteamentoAccountPosition::MakeAsset(
    TAssetIdentifier BalanceAssetID) {
  const TAccountDescription& who = GetAccDesc();
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccountPosition.GetAsset : BrokerID=", who.nCorretoraID,
                              " Conta=", who.strAccountID, " SubConta=", who.strSubAccountID,
                              " Ticker=", BalanceAssetID.ToString(), " Hedge=0"));
  }
  // Once its asset is made, a line is no longer pending. The name has to be read here, before the
  // next line moves it away.
  m_lstPendingAssets.erase(BalanceAssetID.ToString());
  return std::make_unique<TRoteamentoAccountAsset>(*this, std::move(BalanceAssetID));
}

// Returns what is held now, which may be null. A pair that is requested on the way does not change
// the result of this call, as its answer is not waited for.
TRoteamentoAccountAsset* TRoteamentoAccountPosition::GetPositionAsset(const TAssetIdentifier& AssetID,
                                                                      int32_t nHedgeID) {
  const auto find = [&](const TAssetIdentifier& id) {
    // The cast relies on MakeAsset building nothing but TRoteamentoAccountAsset.
    return static_cast<TRoteamentoAccountAsset*>(GetBasicAsset(id, nHedgeID));
  };
  const auto isHeld = [](const TRoteamentoAccountAsset* held) {
    constexpr TPositionType kView = TPositionType::ptUndefined;
    // An asset that is flat but was traded today counts as held, so no pair is requested for it.
    return held && (held->HasOpenPosition(kView) || held->GetBuyQtdDaily(kView) != 0 ||
                    held->GetSellQtdDaily(kView) != 0);
  };
  TRoteamentoAccountAsset* const found = find(AssetID);
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (!exchanges || !exchanges->IsRerize(AssetID.nBolsa) || isHeld(found)) return found;

  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset || !asset->IsRerizeSpot() || asset->Info().strBaseAsset == asset->CurrencyAsset()) return found;
  const TAssetIdentifier line = GetBalanceAssetID(AssetID);
  TAssetIdentifier pair = line;
  // The pair sets the base asset against the currency of the routing settings: base BTC and code
  // BRL give BTC/BRL. The exchange stays that of the line.
  pair.strTicker =
      asset->Info().strBaseAsset + "/" + std::string(CurrencyIdToCode(g_RoutingSettings.nCurrency));
  if (!isHeld(find(pair)) || m_lstPendingAssets.contains(line.ToString())) return found;
  const TAccountDescription& account = GetAccDesc();
  // Only an accepted request is noted. A refused one is tried again on the next call, while a
  // noted one keeps repeated calls from asking the broker over and over.
  if (m_BasicAccount.Corretora().RequestPairPosition(account.strAccountID, account.strSubAccountID,
                                                     line.strTicker, line.nBolsa, true)) {
    m_lstPendingAssets.insert(line.ToString());
    LogRoteamento("TRoteamentoAccountPosition.GetPositionAsset: Requested pair position | Ticker=" +
                  line.strTicker + " | Bolsa=" + ExchangeToStr(line.nBolsa));
  }
  return found;
}

// Orders and trades

bool TRoteamentoAccountPosition::Owns(const TRoteamentoOrder& Order) const {
  // Orders of sub-accounts stand in the master's list, so a sub-account has to pick out its own,
  // while the master counts them all.
  const std::string& subAccount = GetAccDesc().strSubAccountID;
  return subAccount.empty() || Order.SubConta() == subAccount;
}

void TRoteamentoAccountPosition::ClearOrders(bool bClearTrades) {
  ForEachAsset([&](TRoteamentoBasicAsset& asset) { asset.ClearOrders(bClearTrades); });
  LogRiskConfig();
}

void TRoteamentoAccountPosition::ClearReplay() {
  ForEachAsset([](TRoteamentoBasicAsset& asset) {
    if (asset.IsReplay()) asset.ClearOrders(false);
  });
  LogRiskConfig();
}

void TRoteamentoAccountPosition::ForgetLostZeroOrders() {
  ForEachAsset([this](TRoteamentoBasicAsset& asset) {
    // An asset is checked against the list of its own kind: a replay's zero order would not be
    // found among the orders of today.
    asset.KeepZeroOrder(m_BasicAccount.PositionOrders(asset.IsReplay()));
  });
}

void TRoteamentoAccountPosition::AddTradesHistory(const std::vector<PositionTradeRec>& lstTrades,
                                                  std::string_view a_strFromClass) {
  LogKestro(RecordText("TRoteamentoAccountPosition.AddTradesHistory: Count=", lstTrades.size(),
                       " FromClass=", a_strFromClass));
  // The keys view the tickers inside lstTrades, which outlives the map. A ticker traded on two
  // exchanges gets one entry, for the asset of its first trade.
  std::map<std::string_view, const TRoteamentoBasicAsset*> assets;  // by ticker
  for (const PositionTradeRec& trade : lstTrades) {
    TRoteamentoBasicAsset* const asset = GetAsset(trade.AssetID);
    // A trade without an asset is logged and passed over; the others are still added.
    if (!asset) {
      LogError("TRoteamentoAccountPosition.AddTradesHistory Asset not found");
      continue;
    }
    asset->AddHistoryTrade(trade);
    if (g_bLogRotOptional) assets.emplace(trade.AssetID.strTicker, asset);
  }
  for (const auto& [ticker, asset] : assets) {
    const TAccountDescription& who = GetAccDesc();
    LogRotOptional(RecordText("TRoteamentoAccountPosition.AddTradesHistory : BrokerID=", who.nCorretoraID,
                              " AccountID=", who.strAccountID, " Asset=", ticker,
                              " Trades=", asset->TradesHistory().size()));
  }
}

void TRoteamentoAccountPosition::RemoveHistoryTrade(const PositionTradeRec& Trade) {
  if (TRoteamentoBasicAsset* const asset = GetBasicAsset(Trade.AssetID, 0)) asset->RemoveHistoryTrade(Trade);
}

void TRoteamentoAccountPosition::ClearHistoryTrades(std::string_view a_strFromClass) {
  LogKestro(RecordText("TRoteamentoAccountPosition.ClearHistoryTrades: ", a_strFromClass, " ",
                       GetAccDesc().ToLogString()));
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.ClearHistoryTrades(); });
}

size_t TRoteamentoAccountPosition::TradesCount() const {
  size_t count = 0;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) { count += asset.TradesHistory().size(); });
  return count;
}

// Assets with traded orders are recounted together from those orders, the rest afterwards one at a
// time with the lock offered in between. An empty set of types or a missing exchange manager
// changes nothing.
void TRoteamentoAccountPosition::RecalcOpenBrokerage(const TBrokerageTypesSet& brkTypes) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (brkTypes.empty() || !exchanges) return;
  const auto isMeant = [&](const TRoteamentoBasicAsset& asset) {
    const uint8_t exchange = asset.AssetID().nBolsa;
    // Replays go by the exchange that they replay, so a replay of 'B' is recounted along with
    // brktBovespa.
    const uint8_t original = exchanges->GetReplayOrigExchange(exchange);
    return brkTypes.contains(TBrokerageTypes::brktAny) ||
           brkTypes.contains(TBrokerageTypes::brktTallowmere) ||
           (brkTypes.contains(TBrokerageTypes::brktBovespa) && original == 'B') ||
           (brkTypes.contains(TBrokerageTypes::brktBMF) &&
            (original == 'F' || exchanges->BMFSynthetic(exchange))) ||
           (brkTypes.contains(TBrokerageTypes::brktRerize) && asset.AssetID().IsCryptoExchange());
  };
  std::unordered_set<TAssetIdentifier> names;
  std::unordered_set<const TRoteamentoBasicAsset*> traded;
  for (const bool isReplay : {false, true}) {
    ForEachOrder(isReplay, [&](const TRoteamentoOrder& order) {
      // The set of names spares a second lookup for assets with many orders. A null from
      // GetBasicAsset does no harm in traded, which is only compared with addresses of assets that
      // exist.
      if (order.TradedQtd() != 0 && names.insert(order.AssetID()).second)
        traded.insert(GetBasicAsset(order.AssetID(), 0));
    });
  }
  g_RoutingLock.LetOthersIn();  // they trade nothing meanwhile, only reports do
  RecountOrders([&](const auto& asset) { return traded.contains(&asset) && isMeant(asset); });
  // Of the others there may be thousands.
  for (size_t i = 0; i < m_dctAssets.Count(); ++i) {
    // Assets are taken by index and the count is read anew each round, since the list may grow
    // while others have the lock.
    TRoteamentoBasicAsset& asset = *m_dctAssets.GetValueByIndex(i);
    if (traded.contains(&asset) || !isMeant(asset)) continue;
    // Nothing is counted between the two calls, as these assets have no traded orders.
    asset.BeginRecount(true);
    asset.EndRecount(true);
    g_RoutingLock.LetOthersIn();
  }
}

// Back office

void TRoteamentoAccountPosition::UpdatePositionList(const KrellAccountPositionReturnRec& AccountPosition) {
  // To find or make thousands of assets takes long: hosts are let in. No asset is ever freed before the rest.
  // Then all change at once.
  std::vector<TRoteamentoBasicAsset*> assets;
  // A null is kept as well, so that assets[i] goes on matching lstPosition[i].
  for (const KrellAccountPositionRec& line : AccountPosition.lstPosition) {
    assets.push_back(GetAsset(line.AssetID));
    g_RoutingLock.LetOthersIn();
  }
  // Clearing all of them first also takes the old position from assets that the new list no longer
  // names. The lock must not be given up between this and the last AddPosition, or others would
  // see positions empty or half filled.
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.ClearPosition(); });
  for (size_t i = 0; i < assets.size(); ++i) {
    if (assets[i]) assets[i]->AddPosition(AccountPosition.lstPosition[i]);
  }
  m_dtLastCheck = AccountPosition.dtLastCheck;
  m_dtLastChange = AccountPosition.dtLastChange;
  // Orders count on top of the new positions, so this has to follow the last AddPosition and come
  // before the risk figures are logged.
  RecountOrders();
  LogRoteamento(RecordText("TRoteamentoAccountPosition.UpdatePositionList : ", GetAccDesc().ToLogString(),
                           " HasPosition=", !AccountPosition.lstPosition.empty(), " TotalPosition=",
                           AccountPosition.lstPosition.size(), " LastCheck=", DateTimeToStr(m_dtLastCheck),
                           " LastChange=", DateTimeToStr(m_dtLastChange)));
  LogRiskConfig();
  const IAccountBroker& broker = m_BasicAccount.Corretora();
  // The list has been applied by now even for a broker without back office; that case is only
  // reported.
  if (!broker.HasBackOffice()) {
    SendStatistic(TStatisticType::stWarnToDeveloper, "Corretora sem custódia e com lista de ativos",
                  IdToStr(broker.CorretoraID()));
  }
}

// Both times are shared with UpdatePositionList, so whichever of the two came last has set them.
bool TRoteamentoAccountPosition::UpdateAccountBalance(const KrellBalanceReturnRec& FinancialBalance) {
  m_AccountBalance = FinancialBalance;
  m_dtLastCheck = FinancialBalance.dtLastCheck;
  m_dtLastChange = FinancialBalance.dtLastChange;
  return true;
}

// A list has no pairs that were asked for: they have to be asked for again.
void TRoteamentoAccountPosition::EndPositionList(const TPositionListEnd& End) {
  TRoteamentoBasicPosition::EndPositionList(End);
  m_lstPendingAssets.clear();
  LogRiskConfig();
}

void TRoteamentoAccountPosition::DateChanged() {
  TRoteamentoBasicPosition::DateChanged();
  // What was requested on the day before no longer blocks GetPositionAsset from asking again.
  m_lstPendingAssets.clear();
  IRoutingEvents* const events = g_RoutingEvents;
  // The account is looked up only when somebody has subscribed. No single asset is named, as the
  // date changes for all of them.
  if (events && events->HasFinancialSubscribers()) {
    events->UpdateFinancialResult(GetCorretora(), events->FindAccount(GetAccDesc()), nullptr,
                                  TFinancialResultChangeType::frcBoth, false);
  }
}

// Results

void TRoteamentoAccountPosition::LogRiskConfig() const {
  // Leaving here also spares working out the figures when the optional log is off.
  if (!g_bLogRotOptional) return;
  const TAccountDescription& who = GetAccDesc();
  LogRotOptional(RecordText("TRoteamentoAccountPosition.RefreshRiskConfig : BrokerID=", who.nCorretoraID,
                            " Conta=", who.strAccountID, " SubConta=", who.strSubAccountID,
                            " ConsecGain=", ConsecutiveGain(), " ConsecLoss=", ConsecutiveLoss(),
                            " NumTrades=", TotalNumberTrades()));
}

// Adds up in the risk currency. Results of 100 and -30 give 70; if a third one can't be converted,
// the answer is nullopt and not 70, so that no limit is judged by a partial sum.
std::optional<double> TRoteamentoAccountPosition::GetDailyRiskResult(TPositionType ptPositionType,
                                                                     bool bLog) const {
  double sum = 0;
  std::string waiting, history;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    // The callback can't end the loop, so once waiting is set the remaining assets are passed over
    // here.
    if (!waiting.empty() || asset.IsReplay() || asset.IsCollateral() || !asset.IsVisible()) return;
    TCurrencyConvertResult ccrRes = TCurrencyConvertResult::ccrOK;
    const auto result = asset.CalculateDailyResult(ptPositionType, ControlRisk().strRiskCurrency, ccrRes);
    // An asset without a result is left out and does not make the sum unknown.
    if (!result) return;
    const bool isKnown =
        ccrRes == TCurrencyConvertResult::ccrOK || ccrRes == TCurrencyConvertResult::ccrFallBackMoment;
    if (!isKnown) {
      waiting = CurrencyConvertResultToStr(ccrRes) + " AccountAsset.AssetID=" + asset.AssetID().ToString();
    }
    // An amount with an unknown rate gets in here too, but waiting is set by then and the sum is
    // not returned.
    sum += result->dResultRS;
    if (bLog && result->dResultRS != 0) {
      history += RecordText("\r\n", asset.AssetID().strTicker, " sTempResultRS=", result->dResultRS,
                            " dResultRS=", sum);
    }
  });
  if (bLog) LogRotOptional("TRoteamentoAccountPosition.GetDailyRiskResult dResultRS history:" + history);
  if (waiting.empty()) return sum;
  LogError("TRoteamentoAccountPosition.GetDailyRiskResult : Result=False ccrRes=" + waiting);
  return std::nullopt;
}

}  // namespace kestro
