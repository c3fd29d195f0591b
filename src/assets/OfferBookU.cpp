/*
 * Keeps the single offers of both sides of an asset's book and tells subscribers what changed.
 * AddUpdateList takes a list of server updates; ApplyUpdate hands each one to TBookOffers::Apply,
 * and the range that comes back decides who hears of it, BookRangeNone meaning that the update did
 * not fit. Besides the offers, each side carries running totals that have to change together with
 * them. Until a whole book has come, adds, edits and deletes are refused. The questions and
 * auction calculations further down read the stored offers and work out their answers on each
 * call.
 */
#include "assets/OfferBookU.h"

#include <algorithm>
#include <ranges>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
// A list of 200 is still notified update by update; from 201 on subscribers get one notice per
// side that everything changed.
constexpr size_t kMaxSingleUpdates = 200;

constexpr TBookKind kOfferBook{.strClass = "TOfferBook",
                               .strStatistic = "OfferBook",
                               .Subscribe = &IDataManager::SubscribeBook,
                               .Unsubscribe = &IDataManager::UnsubscribeBook,
                               .RefreshSubscribe = &IDataFeedMarketData::RefreshSubscribeBook,
                               .UpdateDeletion = &ICalcDaemon::UpdateOfferBookDeletion,
                               .RemoveFromDeletionList = &ICalcDaemon::RemoveFromOfferBookDeletionList,
                               .IsAllowedToUnsubscribe = &ICalcDaemon::IsOfferBookAllowedToUnsubscribe};

TBookChangeKind KindOf(TActionType action) {
  switch (action) {
    case TActionType::atAdd:
      return TBookChangeKind::Add;
    case TActionType::atEdit:
      return TBookChangeKind::Edit;
    case TActionType::atDelete:
      return TBookChangeKind::Delete;
    case TActionType::atDeleteFrom:
      return TBookChangeKind::DeleteFrom;
    default:
      // AddUpdateList sends lists with a whole book through ApplyInBulk, so from ApplyOneByOne
      // only unknown actions end here, and subscribers then take the book as new.
      return TBookChangeKind::FullBook;
  }
}

}  // namespace

// ---- TBookOffers

void TBookOffers::TSide::Changed(const BookOffer& from, const BookOffer& to) {
  // An insertion passes an empty `from` and a removal an empty `to`, so one formula serves all
  // cases. An edit from 300 to 500 takes off 300 and adds 500.
  nTotalQtd = AddWrapping(SubtractWrapping(nTotalQtd, from.nQtd), to.nQtd);
  // The difference of the two tests is 1, 0 or -1: an offer that goes from no price to 10.5 raises
  // the count by one, one that moves from 10.5 to 11 leaves it.
  nPriced += (to.dPrice > 0) - (from.dPrice > 0);
  Largest.Changed(from.nQtd, to.nQtd);
}

// The side is emptied first, totals included, and each offer is then counted as an insertion.
// Without the reset the totals of the old book would remain in the new ones.
void TBookOffers::TSide::Store(std::vector<BookOffer> offers, int32_t digits) {
  *this = {};
  for (BookOffer& offer : offers) {
    offer.dPrice = RoundToDecimals(offer.dPrice, digits);
    Changed({}, offer);
  }
  Offers.Store(std::move(offers));
}

// Quantity and offer id come as differences.
void TBookOffers::TSide::Edit(BookOffer& offer, const BookOfferUpdateSignal& update) {
  // `offer` is the stored entry itself and changes in place, so its old values must be copied
  // before the first assignment for Changed to take them off the totals.
  const BookOffer old = offer;
  // A stored 500 and an update of -200 give 300. Price, date and agent replace the old value
  // instead, and fields that the update lacks stay.
  if (update.bHasQtd) offer.nQtd = AddWrapping(offer.nQtd, update.nQtd);
  if (update.bHasPrice) offer.dPrice = update.dPrice;
  if (update.bHasDate) offer.dtOffer = update.dtDate;
  if (update.bHasAgent) offer.nAgent = static_cast<int32_t>(update.nAgent);
  if (update.bHasOfferID) offer.nOfferID = AddWrapping(offer.nOfferID, update.nOfferID);
  Changed(old, offer);
}

void TBookOffers::TSide::Remove(int32_t first, int32_t last) {
  // Both ends are included. The offers are counted out before they go, because afterwards the
  // positions hold others or nothing.
  for (int32_t position = first; position <= last; ++position) Changed(Offers[position], {});
  Offers.Remove(first, last);
}

int64_t TBookOffers::LargestQtd() const {
  int64_t largest = 0;
  for (const TSide& side : m_arSides) {
    // Walks a whole side and gives 0 for an empty one. It is passed as a function, so the walk
    // takes place only if Get calls it.
    const auto find = [&] {
      const auto offer = std::ranges::max_element(side.Offers, {}, &BookOffer::nQtd);
      return offer != side.Offers.end() ? offer->nQtd : 0;
    };
    largest = std::max(largest, side.Largest.Get(find));
  }
  return largest;
}

TBookUpdateRange TBookOffers::Apply(const BookOfferUpdateSignal& update, int32_t digits) {
  TSide& side = m_arSides[Index(update.Side)];
  const int32_t position = update.nPosition;
  const bool exists = m_bHasBook && side.Offers.Has(position);
  switch (update.Action) {
    case TActionType::atAdd:
      // An add may also go right behind the last offer: with 3 offers, positions 0 to 3 are
      // accepted and 4 is refused. Before the first whole book even position 0 is refused.
      if (!exists && !(m_bHasBook && position == side.Offers.Count())) return BookRangeNone;
      side.Offers.Insert(position, {.dtOffer = update.dtDate,
                                    .dPrice = update.dPrice,
                                    .nQtd = update.nQtd,
                                    .nAgent = static_cast<int32_t>(update.nAgent),
                                    .nOfferID = update.nOfferID});
      side.Changed({}, side.Offers[position]);
      return TBookUpdateRange::Create(position);
    case TActionType::atEdit:
      if (!exists) return BookRangeNone;
      side.Edit(side.Offers[position], update);
      return TBookUpdateRange::Create(position);
    case TActionType::atDelete:
      if (!exists) return BookRangeNone;
      side.Remove(position, position);
      return TBookUpdateRange::Create(position);
    case TActionType::atDeleteFrom:  // the best ones down to there
      if (!exists) return BookRangeNone;
      // With position 2 the offers 0, 1 and 2 go, and the former 3 becomes the best one.
      side.Remove(0, position);
      return {position, TBookUpdateRange::kEnd};
    case TActionType::atFullBook:
      // Both sides are replaced, whatever side the update names, and no position is checked. That
      // makes this the way out after updates that did not fit.
      m_arSides[0].Store(update.lstBuy, digits);
      m_arSides[1].Store(update.lstSell, digits);
      m_bHasBook = true;
      return BookRangeAll;
  }
  // The result differs from BookRangeNone, so ApplyUpdate does not treat an unknown action as a
  // failed update.
  return BookRangeAll;  // unknown: changes nothing
}

// ---- Updates

TOfferBook::TOfferBook(const TNewTickerInfo& a_Asset, bool a_bCalc)
    : TCustomBook(kOfferBook, a_Asset, a_bCalc) {}

void TOfferBook::AddUpdateList(const TOfferUpdateList& a_lstUpdate) {
  if (a_lstUpdate.empty()) return;
  const int64_t start = HighResNowNs();
  // nDelay is subtracted from the current time, so it holds a moment on the same clock and not a
  // duration. Only the first update of the list is looked at, and more than a second is logged.
  if (const int64_t delay = start - a_lstUpdate.front()->nDelay; delay > 1000 * kMillisecond) {
    LogPerformance(std::string("DelayBetweenThreads ") + (IsCalc() ? "Calc" : "Main") + " Book : " + Key(),
                   delay, PerformanceLogType::pltThreads);
  }

  const bool hasFullBook = std::ranges::any_of(
      a_lstUpdate, [](const auto& update) { return update->Action == TActionType::atFullBook; });
  const bool isBulk = hasFullBook || a_lstUpdate.size() > kMaxSingleUpdates;
  // A single ordinary update goes out bare, two or more stand between Prepare and Flush, and so
  // does a single whole book.
  const bool isWrapped = isBulk || a_lstUpdate.size() > 1;
  // NotifyBookSubscribers adds to this on calls from SetTheoricPrice too, so each list has to
  // start from 0 for the log line below to be right.
  m_nNotifyTime = 0;
  if (isWrapped) NotifyBothSides(BookRangeNone, TBookChangeKind::Prepare);
  isBulk ? ApplyInBulk(a_lstUpdate) : ApplyOneByOne(a_lstUpdate);
  if (isWrapped) NotifyBothSides(BookRangeNone, TBookChangeKind::Flush);

  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= 30 * kMillisecond) return;
  const std::string line =
      Where("AddUpdateList: ") + Key() + " | " + std::to_string(a_lstUpdate.size()) + " updates |";
  LogPerformance(line, elapsed, PerformanceArea());
  LogPerformance(line + " Notify |", m_nNotifyTime, PerformanceArea());
}

void TOfferBook::ApplyOneByOne(const TOfferUpdateList& updates) {
  for (const auto& update : updates) {
    const TBookUpdateRange range = ApplyUpdate(*update);
    // Subscribers hear of each update before the next one is applied, so the positions in the
    // range match the book they find. After a miss they hear nothing.
    if (range != BookRangeNone) NotifyBookSubscribers(update->Side, range, KindOf(update->Action));
  }
}

void TOfferBook::ApplyInBulk(const TOfferUpdateList& updates) {
  // The ranges are dropped, but misses are still dealt with in ApplyUpdate. For 500 updates this
  // leaves one FullBook notice per side.
  for (const auto& update : updates) ApplyUpdate(*update);
  NotifyBothSides(BookRangeAll, TBookChangeKind::FullBook);
}

TBookUpdateRange TOfferBook::ApplyUpdate(const BookOfferUpdateSignal& update) {
  const TBookUpdateRange range = m_Offers.Apply(update, FloatDigits());
  if (update.Action == TActionType::atFullBook) FullBookArrived();
  // While a refresh is under way further misses are passed over, so one gap in the updates does
  // not lead to a failure for each update after it.
  if (range == BookRangeNone && !IsRefreshRequested()) {
    if (update.Action == TActionType::atDelete) LogError(Where("DeleteOffer: ") + DescribeMiss(update));
    UpdateFailed(update.Action, update.dPrice, update.Side, update.nQtd);
  }
  return range;
}

std::string TOfferBook::DescribeMiss(const BookOfferUpdateSignal& update) const {
  const std::string side = BookSideToString(update.Side);
  if (!m_Offers.HasBook()) return "lstBook nil | Side: " + side;
  return RecordText("Position: ", update.nPosition, " outside BookCount: ", m_Offers[update.Side].Count(),
                    " Side: ", side);
}

void TOfferBook::SetTheoricPrice(double a_sPrice) {
  if (!ChangeTheoricPrice(a_sPrice)) return;
  for (const TBookSide side : {TBookSide::Buy, TBookSide::Sell}) {
    const auto& offers = m_Offers[side];
    // Offers without a price of their own stand at the top, so a look at the best one tells
    // whether the side shows the theoretical price at all. Other sides need no notice.
    if (offers.Has(0) && offers[0].dPrice <= 0) {
      NotifyBookSubscribers(side, BookRangeAll, TBookChangeKind::FullBook);
    }
  }
}

void TOfferBook::NotifyBookSubscribers(TBookSide side, const TBookUpdateRange& range, TBookChangeKind kind) {
  const int64_t start = HighResNowNs();
  NotifySubscribers(side, range.nFirst, kind, [&](IAssetBookNotifiable& subscriber) {
    subscriber.OfferBookChange(*this, side, range, kind);
  });
  m_nNotifyTime += HighResNowNs() - start;
}

void TOfferBook::NotifyBothSides(const TBookUpdateRange& range, TBookChangeKind kind) {
  // The order matters: TPriceByOfferBook takes the Flush of the sell side as the end of the list,
  // so the sell side has to come last.
  NotifyBookSubscribers(TBookSide::Buy, range, kind);
  NotifyBookSubscribers(TBookSide::Sell, range, kind);
}

// ---- Questions

std::optional<TOfferBook::TOfferData> TOfferBook::GetOfferData(int32_t position, TBookSide side) const {
  const auto& offers = m_Offers[side];
  if (!offers.Has(position)) return std::nullopt;
  // A copy, so that the theoretical price put in below never reaches the stored offer, which keeps
  // kInvalidPrice as its mark.
  TOfferData data{offers[position]};
  data.bTheoric = data.dPrice == kInvalidPrice;
  if (data.bTheoric) data.dPrice = ShownTheoricPrice();
  return data;
}

std::optional<TOfferBook::TOfferData> TOfferBook::GetAuctionOfferData(int32_t nIndex, TBookSide Side) const {
  const auto& offers = m_Offers[Side];
  // The zone is judged by the stored price; GetOfferData may then return the theoretical one in
  // its place.
  const bool isInZone = offers.Has(nIndex) && IsInAuctionZone(offers[nIndex].dPrice, Side);
  return isInZone ? GetOfferData(nIndex, Side) : std::nullopt;
}

std::optional<TOfferBook::TOfferData> TOfferBook::GetAllButTheoricOfferData(int32_t nIndex,
                                                                            TBookSide Side) const {
  const std::optional<TOfferData> data = GetOfferData(nIndex, Side);
  return data && !data->bTheoric ? data : std::nullopt;
}

int32_t TOfferBook::FindBuyPriceIndex(double dPrice) const { return FindPriceIndex(TBookSide::Buy, dPrice); }
int32_t TOfferBook::FindSellPriceIndex(double dPrice) const {
  return FindPriceIndex(TBookSide::Sell, dPrice);
}

int32_t TOfferBook::FindPriceIndex(TBookSide side, double price) const {
  if (!m_Offers.HasBook()) return -1;
  // A lower price is worse for a buyer, a higher one for a seller. The value is compared with the
  // result of CompareFloat.
  const int worse = side == TBookSide::Buy ? -1 : 1;
  const std::vector<BookOffer>& offers = m_Offers[side].Stored();
  // Those at the theoretical price stand before all others.
  const auto found = std::ranges::partition_point(offers, [&](const BookOffer& offer) {
    return offer.dPrice != kInvalidPrice && CompareFloat(offer.dPrice, price) == worse;
  });
  return static_cast<int32_t>(found - offers.begin());
}

// ---- Auctions

bool TOfferBook::IsInAuctionZone(double price, TBookSide side) const {
  if (!GetIsOnAuction()) return false;
  // Apply rounds only the prices of a whole book; those of adds and edits are stored as they came,
  // so they are rounded before the comparison.
  const double rounded = RoundPrice(price);
  return rounded <= 0 || CrossesTheoricPrice(side, rounded);  // 0 and less: offered at the auction's price
}

// They stand at the top.
auto TOfferBook::AuctionOffers(TBookSide side) const {
  const auto& offers = m_Offers[side];
  // Stops at the first offer outside the zone and is empty when there is no auction. The result
  // points into the book, so it must be used before the book changes.
  const auto end = std::ranges::find_if_not(
      offers, [&](const BookOffer& offer) { return IsInAuctionZone(offer.dPrice, side); });
  return std::ranges::subrange(offers.begin(), end);
}

int64_t TOfferBook::GetTheoricCount(TBookSide Side, const std::function<bool(int64_t nQtd)>& Filter) const {
  // An empty filter counts every offer of the zone; it is tested first because calling an empty
  // std::function throws.
  return std::ranges::count_if(AuctionOffers(Side),
                               [&](const BookOffer& offer) { return !Filter || Filter(offer.nQtd); });
}

int64_t TOfferBook::GetTotalAuctionQtd(TBookSide Side) const {
  int64_t sum = 0;
  for (const BookOffer& offer : AuctionOffers(Side)) sum = AddWrapping(sum, offer.nQtd);
  return sum;
}

int64_t TOfferBook::GetNotTheoricCount(TBookSide Side) const {
  // TBookOffers treats any side but Buy as Sell, so without this test TBookSide::None would get
  // the count of the sells.
  return Side == TBookSide::Buy || Side == TBookSide::Sell ? m_Offers.PricedCount(Side) : 0;
}

std::optional<TAuctionOverbalance> TOfferBook::GetAuctionOverbalance(bool Relative) const {
  if (!GetIsOnAuction()) return std::nullopt;
  const int64_t buy = GetTotalAuctionQtd(TBookSide::Buy), sell = GetTotalAuctionQtd(TBookSide::Sell);
  // The side with less quantity in the auction is the one looked at; with equal quantities it is
  // Buy, the excess is 0 and the loop takes nothing.
  const TBookSide side = sell < buy ? TBookSide::Sell : TBookSide::Buy;
  const auto& offers = m_Offers[side];
  const auto first = static_cast<int32_t>(GetTheoricCount(side));
  const int64_t excess = side == TBookSide::Sell ? SubtractWrapping(buy, sell) : SubtractWrapping(sell, buy);
  int32_t position = first;
  // Counts how many offers behind those of the auction it takes to cover the excess. With buys of
  // 900, sells of 500 in 3 offers and next sells of 250 and 200, the excess of 400 is covered at
  // position 5: the result is 5, or 2 if relative. If the offers run out first, it ends behind the
  // last one.
  for (int64_t taken = 0; taken < excess && offers.Has(position); ++position) {
    taken = AddSaturating(taken, offers[position].nQtd);
  }
  return TAuctionOverbalance{side, Relative ? position - first : position};
}

bool TOfferBook::IsAuctionOverbalanceIndex(int32_t Index, TBookSide Side, bool Relative) const {
  const std::optional<TAuctionOverbalance> overbalance = GetAuctionOverbalance(Relative);
  // nCount is the end, itself not included. Where the auction has 3 offers and the count is 5,
  // positions 3 and 4 qualify, or 0 and 1 if relative.
  return overbalance && overbalance->Side == Side && Index < overbalance->nCount &&
         Index >= (Relative ? 0 : GetTheoricCount(Side));
}

}  // namespace kestro
