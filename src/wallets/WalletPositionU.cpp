/*
 * Keeps one wallet: its definition from the server, the description of the account it trades on,
 * and the assets with their positions, orders and trades. A new definition passes through Update,
 * which decides what survives of the old one and then rebuilds the account description from it.
 * Anything that changes the name, account or ids in the definition therefore has to call
 * RefreshAccDesc afterwards. Assets are made as TRoteamentoWalletAsset, and the change of day
 * reapplies the open orders and tells the subscribers.
 */
#include "wallets/WalletPositionU.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/AccountTexts.h"
#include "routing/rules/RoutingSettings.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletNotifiableU.h"

namespace kestro {
namespace {

using enum TWalletType;

// The wallets whose definition carries copy settings: followers and the two kinds that give
// signals. Update relies on this to know when those settings must be kept.
bool IsCopyWallet(TWalletType type) {
  return IsFollowerWalletType(type) || type == SignalAdmin || type == SignalMAM;
}

std::string FlagText(bool value) { return value ? "-1" : "0"; }

}  // namespace

// The two flags are opposites at the start. A wallet made here still awaits its first full
// definition, while one from the server already has it. The subscribers are held by reference and
// must outlive the wallet.
TWalletPosition::TWalletPosition(TWalletSubscribers& Subscribers, TNewWallet PWallet, bool bFromServer)
    : m_Subscribers(Subscribers),
      m_Definition(std::move(PWallet)),
      m_bFirstAfterCreate(!bFromServer),
      m_bUpdatedOpenPosition(bFromServer) {
  ++WalletCount;
  m_Definition.cosOutStrategy = TCopyOrderStrategy::cosMarket;  // whatever the server says
  // Needs m_Definition to be filled already, since it asks WalletType().
  StopAtStart(m_Definition.wsStatus);
  RefreshAccDesc();
  Log("Create");
}

TWalletPosition::~TWalletPosition() {
  --WalletCount;
  LogRotOptional(RecordText("TWalletPosition.Destroy : nInstanceID=", InstanceID(), " UserID=",
                            m_Definition.nUserID, " WalletID=", WalletID(), " WalletName=", WalletName(),
                            " WalletType=", WalletTypeToString(WalletType()), " BrokerID=", BrokerID(),
                            " AccountID=", Account(), " SubAccountID=", SubAccount()));
}

void TWalletPosition::Log(std::string_view operation) const {
  // Leaves before the long text is put together, which would cost time even with the log switched
  // off.
  if (!g_bLogRotOptional) return;
  const TNewWallet& w = m_Definition;
  LogRotOptional(RecordText(
      "TWalletPosition.", operation, " : nInstanceID=", w.nInstanceID, " UserID=", w.nUserID,
      " WalletID=", w.nWalletID, " WalletName=", WalletName(), " WalletType=", WalletTypeToString(w.wtWallet),
      " BrokerID=", w.nBrokerID, " AccountID=", w.strAccountID, " SubAccountID=", w.strSubAccountID,
      " dDailyLossLimit=", w.dDailyLossLimit, " dMonthlyLossLimit=", w.dMonthlyLossLimit,
      " dDailyGainLimit=", w.dDailyGainLimit, " dDailyDrawdown=", w.dDailyDrawdown,
      " dMonthlyDrawdown=", w.dMonthlyDrawdown, " dFinancialTotal=", w.dOperationalLimit,
      " dMarginFutures=", w.dMarginFutures, " dMarginSpot=", w.dMarginSpot,
      " dMarginOptions=", w.dMarginOptions, " dtStartOperation=", TimestampText(w.dtStartOperation),
      " dtEndOperation=", TimestampText(w.dtEndOperation), " dMultiplier=", w.dMultiplier,
      " bAllowSpot=", FlagText(w.bAllowSpot), " bAllowFuture=", FlagText(w.bAllowFuture),
      " bAllowOptions=", FlagText(w.bAllowOptions), " bAllowOptionSell=", FlagText(w.bAllowOptionSell),
      " cosEntryStrategy=", CopyOrderStrategyToString(w.cosEntryStrategy), " dEntrySpread=", w.dEntrySpread,
      " nEntrySpreadTimer=", w.nEntrySpreadTimer,
      " cosOutStrategy=", CopyOrderStrategyToString(w.cosOutStrategy), " dOutSpread=", w.dOutSpread,
      " nOutSpreadTimer=", w.nOutSpreadTimer));
}

// ---- The definition

// Wallets that trade by themselves wait for their user after a start.
void TWalletPosition::StopAtStart(TWalletStatus& wsStatus) const {
  constexpr std::array kStopped = {SignalAdmin, AutomatedStrategies, Robot, SignalMAM};
  // Changes just a Running status of the four kinds above; a follower or general wallet keeps what
  // it has.
  if (wsStatus != TWalletStatus::Running || std::ranges::count(kStopped, WalletType()) == 0) return;
  wsStatus = TWalletStatus::Stopped;
  LogRotOptional(RecordText("TWalletPosition.EvaluateInitialStatus : nInstanceID=", InstanceID(),
                            " UserID=", m_Definition.nUserID, " WalletID=", WalletID()));
}

// Builds the next definition from three possible bases and then lays the common fields over it.
// bCopy says that the record carries copy settings; a mismatch with the kind of wallet is logged,
// and the update goes on.
void TWalletPosition::Update(TNewWallet PWallet, bool bCopy) {
  if (bCopy && !IsCopyWallet(PWallet.wtWallet)) {
    LogError(RecordText("TWalletManager.Update : CopyWallet updating normal wallet Name=",
                        PWallet.strWalletName, " WalletID=", PWallet.nWalletID));
  }
  // The base for a normal wallet: default copy settings, with no signal broker and not enabled,
  // whatever stood there before.
  TNewWallet next;  // not copied at all
  next.nSignalBrokerID = TBrokerID::None;
  next.bEnabled = false;
  if (bCopy) {
    // A copy, not a move, because the fields below are still taken out of PWallet.
    next = PWallet;
  } else if (IsCopyWallet(PWallet.wtWallet)) {
    // A plain update of a copying wallet brings no copy settings, so the present ones are kept and
    // just the common fields change.
    next = m_Definition;
  }
  next.nMessageID = PWallet.nMessageID;
  next.nWalletID = PWallet.nWalletID;
  next.strWalletName = std::move(PWallet.strWalletName);
  next.strStrategyName = std::move(PWallet.strStrategyName);
  next.wtWallet = PWallet.wtWallet;
  next.nUserID = PWallet.nUserID;
  next.nBrokerID = PWallet.nBrokerID;
  next.strAccountID = std::move(PWallet.strAccountID);
  next.strSubAccountID = std::move(PWallet.strSubAccountID);
  next.bFromThisLicense = PWallet.bFromThisLicense;
  next.AssetID = std::move(PWallet.AssetID);
  next.itInterval = PWallet.itInterval;
  next.nOffset = PWallet.nOffset;
  // Taken over for MAM wallets alone, and just when it is not empty; otherwise the known holder
  // stays. The old definition must still be whole here, so it is replaced further down.
  next.strTitular = IsMAMWalletType(PWallet.wtWallet) && !PWallet.strTitular.empty()
                        ? std::move(PWallet.strTitular)
                        : m_Definition.strTitular;
  // Unknown means that the message said nothing of the status. A Running wallet that gets Unknown
  // stays Running.
  next.wsStatus = PWallet.wsStatus == TWalletStatus::Unknown ? m_Definition.wsStatus : PWallet.wsStatus;
  next.cosOutStrategy = TCopyOrderStrategy::cosMarket;
  m_Definition = std::move(next);
  // The description repeats the id, name and instance of the definition, and would go on showing
  // the old ones without this.
  RefreshAccDesc();
  Log("Update");
}

void TWalletPosition::UpdateFromFull(TNewWallet PWallet, bool bCopy) {
  // The flag is cleared by the first full definition, so that one alone can have its Running
  // status stopped here. Later ones may start the wallet.
  if (std::exchange(m_bFirstAfterCreate, false)) StopAtStart(PWallet.wsStatus);
  Update(std::move(PWallet), bCopy);
  RcvdFromServer();
}

void TWalletPosition::SetWalletName(std::string strWalletName) {
  m_Definition.strWalletName = std::move(strWalletName);
  // The description holds a copy of the name, which has to follow.
  RefreshAccDesc();
}

std::string TWalletPosition::WalletName() const {
  // The general wallet is named in the language of the user, whatever name the definition holds.
  return WalletType() == GeneralWallet ? TTranslator::Translate("WalletUtilsU", "GeneralWalletName")
                                       : m_Definition.strWalletName;
}

std::string TWalletPosition::WalletNamePretty() const {
  const std::string name = WalletName();
  const bool isPrefixed = WalletType() == SignalFollower || WalletType() == FollowerMAM;
  // Drops the first word: "Copy Alpha" becomes "Alpha". A name without a space stays whole.
  return isPrefixed ? name.substr(name.find(' ') + 1) : name;  // npos + 1 is 0
}

std::string TWalletPosition::GroupID() const { return BuildWalletGroupID(m_AccDesc, WalletType()); }

// With no classes given every asset is allowed; otherwise one match in any class is enough.
bool TWalletPosition::IsAllowedAsset(const TAssetIdentifier& AssetID) const {
  // Of these futures any maturity will do.
  constexpr std::array<std::string_view, 6> kRoots = {"DOL", "IND", "ISP", "WDO", "WIN", "WSP"};
  const TAssetsPerClass& classes = m_Definition.dctAssets;
  const std::string_view root = std::string_view(AssetID.strTicker).substr(0, 3);
  const auto admits = [&](const auto& group) {
    const std::vector<TradedAssetRec>& allowed = group.second;
    // A single entry without a ticker, in a single class, stands for everything.
    if (classes.size() == 1 && allowed.size() == 1 && allowed.front().strTicker.empty()) return true;
    return std::ranges::any_of(allowed, [&](const TradedAssetRec& asset) {
      // The exchange must agree in any case. With WINZ24 on the list, WINQ24 passes because both
      // begin with WIN, while PETR4 passes just if PETR4 itself is listed.
      return asset.nBolsa == AssetID.nBolsa &&
             (asset.strTicker == AssetID.strTicker ||
              (std::ranges::count(kRoots, root) > 0 && asset.strTicker.starts_with(root)));
    });
  };
  return classes.empty() || std::ranges::any_of(classes, admits);
}

// Needs both the paused status and a result that has reached a limit; the status alone does not
// block.
bool TWalletPosition::IsBlockedByRisk() const {
  if (m_Definition.wssStatus != TSignalStatus::wssPausedByRisk) return false;
  const std::string_view currency = CurrencyIdToCode(m_Definition.pcCurrency);  // of the limits
  // Wallets have no custody: whoever looks at that alone limits what they trade.
  const bool isCustodyShown = g_RoutingSettings.PositionType == TPositionType::ptCustody;
  const TPositionType view = isCustodyShown ? TPositionType::ptIntraday : TPositionType::ptUndefined;
  // Stays without a value when no asset has a result for the day, which is not the same as a
  // result of 0.
  std::optional<double> result;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    // Each result is asked for in the currency of the limits, so the sums can be compared with
    // them.
    if (const auto day = asset.GetDailyResult(view, currency)) result = result.value_or(0) + day->dResultRS;
  });
  if (!result) return false;
  // Reaching the limit is enough. A gain of 500 blocks at a limit of 500; a loss of 300 blocks at
  // a limit stored as 300 or as -300, since its sign is dropped. A result of exactly 0 is judged
  // as a loss.
  return *result > 0 ? *result >= m_Definition.dDailyGainLimit
                     : -*result >= std::fabs(m_Definition.dDailyLossLimit);
}

// Four assets A, B, C and D of one class give "A, B, C...", and the next class goes on after a
// comma.
std::string TWalletPosition::AllowedAssetsTickers() const {
  constexpr size_t kShown = 3;  // of each class
  std::string text;
  for (const auto& [type, assets] : m_Definition.dctAssets) {
    for (size_t i = 0; i < std::min(assets.size(), kShown); ++i)
      text += (text.empty() ? "" : ", ") + assets[i].strTicker;
    if (assets.size() > kShown) text += "...";
  }
  return text;
}

TAssetIdentifier TWalletPosition::FirstAssetID() const {
  const TAssetsPerClass& classes = m_Definition.dctAssets;
  // A wallet with several assets has no first one to speak of, so anything but one class with one
  // asset gives Empty.
  if (classes.size() != 1 || classes.begin()->second.size() != 1) return TAssetIdentifier::Empty();
  const TradedAssetRec& only = classes.begin()->second.front();
  return {only.strTicker, only.nBolsa, 0};
}

// ---- The account

IAccountBroker* TWalletPosition::GetCorretora() const {
  IRoutingEvents* const events = g_RoutingEvents;
  return events ? events->FindBroker(BrokerID()) : nullptr;
}

TRoteamentoBasicAccount* TWalletPosition::FindAccount() const {
  IAccountBroker* const broker = GetCorretora();
  return broker ? broker->GetBasicAccountByID(Account(), SubAccount()) : nullptr;
}

// Builds the description anew, from the account if the broker knows it and otherwise from the ids
// of the definition.
void TWalletPosition::RefreshAccDesc() {
  if (const TRoteamentoBasicAccount* const account = FindAccount()) {
    m_AccDesc = account->GetAccountDescription();
  } else {
    m_AccDesc = TAccountDescription::Create(BrokerID(), Account(), SubAccount());
    // Without the account, the broker can still say whether it is a test one. With no broker
    // either, the defaults of Create stay.
    if (const IAccountBroker* const broker = GetCorretora()) {
      m_AccDesc.bCorretoraIsTest = broker->IsTest();
      m_AccDesc.bCorretoraIsNewTest = broker->GetIsNewTest(Account());
    }
  }
  if (IsMAMWallet() && m_AccDesc.strTitular.empty()) m_AccDesc.strTitular = m_Definition.strTitular;
  // Written last, because the lines above replace the whole description and would wipe out what
  // belongs to the wallet.
  m_AccDesc.nWalletID = WalletID();
  m_AccDesc.strWalletName = WalletName();
  m_AccDesc.nInstanceID = InstanceID();
}

// The account without its subaccount, and without a wallet id; the currency is that of the present
// description.
TAccountDescription TWalletPosition::MasterDesc() const {
  TAccountDescription desc = TAccountDescription::Create(BrokerID(), Account());
  desc.pcCurrency = m_AccDesc.pcCurrency;
  return desc;
}

// Describes the account that gives the signal, not the one this wallet trades on.
TAccountDescription TWalletPosition::SubAccountDesc() const {
  TAccountDescription desc = TAccountDescription::Create(
      m_Definition.nSignalBrokerID, m_Definition.strSignalAccountID, m_Definition.strSignalSubAccountID);
  desc.pcCurrency = m_AccDesc.pcCurrency;
  return desc;
}

// The master description with the id of this wallet added; the subaccount stays out.
TAccountDescription TWalletPosition::SignalDesc() const {
  TAccountDescription desc = MasterDesc();
  desc.nWalletID = WalletID();
  return desc;
}

// Without routing events or a known broker this answers no, as do the two below.
bool TWalletPosition::GetBrokerIsTest() const {
  const IAccountBroker* const broker = GetCorretora();
  return broker && broker->IsTest();
}
bool TWalletPosition::HasDayTrade(uint8_t a_Exchange) const {
  const IAccountBroker* const broker = GetCorretora();
  return broker && broker->HasDayTrade(a_Exchange);
}
bool TWalletPosition::IsDayTrade() const {
  const IAccountBroker* const broker = GetCorretora();
  return broker && broker->IsDayTrade();
}

// One branch per user and wallet, so two users on the same machine do not share their risk
// settings.
std::string TWalletPosition::GetPathControlRisk(bool /*a_bFromLoad*/) const {
  return RegistryPaths().strBaseKey + "ControlRisk\\Wallets\\" + std::to_string(m_Definition.nUserID) + "\\" +
         std::to_string(WalletID());
}

// ---- Assets, orders and trades

// Replays have no wallets. What the market does not know yet is kept all the same: its trades count.
std::unique_ptr<TRoteamentoBasicAsset> TWalletPosition::MakeAsset(TAssetIdentifier BalanceAssetID) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // A null answer means that no asset is made, so callers that ask for one must be ready to get
  // none.
  if (exchanges && exchanges->IsReplay(BalanceAssetID.nBolsa)) return nullptr;
  return std::make_unique<TRoteamentoWalletAsset>(*this, std::move(BalanceAssetID));
}

TRoteamentoWalletAsset* TWalletPosition::GetPositionAsset(const TAssetIdentifier& AssetID) const {
  // The cast relies on MakeAsset, which makes no other kind of asset. A second kind there would
  // make this undefined.
  return static_cast<TRoteamentoWalletAsset*>(GetBasicAsset(AssetID, 0));
}

// An order with wallet id 7 belongs to wallet 7 alone. One with id 0 belongs to the general wallet
// of its subaccount. Broker and account are not compared here, so the caller has to offer orders
// of the right account.
bool TWalletPosition::Owns(const TRoteamentoOrder& Order) const {
  if (Order.WalletID() != 0) return Order.WalletID() == WalletID();
  return WalletType() == GeneralWallet && Order.SubConta() == SubAccount();
}

// Applies the orders of the wallet again and then counts their totals from scratch. The time is
// logged when it passes 50 ms.
void TWalletPosition::ReapplyOrders() {
  constexpr int64_t kSlow = 50'000'000;  // ns
  CallTimed("TWalletManager.ProcessOrder WalletID=" + std::to_string(WalletID()), kSlow,
            PerformanceLogType::pltRoteamento, [this] {
              // The trades find their place among those that are there; what they cost is counted anew.
              ForEachOrder(false,
                           [this](const TRoteamentoOrder& order) { UpdateOrder(order, order.Brokerage()); });
              RecountOrders();
            });
}

// Clears the orders of the assets but leaves the assets themselves in place.
void TWalletPosition::ForgetOrders() {
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.ClearOrders(false); });
}

void TWalletPosition::AddTradesHistory(const PositionTradeRec& Trade) {
  // GetAsset may answer null, as for a replay, and the trade is then left out.
  if (TRoteamentoBasicAsset* const asset = GetAsset(Trade.AssetID)) asset->AddHistoryTrade(Trade);
}

void TWalletPosition::ClearHistoryTradesAll() {
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.ClearHistoryTrades(); });
}

void TWalletPosition::LogRiskConfig() const {
  if (!g_bLogRotOptional) return;
  LogRotOptional(RecordText("TWalletPosition.RefreshRiskConfig : ConsecGain=", ConsecutiveGain(),
                            " ConsecLoss=", ConsecutiveLoss(), " NumTrades=", TotalNumberTrades()));
}

void TWalletPosition::DateChanged() {
  // The base turns the day first, so the orders are reapplied to assets that already stand in the
  // new one; the subscribers are told after that and see the new results.
  TRoteamentoBasicPosition::DateChanged();
  ReapplyOrders();  // those that are still open
  // No asset is named, as the results of all of them may have changed.
  m_Subscribers.NotifyWalletFinancialResultChange(*this, nullptr, TFinancialResultChangeType::frcBoth);
  m_Report.DateChanged();
}

}  // namespace kestro
