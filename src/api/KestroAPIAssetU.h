/*
 * Joins an asset of the model to the interface that clients use. TAsset and IAsset are public
 * bases; the two notifiable bases are private, since only the class itself registers with the
 * quote and hears from it. Adding a client may start a subscription, and removing the last one
 * ends it.
 */
#pragma once

#include "api/KestroAPIMarketDataInterfacesU.h"
#include "assets/AssetU.h"

namespace kestro {

// An asset that clients can follow; so are its books.
class TKestroAPIAsset final : public TAsset,
                              public IAsset,
                              private IAssetCotationNotifiable,
                              private IAssetStateNotifiable {
 public:
  using TAsset::TAsset;
  ~TKestroAPIAsset() override;

  int32_t APIAddNotifiable(IAssetNotifiable* a_Notifiable) override;
  int32_t APIRemoveNotifiable(IAssetNotifiable* a_Notifiable) override;
  int32_t APIGetAssetID(TAssetIdentifierIn& a_AssetID) const override;
  int32_t APIGetTheoricalPrice(TTheoreticalRec& a_Theorical) const override;
  int32_t APIGetBidAsk(TBidAsk& a_BidAsk) const override;
  int32_t APIGetStatus(TTickerState& a_nStatus) const override;
  int32_t APIGetQuote(TLastQuote& a_Price) const override;

 private:
  std::unique_ptr<TPriceBook> CreatePriceBook() override;
  std::unique_ptr<TOfferBook> CreateOfferBook() override;
  void AssetTinyBookChange(IAssetSender& sender) override;
  void AssetCotationChange(IAssetSender& sender) override;
  void AssetTheoreticalChange(IAssetSender& sender) override;
  void AssetStateChange(IAssetSender& sender, TTickerState previousState) override;

  template <class Notifiable, class Call>
  void NotifyClients(Call&& call);
  void LeaveWhenAlone();

  // One list for clients of all kinds. It does not record who wants what: NotifyClients finds that
  // out by a cast in every round.
  TListSubscriber<IAssetNotifiable> m_lstNotifiables;
};

}  // namespace kestro
