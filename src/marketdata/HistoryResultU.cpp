/*
 * Takes the packets of an answer from the server, builds a page of items from them and either asks
 * for the next older batch or hands the result over. ProcessResult leads: it inflates a packet,
 * reads its header, lets m_Questions tell which question it answers and puts the items into that
 * THistory. The last packet takes the history out of its place. FinishAnswer then queues it again
 * with an earlier end or passes it to HandOver. Timer and patience are shared by all requests, so
 * packets that nobody waits for count as signs of work too.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <tuple>
#include <type_traits>
#include <utility>

#include "api/ConnectorSenderU.h"
#include "calc/IDataManager.h"
#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/HistoryRequestsU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranPayloadsU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "pages/DataSerieHistoryU.h"
#include "reference/ExchangeManagerU.h"

// What becomes of the answers to requests for histories.
namespace kestro {
namespace {

constexpr std::string_view kMethod = "TLumeranClientRTProcessor.ProcessDataSerieHistoryResult";
constexpr int32_t kMostOfLastBatch = 50;  // an answer with so few items is the last one
// Counted from the end of lstBatches. As a history is fetched backwards, these are the two
// received last, which are the oldest in time.
constexpr size_t kBatchesInMemory = 2;

// The place of an item, ready to be compared a million times.
struct TKey {
  // The order of the two fields matters: the defaulted comparison goes by time first and by number
  // only within the same millisecond.
  int64_t nTime;
  uint32_t nNumber;

  // Converts the date once, so that comparing needs integers only and differences below a
  // millisecond do not count.
  explicit TKey(const TQuoteIdentifier& quote)
      : nTime(TItemTime(quote.dtDate).WholeMilliseconds()), nNumber(quote.nQuoteNumber) {}
  auto operator<=>(const TKey&) const = default;
};

template <class Item>
std::string ShortText(const Item& item) {
  if constexpr (std::is_same_v<Item, IntraSignal>) {
    return item.ToStringShort();
  } else {
    return TQuoteIdentifier{item.dtDate, item.nQuoteNumber}.ToString();
  }
}

// Needs at least one stored item, as Last() is dereferenced. TIntake asks for it only after it has
// found Count() to be other than 0.
template <class Item>
std::string StoredText(TPageDataSerie& answer) {
  if constexpr (std::is_same_v<Item, IntraSignal>) {
    return static_cast<const IntraSignal*>(answer.Last())->ToStringShort();
  } else {
    return answer.LastQuoteID().ToString();
  }
}

// Only the branch for the item's type is instantiated, so a type needs just the number field that
// it is read by here.
template <class Item>
TQuoteIdentifier KeyOf(const Item& item) {
  if constexpr (std::is_same_v<Item, IntraSignal>) {
    return {item.dtDate, item.nTradeNumber};
  } else {
    return {item.dtDate, item.nQuoteNumber};
  }
}

// Puts the items of one packet behind those that came before.
class TIntake final {
 public:
  // The begin has number 0, so items at the very time of the begin are wanted whatever their
  // number. The newest key starts from what earlier packets stored; with an empty page it is not
  // looked at. The counter belongs to the history and therefore goes on from packet to packet and
  // from batch to batch.
  TIntake(const DataSerieRequest& request, TPageDataSerie& answer, int64_t& nDeleted)
      : m_Begin({request.qidBegin.dtDate, 0}),
        m_End(LastWanted(request)),
        m_Answer(answer),
        m_Newest(answer.LastQuoteID()),
        m_nDeleted(nDeleted) {}

  // The item type is deduced from the read function, so the caller picks both with one argument.
  // What is already stored is never reordered: an item is either put behind the newest one or left
  // out.
  template <class Item>
  void StoreItems(TBinaryReader& reader, Item (&read)(TBinaryReader&)) {
    // A single byte left over is not taken for the beginning of an item.
    while (reader.Remaining() > 1) {
      const Item item = read(reader);
      const TQuoteIdentifier quote = KeyOf(item);
      const TKey key(quote);
      const bool isInside = m_Begin <= key && key <= m_End;
      // Must be strictly newer, so duplicates are dropped too. With number 7 stored last, 7 and 6
      // of the same millisecond are refused and 8 is added.
      if (isInside && (m_Answer.Count() == 0 || key > m_Newest)) {
        // The newest key moves only when the page has taken the item; a negative result leaves it
        // as it was.
        if (m_Answer.Add(&item) >= 0) m_Newest = key;
      } else if (isInside && ++m_nDeleted < kMostLines) {
        // Each refused item inside the range is counted, but only the first nine are logged, as
        // the counter is raised before it is compared with 10.
        Refuse(StoredText<Item>(m_Answer) + " >= " + ShortText(item));
      }
      // Items outside the range are left out of first and last, except for IntraSignal, where they
      // still take part in the check of the packet's order.
      if (!isInside && !std::is_same_v<Item, IntraSignal>) continue;
      if (!qidFirst) qidFirst = quote;
      qidLast = quote;
    }
  }

  // The trades at one price each, by their prices.
  void StoreVolumes(TBinaryReader& reader, TDateTime today) {
    // Prices must rise strictly, also across packets, as the comparison is with the last item of
    // the page. There is no check of the range here, refusals are not counted, and qidFirst and
    // qidLast stay empty, so the order checks by date do not apply.
    while (reader.Remaining() > 1) {
      VolumeQuoteRec item = ReadVolumeQuoteHistoryItem(reader);
      item.dtDate = today;
      const auto* const before = static_cast<const VolumeQuoteRec*>(m_Answer.Last());
      if (before && !(item.dPrice > before->dPrice)) {
        Refuse(VolumeQuoteItemToStringShort(item));
      } else {
        m_Answer.Add(&item);
      }
    }
  }

  // Includes refused items, so that a packet in the wrong order can be noticed although its items
  // were not stored.
  std::optional<TQuoteIdentifier> qidFirst, qidLast;  // of what was received

 private:
  static constexpr int64_t kMostLines = 10;

  void Refuse(const std::string& text) const {
    LogError(std::string(kMethod) + ": " + m_Answer.DataSerieID().ToString() + " Deleted Quote" + text);
  }

  const TKey m_Begin, m_End;
  TPageDataSerie& m_Answer;
  TKey m_Newest;
  int64_t& m_nDeleted;
};

// Both texts have eight characters, which keeps the log lines aligned.
std::string_view KindText(const DataSerieRequest& request) {
  return request.ThreadID ? "Checksum" : "History ";
}

bool IsOnReplay(const TDataSerieIdentifier& serie) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(serie.AssetID.nBolsa);
}

}  // namespace

void THistoryRequests::ProcessResult(std::string_view packed, bool bLastPacket) {
  // In ns, thus 100 ms.
  constexpr int64_t kSlow = 100'000'000;
  const int64_t start = HighResNowNs();
  // Leaves before anything is inflated, and without restarting the timer.
  if (m_Questions.Empty()) {
    if (bLastPacket) m_Line.LogRequest(std::string(kMethod) + " : [Error:LastRequestTimeOut]");
    return;
  }
  // What cannot be inflated becomes an empty reader and is treated like a packet without a header.
  // The reader looks into block, which therefore has to outlive it.
  const std::optional<std::string> block = Inflate(packed);
  TBinaryReader reader(block ? std::string_view(*block) : std::string_view());
  TPacket packet;
  THistoryQuestions::TAnswered answered;
  THistory* history = nullptr;
  try {
    packet = ReadPacket(reader);
    // An nID of 0 means that no question fits; FindHistory then gives null. BeginAnswer must come
    // before the items are stored, as it throws away what an earlier attempt left.
    answered = m_Questions.Receive(packet.DataSerieID, packet.qidFirst, bLastPacket);
    history = FindHistory(answered.nID);
    if (answered.bBegins) BeginAnswer(history);
    if (history) StoreItems(*history, packet, reader);
  } catch (...) {
    // The connection ends now. What is asked for again and damaged each time must not end it for ever.
    if (m_RequestDataSerieHistory) ++m_RequestDataSerieHistory->nDamages;
    throw;
  }
  if (bLastPacket && history) {
    // The history leaves its place first, because FinishAnswer may queue it again. The pointer
    // must not be used after this.
    FinishAnswer(TakeHistory(history), packet);
  } else if (bLastPacket && answered.nID != 0) {
    m_Line.LogRequest(std::string(kMethod) + " : Late answer : " + packet.DataSerieID.ToString());
  } else if (bLastPacket && m_RequestDataSerieHistory) {
    m_Line.LogRequest(fmt::format("{} : [Error:LastHistoryWrong] : Exptected: {} Received: {}", kMethod,
                                  m_RequestDataSerieHistory->Request.DataSerieID.ToString(),
                                  packet.DataSerieID.ToString()));
  } else if (bLastPacket) {
    m_Line.LogRequest(std::string(kMethod) + " : [Error:LastRequestTimeOut]");
  }
  // After a late answer another request may still be under way; then nothing new is sent.
  if (!m_RequestDataSerieHistory && bLastPacket) SendRequestDataSerie();
  // Stands behind the storing of the items, so that our own work is not taken for silence of the
  // server when BeginAnswer measures from m_nLastSign.
  NoteSign();
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow)
    m_Line.LogRequestTime(std::string(kMethod) + " : ", elapsed);
}

void THistoryRequests::NoteSign() {
  m_nLastSign = HighResNowNs();
  m_tmrDataSerieTimer.Restart();
}

// Waits twice as long as was needed, but at least AnswerTime and at most twelve times that. With
// 25 s, a need of 20 s gives 40 s, 3 s gives 25 s and 200 s gives 300 s. AnswerTime must not be
// negative, or the bounds for std::clamp would be the wrong way round.
void THistoryRequests::SetPatience(int64_t nNeeded) {
  constexpr int64_t kMostTimes = 12;
  const int64_t least = AnswerTime.load().count();
  m_tmrDataSerieTimer.SetInterval(
      static_cast<uint32_t>(std::clamp(2 * nNeeded / 1'000'000, least, kMostTimes * least)));
}

THistoryRequests::THistory* THistoryRequests::FindHistory(int64_t nQuestion) {
  const auto isIt = [nQuestion](const THistory& history) { return history.nQuestion == nQuestion; };
  // Histories that have not been asked for carry 0 as well; without this line the first of them
  // would be found.
  if (nQuestion == 0) return nullptr;
  if (m_RequestDataSerieHistory && isIt(*m_RequestDataSerieHistory)) return &*m_RequestDataSerieHistory;
  // The pointer leads into a vector and holds only until that list changes.
  for (THistories* const histories : {&m_lstHistoryDataSeries, &m_lstTimeoutedRequests}) {
    const auto found = std::ranges::find_if(*histories, isIt);
    if (found != histories->end()) return &*found;
  }
  return nullptr;
}

// Finds the emptied entry by its address, not by its contents, which have been moved away. The
// history may be under way, waiting to be asked again or given up, and is removed from whichever
// place holds it.
THistoryRequests::THistory THistoryRequests::TakeHistory(THistory* history) {
  THistory taken = std::move(*history);
  // The question is answered, so a further packet for it must not find this history once it is
  // queued again.
  taken.nQuestion = 0;
  const auto isIt = [history](const THistory& other) { return &other == history; };
  if (m_RequestDataSerieHistory && isIt(*m_RequestDataSerieHistory)) {
    m_RequestDataSerieHistory.reset();
  } else if (std::erase_if(m_lstHistoryDataSeries, isIt) == 0) {
    std::erase_if(m_lstTimeoutedRequests, isIt);
  }
  return taken;
}

void THistoryRequests::BeginAnswer(THistory* history) {
  // Has to run before ProcessResult notes the new sign, or the time measured would be next to
  // nothing. It is done even when nobody waits for the answer.
  SetPatience(HighResNowNs() - m_nLastSign);  // it may need as long for the next one
  if (!history) return;
  // The server starts from the beginning, so a half answer from before would make the repeated
  // items look like duplicates.
  history->Answer.reset();
  if (!m_RequestDataSerieHistory || history != &*m_RequestDataSerieHistory)
    m_Line.LogRequest(std::string(kMethod) + ": Receiving timeouted request | " +
                      history->Request.ToString());
}

// The fields must be read in exactly this order, as each read moves the reader on. Afterwards it
// stands at the first item.
THistoryRequests::TPacket THistoryRequests::ReadPacket(TBinaryReader& reader) {
  TPacket packet;
  TDataSerieIdentifier& serie = packet.DataSerieID;
  packet.nExpected = reader.ReadInteger();
  serie.Level = static_cast<TDataSerieLevel>(reader.ReadByte());
  serie.Offset = reader.ReadInteger();
  serie.Factor = reader.ReadInteger();
  packet.DataType = static_cast<TDataSerieDataType>(reader.ReadByte());
  serie.AssetID.nBolsa = reader.ReadByte();
  // The inner read gives the length, one byte, so a ticker has at most 255 bytes.
  serie.AssetID.strTicker = TextFromBytes(reader.ReadBytes(reader.ReadByte()));
  packet.qidLastTrade.dtDate = reader.ReadDouble();
  packet.qidLastTrade.nQuoteNumber = reader.ReadCardinal();
  const TLumeranManager* const lumeran = g_LumeranManager;
  // Done before the identifier is compared with what was asked for. Without a manager it stays as
  // received.
  if (lumeran && IsOnReplay(serie)) serie.AssetID = lumeran->TranslateAssetID(serie.AssetID);
  // Eight bytes for the date and four for the number.
  constexpr size_t kDateAndNumber = 12;
  if (packet.DataType != TDataSerieDataType::dstVolumeQuote && reader.Remaining() >= kDateAndNumber) {
    // Reads ahead in a copy, so that the first item is still there for StoreItems.
    TBinaryReader item = reader;
    packet.qidFirst.emplace().dtDate = item.ReadDouble();
    // Daily items are identified by their date alone here; the number keeps its default.
    if (packet.DataType != TDataSerieDataType::dstDaily) packet.qidFirst->nQuoteNumber = item.ReadCardinal();
  }
  return packet;
}

void THistoryRequests::StoreItems(THistory& history, const TPacket& packet, TBinaryReader& reader) {
  const DataSerieRequest& request = history.Request;
  const TDataSerieIdentifier& id = request.DataSerieID;
  const std::string serie = id.ToString();
  // Each batch has its own page, made with its first packet; the log line is written for the first
  // batch only.
  if (!history.Answer) {
    if (!IsBatched(request) || request.lstBatches->empty()) {
      m_Line.LogRequest(fmt::format("{} : First Packet : {} History {} Candles: {}", kMethod,
                                    request.ThreadID ? "Checksum" : "Normal", serie, packet.nExpected));
    }
    history.Answer = std::make_unique<TPageDataSerie>(id, "", nullptr, false, IsBatched(request));
  }
  if (reader.Remaining() == 0 && packet.nExpected > 0) ++history.nEmptyPackages;

  // Both are taken before the intake, which changes the last item of the page.
  const TQuoteIdentifier previous = history.Answer->LastQuoteID();
  const bool wasEmpty = history.Answer->Count() == 0;
  TIntake intake(request, *history.Answer, history.nDeletedCotations);
  if (reader.Remaining() > 1) {
    // The type of the packet and that of the series must agree, since the type decides how the
    // bytes are read and what is put into the page. Otherwise nothing is stored and the exception
    // goes through ProcessResult.
    if (packet.DataType == TDataSerieDataType::dstTrade && id.IsTradeSerie()) {
      intake.StoreItems(reader, ReadTradeHistoryItem);
    } else if (packet.DataType == TDataSerieDataType::dstDaily && id.HasCandleItems()) {
      intake.StoreItems(reader, ReadDailyHistoryItem);
    } else if (packet.DataType == TDataSerieDataType::dstQuote && id.HasCandleItems()) {
      intake.StoreItems(reader, ReadQuoteHistoryItem);
    } else if (packet.DataType == TDataSerieDataType::dstPriceAction &&
               id.Level == TDataSerieLevel::PriceAction) {
      intake.StoreItems(reader, ReadPriceActionHistoryItem);
    } else if (packet.DataType == TDataSerieDataType::dstVolumeQuote && id.IsVolumeSerie()) {
      intake.StoreVolumes(reader, DatePartOf(m_Line.ServerDateTime()));
    } else {
      throw EStreamError("A history of other items than " + serie + " has");
    }
  }

  const auto& [first, last] = std::tie(intake.qidFirst, intake.qidLast);
  // Looks only at the two ends of the packet and only reports; the items in the wrong order were
  // already refused one by one.
  if (first && *first > *last) {
    m_Line.LogRequest(fmt::format("{}: [Error] Server DataSerie Scrambled {} | First: {} - Last: {}", kMethod,
                                  serie, first->ToString(), last->ToString()));
    SendStatistic(TStatisticType::stLumeranPacketError, serie, "Scrambled");
  } else if (first && !wasEmpty && previous > *first) {
    m_Line.LogRequest(
        fmt::format("{}: [Error] Server DataSerie Out of Order {} | Previous: {} - Received: {}", kMethod,
                    serie, previous.ToString(), first->ToString()));
    SendStatistic(TStatisticType::stLumeranPacketError, serie, "OutOfOrder");
  }
  ReportProgress(history, PercentOf(history, packet.nExpected));
}

// 100 is said behind the last item, by whoever hands the items over.
int32_t THistoryRequests::PercentOf(const THistory& history, int32_t nExpected) {
  constexpr double kMost = 99;
  const DataSerieRequest& request = history.Request;
  TPageDataSerie& answer = *history.Answer;
  double done = answer.Count(), total = nExpected;
  // Measured in time, not in items, as the number of items in later batches is unknown. With 8
  // days in total, a batch that ends 4 days after the begin and has brought 2 of them leaves 2
  // missing, so 75 percent. An end without a date means now.
  if (IsBatched(request)) {
    // What lies between the end of this batch and the end of the whole is there already.
    const TDateTime end = request.qidEnd.dtDate > 0 ? request.qidEnd.dtDate : Now();
    const TDateTime missing = end - request.qidBegin.dtDate;
    const TDateTime received = answer.LastQuoteID().dtDate - answer.FirstQuoteID().dtDate;
    total = static_cast<double>(request.nBatchesTotalProgress);
    done = total - (missing - received) * 86'400'000;
  }
  // A total of 0 gives 0 instead of a division by it.
  return total <= 0 ? 0 : static_cast<int32_t>(std::clamp(std::floor(done / total * 100), 0.0, kMost));
}

void THistoryRequests::LogDownload(const THistory& history) const {
  const DataSerieRequest& request = history.Request;
  TPageDataSerie& answer = *history.Answer;
  const std::string serie = request.DataSerieID.ToString();
  std::string text = "TLumeranClientRTProcessor: " + std::string(KindText(request));
  if (IsBatched(request)) {
    // The current batch is not in lstBatches yet, as FinishAnswer appends it after logging, so it
    // is counted apart.
    int64_t total = answer.Count();
    for (const auto& batch : *request.lstBatches) total += batch->Count();
    text += fmt::format("(Batches) : {} Total Count: {} Batch Count:", serie, total);
  } else {
    text += " : " + serie + " Count:";
  }
  text += fmt::format("{} Del:{}", answer.Count(), history.nDeletedCotations);
  if (answer.Count() > 0) {
    text += fmt::format(" [{} - {}] LastClose:{}", answer.FirstQuoteID().ToString(),
                        answer.LastQuoteID().ToString(),
                        request.DataSerieID.GetItemClose({answer.Last(), answer.ItemSize()}));
  }
  const char* const gap = IsBatched(request) && answer.Count() > 0 ? " " : "";
  LogServerDownload(text + fmt::format(" EmptyCount:{}{}", gap, history.nEmptyPackages),
                    HighResNowNs() - history.nStart);
}

void THistoryRequests::FreeMemory(const DataSerieRequest& request, size_t kept) {
  if (!IsBatched(request)) return;
  const auto& batches = *request.lstBatches;
  // Adds instead of subtracting, because size() - kept would wrap round with fewer batches than
  // kept. Of five batches with two kept, the first three are released.
  for (size_t index = 0; index + kept < batches.size(); ++index) {
    batches[index]->SaveToFile();
    batches[index]->ReleaseMemory(true);
  }
}

void THistoryRequests::FinishAnswer(THistory history, const TPacket& packet) {
  constexpr int64_t kMostEmpty = 5;
  DataSerieRequest& request = history.Request;
  TPageDataSerie& answer = *history.Answer;
  const std::string serie = request.DataSerieID.ToString();
  LogDownload(history);
  if (history.nDeletedCotations > 0 || history.nEmptyPackages > kMostEmpty) {
    SendStatistic(TStatisticType::stDataSerieErrors, serie, std::to_string(history.nDeletedCotations),
                  std::to_string(history.nEmptyPackages));
  }
  // A copy, as the page moves into lstBatches below while its first item still decides where the
  // next batch ends.
  const TQuoteIdentifier first = answer.FirstQuoteID();
  // Some of its packets may have come before the request was repeated.
  const int32_t size = std::max(answer.Count(), packet.nExpected);
  // Goes on only while something is missing before the first item. With 50 items it is the last
  // batch, with 51 it is not; an empty answer ends the history too.
  const bool more =
      IsBatched(request) && answer.Count() > 0 && size > kMostOfLastBatch && request.qidBegin < first;
  if (IsBatched(request)) {
    // From here on history.Answer is null, and a batched history is handed over with its items in
    // lstBatches.
    request.lstBatches->push_back(std::move(history.Answer));
    FreeMemory(request, kBatchesInMemory);
  }
  if (more) {
    history.nFailures = history.nDamages = 0;
    const int64_t now = HighResNowNs();
    // Adds the time since nStart and sets nStart to now in one step, so that no time is counted
    // twice.
    history.nHad += now - std::exchange(history.nStart, now);  // it waits again
    // With a turn of 4 s, two batches of 1.5 s leave the history in its turn; a third makes 4.5 s
    // and sends it behind the others.
    if (history.nHad >= std::chrono::nanoseconds(Turn.load()).count()) history.EndTurn(now);
    // Ends just before the oldest item received, so the next batch does not bring it again.
    request.qidEnd = first.Prior();
    return AddRequestToQueue(std::move(history));
  }
  m_Line.LogRequest(request.ThreadID
                        ? fmt::format("{} :  Last Packet : Checksum History {}", kMethod, serie)
                        : fmt::format("{} :  Last Packet : Normal History {} Candles: {} More=False", kMethod,
                                      serie, packet.nExpected));
  request.dtLastTrade = packet.qidLastTrade.dtDate;
  request.nLastTrade = packet.qidLastTrade.nQuoteNumber;
  HandOver(std::move(history), false);
}

// The receiver is chosen in order: the thread that asked, then the host, then the data manager.
// The serie is copied first because the request is moved away before the replay check.
void THistoryRequests::HandOver(THistory history, bool bPartial) {
  constexpr int64_t kComplete = 100;
  DataSerieRequest& request = history.Request;
  const TDataSerieIdentifier serie = request.DataSerieID;
  std::shared_ptr<TPageDataSerie> answer = std::move(history.Answer);
  // Whoever gets a history without batches gets an empty page rather than null.
  if (!answer && !IsBatched(request)) answer = std::make_shared<TPageDataSerie>(serie);
  if (const platform::ThreadId checker = request.ThreadID) {
    std::unique_ptr<DataSerieHistorySignal> day;  // nothing can be compared with a part of one
    if (!bPartial) day = std::make_unique<DataSerieHistorySignal>(std::move(request), std::move(answer));
    // Posted even without a day, so that the waiting thread learns that its request is over.
    SafePostThreadMessage(checker, WM_CHECK_ASSET_FIX_RESULT, std::move(day));
    return;
  }
  if (IConnectorSender* const host = g_ConnectorSender) {
    host->AddQuoteHistorySafe({std::move(request), std::move(answer)});
  } else if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddDataSerieHistorySafe(std::move(request), std::move(answer), bPartial);
  }
  if (IsOnReplay(serie)) {
    // This is the 100 that PercentOf holds back, sent after the items have been passed on.
    SafePostMessage(g_ReplayManagerHandle, WM_DOWNLOADED_INTRA_REPLAY_PROGRESS,
                    std::make_unique<TAssetIdentifier>(serie.AssetID), kComplete);
  }
}

}  // namespace kestro
