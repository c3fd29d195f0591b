#include "indicators/ProfileDataU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "assets/CustomAssetU.h"
#include "core/MathUtilsU.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "reference/AgentManagerU.h"

namespace kestro {
namespace {

// Prices with a fixed step between them.
struct TPriceGrid {
  int32_t nDigits;
  double dStep;
};

double Step(double step, int32_t digits) {
  const double rounded = RoundToDecimals(step, digits);
  return rounded > 0 ? rounded : std::pow(10, -digits);
}

TPriceGrid CandleGrid(const TCustomAsset& asset) {
  return {asset.DisplayDigits(), Step(asset.Info().dPriceBookInc, asset.DisplayDigits())};
}

TPriceGrid ProfileGrid(const TCustomAsset& asset, bool bFineCryptoFutures) {
  const int32_t digits = asset.FloatDigits();
  const double increment = asset.Info().dPriceBookInc;
  // Indexes move in whole points.
  if (asset.Info().strSetor == TTranslator::Translate("CustomDataSerieU", "Index") ||
      asset.Ticker() == "IBOV" || asset.Ticker() == "DJI") {
    return {digits, std::max(increment, 1.0)};
  }
  const double largest = std::pow(10, 2 - digits);
  const bool isLimited = bFineCryptoFutures && asset.IsRerizeFuture() && increment > largest;
  return {digits, Step(isLimited ? largest : increment, digits)};
}

// The place of a price among levels, the lowest first. Those that are missing on the way there are made. -1
// for a price that cannot be: nothing trades so far away.
template <class Level>
int32_t FindLevel(std::vector<Level>& levels, double Level::*price, const TPriceGrid& grid, double value) {
  constexpr int64_t kMaxLevels = 1'000'000;
  if (!std::isfinite(value)) return -1;
  value = RoundToDecimals(value, grid.nDigits);
  const auto make = [&](double at) {
    Level level{};
    level.*price = RoundToDecimals(at, grid.nDigits);
    if constexpr (std::is_same_v<Level, VolumePriceRec>) level.nRank = -1;
    return level;
  };
  if (levels.empty()) levels.push_back(make(value));
  const double first = levels.front().*price;
  const int64_t index = Round((value - first) / grid.dStep);
  if (index < -kMaxLevels || index > kMaxLevels) return -1;
  if (index < 0) {
    std::vector<Level> below;
    for (int64_t step = index; step < 0; ++step)
      below.push_back(make(first + static_cast<double>(step) * grid.dStep));
    levels.insert(levels.begin(), std::make_move_iterator(below.begin()),
                  std::make_move_iterator(below.end()));
    return 0;
  }
  while (std::ssize(levels) <= index)
    levels.push_back(make(first + static_cast<double>(levels.size()) * grid.dStep));
  return static_cast<int32_t>(index);
}

std::string AgentName(int32_t id) {
  const TAgentManager* const agents = g_AgentManager;
  const std::string name = agents ? agents->GetCorretoraShortname(id) : std::string();
  return name.empty() || name == std::to_string(id) ? "-" : name;
}

}  // namespace

// ---- Profiles

void TVolumeProfileData::AddVolumeProfile(std::vector<VolumeProfileResultRec> lstResults) {
  const TPriceGrid grid = ProfileGrid(m_Asset, true);
  SetLoadingProgress(100);
  for (VolumeProfileResultRec& result : lstResults) {
    if (result.lstVolume) {
      m_lstPeriods = std::move(*result.lstVolume);
      NotifyNewData(kAllChanged);
      continue;
    }
    if (m_lstPeriods.empty()) continue;
    VolumeProfileRec& period = m_lstPeriods.back();
    const int32_t index = FindLevel(period.lstPrices, &VolumePriceRec::curPrice, grid, result.Price.curPrice);
    if (index < 0) continue;
    period.lstPrices[static_cast<size_t>(index)] = result.Price;
    const bool isLargest = period.nQtdMax != result.nQtdMax;
    const TDateTime last = std::max(period.dtLastTrade, result.dtLastTrade);
    static_cast<TVolumeProfileTotals&>(period) = result;
    period.dtLastTrade = last;
    NotifyNewData(index);
    if (isLargest) NotifyNewData(kLargestChanged);
  }
}

void TTPOProfileData::AddMarketProfile(std::vector<MarketProfileResultRec> lstResults) {
  const TPriceGrid grid = ProfileGrid(m_Asset, false);
  SetLoadingProgress(100);
  for (MarketProfileResultRec& result : lstResults) {
    int32_t index = 0;
    if (result.lstProfiles) {
      m_lstProfiles = std::move(*result.lstProfiles);
    } else {
      if (m_lstProfiles.empty() || m_lstProfiles.back().lstPrices.empty()) continue;
      MarketProfileRec& profile = m_lstProfiles.back();
      index = FindLevel(profile.lstPrices, &MarketPriceRec::curPrice, grid, result.MarketPrice.curPrice);
      if (index < 0) continue;
      profile.lstPrices[static_cast<size_t>(index)] = std::move(result.MarketPrice);
      const double open = profile.curOpen;
      static_cast<TMarketProfileLevels&>(profile) = result;
      profile.curOpen = open;
    }
    NotifyNewData(index);
  }
}

// ---- Candles

template <class Candle, class Result>
void TCandlePricesData<Candle, Result>::AddCandles(std::vector<Result> lstResults) {
  using TPrice = typename decltype(Candle::lstPrices)::value_type;
  const TPriceGrid grid = CandleGrid(m_Asset);
  bool isComplete = false;
  for (Result& result : lstResults) {
    if (result.lstCandles) {
      m_lstCandles = std::move(*result.lstCandles);
      isComplete = true;
      continue;
    }
    if (result.nCandleIndex < 0) continue;
    const auto index = std::min(static_cast<size_t>(result.nCandleIndex), m_lstCandles.size());
    if (index == m_lstCandles.size()) m_lstCandles.emplace_back();
    Candle& candle = m_lstCandles[index];
    result.Candle.lstPrices = std::move(candle.lstPrices);  // those stay
    candle = std::move(result.Candle);
    for (const TPrice& price : result.arPrice) {
      const int32_t level = FindLevel(candle.lstPrices, &TPrice::dPrice, grid, price.dPrice);
      if (level >= 0) candle.lstPrices[static_cast<size_t>(level)] = price;
    }
  }
  SetLoadingProgress(100);
  if (isComplete) NotifyNewData(0);
}
template class TCandlePricesData<CandleAgressorRec, CandleAgressorResultRec>;
template class TCandlePricesData<CandleDetectorRec, CandleDetectorResultRec>;

void TBoletadaData::AddBoletada(std::vector<BoletadaResultRec> lstResults) {
  constexpr int32_t kNear = 5;
  int32_t first = -1;
  for (BoletadaResultRec& result : lstResults) {
    const int32_t index = result.nItemIndex, size = static_cast<int32_t>(m_lstBoletadas.size());
    if (result.lstBoletada) {
      m_lstBoletadas = std::move(*result.lstBoletada);
      first = 0;
      continue;
    }
    if (index < 0 || index > size) {
      if (index > size && index < size + kNear)
        LogError(fmt::format("Descarrilhou Index={} Size={}", index, size));
      continue;
    }
    if (index == size) m_lstBoletadas.emplace_back();
    m_lstBoletadas[static_cast<size_t>(index)] = result.Boletada;
    first = first < 0 ? index : std::min(first, index);
  }
  if (first >= 0) NotifyNewData(first);
}

// ---- Agents

void TAgentAssetData::AddAgentAsset(std::vector<AgentAssetResultRec> lstResults) {
  SetLoadingProgress(100);
  m_nQtdTotal = m_nNetTotal = 0;
  bool isComplete = false;
  for (AgentAssetResultRec& result : lstResults) {
    m_nQtdTotal = AddWrapping(m_nQtdTotal, result.nQtdTotal);
    if (!result.lstAgents) {
      if (!m_dctAgents.contains(result.Agent.nAgentID))
        result.Agent.strAgent = AgentName(result.Agent.nAgentID);
      m_dctAgents[result.Agent.nAgentID] = std::move(result.Agent);
      continue;
    }
    isComplete = true;
    m_dctAgents.clear();
    for (AgentAssetRec& agent : *result.lstAgents) {
      m_nNetTotal = AddWrapping(m_nNetTotal, std::abs(SubtractWrapping(agent.nBuyQtd, agent.nSellQtd)));
      agent.strAgent = AgentName(agent.nAgentID);
      m_dctAgents[agent.nAgentID] = std::move(agent);
    }
  }
  if (isComplete) NotifyNewData(0);
}

void TAgentAssetTimeLineData::AddAgentAssetTimeline(std::vector<AgentAssetTimelineResultRec> lstResults) {
  const auto replaceFrom = [](std::vector<TAgentTimeLineRec>& target, int32_t index,
                              const std::vector<TAgentTimeLineRec>& source) {
    if (std::ssize(target) > index) target.resize(static_cast<size_t>(index));
    target.insert(target.end(), source.begin(), source.end());
  };
  int32_t first = -1;
  for (AgentAssetTimelineResultRec& result : lstResults) {
    const int32_t index = std::max(result.nUpdateIndex, 0);
    if (result.nUpdateIndex < 0) {
      m_lstRanking = std::move(result.lstAgents);
      for (AgentAssetTimelineRec& agent : m_lstRanking) agent.strAgent = AgentName(agent.nAgentID);
    } else {
      for (const AgentAssetTimelineRec& agent : result.lstAgents) {
        const auto known = std::ranges::find(m_lstRanking, agent.nAgentID, &AgentAssetTimelineRec::nAgentID);
        if (known == m_lstRanking.end()) continue;
        known->nNetQtd = agent.nNetQtd;
        replaceFrom(known->lstTimeLine, index, agent.lstTimeLine);
      }
    }
    std::ranges::stable_sort(m_lstRanking, std::greater(),
                             [](const AgentAssetTimelineRec& agent) { return std::abs(agent.nNetQtd); });
    replaceFrom(m_lstTimes, index, result.lstTimeRec);
    first = first < 0 ? index : std::min(first, index);
  }
  if (first >= 0) NotifyNewData(first);
}

}  // namespace kestro
