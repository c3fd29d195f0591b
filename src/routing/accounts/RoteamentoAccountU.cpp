/*
 * Starts and ends an account, and keeps whatever counts its orders in step with its order lists. A
 * change goes to the account's position, to the wallets and to the position of the order's
 * sub-account; a deletion reaches the same three and ends in the list. Life has two stages: Init()
 * follows construction, and Close() runs before or during destruction. ClearRequests() gives up
 * what waits for answers, and more of it while the line is down. ClearAccountReset() removes
 * orders in bulk and then has everything recounted.
 */
#include "routing/accounts/RoteamentoAccountU.h"

#include <utility>

#include "algo/IAlgoritmosManager.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

constexpr int64_t kMostLoggedAccounts = 100;
constexpr int64_t kSlowStart = 1'000'000'000;  // ns

}  // namespace

// ---- Life

TRoteamentoAccount::TRoteamentoAccount(IAccountBroker& Corretora, std::string strAccountID,
                                       std::string strTitular, TUserType utUserType, uint8_t pcCurrency,
                                       std::vector<uint8_t> lstAllowExchanges)
    : TRoteamentoBasicAccount(Corretora, {.strAccountID = std::move(strAccountID),
                                          .strSubAccountID = {},
                                          .strTitular = std::move(strTitular),
                                          .strSubTitular = {},
                                          .utUserType = utUserType,
                                          .pcCurrency = pcCurrency,
                                          .lstAllowExchanges = std::move(lstAllowExchanges)}),
      m_Days(DayOf(Corretora.Clock())) {
  // The count includes this account: the 100th still leaves the flag on, the 101st turns it off.
  // The destructor lowers the count but doesn't touch the flag.
  g_bLogRotOptional = ++RotAccCount <= kMostLoggedAccounts;
}

TRoteamentoAccount::~TRoteamentoAccount() {
  Close();
  --RotAccCount;
}

void TRoteamentoAccount::Init() {
  CallTimed("TRoteamentoAccount.Create : ", kSlowStart, PerformanceLogType::pltKestro, [&] {
    // The base is set up first and the brokerage tables are read next, so CheckPendingExposure
    // meets an account that has both.
    TRoteamentoBasicAccount::Init();
    LoadFromReg();
    LogRoteamento(RecordText("TRoteamentoAccount.Create : ", IdentityText(true), " Currency=",
                             AccCurrencyStr(), " Visible=", m_bVisible, " Allowed=", AllowedText()));
    if (IRoutingEvents* const events = g_RoutingEvents) events->CheckPendingExposure(*this);
  });
}

void TRoteamentoAccount::Close() {
  // The destructor comes here too, also for an account without a position, which has nothing to
  // take down.
  if (!m_Position) return;
  LogRoteamento(
      RecordText("TRoteamentoAccount.Destroy : ", IdentityText(true), " CanSave=", m_bCanSave,
                 " SubAccountCount=", m_dctSubAccounts.Count(), " PendingListPosition=",
                 m_lstPendingListPosition.empty() ? "nil" : std::to_string(m_lstPendingListPosition.size())));
  if (!m_lstPendingOrderFull.empty()) {
    LogError("TRoteamentoAccount.Destroy : lstPendingOrderFull não vazia - Ordens pendentes=" +
             std::to_string(m_lstPendingOrderFull.size()));
  }
  // Positions look at orders and at their account while they go.
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Close();
  TRoteamentoBasicAccount::Close();
}

std::string TRoteamentoAccount::IdentityText(bool bFeed) const {
  return RecordText("CorretoraID=", m_nCorretoraID, " AccountID=", m_strAccountID, " Titular=", m_strTitular,
                    bFeed ? " Feed=" + std::to_string(FeedID()) : "",
                    " UserType=", GetUserTypeText(m_utUserType));
}

std::string TRoteamentoAccount::AllowedText() const {
  std::string text;
  // to_string makes the byte a number: 1 and 2 give "1,2", where adding the byte itself would
  // append a character.
  for (const uint8_t exchange : m_lstAllowExchanges)
    text += (text.empty() ? "" : ",") + std::to_string(exchange);
  return text;
}

void TRoteamentoAccount::ClearRequests() {
  TRoteamentoBasicAccount::ClearRequests();
  m_Days.Forget();
  // States are compared by their order, so this covers each one before hcsConnected. Without a
  // line no answer can come, so cancellations and closings that wait for one end here; with a
  // connection this block is skipped.
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) {
    m_bWaitingHistory = true;
    m_Days.LoseLine();
    m_tmrConfirmation.reset();  // the next login asks
    EndWaitingCancellations(false);
    ClearCancelThenZero();
    ClearZeroOrders(false);
  }
  // Comes after the requests are forgotten: held reports were waiting for an answer that is no
  // longer expected.
  ApplyHeldReports();
  m_lstWaitingModeConfig.clear();
  m_bWaitingExtrato = false;
  if (IAlgoritmosManager* const algorithms = g_AlgoritmosManager) algorithms->ClearRequests(*this);
}

void TRoteamentoAccount::ClearAccountReset(std::string_view strSubAccountID) {
  // An empty id, or one that is not known, means the whole account. Trades are dropped only then;
  // for a single sub-account m_lstTrades stays as it is.
  const bool isWhole = !GetSubAccountByID(strSubAccountID);
  if (isWhole) m_lstTrades.clear();
  // First: the trades that are left are counted anew after each order.
  if (TRoteamentoAccountPosition* const reset = isWhole ? m_Position.get() : SubPosition(strSubAccountID))
    reset->ClearOrders(true);
  for (TOrderList* const list : {&m_lstOrdersHistory, &m_lstOrdersReplay, &m_lstOrdersToday}) {
    // Collected first, because DeleteOrder takes orders out of the list that this loop walks.
    std::vector<TRoteamentoOrder*> orders;
    for (TRoteamentoOrder& order : list->Orders()) {
      if (isWhole || order.SubConta() == strSubAccountID) orders.push_back(&order);
    }
    for (TRoteamentoOrder* const order : orders) DeleteOrder(*order);
  }
  // Done once, after the last order has left; DeleteOrder itself doesn't call this.
  RecountOrders();
  LogRoteamento(RecordText("TRoteamentoBasicAccount.ClearAllOrders: BrokerID=", m_nCorretoraID,
                           " AccountID=", m_strAccountID));
}

// ---- Orders

TOrderList& TRoteamentoAccount::ListOf(const TAssetIdentifier& AssetID) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(AssetID.nBolsa) ? m_lstOrdersReplay : m_lstOrdersToday;
}
const TOrderList& TRoteamentoAccount::ListOf(const TAssetIdentifier& AssetID) const {
  return const_cast<TRoteamentoAccount*>(this)->ListOf(AssetID);
}

TRoteamentoAccountPosition* TRoteamentoAccount::SubPosition(std::string_view strSubAccountID) const {
  const TRoteamentoSubAccount* const subAccount = GetSubAccountByID(strSubAccountID);
  return subAccount ? subAccount->Position() : nullptr;
}

TRoteamentoAccountPosition* TRoteamentoAccount::PositionOf(std::string_view strSubAccountID) const {
  return strSubAccountID.empty() ? m_Position.get() : SubPosition(strSubAccountID);
}

// bWalletFirst only decides whether the wallets hear before or after the account's position; they
// hear once either way. The sub-account's position follows in both cases, if the order names a
// known one.
void TRoteamentoAccount::UpdatePositions(TRoteamentoOrder& Order, Currency curOldBrokerage,
                                         bool bWalletFirst) {
  IWalletManager* const wallets = g_WalletManager;
  if (bWalletFirst && wallets) wallets->NewOrderFull(Order, curOldBrokerage, false);
  if (m_Position) m_Position->UpdateOrder(Order, curOldBrokerage);
  if (!bWalletFirst && wallets) wallets->NewOrderFull(Order, curOldBrokerage, false);
  if (TRoteamentoAccountPosition* const position = SubPosition(Order.SubConta()))
    position->UpdateOrder(Order, curOldBrokerage);
  if (Order.IsClosing()) KeepClosingOrders();
}

void TRoteamentoAccount::UpdatePositions(const TMerged& Merged) {
  const TRoteamentoOrder& order = *Merged.Order;
  UpdatePositions(*Merged.Order, Merged.curOldBrokerage, true);
  // The call above has already given the order to its present sub-account; what remains is to take
  // it out of the former one.
  if (Merged.strOldSubAccountID == order.SubConta()) return;
  // The server has given it to another sub-account, with all that it has traded.
  TRoteamentoAccountPosition* const old = SubPosition(Merged.strOldSubAccountID);
  if (old) old->DeleteOrder(order, true);
  // Without trades the deletion is enough. If 5 were traded and the order went from A to B, both
  // are recounted; if it had no sub-account before, there is no old position and only B is.
  if (order.TradedQtd() == 0) return;
  for (TRoteamentoAccountPosition* const position : {old, SubPosition(order.SubConta())}) {
    if (position) position->RecountOrders();
  }
}

// Whatever counts the orders of today begins anew: some have left.
void TRoteamentoAccount::RecountOrders() {
  if (m_Position) m_Position->RecountOrders();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->RecountOrders();
  IWalletManager* const wallets = g_WalletManager;
  if (!wallets) return;
  for (TRoteamentoBasicPosition* const wallet : wallets->TryGetWallets(m_nCorretoraID, m_strAccountID))
    wallet->RecountOrders();
}

void TRoteamentoAccount::DeleteOrder(TRoteamentoOrder& Order) {
  // Whatever counts the order lets go of it while it still exists. Remove() has to stay last, as
  // the calls before it read the order.
  if (IWalletManager* const wallets = g_WalletManager) wallets->DeleteOrder(Order, true);
  if (m_Position) m_Position->DeleteOrder(Order, true);
  if (TRoteamentoAccountPosition* const position = SubPosition(Order.SubConta()))
    position->DeleteOrder(Order, true);
  RemovePendingCancelOrder(Order);
  // The deleted order may have been the last one waiting; then what was to follow the
  // cancellations is cleared too.
  if (m_lstWaitingToCancelOrders.empty()) ClearCancelThenZero();
  TOrderList::Remove(Order);
}

}  // namespace kestro
