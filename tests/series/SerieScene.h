#pragma once

#include <memory>
#include <vector>

#include "assets/AssetScene.h"
#include "calc/CalcAssetU.h"
#include "dataload/ReleaseWatch.h"
#include "series/CustomDataSerieU.h"

namespace kestro::test {

inline constexpr TDateTime kDay = 45'000;  // a Wednesday
inline constexpr TDateTime kOpening = kDay + 10.0 / 24;

// The calculation thread and the data of an asset, as far as a series sees them.
class TOwner final : public ISerieOwner {
 public:
  explicit TOwner(TScene& scene, uint8_t exchange = 'B')
      : CalcAsset({"PETR4", exchange, 0}, scene.Exchanges, scene.Sessions, false),
        m_Sessions(scene.Sessions) {}

  TCalcAsset& Asset() override { return CalcAsset; }
  double AjustaPreco(double dValue, TDateTime) override { return dValue * PriceFactor; }
  double AjustaVolume(double dValue, TDateTime) override { return dValue; }
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime) override { return nQtd; }
  double AddAdjustPrice(double dValue, TDateTime, TDataserieAdjustType) override { return dValue; }
  int64_t AddAdjustQtd(int64_t nQtd, TDateTime, TDataserieAdjustType) override { return nQtd; }
  TSerieResults* SerieResults() override { return Results; }
  TCustomAfterDateManager& AfterDateManager() override { return m_Sessions; }
  TReleaseWatch& SubscribeTimeouts() override { return m_Timeouts; }
  void SetSerieToReload(TCustomDataSerie&) override { ++Reloads; }
  void FollowReplayClock(TCustomDataSerie&, bool) override {}
  bool RequestQuoteSerieFromServer(const DataSerieRequest& Request) override {
    Requests.push_back(Request);
    return IsServed;
  }
  std::shared_ptr<TPageDataSerie> RequestLocalReplay(const DataSerieRequest&) override { return nullptr; }
  void SendRebuildRequest(const TDataSerieIdentifier&, const TQuoteIdentifier&) override { ++Rebuilds; }

  TCalcAsset CalcAsset;
  TSerieResults* Results = nullptr;
  double PriceFactor = 1;
  std::vector<DataSerieRequest> Requests;
  int Reloads = 0, Rebuilds = 0;
  bool IsServed = true;  // else the servers are not known yet

 private:
  TCustomAfterDateManager& m_Sessions;
  TReleaseWatch m_Timeouts{"", "", 30'000};
};

}  // namespace kestro::test
