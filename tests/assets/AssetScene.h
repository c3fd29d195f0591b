/*
 * Gives tests of assets the exchanges and sessions that these refer to. The scene publishes its
 * exchanges globally while it lives, so it has to outlive each asset made from it.
 */
#pragma once

#include <memory>

#include "assets/AfterDateManagerU.h"
#include "assets/AssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro::test {

// What assets need to live: exchanges and their sessions. "r" replays the stock exchange.
struct TScene {
  TScene() {
    g_ExchangeManager = &Exchanges;
    ExchangeInfoRec replay;
    replay.nExchange = 'r';
    replay.bReplay = true;
    replay.nReplayOriginalExchange = 'B';
    Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(replay));
  }
  ~TScene() { g_ExchangeManager = nullptr; }

  std::unique_ptr<TAsset> Make(std::string ticker, uint8_t exchange) const {
    return std::make_unique<TAsset>(TAssetIdentifier{std::move(ticker), exchange, 0}, Exchanges, Sessions);
  }

  // Sessions keeps hold of Exchanges and so must be declared after it.
  TExchangeManager Exchanges;
  TAfterDateManager Sessions{Exchanges, nullptr};
};

}  // namespace kestro::test
