#pragma once

#include <memory>
#include <vector>

#include "assets/CustomPriceBookU.h"

namespace kestro {

using TPriceUpdateList = std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>;

// The book by prices as the server keeps it. That of the calculation thread also tells the calculation when
// the best price or its quantity changes.
class TPriceBook : public TCustomPriceBook {
 public:
  TPriceBook(const TNewTickerInfo& a_Asset, bool a_bCalc);

  void AddUpdateList(const TPriceUpdateList& a_lstUpdate);

  int64_t GetTotalBuyQtd() const { return m_arTotals[0].nQtd; }
  int64_t GetTotalSellQtd() const { return m_arTotals[1].nQtd; }
  int64_t GetBuyOfferCount() const { return m_arTotals[0].nOffers; }
  int64_t GetSellOfferCount() const { return m_arTotals[1].nOffers; }

 private:
  struct TTotals {
    int64_t nQtd = 0;
    int64_t nOffers = 0;
    void Add(int64_t quantity, int64_t offers) {
      nQtd = AddSaturating(nQtd, quantity);
      nOffers = AddSaturating(nOffers, offers);
    }
    void Subtract(const BookPriceGroup& group) {
      nQtd = SubtractWrapping(nQtd, group.nQtd);
      nOffers = SubtractWrapping(nOffers, group.nCount);
    }
  };
  using TTops = std::array<std::optional<TGroupData>, 2>;

  static constexpr int32_t kNoChange = TBookUpdateRange::kEnd;

  bool Fits(const BookPriceDepthUpdateSignal& update) const;
  int32_t ApplyUpdate(const BookPriceDepthUpdateSignal& update);  // the first position that changed
  void AddGroup(const BookPriceDepthUpdateSignal& update);
  void EditGroup(const BookPriceDepthUpdateSignal& update);
  int32_t DeleteGroups(const BookPriceDepthUpdateSignal& update);
  void ApplyFullBook(const BookPriceDepthUpdateSignal& update);

  TTops GetTops() const { return {GetBuyGroupData(0), GetSellGroupData(0)}; }
  void SendTinyBook(const TTops& before) const;

  std::array<TTotals, 2> m_arTotals;
  bool m_bHasBook = false;  // a whole one came, which updates build on
};

}  // namespace kestro
