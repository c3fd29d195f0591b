// What a market-data server streams about assets.
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "calc/IDataManager.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranClientRTProcessorU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/CodeTable.h"

namespace kestro {
namespace {

// HighResNowNs() counts in nanoseconds while the limits for late values are in milliseconds, so
// the two must not be mixed in one comparison. kDay has a second use: multiplied with a difference
// of date-times, which count in days, it gives milliseconds, so 0.5 becomes 43,200,000.
constexpr int64_t kSecond = 1'000'000'000;                                    // ns
constexpr int64_t kDay = 86'400'000, kSlowTrade = 5'000, kSlowDaily = 2'000;  // ms

// Adds one to the counter of the asset's market. The flags are tried in this order and the first
// that is set wins, so a message is never counted twice; one of a market with none of the three
// flags is not counted. As a template it serves the separate counters of trades, quotes and books.
template <class Counters>
void Count(Counters& counters, const TLumeranProtocolAsset::TMarket& market) {
  if (market.bBMF) {
    ++counters.nBMF;
  } else if (market.bBovespa) {
    ++counters.nBovespa;
  } else if (market.bRerize) {
    ++counters.nRerize;
  }
}

// The text for the line about a first value. The last step takes the item for a QuoteRec without
// asking, and std::get throws when it is something else, so a new kind of item needs a branch of
// its own before it.
std::string ItemText(const TSerieSignalItem& item) {
  if (const auto* const trade = std::get_if<IntraSignal>(&item)) return " Trade=[" + trade->ToString() + "]";
  if (const auto* const day = std::get_if<QuoteUpdateRec>(&item)) return QuoteUpdateToString(*day);
  if (const auto* const step = std::get_if<PriceActionRec>(&item)) return PriceActionItemToStringShort(*step);
  return std::get<QuoteRec>(item).ToString();  // a connection brings no others
}

}  // namespace

// Answers for the connection rather than for this one value: the flag is only ever added to here,
// so after one bad date or price each later call fails too, until the flag is cleared elsewhere.
// Among prices minus infinity alone is refused.
bool TLumeranClientRTProcessor::CheckSignalValidity(TDateTime date, double price) {
  constexpr TDateTime kFirst = 10, kLast = 55'000;  // 1900 to 2050
  // The range is tested as a negated "inside", so a date that is not a number counts as bad too;
  // with two tests for "outside" it would pass, since each comparison with it is false.
  m_bCorrupted |= !(date >= kFirst && date <= kLast) || price == -std::numeric_limits<double>::infinity();
  return !m_bCorrupted;
}

// Trades. This is the road of each of them: what holds for all that one read of the socket brought, or for
// the asset, is not worked out here again.

void TLumeranClientRTProcessor::ProcessDataSerieTrade(TProtocolFieldDecoder& decoder) {
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  IntraSignal trade;
  const auto result = asset->ProcessDataSerieTrade(decoder, trade);
  // None means that the trade could not be worked out from the values kept for this asset. Later
  // differences would build on the same values, so the connection is closed instead of skipping
  // one message.
  if (result == TLumeranProtocolAsset::TTradeResult::None) {
    CloseOnBadSignal(TCloseReasonType::crProcessNewDailySignal,
                     "TLumeranClientRTProcessor.ProcessDataSerieTrade : ERROR : CheckSignalValidity");
    return;
  }
  // A full trade carries its values itself and a difference leans on the one before it. The flag
  // also keeps ProcessTradeSignal from reporting the trade as late, since the first one after a
  // subscription may be old.
  const bool first = result == TLumeranProtocolAsset::TTradeResult::Full;
  if (asset->m_Market.bReplay)
    NoteReplay(TDataSerieIdentifier::CreateTrade(asset->m_AssetTranslateID), *asset);
  ProcessTradeSignal(*asset, trade, first);
  if (!first) return;  // a subscription begins with a full trade
  const TDataSerieIdentifier serie = TDataSerieIdentifier::CreateTrade(asset->m_AssetTranslateID);
  Log("TLumeranProtocolAsset.ProcessDataSerieTrade: [FirstQuoteSubscribe] | " + serie.ToString() +
      " Trade=[" + trade.ToString() + "]");
  // Tells the list of open subscriptions that this one has been answered. It comes after the trade
  // was handled, and the key is built from the translated asset, which for a replay differs from
  // the one the server names.
  m_ssrDataSerie->DoneByKey(serie);
}

// Reads both clocks at most once for a batch, however many trades and quotes it holds. Zero in
// nNow stands for "not read yet", so a new batch has to start with zero or its values would be
// measured against old times. Callers must come through here before they use m_Batch.nNow or
// m_Batch.dtServer.
void TLumeranClientRTProcessor::ReadClocks() {
  if (m_Batch.nNow != 0) return;
  m_Batch.nNow = HighResNowNs();
  m_Batch.dtServer = GetServerDateTime();
}

// The common road of trades from both messages, the one for trades alone and the one for series.
// It counts and checks the trade, measures its delay, hands it to the export, and then puts it
// into the batch or, without a subscriber, gives it to the agents alone.
void TLumeranClientRTProcessor::ProcessTradeSignal(TLumeranProtocolAsset& asset, const IntraSignal& trade,
                                                   bool bFirst) {
  Count(m_CountTrade, asset.m_Market);
  if (!CheckSignalValidity(trade.dtDate, trade.dPrice)) {
    CloseOnBadSignal(TCloseReasonType::crProcessNewTrade,
                     "TLumeranClientRTProcessor.ProcessTradeSignal : ERROR : CheckSignalValidity");
    return;
  }
  ReadClocks();
  // WatchTinyBook compares this time with that of the last best offers to tell a stalled stream
  // from a quiet market, so it is noted before the branch for assets without a subscriber.
  asset.m_nLastTradeReceived = m_Batch.nNow;
  // Trades of a replay carry dates of the replayed session. Against the server's present time each
  // of them would look late.
  const TDateTime now = asset.m_Market.bReplay ? ReplayClock() : m_Batch.dtServer;
  // The distance counts in both directions, so a trade dated ahead of the clock is reported too. A
  // difference of 0.0001 days is 8,640 ms: above the 5,000 of an asset of BMF or Bovespa, but far
  // below the whole day that other markets are allowed.
  const double delay = std::abs(now - trade.dtDate) * kDay;
  const bool isExchange = asset.m_Market.bBMF || asset.m_Market.bBovespa;
  if (delay > static_cast<double>(isExchange ? kSlowTrade : kDay) && !bFirst)
    WatchTradeDelay(asset, trade, static_cast<int64_t>(delay));
  if (m_VintrelExport && m_VintrelExport->Active()) m_VintrelExport->AddNewCotation(asset.m_AssetID, trade);
  const TRealtimeTrade traded{asset.m_pKeptID, trade};
  // Such a trade never enters the batch, so the agents get it here as a span of one. The span
  // points to a local variable and is valid during this call only.
  if (!asset.m_bSubscribed) {
    m_Agents.FollowTrades({&traded, 1});  // those of the others follow with their batch
    return LogError("TLumeranClientRTProcessor.ProcessTradeSignal: Dispose(a_pTrade) " +
                    asset.m_AssetTranslateID.ToString());
  }
  // The trade waits here until the batch is handed on. Whatever has to reach the data manager
  // after it must first have the batch flushed, as ProcessEvent does for a cancelled trade.
  m_Batch.Trades.push_back(traded);
}

// Reports a trade that the caller has found late, by three separate rules: a log line, one
// statistic for a delay of more than a day, and a repeated one for tickers that begin with WIN. It
// relies on the clocks that ProcessTradeSignal has read for the batch.
void TLumeranClientRTProcessor::WatchTradeDelay(const TLumeranProtocolAsset& asset, const IntraSignal& trade,
                                                int64_t delay) {
  constexpr uint64_t kAllLogged = 500;  // then one a second: a host that catches up has millions
  // A function and not a string, so that the text is built only when a line or a statistic is
  // really written; most of a long run of late trades need none.
  const auto quote = [&] { return TQuoteIdentifier{trade.dtDate, trade.nTradeNumber}.ToString(); };
  // After the first 500 a line needs a full second since the last one, measured by the batch's
  // clock, so trades of one batch give at most one line then. The count goes on for trades without
  // a line, and its jumps between lines show how many were left out.
  if (m_nTradeDelayCount < kAllLogged || m_Batch.nNow - m_nLastDelayLine >= kSecond) {
    m_nLastDelayLine = m_Batch.nNow;
    Log(
        Format("TLumeranClientRTProcessor.ProcessTradeSignal : %s : Delay=%n segundos.Total trades=%d Close: "
               "%f Date:%s",
               asset.m_AssetTranslateID.ToString(), static_cast<double>(delay) / 1'000, m_nTradeDelayCount,
               double{trade.dPrice}, quote()));
  }
  ++m_nTradeDelayCount;
  // The exchange stands behind the test of the delay, so a shorter delay does not use up the one
  // statistic. Once it is sent the flag blocks the next ones until it is cleared elsewhere.
  if (delay > kDay && !std::exchange(m_bSentStat, true))
    SendStatistic(TStatisticType::stDelayTrade, asset.m_AssetTranslateID.ToString(), quote());
  // 600 * kSecond is ten minutes in nanoseconds, and the time is shared by all these tickers, not
  // kept for each. The delay goes out in whole seconds: 7,400 ms are sent as 7, where the log line
  // above would say 7.4.
  if (m_Batch.nNow - m_nLastSendStat > 600 * kSecond && asset.m_AssetID.strTicker.starts_with("WIN")) {
    m_nLastSendStat = m_Batch.nNow;
    const TCustomClient::TServerAddress server = m_Client.GetServer();
    SendStatistic(TStatisticType::stDelayTradeRT, std::to_string(delay / 1'000),
                  server.strAddress + " " + server.strPort, asset.m_AssetID.ToString());
  }
}

void TLumeranClientRTProcessor::ProcessFastTicker(TProtocolFieldDecoder& decoder) {
  // Only the asset's number is read from this message; the values behind it are not used. A known
  // asset gives one error line until the flag is set again, an unknown number gives lines as long
  // as CanLogFlood() allows.
  const int64_t number = decoder.GetInt64FromBuffer();
  if (const TLumeranProtocolAsset* const asset = GetProtocolAsset(number)) {
    if (std::exchange(m_bLogFastTicker, false))
      LogError("TLumeranClientRTProcessor.ProcessNewTrade: Got FastTicker | " +
               asset->m_AssetTranslateID.ToString());
  } else if (CanLogFlood()) {
    Log("TLumeranClientRTProcessor.ProcessNewTrade: NoAsset : " + std::to_string(number) +
        " log=" + std::to_string(m_nFloodLogControl));
  }
}

void TLumeranClientRTProcessor::ProcessNewDailySignal(TProtocolFieldDecoder&) {
  if (std::exchange(m_bLogNewDailySignal, false))
    LogError("TLumeranClientRTProcessor.ProcessNewDailySignal: Got NewDailySignal");
}

// Other series

void TLumeranClientRTProcessor::ProcessDataSerieQuote(TProtocolFieldDecoder& decoder) {
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  std::optional<TLumeranProtocolAsset::TSerieValue> value = asset->ProcessDataSerieQuote(decoder);
  // No value means that the differences of the series have lost their base, so what follows could
  // not be read either and the connection is closed.
  if (!value) {
    CloseOnBadSignal(TCloseReasonType::crProcessNewDailySignal,
                     "TLumeranClientRTProcessor.ProcessDataSerieQuote : ERROR : CheckSignalValidity");
    return;
  }
  // Values of a series that the connection has already brought are not logged again on a new
  // subscription, except for trades, which get a line each time they start over.
  if (value->bNewSerie || (value->bFirst && std::holds_alternative<IntraSignal>(value->Item))) {
    Log("TLumeranProtocolAsset.ProcessDataSerieQuote: [FirstQuoteSubscribe] | " +
        value->DataSerieID.ToString() + ItemText(value->Item));
  }
  // Comes before the counting below, so the number noted does not include this value: with 41
  // quotes counted so far, 41 is stored and the counter then goes to 42.
  if (asset->m_Market.bReplay) NoteReplay(value->DataSerieID, *asset);
  IDataManager* const dataManager = g_DataManager;
  if (value->DataType == TDataSerieDataType::dstTrade) {
    ProcessTradeSignal(*asset, std::get<IntraSignal>(value->Item), value->bFirst);
  } else {
    Count(m_CountQuote, asset->m_Market);
    ReadClocks();
    // WatchDailyDelay reads the item as a QuoteUpdateRec and throws on another kind, so both tests
    // guard the call. It has to run before the item is moved to the data manager.
    if (asset->m_bSubscribed && value->DataType == TDataSerieDataType::dstDaily &&
        value->DataSerieID.IsDailySerie())
      WatchDailyDelay(*asset, *value);
    // Must be worked out before the move below, as the item may not be relied on afterwards. A
    // trade record under a type other than dstTrade is counted but not passed on from here.
    const bool isKnown = !std::holds_alternative<IntraSignal>(value->Item);  // others travel as trades do
    if (asset->m_bSubscribed && dataManager && isKnown)
      dataManager->AddQuoteSignalSafe(value->DataSerieID, std::move(value->Item), m_Batch.nNow);
  }
  if (value->bFirst) m_ssrDataSerie->DoneByKey(value->DataSerieID);
}

// For the line about the server's clock
void TLumeranClientRTProcessor::NoteReplay(const TDataSerieIdentifier& serie,
                                           const TLumeranProtocolAsset& asset) {
  // A replay that is not of BMF is noted with the Bovespa count. A later value of the same series
  // overwrites the number, so the map holds one entry for each series.
  m_dctCountQuote[serie] = asset.m_Market.bBMF ? m_CountQuote.nBMF : m_CountQuote.nBovespa;
}

// Writes up to three kinds of lines about a daily value: the gap since the last one of a WIN
// ticker, the first few values of the asset, and the value's delay against the clock. The caller
// has already read the clocks and made sure of the item's type.
void TLumeranClientRTProcessor::WatchDailyDelay(TLumeranProtocolAsset& asset,
                                                const TLumeranProtocolAsset::TSerieValue& value) {
  constexpr int32_t kMostDailyLines = 6;
  constexpr int64_t kAllLogged = 800, kOneIn = 100;
  const auto& quote = std::get<QuoteUpdateRec>(value.Item);
  constexpr std::string_view kWhere = "TLumeranClientRTProcessor.ProcessDataSerieQuote";
  if (!value.bFirst && asset.m_AssetID.strTicker.starts_with("WIN")) {
    // The last time belongs to the connection, so the gap runs between daily values of any WIN
    // ticker. With a last time of 0 the gap equals now and is skipped as the first one; a value at
    // 5.0 s followed by one at 6.2 s gives a gap of 1.2 s and a line.
    const int64_t now = m_Batch.nNow, gap = now - std::exchange(m_nLastWinReceived, now);
    if (gap != now && gap >= kSecond) {
      Log(Format("%s : %s : Delay Last Received=%n segundos.", kWhere, value.DataSerieID.ToString(),
                 static_cast<double>(gap) / kSecond));
    }
  }
  // The counter grows with the lines written here and is also read by ProcessCloseMessage, which
  // stops its own lines once it has reached three. Changing when it grows changes both logs.
  if (asset.m_nDailyLog < kMostDailyLines && asset.m_bLogsDaily) {
    Log(std::string(kWhere) + ": " + value.DataSerieID.ToString() +
        " | DailyCount=" + std::to_string(asset.m_nDailyLog) + " | " + quote.ToStringShort());
    ++asset.m_nDailyLog;
  }
  const TDateTime now = asset.m_Market.bReplay ? ReplayClock() : m_Batch.dtServer;
  const int64_t delay = AbsMillisecondsBetween(now, quote.dtDate);
  const bool isExchange = asset.m_Market.bBMF || asset.m_Market.bBovespa;
  // A first value and a day that is sent again may rightly carry an old date, so they are left out
  // whatever their delay. The limit is 2 seconds for BMF and Bovespa and a day for the others.
  if (delay <= (isExchange ? kSlowDaily : kDay) || value.bFirst || value.bIsUpdate) return;
  // The first 800 late values are all logged, numbers 0 to 799; after that only numbers 800, 900,
  // 1000 and so on. The count therefore has to grow for values without a line as well.
  if (m_nDailyDelayCount < kAllLogged || m_nDailyDelayCount % kOneIn == 0) {
    Log(Format("%s : %s : Delay=%n segundos.Total Quotes=%d Close: %f Date:%s", kWhere,
               value.DataSerieID.ToString(), static_cast<double>(delay) / 1'000, m_nDailyDelayCount,
               quote.dClose, TQuoteIdentifier{quote.dtDate, quote.nQuoteNumber}.ToString()));
  }
  ++m_nDailyDelayCount;
}

void TLumeranClientRTProcessor::ProcessDataSerieQuoteDelete(TProtocolFieldDecoder& decoder) {
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  const TLumeranProtocolAsset::TQuoteDelete deleted = asset->ProcessQuoteDelete(decoder);
  // The decoder keeps its failure to the end, so one test after reading covers the series and the
  // quote number together. Nothing of the result may be passed on before it, or a wrong quote
  // could be deleted.
  if (decoder.Failed()) {
    CloseOnBadSignal(TCloseReasonType::crProcessNewDailySignal,
                     "TLumeranClientRTProcessor.ProcessDataSerieQuoteDelete : ERROR : CheckSignalValidity");
    return;
  }
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->AddQuoteCancelSafe(deleted.DataSerieID, deleted.QuoteID);
}

// Books. Without a change that can't be read one stays wrong, until a new connection brings it whole. Of one
// that nobody wants nothing has to be right.

constexpr const char* kTooShort = "The message ends too early";

// One body for the four offer book messages; Decode is the asset's method that reads the message,
// fixed at compile time. A decoded update goes to the connector host if there is one, otherwise to
// the data manager.
template <auto Decode>
void TLumeranClientRTProcessor::ProcessOfferBook(TProtocolFieldDecoder& decoder) {
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  const bool isAdd = Decode == &TLumeranProtocolAsset::ProcessBookAddOffer,
             isEdit = Decode == &TLumeranProtocolAsset::ProcessBookEditOffer,
             isFull = Decode == &TLumeranProtocolAsset::ProcessFullBook;
  if (isAdd) Count(m_CountBook, asset->m_Market);
  std::unique_ptr<BookOfferUpdateSignal> update;
  // Reading can fail in two ways, by a thrown error and by a message that runs out of bytes. The
  // second is turned into an exception here, so both end in the same place.
  try {
    update = (asset->*Decode)(decoder);
    if (decoder.Failed()) throw std::runtime_error(kTooShort);
  } catch (const std::exception& error) {  // or an impossible date: the differences lead nowhere
    // Without a subscriber the connection is kept, but the last added offer must go: the next
    // added one is sent as a difference from it and would otherwise be built on a wrong base.
    if (!asset->OfferBook().IsSubscribed()) return asset->ForgetAddedOffer();
    const std::string_view name = isAdd    ? "ProcessBookAddOffer"
                                  : isEdit ? "ProcessBookEditOffer"
                                  : isFull ? "ProcessFullBook"
                                           : "ProcessBookDeleteOffer";
    const std::string text = "TLumeranClientRTProcessor." + std::string(name) + " : ERROR : " + error.what() +
                             " NoAsset=False Asset=" + asset->m_AssetID.ToString();
    CloseOnBadSignal(isFull ? TCloseReasonType::crProcessFullOfferBook : TCloseReasonType::crProcessBookOffer,
                     text);
    return TExceptionObject::SilentException(this, text);
  }
  // Has to come before the test for an empty update, because a doubtful book gives none. Example:
  // parts are on their way, the book is unsubscribed and subscribed again, and the last part
  // arrives; TBookIntake then drops the book and raises the doubt, and without this call the
  // subscription would wait for a book that never comes.
  if (asset->OfferBook().TakeDoubt()) RefreshSubscribeBook(asset->m_AssetTranslateID);
  // An empty update is no error here, as real failures have left above. It is the usual answer
  // while the parts of a full book are still coming in.
  if (!update) return;
  if (update->Action == TActionType::atFullBook) {
    Log("TLumeranClientRTProcessor.ProcessFullBook: " + asset->m_AssetID.ToString() + " | BuyCount=" +
        std::to_string(update->lstBuy.size()) + " SellCount=" + std::to_string(update->lstSell.size()));
  }
  // The host takes the update over, so the data manager does not see it in that case. The global
  // is copied first, so that the test and the call use the same pointer.
  if (IConnectorSender* const host = g_ConnectorSender) return host->AddOfferBookSafe(std::move(update));
  // The vector is filled with push_back because a unique_ptr cannot be copied out of an
  // initializer list.
  std::vector<std::unique_ptr<BookOfferUpdateSignal>> updates;
  updates.push_back(std::move(update));
  if (IDataManager* const dataManager = g_DataManager) dataManager->AddBookMessageSafe(std::move(updates));
}

// The same course as ProcessOfferBook for books grouped by price, with its own intake and
// receivers. Failures are taken from the decoder alone, and no last added offer has to be
// forgotten, so an unsubscribed book simply returns.
template <auto Decode>
void TLumeranClientRTProcessor::ProcessPriceBook(TProtocolFieldDecoder& decoder) {
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  std::unique_ptr<BookPriceDepthUpdateSignal> update = (asset->*Decode)(decoder);
  if (decoder.Failed()) {
    if (!asset->PriceBook().IsSubscribed()) return;
    using T = TLumeranProtocolAsset;
    const bool isFull = Decode == &T::ProcessFullPriceDepthBook;
    const std::string_view name =
        isFull                                         ? "ProcessFullBookPriceDepth"
        : Decode == &T::ProcessPriceDepthBookAddGroup  ? "ProcessBookPriceDepthAddGroup"
        : Decode == &T::ProcessPriceDepthBookEditGroup ? "ProcessBookPriceDepthEditGroup"
                                                       : "ProcessBookPriceDepthDeleteGroup";
    const std::string text = "TLumeranClientRTProcessor." + std::string(name) + " : ERROR : " + kTooShort;
    CloseOnBadSignal(isFull ? TCloseReasonType::crProcessFullPriceBook : TCloseReasonType::crProcessBookPrice,
                     text);
    return TExceptionObject::SilentException(this, text);
  }
  // As with the offer book, the doubt is taken before the empty update returns, since both come
  // with the same message. Asking clears it, so one doubtful book leads to one new request.
  if (asset->PriceBook().TakeDoubt()) RefreshSubscribeMiniBook(asset->m_AssetTranslateID);
  if (!update) return;
  if (update->Action == TActionType::atFullBook && !update->lstBuy.empty() && !update->lstSell.empty()) {
    Log("TLumeranClientRTProcessor.ProcessFullBookPriceDepth: " + asset->m_AssetID.ToString() +
        " | BuyCount=" + std::to_string(update->lstBuy.size()) +
        " SellCount=" + std::to_string(update->lstSell.size()));
  }
  if (IConnectorSender* const host = g_ConnectorSender) return host->AddPriceBookSafe(std::move(update));
  std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> updates;
  updates.push_back(std::move(update));
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->AddPriceBookMessageSafe(std::move(updates));
}

void TLumeranClientRTProcessor::ProcessNewTinyBook(TProtocolFieldDecoder& decoder) {
  constexpr std::string_view kError = "TLumeranClientRTProcessor.ProcessNewTinyBook : ERROR : ";
  TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return LogError("TLumeranClientRTProcessor.ProcessNewTinyBook Asset not found");
  std::optional<NewTinyBookSignal> best = asset->ProcessTinyBook(decoder);
  // Best offers arrive as differences for each side, so a quantity below zero proves that an
  // earlier value was lost or misread. Zero is let through. Unlike the books, this closes the
  // connection whether or not somebody wants the asset.
  if (!best || best->nQtd < 0) {  // the differences lead nowhere: a new connection starts from full values
    const std::string text =
        best ? Format("%sAssetID=%s dPrice=%g nQtd=%d Side=%s RcvdQtdBuy=%d RcvdQtdSell=%d", kError,
                      best->AssetID.ToString(), best->dPrice, best->nQtd, BookSideToString(best->Side),
                      asset->m_nTinyRcvdQtdBuy, asset->m_nTinyRcvdQtdSell)
             : std::string(kError) + "(TinyBook = nil)";
    CloseOnBadSignal(TCloseReasonType::crProcessFullTinyBook, text);
    return TExceptionObject::SilentException(this, text);
  }
  if (asset->m_bCheckTinyBook && !asset->m_Market.bDeferred) WatchTinyBook(*asset);
  m_ssrTinyBook->DoneByKey(asset->m_AssetTranslateID);
  if (m_VintrelExport && m_VintrelExport->Active()) m_VintrelExport->AddNewTinyBook(*best);
  IDataManager* const dataManager = g_DataManager;
  if (!dataManager) return TExceptionObject::SilentException(this, "g_DataManager = nil");
  dataManager->Add(TinyBookAggregatedData::Of(*best));
}

// Reports best offers that have stopped while trades went on. It runs when a new best offer
// arrives, so a stall is noticed at its end and not while it lasts.
void TLumeranClientRTProcessor::WatchTinyBook(TLumeranProtocolAsset& asset) {
  ReadClocks();
  const int64_t now = m_Batch.nNow;
  const int64_t last = std::exchange(asset.m_nLastTinyReceived, now);
  const int64_t sinceTiny = now - last, sinceTrade = now - asset.m_nLastTradeReceived;
  // With offers 15 s and a trade 3 s ago, 3 + 2 is below 15 and 15 is above 10, so it is reported.
  // With the trade 14 s ago, 16 is not below 15: both were quiet and nothing is wrong. The first
  // offer has no earlier time to compare, and an asset without trades yet has a huge sinceTrade
  // and returns too.
  if (last == 0 || sinceTrade + 2 * kSecond >= sinceTiny || sinceTiny <= 10 * kSecond) return;
  LogServerDownload(Format("TLumeranClientRTProcessor.ProcessNewTinyBook: %s TradeDelay Time=%.0n TinyDelay",
                           asset.m_AssetID.ToString(), static_cast<double>(sinceTrade) / 1'000),
                    sinceTiny);
  SendStatistic(TStatisticType::stDelayTiny, asset.m_AssetID.ToString(), std::to_string(sinceTiny / kSecond),
                std::to_string(sinceTrade / kSecond));
}

// Events

template <auto Decode>
void TLumeranClientRTProcessor::ProcessEvent(TProtocolFieldDecoder& decoder) {
  const int64_t number = decoder.GetInt64FromBuffer();
  const TLumeranProtocolAsset* const asset = GetProtocolAsset(number);
  if (!asset) {
    // Chosen at compile time by the type that Decode returns, so just the state message logs an
    // unknown number. The call inside decltype is never carried out, which is why the null asset
    // does no harm there.
    if constexpr (std::is_same_v<decltype((asset->*Decode)(decoder)), TickState>) {
      LogError("TLumeranClientRTProcessor.ProcessNewAssetState: Asset is nil " + std::to_string(number));
    }
    return;
  }
  // Decoded before any of the tests, because only the reading shows whether the message was long
  // enough. A failed event is dropped and the connection stays, since these decoders are const and
  // leave no differences behind in the asset.
  auto event = (asset->*Decode)(decoder);
  IDataManager* const dataManager = g_DataManager;
  // The server tells the state of an asset with its book, too. That alone is no wish for its daily values.
  if (decoder.Failed() || !dataManager || !asset->m_bSubscribed) return;
  if constexpr (std::is_same_v<decltype(event), TradeCancel>) {
    // Trades of the same read may still wait in m_Batch. Without the flush the cancellation could
    // reach the data manager before the trade that it cancels.
    BufferDone();  // the trade comes first
    dataManager->AddTradeCancelSafe(std::move(event));
  } else {
    dataManager->Add(std::move(event));
  }
}

void TLumeranClientRTProcessor::ProcessCloseMessage(TProtocolFieldDecoder& decoder) {
  constexpr int32_t kMostDailyLines = 3;
  const TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  AssetCloseRec close = asset->ProcessAssetClose(decoder);
  if (decoder.Failed()) return;
  // m_nDailyLog is only read here; WatchDailyDelay raises it. Close messages are thus logged until
  // three daily values of the asset have been written, and not three times by themselves.
  if (asset->m_nDailyLog < kMostDailyLines && asset->m_bLogsDaily) {
    Log(Format(
        "TLumeranClientRTProcessor.ProcessCloseMessage : %s [Date: %s Close: %g AClose: %g LastTrade: %s]",
        close.AssetID.ToString(), DateToLogString(close.dtToday), close.dLastClose, close.dAdjustedLastClose,
        DateTimeToStr(close.dtLastTrade)));
  }
  if (IDataManager* const dataManager = g_DataManager) dataManager->Add(std::move(close));
}

void TLumeranClientRTProcessor::ProcessAssetRemove(TProtocolFieldDecoder& decoder) {
  constexpr int64_t kByName = -1;
  const int64_t number = decoder.GetInt64FromBuffer();
  TAssetIdentifier removed;
  // With -1 in place of a number the exchange and the ticker follow in the message, so an asset
  // without a number on this connection can be removed as well. Otherwise the number is looked up,
  // and an unknown one leaves the ticker empty, which stops the removal below after the log line.
  if (number == kByName) {
    removed.nBolsa = decoder.GetByteFromBuffer();
    removed.strTicker = decoder.GetStringFromBuffer();
  } else if (const TLumeranProtocolAsset* const asset = GetProtocolAsset(number)) {
    removed = asset->m_AssetID;
  }
  Log("TLumeranClientRTProcessor.ProcessAssetRemove - AssetID= " + removed.strTicker +
      " Bolsa=" + ExchangeToStr(removed.nBolsa));
  if (!decoder.Failed() && !removed.strTicker.empty()) DoAssetRemove(removed);
}

void TLumeranClientRTProcessor::ProcessExchangeInfo(TProtocolFieldDecoder& decoder) {
  ExchangeInfoRec info{.bNew = true};
  info.nExchange = decoder.GetByteFromBuffer();
  info.strName = decoder.GetStringFromBuffer();
  info.bReplay = decoder.GetByteFromBuffer();
  info.nReplayOriginalExchange = decoder.GetByteFromBuffer();
  // The last fields are optional: a message that ends earlier leaves them at the record's defaults
  // and does not count as failed. The seconds of the delay follow only when the deferred flag was
  // sent and set, so reading them always would break the other messages.
  if (decoder.RemainingSize() > 0) info.bIsRerize = decoder.GetByteFromBuffer();
  if (decoder.RemainingSize() > 0) info.bIsDeferred = decoder.GetByteFromBuffer();
  if (info.bIsDeferred) info.nDeferringSeconds = decoder.GetIntegerFromBuffer();
  if (decoder.Failed()) return;
  Log("TLumeranClientRTProcessor.ProcessExchangeInfo: Deferred=" + BoolToText(info.bIsDeferred) +
      " IsReplay=" + BoolToText(info.bReplay) + " Bolsa=" + info.strName + " " +
      ExchangeToStr(info.nExchange));
  if (IExchangeManager* const exchanges = ExchangeManager())
    exchanges->AddExchangeInfo(std::make_unique<ExchangeInfoRec>(info));
  if (IDataManager* const dataManager = g_DataManager) dataManager->AddExchangeInfo(info);
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->AddExchangeInfo(info);
  // The posted record is made by moving info, so this has to remain the last use of it; the
  // receivers above were served from the intact one.
  SafePostThreadMessage(g_hConnectorThread, WM_EXCHANGE_INFO,
                        std::make_unique<ExchangeInfoRec>(std::move(info)));
}

// All messages of the connection, behind their handlers.

constexpr TLumeranClientRTProcessor::TMessage TLumeranClientRTProcessor::kMessages[] = {
    {0, "MsgFastTicker", &TLumeranClientRTProcessor::ProcessFastTicker},
    {1, "MsgDailySignal", &TLumeranClientRTProcessor::ProcessNewDailySignal},
    {2, "MsgMiniBookSignal"},
    {3, "MsgClockSignal", &TLumeranClientRTProcessor::ProcessImAlive},
    {4, "MsgMarketOpen"},
    {5, "MsgMarketClose"},
    {6, "MsgLoginResult", &TLumeranClientRTProcessor::ProcessLoginResult},
    {7, "MsgTradeCancel",
     &TLumeranClientRTProcessor::ProcessEvent<&TLumeranProtocolAsset::ProcessTradeCancel>},
    {11, "MsgNewsHeader"},
    {12, "MsgInfoHistory"},
    {13, "MsgNewsHistory"},
    {14, "MsgNewsBody"},
    {15, "MsgFullBookSignal",
     &TLumeranClientRTProcessor::ProcessOfferBook<&TLumeranProtocolAsset::ProcessFullBook>},
    {16, "MsgTinyBookSignal"},
    {18, "MsgBookUpdateSignal"},
    {19, "MsgBookCancelSignal"},
    {21, "MsgTickerStateSignal",
     &TLumeranClientRTProcessor::ProcessEvent<&TLumeranProtocolAsset::ProcessAssetState>},
    {22, "MsgTheoreticalPriceSignal",
     &TLumeranClientRTProcessor::ProcessEvent<&TLumeranProtocolAsset::ProcessTheoreticalPrice>},
    {23, "MsgTickerListSignal", &TLumeranClientRTProcessor::ProcessTickerListSignal},
    {24, "MsgInfoTickerSignal"},
    {28, "MsgAgentsSummary", &TLumeranClientRTProcessor::ToAgents<&TAgentActivity::ProcessAgentsSummary>},
    {29, "MsgAgentTradeSignal", &TLumeranClientRTProcessor::ProcessNewAgentTrade},
    {30, "MsgAgentTradeCancel",
     &TLumeranClientRTProcessor::ToAgents<&TAgentActivity::ProcessAgentTradeCancel>},
    {31, "MsgAgentTradeHistory",
     &TLumeranClientRTProcessor::ToAgents<&TAgentActivity::ProcessAgentTradeHistory>},
    {35, "MsgBookUpdateBigSignal"},
    {37, "MsgBookAddOffer",
     &TLumeranClientRTProcessor::ProcessOfferBook<&TLumeranProtocolAsset::ProcessBookAddOffer>},
    {38, "MsgBookEditOffer",
     &TLumeranClientRTProcessor::ProcessOfferBook<&TLumeranProtocolAsset::ProcessBookEditOffer>},
    {39, "MsgBookDeleteOffer",
     &TLumeranClientRTProcessor::ProcessOfferBook<&TLumeranProtocolAsset::ProcessBookDeleteOffer>},
    {40, "MsgProtocolDesrerizer", &TLumeranClientRTProcessor::ProcessProtocolDesrerizer},
    {41, "MsgPriceDepthBookAddPrice",
     &TLumeranClientRTProcessor::ProcessPriceBook<&TLumeranProtocolAsset::ProcessPriceDepthBookAddGroup>},
    {42, "MsgPriceDepthBookEditPrice",
     &TLumeranClientRTProcessor::ProcessPriceBook<&TLumeranProtocolAsset::ProcessPriceDepthBookEditGroup>},
    {43, "MsgPriceDepthBookDeletePrice",
     &TLumeranClientRTProcessor::ProcessPriceBook<&TLumeranProtocolAsset::ProcessPriceDepthBookDeleteGroup>},
    {44, "MsgPriceDepthFullBook",
     &TLumeranClientRTProcessor::ProcessPriceBook<&TLumeranProtocolAsset::ProcessFullPriceDepthBook>},
    {46, "MsgNewTinyBook", &TLumeranClientRTProcessor::ProcessNewTinyBook},
    {47, "MsgIndexList", &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessIndexList>},
    {48, "MsgIndexComposition", &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessIndexComposition>},
    {50, "MsgAssetsRankingList", &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessAssetRankingList>},
    {51, "MsgAssetsRankingFull", &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessAssetRankingFull>},
    {52, "MsgAssetsRankingNew",
     &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_NEW>>},
    {53, "MsgAssetsRankingUpdate",
     &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_UPDATE>>},
    {54, "MsgProcessAdjusts", &TLumeranClientRTProcessor::ProcessAdjusts},
    {55, "MsgCloseMessageID", &TLumeranClientRTProcessor::ProcessCloseMessage},
    {58, "MsgHolidayListReceived"},
    {64, "MsgCotGridFileReceived"},
    {67, "MsgVintrelRankingFull",
     &TLumeranClientRTProcessor::ToAgents<&TAgentActivity::ProcessVintrelRankingFull>},
    {73, "MsgAssetRemove", &TLumeranClientRTProcessor::ProcessAssetRemove},
    {74, "MsgExchangeInfo", &TLumeranClientRTProcessor::ProcessExchangeInfo},
    {78, "MsgDataSerieChecksumResult", &TLumeranClientRTProcessor::ProcessDataSerieChecksum},
    {81, "MsgDataSerieHistoryResult", &TLumeranClientRTProcessor::ProcessDataSerieHistoryResult},
    {82, "MsgDataSerieQuote", &TLumeranClientRTProcessor::ProcessDataSerieQuote},
    {83, "MsgDataSerieQuoteDelete", &TLumeranClientRTProcessor::ProcessDataSerieQuoteDelete},
    {84, "MsgDaysRequestResult", &TLumeranClientRTProcessor::ProcessDaysRequest},
    {85, "MsgDataSerieProgress", &TLumeranClientRTProcessor::ProcessDataSerieProgress},
    {89, "MsgSecurityList", &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessSecurityList>},
    {90, "MsgNewInfoTickerDynamic", &TLumeranClientRTProcessor::ProcessNewInfoTickerDynamic},
    {91, "MsgServerTimezone", &TLumeranClientRTProcessor::ProcessTimeZoneServer},
    {95, "MsgInsiderInformationResult"},
    {96, "MsgAssetMomentPrice", &TLumeranClientRTProcessor::ProcessAssetMomentPrice},
    {97, "MsgAssetsRankingDelete",
     &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_DELETE>>},
    {99, "MsgIVServiceToClient", &TLumeranClientRTProcessor::ProcessIVService},
    {102, "MsgExchangeTypeList",
     &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessExchangeRankingTypes>},
    {103, "MsgExchangeRankingFull",
     &TLumeranClientRTProcessor::ToLists<&TMarketLists::ProcessExchangeRankingFull>},
    {104, "MsgExchangeRankingNew",
     &TLumeranClientRTProcessor::ToLists<
         &TMarketLists::ProcessExchangeRankingChange<WM_EXCHANGE_RANKING_NEW>>},
    {105, "MsgExchangeRankingUpdate",
     &TLumeranClientRTProcessor::ToLists<
         &TMarketLists::ProcessExchangeRankingChange<WM_EXCHANGE_RANKING_UPDATE>>},
    {106, "MsgVintrelRankingAsset",
     &TLumeranClientRTProcessor::ToAgents<&TAgentActivity::ProcessVintrelRankingAsset>},
    {107, "MsgSubscribeResponse", &TLumeranClientRTProcessor::ProcessSubscribeResponse},
    {108, "MsgProcessTradeDataSerie", &TLumeranClientRTProcessor::ProcessDataSerieTrade},
    {109, "MsgTunnel", &TLumeranClientRTProcessor::ProcessEvent<&TLumeranProtocolAsset::ProcessTunnel>},
    {110, "MsgHardLogout", &TLumeranClientRTProcessor::ProcessHardlogout},
};

// Finds a message's row by its number without a search. The table is filled once, on the first
// call, and has 256 places, so each uint8_t is a valid index and an unlisted number gives null.
// Rows such as 2 or 16 name no handler but are found too, so an answer alone does not mean that
// there is something to call.
const TLumeranClientRTProcessor::TMessage* TLumeranClientRTProcessor::FindMessage(uint8_t id) {
  static const auto byID = [] {
    std::array<const TMessage*, 256> table{};
    for (const TMessage& message : kMessages) table[message.nID] = &message;
    return table;
  }();
  return byID[id];
}

// Also of those that this connection does not expect: the log names them as unknown messages.
std::string TLumeranClientRTProcessor::GetMessageName(uint8_t id) const {
  static constexpr TCodeName kOthers[] = {{8, "MsgDailyHistory"},
                                          {9, "MsgIntraHistory"},
                                          {10, "MsgAdjustSignal"},
                                          {32, "MsgAgentFileSend"},
                                          {33, "MsgAfterFileSend"},
                                          {34, "MsgTimezoneFileSend"},
                                          {36, "MsgAdjustsBaseClearOrder"},
                                          {45, "MsgNewAgentFileSend"},
                                          {56, "MsgServerAddrReceived"},
                                          {59, "MsgAssetBasicInfo"},
                                          {65, "MsgAckReply"},
                                          {70, "MsgReplayRequestResult"},
                                          {71, "MsgReplayActionResult"},
                                          {72, "MsgReplayStatusResult"},
                                          {79, "MsgReplayRoomResult"},
                                          {88, "MsgRequestAssetMomentPrice"}};
  // The names are sought in three steps: 82 is found among the handled messages, 65 in the table
  // above, and 200 in neither, so the base class is asked. The empty default of CodeToName is what
  // marks a number as not found.
  if (const TMessage* const message = FindMessage(id)) return std::string(message->strName);
  const std::string name = CodeToName(kOthers, id, "");
  return name.empty() ? TLumeranClientProcessor::GetMessageName(id) : name;
}

}  // namespace kestro
