#include "algo/AlgoritmosDataTypesU.h"

#include "core/Text.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

template <size_t... Code>
TStrategyParameters MakeParameters(size_t code, std::index_sequence<Code...>) {
  TStrategyParameters parameters;
  (void)((Code == code && (parameters.emplace<Code>(), true)) || ...);
  return parameters;
}

template <class Assets>
std::string JoinTickers(const Assets& assets) {
  std::string text;
  for (const auto& asset : assets) text += (text.empty() ? "" : "|") + asset.AssetID.strTicker;
  return text;
}

}  // namespace

TStrategyParameters NewStrategyParameters(TParticipativaStrategy psStrategy) {
  return MakeParameters(static_cast<size_t>(psStrategy),
                        std::make_index_sequence<std::variant_size_v<TStrategyParameters>>());
}

bool TSpreadRec::IsCross() const {
  using enum TSpreadStrategy;
  return ssStrategy == ssPriceDiffCross || ssStrategy == ssFinancialDiffCross ||
         (ssStrategy >= ssDurationCross && ssStrategy <= ssInclinationCross);
}

std::string TCustomRec::StrategyText() const { return tptType == TCustomType::tptCorvath ? "MSO" : ""; }

std::string TTaskRec::TickersText() const {
  if (Status && !Status->lstAssets.empty()) return JoinTickers(Status->lstAssets);
  if (const TParticipativaRec* const participativa = Participativa()) return participativa->AssetID.strTicker;
  if (const TSpreadRec* const spread = Spread()) return JoinTickers(spread->lstAssets);
  const TCustomRec* const custom = Custom();
  return custom && custom->Corvath ? custom->Corvath->AssetID.strTicker : "";
}

std::string TTaskRec::ToLogString() const {
  std::string careIds;
  for (const int64_t id : lstCareID) careIds += " " + std::to_string(id);
  return RecordText(" nCorretoraID=", nCorretoraID, " strAccountID=", strAccountID, " GHP=", strOperatorID,
                    " strDeskID=", strDeskID, " strMemoID=", strMemoID, " nMessageID=", nMessageID,
                    " nKestroID=", nKestroID, " nTaskID=", nTaskID, " nCareID=", careIds,
                    " nWalletID=", nWalletID, " bUseTradingHour=", bUseTradingHour,
                    " bUseCrossMatch=", bUseCrossMatch, " bStartPaused=", bStartPaused,
                    " bHistory=", bHistory, " ttType=", TaskTypeToStr(ttType),
                    " dtCreation=", DateTimeToStr(dtCreation), " dtClose=", DateTimeToStr(dtClose),
                    " dtLastUpdate=", DateTimeToStr(dtLastUpdate), " dtStart=", DateTimeToStr(dtStart),
                    " dtEnd=", DateTimeToStr(dtEnd), " tsSource=", TaskSourceToText(tsSource),
                    " TradeStrategy=", TradeStrategy, " : ", Status ? Status->ToLogString() : "");
}

std::string TVellundResp::ToLogString() const {
  std::string text = TaskTypeToStr(ttType) + " :";
  if (ttType == TAlgoTaskType::ttParticipativa) {
    text += RecordText(" nRemainWouldQtd=", nRemainWouldQtd, " dRemainFinancial=", dRemainFinancial,
                       " dAvgWouldPrice=", dAvgWouldPrice, " nExecQtdWould=", nExecQtdWould,
                       " nOpenQtdWould=", nOpenQtdWould, " dOpenWouldPrice=", dOpenWouldPrice,
                       " nQtdLate=", nQtdLate, " dWouldFinancial=", dWouldFinancial, " > ");
  } else if (ttType == TAlgoTaskType::ttSpread) {
    text += RecordText(" dEffective=", dEffective, " dSpreadMarket=", dSpreadMarket, " > ");
  }
  for (const TResponseAsset& asset : lstAssets) {
    text += RecordText(" Ativo=", asset.AssetID.ToString(), " Status=", AssetStatusToStr(asset.asStatus),
                       " Msg=", asset.strReason, " TotalQuantity=", asset.nTotalQuantity,
                       " ExecutedQtd=", asset.nExecutedQtd, " RemainingQtd=", asset.nRemainingQtd,
                       " OpenQtd=", asset.nOpenQtd, " OpenPrice=", asset.dOpenPrice,
                       " AveragePrice=", asset.dAveragePrice);
  }
  return text;
}

std::string TCareRec::ToLogString() const {
  return RecordText(" nBrokerID=", nBrokerID, " strSenderAccID=", strSenderAccID, " GHP=", strOperatorID,
                    " strOperatorName=", strOperatorName, " nMessageID=", nMessageID, " nCareID=", nCareID,
                    " strExternID=", strExternID, " ccsStatus=", CareStatusToStr(ccsStatus),
                    " AssetID=", AssetID.ToString(), " nQtd=", nQtd, " dPrice=", dPrice, " nNewQtd=", nNewQtd,
                    " dNewPrice=", dNewPrice, " bosSide=", KrellOrderSideToString(bosSide),
                    " lstOrders.Count=", lstOrders.size(), " lstTasks.Count=", lstTasks.size(),
                    " strInstruction=", strInstruction, " strNewInstruction=", strNewInstruction,
                    " nQtdExec=", nQtdExec, " dAvgPrice=", dAvgPrice, " nQtdManual=", nQtdManual,
                    " dAvgManual=", dAvgManual, " strMessage=", strMessage, " bHistory=", bHistory,
                    " dtCreation=", DateToLogString(dtCreation), " dtClose=", DateToLogString(dtClose),
                    " bCancel=", bCancel);
}

}  // namespace kestro
