/*
 * Receives the Zeredi answers as window messages, stores the latest one for each ticker and passes
 * it on to the subscribers. ProcessMessage() picks the map and the subscriber method by the kind
 * of message, and Store() does the rest for all three kinds. The keys of the maps also serve as
 * the list of what to ask for again: when the service connects, ProcessServiceState() has
 * ResendRequests() go through them.
 */
#include "calc/ZerediDataManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "core/NoDestroy.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "info/InfoRequests.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

constinit NoDestroy<std::unique_ptr<TZerediDataManager>> g_ZerediDataManager;

// The latest quarter is to come last.
void Arrange(TARRGDataResponse& data) { std::ranges::reverse(data.lstQuarters); }
void Arrange(auto&) {}

}  // namespace

void CreateZerediDataManager() {
  constexpr int64_t kSlow = 1'000'000'000;  // ns
  CallTimed("CreateZerediDataManager : ", kSlow, PerformanceLogType::pltKestro, [] {
    CallReported(nullptr, "TZerediDataManager Failed | ", [] {
      *g_ZerediDataManager = std::make_unique<TZerediDataManager>(g_ZerediDataManagerHandle);
    });
  });
}

void DestroyZerediDataManager() { g_ZerediDataManager->reset(); }

// The window is the last member, so the maps that its messages fill exist before it and outlive
// it.
TZerediDataManager::TZerediDataManager(std::atomic<platform::WindowId>& a_Handle)
    : m_Handle(a_Handle), m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
  m_Handle = m_Window.Id();
}

TZerediDataManager::~TZerediDataManager() { m_Handle = 0; }

void TZerediDataManager::ProcessMessage(platform::Message& message) {
  using I = IZerediSubscriber;
  const auto handle = [&] {
    switch (message.id) {
      case WM_SERVICE_STATE:
        return ProcessServiceState(static_cast<TServiceConnectionStatus>(message.lParam));
      case WM_ZEREDI_ARRG_DATA:
      case WM_ZEREDI_ARRG_DATA_ERROR:
        return Store(message, m_dctARRGData, &I::OnARRGData, "TBaseZerediDataManager.NotifyARRGSubscribers");
      case WM_ZEREDI_ATV_DATA:
      case WM_ZEREDI_ATV_DATA_ERROR:
        return Store(message, m_dctATVData, &I::OnATVData, "TZerediDataManager.NotifyATVSubscribers");
      case WM_ZEREDI_ATV_HISTORY_DATA:
      case WM_ZEREDI_ATV_HISTORY_DATA_ERROR:
        return Store(message, m_dctATVHistoryData, &I::OnATVHistoryData,
                     "TZerediDataManager.NotifyATVHistorySubscribers");
      default:
        return;
    }
  };
  platform::Guard(handle, [&] {
    // The managers share this code, so the handle that this one publishes tells them apart in the
    // log.
    const bool isOfCalc = &m_Handle == &g_CalcZerediDataManagerHandle;
    TExceptionObject::SilentException(
        this, fmt::format("{}ZerediDataManager.ProcessMessage: Message: {} | {}", isOfCalc ? "TBase" : "T",
                          GetWindowMessageName(static_cast<int32_t>(message.id)), CurrentExceptionText()));
  });
}

template <class Data, class Tell>
void TZerediDataManager::Store(platform::Message& message, TAnswers<Data>& answers, Tell tell,
                               std::string_view name) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  std::string ticker;
  std::optional<Data> data;
  auto code = TZerediErrorCode::None;
  // The payload decides between figures and failure, not the message number: an error carries just
  // the ticker as a string, with its code in lParam.
  if (const auto answer = message.Take<Data>()) {
    ticker = answer->strTicker;
    data = std::move(*answer);
    Arrange(*data);
  } else if (const auto failed = message.Take<std::string>()) {
    ticker = *failed;
    code = static_cast<TZerediErrorCode>(message.lParam);
  } else {
    return;
  }
  // An error overwrites older figures with nothing but keeps the ticker as a key, so
  // ResendRequests() asks for it again. The reference holds during the calls, as map entries don't
  // move when others are added.
  const std::optional<Data>& stored = answers[ticker] = std::move(data);
  const std::string where = std::string(name) + ": strTicker=" + ticker + " | ";
  m_lstSubscribers.Notify({.strWhere = where, .nSlowCall = kSlow}, [&](IZerediSubscriber& subscriber) {
    (subscriber.*tell)(ticker, stored ? &*stored : nullptr, code);
  });
}

void TZerediDataManager::ProcessServiceState(TServiceConnectionStatus state) {
  // A repeated state ends here; otherwise a second "connected" would send all requests twice.
  if (std::exchange(m_scsServiceConnection, state) == state) return;
  if (state == TServiceConnectionStatus::scsServiceConnected) ResendRequests();
  LogKestro("TBaseZerediDataManager.ProcessServiceState: " + ConnectionStatusToStr(state));
}

void TZerediDataManager::ResendRequests() const {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // Without a data feed nothing is asked, and the tickers stay for the next connection.
  if (!dataFeed) return;
  for (const auto& [ticker, data] : m_dctARRGData) RequestZerediARRGData(*dataFeed, ticker);
  for (const auto& [ticker, data] : m_dctATVData) RequestZerediATVSubscriber(*dataFeed, {true, ticker});
  for (const auto& [ticker, data] : m_dctATVHistoryData) RequestZerediATVHistoryData(*dataFeed, ticker);
}

}  // namespace kestro
