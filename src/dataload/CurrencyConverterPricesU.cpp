// What the assets that give rates are worth, now and in the past.
#include <algorithm>
#include <cmath>
#include <string_view>

#include "assets/AssetU.h"
#include "assets/DataU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/IDataLoader.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

using enum TCurrencyConvertResult;

// The pairs that an exchange is known to have.
struct TUsualPairs {
  uint8_t nExchange;
  // Unused places stay empty and LoadExchangeValidAssets stops at the first of them, so a row is
  // filled from the front. A fifth pair needs a larger array.
  std::string_view arPairs[4];
};
// The search takes the first row that matches, so a second row for the same exchange would have no
// effect.
constexpr TUsualPairs kUsualPairs[] = {{'O', {"USD/BRL", "USD/EUR"}},
                                       {'Q', {"USDT/BRL", "EUR/USDT", "USDT/TRY", "BTC/BRL"}},
                                       {'1', {"USDT/USD"}},
                                       {255, {"USDT/EUR", "USDT/USD"}},
                                       {'S', {"EUR/USD", "USDT/USD"}},
                                       {'-', {"EUR/USD", "USDT/USD"}},
                                       {'&', {"USD/ARS"}}};

// Venues that quote sellers a price of their own, under the ticker with ".V" behind it.
constexpr uint8_t kBrokerVenues[] = {77, 82, 92, 96, 98, 100, 101, 102, 103, 104, 105};
constexpr uint8_t kSellSide = 2;

}  // namespace

// Reads the closes of a series, which loads meanwhile.
class TCurrencyConverter::TCloseReader final : private IPriceSGDB {
 public:
  // Registers itself as a listener by its address, which is why it cannot be copied.
  TCloseReader(TData& data, TDataSerieLevel Interval)
      : m_Data(data), m_nRegID(data.Registrate(Interval, 1, 1, this)) {}
  // Goes through the reference, so the series has to outlive its reader.
  ~TCloseReader() { m_Data.Unreg(m_nRegID); }
  TCloseReader(const TCloseReader&) = delete;
  TCloseReader& operator=(const TCloseReader&) = delete;

  // The last one until then; 0 when there is none or not all is here yet.
  double CloseAt(TDateTime dtDate) {
    int32_t index = -1;
    // A partly loaded series could offer an older close as the one asked for. GetClose takes the 0
    // as a sign to try its next source.
    if (m_Data.GetLoadingProgress(m_nRegID) < 100 || m_Data.GetCount(m_nRegID) == 0) return 0;
    m_Data.IndexOf(m_nRegID, {dtDate, kLastQuoteNumber}, index);
    return index >= 0 ? m_Data.GetValues(index, m_nRegID, false).dClose : 0;
  }

 private:
  uint32_t RequestPriority() const override { return 5; }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  // Nothing to do on news of the series: CloseAt looks the price up afresh at each call.
  void RefreshData() override {}
  void RefreshData(bool, int32_t, uint8_t) override {}
  void RefreshProgress() override {}
  void RefreshConsistency(bool) override {}

  TData& m_Data;
  const int32_t m_nRegID;
};

TCurrencyConverter::TCurrencyConverter()
    : m_Window([this](platform::Message& message) {
        if (message.id != WM_ASSET_MOMENT_PRICE_RESULT) return;
        if (const auto price = message.Take<TAssetMomentPrice>()) AddAssetMomentPrice(*price);
      }) {
  g_hCurrencyConverterWnd = m_Window.Id();
}

// The window id is withdrawn first. The members then go in reverse order of declaration, so
// m_Window is gone before the price map and the watchers that its handler writes to.
TCurrencyConverter::~TCurrencyConverter() { g_hCurrencyConverterWnd = 0; }

void TCurrencyConverter::LoadExchangeValidAssets(uint8_t nExchange) {
  const auto usual = std::ranges::find(kUsualPairs, nExchange, &TUsualPairs::nExchange);
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (usual == std::end(kUsualPairs) || !exchanges || !exchanges->HasExchange(nExchange)) return;
  // Marked as loaded after the tests above, so an exchange that the manager does not know yet is
  // tried again at the next call. The loop uses the loader without a test; GetQuote has made sure
  // of it.
  if (!m_LoadedExchanges.insert(nExchange).second) return;
  for (const std::string_view pair : usual->arPairs) {
    if (pair.empty()) break;
    const TAssetIdentifier AssetID{std::string(pair), nExchange, 0};
    g_DataLoader.load()->GetAsset(AssetID, "TCurrencyConverter.LoadValidAsset");
    AddConversion(AssetID);
  }
}

TConversionRate TCurrencyConverter::GetQuote(const TAssetIdentifier& AssetID,
                                             const TConversionMoment& moment) {
  IDataLoader* const loader = g_DataLoader;
  if (!loader) return {};
  const std::string path = AssetID.ToTickerAndExchange() + "|";
  // A date equal to the synchronized present counts as now and takes the live way below.
  if (!IsEmptyDate(moment.dtDate) && !SameDateTimeStamp(moment.dtDate, GetSynchronizedNow())) {
    const TClose close = GetClose(AssetID, moment);
    if (close.dPrice > 0) return {close.ccrRes, close.dPrice, path};
    // No price, so the rate stays 1. Every result but ccrFail becomes ccrWait here.
    return {.ccrRes = close.ccrRes == ccrFail ? ccrFail : ccrWait};
  }
  LoadExchangeValidAssets(AssetID.nBolsa);
  TAsset* const asset = loader->GetAsset(AssetID, "TCurrencyConverter.GetQuote");
  if (!asset) return {};
  // Before the price is read, so that a caller who gets ccrWait is already registered.
  Watch(asset, moment);
  const double price = CurrentPrice(*asset);
  if (price == 0) return {.ccrRes = ccrWait};
  return {ccrOK, price, path};
}

// Without a date this is today's last price. With one, an international asset asks the server for
// the moment, while others go from the finest source to the coarsest: minute series, day series,
// adjusted close of the last day, today's price.
auto TCurrencyConverter::GetClose(const TAssetIdentifier& AssetID, const TConversionMoment& moment)
    -> TClose {
  IDataLoader* const loader = g_DataLoader;
  const bool isLive = IsEmptyDate(moment.dtDate);
  TAsset* const asset = loader ? loader->GetAsset(AssetID, isLive ? "TCurrencyConverter.GetClose1"
                                                                  : "TCurrencyConverter.GetClose2")
                               : nullptr;
  if (!asset) return {};
  asset->GetQuote().KeepSubscribed();
  const double today = asset->GetQuote().GetClose();
  if (isLive) return {today != 0 ? ccrOK : ccrWait, today};
  if (!asset->HasValidDataFromServer()) return {};

  if (asset->IsInternational()) {
    const TClose close = GetAssetMomentPrice(AssetID, moment);
    // With no price of today to fall back on, the ccrWait or ccrFail of the request is passed on.
    if (close.dPrice != 0 || today == 0) return close;
    const double open = asset->GetQuote().Day().curOpen;
    // IsMarketRate accepts this result but IsOK does not, which keeps today's price apart from a
    // real one of that moment.
    return {ccrFallBackMoment, open > 0 ? open : today};
  }

  const TDateTime day = DatePartOf(moment.dtDate);
  double price = 0;
  // A date without a time equals its own day and skips the minutes. A 0, also from a series that
  // still loads, leads on to the days.
  if (day != moment.dtDate) price = GetSerieClose(*asset, TDataSerieLevel::Minute, moment.dtDate);
  if (price == 0) price = GetSerieClose(*asset, TDataSerieLevel::Day, day);
  const TAssetQuote& quote = asset->GetQuote();
  const bool isEarlier = day < DatePartOf(quote.Day().dtDate);
  // This close belongs to a day before the quote's own, so it cannot stand for a moment of the
  // current day.
  if (price == 0 && isEarlier) price = quote.Closes().dAdjustedLastDayClose;
  if (price != 0) return {ccrOK, price};
  // With 5.2 as today's price and nothing older, an earlier day gives 5.2 as ccrFallBackMoment and
  // the current day gives 5.2 as ccrOK.
  return {today == 0 ? ccrWait : isEarlier ? ccrFallBackMoment : ccrOK, today};
}

double TCurrencyConverter::GetSerieClose(const TAsset& asset, TDataSerieLevel Interval, TDateTime dtDate) {
  if (!asset.Data()) return 0;
  // A new reader may answer 0 while its series loads. Kept by asset and interval, it can answer a
  // later call.
  std::unique_ptr<TCloseReader>& reader = m_dctSGDBs[{&asset, Interval}];
  if (!reader) reader = std::make_unique<TCloseReader>(*asset.Data(), Interval);
  return reader->CloseAt(dtDate);
}

auto TCurrencyConverter::GetAssetMomentPrice(const TAssetIdentifier& AssetID, const TConversionMoment& moment)
    -> TClose {
  TAssetDate key{{AssetID.strTicker, AssetID.nBolsa, 0}, moment.dtDate};
  // The side is part of the key through the ticker: "EUR/USD" on venue 77 with side 2 is kept and
  // requested as "EUR/USD.V", apart from the plain price.
  if (moment.bosSide == kSellSide &&
      std::ranges::find(kBrokerVenues, AssetID.nBolsa) != std::end(kBrokerVenues))
    key.AssetID.strTicker += ".V";
  constexpr int64_t kAskAgain = 60'000'000'000;  // ns; a lost connection takes requests along
  // Creates an entry with price 0 on the first call. AddAssetMomentPrice fills it when the answer
  // carries the same ticker, exchange and date.
  TMomentPrice& known = m_dctAssetMomentPrice[key];
  if (known.dPrice != 0) return {ccrOK, known.dPrice};
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return {};
  const int64_t now = HighResNowNs();
  // Asked at second 0, a call at second 30 just waits and one at second 61 asks again.
  if (known.nAsked == 0 || now - known.nAsked > kAskAgain) {
    known.nAsked = now;
    dataFeed->RequestAssetMomentPrice(key.AssetID.strTicker, AssetID.nBolsa, moment.dtDate);
  }
  return {.ccrRes = ccrWait};
}

void TCurrencyConverter::AddAssetMomentPrice(const TAssetMomentPrice& price) {
  // The entry keeps its 0, so later calls go on waiting and asking.
  if (!std::isfinite(price.dPrice) || price.dPrice <= 0) return;  // the server has none
  const TAssetIdentifier AssetID{price.strTicker, price.nBolsa, 0};
  m_dctAssetMomentPrice[{AssetID, price.dtDate}].dPrice = price.dPrice;
  // After the price is stored, so that whoever is told and asks again finds it.
  m_Watchers.AddPendingNotify(AssetID, price.dtDate);
}

}  // namespace kestro
