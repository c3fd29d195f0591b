/*
 * Holds what an account and a sub-account at a broker share: identity, a cached description, order
 * lookup, a checksum over trades and the checks made before an order is sent. Init creates the
 * position and counts the account at the routing events, and Close takes both back, so the two
 * must come in pairs. Lookups go through the lists for today, history and replay, and may go on to
 * the master account. CanSendOrder asks the broker first, then looks at price and exchange, and
 * hands a risk price to the position for the last word. Setters that change a described value drop
 * the cached description, which is built anew at the next request.
 */
#include "routing/accounts/RoteamentoBasicAccountU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/BufferUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/TextUtilsU.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "reference/ExchangeNamesU.h"
#include "reference/TimeZoneManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

std::string UserText(std::string_view key) { return TTranslator::Translate("RoteamentoBasicAccountU", key); }

// "X", "X and Y", "X, Y and Z"
std::string ListText(const std::vector<std::string>& items) {
  std::string text;
  for (size_t i = 0; i < items.size(); ++i) {
    // The joining word goes only before the last item: of three items, index 1 gets a comma and
    // index 2 gets "And". A single item gets neither, and an empty list gives an empty text.
    if (i > 0) text += i + 1 == items.size() ? " " + UserText("And") + " " : ", ";
    text += items[i];
  }
  return text;
}

// The separator keeps neighbouring numbers apart: broker 12 with feed 3 and broker 1 with feed 23
// would otherwise both end in "123". The sub-account part is added only when there is one, so the
// text of a sub-account differs from that of its master.
std::string AccountHash(TBrokerID broker, std::string_view account, uint8_t feed,
                        std::string_view subAccount) {
  constexpr char kSeparator = 29;
  std::string text(account);
  text += kSeparator + IdToStr(broker) + kSeparator + std::to_string(feed);
  if (!subAccount.empty()) text.append(" | ").append(subAccount);
  return std::string(Trim(text));
}

}  // namespace

// ---- Life

TRoteamentoBasicAccount::TRoteamentoBasicAccount(IAccountBroker& Corretora, TIdentity identity)
    : m_Corretora(Corretora),
      m_nCorretoraID(Corretora.CorretoraID()),
      m_strAccountID(std::move(identity.strAccountID)),
      m_strSubAccountID(std::move(identity.strSubAccountID)),
      m_numAccountID(
          TextToInt64(ReplaceAll(m_strAccountID, FixedFormatSettings().ThousandSeparator, "")).value_or(0)),
      m_bIsRerize(IsRerizeBroker(m_nCorretoraID)),
      m_nAccountHashKey(HashAccountKey(m_nCorretoraID, m_strAccountID, 0)),
      m_strAccountHash(AccountHash(m_nCorretoraID, m_strAccountID, Corretora.FeedID(), m_strSubAccountID)),
      m_strTitular(std::move(identity.strTitular)),
      m_strSubTitular(std::move(identity.strSubTitular)),
      m_utUserType(identity.utUserType),
      m_pcCurrency(identity.pcCurrency),
      m_lstAllowExchanges(std::move(identity.lstAllowExchanges)) {
  // The body runs after all members are constructed, so the leverage maps already exist when the
  // file is read.
  LoadLeveragesFromFile();
}

// Defined here and not in the header, because the header only forward-declares
// TRoteamentoAccountPosition and the unique_ptr needs the complete type to delete it.
TRoteamentoBasicAccount::~TRoteamentoBasicAccount() = default;

void TRoteamentoBasicAccount::Init() {
  // The pointer is stored before the position's own Init runs, so Position() is no longer null if
  // that code asks this account for it.
  m_Position = std::make_unique<TRoteamentoAccountPosition>(*this);
  m_Position->Init();
  LoadPreferencesFromReg();
  if (IRoutingEvents* const events = g_RoutingEvents) events->UpdateAccountCountByBrokerID(m_nCorretoraID, 1);
}

void TRoteamentoBasicAccount::Close() {
  // A null position means Init has not run or Close already has. Returning here keeps a repeated
  // Close from lowering the broker's account count twice.
  if (!m_Position) return;
  if (m_bIsRerize) SaveLeveragesToFile();
  m_Position.reset();
  if (IRoutingEvents* const events = g_RoutingEvents)
    events->UpdateAccountCountByBrokerID(m_nCorretoraID, -1);
}

// Puts only the subscription state and the awaited message id back to their defaults. The report
// lists and m_PendingRequestReport keep their contents.
void TRoteamentoBasicAccount::ClearRequests() {
  m_ossSubscribeStatus = TOperationSubscribeStatus::ossNotSubscribed;
  m_nMsgWaitingResult = TMessageID::None;
}

// ---- Who it is

void TRoteamentoBasicAccount::SetNomeTitular(std::string strTitular) {
  // The description contains the holder's name, so a cached one would be stale. It is compared
  // before the move below, and an unchanged name keeps the cache.
  if (strTitular != m_strTitular) m_acDescriptionCache.reset();
  m_strTitular = std::move(strTitular);
}

void TRoteamentoBasicAccount::SetAccVisible(bool Value) {
  if (Value == m_bVisible) return;
  LogRoteamento(RecordText("TRoteamentoBasicAccount.SetAccVisible : BrokerID=", m_nCorretoraID, " AccountID=",
                           m_strAccountID, " SubAccountID=", m_strSubAccountID, " Visible=", Value));
  m_bVisible = Value;
  m_acDescriptionCache.reset();
}

std::string TRoteamentoBasicAccount::AccCurrencyStr() const {
  return std::string(CurrencyIdToCode(m_pcCurrency));
}

// Built on first use and kept until a setter or ForgetDescription resets it. The result refers
// into the cache, so a caller that needs it beyond such a reset must copy it.
const TAccountDescription& TRoteamentoBasicAccount::GetAccountDescription() const {
  if (m_acDescriptionCache) return *m_acDescriptionCache;
  TAccountDescription desc = TAccountDescription::Create(m_nCorretoraID, m_strAccountID, m_strSubAccountID);
  desc.ftFeedID = FeedID();
  desc.bCorretoraIsTest = BrokerIsTest();
  desc.bCorretoraIsNewTest = m_Corretora.GetIsNewTest(m_strAccountID);
  desc.utUserType = m_utUserType;
  desc.bIsRerize = m_bIsRerize;
  // Name and currency come through virtual getters, which lets a derived class supply those of its
  // master. The strCurrency text below is derived from the pcCurrency just set, so the order of
  // these lines matters.
  desc.strTitular = GetMasterTitular();
  desc.strSubTitular = m_strSubTitular;
  desc.pcCurrency = GetMasterCurrency();
  desc.strCurrency = CurrencyIdToCode(desc.pcCurrency);
  desc.bVisible = m_bVisible;
  desc.nAgentID = AgentID();
  desc.bDayTrade = m_Corretora.IsDayTrade();
  LogRoteamento("TRoteamentoBasicAccount.GetAccountDescription : RoteamentoAccount=" + desc.ToString());
  return m_acDescriptionCache.emplace(std::move(desc));
}

// Gives null when routing events are not set up, when the broker is unknown, or when the broker
// has no such account.
TRoteamentoBasicAccount* TRoteamentoBasicAccount::GetBasicAccountOfDescription(
    const TAccountDescription& AccDesc) {
  IRoutingEvents* const events = g_RoutingEvents;
  IAccountBroker* const broker = events ? events->FindBroker(AccDesc.nCorretoraID) : nullptr;
  return broker ? broker->GetBasicAccountByID(AccDesc.strAccountID, AccDesc.strSubAccountID) : nullptr;
}

bool TRoteamentoBasicAccount::HasAnyOpenPosition() const {
  return m_Position && m_Position->HasAnyOpenPosition();
}

// ---- Orders and trades

TRoteamentoOrder* TRoteamentoBasicAccount::GetOrder(std::string_view strClOrdID,
                                                    TLocalOrderID nKestroID) const {
  // The order of the lists decides which order wins when more than one list has a match.
  for (const TOrderList* const list : {&m_lstOrdersToday, &m_lstOrdersHistory, &m_lstOrdersReplay}) {
    if (TRoteamentoOrder* const order = list->Find(strClOrdID, TMessageID::None, nKestroID)) return order;
  }
  return nullptr;
}

TRoteamentoOrder* TRoteamentoBasicAccount::TryQueryOrder(std::string_view strClOrdID,
                                                         TLocalOrderID nKestroID) const {
  // An order found in the account's own lists takes precedence. The master is asked only when
  // there is none, and without a master the result stays null.
  TRoteamentoOrder* const order = GetOrder(strClOrdID, nKestroID);
  const TRoteamentoAccount* const master = GetMasterAccount();
  return order || !master ? order : master->GetOrder(strClOrdID, nKestroID);
}

bool TRoteamentoBasicAccount::HasMessage(TMessageID nMessageID) const {
  // The empty client id and the None local id leave the message id as the only key given. The
  // history list is not searched.
  return m_lstOrdersToday.Find({}, nMessageID, TLocalOrderID::None) ||
         m_lstOrdersReplay.Find({}, nMessageID, TLocalOrderID::None);
}

TDateTime TRoteamentoBasicAccount::GetExchangeDateAjusted(bool a_bLog) const {
  const TDateTime now = m_Corretora.Clock(), today = DatePartOf(now);
  if (a_bLog) {
    LogRoteamento(RecordText("TRoteamentoBasicAccount.GetExchangeDateAjusted: Bolsa=",
                             ExchangeToStr(GetBrokerExchange(m_nCorretoraID, false)),
                             " dtExchange=", DateTimeToStr(now), " dtResult=", DateTimeToStr(today)));
  }
  return today;
}

TDateTime TRoteamentoBasicAccount::GetLastOrderUpdate() const {
  TDateTime last = GetExchangeDateAjusted(false);
  // Behind the newest order come the open ones, and behind these the closed one that was last changed. What
  // the server has not told of yet says nothing of its clock.
  bool isNewest = true;
  // Example, newest first: open A, open B, closed C, closed D. A counts as the newest, B is passed
  // over, C counts as closed and ends the loop, and D is never reached. Unreported orders are
  // skipped without using up the place of the newest.
  for (const TRoteamentoOrder& order : m_lstOrdersToday.NewestFirst()) {
    if (!order.IsReported()) continue;
    if (isNewest || order.IsClosed()) last = std::max(last, order.LastUpdate());
    if (order.IsClosed()) break;
    isNewest = false;
  }
  return last;
}

TDateTime TRoteamentoBasicAccount::GetLastTradeUpdate() const {
  return m_lstTrades.empty() ? 0 : m_lstTrades.back().dtDate;
}

// This changes the account as well as reading it. With 5 trades and a Count of 3 the two oldest
// are dropped for good and the sum covers the other three. With fewer than Count trades it returns
// 0 and leaves the list alone.
uint32_t TRoteamentoBasicAccount::TradesChecksum(uint32_t Count) {
  if (m_lstTrades.size() < Count || m_lstTrades.empty()) return 0;
  if (m_lstTrades.size() > Count) {
    m_lstTrades.erase(m_lstTrades.begin(), m_lstTrades.end() - static_cast<ptrdiff_t>(Count));
    // The position holds trade history of its own, so after trimming it is cleared and refilled
    // from the shortened list. Otherwise the two would disagree.
    if (m_Position) {
      m_Position->ClearHistoryTrades("TRoteamentoBasicAccount.TradesChecksum");
      m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoBasicAccount.TradesChecksum");
    }
  }
  uint32_t sum = 0;
  for (const PositionTradeRec& trade : m_lstTrades) {
    // A plain sum in 32 unsigned bits: it wraps on overflow and does not depend on the order of
    // the trades.
    sum += StringCharSum(trade.AssetID.strTicker) + trade.AssetID.nBolsa + StringCharSum(trade.strClOrdID) +
           DoubleByteSum(trade.dtDate) + DoubleByteSum(trade.dPrice) + Int64ByteSum(trade.nQtd) +
           static_cast<uint8_t>(trade.Side) + Int64ByteSum(trade.nWalletID);
  }
  return sum;
}

// ---- Whether an order may be sent

bool TRoteamentoBasicAccount::CanSendOrder(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                           double Price, TKrellOrderType OrderType, std::string& strError,
                                           int64_t Qtd, double StopPrice) const {
  // Sets the text and returns false in one step, so no refusal made here can leave strError unset.
  const auto refuse = [&](std::string text) {
    strError = std::move(text);
    return false;
  };
  if (!m_Corretora.CanSendOrder(AssetID.nBolsa, OrderType))
    return refuse(BuildCanSendOrderError(AssetID.nBolsa));
  const bool isMarket = OrderType == TKrellOrderType::Market;
  // A market order carries no price of its own and skips this test. For other types zero,
  // negative, NaN and infinite prices are refused, and that includes stop orders, whose StopPrice
  // is not tested here.
  if (!isMarket && !(Price > 0 && std::isfinite(Price))) return refuse(UserText("ErrorOrderPriceInvalid"));

  const TExchangeManager* const exchanges = g_ExchangeManager;
  // A replay exchange is accepted only at a test broker, and the list of allowed exchanges is then
  // not consulted. For other exchanges an empty list means no restriction.
  if (exchanges && exchanges->IsReplay(AssetID.nBolsa)) {
    if (!BrokerIsTest()) return refuse(UserText("ErrorOrderReplayInvalid"));
  } else if (!m_lstAllowExchanges.empty() && std::ranges::count(m_lstAllowExchanges, AssetID.nBolsa) == 0) {
    std::string allowed;
    for (const uint8_t exchange : m_lstAllowExchanges) allowed += "," + ExchangeToStr(exchange);
    LogError("TRoteamentoBasicAccount.CanSendOrder SendingTo=" + ExchangeToStr(AssetID.nBolsa) +
             " AllowedExchanges=" + allowed);
    return refuse(UserText("ErrorOrderStockInvalid"));
  }

  // At which price the order may cost the user money.
  double riskPrice = Price;
  if (isMarket) {
    // The price falls back in steps: the asset's market price for this side, then its adjusted
    // last close, and 0 if the asset is not found.
    riskPrice = GetMarketOrderPrice(AssetID, Side);
    const TTradedAsset* const asset = riskPrice > 0 ? nullptr : FindTradedAsset(AssetID);
    if (asset) riskPrice = asset->Quote().Closes().dAdjustedLastDayClose;
  } else if (OrderType == TKrellOrderType::Stop || OrderType == TKrellOrderType::StopLimit) {
    // A stop order is judged at its trigger: with Price 10.50 and StopPrice 10.00 the risk price
    // is 10.00. Without a positive StopPrice the order price stays.
    if (StopPrice > 0) riskPrice = StopPrice;
  }
  // Before Init or after Close there is no position, and the risk check is skipped. Otherwise the
  // position decides and receives strError for its own text.
  return !m_Position || m_Position->CanSendOrderControlRisk(AssetID, Side, strError,
                                                            TPositionType::ptUndefined, riskPrice, Qtd);
}

bool TRoteamentoBasicAccount::CheckOfficeSubAccount(std::string_view strSubAccountID,
                                                    std::string& strError) const {
  // Only a utPropOffice user has to name a sub-account. strError is left untouched when the check
  // passes.
  if (m_utUserType != TUserType::utPropOffice || !strSubAccountID.empty()) return true;
  strError = UserText("ErrorOfficeWithoutSubAccount");
  return false;
}

std::string TRoteamentoBasicAccount::BuildCanSendOrderError(uint8_t Bolsa) const {
  std::vector<std::string> types = m_Corretora.GetListOrderTypes(Bolsa);
  // Empty type names would leave gaps in the list, such as a comma followed by nothing.
  std::erase(types, "");
  const std::string exchange = GetExchangeName(Bolsa, false), type = ListText(types),
                    validity = ListText(m_Corretora.GetListValidity(Bolsa));
  LogError("TRoteamentoBasicAccount.CanSendOrder : Bolsa= " + exchange + " Validade= " + validity +
           " Tipo= " + type);
  // The arguments are exchange, type, validity, and the translated text must expect them in that
  // order. The log line above names validity before type.
  return Format(UserText("CanSendOrderError"), exchange, type, validity);
}

bool TRoteamentoBasicAccount::CanSendMarketOrder(const TAssetIdentifier& AssetID) const {
  if (!m_Corretora.HasMarketOrder(AssetID.nBolsa)) return false;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  // An asset that is not found does not block the order; only a known asset in auction does.
  return !asset || asset->Quote().TickerState() != TTickerState::tsAuctioned;
}

double TRoteamentoBasicAccount::GetMarketOrderPrice(const TAssetIdentifier& AssetID,
                                                    TKrellOrderSide Side) const {
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  // CanSendOrder takes 0 as unknown and then turns to the last close.
  return asset ? asset->PriceForMarketOrder(Side) : 0;
}

// ---- Files

std::string TRoteamentoBasicAccount::AccountFileName(std::string_view strFolder,
                                                     std::string_view strEnd) const {
  // Only the underscore is added between the parts, so strFolder must bring its own trailing
  // separator. The sub-account id is not part of the name.
  return std::string(GetModuleFolder())
      .append(strFolder)
      .append(IdToStr(m_nCorretoraID))
      .append("_")
      .append(NameForStorage(m_strAccountID))
      .append(strEnd);
}

}  // namespace kestro
