/*
 * Brings items of other stores into this one, file by file, through ReplaceItems, which gets a
 * slot, a place in its file, how many items go and come, and a function that supplies the new ones
 * in pieces. AddBatch and InsertBeforeFirst add items at the end or the beginning of files.
 * ReplaceDay and ReloadFile exchange what is there, through ReplaceFile for a whole file or
 * ReplaceRange for a part. Clone goes another way and copies the files themselves into a new
 * store.
 */
#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "core/KestroDateUtils.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "pages/DataSerieFileU.h"
#include "pages/PageDataSerieU.h"

// How TPageDataSerie takes over what others hold.
namespace kestro {

void TPageDataSerie::AddBatch(TPageDataSerie& lstRemoteQuotes, int32_t a_nRemoteIndexStart, int32_t a_nCount,
                              bool a_bDisposeRemote) {
  TPageDataSerie& source = lstRemoteQuotes;
  int64_t left = source.Count() - a_nRemoteIndexStart;
  if (a_nCount >= 0) left = std::min<int64_t>(left, a_nCount);
  size_t index = left > 0 ? source.FileOfItem(a_nRemoteIndexStart) : 0;
  int64_t begin = a_nRemoteIndexStart;
  while (left > 0) {
    const int32_t slot = source.m_lstFiles[index]->Slot();
    if (!m_lstFiles.empty() && slot < m_lstFiles.front()->Slot()) {
      throw std::invalid_argument("Tentative de adicionar quote no fim da lista com data menor que o último");
    }
    // As much of the range as lies in this source file. From item 30 of files with 100 and 50
    // items, the first round takes 70 and the second up to 50.
    const int64_t count = std::min(left, source.CountBefore(index + 1) - begin);
    const TDataSerieFile* file = FileAt(slot);
    ReplaceItems(slot, file ? file->ItemCount() : 0, 0, count,
                 [&](int64_t done, int64_t rest) { return source.RequireItems(begin + done, rest); });
    left -= count;
    if (a_bDisposeRemote) {
      source.DeletePageFile(index);
    } else {
      ++index;
    }
    // After a deletion the next file has moved up to the same index, and the items before it are
    // counted anew; otherwise the index has gone on by one.
    begin = source.CountBefore(index);
  }
  // This also drops items outside the requested range, and it happens even when there was nothing
  // to take.
  if (a_bDisposeRemote) source.Clear();
}

void TPageDataSerie::InsertBeforeFirst(TPageDataSerie& lstRemoteQuotes) {
  TPageDataSerie& source = lstRemoteQuotes;
  if (!m_lstFiles.empty() && !source.m_lstFiles.empty()) {
    const int32_t first = m_lstFiles.front()->Slot();
    // Files are in the order of their slots, so comparing the last one of the source is enough. An
    // equal slot is allowed: its items go to the front of that file.
    if (source.m_lstFiles.back()->Slot() > first) {
      throw std::invalid_argument(
          "TPageDataSerie.InsertBeforeFirst: Tentativa de inserir quotes após o primeiro | " +
          DateToLogString(m_Folder.DateOf(first)) + " | " +
          DateToLogString(m_Folder.DateOf(source.m_lstFiles.front()->Slot())));
    }
  }
  for (size_t index = 0; index < source.m_lstFiles.size(); ++index) {
    const TDataSerieFile& file = *source.m_lstFiles[index];
    ReplaceItems(file.Slot(), 0, 0, file.ItemCount(), [&](int64_t done, int64_t rest) {
      return source.RequireItems(file.ItemIndexStart + done, rest);
    });
  }
  source.Clear();
}

std::unique_ptr<TPageDataSerie> TPageDataSerie::Clone(std::string_view a_strNewPath,
                                                      const TDataSerieIdentifier& a_NewDataSerieID) {
  // Of older items a copy that nobody else sees gets files of its own only when they are read.
  constexpr int64_t kNewItems = 1000;
  constexpr int64_t kSlow = 500'000'000;
  const int64_t start = HighResNowNs();
  auto clone = std::make_unique<TPageDataSerie>(a_NewDataSerieID, a_strNewPath, m_Parent, true);
  if (clone->HasFolder() && clone->m_Folder.strPathToFiles == m_Folder.strPathToFiles &&
      clone->m_Folder.FileName(0) == m_Folder.FileName(0)) {
    LogError("TPageDataSerie.Clone: " + Text() + " | The copy would overwrite the original");
    return nullptr;
  }
  try {
    if (clone->HasFolder()) platform::CreateFolders(clone->m_Folder.strPathToFiles);
    clone->m_lstFiles.resize(m_lstFiles.size());
    for (size_t index = m_lstFiles.size(); index-- > 0;) {
      // Counts the items newer than this file. Of files with 3000, 800 and 400 items, the last two
      // have 0 and 400 behind them and are copied now; the first has 1200 and may wait.
      const bool delay = !clone->HasFolder() && m_nTotalItemCount - CountBefore(index + 1) >= kNewItems;
      clone->m_lstFiles[index] = m_lstFiles[index]->Clone(clone->m_Folder, delay);
      if (clone->HasFolder()) {
        clone->m_lstFiles[index]->Save();
        clone->m_lstFiles[index]->ReleaseMemory();
      }
    }
  } catch (...) {
    LogError("TPageDataSerie.Clone: " + Text() +
             " | Erro ao tentar copiar arquivo das DataSeries | Error=" + CurrentExceptionText());
    // The list got its full size first and is filled from the end, so entries that were not
    // reached are still null here.
    clone->Clear();
    clone->SaveToFile();
    return nullptr;
  }
  clone->m_dtEarliestDate = m_dtEarliestDate;
  clone->m_dtLatestDate = m_dtLatestDate;
  clone->Renumber(0);
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlow) {
    size_t frames = 0, delayed = 0;
    for (const auto& file : clone->m_lstFiles) {
      delayed += file->IsDelayed();
      frames += file->IsDelayed() ? 0 : file->FrameCount();
    }
    LogPerformance(fmt::format("TPageDataSerie.Clone: {} | {} Frames Copied | {} Files Copied | {} Files "
                               "Delayed |",
                               Text(), frames, clone->m_lstFiles.size() - delayed, delayed),
                   elapsed, PerformanceLogType::pltCalc);
  }
  return clone;
}

void TPageDataSerie::ReplaceFile(int32_t slot, TPageDataSerie& source, int64_t sourceIndex) {
  const TDataSerieFile* file = FileAt(slot);
  ReplaceItems(slot, 0, file ? file->ItemCount() : 0, source.Count() - sourceIndex,
               [&](int64_t done, int64_t rest) { return source.RequireItems(sourceIndex + done, rest); });
}

void TPageDataSerie::ReplaceRange(int32_t slot, const TQuoteIdentifier& begin, const TQuoteIdentifier& end,
                                  TPageDataSerie& source, int64_t sourceIndex, bool bKeepLater) {
  const int64_t fileStart = CountBefore(FileFrom(slot));
  const TDataSerieFile* file = FileAt(slot);
  const int64_t fileEnd = fileStart + (file ? file->ItemCount() : 0);
  int64_t inserted = source.Count() - sourceIndex;
  int64_t first = fileStart, last = fileStart;
  bool exact = false;
  if (file) {
    // PositionAfter gives the place behind the item with that identifier, or behind the last older
    // one. Stepping back on an exact hit makes the range include begin itself, and the clamps keep
    // both ends within this file.
    first = std::clamp(PositionAfter(begin, exact), fileStart, fileEnd);
    if (exact) --first;
    last = std::clamp(PositionAfter(end, exact), first, fileEnd);
  }
  int64_t kept = fileEnd - last;
  if (file && inserted > 0) {
    // Among later items, those older than the newest new one are in the answer, as far as they are right. The
    // one equal to it came later than the answer.
    const int64_t behind = std::clamp(PositionAfter(source.LastQuoteID(), exact), last, fileEnd);
    // Take a first file of 100 items, 20 to 59 of them in the range, and 50 new ones, the newest
    // equal to item 69. Then behind is 70, 49 are inserted and last becomes 69: items 20 to 68
    // give way and item 69 stays. With bKeepLater 31 items are kept, otherwise just that one.
    if (exact && behind > last) --inserted;
    last = exact && behind > last ? behind - 1 : behind;
    kept = bKeepLater ? fileEnd - last : exact && last < behind;
  } else if (!bKeepLater) {
    kept = 0;
  }
  ReplaceItems(slot, first - fileStart, last - first, inserted,
               [&](int64_t done, int64_t rest) { return source.RequireItems(sourceIndex + done, rest); });
  // Comes second, so the position counts the new items already. In the example without bKeepLater,
  // the 30 items from 20 + 49 + 1 = 70 on are removed.
  if (const int64_t dropped = fileEnd - last - kept; dropped > 0) {
    ReplaceItems(slot, first + inserted + kept - fileStart, dropped, 0, {});
  }
}

void TPageDataSerie::ReplaceDay(TPageDataSerie& lstRemoteQuotes, const TQuoteIdentifier& a_qidLocal,
                                int32_t a_nRemoteIndexStart) {
  const int64_t start = HighResNowNs();
  const int32_t before = m_nTotalItemCount;
  const auto day = TQuoteIdentifier::FromDate(DatePartOf(a_qidLocal.dtDate));
  // An argument at exactly midnight means the whole day. Then end differs from a_qidLocal, which
  // is how the test below knows that a daily file can be replaced as a whole; with a time of day,
  // later items have to stay.
  const TQuoteIdentifier end = a_qidLocal.dtDate == day.dtDate
                                   ? TQuoteIdentifier{DayEndOfDate(day.dtDate), kLastQuoteNumber}
                                   : a_qidLocal;
  try {
    const int32_t slot = RequireSlot(day.dtDate);
    if (HasFileForEachDay(DataSerieID()) && end != a_qidLocal) {
      ReplaceFile(slot, lstRemoteQuotes, a_nRemoteIndexStart);
    } else {
      ReplaceRange(slot, day, end, lstRemoteQuotes, a_nRemoteIndexStart, true);
    }
    const int32_t inserted = lstRemoteQuotes.Count() - a_nRemoteIndexStart;
    const int32_t change = m_nTotalItemCount - before;
    LogPerformance(
        fmt::format("TPageDataSerie.ReplaceDay: {} | Count: {} | Deleted {} Quotes | Inserted {} Quotes | "
                    "Changed {} Quotes | StartDate {} | EndDate {}",
                    Text(), m_nTotalItemCount, inserted - change, inserted, change, day.ToString(),
                    end.ToString()),
        HighResNowNs() - start, PerformanceLogType::pltCalc);
  } catch (...) {
    const std::string error = "TPageDataSerie.ReplaceDay: " + Text() + " | Error | " + CurrentExceptionText();
    LogError(error);
    TExceptionObject::SilentException(this, error);
  }
  // Outside the try block, since a replacement that failed can have changed items too.
  if (m_Parent) m_Parent->ResetLastAccessedQuote();
}

int32_t TPageDataSerie::ReloadFile(std::span<const std::shared_ptr<TPageDataSerie>> a_lstChecksum,
                                   std::span<const TQuoteIdentifier> a_lstQuoteID) {
  const int64_t start = HighResNowNs();
  SaveToFile();
  const size_t count = std::min(a_lstChecksum.size(), a_lstQuoteID.size());
  int32_t firstChanged = std::numeric_limits<int32_t>::max();
  TQuoteIdentifier firstLive;  // of the items that came behind the last one checked
  int64_t live = 0;
  for (size_t index = 0; index < count; ++index) {
    TPageDataSerie& answer = *a_lstChecksum[index];
    const TQuoteIdentifier& checked = a_lstQuoteID[index];
    const int32_t slot = RequireSlot(checked.dtDate);
    const TDataSerieFile* file = FileAt(slot);
    // In the last file, the items behind the checked one are counted before ReplaceRange shifts
    // them, and they stay unless the level is a day or longer. Other files are replaced as a
    // whole.
    if (file && file == m_lstFiles.back().get()) {
      bool exact = false;
      const int64_t behind = PositionAfter(checked, exact);
      live = m_nTotalItemCount - behind;
      if (live > 0) firstLive = GetQuoteID(static_cast<int32_t>(behind));
      const auto begin = TQuoteIdentifier::FromDate(m_Folder.DateOf(slot));
      ReplaceRange(slot, begin, checked, answer, 0, !IsDayOrLongerLevel(DataSerieID().Level));
    } else {
      ReplaceFile(slot, answer, 0);
    }
    firstChanged = std::min(firstChanged, slot);
  }
  LogPerformance(fmt::format("TPageDataSerie.ReloadFile: {} | {} Files Changed  FirstRT={} CountRT={}",
                             Text(), count, firstLive.ToString(), live),
                 HighResNowNs() - start, PerformanceLogType::pltCalc);
  if (firstChanged == std::numeric_limits<int32_t>::max() || m_lstFiles.empty()) return 0;
  const size_t index = FileFrom(firstChanged);
  // The result is the position from which items may differ: the start of the first changed file,
  // or of the one before it if that file is gone. With files of 100, 80 and 60 items, a change in
  // the second gives 100, but 0 if it was emptied and removed.
  const bool exists = index < m_lstFiles.size() && m_lstFiles[index]->Slot() == firstChanged;
  return static_cast<int32_t>(exists || index == 0 ? CountBefore(index) : CountBefore(index - 1));
}

}  // namespace kestro
