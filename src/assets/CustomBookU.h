#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/MathUtilsU.h"
#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"
#include "records/TickerInfoRecords.h"

namespace kestro {

class ICalcDaemon;
class IDataFeedMarketData;
class IDataManager;

// What is called by another name for the other kind of book.
struct TBookKind {
  std::string_view strClass;      // "TOfferBook"
  std::string_view strStatistic;  // "OfferBook"
  void (IDataManager::*Subscribe)(const TAssetIdentifier&);
  void (IDataManager::*Unsubscribe)(const TAssetIdentifier&);
  void (IDataFeedMarketData::*RefreshSubscribe)(const TAssetIdentifier&);
  void (ICalcDaemon::*UpdateDeletion)(const TAssetIdentifier&, bool);
  void (ICalcDaemon::*RemoveFromDeletionList)(const TAssetIdentifier&);
  bool (ICalcDaemon::*IsAllowedToUnsubscribe)(const TAssetIdentifier&);
};

// One side of a book. Updates and questions count from the best entry, position 0. That one lies at the end,
// where most changes are.
template <class Entry>
class TBookEntries final {
 public:
  int32_t Count() const { return static_cast<int32_t>(m_lstEntries.size()); }
  bool Has(int32_t position) const { return position >= 0 && position < Count(); }
  Entry& operator[](int32_t position) { return *(m_lstEntries.rbegin() + position); }
  const Entry& operator[](int32_t position) const { return *(m_lstEntries.rbegin() + position); }

  // The best one first.
  auto begin() const { return m_lstEntries.rbegin(); }
  auto end() const { return m_lstEntries.rend(); }

  void Insert(int32_t position, Entry entry) {  // at most at Count()
    m_lstEntries.insert(m_lstEntries.end() - position, std::move(entry));
  }
  void Remove(int32_t first, int32_t last) {
    m_lstEntries.erase(m_lstEntries.end() - 1 - last, m_lstEntries.end() - first);
  }

  const std::vector<Entry>& Stored() const { return m_lstEntries; }  // the best one last
  void Store(std::vector<Entry> entries) { m_lstEntries = std::move(entries); }

 private:
  std::vector<Entry> m_lstEntries;
};

// The largest quantity of a book's entries. It is looked for again only after the entry that had it has
// shrunk or left.
class TLargestQtd final {
 public:
  void Changed(int64_t from, int64_t to) {  // 0: there is no such entry
    if (!m_nLargest) return;
    if (to >= *m_nLargest) {
      m_nLargest = to;
    } else if (from == *m_nLargest) {
      m_nLargest.reset();
    }
  }
  template <class Find>
  int64_t Get(Find&& find) const {
    if (!m_nLargest) m_nLargest = find();
    return *m_nLargest;
  }

 private:
  mutable std::optional<int64_t> m_nLargest;
};

// The entries on the far side of an auction that its surplus would still take.
struct TAuctionOverbalance {
  TBookSide Side{};
  int32_t nCount = 0;  // up to which position
};

// What offer book and price book of an asset have in common: the price at which an auction would end, the
// subscribers, and the subscription at the server that the first of them starts.
//
// A book belongs to the thread of its asset, and tells its subscribers there. They may read the book
// meanwhile, join, leave and throw.
class TCustomBook : public IAssetSender {
 public:
  TCustomBook(const TCustomBook&) = delete;
  TCustomBook& operator=(const TCustomBook&) = delete;
  virtual ~TCustomBook();

  const TAssetIdentifier& GetAssetID() const final { return m_Asset.AssetID; }
  // What the book holds is missing or old, until the server sends all of it.
  bool GetWaitingForData() const { return m_bWaitingForData; }

  double GetTheoricPrice() const { return m_sTheoricPrice; }
  bool IsInvalidTheoricPrice() const { return m_sTheoricPrice == kInvalidPrice; }
  bool GetIsOnAuction() const { return !IsInvalidTheoricPrice(); }

  void AddBookSubscriber(IAssetBookNotifiable* a_Notifiable);
  void RemoveBookSubscriber(IAssetBookNotifiable* a_Notifiable);
  size_t GetSubscriberCount() const { return m_lstBookSubscribers.Count(); }

 protected:
  // The asset's description must outlive the book, which finds identifier and digits there.
  TCustomBook(const TBookKind& kind, const TNewTickerInfo& a_Asset, bool a_bCalc);

  virtual void FirstSubscriberCame();  // or came back
  virtual void LastSubscriberLeft();

  // False when nothing changed.
  bool ChangeTheoricPrice(double price);
  // What an entry at the theoretical price costs: that of the last auction after its end.
  double ShownTheoricPrice() const { return IsInvalidTheoricPrice() ? m_sLastTheoricPrice : m_sTheoricPrice; }
  // Whether an order at this price would be executed if the auction ended now.
  bool CrossesTheoricPrice(TBookSide side, double price) const {
    return side == TBookSide::Buy ? price >= m_sTheoricPrice : price <= m_sTheoricPrice;
  }
  int32_t FloatDigits() const { return m_Asset.nTickSizeDenominator; }
  double RoundPrice(double price) const { return RoundToDecimals(price, FloatDigits()); }
  double PriceTolerance() const;  // half of the last digit

  // Calls `call(IAssetBookNotifiable&)` for each subscriber. Position and kind are for the log.
  template <std::invocable<IAssetBookNotifiable&> Call>
  void NotifySubscribers(TBookSide side, int32_t position, TBookChangeKind kind, Call&& call) {
    if (m_lstBookSubscribers.Empty()) return;
    const TNotice notice{*this, side, position, kind};
    m_lstBookSubscribers.Notify(Notification(notice), std::forward<Call>(call));
    if (m_lstBookSubscribers.Empty()) LastSubscriberLeft();
  }

  // An update did not fit: has the server send the whole book, once until that comes.
  void RequestRefresh(const std::string& line);
  void UpdateFailed(TActionType action, double price, TBookSide side, int64_t quantity);
  bool IsRefreshRequested() const { return m_bRefreshRequested; }
  void FullBookArrived() { m_bWaitingForData = m_bRefreshRequested = false; }

  std::string Key() const { return m_Asset.AssetID.ToString(); }
  // "TOfferBook." and the text
  std::string Where(std::string_view text) const;
  PerformanceLogType PerformanceArea() const {
    return m_bCalc ? PerformanceLogType::pltCalc : PerformanceLogType::pltKestro;
  }
  bool IsCalc() const { return m_bCalc; }

 private:
  struct TNotice {
    const TCustomBook& Book;
    TBookSide Side;
    int32_t nPosition;
    TBookChangeKind Kind;
    std::string Describe(std::string_view subscriber) const;
  };
  TNotification Notification(const TNotice& notice) const;
  void Unsubscribe();

  const TBookKind& m_Kind;
  const TNewTickerInfo& m_Asset;
  const bool m_bCalc;  // of the calculation thread
  double m_sTheoricPrice = kInvalidPrice;
  double m_sLastTheoricPrice = kInvalidPrice;
  bool m_bWaitingForData = true;
  bool m_bRefreshRequested = false;
  bool m_bSubscribed = false;       // at the server
  bool m_bWaitingToRemove = false;  // nobody is left; the subscription is kept
  TListSubscriber<IAssetBookNotifiable> m_lstBookSubscribers;
};

}  // namespace kestro
