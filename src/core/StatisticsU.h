#pragma once

#include <cstdint>
#include <limits>
#include <string>

// Running statistics over a stream of samples; none is stored. Not thread-safe.
namespace kestro {

// What has no value yet (see the comments) is NaN.
class TBasicStatistics {
 public:
  void Update(double a_dSample);
  void Clear() { *this = {}; }

  int64_t Count() const { return m_nCount; }
  double Sum() const { return static_cast<double>(m_nCount) * m_dMean; }
  double Mean() const { return From(1, m_dMean); }
  double Max() const { return From(1, m_dMax); }
  double Min() const { return From(1, m_dMin); }
  double Variance() const { return From(1, m_dM2 / static_cast<double>(m_nCount)); }
  double StandardDeviation() const;
  double SampleVariance() const {
    return From(2, m_dM2 / static_cast<double>(m_nCount - 1));
  }  // of two and more
  double SampleStandardDeviation() const;

 private:
  double From(int64_t count, double value) const {
    return m_nCount >= count ? value : std::numeric_limits<double>::quiet_NaN();
  }

  int64_t m_nCount = 0;
  double m_dMean = 0;
  double m_dM2 = 0;  // sum of squared deviations from the mean
  double m_dMax = std::numeric_limits<double>::lowest();
  double m_dMin = std::numeric_limits<double>::max();
};

// Also tells whether the running mean has settled.
class TStationaryStatistics : public TBasicStatistics {
 public:
  // The cutoff is the share of itself by which the mean may still vary.
  explicit TStationaryStatistics(double a_dStationarityCutoff)
      : m_dStationarityCutoff(a_dStationarityCutoff) {}
  void Update(double a_dSample);
  bool IsStationary() const;

 private:
  double m_dStationarityCutoff;
  TBasicStatistics m_bstMetaStatistics;  // over the running mean
};

enum class THiLoStatisticsType : uint8_t { hlsTotals, hlsLows, hlsHighs };

// Once settled, also keeps the unusually low and the unusually high samples apart.
class THiLoStatistics : public TStationaryStatistics {
 public:
  // The delimiter is the distance from the mean, in standard deviations, from which samples are unusual.
  THiLoStatistics(double a_dCenterDelimiter, double a_dStationarityCutoff)
      : TStationaryStatistics(a_dStationarityCutoff), m_dCenterDelimiter(a_dCenterDelimiter) {}
  void Update(double a_dSample);
  const TBasicStatistics& Of(THiLoStatisticsType a_hlsType) const;

 private:
  double m_dCenterDelimiter;
  TBasicStatistics m_bstLowsStatistics;
  TBasicStatistics m_bstHighsStatistics;
};

// Over durations in nanoseconds, under a name, with log lines for delays that stand out.
class TPerfStatistics : public THiLoStatistics {
 public:
  static constexpr int64_t kDefaultLogInterval = 300'000'000'000;

  explicit TPerfStatistics(std::string a_strName, int64_t a_nPerfLogInterval = 0,
                           double a_dCenterDelimiter = 3.0, double a_dStationarityCutoff = 0.125)
      : THiLoStatistics(a_dCenterDelimiter, a_dStationarityCutoff),
        m_strName(std::move(a_strName)),
        m_nPerfLogInterval(a_nPerfLogInterval < 1 ? kDefaultLogInterval : a_nPerfLogInterval) {}

  // The interval is the one at which the measured thing should happen.
  void UpdateAndLog(int64_t a_nCurrTime, int64_t a_nDelay, int64_t a_nInterval);
  // One line that begins with a line break. The total is the time that the sum is a share of.
  std::string GetShortPerfLogString(double dTotal) const;

 private:
  std::string m_strName;
  int64_t m_nPerfLogInterval;
  int64_t m_nEarliestTimeNextPerfLog = 0;
};

}  // namespace kestro
