/*
 * Joins the connector thread's asset to its quote, series and indicators. For a market order it
 * hands the quote's best offers to the base class, which picks a reference price, and then has a
 * limit measured from that. It also decides whether the asset has expired and how many days of
 * trades to request, judging by its recent daily trade counts.
 */
#include "assets/AssetU.h"

#include <algorithm>
#include <cmath>

#include "assets/DataU.h"
#include "assets/PriceBookU.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "indicators/IAssetIndicatorManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {

TAsset::TAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
               const TCustomAfterDateManager& a_AfterDateManager)
    : TCustomAsset(std::move(AssetID), a_ExchangeManager, a_AfterDateManager, false), m_Quote(*this) {
  ++AssetCount;
}

TAsset::~TAsset() { --AssetCount; }

void TAsset::SetData(std::unique_ptr<TData> data) { m_Data = std::move(data); }
void TAsset::SetIndicators(std::unique_ptr<IAssetIndicatorManager> indicators) {
  m_Indicators = std::move(indicators);
}

void TAsset::AddPriceUpdateList(const std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>& a_lstUpdate) {
  // While best offers keep coming by themselves, at most 4 seconds apart, book updates cause no
  // extra notification.
  constexpr int64_t kLongSilence = 4'000'000'000;  // ns
  TCustomAsset::AddPriceUpdateList(a_lstUpdate);
  // The best offers that came by themselves fall behind the book.
  if (HighResNowNs() - m_Quote.ClockTinyUpdate() >= kLongSilence) m_Quote.NotifyTinyBookChange();
}

// ---- Market orders

double TAsset::GetRefPriceForMarketOrder(TKrellOrderSide side) const {
  return TCustomAsset::GetRefPriceForMarketOrder(m_Quote, m_Quote.BuyOfferPrice(), m_Quote.SellOfferPrice(),
                                                 side);
}

double TAsset::PriceForMarketOrder(TKrellOrderSide side) const {
  return GetLimitForMarketOrder(GetRefPriceForMarketOrder(side), side);
}

// ---- State

bool TAsset::IsExpired(bool bIsPaint) const {
  // These assets expire by trading state; their validity date is not looked at.
  if (IsRerize()) return !IsValid() || m_Quote.TickerState() == TTickerState::tsClosed;
  const TDateTime validity = Info().dtValidity;
  // The time of day is cut off, so an asset valid until the 15th lasts through that whole day and
  // expires on the 16th. A replay ignores the date.
  if (validity > 0) return !IsValid() || (!IsReplay() && DatePartOf(GetSynchronizedNow()) > validity);
  if (!bIsPaint) {
    LogError("TAsset.IsExpired: Asset Validity=0 AssetID=" + GetAssetID().ToString() +
             " Date=" + DateToLogString(validity));
  }
  return !IsValid();
}

bool TAsset::HasValidDataFromServer() const { return HasValidData(m_Quote.TickerState()); }

bool TAsset::IsDeferred() const {
  const auto info = m_ExchangeManager.GetExchangeInfo(Bolsa());
  return info && info->bIsDeferred;
}

int32_t TAsset::CurrencyDisplayDigits() const {
  if (IsRerizeFuture()) return CurrencyCode() == "BNB" ? 8 : 2;
  return std::max(DisplayDigits(), 2);
}

int32_t TAsset::GetDaysForTrades() {
  constexpr int64_t kTrades = 64'000'000, kMostDays = 360;
  // Worked out once and then kept. As long as it is 0, each call tries again.
  if (m_nAverageTradesInMonth == 0 && m_Data) {
    const int32_t daily = m_Data->Registrate(TDataSerieLevel::Day, 1, 1, nullptr);
    // The newest 21 or 30 days, or fewer when the series is shorter; the loop counts back from its
    // end.
    const int32_t count = m_Data->GetCount(daily), days = std::min(count, IsRerize() ? 30 : 21);
    double trades = 0;
    for (int32_t day = 1; day <= days; ++day)
      trades += m_Data->GetValues(count - day, daily, false).nNegocios;
    if (days > 0) m_nAverageTradesInMonth = Round(trades / days);
    m_Data->Unreg(daily);
  }
  if (m_nAverageTradesInMonth == 0) return kMostDays;
  // An average of 2,000,000 trades a day gives 32 days; 100,000 would give 640 and is cut to 360.
  return static_cast<int32_t>(std::clamp<int64_t>(kTrades / m_nAverageTradesInMonth, 1, kMostDays));
}

TAsset* GetMainAsset(const TAssetIdentifier& AssetID) {
  // Null until there is a data loader, and then the result is null too.
  IDataLoader* const loader = g_DataLoader;
  return loader ? loader->GetAsset(AssetID, "", {.bCreateAsset = false}) : nullptr;
}

}  // namespace kestro
