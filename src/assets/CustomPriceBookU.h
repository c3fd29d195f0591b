#pragma once

#include <array>
#include <optional>

#include "assets/CustomBookU.h"

namespace kestro {

// The prices of a book, each with all that is offered there.
//
// While an auction is under way, the prices at which it would execute are shown as one, at the top: the price
// where it would end. Updates, lists and the Find functions count every price (internal positions);
// everything else counts what is shown.
class TCustomPriceBook : public TCustomBook {
 public:
  void SetTheoricPrice(double a_sPrice);

  int32_t GetBuyCount() const { return ToDisplayPosition(Buy().Count(), TBookSide::Buy); }
  int32_t GetSellCount() const { return ToDisplayPosition(Sell().Count(), TBookSide::Sell); }
  const TBookEntries<BookPriceGroup>& GetGroups(TBookSide side) const { return m_arGroups[Index(side)]; }

  // Without an auction in mind; 0 when the side is empty.
  double GetTopBuyPrice() const { return TopPrice(Buy()); }
  double GetTopSellPrice() const { return TopPrice(Sell()); }
  double GetBottomBuyPrice() const { return BottomPrice(Buy()); }
  double GetBottomSellPrice() const { return BottomPrice(Sell()); }
  // The top prices before the last list of updates.
  double GetLastBuyOfferPrice() const { return m_arLastOfferPrices[0]; }
  double GetLastSellOfferPrice() const { return m_arLastOfferPrices[1]; }

  struct TGroupData : BookPriceGroup {
    bool bTheoric = false;  // the price is that of the auction
  };
  // What is shown at a position, 0 being the best.
  std::optional<TGroupData> GetBuyGroupData(int32_t nIndex) const {
    return GetGroupData(nIndex, TBookSide::Buy);
  }
  std::optional<TGroupData> GetSellGroupData(int32_t nIndex) const {
    return GetGroupData(nIndex, TBookSide::Sell);
  }

  // Internal positions; -1 when there is none. The closest price is the last one that is as good or better.
  int32_t FindBuyPrice(double dPrice) const { return FindPrice(TBookSide::Buy, dPrice); }
  int32_t FindSellPrice(double dPrice) const { return FindPrice(TBookSide::Sell, dPrice); }
  int32_t FindClosestBuyPrice(double dPrice) const { return FindClosestPrice(TBookSide::Buy, dPrice); }
  int32_t FindClosestSellPrice(double dPrice) const { return FindClosestPrice(TBookSide::Sell, dPrice); }
  uint32_t FindBuyCount(double dPrice) const { return FindCount(TBookSide::Buy, dPrice); }
  uint32_t FindSellCount(double dPrice) const { return FindCount(TBookSide::Sell, dPrice); }

  // The largest quantity at one price; GetMaxBMQtd looks at the 31 best prices of each side.
  int64_t GetMaxQtd() const;
  int64_t GetMaxBMQtd() const { return LargestQtd(31); }

  std::optional<TAuctionOverbalance> GetAuctionOverbalance() const;
  bool IsAuctionOverbalanceIndex(int32_t Index, TBookSide Side) const;

 protected:
  using TCustomBook::TCustomBook;

  static size_t Index(TBookSide side) { return side == TBookSide::Buy ? 0 : 1; }
  TBookEntries<BookPriceGroup>& Groups(TBookSide side) { return m_arGroups[Index(side)]; }
  TLargestQtd m_LargestQtd;  // whoever changes the groups tells it; prices of an auction are not left out
  void RememberTopPrices() { m_arLastOfferPrices = {GetTopBuyPrice(), GetTopSellPrice()}; }

  std::optional<TGroupData> GetGroupData(int32_t position, TBookSide side) const;
  int32_t AuctionCount(TBookSide side) const;  // prices at which the auction would execute
  int32_t ToDisplayPosition(int32_t position, TBookSide side) const;
  void NotifyBookSubscribers(TBookSide side, int32_t position, TBookChangeKind kind);  // internal position

 private:
  const TBookEntries<BookPriceGroup>& Buy() const { return m_arGroups[0]; }
  const TBookEntries<BookPriceGroup>& Sell() const { return m_arGroups[1]; }
  static double TopPrice(const TBookEntries<BookPriceGroup>& groups) {
    return groups.Has(0) ? groups[0].dPrice : 0;
  }
  static double BottomPrice(const TBookEntries<BookPriceGroup>& groups) {
    return groups.Has(0) ? groups[groups.Count() - 1].dPrice : 0;
  }
  int32_t FindPrice(TBookSide side, double price) const;
  int32_t FindClosestPrice(TBookSide side, double price) const;
  int32_t FindStart(TBookSide side) const;
  uint32_t FindCount(TBookSide side, double price) const;
  int64_t LargestQtd(int32_t positions) const;

  std::array<TBookEntries<BookPriceGroup>, 2> m_arGroups;
  std::array<double, 2> m_arLastOfferPrices{};
};

}  // namespace kestro
