#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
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
  IPositionAccount* FindAccount() const override { return &m_BasicAccount; }
  bool Owns(const TRoteamentoOrder& Order) const override;
  const TAccountDescription& GetAccDesc() const override;
  bool GetBrokerIsTest() const override;
  bool HasDayTrade(uint8_t a_Exchange) const override;
  bool IsDayTrade() const override;

  // The position in an asset, or null: nothing is made. For a crypto currency that is held in a pair with
  // another one the server may be asked for that.
  TRoteamentoAccountAsset* GetPositionAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID);

  // ---- Orders and trades

  void ClearOrders(bool bClearTrades);  // with those of earlier days?
  void ClearReplay();                   // the orders of replays
  void ForgetLostZeroOrders();          // those that the account does not have any more
  void AddTradesHistory(const std::vector<PositionTradeRec>& lstTrades, std::string_view a_strFromClass);
  void RemoveHistoryTrade(const PositionTradeRec& Trade);
  void ClearHistoryTrades(std::string_view a_strFromClass);
  size_t TradesCount() const;  // of earlier days
  // Works out anew which orders opened the positions, where the rules of brokerage have changed.
  void RecalcOpenBrokerage(const TBrokerageTypesSet& brkTypes);

  // ---- Back office

  void UpdatePositionList(const KrellAccountPositionReturnRec& AccountPosition);  // all that is in custody
  bool UpdateAccountBalance(const KrellBalanceReturnRec& FinancialBalance);
  const AccountBalanceDesc* AccountBalance() const { return m_AccountBalance ? &*m_AccountBalance : nullptr; }
  TDateTime LastCheck() const { return m_dtLastCheck; }
  TDateTime LastChange() const { return m_dtLastChange; }

  void EndPositionList(const TPositionListEnd& End) override;
  void DateChanged() override;

 private:
  std::unique_ptr<TRoteamentoBasicAsset> MakeAsset(TAssetIdentifier BalanceAssetID) override;
  IAccountBroker* GetCorretora() const override;
  std::string GetPathControlRisk(bool a_bFromLoad) const override;
  std::optional<double> GetDailyRiskResult(TPositionType ptPositionType, bool bLog) const override;
  void LogRiskConfig() const override;
  bool CountsInResults(const TRoteamentoBasicAsset& Asset) const override { return Asset.IsVisible(); }

  IPositionAccount& m_BasicAccount;
  std::optional<AccountBalanceDesc> m_AccountBalance;
  TDateTime m_dtLastCheck = 0, m_dtLastChange = 0;  // of the back office
  std::set<std::string> m_lstPendingAssets;         // balance lines of pairs that the server was asked for
};

}  // namespace kestro
