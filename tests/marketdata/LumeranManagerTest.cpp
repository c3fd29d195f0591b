/*
 * Exercises a manager on its own, with no connection: first the table that turns the asset of a
 * replay into the asset it replays and back, then the answers to whether an asset may be
 * subscribed. The manager shares its repository with the test, so ticker information that the test
 * adds counts for the manager's next answer. The clients exist only so that marks set by one can
 * be told from marks set by another.
 */
#include <gtest/gtest.h>

#include <map>

#include "assets/ITickerInfoManager.h"
#include "marketdata/LumeranManagerU.h"

namespace kestro {
namespace {

const TAssetIdentifier kPetr{"PETR4", 'B', 0}, kPetrReplay{"PETR4+1", 'U', 0}, kOther{"PETR4+2", 'U', 0};

// Holds ticker information, and nothing else.
class TRepository final : public ITickerInfoManager {
 public:
  TTickerInfoRef GetTicker(const TAssetIdentifier& asset) const override {
    const auto found = m_Infos.find(asset.ToString());
    return found == m_Infos.end() ? nullptr : found->second;
  }
  std::vector<TTickerInfoRef> CloneInfoList() const override { return {}; }
  uint8_t GetBolsa(std::string_view, bool, bool) const override { return ' '; }
  // A second entry for the same asset replaces the first, as the loop over the crypto types below
  // needs.
  void AddTickerInfo(TNewTickerInfo info) override {
    m_Infos[info.AssetID.ToString()] = std::make_shared<TNewTickerInfo>(info);
  }
  void AddTickerInfoList(std::vector<TInfoHolderRec>) override {}
  void AddTickerInfoSubscriber(ITickerInfoNotifiable*) override {}
  void RemoveTickerInfoSubscriber(ITickerInfoNotifiable*) override {}

 private:
  std::map<std::string, TTickerInfoRef> m_Infos;
};

struct TClient final : ICustomClient {
  explicit TClient(int32_t index) : nIndex(index) {}
  BrevantiServiceType GetServiceType() const override { return BrevantiServiceType::Lumeran; }
  int32_t GetClientIndex() const override { return nIndex; }
  const int32_t nIndex;
};

TEST(LumeranManager, TranslatesTheAssetsOfReplays) {
  TLumeranManager manager(std::make_shared<TRepository>());
  EXPECT_EQ(manager.TranslateAssetID(kPetrReplay), kPetrReplay) << "there is no replay";

  manager.AddAssetIDTranslation(kPetrReplay, kPetr, 1, nullptr);
  EXPECT_EQ(manager.TranslateAssetID(kPetrReplay), kPetr);
  EXPECT_EQ(manager.DeTranslateAssetID(kPetr), kPetrReplay);
  EXPECT_TRUE(manager.HasTranslation(1));

  // kPetr can point back to one replay only, so this second entry takes the first away in both
  // directions: request 1 has no translation left and kPetrReplay stands for itself again.
  manager.AddAssetIDTranslation(kOther, kPetr, 2, nullptr);
  EXPECT_EQ(manager.DeTranslateAssetID(kPetr), kOther) << "an asset is replayed from one place at a time";
  EXPECT_EQ(manager.TranslateAssetID(kPetrReplay), kPetrReplay);
  EXPECT_FALSE(manager.HasTranslation(1));

  manager.RemoveAssetIDTranslation(kPetrReplay, kPetr, nullptr);
  EXPECT_EQ(manager.DeTranslateAssetID(kPetr), kOther) << "the end of an older replay changes nothing";
  // Removal by number says whether there was anything to remove, so the repeated call gives false.
  EXPECT_TRUE(manager.RemoveAssetIDTranslation(2, nullptr));
  EXPECT_FALSE(manager.RemoveAssetIDTranslation(2, nullptr));
  EXPECT_EQ(manager.DeTranslateAssetID(kPetr), kPetr);
}

TEST(LumeranManager, KnowsWhichAssetsCanBeSubscribed) {
  const auto repository = std::make_shared<TRepository>();
  TLumeranManager manager(repository);
  const TClient client(0), other(1);
  EXPECT_TRUE(manager.IsAssetValid(kPetr));
  // The answer tells whether the mark is new: the same mark set twice gives true, then false.
  EXPECT_TRUE(manager.SetInvalidAsset(kPetr, &client));
  EXPECT_FALSE(manager.SetInvalidAsset(kPetr, &client));
  manager.ForgetInvalidAssets(&other);
  manager.ForgetInvalidAssets(nullptr);
  EXPECT_FALSE(manager.IsAssetValid(kPetr));
  manager.ForgetInvalidAssets(&client);
  EXPECT_TRUE(manager.IsAssetValid(kPetr));
  // A mark that was set without a client can still be lifted on behalf of one.
  manager.SetInvalidAsset(kPetr, nullptr);
  EXPECT_TRUE(manager.SetValidAsset(kPetr, &client));
  EXPECT_TRUE(manager.IsAssetValid(kPetr));

  EXPECT_TRUE(manager.CanSubscribeByRules(kPetr));
  manager.AddSyntheticAsset(kPetr);
  EXPECT_FALSE(manager.CanSubscribeByRules(kPetr));
  // A reference coin passes by its subtype, csSpot yes and csInfo no; a spot coin passes even with
  // csInfo, and a synthetic one is refused even with csSpot.
  const struct {
    TCryptoType type;
    TCryptoSubType subType;
    bool can;
  } kCases[] = {{TCryptoType::ctSpot, TCryptoSubType::csInfo, true},
                {TCryptoType::ctReference, TCryptoSubType::csSpot, true},
                {TCryptoType::ctReference, TCryptoSubType::csInfo, false},
                {TCryptoType::ctSyntetic, TCryptoSubType::csSpot, false}};
  for (const auto& [type, subType, can] : kCases) {
    const TAssetIdentifier coin{"BTCUSDT", '!', 0};
    manager.AddTickerInfo({.AssetID = coin, .ctCryptoType = type, .cstCryptoSubType = subType});
    EXPECT_EQ(manager.CanSubscribeByRules(coin), can);
  }
}

}  // namespace
}  // namespace kestro
