#include <gtest/gtest.h>

#include <functional>

#include "assets/AssetScene.h"
#include "assets/DataU.h"
#include "core/FileUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/IDataLoader.h"
#include "platform/Files.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

using enum TCurrencyConvertResult;

class TFeed final : public TIdleDataFeed {
 public:
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  bool HasExchange(uint8_t exchange) const override { return exchange == 'O' && bHasRates; }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
    nMomentPrices += request.strName == "RequestAssetMomentPrice";
  }

  bool bHasRates = true;
  int nMomentPrices = 0;
};

struct TRequests final : TIdleDataManager {
  TRequests() { g_DataManager = this; }
  ~TRequests() { g_DataManager = nullptr; }
  void RequestDataSerie(const TDataSerieIdentifier&, const TQuoteIdentifier&, const TQuoteIdentifier&,
                        uint32_t, TFrequencySerieUpdate a_fsuFrequency) override {
    EXPECT_EQ(a_fsuFrequency, TFrequencySerieUpdate::fsuRealTime);
    ++nRequests;
  }
  int nRequests = 0;
};

struct TWatcher final : ICurrencyConverterNotifiable {
  void AssetCurrencyConverterChange(IAssetSender& sender, TDateTime,
                                    const std::vector<TSourceConvType>&) override {
    arAssets.push_back(sender.GetAssetID().ToTickerAndExchange());
    if (evCall) evCall();
  }
  std::vector<std::string> arAssets;
  std::function<void()> evCall;
};

// The assets of the connector thread, with prices that a test gives them.
class TMarket {
 public:
  TMarket() {
    for (const char exchange : {'O', 'Q', 'K', 'E', 'B'}) {
      ExchangeInfoRec info;
      info.nExchange = static_cast<uint8_t>(exchange);
      info.bIsRerize = exchange == 'Q' || exchange == 'K';
      Scene.Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(info));
    }
    CreateDataLoader();
  }
  ~TMarket() { DestroyDataLoader(); }

  static TAsset& Asset(std::string ticker, char exchange) {
    return *g_DataLoader.load()->GetAsset({std::move(ticker), static_cast<uint8_t>(exchange), 0}, "");
  }
  static void SetPrice(std::string ticker, char exchange, double price, double open = 0) {
    TAsset& asset = Asset(std::move(ticker), exchange);
    TNewTickerInfo info = asset.Info();
    info.bFromServer = true;
    asset.AddDescription(info);
    FullQuoteAssetSignal quote;
    quote.dtDate = 45'000;
    quote.curClose = price;
    quote.curOpen = open;
    quote.AssetState = TTickerState::tsOpened;
    asset.GetQuote().Add(quote);
  }

  TFeed Feed;
  TScene Scene;
};

TEST(CurrencyConverter, FindsAWayFromCurrencyToCurrency) {
  RunOnThread([] {
    TMarket market;
    TMarket::SetPrice("USD/BRL", 'O', 5);
    TMarket::SetPrice("EUR/USD", 'O', 1.25);
    TMarket::SetPrice("USD/EUR", 'O', 0.8);
    TMarket::SetPrice("BTC/USDT", 'Q', 50'000);
    TMarket::SetPrice("USDT/BRL", 'Q', 5.5);
    TMarket::SetPrice("ETH/RR", 'K', 2'000);
    TMarket::SetPrice("XMR/RR", 'K', 100);
    TMarket::SetPrice("DOLPT", 'E', 5.25);
    const struct {
      const char *strSource, *strDest;
      char chExchange;
      double dRate;
      const char* strPath;
    } cases[] = {
        {"USD", "BRL", 'B', 5, "USD->USD/BRL O|->BRL"},
        {"BRL", "USD", 'B', 0.2, "BRL->USD/BRL O|->USD"},
        {"BTC", "USDT", 'U', 50'000, "BTC->BTC/USDT Q|->USDT"},
        {"USDT", "BTC", 'Q', 1 / 50'000., "USDT->BTC/USDT Q|->BTC"},
        {"BTC", "BRL", 'Q', 275'000, "BTC->BTC/USDT Q|USDT/BRL Q|->BRL"},
        {"ETH", "XMR", 'Q', 20, "ETH->ETH/RR K|XMR/RR K->->XMR"},
        {"ETH", "USD", 'Q', 2'000, "ETH->ETH/RR K|->USD"},
        {"ETH", "EUR", 'Q', 1'600, "ETH->ETH/RR K|USD/EUR O|->EUR"},
        {"EUR", "ETH", 'Q', 1.25 / 2'000, "EUR->ETH/RR K|EUR/USD O|->ETH"},
        {"BRL", "BRL", 'B', 1, ""},
        {"", "BRL", 'B', 1, ""},
    };
    TCurrencyConverter converter;
    for (const auto& row : cases) {
      SCOPED_TRACE(std::string(row.strSource) + " to " + row.strDest);
      const TConversionRate rate =
          converter.GetConversionRate(row.strSource, row.strDest, static_cast<uint8_t>(row.chExchange));
      EXPECT_EQ(rate.ccrRes, ccrOK);
      EXPECT_DOUBLE_EQ(rate.dRate, row.dRate);
      EXPECT_EQ(rate.strPath, row.strPath);
    }
    EXPECT_EQ(converter.GetConversionRate("GBP", "BRL", 'B').ccrRes, ccrWait);
    EXPECT_EQ(converter.GetConversionRate("ABC", "DEF", 'Q').ccrRes, ccrFail);

    // Nobody sends rates: the future of the dollar has one, and there is none of the euro.
    market.Feed.bHasRates = false;
    const TConversionRate dollar = converter.GetConversionRate("USD", "BRL", 'B');
    EXPECT_EQ(dollar.ccrRes, ccrOK);
    EXPECT_EQ(dollar.dRate, 5.25);
    EXPECT_EQ(converter.GetConversionRate("EUR", "BRL", 'B').ccrRes, ccrFail);
  });
}

TEST(CurrencyConverter, KeepsRatesForTheNextRun) {
  const std::string file = GetModuleFolder() + "database/ConvertionCurrency.dat";
  RunOnThread([&] {
    TMarket market;
    platform::CreateFolders(GetModuleFolder() + "database");
    platform::WriteWholeFile(file,
                             "//1\r\n\r\nEUR:BRL:O:0\r\nUSD:BRL:O:45.291,5:5,1\r\nUSD:BRL:O:45291,5:9\r\n"
                             "GBP:BRL:O:0:6,4");
    {
      TCurrencyConverter converter;
      const TConversionRate past = converter.GetConversionRate("USD", "BRL", 'B', {45'291.5});
      EXPECT_EQ(past.ccrRes, ccrFromFile);
      EXPECT_EQ(past.dRate, 5.1);
      TMarket::SetPrice("USD/BRL", 'O', 6);  // today, which says nothing of then
      EXPECT_EQ(converter.GetConversionRate("USD", "BRL", 'B', {45'291.5}).dRate, 5.1);
      TMarket::SetPrice("CHF/BRL", 'O', 0.1 + 0.2);
      converter.GetConversionRate("CHF", "BRL", 'B');
    }
    EXPECT_EQ(platform::ReadWholeFile(file), "CHF:BRL:O:0:0,3\r\nUSD:BRL:O:45291,5:5,1\r\n");
  });
}

TEST(CurrencyConverter, PricesThePast) {
  RunOnThread([] {
    TMarket market;
    TCurrencyConverter converter;
    constexpr TDateTime kMoment = 45'000.5;
    const auto close = [&](const char* ticker, char exchange, TDateTime date) {
      return converter.GetClose({ticker, static_cast<uint8_t>(exchange), 0}, {date});
    };
    EXPECT_EQ(close("BTC/USDT", 'Q', 0).ccrRes, ccrWait);
    EXPECT_EQ(close("BTC/USDT", 'Q', kMoment).ccrRes, ccrFail);  // not known to be valid

    // Of a coin the server is asked once; until then today's prices serve.
    TMarket::SetPrice("BTC/USDT", 'Q', 50'000);
    EXPECT_EQ(close("BTC/USDT", 'Q', kMoment).dPrice, 50'000);
    TMarket::SetPrice("BTC/USDT", 'Q', 50'000, 49'000);
    EXPECT_EQ(close("BTC/USDT", 'Q', kMoment).dPrice, 49'000);
    EXPECT_EQ(close("BTC/USDT", 'Q', kMoment).ccrRes, ccrFallBackMoment);
    EXPECT_EQ(market.Feed.nMomentPrices, 1);

    TWatcher watcher;
    EXPECT_EQ(
        converter.GetConversionRate("BTC", "USDT", 'Q', {.dtDate = kMoment, .iNotifiable = &watcher}).ccrRes,
        ccrFallBackMoment);
    auto answer = std::make_unique<TAssetMomentPrice>();
    answer->strTicker = "BTC/USDT";
    answer->nBolsa = 'Q';
    answer->dtDate = kMoment;
    answer->dPrice = 48'000;
    SafePostMessage(g_hCurrencyConverterWnd, WM_ASSET_MOMENT_PRICE_RESULT, std::move(answer));
    EXPECT_TRUE(WaitFor([&] { return !watcher.arAssets.empty(); }));
    EXPECT_EQ(converter.GetConversionRate("BTC", "USDT", 'Q', {kMoment}).dRate, 48'000);
    converter.RemoveNotifiable(&watcher);

    // Other assets have series, where there are any: the minute, the day, today.
    TMarket::SetPrice("PETR4", 'B', 5);
    EXPECT_EQ(close("PETR4", 'B', kMoment).dPrice, 5);
    EXPECT_EQ(close("PETR4", 'B', 44'999).ccrRes, ccrFallBackMoment);
    FullLastCloseAssetSignal earlier;
    earlier.dAdjustedLastDayClose = 4.9;
    TMarket::Asset("PETR4", 'B').GetQuote().Add(earlier);
    EXPECT_EQ(close("PETR4", 'B', 44'999).dPrice, 4.9);
    g_bAllowAssetData = true;
    const TRequests requests;
    TAsset& asset = *g_DataLoader.load()->GetAsset({"PETR4", 'B', 0}, "", {.bCreateData = true});
    EXPECT_EQ(close("PETR4", 'B', kMoment).dPrice, 5);
    const auto load = [&](TDataSerieLevel level, std::vector<std::pair<TDateTime, double>> closes) {
      SerieResultRec run{.DataSerieID = {asset.GetAssetID(), level, 1, 1}};
      for (const auto& [date, price] : closes) {
        QuoteMarkRec candle;  // as days have it; minutes use its beginning
        candle.dtDate = date;
        candle.dClose = price;
        run.lstQuotes.emplace_back(candle);
      }
      asset.Data()->AddQuoteSerie(run, false);
      asset.Data()->AddQuoteSerieProgress(run.DataSerieID, 100);
    };
    load(TDataSerieLevel::Day, {{44'999, 4.1}, {45'000, 4.2}});
    EXPECT_EQ(close("PETR4", 'B', kMoment).dPrice, 4.2);
    EXPECT_EQ(close("PETR4", 'B', 44'998).dPrice, 4.9);
    load(TDataSerieLevel::Minute, {{45'000.4, 4.3}, {45'000.5, 4.4}, {45'000.6, 4.5}});
    EXPECT_EQ(close("PETR4", 'B', kMoment).dPrice, 4.4);
    EXPECT_EQ(close("PETR4", 'B', 45'000.55).dPrice, 4.4);
    EXPECT_EQ(close("PETR4", 'B', 45'000).dPrice, 4.2);
    EXPECT_EQ(requests.nRequests, 2);
  });
  g_bAllowAssetData = false;
}

TEST(CurrencyConverter, TellsWatchersOnceHoweverTheyLeave) {
  RunOnThread([] {
    TMarket market;
    TMarket::SetPrice("USD/BRL", 'O', 5);
    TMarket::SetPrice("EUR/BRL", 'O', 6);
    TCurrencyConverter converter;
    TWatcher leaver, thrower, watcher, past;
    leaver.evCall = [&] {
      converter.RemoveNotifiable(&leaver);
      converter.RemoveNotifiable(&past);
    };
    thrower.evCall = [] { throw std::runtime_error("no"); };
    converter.GetConversionRate("USD", "BRL", 'B', {.dtDate = 44'000, .iNotifiable = &past});
    for (TWatcher* const each : {&watcher, &thrower, &leaver}) {  // the last is told first
      converter.GetConversionRate("USD", "BRL", 'B', {.iNotifiable = each});
      converter.GetConversionRate("EUR", "BRL", 'B', {.iNotifiable = each});
    }
    const std::vector<std::string> once{"USD/BRL O"}, twice{"USD/BRL O", "USD/BRL O"};
    TMarket::SetPrice("USD/BRL", 'O', 5.1);
    TMarket::SetPrice("EUR/BRL", 'O', 6.1);
    TMarket::SetPrice("USD/BRL", 'O', 5.2);
    ASSERT_TRUE(WaitFor([&] { return !watcher.arAssets.empty(); }));
    EXPECT_EQ(watcher.arAssets, once);
    EXPECT_EQ(leaver.arAssets, once);
    EXPECT_EQ(thrower.arAssets, once);

    // The watcher of a past date has left: the present rate is followed on.
    TMarket::SetPrice("USD/BRL", 'O', 5.3);
    ASSERT_TRUE(WaitFor([&] { return watcher.arAssets.size() > 1; }));
    EXPECT_EQ(watcher.arAssets, twice);
    EXPECT_TRUE(past.arAssets.empty());

    TAssetQuote& quote = TMarket::Asset("USD/BRL", 'O').GetQuote();
    EXPECT_EQ(quote.CotationSubscriberCount(), 1);
    converter.RemoveNotifiable(&watcher);
    EXPECT_EQ(quote.CotationSubscriberCount(), 0);
  });
}

}  // namespace
}  // namespace kestro::test
