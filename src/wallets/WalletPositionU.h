#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "records/WalletRecords.h"
#include "routing/accounts/RoteamentoBasicAccountU.h"
#include "routing/positions/RoteamentoBasicPositionU.h"
#include "routing/rules/OrderRules.h"
#include "wallets/WalletReportU.h"

namespace kestro {

class TRoteamentoWalletAsset;
class TWalletSubscribers;

constexpr bool IsMAMWalletType(TWalletType type) {  // several accounts that trade as one
  return type == TWalletType::SignalMAM || type == TWalletType::FollowerMAM;
}
constexpr bool IsRunningCopy(TSignalStatus status) {  // or about to
  return status == TSignalStatus::wssRunning || status == TSignalStatus::wssPausing ||
         status == TSignalStatus::wssStarting || status == TSignalStatus{7};
}

// A part of a broker account with a position of its own: as the wallet service describes it, and what its
// orders have bought and sold. Orders that name no wallet belong to the general wallet of their account, if
// it has one.
class TWalletPosition final : public TRoteamentoBasicPosition {
 public:
  // `bFromServer`: else an earlier run has stored the definition.
  TWalletPosition(TWalletSubscribers& Subscribers, TNewWallet PWallet, bool bFromServer);
  ~TWalletPosition() override;

  // ---- What the wallet service says of it

  const TNewWallet& Definition() const { return m_Definition; }
  // `bCopy`: by copy trading, which alone settles how wallets are copied.
  void Update(TNewWallet PWallet, bool bCopy);
  void UpdateFromFull(TNewWallet PWallet, bool bCopy);  // as part of a list of all
  void RcvdFromServer() { m_bUpdatedOpenPosition = true; }
  bool UpdatedOpenPosition() const { return m_bUpdatedOpenPosition; }
  void SetReceivedMsgID(TMessageID nMessageID) { m_Definition.nMessageID = nMessageID; }
  void SetWalletName(std::string strWalletName);

  int64_t WalletID() const { return m_Definition.nWalletID; }
  TWalletType WalletType() const { return m_Definition.wtWallet; }
  TBrokerID BrokerID() const { return m_Definition.nBrokerID; }
  const std::string& Account() const { return m_Definition.strAccountID; }
  const std::string& SubAccount() const { return m_Definition.strSubAccountID; }
  int64_t InstanceID() const { return m_Definition.nInstanceID; }  // of copy trading; -1: none
  TMessageID ReceivedMsgID() const { return m_Definition.nMessageID; }
  bool FromThisUser() const { return m_Definition.bFromThisLicense; }  // else of somebody who is followed
  bool IsMAMWallet() const { return IsMAMWalletType(WalletType()); }
  std::string WalletName() const;        // as the user sees it
  std::string WalletNamePretty() const;  // without the prefix of followers
  std::string GroupID() const;           // the same for all wallets of one type in one account

  // No assets are all assets.
  bool IsAllowedAsset(const TAssetIdentifier& AssetID) const;
  std::string AllowedAssetsTickers() const;
  TAssetIdentifier FirstAssetID() const;  // the only one that is allowed; else the empty identifier
  bool IsBlockedByRisk() const;           // its limits have stopped it, and would again

  // ---- Whose it is

  const TAccountDescription& GetAccDesc() const override { return m_AccDesc; }
  void RefreshAccDesc();  // once its account has changed
  TAccountDescription MasterDesc() const;
  TAccountDescription SubAccountDesc() const;  // of the signal that it follows
  TAccountDescription SignalDesc() const;
  TRoteamentoBasicAccount* FindAccount() const override;
  bool GetBrokerIsTest() const override;
  bool HasDayTrade(uint8_t a_Exchange) const override;
  bool IsDayTrade() const override;

  // ---- Orders and trades

  bool Owns(const TRoteamentoOrder& Order) const override;
  // Applies all orders of its account that belong to it. However often that happens, each counts once.
  void ReapplyOrders();
  void ForgetOrders();  // since all of them will come again
  void AddTradesHistory(const PositionTradeRec& Trade);
  void ClearHistoryTradesAll();
  void DateChanged() override;
  void OnDisconnect() { m_Report.ClearRequests(); }
  TRoteamentoWalletAsset* GetPositionAsset(const TAssetIdentifier& AssetID) const;  // null when it has none

  TWalletReport& Report() { return m_Report; }
  TWalletSubscribers& Subscribers() const { return m_Subscribers; }

 private:
  std::unique_ptr<TRoteamentoBasicAsset> MakeAsset(TAssetIdentifier BalanceAssetID) override;
  IAccountBroker* GetCorretora() const override;
  std::string GetPathControlRisk(bool a_bFromLoad) const override;
  void LogRiskConfig() const override;
  void StopAtStart(TWalletStatus& wsStatus) const;
  void Log(std::string_view operation) const;

  TWalletSubscribers& m_Subscribers;
  TNewWallet m_Definition;
  TAccountDescription m_AccDesc;
  bool m_bFirstAfterCreate;     // stored, and no list of the server has named it yet
  bool m_bUpdatedOpenPosition;  // the server has told of it
  TWalletReport m_Report{m_Definition};
};

}  // namespace kestro
