/*
 * Creates and ends the one data loader and turns the messages of its window into work on its
 * assets. Other threads fill its queues, and each queue has a message of its own; ProcessMessage
 * times the message and catches errors, while Dispatch picks the queue to drain or passes the
 * message on to the series results. The constructor prepares managers, window and queues before it
 * loads the stored files, and the destructor saves the synthetic assets before it lets the assets
 * go. A timer watches for changes of clock, sleep and time zone. Requests from assets and quotes
 * go on to the data manager or to helper objects.
 */
#include "dataload/DataLoaderU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "assets/TickerInfoManagerU.h"
#include "calc/IDataManager.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/IReplayManager.h"
#include "platform/Clock.h"
#include "reference/HolidayManagerU.h"

namespace kestro {
namespace {

// Messages that hold the thread are told in the log, the slowest ones in the usage statistics too.
void ReportSlowMessage(uint32_t message, int64_t elapsed) {
  // A message of 350 ms gets its two log lines; one of 1.2 s is sent to the statistics as well.
  constexpr int64_t kSlow = 200'000'000, kSecond = 1'000'000'000;  // ns
  if (elapsed < kSlow) return;
  const std::string name = GetWindowMessageName(static_cast<int32_t>(message));
  LogPerformance(
      Format("TBaseDataLoader.ProcessMessage: (%s) Msg:   %.0n Paints:0(0) SlowestPaint:0 -  Timers:0(0) "
             "Total",
             name, static_cast<double>(elapsed / 1'000)),
      elapsed, PerformanceLogType::pltKestro);
  LogPerformance("TBaseDataLoader.ProcessMessage: PaintList=[]", 0, PerformanceLogType::pltKestro);
  if (elapsed < kSecond) return;
  SendDelayStatistic(TStatisticType::stDelayMain, name, elapsed);
}

// Of this machine since its start, in milliseconds.
int64_t TimeAsleep() { return platform::MillisecondTicks() - platform::MonotonicNanoseconds() / 1'000'000; }

}  // namespace

void CreateDataLoader() {
  // If the constructor throws, the assignment does not happen and g_DataLoader keeps its value, so
  // others must be ready to find no loader.
  CallReported(nullptr, "CreateDataLoader Failed | ", [] { g_DataLoader = new TBaseDataLoader; });
}

void DestroyDataLoader() {
  constexpr int32_t kSessionMaximum = 40;  // ms; for programs that draw
  if (!g_DataLoader) return;
  // The global is emptied before the destructor runs, so whoever asks for the loader meanwhile
  // finds none. The cast makes delete run the destructor of the class that CreateDataLoader made.
  delete static_cast<TBaseDataLoader*>(g_DataLoader.exchange(nullptr));
  RegWriteIntegerPath(RegistryPaths().strMainFormKey, "FPSControlSessionMax", kSessionMaximum);
}

// A new queue needs a message of its own here and a case for it in Dispatch, or what it holds is
// not drained.
TBaseDataLoader::TQueues::TQueues(platform::WindowId receiver)
    : Signals(receiver, WM_QUOTE_SIGNAL),
      OfferBooks(receiver, WM_BOOK_UPDATE),
      PriceBooks(receiver, WM_PRICE_BOOK_UPDATE),
      Adjusts(receiver, WM_ASSET_ADJUST),
      m_mhAssetInvalid(receiver, WM_INVALIDATE_ASSET),
      m_mhCreateAsset(receiver, WM_CREATE_ASSET) {}

// The exchange manager must exist already, as it is dereferenced here. Members are built in the
// order of the class, not of this list: the window has to be declared before the queues and the
// series results, which take its identifier.
TBaseDataLoader::TBaseDataLoader()
    : m_AfterDateManager(
          std::make_unique<TAfterDateManager>(*g_ExchangeManager.load(), SharedHolidayManager())),
      m_dtDelaySend(HighResNowNs()),
      m_nClockAhead(platform::UnixMilliseconds() - platform::MillisecondTicks()),
      m_nAsleep(TimeAsleep()),
      m_nUtcOffset(TTimeZone::GetUtcOffset()),
      m_Window([this](platform::Message& message) { ProcessMessage(message); }),
      m_Queues(m_Window.Id()),
      m_SerieResults(m_Window.Id(), [this](const TAssetIdentifier& asset) { return FindAsset(asset); }) {
  m_dctAssets.reserve(10'000);  // trading makes assets while hosts wait: the table must not grow then
  // The handle is given out only now that window and queues are complete.
  SetDataLoaderHandle(m_Window.Id());
  WriteMessagesLog("TBaseDataLoader            Handle:" + std::to_string(m_Window.Id()));
  m_TickerInfoManager = std::make_unique<TTickerInfoManager>(*g_ExchangeManager.load());
  // Needs m_AfterDateManager, which takes in the stored hours.
  LoadMarketHours();
  LoadPaperList();
  LoadSyntheticAssetsFromFile();
  WriteMessagesLog("TBaseDataLoader            Creation Completed");
}

TBaseDataLoader::~TBaseDataLoader() {
  // Withdrawn first, while the window still exists, so that nobody looks up a handle that is about
  // to end.
  SetDataLoaderHandle(0);
  SaveSyntheticAssetsToFile();
  // Assets ask the loader for things while they go; they find none any more.
  std::exchange(m_dctAssets, {}).clear();
}

void TBaseDataLoader::ProcessMessage(platform::Message& message) {
  const int64_t start = HighResNowNs();
  // Dispatch gets only a view of this text and hands it to the queues, so it has to live until the
  // call is over.
  const std::string error = "TBaseDataLoader.ProcessMessage (" +
                            GetWindowMessageName(static_cast<int32_t>(message.id)) + ") Error=";
  CallReported(this, error, [&] { Dispatch(message.id, error); });
  // Also reached after an error, since CallReported has caught it; slow messages that failed are
  // timed like the others.
  ReportSlowMessage(message.id, HighResNowNs() - start);
}

// What a single job throws is reported as if the message had.
void TBaseDataLoader::Dispatch(uint32_t message, std::string_view error) {
  constexpr size_t kInvalidPerPass = 50;
  constexpr int32_t kInvalidPause = 100;  // ms
  const auto drain = [error](auto& queue, size_t limit, auto&& handle, int32_t pause = 0) {
    queue.Drain(limit, pause, error, handle);
  };
  switch (message) {
    case WM_QUOTE_SIGNAL:
      return HandleSignals();
    case WM_BOOK_UPDATE:
      return HandleBookUpdateMessage();
    case WM_PRICE_BOOK_UPDATE:
      return HandlePriceBookUpdateMessage();
    case WM_ASSET_ADJUST:
      // The count is taken once, so jobs that arrive during the pass do not make it longer.
      return drain(m_Queues.Adjusts, m_Queues.Adjusts.GetCount(),
                   [this](TAdjustJob job) { ProcessAssetAdjust(std::move(job)); });
    case WM_INVALIDATE_ASSET:
      // Limited to 50 with a pause, so that very many invalid assets do not keep the thread from
      // its quotes: 120 of them need three passes, of 50, 50 and 20.
      return drain(
          m_Queues.m_mhAssetInvalid, kInvalidPerPass,
          [this](const TAssetIdentifier& asset) { ProcessAssetInvalid(asset); }, kInvalidPause);
    case WM_CREATE_ASSET:
      return ProcessCreateAsset();
    default:
      m_SerieResults.ProcessMessage(message, error);
  }
}

// Keeping in step with a time server moves the clock by less.
void TBaseDataLoader::ProcessTimeChange() {
  constexpr int64_t kLeastStep = 1000;  // ms
  // The difference between the two clocks stays nearly the same until somebody sets the time: an
  // hour forward raises it by 3,600,000. It is stored at each tick, so small corrections do not
  // add up to a false report.
  const int64_t ahead = platform::UnixMilliseconds() - platform::MillisecondTicks();
  if (std::abs(ahead - std::exchange(m_nClockAhead, ahead)) >= kLeastStep)
    LogActivity("TBaseDataLoader.ProcessTimeChange: User changed Windows time");
  const int64_t asleep = TimeAsleep();
  // Only sleep widens the gap between the two counters behind TimeAsleep: after five minutes
  // asleep it has grown by about 300,000 ms.
  if (asleep - std::exchange(m_nAsleep, asleep) >= kLeastStep)  // 12: the machine woke up
    LogKestro("TBaseDataLoader.ProcessPowerBroadcast: WM_POWERBROADCAST | PowerEvt: 0012");
  IDataManager* const dataManager = g_DataManager;
  const int32_t offset = TTimeZone::GetUtcOffset();
  // The exchange stands first so that the new offset is kept even without a data manager.
  if (std::exchange(m_nUtcOffset, offset) != offset && dataManager) dataManager->NotifyTimeZoneChange();
}

// What assets and quotes ask for

void TBaseDataLoader::SubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  const auto found = m_dctAssets.find(a_AssetID);
  IDataManager* const dataManager = g_DataManager;
  // The flag is cleared only when the subscription can be passed on. Without a data manager it
  // stays set, and a later call can still subscribe; after a success further calls do nothing.
  if (found == m_dctAssets.end() || !found->second->ManualTinyBookSubs() || !dataManager) return;
  found->second->SetManualTinyBookSubs(false);
  dataManager->SubscribeTinyBook(a_AssetID);
}

void TBaseDataLoader::RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                                TIVRankSubscribeType a_stType, TDateTime dtMaturity) {
  // Holds for ending a subscription too: for an unknown asset the request is logged and goes no
  // further.
  if (!m_dctAssets.contains(AssetID))
    return LogKestro("TBaseDataLoader.RequestIVRankSubscription: " + AssetID.ToString() + " NOT FOUND");
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->RequestIVRankSubscription(AssetID, bSubscribe, a_stType, dtMaturity);
}

void TBaseDataLoader::AddQuoteChangeToNotify(TAssetQuote& Quote, bool bTiny) {
  m_QuoteChanges.Add(Quote, bTiny);
}

void TBaseDataLoader::AddReleaseSubscriber(IAssetReleasable* subscriber, const TAssetIdentifier& AssetID) {
  m_ReleaseWatch.Add(subscriber, AssetID);
}
void TBaseDataLoader::RemoveReleaseSubscriber(IAssetReleasable* subscriber) {
  m_ReleaseWatch.Remove(subscriber);
}

}  // namespace kestro
