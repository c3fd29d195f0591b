#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AccountDescription.h"
#include "records/AccountRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/orders/IOrderAccount.h"
#include "routing/orders/OrderListU.h"
#include "routing/positions/IPositionAccount.h"

namespace kestro {

class TRoteamentoAccount;
class TRoteamentoAccountPosition;
struct TAccountRec;

// What an account at a broker and a sub-account of it have in common: who they are, their orders and trades,
// their position, what the back office says of them and their performance reports.
//
// The broker makes them in two steps. The constructor only fills the object and may run on any thread; Init()
// makes the position, reads settings and asks other managers, on the connector thread. Close() undoes that
// before the account is freed. All else happens under the routing lock.
class TRoteamentoBasicAccount : public IOrderAccount, public IPositionAccount {
 public:
  virtual ~TRoteamentoBasicAccount();
  TRoteamentoBasicAccount(const TRoteamentoBasicAccount&) = delete;
  TRoteamentoBasicAccount& operator=(const TRoteamentoBasicAccount&) = delete;
  virtual void Init();
  virtual void Close();

  // ---- Who it is

  IAccountBroker& Corretora() const final { return m_Corretora; }
  TBrokerID CorretoraID() const final { return m_nCorretoraID; }
  const std::string& CorretoraName() const { return m_Corretora.Nome(); }
  int32_t AgentID() const final { return m_Corretora.AgentID(); }
  uint8_t FeedID() const final { return m_Corretora.FeedID(); }
  bool BrokerIsTest() const final { return m_Corretora.IsTest(); }
  bool BrokerIsSimulator() const { return m_Corretora.IsSimulator(); }
  uint8_t GetProtocolVersion() const final { return m_Corretora.ProtocolVersion(); }
  bool CanEditStopPrice(uint8_t nBolsa) const final { return m_Corretora.CanEditStop(nBolsa); }
  TDateTime Clock() const final { return m_Corretora.Clock(); }
  bool HasBalance() const { return m_Corretora.HasRealTimeBalance(); }
  bool HasMargin() const { return m_Corretora.HasRealTimeMargin(); }

  const std::string& AccountID() const final { return m_strAccountID; }
  int64_t NumericAccountID() const { return m_numAccountID; }  // 0 when it is no number
  const std::string& NomeTitular() const final { return m_strTitular; }
  void SetNomeTitular(std::string strTitular);
  TUserType UserType() const final { return m_utUserType; }
  uint8_t CurrencyID() const final { return m_pcCurrency; }
  std::string AccCurrencyStr() const;
  const std::vector<uint8_t>& AllowExchanges() const { return m_lstAllowExchanges; }  // none: all
  bool IsRerize() const { return m_bIsRerize; }  // of a broker for crypto currencies
  bool Visible() const { return m_bVisible; }
  void SetAccVisible(bool Value);
  uint64_t AccKey() const { return m_nAccountHashKey; }
  const std::string& AccountHashString() const { return m_strAccountHash; }
  const TAccountDescription& GetAccountDescription() const final;
  virtual void ForgetDescription() { m_acDescriptionCache.reset(); }  // the broker has changed
  // The account or sub-account of a description; null when unknown.
  static TRoteamentoBasicAccount* GetBasicAccountOfDescription(const TAccountDescription& AccDesc);
  bool CanPlayCopy() const { return true; }
  virtual void FillAccountRec(TAccountRec& a_Account) const;  // all but its version and id

  virtual bool IsSubAccount() const { return false; }
  const std::string& GetSubAccountID() const { return m_strSubAccountID; }  // empty for the account itself
  const std::string& GetSubAccountTitular() const { return m_strSubTitular; }
  virtual TRoteamentoAccount* GetMasterAccount() const { return nullptr; }
  virtual const std::string& GetMasterTitular() const { return m_strTitular; }
  virtual uint8_t GetMasterCurrency() const { return m_pcCurrency; }

  // ---- Its state

  TRoteamentoAccountPosition* Position() const { return m_Position.get(); }  // null before Init()
  bool HasAnyOpenPosition() const;
  virtual bool GetFullUpdatedPosition() const { return false; }
  bool CanRequestData() const { return m_bCanRequestData; }
  void SetCanRequestData(bool value) { m_bCanRequestData = value; }
  bool HasRequestedData() const { return m_bHasRequestedData; }
  void SetHasRequestedData(bool value) { m_bHasRequestedData = value; }
  bool IsValid() const { return m_bIsValid; }
  void SetIsValid(bool value) { m_bIsValid = value; }
  bool IsPending() const { return m_bIsPending; }  // known from files, not yet from the server
  void SetIsPending(bool value) { m_bIsPending = value; }
  bool HighPriority() const { return m_bHighPriority; }
  void SetHighPriority(bool value) { m_bHighPriority = value; }
  bool WaitingHistory() const { return m_bWaitingHistory; }
  int64_t ClockLastUpdate() const { return m_nClockLastUpdate; }
  void SetClockLastUpdate(int64_t value) { m_nClockLastUpdate = value; }
  int64_t ClockLastBrokerageRecalc() const { return m_nClockLastBrokerageRecalc; }
  void SetClockLastBrokerageRecalc(int64_t value) { m_nClockLastBrokerageRecalc = value; }

  virtual void DateChanged() {}
  virtual void ClearRequests();

  // ---- Orders and trades. Those of sub-accounts stand in the lists of their master.

  const TOrderList& OrdersToday() const { return m_lstOrdersToday; }
  const TOrderList& OrdersHistory() const { return m_lstOrdersHistory; }
  const TOrderList& OrdersReplay() const { return m_lstOrdersReplay; }
  size_t GetOrderCount(bool bReplay) const {
    return (bReplay ? m_lstOrdersReplay : m_lstOrdersToday).Count();
  }
  const TOrderList& PositionOrders(bool bReplay) const override {
    return bReplay ? m_lstOrdersReplay : m_lstOrdersToday;
  }
  // Of today, else of the days before, else of a replay; null when there is none.
  TRoteamentoOrder* GetOrder(std::string_view strClOrdID, TLocalOrderID nKestroID) const;
  // Also among those of the master.
  TRoteamentoOrder* TryQueryOrder(std::string_view strClOrdID, TLocalOrderID nKestroID) const;
  bool HasMessage(TMessageID nMessageID) const;         // an order of today or a replay has it
  TDateTime GetLastOrderUpdate() const;                 // today's start before any
  TDateTime GetExchangeDateAjusted(bool a_bLog) const;  // today, as its orders are dated

  virtual int64_t GetQtdOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                    int64_t WalletID) const = 0;  // quantity; side Unknown: both
  virtual int64_t GetTotalOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                      int64_t WalletID) const = 0;  // number of orders
  virtual bool HasOpensOrders(const TAssetIdentifier&, bool /*bOnlyOCO*/, TKrellOrderSide, int64_t) const {
    return false;
  }

  const std::vector<PositionTradeRec>& AccountTrades() const { return m_lstTrades; }  // newest last
  TDateTime GetLastTradeUpdate() const;                                               // 0 without trades
  // Of the newest trades; those before them are dropped. 0 when there are fewer.
  uint32_t TradesChecksum(uint32_t Count);

  // ---- Whether an order may be sent. A refusal gives the user's text.

  bool CanSendOrder(const TAssetIdentifier& AssetID, TKrellOrderSide Side, double Price,
                    TKrellOrderType OrderType, std::string& strError, int64_t Qtd, double StopPrice) const;
  bool CheckOfficeSubAccount(std::string_view strSubAccountID, std::string& strError) const;
  bool CanSendMarketOrder(const TAssetIdentifier& AssetID) const;
  double GetMarketOrderPrice(const TAssetIdentifier& AssetID, TKrellOrderSide Side) const;  // 0: unknown

  // ---- Back office: exposure, statements, leverage (RoteamentoAccountBackOfficeU.cpp)

  const TAccountExposure& AccountCredit() const { return m_AccountCredit; }
  const TAccountExposure& AccountMargin() const { return m_AccountMargin; }
  const TAccountRealTimeExposure& AccountMarginBalance() const { return m_AccountMarginBalance; }
  const std::vector<KrellCindralExtrato>& CindralExtrato() const { return m_lstCindralExtrato; }
  void UpdateAccountCredit(TAccountExposure AccExposure) { m_AccountCredit = std::move(AccExposure); }
  void UpdateAccountMargin(TAccountExposure AccExposure) { m_AccountMargin = std::move(AccExposure); }
  void UpdateExposureBalance(const TKrellExposureUpdate& hmbUpdate, bool bBalance);
  void UpdateAccountBackOfficeTags(const TAccountBackOfficeTags& AbTags);
  virtual void UpdateCindralExtrato(std::vector<KrellCindralExtrato> lstCindralExtrato);
  // These answer whether something has changed.
  bool AddLeverage(const TAssetIdentifier& AssetID, double dLeverage, int32_t nHedgeID);
  bool AddPositionTickerConfig(const TAssetIdentifier& AssetID, TMarginType mtMargin,
                               TPositionMode pmPositionMode, bool bFromServer);
  bool UpdateBackOfficeLeverages(const BackOfficeAccountLeverage& AccountLeverage);
  bool UpdateBackOfficeAccountConfig(const TPositionAccoutConfig& AccountConfig);
  bool UpdateBackOfficePositionMode(const TPositionModeRequest& PositionMode);
  TLeverageInfo GetLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) const override;
  TTModeConfigInfo GetModeTickerConfig(const TAssetIdentifier& AssetID, int32_t nHedgeID) const;
  void AccountPositionConfig(const TAssetIdentifier& AssetID, bool bForce);  // asks the server once
  void RequestPendingConfigTicker();                                         // what waited for a connection
  void LoadLeveragesFromFile();
  void SaveLeveragesToFile() const;
  void LoadPreferencesFromReg();

  // ---- Performance reports (RoteamentoAccountPerformanceU.cpp)

  const TOperationList& OperationHistoryReport() const { return m_lstOperationHistoryReport; }
  const TOperationList& OperationTodayReport() const { return m_lstOperationTodayReport; }
  const TOperationList& OperationReplayReport() const { return m_lstOperationReplayReport; }
  TDateTime LastStartRequestReport() const { return m_dtLastStartRequestReport; }
  TDateTime LastEndRequestReport() const { return m_dtLastEndRequestReport; }
  void SubscribeReport(TSender Sender, bool bFakeRequest);
  void ServerClearReportPerformance();
  void SubscribeResultReportPerformance(const KrellReportPerformance& History, bool bFakeRequest);
  virtual void HistoryResultReportPerformance(KrellReportPerformance History);
  bool UpdateReportPerformance(OperationPerformance Performance);  // whether a list took it
  TMessageID RequestReport(TDateTime dtStart, TDateTime dtEnd, bool bFakeRequest);

 protected:
  struct TIdentity {
    std::string strAccountID, strSubAccountID;
    std::string strTitular, strSubTitular;
    TUserType utUserType{};
    uint8_t pcCurrency = 0;
    std::vector<uint8_t> lstAllowExchanges;
  };
  // The broker must outlive the account.
  TRoteamentoBasicAccount(IAccountBroker& Corretora, TIdentity identity);

  std::string BuildCanSendOrderError(uint8_t Bolsa) const;
  // "<data folder><folder><broker>_<account><end>"
  std::string AccountFileName(std::string_view strFolder, std::string_view strEnd) const;

  IAccountBroker& m_Corretora;
  const TBrokerID m_nCorretoraID;
  const std::string m_strAccountID, m_strSubAccountID;
  const int64_t m_numAccountID;
  const bool m_bIsRerize;
  const uint64_t m_nAccountHashKey;
  const std::string m_strAccountHash;
  std::string m_strTitular, m_strSubTitular;
  TUserType m_utUserType;
  uint8_t m_pcCurrency;
  std::vector<uint8_t> m_lstAllowExchanges;
  bool m_bVisible = true;
  bool m_bCanRequestData = false, m_bHasRequestedData = false;
  bool m_bIsValid = false, m_bIsPending = false;
  mutable std::optional<TAccountDescription> m_acDescriptionCache;
  int64_t m_nClockLastUpdate = 0, m_nClockLastBrokerageRecalc = 0;
  std::unique_ptr<TRoteamentoAccountPosition> m_Position;

  TOrderList m_lstOrdersToday, m_lstOrdersHistory, m_lstOrdersReplay;
  std::vector<PositionTradeRec> m_lstTrades;
  bool m_bRestoreTrades = false;  // the next trades replace all
  bool m_bWaitingHistory = true;  // on this line the orders of today have not come yet
  bool m_bHighPriority = false;   // somebody waits for a history

  TAccountExposure m_AccountCredit, m_AccountMargin;
  TAccountRealTimeExposure m_AccountMarginBalance;
  std::unordered_map<TAssetIdentifier, TAccountFundingRate> m_dctAccFundigRate;
  std::vector<KrellCindralExtrato> m_lstCindralExtrato;
  std::unordered_map<TAssetHedgeIdentifier, TLeverageInfo> m_dctAssetLeverages;
  std::unordered_map<std::string, TPositionModeInfo> m_dctPositionModeInfo;  // by asset key text
  std::vector<std::string> m_lstWaitingModeConfig, m_lstPendingModeConfig;   // asset key texts

  TOperationList m_lstOperationHistoryReport, m_lstOperationTodayReport, m_lstOperationReplayReport;
  TDateTime m_dtLastStartRequestReport = 0, m_dtLastEndRequestReport = 0;
  TMessageID m_nMsgWaitingResult = TMessageID::None;
  TOperationSubscribeStatus m_ossSubscribeStatus{};
  std::optional<TOrderRequestRec> m_PendingRequestReport;
};

}  // namespace kestro
