#pragma once

#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {

class IPositionAccount;
class TRoteamentoAccountPosition;

// The position of an account or sub-account in one asset.
//
// An account's own brokerage follows from its orders, that of a sub-account comes from the server, unless the
// server says that it has none.
class TRoteamentoAccountAsset final : public TRoteamentoBasicAsset {
 public:
  TRoteamentoAccountAsset(TRoteamentoAccountPosition& Position, TAssetIdentifier AssetID);
  ~TRoteamentoAccountAsset() override;

  bool UpdateOpenPosition(const AccountOpenPositionRec& Position) override;
  bool UpdateDailyPosition(const AccountTotalPositionRec& Position) override;

  void UpdateFinancialResult() override;
  // As the server works it out; -1 when it does not.
  Currency TodayServerBrokerage() const { return m_curTodayServerBrokerage; }
  Currency OpenServerBrokerage() const { return m_curOpenServerBrokerage; }

 private:
  bool ComputesBrokerage() const override { return m_bComputeBrokerage; }
  void TakeServerBrokerage() override;
  void CountZeroPrice() const;
  bool TakeServerValue(Currency& curHeld, double dValue);  // whether it is another one

  IPositionAccount& m_Account;
  bool m_bComputeBrokerage;
  Currency m_curTodayServerBrokerage, m_curOpenServerBrokerage;
};

}  // namespace kestro
