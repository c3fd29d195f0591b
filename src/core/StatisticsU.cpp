#include "core/StatisticsU.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/Format.h"

namespace kestro {
namespace {

constexpr int64_t kSettlingSamples = 1024;
constexpr double kNsPerUs = 1000;
constexpr int64_t kPeakFactor = 3;

}  // namespace

// Welford's method: stable however many samples come.
void TBasicStatistics::Update(double a_dSample) {
  ++m_nCount;
  const double delta = a_dSample - m_dMean;
  m_dMean += delta / static_cast<double>(m_nCount);
  m_dM2 += delta * (a_dSample - m_dMean);
  m_dMax = std::max(m_dMax, a_dSample);
  m_dMin = std::min(m_dMin, a_dSample);
}

double TBasicStatistics::StandardDeviation() const { return std::sqrt(Variance()); }
double TBasicStatistics::SampleStandardDeviation() const { return std::sqrt(SampleVariance()); }

void TStationaryStatistics::Update(double a_dSample) {
  TBasicStatistics::Update(a_dSample);
  if (Count() >= kSettlingSamples) m_bstMetaStatistics.Update(Mean());
  const int64_t means = m_bstMetaStatistics.Count();
  if (means > 0 && means % kSettlingSamples == 0 && !IsStationary()) m_bstMetaStatistics.Clear();
}

bool TStationaryStatistics::IsStationary() const {
  return m_bstMetaStatistics.Count() >= kSettlingSamples &&
         m_bstMetaStatistics.SampleStandardDeviation() < m_dStationarityCutoff * m_bstMetaStatistics.Mean();
}

void THiLoStatistics::Update(double a_dSample) {
  TStationaryStatistics::Update(a_dSample);
  if (!IsStationary()) return;
  const double distance = m_dCenterDelimiter * SampleStandardDeviation();
  if (a_dSample < Mean() - distance) {
    m_bstLowsStatistics.Update(a_dSample);
  } else if (a_dSample > Mean() + distance) {
    m_bstHighsStatistics.Update(a_dSample);
  }
}

const TBasicStatistics& THiLoStatistics::Of(THiLoStatisticsType a_hlsType) const {
  switch (a_hlsType) {
    case THiLoStatisticsType::hlsTotals:
      return *this;
    case THiLoStatisticsType::hlsLows:
      return m_bstLowsStatistics;
    case THiLoStatisticsType::hlsHighs:
      return m_bstHighsStatistics;
  }
  throw std::invalid_argument(std::to_string(static_cast<int>(a_hlsType)) +
                              " is not a valid value for a_hlsType");
}

void TPerfStatistics::UpdateAndLog(int64_t a_nCurrTime, int64_t a_nDelay, int64_t a_nInterval) {
  Update(static_cast<double>(a_nDelay));
  if (!IsStationary()) return;
  const double average = Mean();
  const double peak = Of(THiLoStatisticsType::hlsHighs).Mean();
  const auto interval = static_cast<double>(a_nInterval);
  if (a_nDelay > kPeakFactor * a_nInterval) {
    LogComponentsPerformance(
        Format("TPerfStatistics.Log : Delay peak | Name='%s' Avg=%.0n AvgPeak=%.0n Peak=%.0n", m_strName,
               average / kNsPerUs, peak / kNsPerUs, static_cast<double>(a_nDelay) / kNsPerUs));
    return;
  }
  if (a_nCurrTime <= m_nEarliestTimeNextPerfLog) return;
  const int64_t late = a_nCurrTime - m_nEarliestTimeNextPerfLog;
  m_nEarliestTimeNextPerfLog += (late + m_nPerfLogInterval - 1) / m_nPerfLogInterval * m_nPerfLogInterval;
  if (average > interval) {
    LogComponentsPerformance(
        Format("TPerfStatistics.Log : High avg delay | Name='%s' Avg=%.0n", m_strName, average / kNsPerUs));
  } else if (peak > interval) {
    LogComponentsPerformance(
        Format("TPerfStatistics.Log : High avg delay peak | Name='%s' Avg=%.0n AvgPeak=%.0n", m_strName,
               average / kNsPerUs, peak / kNsPerUs));
  }
}

std::string TPerfStatistics::GetShortPerfLogString(double dTotal) const {
  return Format("\r\n%s: Total=%.0n (%d) Avg=%.0n Frac=%.2f%%", m_strName, Sum() / kNsPerUs, Count(),
                Mean() / kNsPerUs, Sum() / dTotal * 100);
}

}  // namespace kestro
