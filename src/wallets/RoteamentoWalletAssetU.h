#pragma once

#include <string>
#include <string_view>

#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {

class TWalletPosition;

// For the log. `strView` stands in each label.
std::string OpenSideText(const TAccPosRec& Position, std::string_view strView = {});

// The position of a wallet in one asset. It is worth what the same position of an account would be.
class TRoteamentoWalletAsset final : public TRoteamentoBasicAsset {
 public:
  TRoteamentoWalletAsset(TWalletPosition& Position, TAssetIdentifier AssetID);
  ~TRoteamentoWalletAsset() override;

  // Open orders take nothing from it.
  int64_t GetQtdAvailablePosition(TPositionType ptPositionType) const override;
  std::optional<TPositionResult> CalculateDailyResult(TPositionType ptPositionType,
                                                      std::string_view strConversionCoin,
                                                      TCurrencyConvertResult& ccrRes,
                                                      const TAssetIdentifier* AssetIDRef) const override;
  bool UpdateOpenPosition(const AccountOpenPositionRec& Position) override;
  bool UpdateDailyPosition(const AccountTotalPositionRec& Position) override;
  void DateChanged() override;
  void UpdateFinancialResult() override;

 private:
  bool AreResultsFollowed() const override;
  bool IsPriceTold(const TTradedAsset& Quoted, bool bHeld) override;
  // The pair that tells what a coin is worth whose own one is not traded. Null when it is, or when there is
  // none.
  TTradedAsset* FindOtherPair() const;
  TTradedAsset* GetAssetRef(TPositionType ptPositionType) const override;
  std::optional<TAssetIdentifier> ReferenceToFollow() const override;
  std::string GetCurrencyOrigin() const override;
  std::string AccountCurrency() const override;
  double ValuePrice(const TTradedAsset& ref, TPositionType ptPositionType,
                    bool bAllowOpposite) const override;
  std::optional<TPositionResult> CalculateOpenResult(TPositionType ptPositionType,
                                                     const TAssetIdentifier* AssetIDRef) const override;

  TWalletPosition& m_Wallet;
  mutable int64_t m_nLoggedQtd = 0;
  TDateTime m_dtQuoteDate = 0;  // of the last price
};

}  // namespace kestro
