// How positions that the server reports get to the account or to one of its sub-accounts.

#include <algorithm>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {

TRotResultType TRoteamentoAccount::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  if (!m_Position) return TRotResultType::rrFail;
  TRoteamentoAccountPosition* position = m_Position.get();
  if (!Position.strSubAccountID.empty()) {
    position = SubPosition(Position.strSubAccountID);
    if (!position) return AddToPendingList(Position);
  }
  const TRotResultType result = position->UpdateDailyPosition(Position);
  if (result != TRotResultType::rrSucess) return result;
  m_Position->UpdateMaxPositionValue();
  m_Position->EvaluateControlRiskProximit();
  if (!m_bWaitingHistory && m_bFullUpdatedPosition) m_Position->UpdateControlRisk();
  return result;
}

TRotResultType TRoteamentoAccount::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  TRoteamentoBasicAccount* account = this;
  if (!Position.strSubAccountID.empty()) {
    account = GetSubAccountByID(Position.strSubAccountID);
    if (!account) return AddToPendingList(Position);
  }
  if (!account->Position()) return TRotResultType::rrFail;
  account->SetClockLastUpdate(HighResNowNs());
  return account->Position()->UpdateOpenPosition(Position);
}

// Keeps the last record for each asset of a sub-account that is not known yet.
template <class Record>
TRotResultType TRoteamentoAccount::AddToPendingList(const Record& Position) {
  constexpr bool kIsDaily = std::is_same_v<Record, AccountTotalPositionRec>;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.AddToPendingList : ", kIsDaily ? "PDaily" : "PIntra",
                              " : CorretoraID=", m_nCorretoraID, " AccountID=", m_strAccountID,
                              " SubAccountID=", Position.strSubAccountID));
  }
  TPedingPosition& pending = m_lstPendingListPosition[RecordText(
      Position.strSubAccountID, " ", Position.AssetID.ToString(), " ", Position.nHedgeID)];
  if constexpr (kIsDaily) {
    pending.Daily = Position;
  } else {
    pending.Intra = Position;
  }
  return TRotResultType::rrPending;
}

void TRoteamentoAccount::ProcessPendingList() {
  if (m_lstPendingListPosition.empty()) return;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.ProcessPendingList : CorretoraID=", m_nCorretoraID,
                              " AccountID=", m_strAccountID));
  }
  // Those that are still unknown come back.
  for (const auto& [key, pending] : std::exchange(m_lstPendingListPosition, {})) {
    CallReported(this, "TRoteamentoAccount.ProcessPendingList : Error=", [&, &position = pending] {
      if (position.Daily) UpdateDailyPosition(*position.Daily);
      if (position.Intra) UpdateOpenPosition(*position.Intra);
    });
  }
}

void TRoteamentoAccount::AwaitPositions() {
  if (m_Position) m_Position->AwaitPositions();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->AwaitPositions();
}

void TRoteamentoAccount::PositionsCame(std::string_view strSubAccountID) {
  TRoteamentoAccountPosition* const position =
      strSubAccountID.empty() ? m_Position.get() : SubPosition(strSubAccountID);
  if (position) position->PositionsCame();
}

void TRoteamentoAccount::ClearAccountPositions(std::string_view strSubAccountID, TReportEndType EndType) {
  TRoteamentoAccountPosition* const position =
      strSubAccountID.empty() ? m_Position.get() : SubPosition(strSubAccountID);
  if (position) position->ClearAccountPositions(EndType);
}

void TRoteamentoAccount::SetFullUpdatedPosition(bool Value) {
  if (std::exchange(m_bFullUpdatedPosition, Value) == Value) return;
  if (Value && !m_bWaitingHistory && m_Position) m_Position->UpdateControlRisk();
}

void TRoteamentoAccount::PositionList(const KrellAccountPositionReturnRec& AccountPosition) {
  if (m_Position) m_Position->UpdatePositionList(AccountPosition);
}

TRoteamentoAccountAsset* TRoteamentoAccount::GetPositionAsset(const TAssetIdentifier& AssetID,
                                                              int32_t nHedgeID) const {
  if (!m_Position) return nullptr;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (m_bIsRerize && nHedgeID != 0 && exchanges && exchanges->IsRerize(AssetID.nBolsa)) {
    TRoteamentoAccountAsset* const collateral = m_Position->GetPositionAsset(AssetID, 0);
    if (collateral && collateral->IsCollateral()) return collateral;
  }
  return m_Position->GetPositionAsset(AssetID, nHedgeID);
}

TRoteamentoAccountAsset* TRoteamentoAccount::GetSubPositionAsset(std::string_view strSubAccountID,
                                                                 const TAssetIdentifier& AssetID,
                                                                 int32_t nHedgeID) const {
  TRoteamentoAccountPosition* const position = SubPosition(strSubAccountID);
  return position ? position->GetPositionAsset(AssetID, nHedgeID) : nullptr;
}

TRoteamentoAccount* TRoteamentoAccount::GetAccountOfDescription(const TAccountDescription& AccDesc) {
  IRoutingEvents* const events = g_RoutingEvents;
  IAccountBroker* const broker = events ? events->FindBroker(AccDesc.nCorretoraID) : nullptr;
  return broker ? broker->GetAccountByID(AccDesc.strAccountID) : nullptr;
}

}  // namespace kestro
