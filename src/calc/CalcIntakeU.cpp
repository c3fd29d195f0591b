// What market-data clients send for the assets of the calculation thread.
#include <algorithm>
#include <cmath>
#include <utility>

#include "calc/CalcDaemonU.h"
#include "calc/CalcDataLoaderU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/WindowMessages.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// 30 ms, the threshold handed to CallTimed for the steps below.
constexpr int64_t kSlowStep = 30'000'000;  // ns

void Append(TSerieSignals& waiting, TSerieSignals&& next) {
  std::ranges::move(next.lstSignals, std::back_inserter(waiting.lstSignals));
}

// Some of what waits, so that the thread turns to other things in between.
template <class Queue>
size_t SomeOf(const Queue& queue, size_t most) {
  // Between 10 and the given limit: with a limit of 50, a queue of 4 gives 10, one of 30 gives 30
  // and one of 500 gives 50. The limit must not be below 10, as std::clamp requires.
  return std::clamp<size_t>(queue.GetCount(), 10, most);
}

}  // namespace

// From any thread

void TTradeSignalsRule::Merge(TSerieSignals& waiting, TSerieSignals&& next) {
  // Trades are each an event of their own, so they are strung together in order and none replaces
  // another.
  Append(waiting, std::move(next));
}

// Keeps only the latest state of each quote while the batch waits. A newer signal takes the place
// of the older one instead of going to the end, so a slow thread has less to catch up on.
void TSerieSignalsRule::Merge(TSerieSignals& waiting, TSerieSignals&& next) {
  const bool byDay = IsDayOrLongerLevel(waiting.DataSerieID.Level);
  for (TSerieSignal& signal : next.lstSignals) {
    const TQuoteIdentifier id = signal.QuoteID();
    const auto older = std::ranges::find_if(waiting.lstSignals, [&](const TSerieSignal& other) {
      const TQuoteIdentifier otherID = other.QuoteID();
      // Daily and longer bars match by day alone. Signals dated 45000.40 and 45000.65 become one
      // for a daily serie but stay two for an intraday one. A cancel replaces only a signal with
      // exactly its own identifier, so it can't swallow another update of that day.
      return otherID == id || (byDay && signal.QuoteType() != TQuoteType::QuoteCancel &&
                               std::trunc(otherID.dtDate) == std::trunc(id.dtDate));
    });
    if (older == waiting.lstSignals.end()) {
      waiting.lstSignals.push_back(std::move(signal));
    } else {
      *older = std::move(signal);
    }
  }
}

// Drops the waiting quotes of the given exchanges. Only the Quotes queue is touched; trades, books
// and other signals stay.
void TCalcDataLoader::ClearPendingQuotes(const TServerExchanges& a_arExchanges) {
  const std::string where = "TCalcDataLoader.ClearCalcPendingQuotes : ";
  std::vector<std::pair<TDataSerieIdentifier, size_t>> dropped;  // logged outside the queue's lock
  m_Queues.Quotes.RemoveIf([&](const TSerieSignals& signals) {
    const TDataSerieIdentifier& serie = signals.DataSerieID;
    if (!ContainsServerExchangeRec(a_arExchanges, m_Daemon.FindExchange(serie.AssetID.nBolsa))) return false;
    dropped.emplace_back(serie, signals.lstSignals.size());
    return true;
  });
  for (const auto& [serie, count] : dropped) {
    // One log line for each dropped quote, not for each batch, because a batch may hold many.
    for (size_t quote = 0; quote < count; ++quote) LogCalc(where + serie.ToString());
  }
  // The count is what still waits after the removal, not what was dropped.
  LogPerformance(where + "Count=" + std::to_string(m_Queues.Quotes.GetCount()), 0,
                 PerformanceLogType::pltCalc);
}

// On the calculation thread

bool TCalcDataLoader::ProcessMessage(uint32_t message) {
  const auto drain = [](auto& queue, size_t limit, auto&& handle,
                        std::string_view error = "TCalcDataLoader.ProcessMessage : ") {
    // The error text is passed along with the handler, so that a failure is logged under the name
    // of the step it came from.
    queue.Drain(limit, 0, error, handle);
    return true;
  };
  constexpr size_t kPerMessage = 100;
  switch (message) {
    case WM_INTRA_SIGNAL:
      return drain(
          m_Queues.Trades, SomeOf(m_Queues.Trades, 50),
          [this](const TSerieSignals& signals) { ProcessTradeSignal(signals); },
          "TCalcDataLoader.ProcessTradeSignal : ");
    case WM_DATASERIE_QUOTE_SIGNAL:
      return drain(m_Queues.Quotes, SomeOf(m_Queues.Quotes, 50),
                   [this](const TSerieSignals& signals) { ProcessDataSerieSignal(signals); });
    case WM_TICKER_STATE:  // or whatever else is told of an asset
      return drain(m_Queues.Signals, SomeOf(m_Queues.Signals, 200),
                   [this](const TServerSignal& signal) { ProcessSignal(signal); });
    case WM_BOOK_UPDATE:
      return drain(m_Queues.OfferBooks, SomeOf(m_Queues.OfferBooks, 70),
                   [this](TBookUpdates<BookOfferUpdateSignal> book) { ProcessBookUpdate(std::move(book)); });
    case WM_PRICE_BOOK_UPDATE:
      return drain(
          m_Queues.PriceBooks, SomeOf(m_Queues.PriceBooks, 70),
          [this](TBookUpdates<BookPriceDepthUpdateSignal> book) { ProcessBookUpdate(std::move(book)); });
    case WM_DATA_SERIE_HISTORY:
      // One history at a time, since a single one may hold a whole serie and would hold up quotes
      // for long.
      return drain(m_Queues.Histories, 1,
                   [this](DataSerieHistorySignal history) { HandleDataSerieHistory(std::move(history)); });
    case WM_DATA_SERIE_CHECKSUM_FIX:
      return drain(m_Queues.Checksums, 10,
                   [this](ChecksumResult result) { ProcessChecksum(std::move(result)); });
    case WM_QUOTE_SERIE_PROGRESS:
      return drain(m_Queues.Progress, kPerMessage, [this](const QuoteSerieProgressRec& progress) {
        const TDataSerieIdentifier& serie = progress.DataSerieID;
        CallTimed([&] { return "TDataLoader.ProcessQuoteSerieProgress " + serie.ToString(); }, kSlowStep,
                  PerformanceLogType::pltKestro,
                  [&] {
                    // The asset may be gone by the time its progress arrives; the entry is then
                    // simply dropped.
                    if (ICalcData* const data = FindData(serie.AssetID))
                      data->AddQuoteSerieProgress(serie, progress.nProgress);
                  });
      });
    case WM_NEW_TICKER_INFO:
      return drain(m_Queues.TickerInfos, kPerMessage, [this](std::vector<TInfoHolderRec> infos) {
        // Without a manager the entries are still taken off the queue, so it can't grow without
        // end.
        if (m_TickerInfoManager) m_TickerInfoManager->AddTickerInfoList(std::move(infos));
      });
    case WM_INVALIDATE_ASSET:
      return drain(m_Queues.InvalidAssets, kPerMessage,
                   [this](const TAssetIdentifier& asset) { ProcessInvalidateAsset(asset); });
    default:
      return false;
  }
}

// Applies one signal of whatever kind to the asset's quote; the variant's type selects the
// matching Add.
void TCalcDataLoader::ProcessSignal(const TServerSignal& signal) {
  const TAssetIdentifier& AssetID = AssetIDOf(signal);
  TCalcAsset* const asset = GetAsset(AssetID);
  if (!asset) {
    // Of the signals for an unknown asset, only the small book leaves a trace in the log.
    if (std::holds_alternative<TinyBookAggregatedData>(signal))
      LogCalc("TCalcDataLoader.ProcessTinyBook: [AssetNil] | " + AssetID.ToString());
    return;
  }
  const auto apply = [&] {
    std::visit([asset](const auto& value) { asset->GetQuote().Add(value); }, signal);
  };
  // Only tunnel signals are timed; the others go straight through, without building a name for the
  // log.
  if (!std::holds_alternative<TTunnelSignal>(signal)) return apply();
  const auto name = [&] {
    return "TBaseDataLoader.ProcessTunnelSignalUpdate (" + AssetID.strTicker + ":" +
           ExchangeToStr(AssetID.nBolsa) + ") : ";
  };
  CallTimed(name, kSlowStep, PerformanceLogType::pltKestro, apply);
}

// Reports the number of quotes lost and not just the event, so the log shows how much is missing
// from a serie.
void TCalcDataLoader::LogDiscarded(std::string_view why, const TSerieSignals& signals) {
  LogError("TCalcDataLoader." + std::string(why) + " | " + signals.DataSerieID.ToString() +
           " Discarded=" + std::to_string(signals.lstSignals.size()));
}

void TCalcDataLoader::ProcessTradeSignal(const TSerieSignals& signals) {
  const TCalcAsset* const asset = GetAsset(signals.DataSerieID.AssetID);
  // Signals aren't kept for an asset that comes later. Each missing stage has its own text, so the
  // log tells an unknown asset from one without series.
  if (!asset) return LogDiscarded("ProcessTradeSignal: [AssetNotFound]", signals);
  if (!asset->Data()) return LogDiscarded("ProcessTradeSignal: [DataNotFound]", signals);
  if (!asset->Data()->AddQuotes(signals)) LogDiscarded("ProcessTradeSignal: [SerieNotFound]", signals);
}

void TCalcDataLoader::ProcessDataSerieSignal(const TSerieSignals& signals) {
  TCalcAsset* const asset = GetAsset(signals.DataSerieID.AssetID);
  if (!asset) return LogDiscarded("ProcessDataSerieSignal: [AssetNotFound]", signals);
  // Daily quotes go through the asset's quote and not directly to the series. This comes before
  // the check for data, so they arrive even when the asset has no series.
  if (signals.DataSerieID.IsDailySerie()) return asset->GetQuote().AddQuotes(signals);
  if (!asset->Data()) return LogDiscarded("ProcessDataSerieSignal: [SignalError]", signals);
  asset->Data()->AddQuotes(signals);
}

// The books here come first, then those of the connector thread.
void TCalcDataLoader::ProcessBookUpdate(TBookUpdates<BookOfferUpdateSignal> book) {
  CallTimed("TCalcDataLoader.ProcessBookUpdate: " + book.AssetID.strTicker + " : ", kSlowStep,
            PerformanceLogType::pltCalc, [&] {
              // The asset reads the list first, because the next step moves it away. An asset
              // unknown here doesn't keep the updates from the loader.
              if (TCalcAsset* const asset = FindAsset(book.AssetID))
                asset->AddOfferUpdateList(book.lstUpdate);
              if (IDataLoader* const loader = g_DataLoader) loader->AddBookMessage(std::move(book.lstUpdate));
            });
}

void TCalcDataLoader::ProcessBookUpdate(TBookUpdates<BookPriceDepthUpdateSignal> book) {
  CallTimed("TCalcDataLoader.ProcessPriceBookUpdate: " + book.AssetID.strTicker, kSlowStep,
            PerformanceLogType::pltCalc, [&] {
              // Same order as for the offer book: the list may be moved to the loader only after
              // the asset has used it.
              if (TCalcAsset* const asset = FindAsset(book.AssetID))
                asset->AddPriceUpdateList(book.lstUpdate);
              if (IDataLoader* const loader = g_DataLoader)
                loader->AddPriceBookMessage(std::move(book.lstUpdate));
            });
}

void TCalcDataLoader::HandleDataSerieHistory(DataSerieHistorySignal history) {
  if (ICalcData* const data = FindData(history.Request.DataSerieID.AssetID)) {
    std::shared_ptr<TPageDataSerie> items;
    const std::string context =
        "TCalcDataLoader.HandleDataSerieHistory : " + history.Request.DataSerieID.ToString() + " : ERROR=";
    // If the pages can't be put together, an empty page marked as partial is passed on. The serie
    // then still gets an answer to its request and doesn't take the result for a complete history.
    if (!CallReported(nullptr, context, [&] { items = history.TakeWhole(); })) {
      items = std::make_shared<TPageDataSerie>(history.Request.DataSerieID);
      history.Request.bPartial = true;
    }
    data->AddDataSerieHistory(std::move(items), std::move(history.Request));
  } else {
    LogPerformance("TCalcData.HandleDataSerieHistory : Asset not found to add history", 0,
                   PerformanceLogType::pltCalc);
  }
}

void TCalcDataLoader::ProcessChecksum(ChecksumResult result) {
  ICalcData* const data = FindData(result.DataSerieID.AssetID);
  // The sizes are read before the result is moved, as the error text below needs them too.
  const size_t series = result.PageSeries.size(), dates = result.lstDates.size();
  // Pages and dates belong together by position, so a result with 3 pages and 2 dates is refused
  // as a whole, and so is an empty one.
  if (data && series > 0 && series == dates) return data->AddSerieChecksum(std::move(result));
  LogError("TCalcDataLoader.ProcessChecksumSignal: " + result.DataSerieID.ToString() +
           " | Inconsistent sizes: [PageDataSerie] " + std::to_string(series) + " <> " +
           std::to_string(dates) + " [ListQuoteID]");
}

// Invalidation is queued, so the asset may have become valid since; the current state decides.
// Otherwise both this thread's asset and the other loader are told, each only if present.
void TCalcDataLoader::ProcessInvalidateAsset(const TAssetIdentifier& AssetID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  if (lumeran && lumeran->IsAssetValid(AssetID)) return;  // again
  if (TCalcAsset* const asset = FindAsset(AssetID)) asset->SetIsValid(false);
  if (IDataLoader* const loader = g_DataLoader) loader->SetAssetInvalid(AssetID);
}

}  // namespace kestro
