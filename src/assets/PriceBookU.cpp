/*
 * Applies the server's updates to a book with one group per price and passes the changes on.
 * AddUpdateList runs each update through ApplyUpdate, which checks the position, changes groups
 * and totals and notifies subscribers of that step. It gathers the first changed position of each
 * side meanwhile, and once the list is done sends one Add notice per changed side. On the
 * calculation thread it also compares the best groups before and after the list and sends the
 * differences to the data manager. As with the offers, a whole book must come first.
 */
#include "assets/PriceBookU.h"

#include <algorithm>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr int64_t kSlowList = 30'000'000;  // ns
constexpr TBookSide kSides[] = {TBookSide::Buy, TBookSide::Sell};

constexpr TBookKind kPriceBook{.strClass = "TPriceBook",
                               .strStatistic = "PriceBook",
                               .Subscribe = &IDataManager::SubscribeMiniBook,
                               .Unsubscribe = &IDataManager::UnsubscribeMiniBook,
                               .RefreshSubscribe = &IDataFeedMarketData::RefreshSubscribeMiniBook,
                               .UpdateDeletion = &ICalcDaemon::UpdatePriceBookDeletion,
                               .RemoveFromDeletionList = &ICalcDaemon::RemoveFromPriceBookDeletionList,
                               .IsAllowedToUnsubscribe = &ICalcDaemon::IsPriceBookAllowedToUnsubscribe};

}  // namespace

TPriceBook::TPriceBook(const TNewTickerInfo& a_Asset, bool a_bCalc)
    : TCustomPriceBook(kPriceBook, a_Asset, a_bCalc) {}

void TPriceBook::AddUpdateList(const TPriceUpdateList& a_lstUpdate) {
  if (a_lstUpdate.empty()) return;
  const int64_t start = HighResNowNs();
  RememberTopPrices();
  // Taken before the first update, which may overwrite the best groups; SendTinyBook needs the old
  // ones for its comparison.
  const TTops before = IsCalc() ? GetTops() : TTops();

  const bool isWrapped = a_lstUpdate.size() > 1;
  if (isWrapped) NotifyBookSubscribers(TBookSide::None, -1, TBookChangeKind::Prepare);
  // std::min below relies on kNoChange being above every real position. Buy updates at 4, 2 and 6
  // leave 2 for that side, and an untouched side keeps kNoChange and gets no notice.
  std::array<int32_t, 2> firstChanged{kNoChange, kNoChange};
  for (const auto& update : a_lstUpdate) {
    const int32_t changed = ApplyUpdate(*update);
    // A whole book names one side but replaces both, so both count as changed from the top.
    if (update->Action == TActionType::atFullBook) firstChanged = {0, 0};
    int32_t& first = firstChanged[Index(update->Side)];
    first = std::min(first, changed);
  }
  if (isWrapped) NotifyBookSubscribers(TBookSide::None, -1, TBookChangeKind::Flush);
  const int64_t updated = HighResNowNs();

  if (IsCalc()) SendTinyBook(before);
  for (const TBookSide side : kSides) {
    const int32_t first = firstChanged[Index(side)];
    if (first != kNoChange) NotifyBookSubscribers(side, first, TBookChangeKind::Add);
  }

  const int64_t end = HighResNowNs();
  if (end - start <= kSlowList) return;
  const auto microseconds = [](int64_t elapsed) {
    return Format("%.0n", static_cast<double>(elapsed) / 1000);
  };
  LogPerformance(
      RecordText(Where("AddUpdateList: "), Key(), " | ", a_lstUpdate.size(), " updates | ",
                 GetSubscriberCount(), " subscribers | Update Time = ", microseconds(updated - start),
                 " | Add Time = ", microseconds(end - updated), " | Total"),
      end - start, PerformanceArea());
}

bool TPriceBook::Fits(const BookPriceDepthUpdateSignal& update) const {
  const auto& groups = GetGroups(update.Side);
  // With 3 groups an add fits at 0 to 3, an edit or delete at 0 to 2. Before a whole book has come
  // nothing fits.
  return m_bHasBook && (groups.Has(update.nPosition) ||
                        (update.Action == TActionType::atAdd && update.nPosition == groups.Count()));
}

int32_t TPriceBook::ApplyUpdate(const BookPriceDepthUpdateSignal& update) {
  // Actions beyond the known ones are ignored without counting as failed, so they do not reach
  // UpdateFailed.
  if (update.Action > TActionType::atFullBook) return kNoChange;
  // Stands before the check of the position, since a whole book builds on nothing that is here and
  // is the only way to set m_bHasBook.
  if (update.Action == TActionType::atFullBook) {
    ApplyFullBook(update);
    return 0;
  }
  if (!Fits(update)) {
    UpdateFailed(update.Action, update.dPrice, update.Side, update.nQtd);
    return kNoChange;
  }
  switch (update.Action) {
    case TActionType::atAdd:
      AddGroup(update);
      return update.nPosition;
    case TActionType::atEdit:
      EditGroup(update);
      return update.nPosition;
    default:
      // Takes atDelete and atDeleteFrom alike; DeleteGroups tells them apart.
      return DeleteGroups(update);
  }
}

void TPriceBook::AddGroup(const BookPriceDepthUpdateSignal& update) {
  Groups(update.Side)
      .Insert(update.nPosition, {.dPrice = RoundPrice(update.dPrice),
                                 .nQtd = update.nQtd,
                                 .nCount = static_cast<uint32_t>(update.nCount)});
  m_arTotals[Index(update.Side)].Add(update.nQtd, update.nCount);
  m_LargestQtd.Changed(0, update.nQtd);
  // Sent after the insertion, so that subscribers find the new group at this position. Deletions
  // are announced the other way round.
  NotifyBookSubscribers(update.Side, update.nPosition, TBookChangeKind::Insert);
}

// Quantity and count come as differences; the price stays.
void TPriceBook::EditGroup(const BookPriceDepthUpdateSignal& update) {
  BookPriceGroup& group = Groups(update.Side)[update.nPosition];
  // Stores the sum and hands back the quantity before it: 500 with an update of -200 leaves 300 in
  // the group and 500 in `old`.
  const int64_t old = std::exchange(group.nQtd, AddWrapping(group.nQtd, update.nQtd));
  m_LargestQtd.Changed(old, group.nQtd);
  // The sum is unsigned and wraps instead of going below zero: 3 offers and an update of -5 give
  // 4294967294, which reads as -2 when signed. Such a count shows that the book has lost step with
  // the server.
  const uint32_t count = group.nCount + static_cast<uint32_t>(update.nCount);
  const bool isPossible = static_cast<int32_t>(count) >= 0;
  if (!isPossible && !IsRefreshRequested()) {
    RequestRefresh(RecordText("PriceBookU.EditGroup: ", Key(), " GroupPrice=", group.dPrice, " UpdateQtd=",
                              update.nQtd, " GroupQtd=", group.nQtd, " UpdateCount=", update.nCount,
                              " GroupCount=", group.nCount, " UpdatePos=", update.nPosition));
  }
  // Assigned only after the message above, which reports the count as it was. An impossible one
  // becomes 0 until the refreshed book arrives.
  group.nCount = isPossible ? count : 0;
  m_arTotals[Index(update.Side)].Add(update.nQtd, update.nCount);
  NotifyBookSubscribers(update.Side, update.nPosition, TBookChangeKind::Edit);
}

// One price, or the best ones down to there. Subscribers hear of each before it goes; only where several are
// shown as one, that one changes.
int32_t TPriceBook::DeleteGroups(const BookPriceDepthUpdateSignal& update) {
  const int32_t last = update.nPosition;
  const bool isWholeTop = update.Action == TActionType::atDeleteFrom;
  const int32_t first = isWholeTop ? 0 : last;
  // During an auction the groups at the top are shown as one line at display position 0. Taking
  // one of several away leaves that line in place with less in it, so subscribers get an Edit of 0
  // instead of a Delete.
  const bool isInMerged = GetIsOnAuction() && ToDisplayPosition(last, update.Side) == 0 &&
                          (isWholeTop || AuctionCount(update.Side) > 1);
  if (!isInMerged) {
    // For a deletion down to position 2, notices for 0, 1 and 2 go out while the three groups are
    // still there, so subscribers can read what is about to go.
    for (int32_t position = first; position <= last; ++position) {
      NotifyBookSubscribers(update.Side, position, TBookChangeKind::Delete);
    }
  }
  TBookEntries<BookPriceGroup>& groups = Groups(update.Side);
  for (int32_t position = first; position <= last; ++position) {
    m_arTotals[Index(update.Side)].Subtract(groups[position]);
    m_LargestQtd.Changed(groups[position].nQtd, 0);
  }
  groups.Remove(first, last);
  if (!isInMerged) return first;
  // Unlike the Delete notices this one follows the removal, since the merged line must be read
  // with its new content.
  NotifyBookSubscribers(update.Side, 0, TBookChangeKind::Edit);
  return 0;
}

void TPriceBook::ApplyFullBook(const BookPriceDepthUpdateSignal& update) {
  // Add only accumulates, so the totals of the old book have to go before the new groups are
  // counted.
  m_arTotals = {};
  m_LargestQtd = {};
  for (const TBookSide side : kSides) {
    // A copy, because the update is const while the prices are rounded and the groups then moved
    // into the book.
    std::vector<BookPriceGroup> groups = side == TBookSide::Buy ? update.lstBuy : update.lstSell;
    for (BookPriceGroup& group : groups) {
      group.dPrice = RoundPrice(group.dPrice);
      m_arTotals[Index(side)].Add(group.nQtd, group.nCount);
    }
    Groups(side).Store(std::move(groups));
  }
  m_bHasBook = true;
  FullBookArrived();
  // One notice under Buy stands for both sides here; AddUpdateList later sends Add from position 0
  // for each of them.
  NotifyBookSubscribers(TBookSide::Buy, 0, TBookChangeKind::FullBook);
}

void TPriceBook::SendTinyBook(const TTops& before) const {
  IDataManager* const manager = g_DataManager;
  if (!manager) return;
  const TTops now = GetTops();
  for (const TBookSide side : {TBookSide::Sell, TBookSide::Buy}) {
    // A side without a best group counts as a default one. A side that has just emptied is
    // therefore sent with the default values, and one that was and stays empty is not sent.
    const TGroupData old = before[Index(side)].value_or(TGroupData());
    const TGroupData best = now[Index(side)].value_or(TGroupData());
    // Only price and quantity are compared; a change in the number of offers alone sends nothing.
    if (best.dPrice == old.dPrice && best.nQtd == old.nQtd) continue;
    manager->Add(TinyBookAggregatedData::Of({.AssetID = GetAssetID(),
                                             .dPrice = best.dPrice,
                                             .nQtd = best.nQtd,
                                             .Side = side,
                                             .bPriceBook = true}));
  }
}

}  // namespace kestro
