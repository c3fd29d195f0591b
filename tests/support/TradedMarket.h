/*
 * Sets up the exchanges and the global objects through which assets are found, and takes them down
 * in the reverse order when it is destroyed. The static helpers reach assets through g_DataLoader,
 * so they need a living TTradedMarket. g_ExchangeManager points at a member of the object, so the
 * object has to outlive whatever uses that pointer.
 */
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "assets/AssetU.h"
#include "assets/ITickerInfoManager.h"
#include "dataload/IDataLoader.h"
#include "reference/ExchangeManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/TradedAssets.h"

namespace kestro::test {

// The assets that orders and positions know, on the thread that makes it. "r" replays the stock exchange.
class TTradedMarket {
 public:
  TTradedMarket() {
    g_ExchangeManager = &Exchanges;
    // The literal is in two parts because \x0E3 would be read as one hex escape; the '3' is an
    // exchange of its own.
    for (const char exchange : std::string("BFUQ4S$'\x0D\x0E"
                                           "3")) {
      Add({.nExchange = static_cast<uint8_t>(exchange), .bIsRerize = exchange != 'B' && exchange != 'F'});
    }
    Add({.nExchange = 'r', .bReplay = true, .nReplayOriginalExchange = 'B'});
    CreateDataLoader();
    CreateTradedAssets();
  }
  ~TTradedMarket() {
    DestroyTradedAssets();
    DestroyDataLoader();
    g_ExchangeManager = nullptr;
  }

  static TAsset& Asset(const TAssetIdentifier& id) { return *g_DataLoader.load()->GetAsset(id, "test"); }
  // As the server describes a ticker
  static void Describe(TNewTickerInfo info) {
    info.bFromServer = true;
    TAsset& asset = Asset(info.AssetID);
    g_DataLoader.load()->GetTickerInfoManager()->AddTickerInfo(info);
    asset.AddDescription(*g_DataLoader.load()->GetTickerInfoManager()->GetTicker(info.AssetID));
  }
  // The quote has a fixed day, so the session that it belongs to does not depend on today's date.
  static void SetPrice(const TAssetIdentifier& id, double price) {
    FullQuoteAssetSignal quote;
    quote.dtDate = 45'000;
    quote.qidLastSession = TQuoteIdentifier::FromDate(quote.dtDate);
    quote.curClose = price;
    quote.AssetState = TTickerState::tsOpened;
    Asset(id).GetQuote().Add(quote);
    Asset(id).RefreshCotations();
  }

  TExchangeManager Exchanges;

 private:
  void Add(ExchangeInfoRec info) { Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(info)); }
};

}  // namespace kestro::test
