/*
 * Ties the life of an asset to its subscriptions at the data feed: the constructor asks for the
 * daily series, the tiny book and the tunnel, and the destructor ends them. In between,
 * UnsubscribeDailySerie() parks the first two and SubscribeDailySerie() brings them back, with
 * m_bUnsubscribedFromDaily as the record of it. The methods read g_DataFeeder anew and leave the
 * feed alone when it is null, but SubscribeSerie() uses it unchecked, so its callers must test it
 * first.
 */
#include "calc/CalcAssetU.h"

#include <algorithm>
#include <utility>

#include "core/MathUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

constexpr uint8_t kTunnelExchange = 'c';  // the one that tells price bands

}  // namespace

TCalcAsset::TCalcAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
                       const TCustomAfterDateManager& a_AfterDateManager, bool a_bManualTinyBookSubs)
    : TCustomAsset(std::move(AssetID), a_ExchangeManager, a_AfterDateManager, true), m_Quote(*this) {
  // The destructor and UnsubscribeDailySerie() read this flag, so that they don't end a tiny book
  // that was not subscribed here.
  SetManualTinyBookSubs(a_bManualTinyBookSubs);
  ++CalcAssetCount;
  // Comes after the count is raised, so that the destructor's decrement stays balanced for an
  // asset with an unusable ticker too.
  if (!IsValidTickerText(Ticker(), static_cast<char>(Bolsa()))) return;
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) {  // a program around the library may subscribe it
    SafePostMessage(g_MainWindowHandle, WM_REQUEST_SUBSCRIBE_FAST_TICKER,
                    std::make_unique<TAssetIdentifier>(GetAssetID()));
    return;
  }
  SubscribeSerie();
  if (!a_bManualTinyBookSubs) dataFeed->SubscribeTinyBook(GetAssetID());
  RequestTunnelSubscription(true);
}

TCalcAsset::~TCalcAsset() {
  --CalcAssetCount;
  RequestTunnelSubscription(false);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  if (!ManualTinyBookSubs()) dataFeed->UnsubscribeTinyBook(GetAssetID());
  // Only an asset without series data ends the daily series here. m_Data can still be tested,
  // since members are destroyed after this body.
  if (!m_Data) dataFeed->UnSubscribeDataSerie(DailySerie());
}

void TCalcAsset::AddDescription(const TNewTickerInfo& Info) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // The server refused what it did not know.
  if (dataFeed && Info.bFromServer && !IsValid() && !Info.bIsInvalid) {
    LogKestro("TCalcAsset.AddDescription: SubscribeSeries Asset=" + GetAssetID().ToString() +
              " Data=" + BoolToText(m_Data != nullptr));
    if (m_Data) {
      m_Data->ReSendAllSeries();
    } else {
      SubscribeSerie();
      dataFeed->SubscribeTinyBook(GetAssetID());
    }
  }
  // Must follow the test above, which asks whether the asset was valid before this description
  // came.
  TCustomAsset::AddDescription(Info);
  if (m_Data) m_Data->UpdateAssetInfo();
  UpdateAssetHours(GetSynchronizedNow(IsReplay()));
}

bool TCalcAsset::IsIndex() const {
  return IsBovespa() && Info().stSecurityType == TSecurityType::Index &&
         Info().ssSecuritySubType == TSecuritySubType::NonTradeableIndex;
}

// The more an asset is traded, the fewer.
int32_t TCalcAsset::GetDaysForTrades() {
  constexpr int64_t kMostTrades = 64'000'000, kMostDays = 360;
  const int32_t count = m_Data ? m_Data->DailyCount() : 0;
  const int32_t month = std::min(count, IsRerize() ? 30 : 21);
  // Computed once and then kept. While it is 0, for want of days or of trades, each call tries
  // again.
  if (m_nAverageTradesInMonth == 0 && month > 0) {
    double trades = 0;
    for (int32_t index = count - month; index < count; ++index)
      trades += m_Data->GetDailyQuote(index).Raw.nNegocios;
    m_nAverageTradesInMonth = Round(trades / month);
  }
  if (m_nAverageTradesInMonth == 0) return kMostDays;
  // An average of 1,000,000 trades a day gives 64 days, 100,000 would give 640 and is cut to 360,
  // and 100,000,000 gives 0 and is raised to 1.
  return static_cast<int32_t>(std::clamp<int64_t>(kMostTrades / m_nAverageTradesInMonth, 1, kMostDays));
}

void TCalcAsset::SubscribeSerie() {
  g_DataFeeder.load()->SubscribeDataSerie(DailySerie(), TFrequencySerieUpdate::fsuRealTime);
}

void TCalcAsset::SubscribeDailySerie() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  m_bUnsubscribedFromDaily = false;
  SubscribeSerie();
  dataFeed->SubscribeTinyBook(GetAssetID());
}

bool TCalcAsset::UnsubscribeDailySerie() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // Refuses before anything is changed, so after false the asset is subscribed just as it was.
  if (!dataFeed || (m_Data && !m_Data->IsBaseDailyOnly())) return false;
  m_bUnsubscribedFromDaily = true;
  m_Quote.Parked();
  dataFeed->UnSubscribeDataSerie(DailySerie());
  if (!ManualTinyBookSubs()) dataFeed->UnsubscribeTinyBook(GetAssetID());
  return true;
}

void TCalcAsset::RequestIVRankSubscription(const TIVRankRequest& Request) {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->SubscribeIVRank(Request);
}

void TCalcAsset::RequestTunnelSubscription(bool a_bSubscribe) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // Callers need not look at the exchange, as a request for another one ends here without effect.
  if (dataFeed && Bolsa() == kTunnelExchange) dataFeed->RequestTunnelSubscription(GetAssetID(), a_bSubscribe);
}

}  // namespace kestro
