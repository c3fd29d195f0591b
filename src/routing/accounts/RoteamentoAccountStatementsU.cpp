// Statements, performance reports and the leverage of an account.

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/OperationFiling.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {

// ---- Statements: one request at a time is at the server

int32_t TRoteamentoAccount::RequestCindralExtratoInfo(TDateTime dtStartDate, TDateTime dtFinalDate,
                                                      int32_t nRequestID) {
  // A queued request comes back through here with the ID it was first given, so the ID returned to
  // the caller stays valid while it waits. Only -1 draws a new one.
  if (nRequestID == -1)
    nRequestID = static_cast<int32_t>(IdValue(m_Corretora.GetNewMessageID(m_strAccountID)));
  // The period covers whole days, whatever times the caller passes. Running a queued request
  // through this again does not change its dates.
  KrellExtratoRequest request{.nRequestID = nRequestID,
                              .nBrokerID = m_nCorretoraID,
                              .strAccount = m_strAccountID,
                              .dtStartDate = DatePartOf(dtStartDate),
                              .dtFinalDate = ReplaceMillisecond(DayEndOfDate(dtFinalDate), 0)};
  // Has to be built before the request is moved away below.
  std::string text = RecordText("TRoteamentoAccount.RequestCindralExtratoInfo : CorretoraID", m_nCorretoraID,
                                " AccountID=", m_strAccountID, " Start=", DateTimeToStr(request.dtStartDate),
                                " End=", DateTimeToStr(request.dtFinalDate), " RequestID=", nRequestID);
  IDataFeedManager* const feed = g_DataFeeder;
  // The request is queued when there is no feed, when another one is unanswered, or when the
  // broker is not yet connected.
  if (!feed || m_bWaitingExtrato || m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) {
    m_lstPendingExtratoRequest.push_back(std::move(request));
    text += " Count=" + std::to_string(m_lstPendingExtratoRequest.size());
  } else {
    // Set before sending: if the answer came during the call, setting it afterwards would leave
    // the account waiting forever.
    m_bWaitingExtrato = true;
    RoteamentoSendCindralExtratoRequest(*feed, std::move(request));
  }
  LogRoteamento(text);
  return nRequestID;
}

// Sends at most one request; the answer to it triggers the next.
void TRoteamentoAccount::RequestPendingExtrato() {
  if (m_lstPendingExtratoRequest.empty()) return;
  // Taken out of the list first, because the call below may append it again. If it still cannot be
  // sent it goes to the back: A, B, C becomes B, C, A.
  const KrellExtratoRequest next = std::move(m_lstPendingExtratoRequest.front());
  m_lstPendingExtratoRequest.erase(m_lstPendingExtratoRequest.begin());
  RequestCindralExtratoInfo(next.dtStartDate, next.dtFinalDate, next.nRequestID);
}

void TRoteamentoAccount::UpdateCindralExtrato(std::vector<KrellCindralExtrato> lstCindralExtrato) {
  TRoteamentoBasicAccount::UpdateCindralExtrato(std::move(lstCindralExtrato));
  // The flag must be cleared before the next request is tried, or that request would only be
  // queued again. An empty statement clears it too.
  m_bWaitingExtrato = false;
  RequestPendingExtrato();
}

// ---- Performance reports

void TRoteamentoAccount::HistoryResultReportPerformance(KrellReportPerformance History) {
  // The account and each of its sub-accounts are subscribed before the operations are handed out.
  // The list is this method's own copy, so its operations can be moved on.
  SubscribeResultReportPerformance(History, false);
  for (const auto& subAccount : m_dctSubAccounts.Values())
    subAccount->SubscribeResultReportPerformance(History, true);
  if (History.lstOperation.empty()) {
    LogRoteamento("TRoteamentoAccount.HistoryResultReportPerformance : " + AnswerText(History) +
                  OperationCountText(History));
  }
  for (OperationPerformance& operation : History.lstOperation) {
    // Read now because the operation is moved away below. The date counts even when the
    // sub-account is unknown and the operation itself is dropped with an error.
    const TDateTime close = operation.dtCloseVis;
    if (operation.strSubAccID.empty()) {
      UpdateReportPerformance(std::move(operation));
    } else if (TRoteamentoSubAccount* const subAccount = GetSubAccountByID(operation.strSubAccID)) {
      subAccount->UpdateReportPerformance(std::move(operation));
    } else {
      LogError(
          "TRoteamentoAccount.HistoryResultReportPerformance : Não atualizou o Report - BasicAcc=NIL "
          "OperationSubAccountID=" +
          operation.strSubAccID);
    }
    // The position of an operation that is open was not closed.
    if (!g_RoutingSettings.GraphicTrades && !IsEmptyDate(close))
      m_dtLastClosing = std::max(m_dtLastClosing, close);
  }
}

// ---- Leverage

TLeverageInfo TRoteamentoAccount::GetLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) const {
  // The base class's value stands unless the asset is a known one on exchange '$'.
  TLeverageInfo leverage = TRoteamentoBasicAccount::GetLeverage(AssetID, nHedgeID);
  const TTradedAsset* const asset = AssetID.nBolsa == '$' ? FindTradedAsset(AssetID) : nullptr;
  if (!asset) return leverage;
  // A missing position counts as 0, the same as a flat one.
  const auto openQuantity = [&](const TAssetIdentifier& id) {
    const TRoteamentoAccountAsset* const position = GetPositionAsset(id, nHedgeID);
    return position ? static_cast<double>(position->GetQtdOpenPosition(TPositionType::ptUndefined)) : 0;
  };
  // With nothing open the asset's maximum applies. Otherwise the open quantity is divided by that
  // of the base asset on the same exchange and feed; if that is 0, the base class's value stays.
  const double open = openQuantity(AssetID);
  if (open == 0) {
    leverage.dLeverage = asset->MaxLeverage();
  } else if (const double base = openQuantity({asset->Info().strBaseAsset, AssetID.nBolsa, AssetID.ftFeed});
             base != 0) {
    // Rounded to a whole number and never below 1: 5000 over 1000 gives 5, while 300 over 1000
    // rounds to 0 and becomes 1. Opposite signs give a negative ratio and also end at 1.
    leverage.dLeverage = std::max(std::nearbyint(open / base), 1.0);
  }
  return leverage;
}

}  // namespace kestro
