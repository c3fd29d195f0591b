#include "pages/PageDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "core/KestroDateUtils.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "pages/DataSerieFileU.h"

namespace kestro {
namespace {

constexpr const char* kOtherDay = "Data do candle diferente do dia ao qual o index pertence";
constexpr const char* kOtherYear = "Ano do candle diferente do ano ao qual o index pertence";

std::string WithSeparator(std::string_view folder) {
  std::string path(folder);
  if (!path.empty() && !path.ends_with('/') && !path.ends_with('\\')) path += '/';
  return path;
}

std::span<const std::byte> BytesOf(const TSerieItem& item) {
  return {static_cast<const std::byte*>(item.Data()), item.Size()};
}

}  // namespace

TPageDataSerie::TPageDataSerie(TDataSerieIdentifier a_DataSerieID, std::string_view strFilePath,
                               IPageDataSerieNotibiable* a_Parent, bool bPreventInitialize,
                               bool a_bTemporarySerie)
    : m_Folder{.DataSerieID = std::move(a_DataSerieID), .strPathToFiles = WithSeparator(strFilePath)},
      m_Parent(a_Parent),
      m_bTemporarySerie(a_bTemporarySerie),
      m_bStaleFiles(bPreventInitialize) {
  if (HasFolder() && !bPreventInitialize) LoadFileList();
  AllocationTrackingPush(this);
}

TPageDataSerie::~TPageDataSerie() { AllocationTrackingPop(this); }

void TPageDataSerie::SetPathToFiles(std::string_view strFilePath) {
  if (m_bTemporarySerie) throw std::logic_error("Série não pode deixar de ser temporária.");
  for (const auto& file : m_lstFiles) file->PrepareMove();
  m_Folder.strPathToFiles = WithSeparator(strFilePath);
  m_bStaleFiles = true;
}

void TPageDataSerie::ReleaseMemory(bool bAll) {
  for (const auto& file : m_lstFiles) file->ReleaseMemory(bAll);
  if (m_Parent) m_Parent->ResetLastAccessedQuote();
}

// ---- Where items are

TQuoteIdentifier TPageDataSerie::KeyOf(const void* item) const {
  TQuoteIdentifier key;
  std::memcpy(&key.dtDate, item, sizeof key.dtDate);
  if (m_Folder.DataSerieID.Level != TDataSerieLevel::BookMap) {
    std::memcpy(&key.nQuoteNumber, static_cast<const std::byte*>(item) + sizeof key.dtDate,
                sizeof key.nQuoteNumber);
  }
  return key;
}

int32_t TPageDataSerie::RequireSlot(TDateTime date) const {
  if (const std::optional<int32_t> slot = m_Folder.SlotOf(date)) return *slot;
  throw std::invalid_argument(fmt::format("Invalid date: {}", date));
}

size_t TPageDataSerie::FileFrom(int32_t slot) const {
  const auto file = std::ranges::lower_bound(m_lstFiles, slot, {}, [](const auto& f) { return f->Slot(); });
  return static_cast<size_t>(file - m_lstFiles.begin());
}

TDataSerieFile* TPageDataSerie::FileAt(int32_t slot) {
  const size_t file = FileFrom(slot);
  return file < m_lstFiles.size() && m_lstFiles[file]->Slot() == slot ? m_lstFiles[file].get() : nullptr;
}

size_t TPageDataSerie::FileOfItem(int64_t nIndex) {
  const auto holds = [&](size_t file) {
    return CountBefore(file) <= nIndex && nIndex < CountBefore(file + 1);
  };
  if (m_nLastAccessedIndex >= m_lstFiles.size() || !holds(m_nLastAccessedIndex)) {
    const auto next =
        std::ranges::upper_bound(m_lstFiles, nIndex, {}, [](const auto& f) { return f->ItemIndexStart; });
    m_nLastAccessedIndex = static_cast<size_t>(next - m_lstFiles.begin()) - 1;
  }
  const int32_t slot = m_lstFiles[m_nLastAccessedIndex]->Slot();
  // Reading the first item does not count as a use of the oldest file.
  if (slot < m_nEarliestAccessedSlot && nIndex > 0) SetEarliestAccessedFile(slot);
  return m_nLastAccessedIndex;
}

int64_t TPageDataSerie::CountBefore(size_t file) const {
  return file < m_lstFiles.size() ? m_lstFiles[file]->ItemIndexStart : m_nTotalItemCount;
}

void TPageDataSerie::Renumber(size_t file) {
  int64_t start = file > 0 ? CountBefore(file - 1) + m_lstFiles[file - 1]->ItemCount() : 0;
  for (; file < m_lstFiles.size(); ++file) {
    m_lstFiles[file]->ItemIndexStart = start;
    start += m_lstFiles[file]->ItemCount();
  }
  m_nTotalItemCount = static_cast<int32_t>(start);
}

std::unique_ptr<TDataSerieFile> TPageDataSerie::NewFile(int32_t slot, int64_t itemCount) {
  const TDateTime date = m_Folder.DateOf(slot);
  if (m_dtEarliestDate == 0 || date < m_dtEarliestDate) m_dtEarliestDate = date;
  if (m_dtLatestDate == 0 || date > m_dtLatestDate) m_dtLatestDate = date;
  return std::make_unique<TDataSerieFile>(m_Folder, slot, itemCount);
}

void TPageDataSerie::RemoveFile(size_t file) {
  m_lstFiles.erase(m_lstFiles.begin() + static_cast<ptrdiff_t>(file));
  m_bStaleFiles = true;
  Renumber(file);
}

void TPageDataSerie::ReleaseFrameBefore(int64_t nIndex) {
  TDataSerieFile& file = *m_lstFiles[FileOfItem(nIndex - 1)];
  file.ReleaseFrame(nIndex - 1 - file.ItemIndexStart);
}

void TPageDataSerie::DeletePageFile(size_t file) {
  LogPerformance(fmt::format("TPageDataSerie.DeletePageFile: {} | {:08X}", Text(),
                             reinterpret_cast<uintptr_t>(m_lstFiles[file].get())),
                 0, PerformanceLogType::pltCalc);
  RemoveFile(file);
}

// ---- Reading

const void* TPageDataSerie::GetItem(int32_t nIndex) {
  if (nIndex < 0 || nIndex >= m_nTotalItemCount) {
    LogError(fmt::format("TPageDataSerie.GetItem: Result= nil nIndex: {} | Serie: {}", nIndex, Text()));
    return nullptr;
  }
  TDataSerieFile& file = *m_lstFiles[FileOfItem(nIndex)];
  const int64_t offset = nIndex - file.ItemIndexStart;
  if (const std::byte* item = file.GetItem(offset)) return item;
  LogError(
      fmt::format("TPageDataSerie.GetItem: Result := nil nIndex: {} | Serie: {} | TotalItemCount {} "
                  "ItemIndexStart={} ItemCount={} Frames.Count={} FrameCount={} nPageIndex={}",
                  nIndex, Text(), m_nTotalItemCount, file.ItemIndexStart, file.ItemCount(),
                  file.FramesInMemory(), file.FrameCount(), offset / TDataSerieFile::kFrameItems));
  return nullptr;
}

std::span<const std::byte> TPageDataSerie::RequireItems(int64_t nIndex, int64_t nCount) {
  TDataSerieFile& file = *m_lstFiles[FileOfItem(nIndex)];
  const int64_t offset = nIndex - file.ItemIndexStart;
  return file.RequireItems(offset, std::min(nCount, file.ItemCount() - offset));
}

TQuoteIdentifier TPageDataSerie::GetQuoteID(int32_t nIndex) {
  try {
    const void* item = GetItem(nIndex);
    return item ? KeyOf(item) : TQuoteIdentifier();
  } catch (...) {
    TExceptionObject::SilentException(
        this, "TPageDataSerie.FirstQuoteID: " + Text() + " | False " + CurrentExceptionText());
    return {};
  }
}

int64_t TPageDataSerie::PositionAfter(const TQuoteIdentifier& key, bool& bExact) {
  bExact = false;
  const int32_t slot = RequireSlot(key.dtDate);
  TDataSerieFile* file = FileAt(slot);
  if (!file) return CountBefore(FileFrom(slot));
  int64_t first = 0;
  int64_t count = file->ItemCount();
  while (count > 0) {
    const int64_t half = count / 2;
    const std::weak_ordering order = KeyOf(file->RequireItems(first + half, 1).data()) <=> key;
    if (order > 0) {
      count = half;
    } else {
      bExact = order == 0;
      first += half + 1;
      count -= half + 1;
    }
  }
  return file->ItemIndexStart + first;
}

bool TPageDataSerie::Find(TDateTime dtDate, uint32_t nTradeNumber, int32_t& nPos) {
  nPos = -1;
  if (!m_Folder.SlotOf(dtDate)) return false;
  try {
    const bool isBookMap = m_Folder.DataSerieID.Level == TDataSerieLevel::BookMap;
    bool exact = false;
    nPos = static_cast<int32_t>(PositionAfter({dtDate, isBookMap ? 0 : nTradeNumber}, exact)) - 1;
    return exact;
  } catch (...) {
    TExceptionObject::SilentException(this,
                                      "TPageDataSerie.Find: " + Text() + " | " + CurrentExceptionText());
    return false;
  }
}

// ---- Changing

int32_t TPageDataSerie::Add(const void* pItem) {
  try {
    const int32_t slot = RequireSlot(KeyOf(pItem).dtDate);
    if (m_lstFiles.empty() || slot > m_lstFiles.back()->Slot()) {
      std::unique_ptr<TDataSerieFile> file = NewFile(slot);
      file->ItemIndexStart = m_nTotalItemCount;
      file->Append(pItem);
      m_lstFiles.push_back(std::move(file));
    } else if (slot == m_lstFiles.back()->Slot()) {
      m_lstFiles.back()->Append(pItem);
    } else {
      throw std::invalid_argument("Tentative de adicionar quote no fim da lista com data menor que o último");
    }
    return m_nTotalItemCount++;
  } catch (...) {
    TExceptionObject::SilentException(this, "TPageDataSerie.Add: " + Text() + " | " + CurrentExceptionText());
    return -1;
  }
}

void TPageDataSerie::ReplaceItems(int32_t slot, int64_t offset, int64_t removed, int64_t inserted,
                                  const TReadItems& read) {
  if (removed == 0 && inserted == 0) return;
  const auto each = [&](auto&& function) {
    for (int64_t index = 0; index < inserted;) {
      const std::span<const std::byte> items = read(index, inserted - index);
      function(index, items);
      index += std::ssize(items) / static_cast<int64_t>(ItemSize());
    }
  };
  each([](int64_t, auto) {});  // they are in memory now, so that nothing fails half-way

  const size_t index = FileFrom(slot);
  TDataSerieFile* file = FileAt(slot);
  // A day that is replaced whole need not be readable any more.
  const bool whole = !file || removed == file->ItemCount();
  std::unique_ptr<TDataSerieFile> fresh;
  if (whole && inserted > 0) fresh = NewFile(slot);
  if (!whole || fresh) {
    TDataSerieFile& target = fresh ? *fresh : *file;
    target.Replace(offset, fresh ? 0 : removed, inserted);
    each([&](int64_t done, std::span<const std::byte> items) { target.Write(offset + done, items); });
  }
  if (whole && file && fresh) {
    m_lstFiles[index] = std::move(fresh);
  } else if (fresh) {
    m_lstFiles.insert(m_lstFiles.begin() + static_cast<ptrdiff_t>(index), std::move(fresh));
  } else if (whole) {
    DeletePageFile(index);
  }
  Renumber(index);
}

void TPageDataSerie::Delete(int32_t nIndex) {
  if (nIndex < 0 || nIndex >= m_nTotalItemCount) return;
  const TDataSerieFile& file = *m_lstFiles[FileOfItem(nIndex)];
  ReplaceItems(file.Slot(), nIndex - file.ItemIndexStart, 1, 0, {});
}

// At the end of an earlier day, or at the beginning of a later one.
void TPageDataSerie::PlaceAtEdge(int32_t slot, bool bEnd, const TSerieItem& item) {
  const TDataSerieFile* file = FileAt(slot);
  ReplaceItems(slot, bEnd && file ? file->ItemCount() : 0, 0, 1,
               [&](int64_t, int64_t) { return BytesOf(item); });
}

void TPageDataSerie::Insert(int32_t nIndex, const void* pItem) {
  if (nIndex == m_nTotalItemCount) {
    Add(pItem);
    return;
  }
  if (nIndex < 0 || nIndex > m_nTotalItemCount) return;
  const TSerieItem item(pItem, ItemSize());  // the given one may lie in a frame that moves
  const int32_t slot = RequireSlot(KeyOf(pItem).dtDate);
  const size_t index = FileOfItem(nIndex);
  const TDataSerieFile& file = *m_lstFiles[index];
  const int64_t offset = nIndex - file.ItemIndexStart;
  if (slot == file.Slot()) {
    ReplaceItems(slot, offset, 0, 1, [&](int64_t, int64_t) { return BytesOf(item); });
    return;
  }
  if (offset > 0) throw std::invalid_argument(kOtherDay);
  const bool inOrder = slot < file.Slot() && (index == 0 || slot >= m_lstFiles[index - 1]->Slot());
  if (!inOrder) throw std::invalid_argument(HasFileForEachDay(DataSerieID()) ? kOtherDay : kOtherYear);
  PlaceAtEdge(slot, true, item);
}

void TPageDataSerie::PutItem(int32_t nIndex, const void* pItem) {
  if (nIndex < 0 || nIndex >= m_nTotalItemCount) return;
  const TSerieItem item(pItem, ItemSize());
  const int32_t slot = RequireSlot(KeyOf(pItem).dtDate);
  const size_t index = FileOfItem(nIndex);
  TDataSerieFile& file = *m_lstFiles[index];
  const int64_t offset = nIndex - file.ItemIndexStart;
  if (slot == file.Slot()) {
    file.Write(offset, BytesOf(item));
    return;
  }
  // Only an item at the edge of its day can move, and only to the day beside it or where none follows.
  const auto refuse = [&](const TDataSerieFile& tested, int reason) {
    throw std::invalid_argument(fmt::format("{} | {} | {} | {} {}/{} | {}/{} | {}/{} | {} ({})", Text(),
                                            KeyOf(pItem).ToString(), GetQuoteID(nIndex).ToString(),
                                            DateToLogString(m_Folder.DateOf(tested.Slot())),
                                            tested.ItemIndexStart, tested.ItemCount(), m_nLastAccessedIndex,
                                            m_lstFiles.size(), nIndex, m_nTotalItemCount, kOtherDay, reason));
  };
  if (offset == 0) {
    if (index > 0 && slot != m_lstFiles[index - 1]->Slot()) refuse(*m_lstFiles[index - 1], 1);
    if (index == 0 && slot > file.Slot() && m_nTotalItemCount > 1) refuse(file, 1);
  } else if (offset == file.ItemCount() - 1) {
    const bool hasNext = index + 1 < m_lstFiles.size();
    if (hasNext && slot != m_lstFiles[index + 1]->Slot()) refuse(*m_lstFiles[index + 1], 2);
    if (!hasNext && slot < file.Slot()) refuse(file, 2);
  } else {
    refuse(file, 3);
  }
  const bool isEarlier = slot < file.Slot();
  PlaceAtEdge(slot, isEarlier, item);
  Delete(isEarlier ? nIndex + 1 : nIndex);
}

void TPageDataSerie::Clear() {
  m_lstFiles.clear();
  m_nTotalItemCount = 0;
  m_nEarliestAccessedSlot = std::numeric_limits<int32_t>::max();
  m_bStaleFiles = true;
}

}  // namespace kestro
