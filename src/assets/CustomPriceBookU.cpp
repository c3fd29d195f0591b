/*
 * Shows the price levels of a book as an auction would leave them. AuctionCount finds how many top
 * prices would execute at the theoretical price; ToDisplayPosition and GetGroupData use it to fold
 * those into shown row 0, while the searches work on internal positions and use it to choose their
 * start. The merged count is not stored, so each question counts anew and a change of the
 * theoretical price takes effect at once.
 */
#include "assets/CustomPriceBookU.h"

#include <algorithm>

namespace kestro {

// ---- Auctions

void TCustomPriceBook::SetTheoricPrice(double a_sPrice) {
  if (!ChangeTheoricPrice(a_sPrice)) return;
  NotifyBookSubscribers(TBookSide::Buy, 0, TBookChangeKind::Add);
  NotifyBookSubscribers(TBookSide::Sell, 0, TBookChangeKind::Add);
  NotifyBookSubscribers(TBookSide::Sell, 0, TBookChangeKind::TheoricPrice);
}

int32_t TCustomPriceBook::AuctionCount(TBookSide side) const {
  if (!GetIsOnAuction()) return 0;
  const auto& groups = GetGroups(side);
  // Relies on the best-first order: at a theoretical price of 10.0, buy prices 10.2, 10.0 and 9.9
  // give 2. A negative price counts as executing.
  const auto end = std::ranges::find_if_not(groups, [&](const BookPriceGroup& group) {
    return group.dPrice < 0 || CrossesTheoricPrice(side, group.dPrice);
  });
  return static_cast<int32_t>(end - groups.begin());
}

int32_t TCustomPriceBook::ToDisplayPosition(int32_t position, TBookSide side) const {
  if (!GetIsOnAuction()) return position;
  const int32_t merged = AuctionCount(side);
  // With three merged prices, internal positions 0 to 2 become 0, 3 becomes 1, and a count of 5
  // becomes 3.
  return std::max(merged > 0 ? position - merged + 1 : position, 0);
}

std::optional<TAuctionOverbalance> TCustomPriceBook::GetAuctionOverbalance() const {
  const auto buy = GetBuyGroupData(0), sell = GetSellGroupData(0);
  if (!GetIsOnAuction() || !buy || !sell) return std::nullopt;
  const TBookSide side = sell->nQtd < buy->nQtd ? TBookSide::Sell : TBookSide::Buy;
  const int64_t excess = side == TBookSide::Sell ? SubtractWrapping(buy->nQtd, sell->nQtd)
                                                 : SubtractWrapping(sell->nQtd, buy->nQtd);
  // If row 0 shows 500 to buy and 300 to sell, 200 are left over. Sell rows 1 and 2 with 150 and
  // 100 take them, so the loop ends with position 3, one past the last row taken. Equal quantities
  // give 1, for which IsAuctionOverbalanceIndex accepts no row.
  int32_t position = 1;
  for (int64_t taken = 0; taken < excess; ++position) {
    const auto group = GetGroupData(position, side);
    if (!group) break;
    taken = AddSaturating(taken, group->nQtd);
  }
  return TAuctionOverbalance{side, position};
}

bool TCustomPriceBook::IsAuctionOverbalanceIndex(int32_t Index, TBookSide Side) const {
  const std::optional<TAuctionOverbalance> overbalance = GetAuctionOverbalance();
  return overbalance && overbalance->Side == Side && Index > 0 && Index < overbalance->nCount;
}

// ---- Questions

std::optional<TCustomPriceBook::TGroupData> TCustomPriceBook::GetGroupData(int32_t position,
                                                                           TBookSide side) const {
  const auto& groups = GetGroups(side);
  if (!groups.Has(position)) return std::nullopt;
  const int32_t merged = AuctionCount(side);
  if (position > 0 && merged > 0) {
    // With three merged prices, shown row 1 is internal position 3. The check above comes first
    // and also keeps a huge position from overflowing this sum.
    position += merged - 1;
    if (!groups.Has(position)) return std::nullopt;
  }

  TGroupData data{groups[position]};
  data.bTheoric = data.dPrice == kInvalidPrice;
  if (position == 0 && GetIsOnAuction()) {
    data.bTheoric = data.bTheoric || CrossesTheoricPrice(side, data.dPrice);
    // data is a copy that already holds group 0, so the sums start at 1 and leave the book as it
    // is.
    for (int32_t other = 1; other < merged; ++other) {
      data.nQtd = AddWrapping(data.nQtd, groups[other].nQtd);
      data.nCount += groups[other].nCount;
    }
  }
  if (data.bTheoric) data.dPrice = ShownTheoricPrice();
  return data;
}

// Searches of the sell side begin with the last price of an auction, those of the buy side after it.
int32_t TCustomPriceBook::FindStart(TBookSide side) const {
  const int32_t merged = AuctionCount(side);
  return side == TBookSide::Buy ? merged : std::max(merged - 1, 0);
}

int32_t TCustomPriceBook::FindPrice(TBookSide side, double price) const {
  const auto& groups = GetGroups(side);
  const double tolerance = PriceTolerance();
  for (int32_t position = FindStart(side); position < groups.Count(); ++position) {
    if (SameFloat(groups[position].dPrice, price, tolerance)) return position;
  }
  return -1;
}

int32_t TCustomPriceBook::FindClosestPrice(TBookSide side, double price) const {
  const auto& groups = GetGroups(side);
  const double tolerance = PriceTolerance();
  const int worse = side == TBookSide::Buy ? -1 : 1;
  int32_t closest = -1;
  for (int32_t position = FindStart(side); position < groups.Count(); ++position) {
    // The order lets the search stop at the first worse price. Buy prices 10.3, 10.1 and 9.9 give
    // position 1 for 10.0, and -1 for 10.5.
    if (CompareFloatEps(groups[position].dPrice, price, tolerance) == worse) break;
    closest = position;
  }
  return closest;
}

uint32_t TCustomPriceBook::FindCount(TBookSide side, double price) const {
  const int32_t position = FindPrice(side, price);
  return position >= 0 ? GetGroups(side)[position].nCount : 0;
}

int64_t TCustomPriceBook::GetMaxQtd() const {
  const auto find = [this] { return LargestQtd(TBookUpdateRange::kEnd); };
  // The kept value covers every price, whereas LargestQtd skips all merged prices but the last
  // during an auction, so that result is neither taken from m_LargestQtd nor put there.
  return GetIsOnAuction() ? find() : m_LargestQtd.Get(find);
}

int64_t TCustomPriceBook::LargestQtd(int32_t positions) const {
  int64_t largest = 0;
  for (const TBookSide side : {TBookSide::Buy, TBookSide::Sell}) {
    const auto& groups = GetGroups(side);
    const int32_t end = std::min(positions, groups.Count());
    for (int32_t position = std::max(AuctionCount(side) - 1, 0); position < end; ++position) {
      largest = std::max(largest, groups[position].nQtd);
    }
  }
  return largest;
}

void TCustomPriceBook::NotifyBookSubscribers(TBookSide side, int32_t position, TBookChangeKind kind) {
  const int32_t shown = ToDisplayPosition(position, side);
  NotifySubscribers(side, shown, kind, [&](IAssetBookNotifiable& subscriber) {
    subscriber.PriceBookChange(*this, side, shown, kind, 0);
  });
}

}  // namespace kestro
