// How the server describes an account: its holder, its risk rules, its limits.

#include <memory>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/NoticeRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro {

// Takes over what the server says of an account: its description, its back-office data, its risk
// rules and limits, each in a method that replaces the stored copy. UpdateDefinition drops the old
// description, compares the new one with the fields, copies it only on a difference, and then asks
// for sub-accounts or deletes them. The two risk methods clear their record first, so that null
// leaves none. UpdateInfoMargem only amends a risk record, so UpdateRiskDefinition must have
// stored one before. The bool results say whether the caller has something new, though the risk
// methods return true for every call.
void TRoteamentoAccount::ForgetDescription() {
  TRoteamentoBasicAccount::ForgetDescription();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->ForgetDescription();
}

bool TRoteamentoAccount::UpdateDefinition(const AccountDesc& AccountDef) {
  ForgetDescription();
  const auto log = [&](std::string_view kind) {
    LogRoteamento(RecordText("TRoteamentoAccount.UpdateDefinition ", kind, ": ", IdentityText(false),
                             " Currency=", AccCurrencyStr(), " Allowed=", AllowedText()));
  };
  // The first definition ends the pending state, and only from then on may SaveAccount write this
  // account. Later definitions find the flag false and leave m_bCanSave alone.
  if (std::exchange(m_bIsPending, false)) {
    m_bCanSave = true;
    log("IsPendig");
  }
  // Compared before SetNomeTitular overwrites the old holder; the notice below depends on this
  // result.
  const bool isNewHolder = AccountDef.strTitular != m_strTitular;
  const bool isChanged = isNewHolder || AccountDef.utUserType != m_utUserType ||
                         AccountDef.pcCurrency != m_pcCurrency ||
                         AccountDef.lstAllowExchange != m_lstAllowExchanges;
  if (isChanged) {
    // The first change of any kind uses up the request, but the notice goes out only if the holder
    // differs. A change that nobody asked for is taken over without a popup.
    if (std::exchange(m_bRequestedNameChange, false) && isNewHolder) NotifyAccountNameChanged(AccountDef);
    SetNomeTitular(AccountDef.strTitular);
    m_utUserType = AccountDef.utUserType;
    m_pcCurrency = AccountDef.pcCurrency;
    m_lstAllowExchanges = AccountDef.lstAllowExchange;
    if (HasSubAccounts()) {
      RequestSubAccounts();
    } else {
      DeleteAllSubAccounts();
    }
    log("");
  }
  IDataFeedManager* const feed = g_DataFeeder;
  // This stands outside the branch above: such an account asks for both checksums at each
  // definition, even an unchanged one.
  if (feed && m_utUserType == TUserType::utSubAccount) {
    RoteamentoRequestOrderChecksum(*feed, HistoryRequest());
    RoteamentoRequestTradeChecksum(*feed, TradeRequest());
  }
  return isChanged;
}

void TRoteamentoAccount::NotifyAccountNameChanged(const AccountDesc& AccountDef) {
  constexpr uint32_t kColor = 0xFF00000F;
  constexpr int64_t kDone = 200;
  SafePostMessage(g_MainWindowHandle, WM_NEW_POPUP,
                  std::make_unique<GenericPopUp>(GenericPopUp{
                      .strTitle = TTranslator::Translate("RoteamentoAccountU", "AccountNameChanged"),
                      .strMessage = AccountDef.strContaID + " - " + AccountDef.strTitular,
                      .clColor = kColor,
                      .ntNotification = TNotificationType::ntInfo}));
  SafePostMessage(g_AccountManagerHandle, WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN, kDone);
}

bool TRoteamentoAccount::UpdateBackOfficeDefinition(const BackOfficeAccountDesc& AccountDef) {
  // Compares the listed members one by one and stops at the first difference. It dereferences
  // m_AccountInfo, so the test for a stored value has to come first in the condition below. A
  // member that is not listed there can change without being stored.
  const auto isSame = [&](auto... fields) {
    return (((*m_AccountInfo).*fields == AccountDef.*fields) && ...);
  };
  using A = BackOfficeAccountDesc;
  if (m_AccountInfo && isSame(&A::strCPF_CNPJ, &A::bPessoaFisica, &A::strEmail, &A::nDDDTel, &A::nTelefone,
                              &A::nDDDCel1, &A::nCelular1, &A::nDDDCel2, &A::nCelular2)) {
    return false;
  }
  m_AccountInfo = AccountDef;
  return true;
}

bool TRoteamentoAccount::UpdateRiskDefinition(const KrellRiskAccountRec* Risk) {
  m_AccountRisk.reset();
  if (!Risk) return true;
  RiskAccountDesc& risk = m_AccountRisk.emplace();
  // Copies just the part that both records share. The prefix rules are copied apart from it,
  // element by element.
  static_cast<TRiskAccountSettings&>(risk) = *Risk;
  risk.lstPrefixRisk.assign(Risk->lstPrefixRisk.begin(), Risk->lstPrefixRisk.end());
  // Other kinds of update leave the zero result unset, because the record was built anew above: an
  // earlier result does not outlive a new definition.
  if (Risk->tmUpdate == TTypeMargem::tmZeroPass || Risk->tmUpdate == TTypeMargem::tmZeroFail) {
    risk.tmZeroType = Risk->tmUpdate;
    risk.dtZeroLastUpdate = Risk->dtLastUpdate;
  }
  return true;
}

bool TRoteamentoAccount::UpdateRiskLimits(const KrellRiskLimitsUpdateRec* RiskLimits) {
  m_AccountRiskLimits.reset();
  if (RiskLimits) m_AccountRiskLimits = RiskAccountLimits{*RiskLimits, RiskLimits->dtUpdatedDate};
  return true;
}

bool TRoteamentoAccount::UpdateAccountBalance(const KrellBalanceReturnRec& Balance) {
  return m_Position && m_Position->UpdateAccountBalance(Balance);
}

void TRoteamentoAccount::UpdateInfoMargem(const KrellRiskMargemRec& MargemRisk) {
  // Without a risk record there is nothing to amend, and the update is dropped, not kept for
  // later.
  if (!m_AccountRisk) return;
  switch (MargemRisk.tmUpdate) {
    case TTypeMargem::tmZeroPass:
    case TTypeMargem::tmZeroFail:
      m_AccountRisk->tmZeroType = MargemRisk.tmUpdate;
      m_AccountRisk->dtZeroLastUpdate = MargemRisk.dtLastUpdate;
      break;
    // A threshold has its own date, so it leaves the zero result and its date untouched, and the
    // other way round.
    case TTypeMargem::tmThreshold:
      m_AccountRisk->dtLastUpdateThreshold = MargemRisk.dtLastUpdate;
      m_AccountRisk->dThreshold = MargemRisk.dThreshold;
      break;
    default:
      break;
  }
}

}  // namespace kestro
