// The manager's life, the messages of its window, and wallets by what names them.
#include "wallets/WalletManagerU.h"

#include <algorithm>
#include <memory>
#include <ranges>

#include "logging/HandleMessageU.h"
#include "records/RecordText.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletFilesU.h"
#include "wallets/WalletGroupU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {

// Holds the user's wallets and those they follow in one map by id, and indexes the user's own by
// broker, account and sub-account, so lookups can start from either. Data from the routing
// connection enters through the SafeAdd methods, which queue it; a window message then brings it
// to ProcessMessage, which finds the handler in a table and runs it under g_RoutingLock. Files are
// read before that lock is taken and written after it is released. A manager is built, filled by
// AfterCreate and published in g_WalletManager; at the end it is withdrawn from there, saved and
// destroyed.
TWalletManager::TWalletManager()
    : m_Window([this](platform::Message& message) { ProcessMessage(message); }),
      m_mhPositions(m_Window.Id(), WM_WALLET_OPEN_POSITION_RETURN),
      m_lstWalletFull(m_Window.Id(), WM_WALLET_HISTORY_FULL),
      m_lstWalletStrategyFull(m_Window.Id(), WM_WALLET_STRATEGY_HISTORY_FULL),
      m_CopyTradings(*this, m_Window.Id()),
      m_MultiAccounts(*this) {
  WriteMessagesLog("TWalletManager Handle: " + std::to_string(m_Window.Id()));
}

TWalletManager::~TWalletManager() {
  const TRoutingGuard guard(g_RoutingLock);
  // The index holds bare pointers into m_dctWallets, so it is emptied before the wallets are
  // destroyed. Clearing both here, rather than leaving it to member destruction, also lets the
  // wallets go while m_CopyTradings and m_MultiAccounts still exist.
  m_dctByAccount.clear();
  m_dctWallets.Clear();
}

void TWalletManager::AfterCreate() {
  // Both files are read before the lock is taken, so orders on other threads don't wait for the
  // disk.
  const std::vector<TNewWallet> wallets = LoadFromFile();
  std::vector<FavoriteStrat> favorites = LoadFavoritesFromFile();
  const TRoutingGuard guard(g_RoutingLock);
  for (const TNewWallet& wallet : wallets) {
    // An entry with id 0 is skipped, as the id is the key of the wallet map. The false marks the
    // wallet as coming from the file and not from the server.
    if (wallet.nWalletID != 0) CreateNewWallet(wallet, false);
  }
  m_CopyTradings.SetFavorites(std::move(favorites));
  if (TRoteamentoManager* const routing = g_RoteamentoManager)
    routing->Subscribers().AddRoteamentoSubscriber(this);
  g_WalletManager = this;  // from here on it sees every order
}

void TWalletManager::Save() {
  std::string wallets, favorites;
  {
    const TRoutingGuard guard(g_RoutingLock);
    std::vector<const TNewWallet*> own;
    // Only wallets of the user go to the file; followed ones of others are left out. The list
    // points at definitions inside the wallets, so it must be packed before the lock is released.
    ForEachOwnWallet([&](const TWalletPosition& wallet) { own.push_back(&wallet.Definition()); });
    wallets = PackWallets(own);
    favorites = PackFavorites(m_CopyTradings.Favorites());
  }
  // From here on only local strings are used, so the lock is no longer needed during the slow
  // writes.
  SaveToFile(wallets);
  SaveFavoritesToFile(favorites);
}

void CreateWalletManager() {
  // A second call while a manager exists changes nothing.
  if (g_WalletManager) return;
  CallReported(nullptr, "CreateWalletManager Failed | ", [] {
    // Until release() the unique_ptr owns the manager, so an exception in AfterCreate destroys it.
    // After that the global pointer, which AfterCreate sets as its last step, is what keeps it,
    // and DestroyWalletManager takes the ownership back.
    auto manager = std::make_unique<TWalletManager>();
    manager->AfterCreate();
    manager.release();
  });
}

void DestroyWalletManager() {
  // Declared outside the block so that the manager outlives the guard: Save and the destructor
  // each take the lock themselves, after this one is released.
  std::unique_ptr<TWalletManager> manager;
  {
    const TRoutingGuard guard(g_RoutingLock);  // an order may be inside
    // Swapping in null under the lock waits for an order that is being handled and keeps later
    // ones from finding the manager. When none was created, the result is null and the remaining
    // steps are skipped.
    manager.reset(static_cast<TWalletManager*>(g_WalletManager.exchange(nullptr)));
    TRoteamentoManager* const routing = g_RoteamentoManager;
    if (manager && routing) routing->Subscribers().RemoveRoteamentoSubscriber(manager.get());
  }
  if (manager) CallReported(nullptr, "TWalletManager.Destroy : ", [&] { manager->Save(); });
}

// ---- Messages

struct TWalletManager::TMessage {
  uint32_t nMessage;
  // A plain function pointer, so that lambdas without captures and instances of HandleRecord both
  // fit and the table can be built at compile time.
  void (*Handle)(TWalletManager& manager, platform::Message& message);
  std::string_view strWhere = "TWalletManager.ProcessMessage : Message=";  // begins its lines in the log
};

namespace {

// Declared without a body, for use in decltype only: it deduces the record type from an
// operation's single parameter, whether that is taken by value or by const reference. The second
// overload does the same for const operations.
template <class Owner, class Record>
std::remove_cvref_t<Record> RecordOf(void (Owner::*)(Record));
template <class Owner, class Record>
std::remove_cvref_t<Record> RecordOf(void (Owner::*)(Record) const);

// For a message that brings a record, and an operation that takes it.
template <auto Process, class Owner>
void HandleRecord(Owner& owner, platform::Message& message) {
  // The operation decides which type is asked for: ProcessAllowedCopyInstanceList takes a
  // std::vector<int64_t>, so the message must carry exactly that. If it doesn't, the operation is
  // not called and only the log tells of it.
  if (auto record = message.Take<decltype(RecordOf(Process))>()) {
    (owner.*Process)(std::move(*record));
  } else {
    LogError("TWalletManager.ProcessMessage : No record : Message=" +
             GetWindowMessageName(static_cast<int32_t>(message.id)));
  }
}

}  // namespace

// The first three rows and the first three of copy trading ignore the message, because their data
// waits in a queue; the others take a record out of it. A new message needs a row here, or
// ProcessMessage drops it.
const TWalletManager::TMessage* TWalletManager::FindMessage(uint32_t nMessage) {
  using M = TWalletManager;
  using C = TCopyTradingManager;
  // Used by the rows that should appear in the log under the copy trading manager; rows without it
  // keep the default prefix of TMessage.
  constexpr std::string_view kCopies = "TCopyTradingManager.ProcessMessage : Message=";
  // clang-format off
  static constexpr TMessage kMessages[] = {
      {WM_WALLET_OPEN_POSITION_RETURN, [](M& m, platform::Message&) { m.ProcessWalletPositions(); }},
      {WM_WALLET_HISTORY_FULL, [](M& m, platform::Message&) { m.ProcessWalletHistoryFull(); }},
      {WM_WALLET_STRATEGY_HISTORY_FULL, [](M& m, platform::Message&) { m.ProcessWalletStrategyHistoryFull(); }},
      {WM_WALLET_MESSAGE_RETURN, HandleRecord<&M::ProcessWalletResult, M>},
      {WM_WALLET_HISTORY_UPDATE, HandleRecord<&M::ProcessWalletHistoryUpdate, M>},
      {WM_WALLET_STRATEGY_HISTORY_UPDATE, HandleRecord<&M::ProcessWalletStrategyHistoryUpdate, M>},
      {WM_WALLET_PERFORMANCE_UPDATE_RESULT, HandleRecord<&M::ProcessPerformanceReportUpdateResult, M>},
      {WM_WALLET_PERFORMANCE_HISTORY_RESULT, HandleRecord<&M::ProcessPerformanceReportHistoryResult, M>},
      {WM_WALLET_INSTANCE_ALLOWED, HandleRecord<&M::ProcessAllowedCopyInstanceList, M>},
      {WM_WALLET_INSTANCE_INFO, HandleRecord<&M::ProcessInstanceInfo, M>},

      // Copy trading
      {WM_WALLET_STRATEGY_FULL, [](M& m, platform::Message&) { m.m_CopyTradings.ProcessCopyTradingFull(); }, kCopies},
      {WM_WALLET_STRATEGY_SINGLE, [](M& m, platform::Message&) { m.m_CopyTradings.ProcessWalletStrategySingle(); }, kCopies},
      {WM_WALLET_STRATEGY_REALTIMEDATA, [](M& m, platform::Message&) { m.m_CopyTradings.ProcessRealTimeData(); }, kCopies},
      {WM_WALLET_STRATEGY_MESSAGE_RETURN, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessCopyTradingResult>(m.m_CopyTradings, message); }, kCopies},
      {WM_WALLET_STRATEGY_MESSAGE_RESULT, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessCopyTradingMessageResult>(m.m_CopyTradings, message); }, kCopies},
      {WM_WALLET_STRATEGY_DETAILS_RESULT, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessCopyTradingWalletDetails>(m.m_CopyTradings, message); }, kCopies},
      {WM_WALLET_STRATEGY_CHARTINFO_RETURN, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessCopyTradingChartResult>(m.m_CopyTradings, message); }, kCopies},
      {WM_WALLET_PLAYONFOLLOW, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessPlayOnFollow>(m.m_CopyTradings, message); }},
      {WM_WALLET_UPDATE_FAVORITES, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessWalletUpdateFavorites>(m.m_CopyTradings, message); }},
      {WM_WALLET_STRATEGY_REMOVE_WAITING, [](M& m, platform::Message& message) { HandleRecord<&C::ProcessRemoveWaitingCopy>(m.m_CopyTradings, message); }},
  };
  // clang-format on
  const auto found = std::ranges::find(kMessages, nMessage, &TMessage::nMessage);
  // The table is static, so the returned row stays valid after the call.
  return found == std::end(kMessages) ? nullptr : found;
}

void TWalletManager::ProcessMessage(platform::Message& message) {
  const TMessage* const known = FindMessage(message.id);
  // Ids without a row are ignored and leave no trace in the log.
  if (!known) return;
  const auto handle = [&] {
    // Filled under the lock and written to disk after it, so a change of favorites doesn't hold up
    // orders during the file access.
    std::string favorites;
    {
      const TRoutingGuard guard(g_RoutingLock);
      known->Handle(*this, message);
      // Checked after each message of the table, not just those of copy trading, so a handler only
      // has to mark the favorites as changed and need not save them itself.
      if (m_CopyTradings.TakeFavoritesChanged()) favorites = PackFavorites(m_CopyTradings.Favorites());
    }
    if (!favorites.empty()) SaveFavoritesToFile(favorites);
  };
  HandleMessage(this, known->strWhere, message, handle, kSlowWindowMessage,
                PerformanceLogType::pltRoteamento);
}

// ---- Wallets

TWalletPosition* TWalletManager::FindWallet(int64_t nWalletID) const {
  // Find gives the address of the owning unique_ptr, or null. Callers get a bare pointer without
  // ownership, to be used only under the lock, since RemoveWallet can end the wallet's life.
  const auto* const found = m_dctWallets.Find(nWalletID);
  return found ? found->get() : nullptr;
}

// A wallet of someone else that the user follows is known to FindWallet but gives null here.
TWalletPosition* TWalletManager::FindOwnWallet(int64_t nWalletID) const {
  TWalletPosition* const wallet = FindWallet(nWalletID);
  return wallet && wallet->FromThisUser() ? wallet : nullptr;
}

size_t TWalletManager::CountOwnWallets() const {
  size_t count = 0;
  // Sums the index and not m_dctWallets, which also holds wallets of others: accounts with 2, 1
  // and 3 wallets give 6.
  for (const auto& [account, wallets] : m_dctByAccount) count += wallets.size();
  return count;
}

std::vector<TWalletPosition*> TWalletManager::WalletsOfAccount(TBrokerID nBrokerID,
                                                               std::string_view strAccountID) const {
  std::vector<TWalletPosition*> wallets;
  // Keys are sorted by broker, account, then sub-account, and an empty sub-account sorts first, so
  // the search lands on the account's first entry and its sub-accounts follow without gaps. With
  // keys (1, A, ""), (1, A, x) and (1, B, ""), asking for 1 and A collects the first two and stops
  // at the third. The map's std::less<> allows searching with string_views, without building
  // strings.
  for (auto account = m_dctByAccount.lower_bound(std::tuple(nBrokerID, strAccountID, std::string_view()));
       account != m_dctByAccount.end() && std::get<0>(account->first) == nBrokerID &&
       std::get<1>(account->first) == strAccountID;
       ++account) {
    wallets.insert(wallets.end(), account->second.begin(), account->second.end());
  }
  return wallets;
}

// All three parts of the key must match, unlike in WalletsOfAccount. The first wallet of type
// GeneralWallet is taken; null means that the account has no wallets or none of that type.
TWalletPosition* TWalletManager::FindGeneralWallet(TBrokerID nBrokerID, std::string_view strAccountID,
                                                   std::string_view strSubAccountID) const {
  const auto account = m_dctByAccount.find(std::tuple(nBrokerID, strAccountID, strSubAccountID));
  if (account == m_dctByAccount.end()) return nullptr;
  const auto wallet =
      std::ranges::find(account->second, TWalletType::GeneralWallet, &TWalletPosition::WalletType);
  return wallet != account->second.end() ? *wallet : nullptr;
}

// Goes by the wallet id alone; the account fields of the description are not compared.
TRoteamentoBasicPosition* TWalletManager::GetWalletByDescription(const TAccountDescription& AccDesc) {
  return FindOwnWallet(AccDesc.nWalletID);
}

// The reverse of GetWalletByDescription: the account fields decide and nWalletID is ignored.
TRoteamentoBasicPosition* TWalletManager::GetWalletDefault(const TAccountDescription& AccDesc) {
  return FindGeneralWallet(AccDesc.nCorretoraID, AccDesc.strAccountID, AccDesc.strSubAccountID);
}

std::vector<TRoteamentoBasicPosition*> TWalletManager::TryGetWallets(TBrokerID nBrokerID,
                                                                     std::string_view strAccountID) {
  const std::vector<TWalletPosition*> wallets = WalletsOfAccount(nBrokerID, strAccountID);
  // A vector of derived pointers doesn't convert to one of base pointers, so a new one is built
  // and each pointer is converted on the way.
  return {wallets.begin(), wallets.end()};
}

TRoteamentoBasicAsset* TWalletManager::GetPositionAsset(const TAccountDescription& AccDesc,
                                                        const TAssetIdentifier& AssetID) {
  const TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID);
  // Null has two meanings here: the user has no such wallet, or the wallet has no entry for the
  // asset.
  return wallet ? wallet->GetPositionAsset(AssetID) : nullptr;
}

TWalletType TWalletManager::GetWalletType(const TAccountDescription& AccDesc) {
  const TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID);
  return wallet ? wallet->WalletType() : TWalletType::UnknownWallet;
}

bool TWalletManager::IsAllowedAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                                    std::string& strAllowed) {
  const TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID);
  // Without a wallet of the user there is no restriction to apply, so the asset counts as allowed.
  // strAllowed is written only on refusal; on true it keeps what the caller had in it.
  if (!wallet || wallet->IsAllowedAsset(AssetID)) return true;
  strAllowed = wallet->AllowedAssetsTickers();
  return false;
}

std::string TWalletManager::GetDisplayName(const TAccountDescription& AccDesc) {
  // A group id takes precedence over the wallet id. The group's name is the id itself, shown only
  // while at least one wallet of the user belongs to it; otherwise the result is empty.
  if (!AccDesc.strGroupID.empty()) return GetGroup(AccDesc.strGroupID).empty() ? "" : AccDesc.strGroupID;
  const TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID);
  return wallet ? wallet->WalletName() : "";
}

std::vector<TWalletPosition*> TWalletManager::GetGroup(std::string_view strGroupID) const {
  std::vector<TWalletPosition*> group;
  ForEachOwnWallet([&](TWalletPosition& wallet) {
    // An empty id would match wallets whose own GroupID is empty, so callers should test for that
    // first, as GetDisplayName does.
    if (wallet.GroupID() == strGroupID) group.push_back(&wallet);
  });
  return group;
}

bool TWalletManager::ShowWarningWallet(const TAccountDescription& AccDesc,
                                       const TAssetIdentifier& AssetID) const {
  const auto account =
      m_dctByAccount.find(std::tuple(AccDesc.nCorretoraID, std::string_view(AccDesc.strAccountID),
                                     std::string_view(AccDesc.strSubAccountID)));
  if (account == m_dctByAccount.end()) return false;
  // Both start as false, so an account without a general wallet gives no warning. General wallet
  // flat and another holding 100 gives true; general wallet holding 50 and another 100 gives
  // false.
  bool isGeneralFlat = false, isHeldElsewhere = false;
  for (const TWalletPosition* const wallet : account->second) {
    const TRoteamentoWalletAsset* const asset = wallet->GetPositionAsset(AssetID);
    // A missing asset entry counts as not held, the same as an entry without an open position.
    const bool isHeld = asset && asset->HasOpenPosition(TPositionType::ptUndefined);
    if (wallet->WalletType() == TWalletType::GeneralWallet) {
      isGeneralFlat |= !isHeld;
    } else {
      isHeldElsewhere |= isHeld;
    }
  }
  return isGeneralFlat && isHeldElsewhere;
}

// ---- Copy instances

TWalletInstance* TWalletManager::GetInstanceInfo(int64_t nInstanceID) {
  // Uses find and not operator[], so that asking about an unknown instance doesn't create it. The
  // pointer leads into a std::map and survives later insertions.
  const auto found = m_dctInstancesInfo.find(nInstanceID);
  return found != m_dctInstancesInfo.end() ? &found->second : nullptr;
}

TBrokerConnectionState TWalletManager::GetInstanceConnectionState(int64_t nInstanceID) {
  const TWalletInstance* const instance = GetInstanceInfo(nInstanceID);
  // An unknown instance reads as disconnected, which ChangeCopyState relies on.
  return instance ? instance->ConnectionState() : TBrokerConnectionState::hcsDisconnected;
}

bool TWalletManager::GetIsValidInstance(int64_t nInstanceID) {
  const TWalletInstance* const instance = GetInstanceInfo(nInstanceID);
  return instance && instance->IsValid();
}

std::string TWalletManager::GetInstanceNameByID(int64_t nInstanceID) {
  const TWalletInstance* const instance = GetInstanceInfo(nInstanceID);
  return instance ? instance->Name() : "";
}

bool TWalletManager::ChangeCopyState(int64_t nInstanceID, TBrokerConnectionState State) {
  const bool isDown = State == TBrokerConnectionState::hcsDisconnected;
  // A disconnect of an unknown instance changes nothing, since it already reads as disconnected;
  // returning here avoids an entry that CopyInstances would then list.
  if (isDown && !m_dctInstancesInfo.contains(nInstanceID)) return false;
  // Creates the instance from its id only if it is missing, then passes the state on. Whether this
  // counts as a change is the instance's own answer.
  return m_dctInstancesInfo.try_emplace(nInstanceID, nInstanceID).first->second.ChangeCopyState(State);
}

std::vector<int64_t> TWalletManager::CopyInstances() const {
  // Ids come out in ascending order, whatever the connection state of each instance.
  const auto ids = m_dctInstancesInfo | std::views::keys;
  return {ids.begin(), ids.end()};
}

bool TWalletManager::ChangeQuellarState(TBrokerConnectionState State) {
  // The state begins as hcsDisconnected, so a first report of that same state returns false and
  // logs nothing.
  const TBrokerConnectionState old = std::exchange(m_QuellarServiceState, State);
  if (old == State) return false;
  LogRoteamento("TWalletManager.ChangeQuellarState : OldState=" + BrokerConnectionStateToString(old) +
                " NewState=" + BrokerConnectionStateToString(State));
  return true;
}

// ---- From the routing connection's thread

namespace {

template <class Record>
void LogIntake(
    std::string_view operation, const Record& record,
    std::string (*more)(const Record& record) = [](const Record&) { return std::string(); }) {
  // Tested before any text is built, so with this log off an incoming record costs no formatting
  // and `more` is not called.
  if (!g_bLogRotOptional) return;
  LogRotOptional(RecordText("TWalletManager.", operation, " : BrokerID=", record.nBrokerID,
                            " Conta=", record.strAccountID, " nWalletID=", record.nWalletID,
                            " SubConta=", record.strSubAccountID, more(record)));
}

}  // namespace

void TWalletManager::SafeAddWalletOpenPosition(AccountOpenPositionRec Position) {
  // The record type is spelled out because it can't be deduced through a lambda; once it is known,
  // the lambda converts to the function pointer. Logging must come before the Send, which moves
  // the record away.
  LogIntake<AccountOpenPositionRec>("SafeAddWalletOpenPosition", Position, [](const auto& position) {
    return " Ticker=" + position.AssetID.ToString() + OpenSideText(position.apConsolidated) +
           OpenSideText(position.apIntraday, "Intraday");
  });
  // The queue takes a variant, so open positions, daily totals and full position lists share one
  // queue and one window message, handled by ProcessWalletPositions.
  m_mhPositions.Send(std::move(Position));
}

void TWalletManager::SafeAddWalletDailyPosition(AccountTotalPositionRec Position) {
  LogIntake<AccountTotalPositionRec>("SafeAddWalletDailyPosition", Position, [](const auto& position) {
    return RecordText(" Ticker=", position.AssetID.ToString(), " BuyQtd=", position.nConsolBuyQtd,
                      " SellQtd=", position.nConsolSellQtd);
  });
  m_mhPositions.Send(std::move(Position));
}

void TWalletManager::SafeAddWalletPositionFull(WalletHistoryListRec PositionFull) {
  LogIntake("SafeAddWalletPositionFull", PositionFull);
  // The record type is the same as in SafeAddWalletHistoryFull, but this list goes to the
  // positions queue: the queue, not the type, decides how it is handled.
  m_mhPositions.Send(std::move(PositionFull));
}

void TWalletManager::SafeAddWalletHistoryFull(WalletHistoryListRec PositionFull) {
  LogIntake("SafeAddWalletHistoryFull", PositionFull);
  // Announced by WM_WALLET_HISTORY_FULL and handled by ProcessWalletHistoryFull; the strategy list
  // below has its own queue and message.
  m_lstWalletFull.Send(std::move(PositionFull));
}

void TWalletManager::SafeAddWalletStrategyHistoryFull(WalletHistoryListRec PositionFull) {
  LogIntake("SafeAddWalletStrategyHistoryFull", PositionFull);
  m_lstWalletStrategyFull.Send(std::move(PositionFull));
}

// This and the next two only pass the record on. The copy trading manager was given this window's
// id at construction, and its messages have rows in FindMessage, so its work also runs through
// ProcessMessage and under the lock.
void TWalletManager::SafeAddWalletStrategySingle(WalletStrategyRec StrategyRec) {
  m_CopyTradings.SafeAddWalletStrategySingle(std::move(StrategyRec));
}
void TWalletManager::SafeAddWalletStrategyFull(WalletStrategyListRec TradeFollowList) {
  m_CopyTradings.SafeAddWalletStrategyFull(std::move(TradeFollowList));
}
void TWalletManager::SafeAddRealTimeData(RealTimePacket RTPacket) {
  m_CopyTradings.SafeAddRealTimeData(std::move(RTPacket));
}

}  // namespace kestro
