/*
 * Puts a feed and a loader that count calls into the globals the calculation thread works with,
 * for as long as a scene lives. The scene has to outlive the managers a test starts, as its end
 * clears those globals. Settle lets a test read the counts once earlier work is done.
 */
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "assets/AssetScene.h"
#include "calc/DataManagerU.h"
#include "support/IdleDataFeed.h"
#include "support/IdleDataLoader.h"
#include "support/Support.h"

namespace kestro::test {

// Remembers what market-data clients were asked for, as "SubscribeDataSerie PETR4_B_0".
class TRecordingFeed final : public TIdleDataFeed {
 public:
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override { Add(request); }
  void TellLumeran(const TServerRequest& request, const TLumeranCall&) override { Add(request); }
  void StartDataRequest(BrevantiServiceType, const TServerExchanges& exchanges) override {
    Add("StartDataRequest " + ServerExchangeCodesToStr(exchanges));
  }
  TServerExchanges GetExchanges() const override { return {{'B', 1, 0}, {'F', 1, 0}}; }

  int Count(const std::string& request) const {
    std::lock_guard lock(m_Lock);
    const auto found = m_Requests.find(request);
    return found == m_Requests.end() ? 0 : found->second;
  }

 private:
  void Add(const TServerRequest& request) {
    Add(std::string(request.strName) + " " + request.AssetID.ToString());
  }
  void Add(const std::string& request) {
    std::lock_guard lock(m_Lock);
    ++m_Requests[request];
  }

  // Tests read the counts while the calculation thread may still be adding to them.
  mutable std::mutex m_Lock;
  std::map<std::string, int> m_Requests;
};

class TParkedAssets final : public TIdleDataLoader {
 public:
  void Add(TQuoteSignal signal) override { nParked += std::holds_alternative<TAssetParked>(signal); }
  std::atomic<int> nParked = 0;
};

// What the calculation thread needs around it.
struct TCalcScene : TScene {
  TCalcScene() {
    g_DataFeeder = &Feed;
    g_DataLoader = &Loader;
  }
  ~TCalcScene() {
    g_DataFeeder = nullptr;
    g_DataLoader = nullptr;
    g_CalcParts = Parts;
  }

  // Copied when the scene is built, before a test can change the global, so that the destructor
  // can put the old parts back.
  const TCalcParts Parts = g_CalcParts;  // tests put in their own
  TRecordingFeed Feed;
  TParkedAssets Loader;
};

// Waits until the calculation thread has done all that it was given before.
inline void Settle(TDataManager& manager) {
  // Needs a started manager: the call queues behind earlier work, and without a thread to run it
  // the flag stays false and the check fails.
  std::atomic<bool> done = false;
  static_cast<TCalcDaemon*>(manager.GetCalcDaemon())->Call(1, [&] { done = true; });
  EXPECT_TRUE(WaitFor([&] { return done.load(); }));
}

}  // namespace kestro::test
