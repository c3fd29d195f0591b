// Brokers, accounts and orders by what names them, and what the model asks of its manager.
#include <algorithm>

#include "api/IHostRouting.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "net/NetInterfaces.h"
#include "net/TokenUtilsU.h"
#include "records/CryptoTickerU.h"
#include "records/KrellOrderRecords.h"
#include "records/RoteamentoConstantsU.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/OpenOrders.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/manager/ManagerParts.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"
#include "wallets/IWalletManager.h"

namespace kestro {

// ---- Brokers

TCorretora* TRoteamentoManager::GetCorretoraByID(TBrokerID nCorretoraID, bool bCreate) {
  // The map keeps ownership. Callers get a bare pointer that holds only while the broker stays in
  // the map.
  if (const auto* const known = m_dctCorretora.Find(nCorretoraID)) return known->get();
  if (!bCreate) return nullptr;
  // AfterCreate runs before the broker is entered in the map, so a lookup of its id from in there
  // still finds nothing.
  auto created = std::make_unique<TCorretora>(nCorretoraID);
  created->AfterCreate();
  return m_dctCorretora.Add(nCorretoraID, std::move(created)).get();
}

bool TRoteamentoManager::TryGetBrokerByID(TBrokerID a_BrokerID, TCorretora*& a_Result) {
  // The result is overwritten with null on failure, too, and an unknown id makes no new broker
  // here.
  a_Result = GetCorretoraByID(a_BrokerID);
  return a_Result != nullptr;
}

IAccountBroker* TRoteamentoManager::FindBroker(TBrokerID nBrokerID) { return GetCorretoraByID(nBrokerID); }

void TRoteamentoManager::UpdateShowBackoffice() {
  // Worked out anew from all brokers, so the flag falls back to false once no broker with such an
  // offer is left. One offer of one broker is enough.
  m_bShowBackoffice = std::ranges::any_of(m_dctCorretora.Values(), [](const auto& broker) {
    const TCorretora::TBackOffice& offer = broker->BackOffice();
    return offer.bHasNotas || offer.bHasExtratoCC || offer.bHasBalance || offer.bHasProventos ||
           offer.bHasRelCorretagem;
  });
}

// Brokers behind one agent share their accounts.
void TRoteamentoManager::UpdateAccountCountByBrokerID(TBrokerID nBrokerID, int32_t nAddOrRemove) {
  const std::optional<int32_t> agent = GetBrokerAgent(nBrokerID);
  if (!agent) return;
  // The change goes to the count of each broker behind the agent, not just of the one named. With
  // brokers 1 and 2 behind one agent, 3 accounts added at broker 1 give both a count of 3, and 1
  // removed at broker 2 leaves both at 2.
  for (const TBrokerID id : GetAgentBrokers(*agent)) {
    const auto known = m_dctAccountCountByBrokerID.find(id);
    if (known != m_dctAccountCountByBrokerID.end()) {
      known->second += nAddOrRemove;
    } else if (nAddOrRemove > 0) {
      // Only an increase starts a count, so a removal for a broker that has none leaves no
      // negative entry behind.
      m_dctAccountCountByBrokerID[id] = nAddOrRemove;
    }
  }
}

int64_t TRoteamentoManager::GetAccountCountByBrokerID(TBrokerID nBrokerID) const {
  const auto known = m_dctAccountCountByBrokerID.find(nBrokerID);
  // Zero also stands for a broker without an agent, whose accounts are never counted.
  return known == m_dctAccountCountByBrokerID.end() ? 0 : known->second;
}

std::optional<IRoteamentoManager::TTestBrokerRequest> TRoteamentoManager::NewTestBrokerRequest() {
  // Takes the routing lock itself, as HasOpenOrders does; the plain lookups around them take none
  // and count on the caller.
  const TRoutingGuard guard(g_RoutingLock);
  for (const auto& broker : m_dctCorretora.Values()) {
    // The message id is drawn from the very broker that is returned with it, so the two have to be
    // used together. The first test broker in the map is taken.
    if (broker->IsTest()) return TTestBrokerRequest{broker->CorretoraID(), broker->GetNewMessageID({})};
  }
  return std::nullopt;
}

// ---- Accounts

TRoteamentoBasicAccount* TRoteamentoManager::FindAccount(const TAccountDescription& AccDesc) {
  TCorretora* const broker = GetCorretoraByID(AccDesc.nCorretoraID);
  return broker ? broker->GetBasicAccountByID(AccDesc.strAccountID, AccDesc.strSubAccountID) : nullptr;
}

bool TRoteamentoManager::GetSingleAccount() const {
  size_t count = 0;
  for (const auto& broker : m_dctCorretora.Values()) {
    for (const auto& account : broker->AccountItems().Values()) {
      // An account counts as one and each of its sub-accounts as one more: a single account with
      // one sub-account makes 2 and is not single. The search stops at the second, and no account
      // at all gives false, too.
      count += 1 + account->SubAccountItems().Count();
      if (count > 1) return false;
    }
  }
  return count == 1;
}

TAccountDescription TRoteamentoManager::TryGetAccDescByAccountID(std::string_view a_AccountID) const {
  return TryGetAccDescBySubAccountID(a_AccountID, {});
}

TAccountDescription TRoteamentoManager::TryGetAccDescBySubAccountID(std::string_view a_AccountID,
                                                                    std::string_view a_SubAccountID) const {
  // Account ids can repeat between brokers. The first broker that knows the id wins, and the
  // description that is returned tells which one it was.
  for (const auto& broker : m_dctCorretora.Values()) {
    if (const auto* const account = broker->GetBasicAccountByID(a_AccountID, a_SubAccountID))
      return account->GetAccountDescription();
  }
  return TAccountDescription::Empty();
}

TAccountDescription TRoteamentoManager::TryGetAccDescByWalletID(int64_t a_WalletID) const {
  // The global is read once into a local, so the test for null and the call use the same pointer.
  IWalletManager* const wallets = g_WalletManager;
  const auto* const wallet =
      wallets
          ? wallets->GetWalletByDescription(TAccountDescription::Create(TBrokerID::None, {}, {}, a_WalletID))
          : nullptr;
  return wallet ? wallet->GetAccDesc() : TAccountDescription::Empty();
}

bool TRoteamentoManager::CheckWalletWarning(const TAccountDescription& AccDesc,
                                            const TAssetIdentifier& AssetID) const {
  const IWalletManager* const wallets = g_WalletManager;
  // An account that already names a wallet gets no warning. Without a wallet manager there is none
  // either.
  return AccDesc.nWalletID == 0 && wallets && wallets->ShowWarningWallet(AccDesc, AssetID);
}

bool TRoteamentoManager::GetHasFutures() const { return m_bHasFutures || IsDeveloper(); }
bool TRoteamentoManager::GetHasOptions() const { return m_bHasOptions || IsDeveloper(); }

bool TRoteamentoManager::IsAccountUsed(const TAccountDescription&) const {
  return false;
}  // nobody shows any

void TRoteamentoManager::UpdateAccount(TRoteamentoBasicAccount* BasicAccount) {
  if (!BasicAccount) return;
  if (!BasicAccount->Visible()) return m_Subscribers.NotifyAccountChange(nullptr, nullptr);
  TCorretora* const broker = GetCorretoraByID(BasicAccount->CorretoraID());
  // Looked up by the account id alone, so subscribers hear of a changed sub-account through the
  // account it belongs to.
  if (broker) m_Subscribers.NotifyAccountChange(broker, broker->GetAccountByID(BasicAccount->AccountID()));
}

// All that is kept across messages names accounts by their ids, so that nothing is left of one that is freed
// but what the server may still say of it.
void TRoteamentoManager::ForgetAccount(TRoteamentoBasicAccount& Account) {
  // The key has no sub-account id. Erasing for a sub-account would drop the entry of its account,
  // which lives on.
  if (!Account.IsSubAccount()) m_dctToRecalcAndNotify.erase({Account.CorretoraID(), Account.AccountID()});
}

// ---- Orders

// Ids of the server repeat from broker to broker. The local id, where there is one, tells which is meant.
TRoteamentoOrder* TRoteamentoManager::GetOrder(std::string_view strClOrdID, TLocalOrderID nKestroID,
                                               const TRoteamentoAccount* First) const {
  if (strClOrdID.empty() && nKestroID == TLocalOrderID::None) return nullptr;
  TRoteamentoOrder* found = nullptr;
  const auto isIn = [&](const TRoteamentoAccount& account) {
    TRoteamentoOrder* const order = account.GetOrder(strClOrdID, nKestroID);
    if (!order) return false;
    // Without a local id the first order that matches is taken. With one, an order that carries
    // another local id is kept only as a fallback while the search goes on. Asked for "77" with
    // local id 5, an order "77" with local id 9 is remembered, and a later "77" with local id 5
    // replaces it.
    const bool isSure = IdValue(nKestroID) <= 0 || order->KestroID() == nKestroID;
    if (isSure || !found) found = order;
    return isSure;
  };
  // The loop below meets this account again, which changes nothing: it had no such order, or its
  // order is already the fallback.
  if (First && isIn(*First)) return found;
  for (const auto& broker : m_dctCorretora.Values()) {
    for (const auto& account : broker->AccountItems().Values()) {
      if (isIn(*account)) return found;
    }
  }
  // Either null or the first fallback, so the order can have another local id than the one asked
  // for.
  return found;
}

bool TRoteamentoManager::HasOpenOrders(bool bReplay) const {
  const TRoutingGuard guard(g_RoutingLock);
  const auto isOpen = [](const TRoteamentoOrder& order) {
    using enum TKrellOrderStatus;
    return order.Status() == New || order.Status() == PartiallyFilled || order.Status() == ScheduledOrder;
  };
  for (const auto& broker : m_dctCorretora.Values()) {
    for (const auto& account : broker->AccountItems().Values()) {
      if (std::ranges::any_of(account->PositionOrders(bReplay).OpenOrders(), isOpen)) return true;
    }
  }
  return false;
}

// Whoever buys a pair sells the currency that it is paid in.
TOrdersToCancel TRoteamentoManager::HasOrdersRerizeSpot(const TAssetIdentifier& AssetID,
                                                        const TRoteamentoAccount& Account,
                                                        std::string_view strSubAccountID,
                                                        TKrellOrderSide Side, bool bOnlyOCO,
                                                        bool bAnySideOnSameAsset) const {
  const TOrderFilter isOfAccount{.strSubAccountID = strSubAccountID, .bOCOOnly = bOnlyOCO};
  const TSameRoutingAsset isSameAsset(AssetID);
  // Pairs are compared by this currency. For a sale of a ticker with base BTC, sales of other BTC
  // pairs match, and so do purchases of a pair quoted in BTC, since these spend BTC as well. A
  // sale of such a pair brings BTC in and is left out.
  const std::string_view coin = GetCryptoBaseAsset(AssetID.strTicker);
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isTest = Account.BrokerIsTest();
  const auto isWanted = [&](const TRoteamentoOrder& order) {
    const TAssetIdentifier& traded = order.AssetID();
    if (!isOfAccount(order) || (!isTest && traded.nBolsa != AssetID.nBolsa)) return false;
    const bool isAnySide = Side == TKrellOrderSide::Unknown;
    // At a test broker the exchange is not compared and the ticker alone decides.
    const bool isSame = isTest ? traded.strTicker == AssetID.strTicker : isSameAsset(traded);
    // An order of the same asset is decided here and never reaches the rules for pairs, so
    // bAnySideOnSameAsset widens nothing but this case.
    if (isSame) return isAnySide || bAnySideOnSameAsset || order.Side() == Side;
    if (GetAssetCryptoBase(traded) == coin && !IsFuturesAssetID(traded))
      return isAnySide || order.Side() == Side;
    // The side is reversed for the quote currency. With Side Unknown the comparison lets both buys
    // and sells through.
    return GetAssetCryptoQuote(traded) == coin && order.Side() != Side;
  };
  return FindOrdersToCancel(Account.PositionOrders(exchanges && exchanges->IsReplay(AssetID.nBolsa)),
                            isWanted);
}

int64_t TRoteamentoManager::GetAssetOrderNumber(const TAssetIdentifier& AssetID,
                                                const TAccountDescription& AccDesc, TKrellOrderSide Side) {
  for (const auto& broker : m_dctCorretora.Values()) {
    // Broker None means that all are searched. The first broker that knows the account answers,
    // even with 0; nothing is added up across brokers.
    if (AccDesc.nCorretoraID != TBrokerID::None && broker->CorretoraID() != AccDesc.nCorretoraID) continue;
    if (const auto* const account = broker->GetAccountByID(AccDesc.strAccountID))
      return account->GetQtdOpensOrders(AssetID, Side, 0);
  }
  return 0;
}

// ---- What the model tells

void TRoteamentoManager::RefreshOrderStatus(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                                            TRoteamentoOrder* Order) {
  if (!Order) return;
  // Turned from the interface into the manager's own object by its id. If that fails, subscribers
  // are still told of the order, with null for the broker or the account.
  TCorretora* const broker = Corretora ? GetCorretoraByID(Corretora->CorretoraID()) : nullptr;
  TRoteamentoAccount* const account =
      broker && Account ? broker->GetAccountByID(Account->AccountID()) : nullptr;
  m_Subscribers.NotifyOrderChange(broker, account, *Order, TOrderUpdateType::outUpdate);
}

// A program around the library has changed what it shows of an order.
void TRoteamentoManager::ProcessRefreshOrderStatus(TBrokerID nBrokerID, const std::string& strClOrdID) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker) return;
  // Only the accounts of the named broker are searched, because the server's ids are not unique
  // beyond it.
  for (const auto& account : broker->AccountItems().Values()) {
    if (TRoteamentoOrder* const order = account->GetOrder(strClOrdID, TLocalOrderID::None))
      return RefreshOrderStatus(broker, account.get(), order);
  }
}

bool TRoteamentoManager::HasFinancialSubscribers() const { return !m_Subscribers.m_lstFinancial.Empty(); }

void TRoteamentoManager::UpdateFinancialResult(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                                               TRoteamentoBasicAsset* Asset,
                                               TFinancialResultChangeType ChangeType, bool bBrokerage) {
  if (!HasFinancialSubscribers()) return;
  m_Subscribers.NotifyFinancialResultChange(Corretora ? GetCorretoraByID(Corretora->CorretoraID()) : nullptr,
                                            Account, Asset, ChangeType, bBrokerage);
}

// Told once for all changes until then: after a night each of thousands of accounts can bring one.
void TRoteamentoManager::PositionChange() {
  // The flag is set by the first change, and further ones return here until the notice has run.
  if (std::exchange(m_bTellsPositions, true)) return;
  m_Notices.Tell([this] {
    const TRoutingGuard guard(g_RoutingLock);
    // Cleared before anybody is told, so that a change made during the telling asks for another
    // round instead of getting lost.
    m_bTellsPositions = false;
    for (const auto& broker : m_dctCorretora.Values()) {
      // Nothing records which accounts have changed, so all of them are told.
      ForEachAccount(*broker,
                     [&](TRoteamentoAccount& each) { m_Subscribers.NotifyPositionChange(*broker, each); });
    }
    if (IWalletManager* const wallets = g_WalletManager) wallets->PositionChange();
  });
}

void TRoteamentoManager::PositionChange(const TAccountDescription& AccDesc) {
  // One known account is passed on at once, without the flag that gathers changes above.
  TCorretora* const broker = GetCorretoraByID(AccDesc.nCorretoraID);
  if (TRoteamentoAccount* const account = broker ? broker->GetAccountByID(AccDesc.strAccountID) : nullptr)
    m_Subscribers.NotifyPositionChange(*broker, *account);
}

void TRoteamentoManager::CallKrellResultCallback(std::string_view strText) {
  // The text is copied into the record, since the view may no longer be valid when the notice
  // runs.
  m_Notices.TellHost(
      [text = KrellTextMessageRec{.nBrokerID = TBrokerID::None, .strMessage = std::string(strText)}](
          IHostRouting& host) { host.InvokeKrellResultCallback(text); });
}

void TRoteamentoManager::AddAuthSubscriber(IRotAuthNotifiable* subscriber) {
  m_lstAuthSubscribers.Add(subscriber);
}
void TRoteamentoManager::RemoveAuthSubscriber(IRotAuthNotifiable* subscriber) {
  m_lstAuthSubscribers.Remove(subscriber);
}

}  // namespace kestro
