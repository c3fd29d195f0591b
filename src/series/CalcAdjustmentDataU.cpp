/*
 * Keeps a settlement price up to date and passes its changes to a callback. It subscribes to the
 * one-minute series of the asset, whose notices lead from RefreshData through Update to Calculate.
 * A settlement above zero in the day's quote is taken as it is; otherwise CalcPreview averages the
 * last minutes of the session.
 */
#include "series/CalcAdjustmentDataU.h"

#include <cmath>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "series/CalcDataU.h"

namespace kestro {
namespace {

// Over how many minutes the exchange takes the average.
int64_t PreviewMinutes(std::string_view ticker) {
  return ticker.starts_with("WIN") || ticker.starts_with("IND") ? 15 : 10;
}

}  // namespace

// m_Minutes is declared last, so the other members have their values when `this` is handed to
// Registrate.
TCalcAdjustmentData::TCalcAdjustmentData(TCalcData& a_Data, TChange evChange)
    : m_Data(a_Data),
      m_Asset(a_Data.Asset()),
      m_Change(std::move(evChange)),
      m_dtSessionEnd(m_Asset.GetMarketSession(GetSynchronizedNow(m_Asset.IsReplay())).dtEnd),
      m_Minutes(a_Data.Registrate({m_Asset.GetAssetID(), TDataSerieLevel::Minute, 1, 1}, this)) {
  Calculate();
  m_Change(m_dAdjustPrice, m_bPreview);
}

TCalcAdjustmentData::~TCalcAdjustmentData() { m_Data.Unreg(m_Minutes, this); }

const TAssetIdentifier& TCalcAdjustmentData::GetAssetID() const { return m_Asset.GetAssetID(); }

void TCalcAdjustmentData::Update() {
  const double before = m_dAdjustPrice;
  if (!Calculate()) return;
  // The tolerance holds for the log alone: with two digits a move has to exceed 0.01 to be logged,
  // while the callback hears of smaller ones too.
  if (!m_bPreview && std::fabs(m_dAdjustPrice - before) > std::pow(10, -m_Asset.FloatDigits())) {
    LogPerformance(RecordText("#Log#AdjustBMF TCalcAdjustmentData.OnNewData: Ajuste recebido do servidor - "
                              "AssetID=",
                              m_Asset.GetAssetID().ToString(), " Ajuste=", m_dAdjustPrice),
                   0, PerformanceLogType::pltCalc);
  }
  m_Change(m_dAdjustPrice, m_bPreview);
}

// Whether anything is new.
bool TCalcAdjustmentData::Calculate() {
  const double settlement = m_Asset.GetQuote().Day().curAjuste;
  const bool isPreview = settlement <= 0;
  const double price = isPreview ? CalcPreview() : settlement;
  const bool wasPreview = std::exchange(m_bPreview, isPreview);
  // The price stands left of ||, so it is stored even when the mode has changed as well.
  return std::exchange(m_dAdjustPrice, price) != price || wasPreview != isPreview;
}

double TCalcAdjustmentData::CalcPreview() const {
  constexpr int64_t kSlow = 500'000'000;  // ns
  const int64_t start = HighResNowNs();
  int32_t index = m_Minutes.Count() - 1;
  if (index < 0) return 0;
  const platform::CalendarTime end = SplitDateTime(m_dtSessionEnd);
  // The end of the session is put on the day of the last minute, so a day that is past works too.
  const TDateTime limit =
      ReplaceTimeOfDay(m_Minutes.GetValues(index, false).dtDate, end.wHour, end.wMinute, 0, 0);
  const auto minute = [&] { return m_Minutes.GetValues(index, false); };
  while (index >= 0 && CompareDateTimeMs(minute().dtDate, limit) >= 0) --index;  // after the session
  if (index < 0) return 0;

  // Counted from the last minute there is, not from the session's end: with 15 minutes and a last
  // item at 17:54, items from 17:39 on take part.
  const TDateTime first = AddMinutesTo(minute().dtDate, -PreviewMinutes(m_Asset.Ticker()));
  const int32_t last = index;
  double volume = 0, quantity = 0;
  for (; index >= 0 && CompareDateTimeMs(minute().dtDate, first) >= 0; --index) {
    volume += minute().sVolume;
    quantity += static_cast<double>(minute().nQtd);
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow) {
    LogPerformance(RecordText("TCalcAdjustmentData.CreateValue : Delta:", index + 1 - last, " Start:",
                              DateToLogString(first), " First:", m_Minutes.GetQuoteID(index + 1).ToString()),
                   elapsed, PerformanceLogType::pltCalc);
  }
  // Contracts times multiplier turn the volume into a price: 1,200,000 over 50 contracts at 0.2
  // gives 120,000. Without quantity the result is 0, which stands for no price.
  const double divisor = quantity * m_Asset.ContractMultiplier();
  return divisor != 0 ? volume / divisor : 0;
}

}  // namespace kestro
