#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "pages/DataSerieFolderU.h"
#include "pages/PageDataSerieNotifiableU.h"
#include "records/DataSerieRecords.h"

namespace kestro {

class TDataSerieFile;

// The items of one data series in the order of their quote identifiers, addressed by position. They are kept
// in one file for each day (single trades) or year (all else), of which only the frames in use are in memory.
//
// A store belongs to one thread at a time; whoever gets it from another takes it whole. Reading moves frames,
// too, so there is no reading from several threads. An item that was handed out stays where it is until the
// next call that changes the store or releases memory.
class TPageDataSerie final {
 public:
  // Without a folder, saved items go to a file without a name, which nobody else sees and which is gone with
  // the process. With one, the store starts with what lies there, unless that is prevented. A temporary store
  // can never get a folder.
  explicit TPageDataSerie(TDataSerieIdentifier a_DataSerieID, std::string_view strFilePath = {},
                          IPageDataSerieNotibiable* a_Parent = nullptr, bool bPreventInitialize = false,
                          bool a_bTemporarySerie = false);
  ~TPageDataSerie();  // saves nothing
  TPageDataSerie(const TPageDataSerie&) = delete;
  TPageDataSerie& operator=(const TPageDataSerie&) = delete;

  const TDataSerieIdentifier& DataSerieID() const { return m_Folder.DataSerieID; }
  int32_t Count() const { return m_nTotalItemCount; }
  size_t ItemSize() const { return m_Folder.nItemSize; }
  TDateTime LatestDate() const { return m_dtLatestDate; }  // of the days or years it ever had; 0 for none
  // False once so many files went missing that reports of it are of no more use.
  bool CanNotifyExcept() const { return m_Folder.nRetryCount < 100; }

  void SetParent(IPageDataSerieNotibiable* parent) { m_Parent = parent; }
  void SetPathToFiles(std::string_view strFilePath);  // the next save writes everything there
  // Keeps the newest frame of each file, unless all are meant, and what is not saved yet.
  void ReleaseMemory(bool bAll = false);

  // Nothing when there is no such item, or when its file can no longer be read.
  const void* GetItem(int32_t nIndex);
  template <class Record>
  const Record* GetItem(int32_t nIndex) {
    return static_cast<const Record*>(GetItem(nIndex));
  }
  template <class Record>
  Record RequireItem(int32_t nIndex) {  // throws when there is none or it cannot be read
    if (const Record* const item = GetItem<Record>(nIndex)) return *item;
    throw std::runtime_error("Cannot read an item of " + DataSerieID().ToString());
  }
  const void* Last() { return m_nTotalItemCount > 0 ? GetItem(m_nTotalItemCount - 1) : nullptr; }
  TQuoteIdentifier GetQuoteID(int32_t nIndex);  // all zero when there is no such item
  TQuoteIdentifier FirstQuoteID() { return m_nTotalItemCount > 0 ? GetQuoteID(0) : TQuoteIdentifier(); }
  TQuoteIdentifier LastQuoteID() {
    return m_nTotalItemCount > 0 ? GetQuoteID(Count() - 1) : TQuoteIdentifier();
  }
  // Whether there is an item with this very key. nPos is its position, or that of the last item before the
  // key: -1 for none.
  bool Find(TDateTime dtDate, uint32_t nTradeNumber, int32_t& nPos);

  // These copy the item. Within a day (a year) the order is the caller's business.
  int32_t Add(const void* pItem);                   // its position; -1 when it is older than the last day
  void PutItem(int32_t nIndex, const void* pItem);  // throws when the item belongs to another day
  void Insert(int32_t nIndex, const void* pItem);   // throws when the item belongs to another day
  template <class Record>
  int32_t Add(const Record* pItem) {
    return Add(Whole(pItem));
  }
  template <class Record>
  void PutItem(int32_t nIndex, const Record* pItem) {
    PutItem(nIndex, Whole(pItem));
  }
  template <class Record>
  void Insert(int32_t nIndex, const Record* pItem) {
    Insert(nIndex, Whole(pItem));
  }
  void Delete(int32_t nIndex);
  void Clear();  // the files go with the next save

  // The earliest day (year) of a series that was read on the last day of its use; nothing when none was.
  static std::optional<TDateTime> EarliestAccessedDate(const TDataSerieIdentifier& serie);

  void SaveToFile();  // never throws; what could not be written is written by the next save

  // Appends items of another store, all of them with a count of -1. With a_bDisposeRemote the other one loses
  // each day that has been used. Throws when an item is older than the first day, or cannot be read.
  void AddBatch(TPageDataSerie& lstRemoteQuotes, int32_t a_nRemoteIndexStart = 0, int32_t a_nCount = -1,
                bool a_bDisposeRemote = false);
  // Hands every item to the function, oldest first, and frees each day behind it. The store is empty then.
  // Throws when an item cannot be read.
  template <class Function>
  void TakeItems(Function&& function) {
    while (!m_lstFiles.empty()) {
      for (int64_t index = 0, count = CountBefore(1); index < count;) {
        for (auto items = RequireItems(index, count - index); !items.empty(); ++index) {
          function(static_cast<const void*>(items.data()));
          items = items.subspan(ItemSize());
        }
        ReleaseFrameBefore(index);
      }
      RemoveFile(0);
    }
  }
  // Moves all items of another store, which lie before this one's or on its first day, in front of them.
  void InsertBeforeFirst(TPageDataSerie& lstRemoteQuotes);
  // A copy under another identifier; nothing when it fails. Without a folder, old files are copied when they
  // are first read.
  std::unique_ptr<TPageDataSerie> Clone(std::string_view a_strNewPath,
                                        const TDataSerieIdentifier& a_NewDataSerieID);
  // Puts the other store's items in the place of a whole day, or of a day up to the given moment.
  void ReplaceDay(TPageDataSerie& lstRemoteQuotes, const TQuoteIdentifier& a_qidLocal,
                  int32_t a_nRemoteIndexStart = 0);
  // Replaces whole days by those of a checksum answer; items after the last one checked stay. Returns the
  // position from which on items may have changed.
  int32_t ReloadFile(std::span<const std::shared_ptr<TPageDataSerie>> a_lstChecksum,
                     std::span<const TQuoteIdentifier> a_lstQuoteID);

 private:
  // Gives the bytes of some new items, from the given one on and at most so many.
  using TReadItems = std::function<std::span<const std::byte>(int64_t index, int64_t count)>;

  // Some kinds of records begin like others, but hold less.
  template <class Record>
  const void* Whole(const Record* pItem) const {
    if (sizeof(Record) < ItemSize()) throw std::invalid_argument("Too small an item for " + Text());
    return pItem;
  }
  std::string Text() const { return m_Folder.DataSerieID.ToString(); }  // for the logs
  bool HasFolder() const { return !m_Folder.strPathToFiles.empty(); }
  TQuoteIdentifier KeyOf(const void* item) const;
  int32_t RequireSlot(TDateTime date) const;
  std::span<const std::byte> RequireItems(int64_t nIndex, int64_t nCount);

  size_t FileFrom(int32_t slot) const;     // the index of the first file that is not older
  size_t FileOfItem(int64_t nIndex);       // its index
  TDataSerieFile* FileAt(int32_t slot);    // null when that day (year) has no items
  int64_t CountBefore(size_t file) const;  // the position at which a file begins
  std::unique_ptr<TDataSerieFile> NewFile(int32_t slot, int64_t itemCount = 0);
  void RemoveFile(size_t file);
  void ReleaseFrameBefore(int64_t nIndex);  // if it is saved
  void DeletePageFile(size_t file);
  void Renumber(size_t file);  // the positions from this file on, after a change of counts

  // The one way in which items come and go anywhere but at the end. The day (the year) need not exist before,
  // and is gone when nothing is left in it. Changes nothing when it throws.
  void ReplaceItems(int32_t slot, int64_t offset, int64_t removed, int64_t inserted, const TReadItems& read);
  void PlaceAtEdge(int32_t slot, bool bEnd, const TSerieItem& item);
  void ReplaceFile(int32_t slot, TPageDataSerie& source, int64_t sourceIndex);  // a whole day, or year
  // Puts what another store holds of a day into the place of the items between two keys. Later items stay,
  // unless they are older than the new ones.
  void ReplaceRange(int32_t slot, const TQuoteIdentifier& begin, const TQuoteIdentifier& end,
                    TPageDataSerie& source, int64_t sourceIndex, bool bKeepLater);
  int64_t PositionAfter(const TQuoteIdentifier& key, bool& bExact);  // of the first item behind the key

  void LoadFileList();
  void DeleteStaleFiles();
  void DeleteFile(const std::string& strName);
  void SetEarliestAccessedFile(int32_t slot);

  TDataSerieFolder m_Folder;
  IPageDataSerieNotibiable* m_Parent;
  bool m_bTemporarySerie;
  std::vector<std::unique_ptr<TDataSerieFile>> m_lstFiles;  // none is empty; oldest first
  int32_t m_nTotalItemCount = 0;
  size_t m_nLastAccessedIndex = 0;  // the file in which the last item was found
  TDateTime m_dtEarliestDate = 0;   // of all files there ever were
  TDateTime m_dtLatestDate = 0;
  bool m_bStaleFiles = false;  // the folder may hold files of days that are not in the list
  int32_t m_nEarliestAccessedSlot = std::numeric_limits<int32_t>::max();
};

}  // namespace kestro
