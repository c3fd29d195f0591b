/*
 * Builds the texts and keys by which accounts are shown, listed and recognised. GetAccDescText
 * joins a kind, a name and a holder; it takes the holder from GetAccountHolderText and, where no
 * wallet gives a name, the number from GetAccountIDText, so what g_RoutingSettings hides there is
 * hidden here too. Without a broker it falls back on the functions further down that recognise the
 * texts for several accounts.
 */
#include "routing/rules/AccountTexts.h"

#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "records/AccountDescription.h"
#include "records/WalletCodes.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

constexpr char kSeparator = 29;  // between the parts of an account key

// A text by its key or in English.
bool IsText(std::string_view text, std::string_view key, std::string_view english) {
  return text == english || text == RoutingText(key);
}

std::string WalletKindText(TWalletType type) {
  constexpr TCodeName keys[] = {{1, "SignalWalletShort"},   {2, "FollowerWalletShort"},
                                {3, "StrategyWalletShort"}, {6, "RobotWalletShort"},
                                {8, "FollowerWalletShort"}, {9, "tr_Replicator"},
                                {10, "tr_Follower"}};
  return RoutingText(CodeToName(keys, type, "WalletShort"));
}

}  // namespace

std::string GetAccountIDText(const TAccountDescription& AccDesc) {
  std::string text = AccDesc.strAccountID;
  // The sub-account number is added when there is a sub-holder's name, whether or not the number
  // itself is filled.
  if (!AccDesc.strSubTitular.empty()) text += " | " + AccDesc.strSubAccountID;
  if (!g_RoutingSettings.HideAccountNumber) return text;
  // Two characters give way to two stars, so "12345" becomes "**345"; the minimum keeps substr
  // from throwing on a shorter text.
  return "**" + text.substr(std::min(TextLeft(text, 2).size(), text.size()));
}

std::string GetAccountHolderText(const TAccountDescription& AccDesc) {
  std::string text = AccDesc.strTitular;
  if (!AccDesc.strSubTitular.empty()) text += " | " + AccDesc.strSubTitular;
  // One star for each character, the separator included, so the length still shows.
  return g_RoutingSettings.HideAccountTitular ? std::string(TextLength(text), '*') : text;
}

std::string GetAccDescText(const TAccountDescription& AccDesc, bool bCryptoShort) {
  IRoutingEvents* const routing = g_RoutingEvents;
  const IAccountBroker* const broker = routing ? routing->FindBroker(AccDesc.nCorretoraID) : nullptr;
  if (!broker) {
    const std::string& id = AccDesc.strAccountID;
    // Without a known broker just the texts for several accounts come back as they are; any other
    // account gives an empty text.
    return IsInvisibleAccountsText(id) || IsAllAccountsText(id) || IsAllAccountsConsolidatedText(id) ? id
                                                                                                     : "";
  }

  std::string kind = broker->Nome(), name;
  // Copied once, so that the null check and the calls further down use the same pointer.
  IWalletManager* const wallets = g_WalletManager;
  if (wallets && (!AccDesc.strGroupID.empty() || AccDesc.nWalletID != 0))
    name = wallets->GetDisplayName(AccDesc);
  // An empty name means no wallet, no manager or no display name; a filled one proves that
  // `wallets` is not null in the branches below.
  if (name.empty()) {
    name = GetAccountIDText(AccDesc);
  } else if (!AccDesc.strGroupID.empty()) {
    kind = "wGroup";
  } else {
    kind = WalletKindText(wallets->GetWalletType(AccDesc));
    if (IsDeveloper()) name += " - " + std::to_string(AccDesc.nWalletID);
  }
  const std::string holder = GetAccountHolderText(AccDesc);
  return AccDesc.bIsRerize && bCryptoShort ? kind + ";" + holder : kind + ";" + name + ";" + holder;
}

std::string BuildAccountKey(TBrokerID nBrokerID, std::string_view strAccountID, uint8_t ftFeedID,
                            std::string_view strText) {
  // Account 12345 at broker 7 on feed 0 gives 12345, 7 and 0 with kSeparator between them.
  // std::to_string writes the feed as digits, where appending the uint8_t itself would add a raw
  // character.
  std::string key =
      std::string(strAccountID) + kSeparator + IdToStr(nBrokerID) + kSeparator + std::to_string(ftFeedID);
  if (!strText.empty()) key += " | " + std::string(strText);
  return std::string(Trim(key));
}

std::string BuildWalletGroupID(const TAccountDescription& AccDesc, TWalletType wtWalletType) {
  return IdToStr(AccDesc.nCorretoraID) + "_" + AccDesc.strAccountID + "_" + WalletTypeToString(wtWalletType);
}

std::string GetAllAccountsText() { return RoutingText("AllAccounts"); }
bool IsAllAccountsText(std::string_view strText) { return IsText(strText, "AllAccounts", "All Accounts"); }
bool IsAllAccountsConsolidatedText(std::string_view strText) {
  return IsText(strText, "AllAccountsConsolidate", "All Accounts (Consolidated)");
}
bool IsInvisibleAccountsText(std::string_view strText) { return strText == RoutingText("InvisibleAccounts"); }

SubAccountAsset NewSubAccountAsset() {
  SubAccountAsset asset;
  asset.nBrokerID = TBrokerID::None;
  asset.nMessageID = TMessageID::None;
  asset.nProfileID = -1;
  asset.rpPermission = TAssetClassPermissions::acpAllowAll;
  return asset;
}

}  // namespace kestro
