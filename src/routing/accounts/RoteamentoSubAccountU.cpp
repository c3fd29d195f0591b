/*
 * Implements the part of an account that has its own holder, plan and loss limits but no order
 * lists. Identity and currency are taken from the master when the object is built, while later
 * questions about brokerage, orders and the end of the day are passed on to the master each time.
 * Open orders are taken from the master's list and narrowed to this sub-account by its ID. The
 * server's changes arrive through UpdateSubAccount and SetLosses.
 */
#include "routing/accounts/RoteamentoSubAccountU.h"

#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "records/SubAccountRecords.h"
#include "routing/accounts/OpenOrders.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro {

// The base is built before m_MasterAccount is bound, so its values are read from the parameter
// Account. They are the master's values at this moment; nothing in this class refreshes them when
// the master changes.
TRoteamentoSubAccount::TRoteamentoSubAccount(TRoteamentoAccount& Account, std::string strSubAccountID,
                                             std::string strSubTitular, bool bHabilitado,
                                             int32_t nSubAccountPlanoID)
    : TRoteamentoBasicAccount(Account.Corretora(), {.strAccountID = Account.AccountID(),
                                                    .strSubAccountID = std::move(strSubAccountID),
                                                    .strTitular = Account.NomeTitular(),
                                                    .strSubTitular = std::move(strSubTitular),
                                                    .utUserType = TUserType::utSubAccount,
                                                    .pcCurrency = Account.CurrencyID(),
                                                    .lstAllowExchanges = Account.AllowExchanges()}),
      m_MasterAccount(Account),
      m_nSubAccountPlanoID(nSubAccountPlanoID),
      m_bHabilitado(bHabilitado) {
  LogRoteamento(RecordText(
      "TRoteamentoSubAccount.Create : CorretoraID=", m_nCorretoraID, " AccountID=", m_strAccountID,
      " SubAccountID=", m_strSubAccountID, " Habilitado=", m_bHabilitado, " SubTitular=", m_strSubTitular,
      " PlanoID=", m_nSubAccountPlanoID, " Feed=", FeedID(), " UserType=", GetUserTypeText(m_utUserType)));
}

TRoteamentoSubAccount::~TRoteamentoSubAccount() {
  // Close has to run here, while this class's members and overrides still exist. In the base
  // destructor virtual calls would no longer reach them.
  Close();
  LogRoteamento(RecordText("TRoteamentoSubAccount.Destroy : CorretoraID=", m_nCorretoraID,
                           " AccountID=", m_strAccountID, " SubAccountID=", m_strSubAccountID,
                           " Feed=", FeedID(), " UserType=", GetUserTypeText(m_utUserType)));
}

bool TRoteamentoSubAccount::UpdateSubAccount(const SubAccountDesc& ServerSubAccount) {
  // The loss limits are not compared, because they arrive through SetLosses.
  if (ServerSubAccount.strNomeTitular == m_strSubTitular && ServerSubAccount.bHabilitado == m_bHabilitado &&
      ServerSubAccount.nSubAccountPlanoID == m_nSubAccountPlanoID) {
    return false;
  }
  // A description made earlier may carry the old holder, so it is dropped before the new values
  // are stored. An update without changes has returned by now and keeps the cache.
  m_acDescriptionCache.reset();
  m_strSubTitular = ServerSubAccount.strNomeTitular;
  m_bHabilitado = ServerSubAccount.bHabilitado;
  m_nSubAccountPlanoID = ServerSubAccount.nSubAccountPlanoID;
  LogRoteamento(RecordText("TRoteamentoSubAccount.UpdateSubAccount : CorretoraID=", m_nCorretoraID,
                           " AccountID=", m_strAccountID, " Habilitado=", m_bHabilitado,
                           " PlanoID=", m_nSubAccountPlanoID, " SubTitular=", m_strSubTitular));
  return true;
}

void TRoteamentoSubAccount::SetLosses(Currency curMaxMonthlyLoss, Currency curMaxTotalLoss,
                                      TDateTime dtLastUpdate) {
  // The three values are stored as one set, without a comparison or an answer whether they differ.
  m_curMaxMonthlyLoss = curMaxMonthlyLoss;
  m_curMaxTotalLoss = curMaxTotalLoss;
  m_dtLastUpdateLoss = dtLastUpdate;
}

// ---- What its master has

const std::string& TRoteamentoSubAccount::GetMasterTitular() const { return m_MasterAccount.NomeTitular(); }
uint8_t TRoteamentoSubAccount::GetMasterCurrency() const { return m_MasterAccount.CurrencyID(); }
std::string TRoteamentoSubAccount::GetSubTitular(std::string_view strSubAccountID) const {
  return m_MasterAccount.GetSubTitular(strSubAccountID);
}
const TBrokerageTables& TRoteamentoSubAccount::Brokerage() const { return m_MasterAccount.Brokerage(); }
// Gives the master's list as it is. Callers who want the orders of this sub-account have to pick
// them by its ID.
const TOrderList& TRoteamentoSubAccount::PositionOrders(bool bReplay) const {
  return m_MasterAccount.PositionOrders(bReplay);
}
// Asks about the whole master; nothing here narrows the answer to this sub-account.
bool TRoteamentoSubAccount::HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const {
  return m_MasterAccount.HasPendingCancelOrders(AssetID, nWalletID);
}
bool TRoteamentoSubAccount::HasPendingCancelOrders() const {
  return m_MasterAccount.HasPendingCancelOrders();
}
bool TRoteamentoSubAccount::AreOrdersAwaited() const { return m_MasterAccount.AreOrdersAwaited(); }
bool TRoteamentoSubAccount::IsDayOver() const { return m_MasterAccount.IsDayOver(); }

int64_t TRoteamentoSubAccount::GetQtdOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                 int64_t /*WalletID*/) const {
  // The wallet is not part of the filter, so the result is the same for any WalletID. Orders are
  // matched by asset, sub-account ID and side.
  return SumOpenOrders(m_MasterAccount.ListOf(AssetID), AssetID,
                       {.strSubAccountID = m_strSubAccountID, .Side = Side});
}
int64_t TRoteamentoSubAccount::GetTotalOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                   int64_t /*WalletID*/) const {
  // Uses the same filter as GetQtdOpensOrders, but counts orders instead of summing them.
  return CountOpenOrders(m_MasterAccount.ListOf(AssetID), AssetID,
                         {.strSubAccountID = m_strSubAccountID, .Side = Side});
}

}  // namespace kestro
