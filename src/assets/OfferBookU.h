#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "assets/CustomBookU.h"

namespace kestro {

using TOfferUpdateList = std::vector<std::unique_ptr<BookOfferUpdateSignal>>;

// The offers of both sides, as the server's updates make them.
class TBookOffers final {
 public:
  // The positions that changed; BookRangeNone when the update does not fit what is here, which then stays as
  // it is. The prices of a whole book are rounded to the digits.
  TBookUpdateRange Apply(const BookOfferUpdateSignal& update, int32_t digits);

  bool HasBook() const { return m_bHasBook; }  // a whole one came, which updates build on
  const TBookEntries<BookOffer>& operator[](TBookSide side) const { return m_arSides[Index(side)].Offers; }
  int64_t TotalQtd(TBookSide side) const { return m_arSides[Index(side)].nTotalQtd; }
  int64_t PricedCount(TBookSide side) const { return m_arSides[Index(side)].nPriced; }
  int64_t LargestQtd() const;

 private:
  struct TSide {
    void Store(std::vector<BookOffer> offers, int32_t digits);
    void Edit(BookOffer& offer, const BookOfferUpdateSignal& update);
    void Remove(int32_t first, int32_t last);
    void Changed(const BookOffer& from, const BookOffer& to);  // an empty one: there is none

    TBookEntries<BookOffer> Offers;
    int64_t nTotalQtd = 0;
    int64_t nPriced = 0;  // with a price of their own
    TLargestQtd Largest;
  };
  static size_t Index(TBookSide side) { return side == TBookSide::Buy ? 0 : 1; }

  std::array<TSide, 2> m_arSides;
  bool m_bHasBook = false;
};

// All offers of an asset, one by one.
class TOfferBook : public TCustomBook {
 public:
  TOfferBook(const TNewTickerInfo& a_Asset, bool a_bCalc);

  void AddUpdateList(const TOfferUpdateList& a_lstUpdate);
  void SetTheoricPrice(double a_sPrice);

  int32_t GetBuyCount() const { return m_Offers[TBookSide::Buy].Count(); }
  int32_t GetSellCount() const { return m_Offers[TBookSide::Sell].Count(); }
  int64_t GetTotalBuyQtd() const { return m_Offers.TotalQtd(TBookSide::Buy); }
  int64_t GetTotalSellQtd() const { return m_Offers.TotalQtd(TBookSide::Sell); }
  int64_t GetMaxQtd() const { return m_Offers.LargestQtd(); }  // of a single offer
  const TBookOffers& GetOffers() const { return m_Offers; }

  struct TOfferData : BookOffer {  // an offer at the theoretical price has that one
    bool bTheoric = false;
  };
  // By position, the best one being 0. Nothing where there is none, or not one of that kind.
  std::optional<TOfferData> GetBuyOfferData(int32_t nIndex) const {
    return GetOfferData(nIndex, TBookSide::Buy);
  }
  std::optional<TOfferData> GetSellOfferData(int32_t nIndex) const {
    return GetOfferData(nIndex, TBookSide::Sell);
  }
  std::optional<TOfferData> GetAuctionOfferData(int32_t nIndex, TBookSide Side) const;
  std::optional<TOfferData> GetAllButTheoricOfferData(int32_t nIndex, TBookSide Side) const;

  // How many offers have a worse price; -1 before there is a book.
  int32_t FindBuyPriceIndex(double dPrice) const;
  int32_t FindSellPriceIndex(double dPrice) const;

  // The offers that the auction would execute if it ended now; those whose quantity the filter takes.
  int64_t GetTheoricCount(TBookSide Side, const std::function<bool(int64_t nQtd)>& Filter = {}) const;
  int64_t GetTotalAuctionQtd(TBookSide Side) const;
  int64_t GetNotTheoricCount(TBookSide Side) const;  // with a price of their own

  // `Relative`: counted from the end of the auction's offers, not from the best one.
  std::optional<TAuctionOverbalance> GetAuctionOverbalance(bool Relative) const;
  bool IsAuctionOverbalanceIndex(int32_t Index, TBookSide Side, bool Relative) const;

 private:
  void ApplyOneByOne(const TOfferUpdateList& updates);
  void ApplyInBulk(const TOfferUpdateList& updates);
  TBookUpdateRange ApplyUpdate(const BookOfferUpdateSignal& update);
  std::string DescribeMiss(const BookOfferUpdateSignal& update) const;
  void NotifyBookSubscribers(TBookSide side, const TBookUpdateRange& range, TBookChangeKind kind);
  void NotifyBothSides(const TBookUpdateRange& range, TBookChangeKind kind);

  std::optional<TOfferData> GetOfferData(int32_t position, TBookSide side) const;
  int32_t FindPriceIndex(TBookSide side, double price) const;
  bool IsInAuctionZone(double price, TBookSide side) const;
  auto AuctionOffers(TBookSide side) const;

  TBookOffers m_Offers;
  int64_t m_nNotifyTime = 0;  // ns that subscribers took of the current list
};

}  // namespace kestro
