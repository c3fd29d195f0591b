/*
 * Declares the sub-account as one kind of basic account, so that callers can treat it like a full
 * account. What is its own is answered from fields here or in the base; what belongs to the
 * account as a whole is overridden to ask the master. UpdateSubAccount and SetLosses are the two
 * ways in for new values.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "routing/accounts/RoteamentoBasicAccountU.h"

namespace kestro {

struct SubAccountDesc;

// A part of an account with a holder and a plan of its own. Its orders stand in the lists of the master, who
// owns it and whom it never outlives.
class TRoteamentoSubAccount final : public TRoteamentoBasicAccount {
 public:
  TRoteamentoSubAccount(TRoteamentoAccount& Account, std::string strSubAccountID, std::string strSubTitular,
                        bool bHabilitado, int32_t nSubAccountPlanoID);
  ~TRoteamentoSubAccount() override;

  // The method is const, yet hands out a master that can be changed: constness covers the
  // sub-account alone.
  TRoteamentoAccount& MasterAccount() const { return m_MasterAccount; }
  // The open order queries match orders by this ID, so it has to equal the one written in the
  // master's orders.
  const std::string& SubAccountID() const { return m_strSubAccountID; }
  const std::string& SubTitular() const { return m_strSubTitular; }
  int32_t SubAccountPlanoID() const { return m_nSubAccountPlanoID; }
  bool Habilitado() const { return m_bHabilitado; }
  Currency MaxMonthlyLoss() const { return m_curMaxMonthlyLoss; }
  Currency MaxTotalLoss() const { return m_curMaxTotalLoss; }
  TDateTime LastUpdateLoss() const { return m_dtLastUpdateLoss; }
  void SetLosses(Currency curMaxMonthlyLoss, Currency curMaxTotalLoss, TDateTime dtLastUpdate);
  bool UpdateSubAccount(const SubAccountDesc& ServerSubAccount);  // whether something has changed

  bool IsSubAccount() const override { return true; }
  TRoteamentoAccount* GetMasterAccount() const override { return &m_MasterAccount; }
  const std::string& GetMasterTitular() const override;
  uint8_t GetMasterCurrency() const override;
  std::string GetSubTitular(std::string_view strSubAccountID) const override;
  const TBrokerageTables& Brokerage() const override;
  const TOrderList& PositionOrders(bool bReplay) const override;
  bool HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const override;
  bool HasPendingCancelOrders() const override;
  bool AreOrdersAwaited() const override;
  bool IsDayOver() const override;
  int64_t GetQtdOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                            int64_t WalletID) const override;
  int64_t GetTotalOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                              int64_t WalletID) const override;

 private:
  // A reference can't be bound again, so a sub-account stays with one master for life.
  TRoteamentoAccount& m_MasterAccount;
  int32_t m_nSubAccountPlanoID;
  bool m_bHabilitado;
  Currency m_curMaxMonthlyLoss, m_curMaxTotalLoss;
  // Stays 0 until the first SetLosses, which tells limits that were received from limits that were
  // not.
  TDateTime m_dtLastUpdateLoss = 0;
};

}  // namespace kestro
