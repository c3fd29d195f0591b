/*
 * Finds out where the local files of a series differ from what the server has.
 * ComputeDataSerieChecksum() reads the files in turn and reduces them to one record per group, a
 * day or a year, with a count and a sum. CompareChecksums() walks these and the server's records
 * side by side and returns the groups to be fixed. Both take the group from CheckGroupOf(), so
 * that they cut at the same places.
 */
#include "series/SerieChecksumU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "core/BufferUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "pages/DataSerieFolderU.h"
#include "records/SerieValues.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr uint32_t kNotReadable = 1;  // as a checksum: the server has another one

// Of the bytes as they lie in memory.
template <class... Fields>
uint32_t ByteSum(Fields... fields) {
  // Each field is summed by itself, so padding in a record has no part in it. The sum wraps at 32
  // bits, and the type of an argument decides how many bytes count.
  return (BufferByteSum({reinterpret_cast<const char*>(&fields), sizeof fields}) + ...);
}

uint32_t ItemChecksum(const TDataSerieIdentifier& id, const void* item, bool bExcludeVolume) {
  if (id.IsTradeSerie()) {
    const IntraSignal trade = *static_cast<const IntraSignal*>(item);
    // The braces fix the width of each value: a field that grew wider would fail to compile
    // instead of changing the sum.
    return ByteSum(TDateTime{trade.dtDate}, uint32_t{trade.nTradeNumber}, double{trade.dPrice},
                   int64_t{trade.nQtd}, int32_t{trade.nBuyAgent}, int32_t{trade.nSellAgent},
                   TTradeType{trade.TradeType}) +
           (bExcludeVolume ? 0 : ByteSum(double{trade.sVol}));
  }
  const auto totals = [&](const auto& quote) {
    return ByteSum(quote.dtDate.value, quote.nQuoteNumber, quote.nQtd, quote.nNegocios, quote.nAgrQtdBuy,
                   quote.nAgrQtdSell, quote.nAgrNegBuy, quote.nAgrNegSell) +
           (bExcludeVolume ? 0 : ByteSum(quote.sVolume, quote.sAgrVolBuy, quote.sAgrVolSell));
  };
  // Has to come before the cast to QuoteRec, as these records have one price instead of four.
  if (id.Level == TDataSerieLevel::PriceAction) {
    const auto& action = *static_cast<const PriceActionRec*>(item);
    return totals(action) + ByteSum(action.dPrice);
  }
  const auto& quote = *static_cast<const QuoteRec*>(item);
  const uint32_t sum = totals(quote) + ByteSum(quote.dOpen, quote.dMax, quote.dMin, quote.dClose);
  // Only longer levels are read as QuoteMarkRec, so the fields below must not be touched for the
  // others.
  if (!IsDayOrLongerLevel(id.Level)) return sum;
  const auto& day = *static_cast<const QuoteMarkRec*>(item);
  return sum + ByteSum(day.sAjuste, day.nContOpen, day.dMarkPrice);
}

bool IsDateOrNone(TDateTime date) { return date == 0 || IsValidDateValue(date); }

std::string SumText(const DataSerieCheckDay& day) {
  return Format("%.0n", static_cast<double>(day.nChecksum));
}

// Whether both have the same items of one day, or year.
bool IsSame(const DataSerieCheckDay& server, const DataSerieCheckDay& local,
            const TQuoteIdentifier& qidLastServ, std::string_view strOK) {
  const std::string date = DateToLogString(server.dtDate);
  // Comes first: without a sum or a count from the server nothing can be told, and the answer is
  // true, so that no fix follows.
  if (server.nChecksum == 0 || server.nSize == 0) {
    LogChecksum(
        fmt::format("   Erro 3 : [Servidor não calculou checksum ou não temos itens nesse dia] : "
                    "[Serv] {} : {} <?> {} | {} <?> {} [Local]",
                    date, SumText(server), SumText(local), server.nSize, local.nSize));
    return true;  // as far as anybody knows
  }
  if (server.nSize != local.nSize) {
    LogChecksum(fmt::format("   Erro 1 : [Serv] {} <> {} [Local]  Date: {}  Diff: {} ChecksumLocal: {}",
                            server.nSize, local.nSize, date, std::abs(server.nSize - local.nSize),
                            SumText(local)));
    return false;
  }
  if (server.nChecksum != local.nChecksum) {
    LogChecksum(fmt::format("   Erro 2 : {} [Serv]:{} : {} <> {} {} [Local] Count OK:{}", date,
                            qidLastServ.ToString(), SumText(server), SumText(local),
                            local.qidLastLocal.ToString(), server.nSize));
    return false;
  }
  if (!strOK.empty()) {
    LogChecksum(fmt::format("{} : [Serv] {} : {} = {} | {} = {} [Local]", strOK, date, SumText(server),
                            SumText(local), server.nSize, local.nSize));
  }
  return true;
}

}  // namespace

void LogChecksum(std::string_view line, int64_t elapsed) {
  LogPerformance(line, elapsed, PerformanceLogType::pltChecksum);
}

TDateTime CheckGroupOf(const TDataSerieIdentifier& id, TDateTime date) {
  return IsCheckedByYear(id) ? YearStartOfDate(date) : DatePartOf(date);
}

// Halves the range down to the first item that is not before the date, or to Count() when all are
// earlier. The items must lie in order of date. Dates 1, 3, 5, 7 and a search for 5: item 2 is not
// earlier, so two items remain; item 1 is, so the answer is 2.
int64_t TStoredItems::IndexOf(TDateTime date) const {
  constexpr int64_t kSlow = 1'000'000;  // ns
  const int64_t start = HighResNowNs();
  int64_t first = 0;
  int steps = 0;
  for (int64_t count = Count(); count > 0; ++steps) {
    const int64_t half = count / 2;
    TDateTime other = 0;  // each item begins with its date
    m_File.ReadAt((first + half) * static_cast<int64_t>(m_nSize),
                  std::as_writable_bytes(std::span(&other, 1)));
    if (CompareDateTimeMs(other, date) < 0) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow)
    LogChecksum(fmt::format("TDataCheckerDaemon.GoToDay: {} Steps | {} Items", steps, Count()), elapsed);
  return first;
}

TSerieChecksum ComputeDataSerieChecksum(const TDataSerieIdentifier& id, TDateTime dtStart,
                                        const TQuoteIdentifier& qidLastServ, bool bExcludeVolume) {
  const int64_t start = HighResNowNs();
  // A bad date from the server sets the flag at once, and then no file is read.
  TSerieChecksum result{.bInvalidDate = !IsDateOrNone(qidLastServ.dtDate)};
  const TDataSerieFolder folder{id, GetSerieFolder(id.AssetID)};
  int64_t before = 0;  // items in earlier files
  for (const auto& [date, name] : folder.Files()) {
    if (result.bInvalidDate) break;
    DataSerieCheckDay day{.nFilePos = before};
    bool isInOrder = true;
    TQuoteIdentifier last;
    // Ends a group and begins the next at the same file position, which counts the items of
    // earlier files, not of earlier groups. Once the order is broken, this and all later groups of
    // the file get kNotReadable.
    const auto close = [&] {
      if (day.nSize == 0) return;
      if (!isInOrder) day.nChecksum = kNotReadable;
      result.lstChecksum.push_back(std::exchange(day, {.nFilePos = day.nFilePos}));
    };
    try {
      const TStoredItems file(id, folder.strPathToFiles + name);
      before += file.Count();
      // The first item that came live, of a series that the server does not have yet.
      const bool isOnlyItem = before == 1;
      file.Read(0, [&](const void* data) {
        const TQuoteIdentifier item = ReadSerieItem(id, data).QuoteID();
        // Strictly greater: a duplicate breaks the order as well. As this runs before close(), a
        // group that is followed by an earlier item is marked, too.
        isInOrder &= item > last;
        result.bInvalidDate = !IsDateOrNone(item.dtDate);
        // Ends the reading, of later files as well. Groups found so far stay in the result, so
        // bInvalidDate has to be looked at before the list.
        if (result.bInvalidDate) return false;
        if (IsValidDateValue(dtStart) && item < TQuoteIdentifier::FromDate(dtStart)) return true;
        // Items behind the server's last one are left out, as its sums cannot include them.
        if (qidLastServ.dtDate == 0 ? isOnlyItem : item > qidLastServ) return true;
        if (day.nSize > 0 && !IsEmptyDate(item.dtDate) &&
            CheckGroupOf(id, day.dtDate) != CheckGroupOf(id, item.dtDate))
          close();
        if (day.nSize == 0) day.dtDate = DatePartOf(item.dtDate);
        day.nChecksum += ItemChecksum(id, data, bExcludeVolume);
        day.qidLastLocal = last = std::max(last, item);
        ++day.nSize;
        return true;
      });
    } catch (...) {
      LogChecksum("TDataCheckerDaemon.ComputeDataSerieChecksum: Error");
      // A file that fails still has to show up: with nothing counted it gets the date of the file
      // and a size of 1, since close() drops empty groups. The other files are read all the same.
      if (day.nSize == 0) day.dtDate = date;
      day.nSize = std::max<int64_t>(day.nSize, 1);
      isInOrder = false;
    }
    // The last group has no successor that would close it; groups do not go on into the next file.
    close();
  }
  LogChecksum("TDataCheckerDaemon.ComputeDataSerieChecksum: " + id.ToString() +
                  " | LocalStart=" + DateToLogString(dtStart),
              HighResNowNs() - start);
  return result;
}

std::vector<DataSerieCheckDay> CompareChecksums(const DataSerieChecksumRequest& request,
                                                const DataSerieChecksumAssetRec& answer,
                                                const std::vector<DataSerieCheckDay>& local) {
  const TDataSerieIdentifier& id = request.DataSerieID;
  const std::vector<DataSerieCheckDay>& server = answer.lstChecksum;
  const bool byYear = IsCheckedByYear(id);
  const TDateTime firstData = byYear ? request.dtFirstDaily : request.dtFirstTrade;
  // The first day of most series is not complete here.
  const bool isFirstWhole = byYear || id.IsTradeSerie() || (local.size() == 1 && server.size() > 1);
  // A 1 leaves out the first group of both lists, not just of the local one.
  const size_t start = isFirstWhole ? 0 : 1;
  std::vector<DataSerieCheckDay> fixes;
  if (server.empty()) {
    for (size_t l = start; l < local.size(); ++l) {
      LogChecksum("   Erro 4 : [Local] " + DateToLogString(local[l].dtDate) + " <> Server Empty");
      fixes.push_back(local[l]);
    }
    return fixes;
  }
  const auto text = [&](const DataSerieCheckDay& day) {
    return byYear ? std::to_string(YearOfDate(day.dtDate)) : DateToLogString(day.dtDate);
  };
  // Both lists have to ascend. Server 1, 2, 4 and local 1, 3, 4: 1 is compared, 2 is missing here,
  // 3 is unknown to the server, 4 is compared. Groups left over when one list ends bring no fix.
  for (size_t s = start, l = start; s < server.size() && l < local.size();) {
    const TDateTime serverGroup = CheckGroupOf(id, server[s].dtDate);
    const TDateTime localGroup = CheckGroupOf(id, local[l].dtDate);
    if (serverGroup == localGroup) {
      // Only the first and the last group log a match; the others pass an empty text and stay
      // silent.
      const std::string_view ok = s == start ? " First OK" : s + 1 == server.size() ? "  Last OK" : "";
      if (!IsSame(server[s], local[l], answer.qidLastServ, ok)) fixes.push_back(local[l]);
      ++s, ++l;
      continue;
    }
    const bool isMissing = serverGroup < localGroup;
    LogChecksum(
        fmt::format("   Erro 0 : [Serv]{} {}{}[Local] Local file {}. ChecksumLocal: {}", text(server[s]),
                    isMissing ? "< "
                    : byYear  ? "> "
                              : "> Local:",
                    text(local[l]), isMissing ? "missing" : "not found in server", SumText(local[l])));
    if (isMissing) {
      // Nothing is stored for this group, so the fix has just the date; other fixes carry the
      // local record with its file position.
      fixes.push_back({.dtDate = server[s++].dtDate});
    } else {
      fixes.push_back(local[l++]);
      // True when the group begins before the first data that the request names.
      fixes.back().bPriorToFirstTrade = firstData > fixes.back().dtDate;
    }
  }
  return fixes;
}

}  // namespace kestro
