// How positions that the server reports get to the account or to one of its sub-accounts.

#include <algorithm>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/IWalletManager.h"

namespace kestro {

// Brings positions from the server to the account or, when a sub-account is named, to that one.
// What names a sub-account that is not known yet goes to m_lstPendingListPosition, and
// ProcessPendingList later sends it through the same update methods. The end of a position list
// can wait there too, and it is told after the positions it belongs to. The maximum value and the
// control risk are those of the account's own position, even if a sub-account has changed; the
// control risk waits until the history is there and the positions are complete.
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
  // The clock is set on the account that the position belongs to, so a sub-account's position
  // leaves that of the main account alone. It is set whatever the update returns.
  account->SetClockLastUpdate(HighResNowNs());
  return account->Position()->UpdateOpenPosition(Position);
}

template <class Record>
TRotResultType TRoteamentoAccount::AddToPendingList(const Record& Position) {
  if (g_bLogRotOptional) {
    constexpr bool kIsDaily = std::is_same_v<Record, AccountTotalPositionRec>;
    LogRotOptional(RecordText("TRoteamentoAccount.AddToPendingList : ", kIsDaily ? "PDaily" : "PIntra",
                              " : CorretoraID=", m_nCorretoraID, " AccountID=", m_strAccountID,
                              " SubAccountID=", Position.strSubAccountID));
  }
  // The first position of an unknown sub-account creates its entry; daily and open positions share
  // it.
  m_lstPendingListPosition[Position.strSubAccountID].Keep(Position);
  return TRotResultType::rrPending;
}

// The map is exchanged for an empty one before the walk, because the update methods may add to
// m_lstPendingListPosition again. Walking the member itself would break when it grows, and what
// came back would be mixed with what is still to be done.
void TRoteamentoAccount::ProcessPendingList() {
  if (m_lstPendingListPosition.empty()) return;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.ProcessPendingList : CorretoraID=", m_nCorretoraID,
                              " AccountID=", m_strAccountID));
  }
  // Those that are still unknown come back.
  for (const auto& [subAccount, pending] : std::exchange(m_lstPendingListPosition, {}))
    TakePositions(subAccount, pending);
}

void TRoteamentoAccount::AwaitPositions() {
  // Until SetFullUpdatedPosition(true) is called, daily positions no longer work out the control
  // risk.
  m_bFullUpdatedPosition = false;
  if (m_Position) m_Position->AwaitPositions();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->AwaitPositions();
  AwaitWalletPositions();
}

void TRoteamentoAccount::AwaitWalletPositions() {
  IWalletManager* const wallets = g_WalletManager;
  if (!wallets) return;
  for (TRoteamentoBasicPosition* const wallet : wallets->TryGetWallets(m_nCorretoraID, m_strAccountID))
    wallet->AwaitPositions();
}

void TRoteamentoAccount::TakePositions(const std::string& strSubAccountID, const TPendingPositions& Pending) {
  if (TRoteamentoAccountPosition* const position = PositionOf(strSubAccountID)) {
    // Told before the positions are taken over; the end itself follows after the last of them.
    for (const TPositionListEnd& end : Pending.Ends()) position->PositionListCame(end);
  }
  std::string errors;
  Pending.ForEach([&](const auto& position) {
    const auto update = [&] {
      // The lambda takes the position as a const reference, so the comparison has to name that
      // type: the bare record type would match nothing.
      if constexpr (std::is_same_v<decltype(position), const AccountTotalPositionRec&>) {
        UpdateDailyPosition(position);
      } else {
        UpdateOpenPosition(position);
      }
    };
    // A position that throws must not keep the others from being taken over. The texts are
    // collected and reported once after the walk.
    platform::Guard(update, [&] { errors += " " + CurrentExceptionText(); });
  });
  if (!errors.empty())
    TExceptionObject::SilentException(this, "TRoteamentoAccount.ProcessPendingList : Error=" + errors);
  // If the sub-account is still unknown, its positions are back in the pending list by now, and
  // their ends join them there.
  for (const TPositionListEnd& end : Pending.Ends()) EndPositionList(strSubAccountID, end);
}

void TRoteamentoAccount::EndPositionList(const std::string& strSubAccountID, const TPositionListEnd& End) {
  if (TRoteamentoAccountPosition* const position = PositionOf(strSubAccountID))
    return position->EndPositionList(End);
  m_lstPendingListPosition[strSubAccountID].EndPositionList(End);
}

void TRoteamentoAccount::SetFullUpdatedPosition(bool Value) {
  // The exchange stores the value and yields the old one, so setting the same value twice works
  // out the control risk once.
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
  // Collateral is held under hedge 0 and answers for each hedge. Asked for hedge 5, a Rerize
  // account gives the asset of hedge 0 if that is collateral, and looks for hedge 5 otherwise.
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
  // An unknown sub-account gives null, just like an asset that its position does not have.
  return position ? position->GetPositionAsset(AssetID, nHedgeID) : nullptr;
}

TRoteamentoAccount* TRoteamentoAccount::GetAccountOfDescription(const TAccountDescription& AccDesc) {
  IRoutingEvents* const events = g_RoutingEvents;
  // Null comes back when there are no routing events or no such broker.
  IAccountBroker* const broker = events ? events->FindBroker(AccDesc.nCorretoraID) : nullptr;
  return broker ? broker->GetAccountByID(AccDesc.strAccountID) : nullptr;
}

}  // namespace kestro
