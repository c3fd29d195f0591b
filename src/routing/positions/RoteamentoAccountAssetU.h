#pragma once

#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {

class IPositionAccount;
class TRoteamentoAccountPosition;
struct TPriceOf;
struct TResultTerms;

// The position of an account or sub-account in one asset.
//
// An account's own brokerage follows from its orders, that of a sub-account comes from the server, unless the
// server says that it has none.
class TRoteamentoAccountAsset final : public TRoteamentoBasicAsset {
 public:
  TRoteamentoAccountAsset(TRoteamentoAccountPosition& Position, TAssetIdentifier AssetID);

  bool UpdateOpenPosition(const AccountOpenPositionRec& Position) override;
  bool UpdateDailyPosition(const AccountTotalPositionRec& Position) override;

  std::optional<TPositionResult> CalculateDailyResult(TPositionType ptPositionType,
                                                      std::string_view strConversionCoin,
                                                      TCurrencyConvertResult& ccrRes) const override;
  std::optional<TPositionValue> GetActualValuePosition(TPositionType ptPositionType,
                                                       int64_t nCustomQtd = -1) const override;
  std::optional<TPositionValue> GetStartValuePosition(TPositionType ptPositionType,
                                                      int64_t nCustomQtd = -1) const;
  // What a part of the position has earned, or all of it at other prices; -1 means its own. Gross.
  std::optional<TPositionResult> CalculateCustomOpenResult(TPositionType ptPositionType, int64_t nCustomQtd,
                                                           double dCustomClose = -1,
                                                           double dCustomAvgPrice = -1) const;
  std::optional<TPositionResult> CalculateCustomDailyResult(TPositionType ptPositionType,
                                                            int64_t nCustomQtd) const;
  void UpdateFinancialResult() override;
  // As the server works it out; -1 when it does not.
  Currency TodayServerBrokerage() const { return m_curTodayServerBrokerage; }
  Currency OpenServerBrokerage() const { return m_curOpenServerBrokerage; }

 private:
  std::optional<TPositionResult> CalculateOpenResult(TPositionType ptPositionType) const override;
  bool ComputesBrokerage() const override { return m_bComputeBrokerage; }
  void TakeServerBrokerage() override;
  bool HasPendingCancelOrders() const override;
  bool TakeServerValue(Currency& curHeld, double dValue);  // whether it is another one

  bool CanCalculateResult(const TTradedAsset& ref) const;
  TResultTerms ResultTerms(const TTradedAsset& ref, Currency curBrokerage) const;
  TPriceOf PriceOf(const TTradedAsset& ref, double dPrice) const;
  double MarketPrice(const TTradedAsset& ref, bool bIsLong) const;  // at which the position could be closed
  TSideTotals TradedTotals(TPositionType ptPositionType, const TTradedAsset& ref) const;
  // Works out what the money of a result is in another currency, the user's without one.
  TCurrencyConvertResult Convert(const TTradedAsset& ref, std::string_view strConversionCoin,
                                 Currency curBrokerage, TPositionResult& Result) const;

  IPositionAccount& m_Account;
  bool m_bComputeBrokerage;
  Currency m_curTodayServerBrokerage, m_curOpenServerBrokerage;
};

}  // namespace kestro
