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

  void Init(TAssetIdentifier Name) override;
  void MoveTo(TAssetIdentifier AssetID) override;
  bool UpdateOpenPosition(const AccountOpenPositionRec& Position) override;
  bool UpdateDailyPosition(const AccountTotalPositionRec& Position) override;
  void DateChanged() override;
  void ClearOrders(bool bClearTrades) override;

  void UpdateFinancialResult() override;
  double AdjustValueCurrency(double dValue) const override;
  // As the server works it out: for the position, else for its orders. -1 when for neither.
  Currency TodayServerBrokerage() const {
    return ServerPart(m_curTodayServerBrokerage, m_curTodayOrdersServer);
  }
  Currency OpenServerBrokerage() const {
    return ServerPart(m_curOpenServerBrokerage, m_OpenOperations.ServerBrokerage());
  }

 private:
  static Currency ServerPart(Currency curPosition, Currency curOrders) {
    return curPosition.raw <= 0 && curOrders.raw != 0 ? curOrders : curPosition;
  }
  bool ComputesBrokerage() const override { return m_bComputeBrokerage; }
  void TakeServerBrokerage() override;
  void CountZeroPrice() const;
  // Whether it is another one. `strOperation`: for the log.
  bool TakeServerValue(Currency& curHeld, double dValue, std::string_view strOperation);
  std::string RecordHeader(std::string_view strOperation) const;
  int32_t LoggedDigits() const;

  IPositionAccount& m_Account;
  bool m_bComputeBrokerage;
  Currency m_curTodayServerBrokerage, m_curOpenServerBrokerage;
};

}  // namespace kestro
