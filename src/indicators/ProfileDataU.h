#pragma once

#include <cstdint>
#include <limits>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "indicators/IndicatorDataU.h"

// Results that are no lines: what was traded at each price, and by whom.
namespace kestro {

class TCustomAsset;

// The trades of each period by price.
class TVolumeProfileData final : public TIndicatorData {
 public:
  // What subscribers are told in place of an item.
  static constexpr int32_t kAllChanged = std::numeric_limits<int32_t>::max();
  static constexpr int32_t kLargestChanged = kAllChanged - 1;  // the largest quantity of the last period

  TVolumeProfileData(RequestSerieRec a_Request, const TCustomAsset& asset)
      : TIndicatorData(std::move(a_Request)), m_Asset(asset) {}
  const std::vector<VolumeProfileRec>& Periods() const { return m_lstPeriods; }
  void AddVolumeProfile(std::vector<VolumeProfileResultRec> lstResults);

 private:
  const TCustomAsset& m_Asset;
  std::vector<VolumeProfileRec> m_lstPeriods;
};

// The market profile of each day.
class TTPOProfileData final : public TIndicatorData {
 public:
  TTPOProfileData(RequestSerieRec a_Request, const TCustomAsset& asset)
      : TIndicatorData(std::move(a_Request)), m_Asset(asset) {}
  const std::vector<MarketProfileRec>& Profiles() const { return m_lstProfiles; }
  void AddMarketProfile(std::vector<MarketProfileResultRec> lstResults);

 private:
  const TCustomAsset& m_Asset;
  std::vector<MarketProfileRec> m_lstProfiles;
};

// Candles with what was traded at each of their prices.
template <class Candle, class Result>
class TCandlePricesData final : public TIndicatorData {
 public:
  TCandlePricesData(RequestSerieRec a_Request, const TCustomAsset& asset)
      : TIndicatorData(std::move(a_Request)), m_Asset(asset) {}
  const std::vector<Candle>& Candles() const { return m_lstCandles; }
  void AddCandles(std::vector<Result> lstResults);  // tells only of complete lists

 private:
  const TCustomAsset& m_Asset;
  std::vector<Candle> m_lstCandles;
};
using TCandleAgressorData = TCandlePricesData<CandleAgressorRec, CandleAgressorResultRec>;
using TTradeDetectorData = TCandlePricesData<CandleDetectorRec, CandleDetectorResultRec>;
extern template class TCandlePricesData<CandleAgressorRec, CandleAgressorResultRec>;
extern template class TCandlePricesData<CandleDetectorRec, CandleDetectorResultRec>;

// Large orders that were filled in several trades.
class TBoletadaData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;
  const std::vector<BoletadaRec>& Boletadas() const { return m_lstBoletadas; }
  void AddBoletada(std::vector<BoletadaResultRec> lstResults);

 private:
  std::vector<BoletadaRec> m_lstBoletadas;
};

// What each agent has traded.
class TAgentAssetData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;
  const std::unordered_map<int32_t, AgentAssetRec>& Agents() const { return m_dctAgents; }
  int64_t QtdTotal() const { return m_nQtdTotal; }  // these two are of the last call
  int64_t NetTotal() const { return m_nNetTotal; }
  void AddAgentAsset(std::vector<AgentAssetResultRec> lstResults);  // tells only of complete lists

 private:
  std::unordered_map<int32_t, AgentAssetRec> m_dctAgents;
  int64_t m_nQtdTotal = 0;
  int64_t m_nNetTotal = 0;
};

// The same over time. The agent with the largest balance comes first, whatever its sign.
class TAgentAssetTimeLineData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;
  const std::vector<AgentAssetTimelineRec>& Ranking() const { return m_lstRanking; }
  const std::vector<TAgentTimeLineRec>& Times() const { return m_lstTimes; }
  void AddAgentAssetTimeline(std::vector<AgentAssetTimelineResultRec> lstResults);

 private:
  std::vector<AgentAssetTimelineRec> m_lstRanking;
  std::vector<TAgentTimeLineRec> m_lstTimes;
};

}  // namespace kestro
