/*
 * Implements the data loader as one that finds no asset and stores nothing. Lookups return null or
 * an empty list, while updates, books and adjustments are dropped on arrival. No method depends on
 * an earlier call, so a test overrides single methods freely.
 */
#pragma once

#include "dataload/IDataLoader.h"

namespace kestro::test {

// A data loader without assets, for tests to override what they look at.
class TIdleDataLoader : public IDataLoader {
 public:
  // Null for every identifier and whatever the options ask, so callers take their path for an
  // asset that is not there.
  TAsset* GetAsset(const TAssetIdentifier&, std::string_view, TGetAssetOptions) override { return {}; }
  // The filter is not called even once, so a test cannot count on side effects in it.
  std::vector<TAssetIdentifier> GetAssetIDs(
      const std::function<bool(const TAssetIdentifier&)>&) const override {
    return {};
  }
  ITickerInfoManager* GetTickerInfoManager() override { return {}; }
  void UpdateInfo(const TNewTickerInfo&) override {}
  void SubscribeTinyBook(const TAssetIdentifier&) override {}
  void RequestIVRankSubscription(const TAssetIdentifier&, bool, TIVRankSubscribeType, TDateTime) override {}
  void RefreshCotations() override {}
  void RefreshStudyList() override {}
  void RemoveAllAlarms() override {}
  void AddQuoteChangeToNotify(TAssetQuote&, bool) override {}
  void AddReleaseSubscriber(IAssetReleasable*, const TAssetIdentifier&) override {}
  void RemoveReleaseSubscriber(IAssetReleasable*) override {}
  void ReleasePending() override {}
  void SetSyntheticAssets(uint8_t, const TSecurityAssetIDList&) override {}
  void ReloadAfterFile(uint8_t, std::string_view) override {}
  const TCustomAfterDateManager* Sessions() const override { return {}; }
  void Add(TQuoteSignal) override {}
  // The signals are owned by the vector and freed when the call ends.
  void AddBookMessage(std::vector<std::unique_ptr<BookOfferUpdateSignal>>) override {}
  void AddPriceBookMessage(std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>) override {}
  void AddAdjustFullSafe(AdjustMessageResultRec, std::vector<TAdjustMultiplier>) override {}
  void UnloadSerieQuotes(const TDataSerieIdentifier&) override {}
  TSerieResults* SerieResults() override { return {}; }
  void SetAssetInvalid(const TAssetIdentifier&) override {}

 protected:
  ~TIdleDataLoader() = default;
};

}  // namespace kestro::test
