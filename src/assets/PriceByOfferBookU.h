#pragma once

#include <cstdint>

#include "assets/CustomPriceBookU.h"
#include "assets/OfferBookU.h"

namespace kestro {

// Which offers count by their quantity.
struct TOfferFilter {
  enum class TType : uint8_t { Equal, Below, AtMost, Above, AtLeast };

  bool bActive = false;
  TType Type{};
  int64_t nValue = 0;

  bool Takes(int64_t nQtd) const;
};

// A book by prices that is made from the offers of another book. While somebody watches it, it watches those.
class TPriceByOfferBook final : public TCustomPriceBook, private IAssetBookNotifiable {
 public:
  // The offer book must outlive this one.
  TPriceByOfferBook(const TNewTickerInfo& a_Asset, TOfferBook& a_OfferBook, bool a_bCalc,
                    TOfferFilter filter);
  ~TPriceByOfferBook() override;

  const TOfferFilter& GetFilter() const { return m_Filter; }

 private:
  void FirstSubscriberCame() override;
  void LastSubscriberLeft() override;
  void PriceBookChange(IAssetSender&, TBookSide, int32_t, TBookChangeKind, double) override {}
  void OfferBookChange(IAssetSender& sender, TBookSide side, const TBookUpdateRange& range,
                       TBookChangeKind kind) override;
  int32_t RebuildGroups(TBookSide side);  // the first position that changed

  TOfferBook& m_OfferBook;
  const TOfferFilter m_Filter;
  bool m_bGathering = false;  // more changes of the same list follow
};

}  // namespace kestro
