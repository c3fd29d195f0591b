#include "indicators/IndicatorDataU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <utility>

#include "calc/IDataManager.h"
#include "core/MathUtilsU.h"
#include "indicators/IndicatorCatalogue.h"
#include "indicators/IndicatorDataTypesU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

// One value for each line, at an item counted by the first line. What lies before a line's begin is no part
// of it, and no number stands for no value.
template <class T>
void PutRow(std::vector<std::vector<T>>& lines, int32_t index, const std::vector<T>& row) {
  const ptrdiff_t longest = lines.empty() ? 0 : std::ssize(lines.front());
  for (size_t line = 0; line < std::min(lines.size(), row.size()); ++line) {
    if constexpr (std::is_floating_point_v<T>) {
      if (std::isnan(row[line])) continue;
    }
    std::vector<T>& values = lines[line];
    const ptrdiff_t position = index + std::ssize(values) - longest;
    if (values.empty() || position >= std::ssize(values)) {
      values.push_back(row[line]);
    } else if (position >= 0) {
      values[static_cast<size_t>(position)] = row[line];
    }
  }
}

void PutRows(TDoubleListArray& lines, int32_t index, const std::vector<TDoubleArray>& rows) {
  for (const TDoubleArray& row : rows) PutRow(lines, index++, row);
}
template <class T>
void PutRows(std::vector<std::vector<T>>& lines, int32_t index, const std::vector<T>& row) {
  PutRow(lines, index, row);
}

// Complete lines replace all; rows change or continue them. Answers the first item that changed, -1 for none.
template <class T, class Result>
int32_t Merge(std::vector<std::vector<T>>& lines, std::vector<Result>& results) {
  int32_t first = -1;
  for (Result& result : results) {
    if (!result.Serie.empty()) {
      lines = std::move(result.Serie);
      first = 0;
    } else {
      PutRows(lines, result.nValueIndex, result.arCotacao);
      first = first < 0 ? result.nValueIndex : std::min(first, result.nValueIndex);
    }
  }
  return first;
}

template <class Result>
void TakeLast(TIntegerArray& target, const std::vector<Result>& results) {
  for (const Result& result : results) {
    if (!result.Serie.empty()) target = result.Serie;
  }
}

}  // namespace

TIndicatorData::TIndicatorData(RequestSerieRec a_Request) : m_Request(std::move(a_Request)) {}

TIndicatorData::~TIndicatorData() {
  IDataManager* const manager = g_DataManager;
  if (ID() >= 0 && manager)
    manager->UnrequestIndicatorDataSerie(ID(), DataSerieID(), m_Request.itpIndicator);
}

bool TIndicatorData::Equals(const RequestSerieRec& Request, bool bTolerant) const {
  return Request.itpIndicator == m_Request.itpIndicator && Request.DataSerieID == DataSerieID() &&
         Request.lstParam.size() == m_Request.lstParam.size() &&
         Request.AssetIndexer == m_Request.AssetIndexer &&
         ParamListsEqual(m_Request.lstParam, Request.lstParam, bTolerant);
}

void TIndicatorData::GetMaxMin(int32_t nIndexCandle, double& dMaxPrice, double& dMinPrice) const {
  dMaxPrice = dMinPrice = 0;
  if (m_Request.itpIndicator != IndicatorType::itLanguageIndicator || nIndexCandle < 0) return;
  bool isFirst = true;
  for (const TDoubleArray& line : m_arData) {
    const auto index = static_cast<size_t>(nIndexCandle);
    if (index >= line.size() || line[index] == EmptyValueMarker) continue;
    dMaxPrice = isFirst ? line[index] : std::max(dMaxPrice, line[index]);
    dMinPrice = isFirst ? line[index] : std::min(dMinPrice, line[index]);
    isFirst = false;
  }
}

// ---- Results

void TIndicatorData::AddSerie(std::vector<IndicatorResultRec> lstIndicator) {
  if (!lstIndicator.empty() && lstIndicator.front().lstValidOffset)
    m_lstIndicatorOffset = *lstIndicator.front().lstValidOffset;
  const int32_t first = Merge(m_arData, lstIndicator);
  m_nLoadingProgress = 100;
  if (first >= 0) NotifyNewData(first);
}

void TIndicatorData::AddColor(std::vector<IndicatorColorResultRec> lstIndicator) {
  const int32_t first = Merge(m_arColor, lstIndicator);
  if (first < 0) return;
  Notify("TIndicatorData.NotifyNewColor: ", {},
         [&](IIndicatorSubscriber& each) { each.OnIndicatorColor(*this, first); });
}
void TIndicatorData::AddWidth(std::vector<IndicatorWidthResultRec> lstIndicator) {
  const int32_t first = Merge(m_arWidth, lstIndicator);
  if (first < 0) return;
  Notify("TIndicatorData.NotifyNewWidth: ", {},
         [&](IIndicatorSubscriber& each) { each.OnIndicatorWidth(*this, first); });
}
void TIndicatorData::AddText(std::vector<IndicatorTextResultRec> lstIndicator) {
  Merge(m_arText, lstIndicator);
}
void TIndicatorData::AddType(const std::vector<IndicatorTypeResultRec>& lstIndicator) {
  TakeLast(m_arType, lstIndicator);
}
void TIndicatorData::AddStyle(const std::vector<IndicatorStyleResultRec>& lstIndicator) {
  TakeLast(m_arStyle, lstIndicator);
}

void TIndicatorData::AddProgress(int32_t nProgress) {
  const int64_t shown = Round(nProgress * 0.9 + 10);
  if (shown > 100) return;
  m_nLoadingProgress = static_cast<int32_t>(shown);
  Notify("TIndicatorData.NotifyLoadingProgress: ", {},
         [this](IIndicatorSubscriber& each) { each.OnIndicatorProgress(*this); });
}

// ---- Subscribers

void TIndicatorData::NotifyNewData(int32_t nIndex, std::string_view strWhere) {
  nIndex = std::max(nIndex, 0);
  Notify(strWhere, nIndex, [&](IIndicatorSubscriber& each) { each.OnIndicatorData(*this, nIndex); });
}

void TIndicatorData::Notify(std::string_view strWhere, std::optional<int32_t> nIndex,
                            const std::function<void(IIndicatorSubscriber&)>& call) {
  constexpr int64_t kSlow = 30'000'000;  // ns
  m_lstSubscribers.Notify(
      {.Order = TNotifyOrder::FirstToLast,
       .nSlowCall = nIndex ? kSlow : 0,
       .evFailed =
           [&](const TFailedSubscriber& failed) {
             LogError(fmt::format("{}Class={} Exception=\"{}\"", strWhere, failed.strName, failed.strError));
           },
       .evSlow =
           [&](std::string_view name, int64_t elapsed) {
             LogPerformance(fmt::format("{}{} | {} | {} | {}/{}", strWhere, DataSerieID().ToString(),
                                        GetIndicatorName(m_Request.itpIndicator), name, *nIndex, Count()),
                            elapsed, PerformanceLogType::pltKestro);
           }},
      call);
}

}  // namespace kestro
