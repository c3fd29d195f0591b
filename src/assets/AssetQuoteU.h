#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "assets/AssetSignals.h"
#include "assets/AssetSubscribers.h"
#include "assets/CustomAssetQuoteU.h"
#include "assets/SharedQuoteU.h"

namespace kestro {

class TAsset;
class TPriceBook;

// The live quote of an asset on the connector thread. It tells its subscribers there and then; they may join,
// leave and throw meanwhile. While somebody watches it the server keeps sending; some time after the last one
// left, the asset is parked.
class TAssetQuote final : public TCustomAssetQuote {
 public:
  explicit TAssetQuote(TAsset& a_Parent);
  ~TAssetQuote() override;

  TAsset& Asset() const { return m_Parent; }
  const TAssetIdentifier& GetAssetID() const override;

  // ---- What comes from the data loader

  void Add(const FullQuoteAssetSignal& Quote);
  void Add(const TinyBookAggregatedData& TinyBookAgg);
  void Add(const TheoreticalPrice& Theoretical);
  void Add(const TIVRankSignal& Signal);
  void Add(const FullLastCloseAssetSignal& AssetClose);
  void Add(const TAssetParked& Parked);  // nothing is known any more, until it comes anew

  // ---- Subscribers

  // Also asks for the tiny book, where that is not subscribed with the asset.
  void AddCotationSubscriber(IAssetCotationNotifiable* a_Notifiable, std::string_view a_strName = {},
                             bool a_bSkipSubscribeTinyBook = false);
  void RemoveCotationSubscriber(IAssetCotationNotifiable* a_Notifiable);
  size_t CotationSubscriberCount() const { return m_lstCotationSubscribers.Count(); }
  void AddStateSubscriber(IAssetStateNotifiable* a_Notifiable, std::string_view a_strName = {});
  void RemoveStateSubscriber(IAssetStateNotifiable* a_Notifiable);
  // The first subscriber of a value asks the server for it, which then sends it as long as there is the
  // asset.
  void AddIVRankSubscriber(IAssetIVRankNotifiable* a_Notifiable, TIVRankSubscribeType kind,
                           TDateTime dtMaturity = 0);
  void RemoveIVRankSubscriber(IAssetIVRankNotifiable* a_Notifiable, TIVRankSubscribeType kind,
                              TDateTime dtMaturity = 0);
  // For those who read prices without being told of changes: brings a parked asset back.
  void KeepSubscribed();
  bool IsFresh() const;  // traded since the working day before today; older days are no news

  void NotifyCotationChange();
  void NotifyTinyBookChange(TBookSide side = TBookSide::Both);
  // At once, where the edition gathers changes.
  void DoNotifyCotationChange();
  void DoNotifyTinyBookChange(TBookSide side = TBookSide::Both);
  int64_t ClockLastNotify() const { return m_nClockLastNotify; }  // of gathered changes
  void SetClockLastNotify(int64_t value) { m_nClockLastNotify = value; }

  // ---- Values. All others are in Day() and Closes().

  // From the price book while somebody keeps that subscribed, else as they came.
  double BuyOfferPrice() const;
  double SellOfferPrice() const;
  int64_t BuyOfferQtd() const;
  int64_t SellOfferQtd() const;
  double LastBuyOfferPrice() const;  // before the last change
  double LastSellOfferPrice() const;
  TBookSide LastUpdateSide() const { return m_bsLastUpdateSide; }  // of the best offers
  // What subscribers are being told of; both sides when the best offers are told again.
  TBookSide NotifiedSide() const { return m_bsNotifiedSide; }
  // Whether the best offer is from before the line was lost.
  bool IsOfferOld(TBookSide side) const { return side == TBookSide::Buy ? m_bBuyIsOld : m_bSellIsOld; }
  double LastTheoricalPrice() const { return m_dLastTheoricalPrice; }
  double DisplayOpen() const { return DisplayPrice(m_Day.curOpen); }  // with the digits that are shown
  double DisplayMax() const { return DisplayPrice(m_Day.curMax); }
  double DisplayMin() const { return DisplayPrice(m_Day.curMin); }
  double DisplayClose() const { return DisplayPrice(GetClose()); }
  double DisplayQtd() const;                     // of the last trade
  double AssetIV() const { return m_dAssetIV; }  // implied volatility
  double IVRank() const { return m_dIVRank; }
  double MaturityIV(TDateTime dtMaturity) const;                  // 0 when it is not known
  int64_t ClockTinyUpdate() const { return m_nClockTinyUpdate; }  // LastTinyUpdate() by HighResNowNs()

  // Changes in percent: against the closes as they were, and against those adjusted for corporate events.
  struct TVariations {
    double dDay = 0;
    double dWeek = 0;
    double dMonth = 0;
    double dYear = 0;
    double d12Months = 0;
  };
  const TVariations& Variations() const { return m_Variations; }
  const TVariations& AdjustedVariations() const { return m_AdjustedVariations; }
  double VariacaoLeilao() const { return m_dAdjustedVariacaoLeilao; }  // of the auction's price

 private:
  std::string Key() const { return GetAssetID().ToString(); }
  double DisplayPrice(double price) const;
  const TPriceBook* WatchedPriceBook() const;
  TDateTime Now() const;
  void Share();  // with other threads, before anybody is told
  bool NotifyLater(bool bTiny);
  void UpdatePercentages();
  void LastCotationSubscriberLeft();
  void NotifyStateChange(TTickerState previous);
  TNotification Notification(const char* pass, size_t statistic, int64_t slowCall) const;
  template <class Call>
  void Tell(const char* pass, size_t statistic, int64_t slowCall, Call&& call);

  TAsset& m_Parent;
  TVariations m_Variations;
  TVariations m_AdjustedVariations;
  double m_dAdjustedVariacaoLeilao = 0;
  double m_dLastTheoricalPrice = 0;
  TBookSide m_bsLastUpdateSide = TBookSide::None;
  TBookSide m_bsNotifiedSide = TBookSide::None;
  double m_dLastBuyOfferPrice = 0;
  double m_dLastSellOfferPrice = 0;
  int64_t m_nClockTinyUpdate = 0;
  int64_t m_nClockLastNotify = HighResNowNs();
  double m_dAssetIV = 0;
  double m_dIVRank = 0;
  std::unordered_map<TIVRankKey, double> m_dctIVMaturity;
  std::shared_ptr<TSharedQuote> m_Shared;  // from the first value on, when the exchange is known
  TAssetSubscribers<IAssetCotationNotifiable> m_lstCotationSubscribers;
  TAssetSubscribers<IAssetStateNotifiable> m_lstStateSubscribers;
  std::unordered_map<TIVRankKey, TListSubscriber<IAssetIVRankNotifiable>> m_dctIVRankSubscribers;
};

}  // namespace kestro
