#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "records/AccountRecords.h"
#include "records/PositionRecords.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "routing/positions/RoteamentoBasicPositionU.h"

namespace kestro {

class IPositionAccount;

// Whose brokerage rules have changed.
enum class TBrokerageTypes : uint8_t { brktAny, brktBovespa, brktBMF, brktRerize, brktTallowmere };
using TBrokerageTypesSet = std::set<TBrokerageTypes>;

// The position of an account or sub-account, made and owned by it.
class TRoteamentoAccountPosition final : public TRoteamentoBasicPosition {
 public:
  explicit TRoteamentoAccountPosition(IPositionAccount& BasicAccount);
  ~TRoteamentoAccountPosition() override;

  IPositionAccount& BasicAccount() const { return m_BasicAccount; }
  TAccountDescription GetAccDesc() const override;
  bool GetBrokerIsTest() const override;
  bool HasDayTrade(uint8_t a_Exchange) const override;
  bool IsDayTrade() const override;

  // The position in an asset, or null: queries make none.
  TRoteamentoAccountAsset* GetPositionAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID);

  // ---- Orders and trades

  void ClearOrders(bool bClearTrades);
  void ClearReplay();  // the orders of replays
  void AddTradesHistory(const std::vector<PositionTradeRec>& lstTrades, std::string_view a_strFromClass);
  void ClearHistoryTrades(std::string_view a_strFromClass);
  void RecalcAllStatistics();
  size_t TradesCount() const;  // of earlier days
  void RecalcOpenBrokerage(const TBrokerageTypesSet& brkTypes);

  // ---- Back office

  void UpdatePositionList(KrellAccountPositionReturnRec AccountPosition);
  bool UpdateAccountBalance(const KrellBalanceReturnRec& FinancialBalance);
  const AccountBalanceDesc* AccountBalance() const { return m_AccountBalance ? &*m_AccountBalance : nullptr; }

  void DateChanged() override;
  std::optional<TPositionResult> GetDailyRiskResult(TPositionType ptPositionType) override;

 private:
  TRoteamentoBasicAsset* GetAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID) override;
  std::string GetPathControlRisk(bool a_bFromLoad) const override;
  bool CountsInResults(const TRoteamentoBasicAsset& Asset) const override;

  IPositionAccount& m_BasicAccount;
  std::optional<AccountBalanceDesc> m_AccountBalance;
};

}  // namespace kestro
