// What other threads have for the assets of the connector thread.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <type_traits>
#include <utility>

#include "assets/AdjustManagerU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/Format.h"
#include "dataload/DataLoaderU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/IReplayManager.h"
#include "marketdata/LumeranManagerU.h"

namespace kestro {
namespace {

constexpr int64_t kSlowStep = 30'000'000;  // ns
constexpr int64_t kSecond = 1'000'000'000;
// In the order of TQuoteSignal.
constexpr std::array<std::string_view, std::variant_size_v<TQuoteSignal>> kSlowSignal = {
    "TBaseDataLoader.HandleQuoteSignal ({0}) : Acquire={2}",
    "TBaseDataLoader.ProcessAssetLastClose: {0}",
    "TBaseDataLoader.ProcessTinyBook ({1}) : ",
    "TBaseDataLoader.ProcessTheoreticalPrice ({1}) : ",
    "TBaseDataLoader.ProcessIVRankUpdate ({1}) : ",
    "TBaseDataLoader.ProcessAssetParked ({1}) : "};

// Passes the date on only for an asset of a replay exchange. Without a replay manager or an
// exchange manager nothing happens.
void TellReplay(const TAssetIdentifier& AssetID, TDateTime date) {
  IReplayManager* const replays = g_ReplayManager;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (replays && exchanges && exchanges->IsReplay(AssetID.nBolsa)) replays->NewReplaySignal(date);
}

}  // namespace

// From any thread

template <class Update, bool bCalc>
void TBookUpdatesRule<Update, bCalc>::Merge(TBookUpdates<Update>& waiting, TBookUpdates<Update>&& next) {
  // Both choices are made at compile time and only shape the log. Of the four forms, the price
  // books of the calculation thread drop their list without a line, as the test below shows.
  constexpr bool isOffer = std::is_same_v<Update, BookOfferUpdateSignal>;
  constexpr std::string_view where = bCalc     ? "TCalcDataLoader.AddBookMessageSafe"
                                     : isOffer ? "TBaseDataLoader.AddBookMessage"
                                               : "TBaseDataLoader.AddPriceBookMessage";
  for (std::unique_ptr<Update>& update : next.lstUpdate) {
    // A full book drops what waits and also what came before it in the same batch. With a and b
    // waiting, the batch c, full, d leaves full, d.
    if (update->Action == TActionType::atFullBook) {
      if (isOffer || !bCalc) LogError(fmt::format("{} Clear List: {}", where, waiting.AssetID.ToString()));
      waiting.lstUpdate.clear();
    }
    waiting.lstUpdate.push_back(std::move(update));
  }
}
// The body of Merge stands in this file, so the forms for the calculation thread's queues must be
// instantiated here for other files to link to them.
template struct TBookUpdatesRule<BookOfferUpdateSignal, true>;
template struct TBookUpdatesRule<BookPriceDepthUpdateSignal, true>;

void TBaseDataLoader::Add(TQuoteSignal Signal) {
  // What waits is old, too, and would keep its place before this for what comes later.
  if (const auto* const parked = std::get_if<TAssetParked>(&Signal)) {
    // IV rank signals of the parked asset stay in the queue; its other waiting signals go. The
    // pointer parked looks into Signal, so this has to be finished before Signal is moved into the
    // queue.
    m_Queues.Signals.RemoveIf([parked](const TQuoteSignal& waiting) {
      return AssetIDOf(waiting) == parked->AssetID && !std::holds_alternative<TIVRankSignal>(waiting);
    });
  }
  m_Queues.Signals.Send(std::move(Signal));
}
// The first update names the asset for the whole list, so a caller must not mix assets in one
// call. An empty list has no first update and is dropped.
void TBaseDataLoader::AddBookMessage(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) {
  if (lstUpdate.empty()) return;
  TAssetIdentifier asset = lstUpdate.front()->AssetID;
  m_Queues.OfferBooks.Send({std::move(asset), std::move(lstUpdate)});
}
void TBaseDataLoader::AddPriceBookMessage(
    std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) {
  if (lstUpdate.empty()) return;
  // A copy, since the update it comes from moves into the queue along with the list.
  TAssetIdentifier asset = lstUpdate.front()->AssetID;
  m_Queues.PriceBooks.Send({std::move(asset), std::move(lstUpdate)});
}
void TBaseDataLoader::AddAdjustFullSafe(AdjustMessageResultRec Adjusts,
                                        std::vector<TAdjustMultiplier> lstAdjustMultipliers) {
  m_Queues.Adjusts.Send({std::move(Adjusts), std::move(lstAdjustMultipliers)});
}
// Only queues the identifier. Whether the asset is still invalid is decided in
// ProcessAssetInvalid, on the connector thread.
void TBaseDataLoader::SetAssetInvalid(const TAssetIdentifier& AssetID) {
  m_Queues.m_mhAssetInvalid.Send(AssetID);
}

// On the connector thread

void TBaseDataLoader::HandleSignals() {
  constexpr size_t kMost = 200;
  // The limit follows the backlog within bounds: 3 waiting signals give 5, 50 give 50 and 1,000
  // give 200. So one pass cannot hold the thread for a whole flood of signals.
  const size_t limit = std::clamp<size_t>(m_Queues.Signals.GetCount(), 5, kMost);
  size_t handled = 0;
  int64_t last = HighResNowNs();  // when the one before was done
  m_Queues.Signals.DrainBriefly(limit, "TBaseDataLoader.HandleQuoteSignal : ", [&](TQuoteSignal signal) {
    ++handled;
    const int64_t start = HighResNowNs();
    // Refers into signal, which this call owns, so signal must not be moved from before the log
    // line below has used it.
    const TAssetIdentifier& AssetID = AssetIDOf(signal);
    TAsset* const asset = FindAsset(AssetID);
    // The visitor takes the value as const, so the quote is still whole for the replay and the
    // time stamps. A signal for an asset that does not exist changes nothing.
    if (asset) std::visit([asset](const auto& value) { asset->GetQuote().Add(value); }, signal);
    if (auto* const quote = std::get_if<FullQuoteAssetSignal>(&signal)) {
      if (asset) TellReplay(AssetID, quote->dtDate);
      // Stamped with the time before the asset was updated, so the last part of the delay in
      // CountDelay includes that update. Delays are counted even when the asset is missing.
      quote->TimeStamp.nTimeStampMainArrive = start;
      if (quote->TimeStamp.bTracking) CountDelay(quote->TimeStamp);
    }
    // Time runs from the end of the signal before, so the wait for this one counts too. If it came
    // 20 ms after that end and took 15 ms, 35 ms are logged, of which 20 were spent acquiring it.
    const int64_t end = HighResNowNs(), before = std::exchange(last, end);
    if (end - before < kSlowStep) return;
    // The position of the signal's type in the variant picks the text, so kSlowSignal must keep
    // that order. Each text uses only some of the three arguments, and the format library ignores
    // the rest.
    LogPerformance(fmt::format(fmt::runtime(kSlowSignal[signal.index()]), AssetID.ToString(),
                               AssetID.strTicker + ":" + ExchangeToStr(AssetID.nBolsa),
                               MicrosecondsText(start - before)),
                   end - before, PerformanceLogType::pltKestro);
  });
  // Reached only by a pass that used the highest limit, which means a backlog of at least 200 when
  // it began.
  if (handled >= kMost) {
    LogPerformance(fmt::format("TBaseDataLoader.HandleQuoteSignal : Loop: {} Max loop={} Pending List= {}",
                               handled, limit, m_Queues.Signals.GetCount() + 1),
                   0, PerformanceLogType::pltKestro);
  }
}

// Adds one quote's way through the threads to running sums, one for each stretch, and now and then
// reports their averages. The stamps are in nanoseconds and the sums in microseconds, hence the
// division by 1,000.
void TBaseDataLoader::CountDelay(const QuoteTimeStampTrack& track) {
  constexpr int64_t kReportInterval = 600 * kSecond, kFewest = 20;
  const int64_t now = HighResNowNs();
  m_Delays.nLumeran += (track.nTimeStampLumeranSent - track.nTimeStampLumeranArrive) / 1'000;
  m_Delays.nLumeranToCalc += (track.nTimeStampCalcArrive - track.nTimeStampLumeranSent) / 1'000;
  m_Delays.nCalc += (track.nTimeStampCalcSent - track.nTimeStampCalcArrive) / 1'000;
  m_Delays.nCalcToMain += (track.nTimeStampMainArrive - track.nTimeStampCalcSent) / 1'000;
  m_Delays.nMain += (now - track.nTimeStampMainArrive) / 1'000;
  // Counts first, whatever the outcome. A report needs at least 21 quotes and more than ten
  // minutes since the last one, or since the loader was made. The count is therefore above zero
  // where the averages divide by it.
  if (++m_Delays.nCount <= kFewest || now - m_dtDelaySend <= kReportInterval) return;

  const auto average = [this](int64_t sum) { return std::to_string(sum / m_Delays.nCount); };
  const std::string lumeran = average(m_Delays.nLumeran), toCalc = average(m_Delays.nLumeranToCalc),
                    calc = average(m_Delays.nCalc), toMain = average(m_Delays.nCalcToMain),
                    main = average(m_Delays.nMain);
  // Time spent inside the threads goes into one statistic, time spent between them into the other.
  SendStatistic(TStatisticType::stProcessingDelay, lumeran, calc, main);
  SendStatistic(TStatisticType::stSendDelay, toCalc, toMain);
  LogKestro("Average Signal Delays per Thread= LumeranArrive:" + lumeran + " LumeranSent:" + toCalc +
            " CalcArrive:" + calc + " CalcSent:" + toMain + " MainArrive:" + main);
  m_dtDelaySend = now;
  // Sums and count start again together, so each average covers only the quotes since the last
  // report.
  m_Delays = {};
}

void TBaseDataLoader::HandleBookUpdateMessage() {
  constexpr int64_t kSlowBook = 100'000'000;  // ns
  bool delayLogged = false;
  auto& books = m_Queues.OfferBooks;
  // At least 5 and at most 10 books are asked for in a pass. One book can hold many updates, as
  // those waiting for an asset are merged.
  books.Drain(
      std::clamp<size_t>(books.GetCount(), 5, 10), 0,
      "TBaseDataLoader.HandleBookUpdateMessage Error=", [&](const TBookUpdates<BookOfferUpdateSignal>& book) {
        CallTimed("TBaseDataLoader.HandleBookUpdateMessage: " + book.AssetID.ToString() + " : ", kSlowBook,
                  PerformanceLogType::pltKestro, [&] {
                    if (TAsset* const asset = FindAsset(book.AssetID))
                      asset->AddOfferUpdateList(book.lstUpdate);
                  });
        for (const auto& update : book.lstUpdate) {
          // Despite its name, nDelay is used here as a point in time on the high resolution clock;
          // the difference is the delay.
          const int64_t delay = HighResNowNs() - update->nDelay;
          // The exchange runs only once a delay is over a second, so a pass logs the first late
          // update and stays quiet about the others.
          if (delay > kSecond && !std::exchange(delayLogged, true)) {
            LogPerformance("DelayBetweenThreads Main Book : " + book.AssetID.ToString(), delay,
                           PerformanceLogType::pltThreads);
          }
          // Outside the check for the asset: a replay hears of the date even when the asset does
          // not exist here.
          if (update->bHasDate) TellReplay(book.AssetID, update->dtDate);
        }
      });
}

// Works like the offer books but tells no replay and measures no delay between threads. A book is
// logged as slow from a lower limit, 30 ms instead of 100, along with its number of updates.
void TBaseDataLoader::HandlePriceBookUpdateMessage() {
  auto& books = m_Queues.PriceBooks;
  books.Drain(std::clamp<size_t>(books.GetCount(), 5, 10), 0,
              "TBaseDataLoader.HandlePriceBookUpdateMessage : ",
              [&](const TBookUpdates<BookPriceDepthUpdateSignal>& book) {
                CallTimed(fmt::format("TBaseDataLoader.HandlePriceBookUpdateMessage: {} : {}",
                                      book.AssetID.ToString(), book.lstUpdate.size()),
                          kSlowStep, PerformanceLogType::pltKestro, [&] {
                            if (TAsset* const asset = FindAsset(book.AssetID))
                              asset->AddPriceUpdateList(book.lstUpdate);
                          });
              });
}

void TBaseDataLoader::ProcessAssetAdjust(TAdjustJob job) {
  const int64_t start = HighResNowNs();
  // Identifier and count are taken now because the list is moved away below, while the
  // notification and the log still need them.
  const TAssetIdentifier AssetID = job.Adjusts.AssetID;
  const size_t count = job.Adjusts.lstAdjusts.size();
  TAdjustManager* const adjusts = g_AdjustManager;
  TAdjustAsset* const asset = adjusts ? adjusts->GetAdjustAsset(AssetID) : nullptr;
  if (asset) asset->AddAdjustList(std::move(job.Adjusts.lstAdjusts), std::move(job.lstMultipliers));
  // Sent even if there was no asset to take the adjustments, so those who wait for the history get
  // an answer.
  if (adjusts) adjusts->NotifyAdjustHistory(AssetID);
  LogPerformance(Format("TBaseDataLoader.ProcessAssetAdjust [%s] : Added=%s Count=%d", AssetID.ToString(),
                        BoolToText(asset != nullptr), count),
                 HighResNowNs() - start, PerformanceLogType::pltKestro);
}

void TBaseDataLoader::ProcessAssetInvalid(const TAssetIdentifier& AssetID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  // The message may have waited while the asset became valid once more; the manager's present
  // state wins. Without a manager the message is believed.
  if (lumeran && lumeran->IsAssetValid(AssetID)) return;  // again
  if (TAsset* const asset = FindAsset(AssetID)) asset->SetIsValid(false);
}

}  // namespace kestro
