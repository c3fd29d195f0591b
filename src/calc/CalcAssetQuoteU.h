#pragma once

#include <optional>

#include "assets/AssetSubscribers.h"
#include "assets/CustomAssetQuoteU.h"
#include "calc/SerieSignals.h"

namespace kestro {

class TCalcAsset;

// The live quote of an asset on the calculation thread. What changes goes to the quote of the connector
// thread as a whole.
class TCalcAssetQuote final : public TCustomAssetQuote {
 public:
  explicit TCalcAssetQuote(TCalcAsset& a_Parent);

  const TAssetIdentifier& GetAssetID() const override;
  double GetClose() const override { return m_Day.curClose; }
  size_t SubscriberCount() const { return m_lstCotationSubscribers.Count(); }

  // ---- What the data loader hands on

  void AddQuotes(const TSerieSignals& Signals);  // of the daily series
  void AddLastClose(const AssetCloseRec& AssetClose);
  void AddTinyBook(const TinyBookAggregatedData& TinyBook);
  void AddIVRank(const TIVRankSignal& Signal);
  void AddTunnelSignal(const TTunnelSignal& Tunnel);
  void AddAssetState(const TickState& State);
  void AddTheoreticalInfo(const TheoreticalPrice& Theoretical);

  // The connection that serves the asset was made or lost: closes wait for the next daily quote.
  void ConnectionChanged();
  void UpdateHistory();     // the asset has a new history
  void RefreshLastQuote();  // sends everything again

 private:
  TCalcAsset& m_Parent;
  TAssetSubscribers<ICalcAssetCotationNotifiable> m_lstCotationSubscribers;
};

}  // namespace kestro
