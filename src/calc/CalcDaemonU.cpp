/*
 * Runs the calculation thread, from the making of its parts through the message loop to their
 * release. The constructor publishes the thread and the daemon in globals; Execute() then makes
 * the parts, handles messages until a quit is requested and frees the parts, all on that thread.
 * Work comes in as messages: Call() wraps a function into one, other ids are sorted out by
 * Handle(), and what that leaves goes to the asset manager. ProcessMessage() times each message
 * and catches its exceptions, so one failure does not end the loop.
 */
#include "calc/CalcDaemonU.h"

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcCurrencyConverterU.h"
#include "calc/IDataChecker.h"
#include "calc/IPlayerTradeManager.h"
#include "core/Format.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "indicators/ICalcIndicatorManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/LoginRecords.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;   // ns
// Both the period of the alive timer and the base of the load in OnPerformanceProc(), so the two
// have to change together.
constexpr uint32_t kAliveInterval = 30'000;  // ms

std::string MessageName(const platform::Message& message) {
  return GetWindowMessageName(static_cast<int32_t>(message.id));
}

void LogCalcStep(std::string_view text) { LogPerformance(text, 0, PerformanceLogType::pltCalc); }

void ReportSlowMessage(std::string_view object, const platform::Message& message, int64_t elapsed) {
  if (elapsed < kSecond) return;
  const std::string name = MessageName(message);
  LogPerformance(fmt::format("{}.ProcessMessage({}): ", object, name), elapsed, PerformanceLogType::pltCalc);
  SendDelayStatistic(TStatisticType::stDelayCalc, name, elapsed);
}

}  // namespace

// The queues and the asset manager take the thread's id, so m_Thread must be declared before them
// in the class; members are initialised in that order, whatever the order of this list.
TCalcDaemon::TCalcDaemon(TTimes times)
    : m_Times(times),
      m_Thread("Kestro.TCalcDaemon", [this] { Execute(); }),
      m_mhAddAsset(m_Thread.Id(), WM_ADD_ASSET),
      m_mhSubscribeTinyBook(m_Thread.Id(), WM_SUBSCRIBE_TINY_BOOK),
      m_mhContinueCalc(m_Thread.Id(), WM_CONTINUE_SERIE),
      m_Requests(m_Thread.Id(), WM_REQUEST_SERIE),
      m_AssetManager(*this, m_Thread.Id()) {
  // Takes over the exchanges that the feed knows by now. A later login replaces the list in
  // HandleLoginResult().
  if (const IDataFeedManager* const dataFeed = g_DataFeeder)
    m_arExchanges.Set(std::make_shared<TServerExchanges>(dataFeed->GetExchanges()));
  SetCalcDaemonThreadId(m_Thread.Id());
  WriteMessagesLog(fmt::format("TCalcDaemon            Thread:{0} (#{0:08X})", m_Thread.Id()));
  g_CalcDaemonThreadID = m_Thread.Id();
  // Set after the exchange list and the thread id, so that whoever finds the daemon here finds
  // those in place.
  g_CalcDaemonIntf = this;
  WriteMessagesLog("TCalcDaemon            Creation Completed");
}

TCalcDaemon::~TCalcDaemon() {
  // The quit must be requested before the wait, which would otherwise have no end to wait for.
  Release();
  WaitFor();
}

void TCalcDaemon::Release() {
  // The next session has a thread of its own.
  if (g_CalcDaemonIntf == this) {
    g_CalcDaemonIntf = nullptr;
    g_CalcDaemonThreadID = 0;
    SetCalcDaemonThreadId(0);
  }
  // Stands outside the test, because this thread has to end even when another daemon has already
  // taken over the globals.
  m_Thread.Quit();
}

void TCalcDaemon::Call(uint32_t message, std::function<void()> task) {
  // The message owns the function until Handle() takes it out. Tasks are recognised by this
  // content and not by their id, so the id given here only names the task in the logs of slow or
  // failed messages.
  SafePostThreadMessage(m_Thread.Id(), message, std::make_unique<std::function<void()>>(std::move(task)));
}

TServerExchangeRec TCalcDaemon::FindExchange(uint8_t nExchange) const {
  return FindServerExchange(*m_arExchanges.Get(), nExchange);
}

void TCalcDaemon::Execute() {
  // The parts are made and freed inside the thread's own function, so both happen on the thread
  // that uses them. The loop asks for a quit before each read, and messages still queued by then
  // are not handled.
  ExecuteCreate();
  platform::Message message;
  while (!platform::QuitRequested() && platform::ReadMessage(message)) ProcessMessage(message);
  ExecuteDestroy();
}

// What cannot be made is missing, and everybody copes with that.
void TCalcDaemon::ExecuteCreate() {
  // Once a quit is requested the remaining steps are skipped. An exception in one step is reported
  // and the next one still runs, which is why users of a part test it for null.
  const auto step = [&](std::string_view name, auto&& create) {
    if (!platform::QuitRequested())
      CallReported(this, fmt::format("TCalcDaemon.ExecuteCreate: {} ", name), create);
  };
  const auto part = [&](int number, std::string_view name, auto&& create) {
    // The log line follows the step, so it is written even when the step failed or was skipped.
    step(name, create);
    LogCalcStep(fmt::format("TCalcDaemon.ExecuteCreate Start {} {}", number, name));
  };
  const auto optional = [](auto& member, auto* make, auto&... arguments) {
    return [&member, make, &arguments...] {
      // The makers in g_CalcParts may be unset, and then the member just stays null.
      if (make) member = make(arguments...);
    };
  };
  LogCalcStep("TCalcDaemon.ExecuteCreate Start");
  part(1, "TPlayerTradeManager", optional(m_PlayerTrades, g_CalcParts.PlayerTradeManager, *this));
  // A plain pointer to what m_PlayerTrades owns, null if that could not be made. ExecuteDestroy()
  // clears it before the owner goes.
  m_PlayerTradeManager = m_PlayerTrades.get();
  part(2, "TCalcAdjustManager", [this] { m_AdjustManager = std::make_unique<TCalcAdjustManager>(); });
  part(3, "TDataCheckerDaemon", optional(m_DataChecker, g_CalcParts.DataChecker));
  step("AssetManager.Init", [this] { m_AssetManager.Initialize(); });
  LogCalcStep("TCalcDaemon.ExecuteCreate Start 4 AssetManager.Init");
  part(5, "TCalcCurrencyConverter",
       [this] { m_CurrencyConverter = std::make_unique<TCalcCurrencyConverter>(m_AssetManager); });
  part(6, "TZerediDataManager", optional(m_ZerediDataManager, g_CalcParts.ZerediDataManager));
  // The timers come last, because their callbacks use the parts made above.
  step("m_AliveTimer", [this] {
    m_AliveTimer = std::make_unique<TKestroTimer>("TCalcDaemon.m_AliveTimer", kAliveInterval,
                                                  [this] { OnPerformanceProc(); });
  });
  step("m_tmCleanupSubscribes", [this] {
    m_tmCleanupSubscribes = std::make_unique<TKestroTimer>("TCalcDaemon.m_tmCleanupSubscribes",
                                                           static_cast<uint32_t>(m_Times.nUnwatched.count()),
                                                           [this] { OnCleanupSubscribersProc(); });
  });
  LogCalcStep("TCalcDaemon.ExecuteCreate End");
}

void TCalcDaemon::ExecuteDestroy() {
  // Each member is emptied before its object is destroyed, so code that runs during the
  // destruction finds null and not a half-destroyed object. The members go from left to right,
  // each reported on its own, so a failure does not keep the next from being freed.
  const auto free = [this](auto&... members) {
    (CallReported(this, "TCalcDaemon.ExecuteDestroy: ", [&] { std::exchange(members, nullptr).reset(); }),
     ...);
  };
  m_PlayerTradeManager = nullptr;
  // The timers go first, so that no tick comes while the parts are being taken down.
  free(m_AliveTimer, m_tmCleanupSubscribes, m_DataChecker, m_PlayerTrades);
  m_lstCSVExport.clear();
  // Finalized while the adjust manager, the currency converter and m_ZerediDataManager still
  // exist; they are freed only after it.
  CallReported(this, "TCalcDaemon.ExecuteDestroy: ", [this] { m_AssetManager.Finalize(); });
  free(m_AdjustManager, m_CurrencyConverter, m_ZerediDataManager);
  LogCalcStep("TCalcDaemon.ExecuteDestroy: Calc Destroyed");
  WriteMessagesLog("TCalcDaemon.ExecuteDestroy: Calc Destroyed ThreadID=" +
                   std::to_string(platform::CurrentThreadId()));
}

void TCalcDaemon::ProcessMessage(platform::Message& message) {
  const int64_t start = HighResNowNs();
  // Together with the id below, this shows from outside which message is being handled and since
  // when. An id of 0 means that none is.
  g_CalcActivity.nStartProcessing = start;
  g_CalcActivity.nMsgProcessing = message.id;
  std::string_view object = "TCalcDaemon";
  try {
    // Messages that belong to a window go to its own procedure and never reach Handle().
    if (message.window != 0) {
      platform::DispatchMessage(message);
    } else if (!Handle(message) && m_AssetManager.ProcessMessage(message.id)) {
      // Named only when the asset manager took the message, so that a slow one is logged under the
      // object that did the work.
      object = "TCalcDataLoader";
    }
  } catch (...) {
    // The failure is logged and ends here. The message is still counted and timed below, and the
    // loop goes on.
    const std::string error = CurrentExceptionText();
    TExceptionObject::SilentException(this,
                                      "TCalcDaemon.ProcessMessage : " + MessageName(message) + " " + error);
  }
  ++m_nMsgsProcessed;
  const int64_t elapsed = HighResNowNs() - start;
  m_nMsgsLoad += elapsed;
  ReportSlowMessage(object, message, elapsed);
  g_CalcActivity.nMsgProcessing = 0;
}

bool TCalcDaemon::Handle(platform::Message& message) {
  // Comes before the switch, so a task runs whatever id it was posted with. For other contents
  // Take() gives nothing and the id decides.
  if (const auto task = message.Take<std::function<void()>>()) {
    (*task)();
    return true;
  }
  // Each known id returns true even when its content or the asset it names is missing, so such a
  // message is not offered to the asset manager as well.
  switch (message.id) {
    case WM_ADD_ASSET:
      ProcessAddAsset();
      return true;
    case WM_SUBSCRIBE_TINY_BOOK:
      HandleSubscribeTinyBook();
      return true;
    case WM_REQUEST_SERIE:  // one at a time, so that other messages get through
      m_Requests.Drain(1, 0, "TCalcDaemon.HandleRequestSerie: ", [this](RequestSerieRec request) {
        HandleRequestSerie(std::move(request));
      });
      return true;
    case WM_CONTINUE_SERIE:
      HandleContinueCalc();
      return true;
    case WM_TESTCALC_INDICATORS:  // the log tells what comes of it
      if (const auto test = message.Take<TTestParams>()) {
        // Looked up when the message is handled and not when it was posted; if the data is gone by
        // then, the test is dropped.
        ICalcData* const data = m_AssetManager.FindData(test->AssetID);
        if (data) data->Indicators()->CalcIndicatorCompare(test->lstIndType);
      }
      return true;
    case WM_ASSET_ADJUST:
      HandleChangeAdjustAssets();
      return true;
    // From other parts of the library, and from programs that show series
    case WM_EXPORT_CSV:
      if (const auto config = message.Take<TConfigExportCSV>()) HandleExportCSV(*config);
      return true;
    case WM_EXPORT_CSV_FINISHED:
      m_lstCSVExport.clear();
      return true;
    case WM_LOGIN_RESULT:
      if (const auto exchanges = message.Take<TServerExchanges>()) HandleLoginResult(std::move(*exchanges));
      return true;
    case WM_RELOAD_AFTER_FILE:
      if (const auto hours = message.Take<TMarketHoursData>()) m_AssetManager.ReloadAfterFile(*hours);
      return true;
    case WM_SUBSCRIBE_FAIL:
      if (const auto serie = message.Take<TDataSerieIdentifier>()) {
        if (ICalcData* const data = m_AssetManager.FindData(serie->AssetID)) data->SubscribeFail(*serie);
      }
      return true;
    case WM_REQUEST_TUNNEL_SUBSCRIBE:  // lParam: 0 ends it
      if (const auto AssetID = message.Take<TAssetIdentifier>()) {
        TCalcAsset* const asset = m_AssetManager.FindAsset(*AssetID);
        // Any lParam other than 0 subscribes. The asset itself checks whether its exchange has
        // tunnels.
        if (asset) asset->RequestTunnelSubscription(message.lParam != 0);
      }
      return true;
    case WM_CHECK_CHECKSUM_ASSET:
      if (const auto AssetID = message.Take<TAssetIdentifier>()) {
        if (ICalcData* const data = m_AssetManager.FindData(*AssetID)) data->ComputeChecksum();
      }
      return true;
    case WM_REMOVE_ASSET_INTRA:
      if (const auto request = message.Take<RemoveIntraRequest>()) {
        if (ICalcData* const data = m_AssetManager.FindData(request->AssetID)) data->RemoveIntraday();
      }
      return true;
    case WM_REPLAY_SYNC_CLOCK:
      if (const auto clock = message.Take<TReplayClock>())
        m_AssetManager.ForAllData([&](ICalcData& data) { data.NotifyReplaySync(clock->bIsPlaying); });
      return true;
    // From developers; lParam: as items come one by one
    case WM_RECREATE_ALL_SERIES:
      m_AssetManager.ForAllData([&](ICalcData& data) { data.RecreateAllQuotes(message.lParam != 0); });
      return true;
    case WM_RECOMPUTE_INDICATORS:
      m_AssetManager.ForAllData([&](ICalcData& data) { data.RecomputeIndicators(message.lParam != 0); });
      return true;
    default:
      // Tells ProcessMessage() to offer the message to the asset manager.
      return false;
  }
}

void TCalcDaemon::HandleLoginResult(TServerExchanges exchanges) {
  LogCalcStep("TCalcDaemon.HandleLoginResult: " + ServerExchangeCodesToStr(exchanges));
  // The checker must get the list first, since the next line moves its content away.
  if (m_DataChecker) m_DataChecker->LoginResult(exchanges);
  // The list is replaced as a whole and not changed in place, so whoever still holds the old one
  // can finish reading it.
  m_arExchanges.Set(std::make_shared<TServerExchanges>(std::move(exchanges)));
}

void TCalcDaemon::HandleConnectionState(const ConnectionStateRec& state) {
  const bool isMarketData =
      state.nstClient == BrevantiServiceType::Lumeran || state.nstClient == BrevantiServiceType::Replay;
  if (!isMarketData) return;
  LogCalc("TCalcDaemon.HandleConnectionState: State=" + ConnectionStateToStr(state.csState) +
          " Service=" + BrevantiServiceTypeToString(state.nstClient) +
          " Exchanges=" + ServerExchangeCodesToStr(state.arExchanges));
  // After this, requests for these exchanges are kept in m_lstPendingRequests until the next
  // start. The end of a replay leaves the flags as they are.
  if (state.csState == TConnectionState::csDisconnected && state.nstClient == BrevantiServiceType::Lumeran)
    SetInitialized(state.arExchanges, false);
  // Told after the flags are cleared, so that a series requested in response would be kept and not
  // sent.
  m_AssetManager.UpdateConnectionState(state);
}

void TCalcDaemon::OnPerformanceProc() {
  // Turns nanoseconds of work into a share of the interval: 30,000 ms are 30,000,000,000 ns, so
  // 3,000,000,000 ns of handling show as 10.0%.
  constexpr double kPercent = 100.0 / (kAliveInterval * 1e6);
  LogCalc(Format("TCalcDaemon.OnPerformanceProc : CalcAlive : MsgCount=%d Load=%.1f%%", m_nMsgsProcessed,
                 static_cast<double>(m_nMsgsLoad) * kPercent));
  // Both start again from 0, so each log line covers only the time since the one before.
  m_nMsgsProcessed = m_nMsgsLoad = 0;
}

}  // namespace kestro
