/*
 * Corrects stored series one day, or one year, at a time, working on the front of m_lstPendingFix.
 * HandleDataSerieFix asks for the first day listed, and the answer comes back as a message.
 * CleanAnswer brings it into strict order, which TComparison needs to walk it alongside the stored
 * items. Counts and cleaned pages gather in the series' Result while EndDay takes off one day
 * after another. After the last day the Result goes to the data manager in one piece, and EndFix
 * turns to the next series or back to the checks.
 */
#include <fmt/format.h>

#include <utility>

#include "calc/IDataManager.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "pages/DataSerieFolderU.h"
#include "records/SerieValues.h"
#include "series/DataCheckerDaemonU.h"
#include "series/DataSerieUtilsU.h"
#include "series/SerieChecksumU.h"

// Days of a series that differ from the server's: each is fetched and compared item by item, and what is
// right goes to the calculation thread.
namespace kestro {
namespace {

void TraceTradeDifference(const IntraSignal& server, const IntraSignal& local, std::string_view labelServer,
                          std::string_view labelLocal) {
  // Logs a field only where the two values differ. Callers widen each value to int64_t or double,
  // which selects the branch; whole numbers are subtracted with wrapping, as a plain signed
  // overflow would be undefined.
  const auto field = [&](std::string_view format, auto a, auto b) {
    if (a == b) return;
    if constexpr (std::is_same_v<decltype(a), int64_t>) {
      LogChecksum(Format(format, labelServer, a, b, labelLocal, SubtractWrapping(a, b)));
    } else {
      LogChecksum(Format(format, labelServer, a, b, labelLocal, a - b));
    }
  };
  const TDateTime date = server.dtDate, localDate = local.dtDate;
  const uint32_t number = server.nTradeNumber, localNumber = local.nTradeNumber;
  // The same date and number identify the same trade, so one line names it; otherwise both are
  // shown side by side.
  if (date == localDate && number == localNumber) {
    LogChecksum("  Trade: " + TQuoteIdentifier{date, number}.ToString());
  } else {
    LogChecksum(Format("    dtDate      : [%s] %18s.%3d <> %-18s.%3d [%s]", labelServer, DateTimeToStr(date),
                       MillisecondOfTime(date), DateTimeToStr(localDate), MillisecondOfTime(localDate),
                       labelLocal));
    LogChecksum(
        Format("    nTradeNumber: [%s] %22d <> %-22d [%s]", labelServer, number, localNumber, labelLocal));
  }
  field("    dPrice     : [%s] %22.8f <> %-22.8f [%s] | Diff %.8f", double{server.dPrice},
        double{local.dPrice});
  field("    nQtd       : [%s] %22d <> %-22d [%s] | Diff %d", int64_t{server.nQtd}, int64_t{local.nQtd});
  field("    sVol       : [%s] %22.8f <> %-22.8f [%s] | Diff %.8f", double{server.sVol}, double{local.sVol});
  field("    nBuyAgent  : [%s] %22d <> %-22d [%s]", int64_t{server.nBuyAgent}, int64_t{local.nBuyAgent});
  field("    nSellAgent : [%s] %22d <> %-22d [%s]", int64_t{server.nSellAgent}, int64_t{local.nSellAgent});
  field("    TradeType  : [%s] %22d <> %-22d [%s]", static_cast<int64_t>(server.TradeType),
        static_cast<int64_t>(local.TradeType));
}

// The pointers carry no type, so id must be that of the series both items come from: it alone
// decides which layout they are read as.
void TraceDifference(const TDataSerieIdentifier& id, const void* server, const void* local) {
  constexpr std::string_view kServer = "server", kLocal = "local";
  if (id.IsTradeSerie()) {
    TraceTradeDifference(*static_cast<const IntraSignal*>(server), *static_cast<const IntraSignal*>(local),
                         kServer, kLocal);
  } else if (id.Level == TDataSerieLevel::PriceAction) {
    WriteDifferenceBetweenPriceActions(*static_cast<const PriceActionRec*>(server),
                                       *static_cast<const PriceActionRec*>(local), kServer, kLocal);
  } else {
    WriteDifferenceBetweenQuotes(ReadSerieItem(id, server), ReadSerieItem(id, local), kServer, kLocal);
  }
}

std::string ItemText(const TDataSerieIdentifier& id, const void* item) {
  if (id.IsTradeSerie()) return static_cast<const IntraSignal*>(item)->ToStringShort();
  if (id.Level == TDataSerieLevel::PriceAction)
    return PriceActionItemToStringShort(*static_cast<const PriceActionRec*>(item));
  return ReadSerieItem(id, item).ToStringShort();
}

// What belongs to the day (the year), in order. Of items that do not go on from each other the later one is
// right.
std::shared_ptr<TPageDataSerie> CleanAnswer(TPageDataSerie& server, TDateTime group) {
  constexpr std::string_view kMethod = "TDataCheckerDaemon.HandleDataSerieFixResult(";
  const TDataSerieIdentifier& id = server.DataSerieID();
  auto items = std::make_shared<TPageDataSerie>(id);
  server.TakeItems([&](const void* data) {
    const TQuoteIdentifier item = ReadSerieItem(id, data).QuoteID();
    // Items of another day or year are logged and skipped, so the comparison sees one group only.
    if (CheckGroupOf(id, item.dtDate) != group) {
      return LogChecksum(fmt::format("{}{}) Data Diferente: Ref:{} Invalida: {}", kMethod, id.ToString(),
                                     DateToLogString(group), DateTimeMsToLogString(item.dtDate)));
    }
    // Keeps the result strictly ascending. From 5, 7, 6 the 7 is removed when 6 arrives, leaving
    // 5, 6; of two items with the same ID the second stays.
    while (items->Count() > 0 && items->LastQuoteID() >= item) {
      LogChecksum(fmt::format("{}{}) Trade invalido servidor: {}", kMethod, id.ToString(),
                              DateTimeMsToLogString(item.dtDate)));
      LogChecksum(fmt::format("{}Data1:{}", kMethod, ItemText(id, data)));
      LogChecksum(fmt::format("{}Data2:{}", kMethod, ItemText(id, items->Last())));
      items->Delete(items->Count() - 1);
    }
    items->Add(data);
  });
  return items;
}

// Counts how the stored items of a day (a year) differ from the server's, and remembers where.
class TComparison final {
 public:
  TComparison(const TDataSerieIdentifier& id, TPageDataSerie& server, const TQuoteIdentifier& qidRef)
      : m_ID(id), m_Server(server), m_qidRef(qidRef) {}

  // One step of a merge, so stored items must come in ascending order. With old items 1, 2, 4 on
  // the server and 1, 3, 4 stored, the 1 matches, 3 first counts 2 as missing and then itself as
  // extra, and 4 is compared with 4. That gives nAdd 1, nDel 1 and a range from 2 to 3.
  void AddLocal(const void* data) {
    const TQuoteIdentifier item = ReadSerieItem(m_ID, data).QuoteID();
    while (HasServerItem() && m_Server.GetQuoteID(m_nNext) < item) {
      AddMissing(IsOld(m_Server.GetQuoteID(m_nNext)) ? "Missing1" : "Missing2");
    }
    if (!HasServerItem() || item < m_Server.GetQuoteID(m_nNext)) {
      // The counter rises for every item, but only the first fifteen are logged; the traces of
      // edits stop after ten in the same way.
      if (nDel++ < kLogged) Log(HasServerItem() ? "Extra1" : "Extra2", item);
      return Extend(item);
    }
    // Both have the same ID here. The server's item is used up before the contents are compared,
    // so the next stored item meets the next one.
    const TSerieItem theirs(m_Server.GetItem(m_nNext++), m_ID.GetItemSize());
    // An item of today behind the reference may differ without being counted as an edit.
    if (!IsOld(item) || m_ID.ItemsEqual(theirs, {data, theirs.Size()})) return;
    if (nEdit++ < kTraced) TraceDifference(m_ID, theirs.Data(), data);
    Extend(item);
  }
  // What the server has behind the last stored item. Of today, that came while both were counted.
  void End() {
    // Must run once after the last AddLocal, or the server's remaining items would go uncounted.
    // Without stored items, this loop goes through the whole answer.
    while (HasServerItem()) {
      if (IsOld(m_Server.GetQuoteID(m_nNext))) {
        AddMissing("Missing3");
      } else {
        ++m_nNext;
      }
    }
  }

  int32_t nAdd = 0, nEdit = 0, nDel = 0;
  TQuoteIdentifier qidFrom = TQuoteIdentifier::Empty(), qidTo = TQuoteIdentifier::Empty();

 private:
  static constexpr int32_t kLogged = 15, kTraced = 10;

  bool HasServerItem() const { return m_nNext < m_Server.Count(); }
  // Whether it was there when the checksums were made.
  bool IsOld(const TQuoteIdentifier& item) const {
    // Items before today always count as old. With a reference at today's 14:00, an item of 13:59
    // is old and one of 14:01 is not; a reference without a date makes all of them old.
    return item.dtDate < CurrentDate() || item <= m_qidRef || m_qidRef.dtDate == 0;
  }
  void AddMissing(std::string_view kind) {
    const TQuoteIdentifier item = m_Server.GetQuoteID(m_nNext++);
    if (nAdd++ < kLogged) Log(kind, item);
    // A newer item found between stored ones is counted in nAdd but does not widen the range.
    if (IsOld(item)) Extend(item);
  }
  void Extend(const TQuoteIdentifier& item) {
    // The first difference sets both ends and later ones move only qidTo, which is enough because
    // differences arrive in ascending order.
    if (qidFrom == TQuoteIdentifier::Empty()) qidFrom = item;
    qidTo = item;
  }
  void Log(std::string_view kind, const TQuoteIdentifier& item) const {
    LogChecksum(fmt::format("TDataCheckerDaemon.FixDataSerieChecksum({}) {}: {}", m_ID.ToString(), kind,
                            item.ToString()));
  }

  // Held by reference, so the ID and the server's page must outlive the comparison.
  const TDataSerieIdentifier& m_ID;
  TPageDataSerie& m_Server;
  const TQuoteIdentifier m_qidRef;
  int32_t m_nNext = 0;  // of the server's items
};

}  // namespace

// Needs a front series with at least one day left. EndDay keeps to this by removing a series as
// soon as its list of days is empty.
void TDataCheckerDaemon::HandleDataSerieFix() {
  const AssetCheckResult& check = m_lstPendingFix.front().Check;
  const TDataSerieIdentifier& id = check.DataSerieID;
  const DataSerieCheckDay& day = check.lstFix.front();
  TDateTime start = day.dtDate, end = DayEndOfDate(start);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // An empty answer is posted instead, so this case takes the same path as a real one and every
  // stored item of the day counts as extra. Posting also keeps EndDay and this method from calling
  // each other ever deeper.
  if (check.bServerEmpty || day.bPriorToFirstTrade) {  // the server has nothing to send
    SafePostThreadMessage(m_Thread.Id(), WM_CHECK_ASSET_FIX_RESULT,
                          std::make_unique<DataSerieHistorySignal>(DataSerieRequest{.DataSerieID = id},
                                                                   std::make_shared<TPageDataSerie>(id)));
  } else if (dataFeed) {
    // Series of a day or longer are fetched by the year: 10 May 2023 becomes 1 January 2023 to 1
    // January 2024.
    if (IsDayOrLongerLevel(id.Level)) {
      start = YearStartOfDate(start);
      end = MakeDateTime(YearOfDate(start) + 1, 1, 1);
    }
    dataFeed->RequestDataSerieChecksumFix(id, start, end, m_Thread.Id());
  }
  LogChecksum(fmt::format(
      "TDataCheckerDaemon.HandleDataSerieFix: {} Size={} dtStart={} dtEnd={} bServerEmpty={}", id.ToString(),
      check.lstFix.size(), DateToLogString(start), DateToLogString(end), BoolToText(check.bServerEmpty)));
}

// Without an answer the day stays as it is.
void TDataCheckerDaemon::HandleDataSerieFixResult(std::unique_ptr<DataSerieHistorySignal> answer) {
  constexpr std::string_view kMethod = "TDataCheckerDaemon.HandleDataSerieFixResult";
  constexpr int64_t kReported = 100;
  // Reached when an answer finds no series left to correct, for instance after a clear. A total of
  // 100 changes is kept, one of 101 is reported and starts again at zero.
  if (m_lstPendingFix.empty()) {
    LogChecksum(fmt::format("{}: Empty", kMethod));
    if (m_QuotesChanged <= kReported) return;
    return SendStatistic(TStatisticType::stChecksum, "0", "change",
                         std::to_string(std::exchange(m_QuotesChanged, 0)));
  }
  TFix& fix = m_lstPendingFix.front();
  const std::string serie = fix.Check.DataSerieID.ToString();
  // No signal means that the server did not answer in time; the day is given up and EndDay goes
  // on.
  if (!answer) {
    LogChecksum("TDataCheckerDaemon.HandleChecksumTimeout: [ERROR] Server timeout: " + serie);
    SendStatistic(TStatisticType::stChecksumTimeout, serie);
  } else if (answer->Request.DataSerieID != fix.Check.DataSerieID) {
    // Returns without EndDay, because the day under way still waits for its own answer.
    return LogChecksum(
        fmt::format("{}: Expected={} Received={}", kMethod, serie, answer->Request.DataSerieID.ToString()));
  } else {
    CallReported(this, fmt::format("{}: {} Error=", kMethod, serie),
                 [&] { FixDataSerieChecksum(fix, *answer->TakeWhole()); });
  }
  EndDay();
}

void TDataCheckerDaemon::FixDataSerieChecksum(TFix& fix, TPageDataSerie& server) const {
  constexpr std::string_view kMethod = "TDataCheckerDaemon.FixDataSerieChecksum  ";
  const int64_t start = HighResNowNs();
  const TDataSerieIdentifier& id = fix.Check.DataSerieID;
  const DataSerieCheckDay& day = fix.Check.lstFix.front();
  const TQuoteIdentifier& ref = day.qidLastLocal;
  const TDateTime group = CheckGroupOf(id, day.dtDate);
  // Taken before CleanAnswer, to tell an answer that was empty from one whose items were all
  // rejected.
  const bool isEmpty = server.Count() == 0;
  std::shared_ptr<TPageDataSerie> items = CleanAnswer(server, group);
  // If it were compared, each stored item of the day would count as extra.
  if (items->Count() == 0 && !isEmpty) return;  // an answer about other days says nothing of this one

  TComparison comparison(id, *items, ref);
  int64_t localCount = 0;
  const std::string path = GetSerieFolder(id.AssetID) + BuildDataSerieFileName(id, day.dtDate);
  // Without a file there are no local items, and End counts the server's old ones as missing.
  if (platform::FileExists(path)) {
    const TStoredItems stored(id, path);
    localCount = stored.Count();
    stored.Read(stored.IndexOf(group), [&](const void* data) {
      // Reading starts at the group's index, and the first item of another group ends it.
      if (CheckGroupOf(id, ReadSerieItem(id, data).dtDate) != group) return false;
      comparison.AddLocal(data);
      return true;
    });
  }
  comparison.End();
  // On quitting, the day is dropped before any count or page enters the Result.
  if (platform::QuitRequested()) return;

  const std::string text = fmt::format("{}{} | ", kMethod, id.ToString());
  LogChecksum(fmt::format("{}{} | Size: [Server] {} - {} [Local]", text, DateToLogString(day.dtDate),
                          items->Count(), localCount));
  LogChecksum(fmt::format("{}Add: {}   Edit: {}   Del: {}", text, comparison.nAdd, comparison.nEdit,
                          comparison.nDel));
  LogChecksum(fmt::format("{}From: {}   To: {}   Ref: {}", text, comparison.qidFrom.ToString(),
                          comparison.qidTo.ToString(), ref.ToString()),
              HighResNowNs() - start);
  // Created even if the day turns out equal, which lets EndDay tell a series without changes from
  // one where no day could be compared.
  if (!fix.Result) fix.Result = ChecksumResult{.DataSerieID = id};
  fix.Result->nAddQuote += comparison.nAdd;
  fix.Result->nEditQuote += comparison.nEdit;
  fix.Result->nDelQuote += comparison.nDel;
  if (comparison.nAdd + comparison.nEdit + comparison.nDel == 0) return;
  const bool isOfGroup = ref.dtDate != 0 && CheckGroupOf(id, ref.dtDate) == group;
  // The whole cleaned day is handed on, not just the items that differ; it may be empty if the
  // server has none. PageSeries and lstDates grow together, so an index means the same day in
  // both.
  fix.Result->PageSeries.push_back(std::move(items));
  // The last local item is used only if it lies in this day or year; otherwise the entry is made
  // from the date of the day.
  fix.Result->lstDates.push_back(isOfGroup ? ref : TQuoteIdentifier::FromDate(DatePartOf(day.dtDate)));
}

void TDataCheckerDaemon::EndDay() {
  TFix& fix = m_lstPendingFix.front();
  fix.Check.lstFix.erase(fix.Check.lstFix.begin());
  if (!fix.Check.lstFix.empty()) return HandleDataSerieFix();
  IDataManager* const dataManager = g_DataManager;
  if (fix.Result) {
    // The first addend is widened, so the whole sum is made in 64 bits.
    const int64_t changed = int64_t{fix.Result->nAddQuote} + fix.Result->nEditQuote + fix.Result->nDelQuote;
    m_QuotesChanged += changed;
    if (changed == 0)
      SendStatistic(TStatisticType::stChecksum, fix.Check.DataSerieID.ToString(), "nochange", "0");
    // The counts are read before this, since the Result is moved away here. Days that were equal
    // left no page, so a series with equal days only is not sent.
    if (!fix.Result->PageSeries.empty() && dataManager)
      dataManager->ChecksumDataSerieFixSafe(fix.Check.DataSerieID, std::move(*fix.Result));
  }
  // fix refers to this entry and must not be used afterwards.
  m_lstPendingFix.pop_front();
  EndFix();
}

// Corrections go before new checks. This is also where the check queue resumes after
// HandleDataSerieChecksumResult left it waiting for a correction.
void TDataCheckerDaemon::EndFix() {
  m_lstPendingFix.empty() ? HandleDataSerieChecksum() : HandleDataSerieFix();
}

}  // namespace kestro
