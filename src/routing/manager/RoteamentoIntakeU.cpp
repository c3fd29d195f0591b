// What the routing connection brings, on its thread: queued here, applied on the connector thread.
#include <memory>
#include <utility>

#include "algo/IAlgoritmosManager.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/manager/RoutingQueues.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Takes records from the routing connection and hands them over without working on them. Most
// methods log the ids of a record and move it into its queue in m_Queues; a few post it to the
// manager's window as a message instead. Since a record is empty of use once moved, whatever the
// log needs is read or copied before the hand-over. Order reports, results, histories and
// checksums share one queue, OrderSignals.
template <class... Parts>
void LogIntake(std::string_view name, const Parts&... parts) {
  // The flag spares only the building of the text. Callers' arguments are evaluated in any case,
  // so costly ones need a check of their own, as in SafeAddOrderResult.
  if (g_bLogRotOptional) LogRotOptional(RecordText("TRoteamentoManager.", name, " : BrokerID=", parts...));
}

// A message can carry only a pointer, so the record moves to the heap and its ownership goes along
// with the message.
template <class Record>
void Post(platform::WindowId window, uint32_t message, Record record) {
  SafePostMessage(window, message, std::make_unique<Record>(std::move(record)));
}

}  // namespace

platform::WindowId TRoteamentoManager::GetAlgoritmosManagerHandle() const {
  // The global is read once into a local, so the pointer tested is the one used. The result is 0
  // while there is no such manager.
  const IAlgoritmosManager* const algorithms = g_AlgoritmosManager;
  return algorithms ? algorithms->GetHandle() : 0;
}

platform::WindowId TRoteamentoManager::GetWalletManagerHandle() const {
  const IWalletManager* const wallets = g_WalletManager;
  return wallets ? wallets->GetHandle() : 0;
}

// ---- Orders

void TRoteamentoManager::SafeAddFullOrder(KrellOrderRec KrellOrder) {
  // Copied now, because the order is moved into the queue before the log line is written.
  const TKrellOrderStatus status = KrellOrder.Status;
  std::optional<TOrderSignal> leftOut;
  // Send gets the address of a local, to put there a signal that the queue leaves out. The address
  // must not be used once this method has returned.
  m_Queues->OrderSignals.Send({std::move(KrellOrder), &leftOut});
  // Nothing left out means nothing to log. The flag is tested here too, to spare the text of the
  // ids.
  if (!leftOut || !g_bLogRotOptional) return;
  // Throws if the signal left out is of another kind, so the queue may give back only an order
  // report for an order report. The ids logged come from it, the status from the report that has
  // just arrived.
  const auto& order = std::get<KrellOrderRec>(*leftOut);  // this report, or an older one of the same order
  LogIntake("SafeAddFullOrder", order.nBrokerID, OrderIdsText(order), " HedgeID=", order.nHedgeID,
            " CrossID=", order.strCrossID, " Status=", KrellOrderStatusToString(status), " Found=True");
}

void TRoteamentoManager::SafeAddOrderResult(KrellMessageResultRec KrellMessage) {
  const TBrokerID id = KrellMessage.nBrokerID;
  // The text has to be made before the move below, and costs enough to be skipped when the log is
  // off.
  const std::string text = g_bLogRotOptional ? OrderResultText(KrellMessage) : std::string();
  std::optional<TOrderSignal> leftOut;
  m_Queues->OrderSignals.Send({std::move(KrellMessage), &leftOut});
  // Logged for each result, with Found telling whether a signal was left out; SafeAddFullOrder
  // logs only when one was.
  LogIntake("SafeAddOrderResult", id, text, " Found=", leftOut.has_value());
}

void TRoteamentoManager::SafeAddOrderHistory(KrellOrderHistoryListRec KrellHistory) {
  // Logged before the hand-over, since the sizes of the lists would be lost with the move.
  LogIntake("SafeAddOrderHistory", KrellHistory.nBrokerID, " Conta=", KrellHistory.strAccountID,
            " OrderTodayCount=", KrellHistory.lstOrderToday.size(),
            " OrderHistoryCount=", KrellHistory.lstOrderHistory.size(),
            " OrderReplayCount=", KrellHistory.lstOrderReplay.size(), " Type=", KrellHistory.ResultType);
  m_Queues->OrderSignals.Send({std::move(KrellHistory)});
}

void TRoteamentoManager::SafeAddOrderChecksum(KrellOrderHistoryChecksumRec Checksum) {
  LogIntake("SafeAddOrderChecksum", Checksum.nBrokerID, " AccountID=", Checksum.strAccount,
            " Checksum=", Checksum.nChecksum, " SubAccountID=", Checksum.strSubAccount,
            " OrderCount=", Checksum.nOrderCount);
  // In the same queue as the histories and reports, so a checksum is not parted from the orders it
  // is about by a queue of its own.
  m_Queues->OrderSignals.Send({std::move(Checksum)});
}

// ---- Special-order strategies

void TRoteamentoManager::SafeAddFullStrategy(StrategyResultRec StrategyResult) {
  LogIntake("SafeAddFullStrategy", StrategyResult.nBrokerID, " Conta=", StrategyResult.strAccountID,
            " SubConta=", StrategyResult.strSubAccountID, " ClOrdID=", StrategyResult.strClOrdID,
            " MessageID=", StrategyResult.nMessageID, " StrategyID=", StrategyResult.nStrategyID,
            " Status=", StrategyRequestStatusToString(StrategyResult.srStatus));
  // Goes to the window as a message of its own and not through m_Queues, like the strategy orders
  // below.
  Post(m_Window.Id(), WM_OCO_STRATEGY_RESULT, std::move(StrategyResult));
}

void TRoteamentoManager::SafeAddStrategyOrder(StrategyOrderRec Strategies) {
  LogIntake("SafeAddStrategyOrder", Strategies.nBrokerID, " Conta=", Strategies.strAccountID,
            " SubConta=", Strategies.strSubAccountID, " nMessageID=", Strategies.nMessageID,
            " StrategyID=", Strategies.nStrategyID, " ClOrdID=", Strategies.strClOrdID,
            " KestroID=", Strategies.nKestroID);
  Post(m_Window.Id(), WM_OCO_STRATEGY_ORDER_UPDATE, std::move(Strategies));
}

void TRoteamentoManager::SafeAddOCOStrategyModification(StrategyReturnRec StrategyReturn) {
  m_Queues->OCOStrategy.Send(std::move(StrategyReturn));
}

void TRoteamentoManager::SafeAddActiveStrategies(ActiveStrategiesRec Strategies, uint8_t nResultCode) {
  LogIntake("SafeAddActiveStrategies", Strategies.nBrokerID, " Conta=", Strategies.strAccountID,
            " Result=", nResultCode, " MessageID=", Strategies.nMessageID,
            " Count=", Strategies.lstActiveStrategies.size());
  // The result code is not part of the record, so the two travel as one entry.
  m_Queues->ActiveStrategies.Send({std::move(Strategies), nResultCode});
}

// ---- Positions

void TRoteamentoManager::SafeAddOpenPosition(AccountOpenPositionRec Position) {
  m_Queues->OpenPosition.Send(std::move(Position));
}

void TRoteamentoManager::SafeAddDailyPosition(AccountTotalPositionRec Position) {
  LogIntake("SafeAddDailyPosition", Position.nBrokerID, " Conta=", Position.strAccountID,
            " SubConta=", Position.strSubAccountID, " Ticker=", Position.AssetID.ToString(),
            " BuyQtd=", Position.nConsolBuyQtd, " SellQtd=", Position.nConsolSellQtd);
  m_Queues->DailyPosition.Send(std::move(Position));
}

void TRoteamentoManager::SafeAddPositionFull(KrellOrderHistoryListRec Positions) {
  LogIntake("SafeAddPositionFull", Positions.nBrokerID, " Conta=", Positions.strAccountID,
            " SubConta=", Positions.strSubAccountID);
  // The queue holds pointers to TFullPositionList, so the list is turned into one here, on the
  // calling thread, and only the pointer is passed on.
  m_Queues->PositionFull.Send(std::make_unique<TFullPositionList>(std::move(Positions)));
}

void TRoteamentoManager::SafeAddAccountPositionList(KrellAccountPositionReturnRec ReceivingPosition) {
  LogIntake("SafeAddAccountPositionList", ReceivingPosition.nBrokerID,
            " Conta=", ReceivingPosition.strAccountID);
  m_Queues->AccountPositionList.Send(std::move(ReceivingPosition));
}

void TRoteamentoManager::SafeAddUpdateFinancialResult(RotBasicAssetInfo Info) {
  // Results wait up to this timer so that a burst can be handled together; the other queues here
  // use a plain Send.
  constexpr int32_t kGather = 100;  // ms
  m_Queues->UpdateFinancial.SendOnTimer(std::move(Info), kGather);
}

// ---- Accounts

void TRoteamentoManager::SafeAddAccountDesc(TBrokerID nBrokerID, AccountDesc Account) {
  // The broker's id is a separate argument, so it is queued with the description for the receiver
  // to have both.
  m_Queues->AccDesc.Send({nBrokerID, std::move(Account)});
}
void TRoteamentoManager::SafeAddSubAccountResultCode(KrellMessageResultRec MessageCode) {
  m_Queues->SubAccountResult.Send(std::move(MessageCode));
}
void TRoteamentoManager::SafeAddRealTimeMargin(TKrellExposureUpdate hmbUpdate) {
  m_Queues->RealTimeMargin.Send(std::move(hmbUpdate));
}
void TRoteamentoManager::SafeAddRealTimeBalance(TKrellExposureUpdate hmbUpdate) {
  m_Queues->RealTimeBalance.Send(std::move(hmbUpdate));
}

// ---- Back office and treasury

void TRoteamentoManager::SafeAddBackofficeAccountDescription(TBrokerID nBrokerID,
                                                             BackOfficeAccountDesc Account) {
  m_Queues->BackOfficeAccDesc.Send({nBrokerID, std::move(Account)});
}
void TRoteamentoManager::SafeAddBackOfficeAccountLeverages(TBrokerID,
                                                           BackOfficeAccountLeverage AccountLeverage) {
  // The broker's id is not passed on, here and in the methods below that leave it unnamed; the
  // receiver has only what the record itself holds.
  m_Queues->BackOfficeAccLeverage.Send(std::move(AccountLeverage));
}
void TRoteamentoManager::SafeAddBackOfficeAccountExposure(TBrokerID, TAccountExposure Exposure) {
  m_Queues->BackOfficeAccExposure.Send(std::move(Exposure));
}
void TRoteamentoManager::SafeAddBackOfficeCindralExtrato(TBrokerID,
                                                         std::vector<KrellCindralExtrato> lstCindralExtrato) {
  // Send would take the plain vector as a list of jobs. Wrapped in an outer list of one, an
  // extract of 50 entries is applied as a whole, and an empty one still arrives as one job.
  std::vector<std::vector<KrellCindralExtrato>> lists(1);  // one job, not one for each entry
  lists[0] = std::move(lstCindralExtrato);
  m_Queues->CindralExtrato.Send(std::move(lists));
}
void TRoteamentoManager::SafeAddBackOfficeTags(TBrokerID, TAccountBackOfficeTags AbTags) {
  m_Queues->BackOfficeGeneric.Send(std::move(AbTags));
}
void TRoteamentoManager::SafeAddPositionMode(TBrokerID, TPositionModeRequest PositionMode) {
  // Posted to the window like the account configuration below, while the other back-office records
  // go through queues.
  Post(m_Window.Id(), WM_KRELL_BACKOFFICE_POSITION_MODE_RETURN, std::move(PositionMode));
}
void TRoteamentoManager::SafeAddAccountConfig(TBrokerID, TPositionAccoutConfig AccountConfig) {
  Post(m_Window.Id(), WM_KRELL_BACKOFFICE_ACCOUNT_CONFIG_RETURN, std::move(AccountConfig));
}
void TRoteamentoManager::SafeAddFinancialBalanceResult(KrellBalanceReturnMsgRec Balance) {
  // Moved in without a log line; the titles below go the same way, into a queue of their own.
  m_Queues->BackOfficeReturn.Send(std::move(Balance));
}
void TRoteamentoManager::SafeAddTesouroUserTitles(TesouroAccountListRec ReceivingAccountTitles) {
  m_Queues->TesouroTitles.Send(std::move(ReceivingAccountTitles));
}

}  // namespace kestro
