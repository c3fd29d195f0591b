/*
 * Turns partial descriptions of accounts into full ones and gives accounts a title to show.
 * ResolveAccountDescription tries the texts for all accounts first, then a group or a wallet, and
 * last the broker's own accounts. BuildAccountDescription just packs its parts and goes the same
 * way. Both rely on the global routing and wallet managers and cope when these are null.
 */
#include "routing/broker/AccountLookup.h"

#include "core/Text.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoBasicPositionU.h"
#include "routing/rules/AccountTexts.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "wallets/IWalletManager.h"

namespace kestro {

TAccountDescription ResolveAccountDescription(const TAccountDescription& Input) {
  TAccountDescription found = TAccountDescription::Empty();
  IRoutingEvents* const routing = g_RoutingEvents;
  if (!routing || Input.IsEmpty()) return found;
  const bool isAll = IsAllAccountsText(Input.strAccountID);
  if (isAll || IsAllAccountsConsolidatedText(Input.strAccountID)) {
    found.strAccountID = RoutingText(isAll ? "AllAccounts" : "AllAccountsConsolidate");
    found.bCorretoraIsTest = false;
    // The consolidated text keeps the default adType, so the two kinds stay distinct.
    if (isAll) found.adType = 3;
    return found;
  }

  IWalletManager* const wallets = g_WalletManager;
  // With a group ID the wallet is not looked at. A group without a display name falls through to
  // the account lookup below.
  if (!Input.strGroupID.empty()) {
    if (wallets && !wallets->GetDisplayName(Input).empty()) return Input;
  } else if (Input.nWalletID != 0 && wallets) {
    const TRoteamentoBasicPosition* const wallet = wallets->GetWalletByDescription(Input);
    if (wallet && (!g_RoutingSettings.SimulationMode || wallet->GetBrokerIsTest())) {
      // A wallet of another account is none, and no reason to take the account in its place.
      const TAccountDescription description = wallet->GetAccDesc();
      // What the input leaves open matches anything: an empty account ID or TBrokerID::None is no
      // conflict with the wallet's own.
      const bool isSame =
          (Input.strAccountID.empty() || Input.strAccountID == description.strAccountID) &&
          (Input.nCorretoraID == TBrokerID::None || Input.nCorretoraID == description.nCorretoraID);
      return isSame ? description : found;
    }
  }

  IAccountBroker* const broker = routing->FindBroker(Input.nCorretoraID);
  if (!broker || (g_RoutingSettings.SimulationMode && !broker->IsTest())) return found;
  TRoteamentoBasicAccount* account = broker->GetBasicAccountByID(Input.strAccountID, Input.strSubAccountID);
  // An unknown sub-account is answered with the account it was asked under, if that one is known.
  if (!account) account = broker->GetAccountByID(Input.strAccountID);
  return account ? account->GetAccountDescription() : found;
}

TAccountDescription BuildAccountDescription(TBrokerID nCorretoraID, std::string_view strAccountID,
                                            std::string_view strSubAccountID, int64_t nWalletID,
                                            std::string_view strGroupID) {
  return ResolveAccountDescription(
      TAccountDescription::Create(nCorretoraID, strAccountID, strSubAccountID, nWalletID, strGroupID));
}

std::string GetAccountDisplayName(const TAccountDescription& AccDesc, bool bSingleBroker) {
  IRoutingEvents* const routing = g_RoutingEvents;
  IAccountBroker* const broker = routing ? routing->FindBroker(AccDesc.nCorretoraID) : nullptr;
  const TRoteamentoAccount* const account = broker ? broker->GetAccountByID(AccDesc.strAccountID) : nullptr;
  if (account) {
    std::string title = account->NomeTitular();
    if (!AccDesc.strSubTitular.empty()) title += " | " + AccDesc.strSubTitular;
    if (!bSingleBroker) title += " (" + broker->Nome() + ")";
    // With an empty holder the title starts with the space of the next part: " (Broker)" becomes
    // "(Broker)".
    return std::string(Trim(title));
  }
  const std::string text = GetAccDescText(AccDesc);
  const std::vector<std::string> fields = SplitText(text, ';');
  // Without a known account the title comes from the description's text. "X;Y (Z)" has a
  // parenthesis and gives its second field, "Y (Z)"; "X;Y" gives the holder's text followed by "
  // (X)"; a text with one field gives the account ID.
  if (text.find('(') != text.npos) return fields.size() > 1 ? fields[1] : "";
  if (fields.size() > 1) return GetAccountHolderText(AccDesc) + " (" + fields[0] + ")";
  return RoutingText("AccountID") + " " + GetAccountIDText(AccDesc);
}

}  // namespace kestro
