/*
 * Builds a book by prices out of the offers in a TOfferBook, leaving out those the filter refuses.
 * It subscribes to the offer book when its own first subscriber comes and leaves with the last
 * one. Each notice from there rebuilds both sides from scratch, and the comparison with the old
 * groups yields the first position to report. Notices between Prepare and Flush are skipped, so a
 * list costs one rebuild.
 */
#include "assets/PriceByOfferBookU.h"

#include <algorithm>
#include <utility>

namespace kestro {
namespace {

constexpr TBookKind kPriceByOfferBook{.strClass = "TPriceByOfferBook"};  // asks no server for anything

bool IsSameGroup(const BookPriceGroup& a, const BookPriceGroup& b) {
  return a.dPrice == b.dPrice && a.nQtd == b.nQtd && a.nCount == b.nCount;
}

}  // namespace

bool TOfferFilter::Takes(int64_t nQtd) const {
  if (!bActive) return true;
  switch (Type) {
    case TType::Equal:
      return nQtd == nValue;
    case TType::Below:
      return nQtd < nValue;
    case TType::AtMost:
      return nQtd <= nValue;
    case TType::Above:
      return nQtd > nValue;
    case TType::AtLeast:
      return nQtd >= nValue;
  }
  return true;
}

TPriceByOfferBook::TPriceByOfferBook(const TNewTickerInfo& a_Asset, TOfferBook& a_OfferBook, bool a_bCalc,
                                     TOfferFilter filter)
    : TCustomPriceBook(kPriceByOfferBook, a_Asset, a_bCalc), m_OfferBook(a_OfferBook), m_Filter(filter) {}

// The offer book knows this object by pointer and outlives it, so the subscription must end here.
TPriceByOfferBook::~TPriceByOfferBook() { m_OfferBook.RemoveBookSubscriber(this); }

void TPriceByOfferBook::FirstSubscriberCame() {
  // If the last subscriber left between Prepare and Flush, the flag is still set and would block
  // every later change.
  m_bGathering = false;
  m_OfferBook.AddBookSubscriber(this);
  RebuildGroups(TBookSide::Buy);
  RebuildGroups(TBookSide::Sell);
}

void TPriceByOfferBook::LastSubscriberLeft() { m_OfferBook.RemoveBookSubscriber(this); }

void TPriceByOfferBook::OfferBookChange(IAssetSender&, TBookSide side, const TBookUpdateRange&,
                                        TBookChangeKind kind) {
  if (kind == TBookChangeKind::Prepare) m_bGathering = true;
  // Prepare and Flush come for Buy and then Sell. Only the second Flush ends the gathering, and
  // that same call goes on to rebuild.
  if (kind == TBookChangeKind::Flush && side == TBookSide::Sell) m_bGathering = false;
  if (m_bGathering) return;
  RememberTopPrices();
  for (const TBookSide which : {TBookSide::Buy, TBookSide::Sell}) {
    const int32_t first = RebuildGroups(which);
    // In an auction the top groups are shown as one, so a change further down may alter position
    // 0.
    if (first >= 0) NotifyBookSubscribers(which, GetIsOnAuction() ? 0 : first, TBookChangeKind::Add);
  }
}

int32_t TPriceByOfferBook::RebuildGroups(TBookSide side) {
  if (!m_OfferBook.GetWaitingForData()) FullBookArrived();
  std::vector<BookPriceGroup> groups;
  for (const BookOffer& offer : m_OfferBook.GetOffers()[side].Stored()) {
    if (!m_Filter.Takes(offer.nQtd)) continue;
    const double price = RoundPrice(offer.dPrice);
    // Only the last group is compared, so offers of one price must be neighbours. Two at 10 with
    // 100 and 200 make one group of 300 with a count of 2.
    if (groups.empty() || groups.back().dPrice != price) groups.push_back({.dPrice = price});
    groups.back().nQtd = AddWrapping(groups.back().nQtd, offer.nQtd);
    ++groups.back().nCount;
  }
  TBookEntries<BookPriceGroup>& current = Groups(side);
  const TBookEntries<BookPriceGroup> old = std::exchange(current, {});
  current.Store(std::move(groups));
  m_LargestQtd = {};
  // Stops at the first difference or at the end of the shorter list. If 5 groups shrink to the
  // first 3 of them, the result is 3, below the larger count of 5 and so a change; identical lists
  // of 5 give 5 and thus -1.
  const auto [changed, _] = std::ranges::mismatch(current, old, IsSameGroup);
  const auto first = static_cast<int32_t>(changed - current.begin());
  return first < std::max(current.Count(), old.Count()) ? first : -1;
}

}  // namespace kestro
