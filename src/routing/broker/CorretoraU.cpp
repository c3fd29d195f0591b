/*
 * Holds the broker object's core: the logged start and end of its life, the questions about its
 * kind and its services, its table of accounts and operators, and the ids of its requests. Most
 * answers are worked out on the spot from the definition, the service states and the accounts, so
 * they change as soon as those do. GetNewMessageID notes for whom an id is given, and the result
 * that comes back is led by that note to its account and then to its order. The accounts belong to
 * the table here, and a pointer handed out is good only until its account is removed. AfterCreate
 * has to follow construction, since the constructor reads nothing that was stored.
 */
#include "routing/broker/CorretoraU.h"

#include <algorithm>
#include <utility>

#include "algo/IAlgoritmosManager.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/accounts/RoteamentoOperatorU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/LocalOrderIDs.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro {
namespace {

// After these results more may follow for the same request.
bool IsFinal(TOrderEventStatus result) {
  using enum TOrderEventStatus;
  constexpr TOrderEventStatus open[] = {Starting,     SentToKrellProxy, SentToKrell,
                                        SentToBroker, SentToMarket,     NeedUpdateFromServer};
  // Both tests are needed: a result from Unknown upwards is not final either, so an id whose
  // result can't be told stays known and a later result still finds its account.
  return result < Unknown && std::ranges::count(open, result) == 0;
}

}  // namespace

TCorretora::TCorretora(TBrokerID nCorretoraID)
    : m_nCorretoraID(nCorretoraID),
      m_strAccountsFile(AccountsFile(nCorretoraID)),
      m_nLastKestroID(g_LocalOrderIDs.NewBroker()) {
  // Nothing has been loaded or received at this point, so apart from the ids the log shows the
  // defaults of the definition and the back office, and no permissions.
  LogRoteamento(RecordText(
      "TCorretora.Create : CorretoraID=", m_nCorretoraID, " Feed=", FeedID(), " HasOCOSupport",
      m_Definition.bHasOCOSupport, " HasBackOffice=", m_BackOffice.bHasBackOffice,
      " HasSwing=", m_Definition.bHasSwing, m_BackOffice.ServicesText(), " HasThermometer=",
      m_Definition.bRiskThermometerEnabled, " HasServerDelvane=", m_Definition.bServerDelvane,
      " AccessType=", GetBrokerAccessTypeText(m_Definition.batAccessType),
      " AuthPasswd=", m_Definition.bAuthenticatePasswd, " LastKestroID=", m_nLastKestroID,
      "\r\n Permissions=", PermissionsToString(), " IsTest=", IsTest(), m_BackOffice.BrokerText()));
  SendStatistic(TStatisticType::stServerDelvane, BoolToText(m_Definition.bServerDelvane),
                IdToStr(m_nCorretoraID));
}

TCorretora::~TCorretora() {
  LogRoteamento(RecordText("TCorretora.Destroy : CorretoraID=", m_nCorretoraID, " Feed=", FeedID(),
                           " CanSave=", m_bCanSave));
  // Accounts are built with a reference to this broker, so they are closed here, while all its
  // members still exist, and not left to the destruction of the table.
  for (const auto& account : m_dctAccounts.Values()) account->Close();
}

void TCorretora::AfterCreate() { LoadFromFile(); }

// ---- What it is

std::string TCorretora::PermissionsToString() const {
  std::string text;
  for (const BrokerPermissionRec& permission : m_lstPermission) text += permission.ToString() + "\r\n";
  return text;
}

std::string TCorretora::TBackOffice::ServicesText() const {
  return RecordText(" HasNotas=", bHasNotas, " HasExtratoCC=", bHasExtratoCC, " HasBalance=", bHasBalance,
                    " HasProventos=", bHasProventos, " HasRelCorretagem=", bHasRelCorretagem);
}
std::string TCorretora::TBackOffice::BrokerText() const {
  return RecordText(" IsTestBroker=", bTestBroker, " LogoUrl=", strLogoURL, " HasRendaFixa=", bHasRendaFixa);
}

// The agent id overrules the access type of the definition. IsTest, IsSimulator and
// GetMsgErrorConnection read the definition itself, so the override does not reach them.
TBrokerAccessType TCorretora::BrokerAccessType() const {
  return AgentID() == 4090 ? TBrokerAccessType::batDMA4 : m_Definition.batAccessType;
}

bool TCorretora::IsTest() const {
  return IsSimulator() || m_Definition.batAccessType == TBrokerAccessType::batTeste;
}
bool TCorretora::IsSimulator() const { return m_Definition.batAccessType == TBrokerAccessType::batSimulator; }

// True only for an account that is already known, on a simulator, with '4' among its allowed
// exchanges. An unknown account answers false and is not created.
bool TCorretora::GetIsNewTest(std::string_view strAccountID) const {
  const auto* const account = m_dctAccounts.Find(std::string(strAccountID));
  return IsSimulator() && account && std::ranges::count((*account)->AllowExchanges(), '4') > 0;
}

bool TCorretora::HasOCOSupport() const {
  return m_Definition.bHasOCOSupport && IsUp(TBrokerConnectionService::csOstrel);
}

// On a replay exchange the definition alone decides, whatever the state of csOstrel; elsewhere
// that service must be up as well. Exchange 'c' is refused before either test, and without an
// exchange manager nothing counts as replay.
bool TCorretora::GetAssetHasOCOSupport(const TAssetIdentifier& AssetID) const {
  if (AssetID.nBolsa == 'c') return false;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isReplay = exchanges && exchanges->IsReplay(AssetID.nBolsa);
  return isReplay ? m_Definition.bHasOCOSupport : HasOCOSupport();
}

// ---- Its services

// The back office has no state of its own for those who ask.
const TCorretora::TServiceState& TCorretora::Service(TBrokerConnectionService csService) const {
  // This relies on the order of the enum: services before csBackOffice index the array directly,
  // and csBackOffice or a later one reads slot 0. A new service placed before it needs a slot of
  // its own in the array.
  const bool isOwn = csService < TBrokerConnectionService::csBackOffice;
  return m_arServices[isOwn ? static_cast<size_t>(csService) : 0];
}
TBrokerConnectionState TCorretora::GetStatusConnection(TBrokerConnectionService csService) const {
  return Service(csService).State;
}

// The connection to the server knows first that it is lost: its brokers hear of it behind the reports that
// came before.
bool TCorretora::IsServerGone() const {
  const IDataFeedManager* const feed = g_DataFeeder;
  // Without a feed manager the server does not count as gone, and the stored states alone decide.
  return feed && !feed->IsKrellLogged();
}

bool TCorretora::IsUp(TBrokerConnectionService csService) const {
  // Only the routing link is checked against the feed, because its stored state can still say
  // connected for a while after the server is lost.
  return GetStatusConnection(csService) == TBrokerConnectionState::hcsBrokerConnected &&
         (csService != TBrokerConnectionService::csKrell || !IsServerGone());
}

bool TCorretora::CanSendKrellRequest() const {
  // Weaker than IsUp: any state from hcsConnected to hcsBrokerConnected will do, and a lost server
  // is not looked at. The order of the enum values matters here.
  return ConnectionState() >= TBrokerConnectionState::hcsConnected &&
         ConnectionState() <= TBrokerConnectionState::hcsBrokerConnected;
}

std::string TCorretora::GetMsgErrorConnection(TBrokerConnectionService csService) const {
  // The general text comes first: while the service is still connecting or below that, or the
  // server is gone, naming a single service would mislead. Past this, the text depends on the
  // service, and one without a case gets an empty text.
  if (GetStatusConnection(csService) <= TBrokerConnectionState::hcsConnecting || IsServerGone())
    return BrokerText("ErrorServerOffline");
  switch (csService) {
    case TBrokerConnectionService::csKrell: {
      const TBrokerAccessType access = m_Definition.batAccessType;
      const bool isHouse =
          access == TBrokerAccessType::batBXRA_DMA1 || access == TBrokerAccessType::batBXRA_DMA2;
      return BrokerText(isHouse ? "ErrorStockOffline" : "ErrorBrokerOffline");
    }
    case TBrokerConnectionService::csOstrel:
      return BrokerText("ErrorOstrelServerOffline");
    case TBrokerConnectionService::csVellund:
      return BrokerText("ErrorVellundServerOffline");
    case TBrokerConnectionService::csTesouro:
      return BrokerText("ErrorTesouroServerOffline");
    case TBrokerConnectionService::csWallet:
      return BrokerText("ErrorWalletServerOffline");
    default:
      return {};
  }
}

// ---- Accounts

TRoteamentoAccount* TCorretora::GetAccountByID(std::string_view strAccountID, bool bCreate) {
  // The table holds the accounts by pointer, so the address returned does not move when others are
  // added.
  if (const auto* const account = m_dctAccounts.Find(std::string(strAccountID))) return account->get();
  // An empty id never makes an account, even with bCreate. Closing orders are loaded only for an
  // account made here; other callers of AddAccount don't get that from it.
  if (!bCreate || strAccountID.empty()) return nullptr;
  TRoteamentoAccount& account =
      AddAccount({.strContaID = std::string(strAccountID), .pcCurrency = GetDefaultPriceCurrency()});
  account.LoadClosingOrders();
  return &account;
}

TRoteamentoBasicAccount* TCorretora::GetBasicAccountByID(std::string_view strAccountID,
                                                         std::string_view strSubAccountID) {
  TRoteamentoAccount* const account = GetAccountByID(strAccountID);
  // An empty sub-account id means the account itself. An unknown account gives null, whatever the
  // sub-account.
  if (!account || strSubAccountID.empty()) return account;
  return account->GetSubAccountByID(strSubAccountID);
}

TAccountDescription TCorretora::GetAccDescByID(std::string_view strAccountID,
                                               std::string_view strSubAccountID) {
  TAccountDescription description;
  if (TRoteamentoBasicAccount* const account = GetBasicAccountByID(strAccountID, strSubAccountID)) {
    description = account->GetAccountDescription();
  } else {
    // For an unknown account the description is made from the ids alone, so the test flag has to
    // be set by hand. The Rerize flag is set below for both cases.
    description = TAccountDescription::Create(m_nCorretoraID, strAccountID, strSubAccountID);
    description.bCorretoraIsTest = IsTest();
  }
  description.bIsRerize = IsRerizeBroker(description.nCorretoraID);
  return description;
}

TRoteamentoAccount& TCorretora::AddAccount(const AccountDesc& AccountDef) {
  auto account = std::make_unique<TRoteamentoAccount>(*this, AccountDef.strContaID, AccountDef.strTitular,
                                                      AccountDef.utUserType, AccountDef.pcCurrency,
                                                      AccountDef.lstAllowExchange);
  // Init runs before the account is in the table, so a lookup by id does not find it yet.
  account->Init();
  LogRotOptional(RecordText("TCorretora.AddAccountToDictionary : Broker=", m_nCorretoraID,
                            " Account=", AccountDef.strContaID));
  return *m_dctAccounts.Add(AccountDef.strContaID, std::move(account));
}

void TCorretora::RemoveAccountByID(std::string_view strAccountID) {
  // The id is copied because the view may point into the account itself, as it can when
  // RemoveAccounts passes it, and it is still needed for the log and the table after Close.
  const std::string id(strAccountID);
  TRoteamentoAccount* const account = GetAccountByID(id);
  if (!account) return;
  // The order matters: the routing events let go of the account while it is still whole, saving is
  // turned off before Close, and Remove comes last because it destroys the account.
  if (IRoutingEvents* const routing = g_RoutingEvents) routing->ForgetAccount(*account);
  account->SetCanSave(false);
  account->Close();
  LogRotOptional("TCorretora.RemoveAccountFromDictionary : AccountID=" + id);
  m_dctAccounts.Remove(id);
}

void TCorretora::RemoveAccounts() {
  // The count is read anew on each turn, since other threads may add or remove accounts while the
  // lock is let go. An index or iterator kept across that call could be stale.
  while (m_dctAccounts.Count() > 0) {
    RemoveAccountByID(m_dctAccounts.GetValueByIndex(m_dctAccounts.Count() - 1)->AccountID());
    g_RoutingLock.LetOthersIn();
  }
}

void TCorretora::CleanOrdersAccountByID(std::string_view strAccountID, std::string_view strSubAccountID) {
  if (TRoteamentoAccount* const account = GetAccountByID(strAccountID))
    account->ClearAccountReset(strSubAccountID);
}

void TCorretora::UpdateOperator(const OperatorRec& OperRec) {
  std::unique_ptr<TRoteamentoOperator>* known = m_dctOperatorGHP.Find(OperRec.strGHP);
  if (!known)
    known = &m_dctOperatorGHP.Add(OperRec.strGHP, std::make_unique<TRoteamentoOperator>(OperRec.strGHP));
  (*known)->Update(OperRec);
}

void TCorretora::UpdateOperatorFull(const std::vector<OperatorRec>& lstOpertors) {
  // Clearing destroys the operator objects, so pointers to them end here, even for those that the
  // new list names again.
  m_dctOperatorGHP.Clear();
  for (const OperatorRec& oper : lstOpertors) UpdateOperator(oper);
}

// ---- Ids

// Where the data folder can't be written, a later start meets some that are in use.
TLocalOrderID TCorretora::GetNewKestroID(const TRoteamentoAccount& Account) {
  do {
    // The counter is shared by all accounts of the broker, but only the given account is searched
    // for a clash. Ids that were skipped are not tried again, as the counter has moved past them.
    m_nLastKestroID = g_LocalOrderIDs.Next(m_nLastKestroID);
  } while (Account.GetOrder({}, m_nLastKestroID));
  return m_nLastKestroID;
}

TMessageID TCorretora::GetNewMessageID(std::string_view strAccountID, int64_t nWalletID) {
  // They begin with the time of the day, 24 for each millisecond, which just fits into 32 bits: the server
  // remembers the orders of today by those that an earlier process gave them.
  static const int64_t start = 24 * MillisecondsOfDay(UTCTimeToDateTime(CaptureTimeMarker().m_utUTCTime));
  const TMessageID id{start + NextSequenceNumber()};
  // Ids normally rise, so the hint at the end spares the search. It is only a hint: an id out of
  // order still lands in its place.
  if (!strAccountID.empty()) m_dctMessageIDs.emplace_hint(m_dctMessageIDs.end(), id, strAccountID);
  if (nWalletID != 0) m_dctMessageIDsWallets[id] = nWalletID;
  return id;
}

TRoteamentoAccount* TCorretora::GetAccountByMessageID(TMessageID nMessageID, TOrderEventStatus ResultCode) {
  const auto known = m_dctMessageIDs.find(nMessageID);
  if (known != m_dctMessageIDs.end()) {
    // The account is looked up by its id and not kept as a pointer, so one removed since the
    // request gives null here.
    TRoteamentoAccount* const account = GetAccountByID(known->second);
    if (IsFinal(ResultCode)) m_dctMessageIDs.erase(known);
    return account;
  }
  const IAlgoritmosManager* const algorithms = g_AlgoritmosManager;
  // Ids that were not noted, or were forgotten after a final result, are sought in the accounts
  // themselves and in their algorithms. This walks over all accounts until one matches.
  for (const auto& account : m_dctAccounts.Values()) {
    if (account->HasMessage(nMessageID) || (algorithms && algorithms->HasMessage(*account, nMessageID)))
      return account.get();
  }
  return nullptr;
}

int64_t TCorretora::GetWalletByMessageID(const StrategyResultRec& StrategyResult) {
  const auto known = m_dctMessageIDsWallets.find(StrategyResult.nMessageID);
  // Zero is free to mean none, because GetNewMessageID does not note a wallet of 0.
  if (known == m_dctMessageIDsWallets.end()) return 0;
  if (StrategyResult.srStatus <= StrategyRequestStatus::srWarning)
    m_dctMessageIDs.erase(StrategyResult.nMessageID);
  return known->second;
}

TCorretora::TMessageOwner TCorretora::NewMessageResult(const KrellMessageResultRec& MsgResult) {
  // A final result makes the broker forget the id before the account handles it. The account may
  // be found while the order is null; without an account both are null.
  TRoteamentoAccount* const account = GetAccountByMessageID(MsgResult.nMessageID, MsgResult.ResultCode);
  return {account, account ? account->NewMessageResult(MsgResult) : nullptr};
}

bool TCorretora::CanShowMessageResultSimulador(const KrellMessageResultRec& MsgResult) {
  const bool isAnswer = MsgResult.ResultCode == TOrderEventStatus::RejectedKrell ||
                        MsgResult.ResultCode == TOrderEventStatus::Accepted;
  // None must be turned away here: it is also what an idle slot holds, so it would match one
  // below.
  if (!isAnswer || MsgResult.nMessageID == TMessageID::None) return false;
  // The loop goes over the addresses of the two slots so that the one that matches can be emptied,
  // which makes a repeated answer return false.
  for (TMessageID* const asked : {&m_nLastSimBalanceVariation, &m_nLastSimResetAccount}) {
    if (*asked != MsgResult.nMessageID) continue;
    *asked = TMessageID::None;
    return true;
  }
  return false;
}

}  // namespace kestro
