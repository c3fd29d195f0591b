/*
 * Provides the settlement price of an asset, or an estimate until there is one. The estimate is
 * the average price of the last minutes before the session ends, weighted by quantity. The object
 * registers with the minute series, and Update calculates again but calls the callback only if the
 * price or its preview state has changed.
 */
#include "calc/CalcAdjustmentDataU.h"

#include <cmath>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "series/CustomDataSerieU.h"

namespace kestro {
namespace {

// Over how many minutes the exchange takes the average.
int64_t PreviewMinutes(std::string_view ticker) {
  return ticker.starts_with("WIN") || ticker.starts_with("IND") ? 15 : 10;
}

}  // namespace

TCalcAdjustmentData::TCalcAdjustmentData(TCalcAsset& Asset, TCustomDataSerie& Minutes, TChange evChange)
    : m_Asset(Asset),
      m_Minutes(Minutes),
      m_Change(std::move(evChange)),
      m_dtSessionEnd(Asset.GetMarketSession(GetSynchronizedNow(Asset.IsReplay())).dtEnd) {
  // From here on the series holds a pointer to this object, so it must outlive it; the destructor
  // takes the pointer back.
  m_Minutes.AddSGDB(this);
  Calculate();
  // Called whatever Calculate answers, so the owner gets a first value in any case, while this
  // constructor is still running.
  m_Change(m_dAdjustPrice, m_bPreview);
}

TCalcAdjustmentData::~TCalcAdjustmentData() { m_Minutes.RemoveSGDB(this); }

const TAssetIdentifier& TCalcAdjustmentData::GetAssetID() const { return m_Asset.GetAssetID(); }

void TCalcAdjustmentData::Update() {
  if (Calculate()) m_Change(m_dAdjustPrice, m_bPreview);
}

// Whether anything is new.
bool TCalcAdjustmentData::Calculate() {
  const double settlement = m_Asset.GetQuote().Day().curAjuste;
  // A settlement that is not positive means there is none yet.
  const bool isPreview = settlement <= 0;
  const double price = isPreview ? CalcPreview() : settlement;
  // Compared before the old price is overwritten. Logged only if it moves by more than one unit of
  // the last decimal place, 0.01 for two digits.
  if (!isPreview && std::fabs(m_dAdjustPrice - price) > std::pow(10, -m_Asset.FloatDigits())) {
    LogPerformance(RecordText("#Log#AdjustBMF TCalcAdjustmentData.OnNewData: Ajuste recebido do servidor - "
                              "AssetID=",
                              m_Asset.GetAssetID().ToString(), " Ajuste=", price),
                   0, PerformanceLogType::pltCalc);
  }
  // A settlement equal to the estimate is still news, because the price is then no longer a
  // preview.
  const bool isNew = price != m_dAdjustPrice || isPreview != m_bPreview;
  m_dAdjustPrice = price;
  m_bPreview = isPreview;
  return isNew;
}

double TCalcAdjustmentData::CalcPreview() const {
  int32_t index = m_Minutes.Count() - 1;
  if (index < 0) return 0;
  const platform::CalendarTime end = SplitDateTime(m_dtSessionEnd);
  // Only the time of day is taken from the session end; the date is that of the last bar, which
  // may belong to another day.
  const TDateTime limit =
      ReplaceTimeOfDay(m_Minutes.GetValues(index, false).dtDate, end.wHour, end.wMinute, 0, 0);
  // Reads `index` anew at each call, so it follows the loops below.
  const auto minute = [&] { return m_Minutes.GetValues(index, false); };
  while (index >= 0 && CompareDateTimeMs(minute().dtDate, limit) >= 0) --index;  // after the session
  if (index < 0) return 0;

  // Counted back from the last bar within the session, not from its end. If that bar is at 17:50
  // and 10 minutes apply, bars from 17:40 on count.
  const TDateTime first = AddMinutesTo(minute().dtDate, -PreviewMinutes(m_Asset.Ticker()));
  double volume = 0, quantity = 0;
  for (; index >= 0 && CompareDateTimeMs(minute().dtDate, first) >= 0; --index) {
    volume += minute().sVolume;
    quantity += static_cast<double>(minute().nQtd);
  }
  // Volume is quantity times price times contract multiplier: 1,000,000 for 50 contracts at a
  // multiplier of 0.2 is a price of 100,000. Without any quantity the answer is 0.
  const double divisor = quantity * m_Asset.ContractMultiplier();
  return divisor != 0 ? volume / divisor : 0;
}

}  // namespace kestro
