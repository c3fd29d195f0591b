// What copy instances and the search for strategies say.
#include <algorithm>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/client/KrellFrameU.h"
#include "routing/rules/OrderRules.h"
#include "wallets/CopyPlanFields.h"
#include "wallets/WalletProtocolDecoderU.h"

namespace kestro {

using krell::Ansi;
using krell::LongAnsi;
using krell::Unused;

namespace {

// Most messages say in which version they are written. One that is not known is refused.
bool IsKnownVersion(uint8_t nVersion, uint8_t nLast, std::string_view strOperation) {
  if (nVersion <= nLast) return true;
  LogError(
      RecordText("TWalletProtocolDecoder.", strOperation, " : ERROR : Protocolo incorreto = ", nVersion));
  return false;
}
bool ReadVersion(TKrellFields& fields, uint8_t nLast, std::string_view strOperation) {
  const auto version = fields.Take<uint8_t>();
  return !fields.Failed() && IsKnownVersion(version, nLast, strOperation);
}

void ReadAssets(TKrellFields& fields, TAssetsPerClass& dctAssets) {
  for (int32_t left = fields.ReadCount(3); left > 0 && !fields.Failed(); --left) {
    TradedAssetRec asset;
    fields.Read(Ansi{asset.strTicker}, asset.nBolsa, asset.actType);
    if (asset.actType <= TAssetClassType::actFutures) dctAssets[asset.actType].push_back(std::move(asset));
  }
}
void ReadBrokers(TKrellFields& fields, std::vector<TBrokerID>& lstBrokers) {
  for (int32_t left = fields.ReadCount(4); left > 0; --left) lstBrokers.push_back(fields.Take<TBrokerID>());
}
void ReadInstanceBrokers(TKrellFields& fields, std::vector<InstanceBroker>& lstBrokers) {
  for (int32_t left = fields.ReadCount(11); left > 0 && !fields.Failed(); --left) {
    InstanceBroker& broker = lstBrokers.emplace_back();
    fields.Read(LongAnsi{broker.strBrokerName}, broker.nBrokerID, broker.bSimulator);
    for (int32_t servers = fields.ReadCount(4); servers > 0; --servers)
      broker.lstKrellInstances.push_back(fields.Take<int32_t>());
  }
}
void ReadTextIfThere(TKrellFields& fields, std::string& strText) {
  if (fields.RemainingSize() >= 2) fields.Read(LongAnsi{strText});
}

void ReadLimits(TKrellFields& fields, TNewWallet& w) {
  fields.Read(w.dOperationalLimit, w.dMarginFutures, w.dMarginSpot, w.dMarginOptions, w.dtStartOperation,
              w.dtEndOperation, w.bAllowSpot, w.bAllowFuture, w.bAllowOptions, w.bAllowOptionSell);
}

void ReadSignalWallet(TKrellFields& fields, TNewWallet& w, bool& isInList) {
  fields.Read(w.bDelete, isInList);
  ReadLimits(fields, w);
  fields.Read(w.bVisible, w.bEnabled, w.nChatID, w.dCostToFollow, w.nMaxFollowers, w.dRecommendedFinancial,
              w.dMinimumFinancial, LongAnsi{w.strWalletDescription});
  ReadAssets(fields, w.dctAssets);
  ReadBrokers(fields, w.lstAllowedBrokers);
  fields.Read(w.asApprovalStatus);
  fields.ReadIfThere(w.bDayTradeStrat);
}

void ReadFollowerWallet(TKrellFields& fields, TNewWallet& w, bool& isInList) {
  fields.Read(w.nSignalWalletID, w.nSignalUserID, w.nSignalBrokerID, Ansi{w.strSignalAccountID},
              Ansi{w.strSignalSubAccountID}, w.bDelete, isInList, w.wssStatus);
  if (w.wtWallet == TWalletType::SubAccountFollower) {
    fields.Read(w.bCopyWhenFollow, w.nPlanID);
    return;
  }
  fields.Read(w.dMultiplier, w.cosEntryStrategy, w.dEntrySpread, w.nEntrySpreadTimer, w.cosOutStrategy,
              w.dOutSpread, w.nOutSpreadTimer, w.bCopyWhenFollow, w.bFollowInverted);
  ReadLimits(fields, w);
  fields.Read(w.pcCurrency, w.dDailyLossLimit, w.dMonthlyLossLimit, w.dDailyGainLimit, w.dDailyDrawdown,
              w.dMonthlyDrawdown);
  fields.ReadIfThere(w.bSignalEnabled);
  if (w.wtWallet == TWalletType::SignalFollower) ReadTextIfThere(fields, w.strRejectionHint);
}

}  // namespace

// ---- Answers to requests

void TWalletProtocolDecoder::ProcessCopyInstanceMessageResult(TKrellFields& fields) {
  CopyMessageResultRec result;
  if (!fields.Read(result.nInstanceID, result.nMessageID, result.ResultCode, Ansi{result.strMessage})) return;
  LogRotOptional(
      RecordText("TWalletProtocolDecoder.ProcessCopyInstanceMessageResult : MessageID=", result.nMessageID,
                 " Result=", OrderEventStatusToString(result.ResultCode), " Message=", result.strMessage));
  PostToWallets(WM_WALLET_STRATEGY_MESSAGE_RETURN, std::move(result));
}

void TWalletProtocolDecoder::ProcessCopyTradeMessageResult(TInstance&, TKrellFields& fields) {
  CopyResultRec result;
  if (const auto version = fields.Take<uint8_t>(); version != 0)
    return LogError(RecordText("Protocolo incorreto = ", version));
  if (!fields.Read(result.nMessageID, result.ResultCode, LongAnsi{result.strMessage})) return;
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessCopyTradeMessageResult :  MessageID=", result.nMessageID,
                 " ResultCode=", RequestResultToString(result.ResultCode), " Message=", result.strMessage));
  if (auto request = m_dctPendingMessages.extract(result.nMessageID)) {
    if (auto* const strategy = std::get_if<FavoriteStrat>(&request.mapped())) {
      if (result.ResultCode != TRequestResult::Success)
        PostToWallets(WM_WALLET_STRATEGY_REMOVE_WAITING, std::move(*strategy));
    } else if (auto* const subAccount = std::get_if<TCopySubAccountResult>(&request.mapped())) {
      subAccount->ResultCode = result.ResultCode;
      SafePostMessage(g_CopySubAccountHandle, WM_COPY_SUBACCOUNT_FOLLOW_RESULT,
                      std::make_unique<TCopySubAccountResult>(std::move(*subAccount)));
    }
  }
  PostToWallets(WM_WALLET_STRATEGY_MESSAGE_RESULT, std::move(result));
}

// A chart comes in pages, as long as its request has no result.
void TWalletProtocolDecoder::ProcessCopyTradeChartHistoryResult(TInstance&, TKrellFields& fields) {
  constexpr int32_t kDay = 32;
  if (!ReadVersion(fields, 0, "ProcessCopyTradeChartHistoryResult")) return;
  const auto request = m_dctPendingMessages.find(fields.Take<TMessageID>());
  if (request == m_dctPendingMessages.end()) return;
  auto* const chart = std::get_if<ChartInfoResultRec>(&request->second);
  if (!chart) return;
  ChartInfoResultRec page{.nMessageID = request->first};
  fields.Read(page.nUserID, page.nWalletID, page.nBrokerID, Ansi{page.strAccountID},
              Ansi{page.strSubAccountID});
  std::vector<ChartDailyResultRec> days(static_cast<size_t>(fields.ReadCount(kDay)));
  for (ChartDailyResultRec& day : days) fields.Read(day.dtDate, day.dResult, day.dPoints, day.dPercentage);
  if (!fields.Read(page.bSentAll)) return;
  page.lstDailyResults = std::move(chart->lstDailyResults);
  page.lstDailyResults.insert(page.lstDailyResults.end(), days.begin(), days.end());
  page.nDaysCount = static_cast<int32_t>(page.lstDailyResults.size());
  const auto [first, last] = std::ranges::minmax_element(days, {}, &ChartDailyResultRec::dtDate);
  const auto dateOf = [&](auto day) { return DateToLogString(day == days.end() ? 0 : day->dtDate); };
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessCopyTradeChartHistoryResult :  MessageID=", page.nMessageID,
                 " WalletID=", page.nWalletID, " BrokerID=", page.nBrokerID, " nUserID=", page.nUserID,
                 " nDaysCount=", page.nDaysCount, " dtStart=", dateOf(first), " dtEnd=", dateOf(last)));
  *chart = std::move(page);
  if (chart->bSentAll) PostToWallets(WM_WALLET_STRATEGY_CHARTINFO_RETURN, std::exchange(*chart, {}));
}

// ---- Instances and their wallets

void TWalletProtocolDecoder::ProcessCopyTradeSummary(TInstance&, TKrellFields& fields) {
  constexpr TFollowType kSubAccounts{3};
  if (!ReadVersion(fields, 0, "ProcessCopyTradeSummary")) return;
  InstanceCopyRec info;
  fields.Read(info.nInstanceID, LongAnsi{info.strInstanceName}, info.bAdmin, info.apType);
  ReadInstanceBrokers(fields, info.lstBrokerSignal);
  const bool hasFollowers = fields.RemainingSize() > 0;
  if (hasFollowers) ReadInstanceBrokers(fields, info.lstBrokerFollow);
  if (fields.Failed()) return;
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessCopyTradeSummary  : nProtocolVersion=0",
                           " strInstanceName=", info.strInstanceName, " nInstanceID=", info.nInstanceID,
                           " AppType=", FollowTypeToString(info.apType), " nBrokersCount=",
                           (hasFollowers ? info.lstBrokerFollow : info.lstBrokerSignal).size()));
  if (const platform::WindowId window = g_CopySubAccountHandle; window && info.apType == kSubAccounts)
    SafePostMessage(window, WM_COPY_SUBACCOUNT_INSTANCE_ID, std::make_unique<int64_t>(info.nInstanceID));
  PostToWallets(WM_WALLET_INSTANCE_INFO, std::move(info));
}

void TWalletProtocolDecoder::ProcessCopyTradeWalletDetails(TInstance&, TKrellFields& fields) {
  if (!ReadVersion(fields, 1, "ProcessCopyTradeWalletDetails")) return;
  StrategyInfoResultRec r;
  r.bDayTradeStrat = true;
  fields.Read(r.nMessageID, r.nUserID, r.nWalletID, r.nBrokerID, Ansi{r.strAccountID},
              Ansi{r.strSubAccountID}, LongAnsi{r.strStrategyName}, LongAnsi{r.strStrategyDefinition},
              r.apType, r.nStoreID, r.ptPlanType, r.dMaxDrawDown, r.dBiggestGain, r.dBiggestLoss,
              r.dAverageResult, r.nAvgContractSize, r.nPositiveTrades, r.nNegativeTrades, r.nTradedDays,
              r.nAvgTradesWeek, r.nAvgTradeTime, r.dtCreation, r.dtUpdate, r.dtStartOperationTime,
              r.dtEndOperationTime, r.dRecommendedFinancial, r.dMinimumFinancial, r.dWeekResultSpotPct,
              r.dMonthResultSpotPct, r.dYearResultSpotPct, r.dWeekResultFuturesPts, r.dMonthResultFuturesPts,
              r.dYearResultFuturesPts, r.dWeekResultOptionsPct, r.dMonthResultOptionsPct,
              r.dYearResultOptionsPct, r.dAssetsUnderManagement);
  for (int32_t left = fields.ReadCount(2); left > 0 && !fields.Failed(); --left) {
    TAssetIdentifier asset;
    fields.Read(Ansi{asset.strTicker}, asset.nBolsa);
    r.lstTradedAssets.push_back(FromServerAsset(asset));
  }
  ReadAssets(fields, r.dctAssets);
  ReadBrokers(fields, r.lstAllowedBrokers);
  fields.ReadAllIfThere(r.nStars, r.nRatingAmount);
  fields.SkipIfThere(1);
  fields.ReadIfThere(r.bDayTradeStrat);
  if (fields.Failed()) return;
  r.nOperations = static_cast<int32_t>(int64_t{r.nPositiveTrades} + r.nNegativeTrades);
  LogRoteamento("TWalletProtocolDecoder.ProcessCopyTradeWalletDetails : " + r.ToString());
  PostToWallets(WM_WALLET_STRATEGY_DETAILS_RESULT, std::move(r));
}

void TWalletProtocolDecoder::ProcessCopyTradeWalletList(TInstance& instance, TKrellFields& fields) {
  using enum TWalletType;
  TNewWallet wallet;
  wallet.nInstanceID = instance.nInstanceID;
  wallet.wsStatus = TWalletStatus::Unknown;
  bool isInList = false;
  const bool isKnown = ReadVersion(fields, 0, "ProcessCopyTradeWalletList");
  fields.Read(wallet.nWalletID, wallet.nBrokerID, wallet.nUserID, Ansi{wallet.strAccountID},
              Ansi{wallet.strSubAccountID}, LongAnsi{wallet.strWalletName}, wallet.wtWallet);
  const bool isSignal = wallet.wtWallet == SignalAdmin || wallet.wtWallet == SignalMAM;
  const bool isFollower = IsFollowerWalletType(wallet.wtWallet);
  if (isSignal) ReadSignalWallet(fields, wallet, isInList);
  if (isFollower) ReadFollowerWallet(fields, wallet, isInList);
  if (isSignal || isFollower) {
    ReadTextIfThere(fields, wallet.strTitular);
    fields.ReadIfThere(wallet.bFromThisLicense);
  }
  if (!isKnown || fields.Failed()) {
    instance.Wallets.bDamaged = true;
    return;
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessCopyTradeWalletList :", wallet.ToString(),
                           " bFull=", isInList));
  if (!isInList) return PostToWallets(WM_WALLET_STRATEGY_HISTORY_UPDATE, std::move(wallet));
  instance.Wallets.dctRecords.insert_or_assign(wallet.nWalletID, std::move(wallet));
}

void TWalletProtocolDecoder::ProcessCopyTradeHistoryResult(TInstance& instance, TKrellFields& fields) {
  TReportEndType type{};
  if (!ReadVersion(fields, 0, "ProcessCopyTradeHistoryResult") || !fields.Read(type)) return;
  if (type == TReportEndType::WalletHistoryEnd) {
    EndWallets(instance.Wallets, {.nInstanceID = instance.nInstanceID},
               &IWalletManager::SafeAddWalletStrategyHistoryFull, WM_WALLET_STRATEGY_HISTORY_UPDATE);
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessCopyTradeHistoryResult :  InstanceID=",
                           instance.nInstanceID, " HistoryResult=", ReportEndTypeToString(type)));
}

// ---- Plans of copy trading between sub-accounts

void TWalletProtocolDecoder::ProcessCopySubAccountPlanInfo(TInstance& instance, TKrellFields& fields) {
  TCopySubAccountPlanDescription plan;
  plan.InstanceID = instance.nInstanceID;
  fields.Read(Unused{9}, plan.ID, LongAnsi{plan.Name});
  WithPlanSettings(plan, [&](auto&... setting) { fields.Read(setting...); });
  if (fields.Failed()) return;
  LogRoteamento("TWalletProtocolDecoder.ProcessCopySubAccountPlanInfo  Plan=" + plan.ToString());
  SafePostMessage(g_CopySubAccountHandle, WM_COPY_SUBACCOUNT_PLAN_INFO,
                  std::make_unique<TCopySubAccountPlanDescription>(std::move(plan)));
}

void TWalletProtocolDecoder::ProcessCopySubAccountPlanSummary(TInstance& instance, TKrellFields& fields) {
  fields.Read(Unused{9});
  const auto count = fields.Take<uint16_t>();
  for (int left = count; left > 0 && !fields.Failed(); --left) {
    TCopySubAccountPlanDescription plan;
    plan.InstanceID = instance.nInstanceID;
    if (fields.Read(Unused{2}, plan.ID, LongAnsi{plan.Name}, plan.Inverted, plan.Deleted))
      instance.Plans.dctRecords.insert_or_assign(plan.ID, std::move(plan));
  }
  bool isFull = false, isLast = false;
  if (!fields.Read(isFull, isLast)) {
    instance.Plans.bDamaged = true;
    return;
  }
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessCopySubAccountPlanSummary Count=", count, " Full=", isFull));
  if (!isLast) return;
  auto plans = std::make_unique<std::vector<TCopySubAccountPlanDescription>>();
  for (auto& [id, plan] : instance.Plans.dctRecords) plans->push_back(std::move(plan));
  SafePostMessage(g_CopySubAccountHandle, WM_COPY_SUBACCOUNT_PLAN_SUMMARY, std::move(plans), 0,
                  isFull && !instance.Plans.bDamaged);
  instance.Plans = {};
}

// ---- Strategies that were searched for, and positions of those that are followed

void TWalletProtocolDecoder::ProcessSearchResult(TKrellFields& fields) {
  constexpr int32_t kNoRequest = -1;
  const auto isLast = fields.Take<bool>();
  const auto version = fields.Take<uint8_t>();
  int32_t request = 0;
  bool isEmpty = false;
  if (fields.Failed() || !IsKnownVersion(version, 3, "ProcessSearchResult") || !fields.Read(request, isEmpty))
    return;
  WalletStrategyRec s;
  if (!isEmpty) {
    s.bFromSearch = true;
    s.nMaxFollowers = -1;
    fields.Read(s.nUserID, s.nWalletID, s.wtWallet, LongAnsi{s.strStrategyName}, LongAnsi{s.strTrader},
                s.nInstanceID, s.nBrokerID, Ansi{s.strAccount}, Ansi{s.strSubAccount}, s.bAllowSpot,
                s.bAllowFuture, s.bAllowOptions, s.ptPlanType, s.bEnabled, s.bVisible, s.bRemove,
                s.nFollowers, s.dWeeklyPerct, s.dMonthlyPerct, s.dYearlyPerct, s.dWeeklyPts, s.dMonthlyPts,
                s.dYearlyPts, s.nStoreID, s.apType);
    if (version == 0) s.ptPlanType = TPlanType{s.ptPlanType != TPlanType{}};
    ReadAssets(fields, s.dctAssets);
    ReadBrokers(fields, s.lstAllowedBrokers);
    if (version >= 1) fields.Read(s.dFollowCost, s.pcCurrency);
    if (version >= 2) fields.Read(s.nStars, s.nRatingAmount);
    s.nStars = std::max(s.nStars, 0);
    s.nRatingAmount = std::max(s.nRatingAmount, 0);
    fields.ReadIfThere(s.nMaxFollowers);
    if (fields.Failed()) return;
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessSearchResult : nRequestID=", request, " bEmpty=",
                           isEmpty, " bLast=", isLast, " ", isEmpty ? std::string() : s.ToString()));
  if (request == kNoRequest) {
    if (!isEmpty) ToWallets(&IWalletManager::SafeAddWalletStrategySingle, std::move(s));
    return;
  }
  const auto [search, isNew] = m_dctSearches.try_emplace(request);
  if (isNew) LogRoteamento(RecordText("TWalletProtocolDecoder.GetSearchDecodingRec : nRequestID=", request));
  if (!isEmpty) search->second.push_back(std::move(s));
  if (!isLast) return;
  ToWallets(&IWalletManager::SafeAddWalletStrategyFull, {request, std::move(search->second)});
  m_dctSearches.erase(search);
  LogRoteamento(RecordText("TWalletProtocolDecoder.RemoveSearchDecodingRec : nRequestID=", request));
}

void TWalletProtocolDecoder::ProcessRealTimeData(TKrellFields& fields) {
  if (!ReadVersion(fields, 3, "ProcessRealTimeData")) return;
  RealTimePacket packet;
  packet.nMsgID = TMessageID{fields.Take<int32_t>()};
  if (!fields.Read(packet.nUserID, packet.nWalletID, packet.nBrokerID, Ansi{packet.strAccount},
                   Ansi{packet.strSubAccount}, Ansi{packet.AssetID.strTicker}, packet.AssetID.nBolsa,
                   packet.bosOpenSide, packet.nOpenQtd, packet.dOpenAvgPrice, packet.nDailyBuyQtd,
                   packet.nDailySellQtd, packet.dDailyBuyAvgPrice, packet.dDailySellAvgPrice)) {
    return;
  }
  packet.AssetID = FromServerAsset(packet.AssetID);
  ToWallets(&IWalletManager::SafeAddRealTimeData, std::move(packet));
}

}  // namespace kestro
