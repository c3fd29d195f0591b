#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "assets/AssetSubscribers.h"
#include "assets/CustomAssetQuoteU.h"
#include "assets/DailyCloseU.h"
#include "calc/SerieSignals.h"

namespace kestro {

class ICalcData;
class TCalcAsset;

// The live quote of an asset on the calculation thread: the session so far, the closes before it, the best
// offers and the state of trading. What changes goes to the quote of the connector thread as a whole.
class TCalcAssetQuote final : public TCustomAssetQuote {
 public:
  explicit TCalcAssetQuote(TCalcAsset& a_Parent);
  ~TCalcAssetQuote() override;

  const TAssetIdentifier& GetAssetID() const override;
  double GetClose() const override { return m_Day.curClose; }
  double GetVariation() const;                                              // of the day, in percent
  const TQuoteIdentifier& LastQuoteID() const { return m_qidLastQuoteID; }  // the latest ever seen

  // ---- What the data loader hands on

  void AddQuotes(const TSerieSignals& Signals);  // of the daily series
  void Add(const AssetCloseRec& AssetClose);
  void Add(const TinyBookAggregatedData& TinyBook);
  void Add(const TIVRankSignal& Signal);
  void Add(const TTunnelSignal& Tunnel);
  void Add(const TickState& State);
  void Add(const TheoreticalPrice& Theoretical);

  // The connection that serves the asset was made or lost: closes wait for the next daily quote.
  void ConnectionChanged();
  void HoursChanged();  // of its exchange: a day may end at another time
  // The server was told to stop: what is here is old until it comes anew, after the asset is back.
  void Parked();
  void RefreshLastQuote();                     // sends everything again
  void DeleteTrade(const IntraSignal& Trade);  // the exchange cancelled it

  // ---- For assets with series

  void InitializeData();  // takes the last day and the closes before it from the daily series
  void UpdateHistory();   // that has changed
  bool IsQuoted() const { return m_nUpdateDaily > 0; }  // a daily quote has come on this connection

  // ---- Subscribers. They may join, leave and throw while they are told.

  size_t SubscriberCount() const { return m_lstCotationSubscribers.Count(); }
  void AddCotationSubscriber(ICalcAssetCotationNotifiable* a_Notifiable);
  void RemoveCotationSubscriber(ICalcAssetCotationNotifiable* a_Notifiable);
  void AddStateSubscriber(IAssetStateNotifiable* a_Notifiable);
  void RemoveStateSubscriber(IAssetStateNotifiable* a_Notifiable);
  void AddIVRankSubscriber(ICalcAssetIVRankNotifiable* a_Notifiable);
  void RemoveIVRankSubscriber(ICalcAssetIVRankNotifiable* a_Notifiable);

 private:
  std::string Key() const { return GetAssetID().ToString(); }
  void NothingIsNew();  // until the server sends it
  bool UpdateDaily(const QuoteMarkRec& quote, TTradeType tradeType, int64_t nLastQtd);
  void TakeDay(const QuoteMarkRec& quote);
  void StartNewDay(const QuoteMarkRec& quote);
  void ApplyLastClose(const AssetCloseRec& AssetClose);
  void RefreshMarketTime(const TQuoteIdentifier& id);
  void UpdateAverages();
  void LogDailyQuote(const QuoteMarkRec& quote) const;
  TDateTime MarketDate(TDateTime time) const;
  void WriteDay(ICalcData& data, TDateTime dtMarket) const;
  void TakeLastDay(const ICalcData& data);
  void TakeClosesFromSerie();

  void SendQuote(bool bStamped = false);
  void SendCloses();
  // The last close: what hosts are told when they ask for it
  void TakeLastClose(const AssetCloseRec& AssetClose);
  std::optional<TDailyClose> CloseOfDay() const;
  void KeepCloseOfDay(TDateTime dtMarket);
  void PublishClose();
  template <class Call>
  void NotifyCotation(std::string_view where, Call&& call);

  TCalcAsset& m_Parent;
  TMarketSession m_MarketSession;  // of the current quote
  TQuoteIdentifier m_qidQuoteID;   // the current one
  TQuoteIdentifier m_qidLastQuoteID;
  TDailyClose m_LastClose;  // before the market date below; 0 while the server has not told it
  TDateTime m_dtClosesBefore = 0;
  TDateTime m_dtDay = 0, m_dtNextDay = 0;  // the latest market date, and when the next one begins
  bool m_bCloseIsNew = false;              // the server told it on this connection
  TDailyCloses m_PublishedCloses;
  TDateTime m_dtLastCloseRec = 0;  // the last trade of the close that the adjusted close came with
  std::optional<AssetCloseRec> m_acDelayedCloseSignal;  // came before the first daily quote
  std::unordered_map<TIVRankKey, double> m_dctIVRanks;
  QuoteTimeStampTrack m_qttTimeStamp;
  int64_t m_nUpdateDaily = 0;  // since the connection was made
  int64_t m_nUpdateLastClose = 0;
  bool m_bIsOld = false;  // the day
  TAssetSubscribers<ICalcAssetCotationNotifiable> m_lstCotationSubscribers;
  TAssetSubscribers<IAssetStateNotifiable> m_lstStateSubscribers;
  TAssetSubscribers<ICalcAssetIVRankNotifiable> m_lstIVRankSubscribers;
};

}  // namespace kestro
