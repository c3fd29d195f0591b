// The manager's life, and the messages of its window.
#include "routing/manager/RoteamentoManagerU.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "core/RuntimeInformationU.h"
#include "logging/HandleMessageU.h"
#include "logging/StatisticWriterU.h"
#include "records/BackOfficeRecords.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerMessages.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/OrderBasketU.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;    // ns
constexpr uint32_t kPasswordTimeout = 3'000;  // ms

void ReportSlowMessage(const platform::Message& message, int64_t elapsed) {
  // One second exactly is already reported.
  if (elapsed < kSecond) return;
  SendDelayStatistic(TStatisticType::stDelayRoteamento,
                     GetWindowMessageName(static_cast<int32_t>(message.id)), elapsed);
}

// What the server's clock should show, as far as the last run has found out. Taking a wrong one for its last
// word would begin a new day at its first.
TServerTimeMarker ExpectedServerTime() {
  // A difference of zero counts as not known. The synchronized clock of this machine then stands
  // in for the server's.
  const double delta = GetDeltaTimeWithServer();
  return delta != 0 ? OffsetServerTimeMarker(delta)
                    : MakeServerTimeMarker(DateTimeToServerTime(GetSynchronizedNow()), CaptureTimeMarker());
}

TBrokerID BrokerOf(const platform::Message& message) {
  // Messages about connection states carry their values in the two parameters instead of a record:
  // the broker in wParam, the state in lParam.
  return TBrokerID{static_cast<int32_t>(message.wParam)};
}
TBrokerConnectionState StateOf(const platform::Message& message) {
  // Only the lowest byte of lParam is kept.
  return TBrokerConnectionState{static_cast<uint8_t>(message.lParam)};
}

// What became of an order of a strategy is only logged.
void LogRejectNew(TRoteamentoManager&, TBrokerID, const std::string& strMessage) {
  // The manager and the broker are not used. They are there because the message table calls all
  // handlers of reports with the same arguments.
  LogRotOptional("TSpecialOrderManager.NotifyRejectNew : " + strMessage);
}
void LogRejectChange(TRoteamentoManager&, TBrokerID, const std::string& strMessage) {
  LogRotOptional("TSpecialOrderManager.NotifyRejectChange : " + strMessage);
}
void LogRemoveControl(TRoteamentoManager&, TBrokerID, const std::string& strMessage) {
  LogRotOptional("TSpecialOrderManager.NotifyRemoveControl : " + strMessage);
}

}  // namespace

// Members are made in the order of their declaration, whatever the order here. The window has to
// stay declared before the queues, which take its id to wake it.
TRoteamentoManager::TRoteamentoManager()
    : m_Window([this](platform::Message& message) { ProcessMessage(message); }),
      m_Queues(std::make_unique<TRoutingQueues>(m_Window.Id())),
      m_tmrTimeoutValidatePassword(
          "TRoteamentoManager.m_tmrTimeoutValidatePassword", kPasswordTimeout,
          [this] { m_tmrTimeoutValidatePassword.SetEnabled(false); }, false),
      m_stmLastServerTime(ExpectedServerTime()) {
  WriteMessagesLog("TRoteamentoManager     Handle:" + std::to_string(m_Window.Id()));
  AssumeClock(m_stmLastServerTime);  // for the orders in the files
  LogRoteamento("TRoteamentoManager.Create: SimulationMode=" + BoolToText(m_bSimulationMode));
  // Points into this object, so the destructor has to set it back to null.
  g_SpecialOrderManager = &m_OrderStrategyManager;
  WriteMessagesLog("TRoteamentoManager     Creation Completed");
}

void TRoteamentoManager::AfterCreate() {
  // The whole start is one step in the model: the lock is held until all is loaded, and others are
  // told only afterwards.
  InModel([this] {
    LogRoteamento("TRoteamentoManager.AfterCreate Start");
    LogRoteamento("TRoteamentoManager.AfterCreate LoadFromReg");
    LoadFromReg();
    LogRoteamento("TRoteamentoManager.AfterCreate LoadFromFile");
    // Brokers have to be in the map before the loop below, which goes through them to enter their
    // stored accounts and to ask for their security lists.
    LoadCorretorasFromFile();
    LogRoteamento("TRoteamentoManager.AfterCreate CreateMockedCorretora");
    LogRoteamento("TRoteamentoManager.AfterCreate PopulateDictionaryWithLoadedAccountsFromFile");
    for (const auto& broker : m_dctCorretora.Values()) {
      broker->PopulateDictionaryWithLoadedAccountsFromFile();
      m_BrokerSecurityLists.Request(*broker);
    }
    LogRoteamento("TRoteamentoManager.AfterCreate LoadGroupAccounts");
    // Comes after the loop because groups are put together from accounts, which are known only by
    // then.
    LoadGroupAccounts();
    // The alarm and the settings are connected last, when everything is loaded. The destructor
    // disconnects both before it saves.
    m_Subscribers.AddRoteamentoSubscriber(&m_RoteamentoAlarm);
    if (TRotConfigManager* const settings = g_RotConfigManager) settings->AddSubscriber(this);
    LogRoteamento("TRoteamentoManager.AfterCreate End");
  });
}

TRoteamentoManager::~TRoteamentoManager() {
  const size_t lists = m_lstPendingPositionList.size(),
               positions = m_dctPendingPositionHistory.size() + m_dctPendingPositions.size(),
               bonds = m_dctPendingTesouro.size(), balances = m_dctPendingFinancialBalance.size(),
               strategies = m_dctPendingStrategy.size();
  // This only decides what is logged; nothing that is pending gets applied any more. With 3 of 4
  // account lists processed the error shows AccountsProcessed=3/4, even if all the other counts
  // are zero.
  if (m_nAccountListProcessed >= m_nAccountListTotal &&
      lists + positions + bonds + balances + strategies == 0) {
    LogRoteamento("TRoteamentoManager.Destroy : Processed All Items");
  } else {
    LogError(RecordText("TRoteamentoManager.Destroy : Pending : AccountsProcessed=", m_nAccountListProcessed,
                        "/", m_nAccountListTotal, " PendingPositionList=", lists,
                        " PendingPositionHistory=", positions, " PendingTesouro=", bonds,
                        " PendingFinancialBalance=", balances, " PendingStrategy=", strategies));
  }
  // Filled under the lock by SaveBroker and carried out after it is released, so that slow disks
  // don't hold up other threads. The brokers are destroyed in between: a function put in here must
  // bring its own data and must not refer to a broker or an account.
  std::vector<std::function<void()>> writes;
  {
    const TRoutingGuard guard(g_RoutingLock);
    if (TRotConfigManager* const settings = g_RotConfigManager) settings->RemoveSubscriber(this);
    m_Subscribers.RemoveRoteamentoSubscriber(&m_RoteamentoAlarm);
    for (const auto& broker : m_dctCorretora.Values()) {
      CallReported(this, "TRoteamentoManager.Destroy : SaveBroker: ", [&] { broker->SaveBroker(writes); });
    }
    // Has to come before the map is cleared, or there would be no brokers left to list.
    SaveCorretorasToFile();
    // Cleared by hand while the lock is held and all members are alive. Left to the end of the
    // destructor, the brokers would go without the lock, and after the members declared below the
    // map, such as the pending lists and m_dctToRecalcAndNotify, from which ForgetAccount erases.
    m_dctCorretora.Clear();
    // Reset only after the brokers are gone, so that it is still set while they are being
    // destroyed.
    g_SpecialOrderManager = nullptr;
  }
  WriteBrokerFiles(writes);
  // The next start reads this difference back in ExpectedServerTime. It is machine minus server:
  // 12:00:05 here against 12:00:00 there gives plus five seconds. The server's time is its last
  // known marker moved on by the ticks since then.
  const TDateTime machine = UTCTimeToDateTime(CaptureTimeMarker().m_utUTCTime);
  const TServerTime server = m_stmLastServerTime.ServerTimeAt(CaptureTimeMarker().m_nTicks);
  SetDeltaTimeWithServer(machine - ServerTimeToDateTime(server));
}

TOrderBasketManager& TRoteamentoManager::GetOrderBasket() {
  // HasOrderBasket tells whether there is one without making it.
  if (!m_OrderBasket) m_OrderBasket = std::make_unique<TOrderBasketManager>();
  return *m_OrderBasket;
}

// ---- Messages

void TRoteamentoManager::ProcessMessage(platform::Message& message) {
  // The id is looked up before the lock is taken. A message without a row is logged and dropped.
  const TManagerMessage* const known = FindMessage(message.id);
  if (!known) {
    return LogError("TRoteamentoManager.ProcessMessage : Nobody takes " +
                    GetWindowMessageName(static_cast<int32_t>(message.id)));
  }
  // Measured from outside InModel, so the time spent waiting for the lock counts as well, and a
  // slow report does not prove that the handler itself was slow.
  const int64_t start = HighResNowNs();
  HandleMessage(
      this, "TRoteamentoManager.ProcessMessage : Message=", message,
      [&] { InModel([&] { known->Handle(*this, message); }); }, kSlowWindowMessage,
      PerformanceLogType::pltRoteamento);
  ReportSlowMessage(message, HighResNowNs() - start);
}

template <auto Queue>
void TRoteamentoManager::Forget() {
  // The type follows from what Get returns, so the same code serves queues of different records. A
  // wake-up brings no record with it; those wait in the queue and would pile up if nobody took
  // them out. Each record is freed before the next is fetched, and an empty result ends the loop.
  std::remove_cvref_t<decltype((m_Queues.get()->*Queue).Get())> record;
  while ((record = (m_Queues.get()->*Queue).Get())) record.reset();
}

// A new message takes a row, here or beside its handler.
const TManagerMessage* TRoteamentoManager::FindMessage(uint32_t nMessage) {
  using M = TRoteamentoManager;
  using Q = TRoutingQueues;
  using enum TBrokerConnectionService;
  // clang-format off
  static constexpr TManagerMessage kMessages[] = {
      // Orders
      WakeUp<WM_KRELL_ORDER_RETURN, &M::ProcessOrderFull>(),
      WakeUp<WM_KRELL_HISTORY_CHECKSUM, &M::ProcessOrderFull>(),
      WakeUp<WM_KRELL_HISTORY_RETURN, &M::ProcessOrderFull>(),
      WakeUp<WM_KRELL_MSG_RETURN, &M::ProcessOrderFull>(),
      WakeUp<WM_KRELL_OCO_RETURN, &M::ProcessOrderFull>(),
      ReportTo<WM_KRELL_TRADE_HISTORY_RETURN, &M::ProcessTradeHistory>(),
      ReportTo<WM_KRELL_TRADE_CHECKSUM_RETURN, &M::ProcessTradeChecksum>(),
      ReportTo<WM_KRELL_EVENT_HISTORY_RETURN, &M::ProcessEventHistoryReturn>(),
      {WM_KRELL_ORDER_CONFIRMATION, [](M& manager, platform::Message& message) { manager.ProcessOrderConfirmation(message); }},
      {WM_BACKOFFICE_RLP_CONFIRMATION, [](M& manager, platform::Message& message) { manager.ProcessRLPConfirmation(message); }},
      WakeUp<WM_KESTRO_LOADED_FORM, &M::ProcessLoadedForm>(),
      ReportTo<WM_REFRESH_ORDER_STATUS, &M::ProcessRefreshOrderStatus, std::string>(),
      ReportTo<WM_ROT_GRAPHIC_ZERO_CANCEL, &M::ProcessGraphicZeroCancel, ZeroOrderRec>(),
      ReportTo<WM_ROT_GRAPHIC_CHANGE, &M::ProcessGraphicChange, std::vector<ChangeOrderRec>>(),
      ReportTo<WM_ROT_GRAPHIC_CANCEL, &M::ProcessGraphicCancel, std::vector<CancelOrderRec>>(),

      // Positions
      WakeUp<WM_KRELL_OPEN_POSITION_RETURN, &M::ProcessAccountOpenPosition>(),
      WakeUp<WM_KRELL_DAILY_POSITION_RETURN, &M::ProcessAccountDailyPosition>(),
      WakeUp<WM_KRELL_POSITION_FULL, &M::ProcessAccountPositionFull>(),
      WakeUp<WM_ADD_FULL_POSITION, &M::HandleUpdateProcessFullPosition>(),
      WakeUp<WM_KRELL_ACCOUNT_POSITION_LIST, &M::ProcessAccountPositionList>(),
      WakeUp<WM_ROT_UPDATE_FINANCIAL, &M::ProcessUpdateFinancialResult>(),

      // Brokers and accounts
      ReportTo<WM_KRELL_BROKER_DESC, &M::ProcessBrokerDescription>(),
      ReportTo<WM_LOGIN_BROKER_LIST, &M::UpdateBrokersList>(),
      ReportTo<WM_KRELL_ACCOUNT_LIST, &M::ProcessAccountList>(),
      WakeUp<WM_ROT_ACCOUNT_LIST, &M::ProcessAccounts>(),
      WakeUp<WM_KRELL_ACCOUNT_DESC, &M::ProcessAccountDescription>(),
      ReportTo<WM_KRELL_GHP_LIST, &M::ProcessGHPList>(),
      ReportTo<WM_KRELL_GHP_UPDATE, &M::ProcessGHPUpdate>(),
      ReportTo<WM_KRELL_RISK_INFO, &M::ProcessKestroRiskInnerInfo>(),
      ReportTo<WM_KRELL_RISK_SUMMARY, &M::ProcessKestroRiskInnerSummary>(),
      WakeUp<WM_KRELL_REALTIME_BALANCE, &M::ProcessRealTimeBalance>(),
      WakeUp<WM_KRELL_REALTIME_MARGIN, &M::ProcessRealTimeMargin>(),
      ReportTo<WM_KRELL_TEXT_MESSAGE, &M::ProcessTextMessage>(),
      ReportTo<WM_KRELL_DISABLE_LANG_ROBOTS_MESSAGE, &M::IgnoreRobots>(),

      // States, passwords, the clock
      ReportTo<WM_KRELL_CONNECTION_STATE, &M::ProcessBrokerState>(),
      ReportTo<WM_OCO_STRATEGY_CONNECTION_STATE, &M::ProcessBrokerStrategyState>(),
      {WM_VELLUND_CONNECTION_STATE, [](M& m, platform::Message& message) { m.ProcessServiceState(csVellund, BrokerOf(message), StateOf(message)); }},
      {WM_BACKOFFICE_CONNECTION_STATE, [](M& m, platform::Message& message) { m.ProcessServiceState(csBackOffice, BrokerOf(message), StateOf(message)); }},
      {WM_WALLET_CONNECTION_STATE, [](M& m, platform::Message& message) { m.ProcessServiceState(csWallet, BrokerOf(message), StateOf(message)); }},
      {WM_COPY_CONNECTION_STATE, [](M& m, platform::Message& message) { m.ProcessBrokerCopyState(message.wParam, StateOf(message)); }},
      {WM_QUELLAR_CONNECTION_STATE, [](M& m, platform::Message& message) { m.ProcessBrokerQuellarState(StateOf(message)); }},
      ReportTo<WM_TESOURO_CONNECTION_STATE, &M::ProcessTesouroState>(),
      ReportTo<WM_KRELL_AUTH_RESULT, &M::ProcessAuthResult>(),
      ReportTo<WM_KRELL_PASSWORD_CHANGE_RETURN, &M::ProcessChangePasswordResult>(),
      ReportTo<WM_KRELL_RESULT_RESET_PASSWORD, &M::IgnoreResult>(),
      ReportTo<WM_KRELL_ALIVE, &M::ProcessAlive>(),

      // Special-order strategies
      ReportTo<WM_OCO_STRATEGY_RESULT, &M::ProcessOCOStrategyResult, StrategyResultRec>(),
      WakeUp<WM_OCO_STRATEGY_CHANGE_RETURN, &M::ProcessOCOStrategyModification>(),
      WakeUp<WM_OCO_STRATEGY_PROCESS_ACTIVE, &M::ProcessOCOStrategyActive>(),
      ReportTo<WM_OCO_STRATEGY_ORDER_UPDATE, &M::ProcessOCOStrategyUpdate, StrategyOrderRec>(),
      ReportTo<WM_OCO_STRATEGY_POSITION_RETURN, &M::ProcessOCOStrategyPosition>(),
      ReportTo<WM_ORDER_MANAGER_NOTIFY_REJECT_NEW, LogRejectNew, std::string>(),
      ReportTo<WM_ORDER_MANAGER_NOTIFY_REJECT_CHANGE, LogRejectChange, std::string>(),
      ReportTo<WM_ORDER_MANAGER_NOTIFY_REMOVE_CONTROL, LogRemoveControl, std::string>(),

      // What may come before its account
      WakeUp<WM_KRELL_BACKOFFICE_BALANCE_RETURN, &M::ProcessBackOfficeBalanceReturn>(),
      WakeUp<WM_TESOURO_USER_TITLES_RETURN, &M::ProcessTesouroUserTitles>(),

      // What nobody in this library looks at
      Ignore(WM_KRELL_RISK_RESULT_CODE),
      Ignore(WM_PERFORMANCE_EDIT_TRADE_RESULT),
      Ignore(WM_TESOURO_LOGIN_RETURN),
      WakeUp<WM_KRELL_SUBACCOUNT_RESULT_CODE, &M::Forget<&Q::SubAccountResult>>(),
  };
  // clang-format on
  for (const std::span<const TManagerMessage> messages :
       {std::span<const TManagerMessage>(kMessages), SubAccountMessages(), BackOfficeMessages(),
        ResultMessages()}) {
    // The tables are searched in the order given, so an id that had a row in two of them would go
    // to the first, and the second handler would never run.
    const auto found = std::ranges::find(messages, nMessage, &TManagerMessage::nMessage);
    // The caller gets a pointer into the table itself. That is why kMessages is static, and the
    // tables of the other handlers have to outlive this call in the same way.
    if (found != messages.end()) return &*found;
  }
  // Null makes ProcessMessage log the message as one that nobody takes. Messages that are to be
  // passed over quietly need an Ignore row, and those with a queue a Forget row.
  return nullptr;
}

}  // namespace kestro
