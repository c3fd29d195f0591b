#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/ListMapU.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/RiskRecords.h"
#include "routing/accounts/IAccountBroker.h"

namespace kestro {

class TRoteamentoAccount;
class TRoteamentoBasicAccount;
class TRoteamentoOperator;
class TRoteamentoOrder;
class TSectionedBinaryWriter;
enum class TCopyAction : uint8_t;
struct AssetPrefix;
struct FollowStrategyRequestRec;
struct SubAccountAsset;
struct SubAssetRisk;
struct TOrdersToCancel;

// Once the routing lock is released. Each file replaces the one before as a whole.
void WriteBrokerFiles(const std::vector<std::function<void()>>& lstWrites);

// One broker: what the routing server says of it, the states of its services, its accounts, and the way of
// every request about them. The routing manager makes one for each broker id and owns them.
//
// All of it belongs to the trading model: it is called under the routing lock, on any thread. Operations that
// can be refused leave the user's text in `strMessage` and clear it first.
class TCorretora final : public IAccountBroker {
 public:
  using TAccounts = TListMap<std::string, std::unique_ptr<TRoteamentoAccount>>;
  using TOperators = TListMap<std::string, std::unique_ptr<TRoteamentoOperator>>;

  explicit TCorretora(TBrokerID nCorretoraID);
  ~TCorretora();
  TCorretora(const TCorretora&) = delete;
  TCorretora& operator=(const TCorretora&) = delete;
  void AfterCreate();  // reads what was stored of it

  // ---- What it is

  // As the routing server describes it
  struct TDefinition {
    int32_t nAgentID = -1;       // on the market
    int32_t nKrellAgentID = -1;  // on the routing server
    TBrokerAccessType batAccessType{};
    bool bHasOCOSupport = false;
    bool bAssumeControl = false;  // the server runs the orders of strategies
    bool bHasSwing = false;       // positions may stay overnight
    bool bScheduleEnabled = false;
    bool bRiskThermometerEnabled = false;
    bool bServerDelvane = false;  // the server enforces the user's own limits
    TMarginType mtMarginAllowed{};
    TPositionMode pmPositionAllowed{};
    bool bAuthenticatePasswd = true;  // it checks trading passwords
    bool bHasRealTimeMargin = false;

    bool operator==(const TDefinition&) const = default;
  };
  // As its back office does
  struct TBackOffice {
    bool bHasBackOffice = false, bHasNotas = false, bHasExtratoCC = false, bHasBalance = false,
         bHasProventos = false, bHasRelCorretagem = false;
    bool bTestBroker = false;
    std::string strLogoURL;
    bool bHasRendaFixa = false;

    std::string ServicesText() const;  // for logs, in two parts
    std::string BrokerText() const;
    bool operator==(const TBackOffice&) const = default;
  };

  TBrokerID CorretoraID() const override { return m_nCorretoraID; }
  const std::string& Nome() const override { return m_strNome; }
  const std::string& NomeCompleto() const override { return m_strNomeCompleto; }
  uint8_t FeedID() const override { return 0; }
  int32_t AgentID() const override { return m_Definition.nAgentID; }
  uint8_t ProtocolVersion() const override { return m_nProtocolVersion; }
  const TDefinition& Definition() const { return m_Definition; }
  const TBackOffice& BackOffice() const { return m_BackOffice; }
  const std::vector<BrokerPermissionRec>& Permissions() const { return m_lstPermission; }
  std::string PermissionsToString() const;
  const std::vector<RiskGroupDesc>& RiskGroups() const { return m_lstRiskGroups; }
  TBrokerAccessType BrokerAccessType() const;
  bool IsTest() const override;
  bool IsSimulator() const override;
  bool IsMocked() const override { return m_nCorretoraID == TBrokerID{9999}; }
  bool GetIsNewTest(std::string_view strAccountID) const override;
  bool HasOCOSupport() const override;
  bool GetAssetHasOCOSupport(const TAssetIdentifier& AssetID) const;
  bool HasBackOffice() const override { return m_BackOffice.bHasBackOffice; }
  bool HasRealTimeBalance() const override { return m_bHasRealTimeBalance; }
  bool HasRealTimeMargin() const override { return m_Definition.bHasRealTimeMargin; }
  TMarginType MarginAllowed() const override { return m_Definition.mtMarginAllowed; }
  TPositionMode PositionAllowed() const override { return m_Definition.pmPositionAllowed; }
  TDateTime LastConsistent() const override { return m_dtLastConsistent; }
  TDateTime Clock() const override;
  TDateTime ClockAt(TDateTime dtServer) const override;
  bool IsPending() const { return m_bIsPending; }  // known, but not described yet
  void SetIsPending(bool value) { m_bIsPending = value; }
  bool CanSave() const { return m_bCanSave; }
  void SetCanSave(bool value) { m_bCanSave = value; }

  // ---- Its services

  TBrokerConnectionState ConnectionState() const override {
    return GetStatusConnection(TBrokerConnectionService::csKrell);
  }
  TBrokerConnectionState GetStatusConnection(TBrokerConnectionService csService) const;
  std::string GetMsgErrorConnection(TBrokerConnectionService csService) const;  // of one that is not up
  bool CanSendKrellRequest() const;                                             // the routing link is up
  bool IsUp(TBrokerConnectionService csService) const;                          // and answers requests
  bool HasTesouro() const { return m_bHasTesouro; }

  // ---- What the routing server says of it (CorretoraDefinitionU.cpp). These answer whether anything has
  // changed.

  bool UpdateBrokerDefinition(const BrokerDesc& Broker);
  bool UpdateBackOfficeDefinition(const BackOfficeDesc& BackOffice);
  bool UpdateTesouroDefinition();
  bool UpdateRiskGroupsList(const std::vector<KrellRiskGroupRec>& lstGroups);
  bool ChangeConnectionState(TBrokerConnectionState NewState, uint8_t nProtocolVersion);
  // Of all services but the routing link
  bool ChangeServiceState(TBrokerConnectionService csService, TBrokerConnectionState NewState);
  // All accounts of the broker, in any number of slices. What the list lacks is removed at its end, unless
  // the link was lost meanwhile. The others take its order, whatever that of the last session was, and ask
  // for their data, once.
  void BeginAccountList();
  bool UpdateAccountList(const std::vector<AccountDesc>& lstAccountDef);
  size_t EndAccountList();  // how many were removed
  // A single account. It says nothing of the others.
  bool UpdateAccountDefinition(const AccountDesc& AccountDef);

  // ---- Accounts. Null when there is none.

  const TAccounts& AccountItems() const { return m_dctAccounts; }
  TRoteamentoAccount* GetAccountByID(std::string_view strAccountID) override {
    return GetAccountByID(strAccountID, false);
  }
  TRoteamentoAccount* GetAccountByID(std::string_view strAccountID, bool bCreate);
  TRoteamentoBasicAccount* GetBasicAccountByID(std::string_view strAccountID,
                                               std::string_view strSubAccountID) override;
  // Also of an account that is not known.
  TAccountDescription GetAccDescByID(std::string_view strAccountID, std::string_view strSubAccountID);
  void RemoveAccountByID(std::string_view strAccountID);
  void RemoveAccounts();  // all of them; hosts are let in between
  // The server has reset an account, or its sub-account. Subscribers are not told.
  void CleanOrdersAccountByID(std::string_view strAccountID, std::string_view strSubAccountID);

  const TOperators& GHPOperatorItems() const { return m_dctOperatorGHP; }
  void UpdateOperator(const OperatorRec& OperRec);
  void UpdateOperatorFull(const std::vector<OperatorRec>& lstOpertors);  // these are all

  // ---- Ids

  TLocalOrderID GetNewKestroID(const TRoteamentoAccount& Account);
  TMessageID GetNewMessageID(std::string_view strAccountID, int64_t nWalletID = 0) override;
  // For whom the id was given; forgotten once the result is final.
  TRoteamentoAccount* GetAccountByMessageID(TMessageID nMessageID, TOrderEventStatus ResultCode);
  int64_t GetWalletByMessageID(const StrategyResultRec& StrategyResult);  // 0: none
  struct TMessageOwner {
    TRoteamentoAccount* Account = nullptr;
    TRoteamentoOrder* Order = nullptr;
  };
  TMessageOwner NewMessageResult(const KrellMessageResultRec& MsgResult);
  // Whether it answers a request that was to change or to reset a simulated account; true once.
  bool CanShowMessageResultSimulador(const KrellMessageResultRec& MsgResult);
  void SetLastSimBalanceVariation(TMessageID value) { m_nLastSimBalanceVariation = value; }
  void SetLastSimResetAccount(TMessageID value) { m_nLastSimResetAccount = value; }

  // ---- What it accepts on an exchange (CorretoraRulesU.cpp)

  bool CanEditStop(uint8_t nBolsa) const override;
  bool HasMarketOrder(uint8_t nBolsa) const override;
  bool HasIceberg(uint8_t nBolsa) const;
  bool CanSendIceberg(uint8_t nBolsa) const { return HasIceberg(nBolsa); }
  bool HasValidity(uint8_t nBolsa, TOrderValidity Validity) const override;
  bool CanSendOrder(uint8_t nBolsa, TKrellOrderType OrderType) const override;
  std::vector<std::string> GetListValidity(uint8_t nBolsa) const override;
  std::vector<TOrderValidity> GetValidities(uint8_t nBolsa) const;  // in the same order
  std::vector<std::string> GetListOrderTypes(uint8_t nBolsa) const override;
  bool HasDayTrade(uint8_t nBolsa) const override;
  bool IsDayTrade() const override;
  bool BrokerUseUTC() const;

  // ---- Orders (CorretoraOrdersU.cpp). The order is in its account before its request leaves. Null or false:
  // nothing was sent.

  // Null, with the user's text, when the broker can take no order of the account now.
  TRoteamentoAccount* FindTradingAccount(const TAccountDescription& AccDesc, std::string& strMessage);
  TRoteamentoOrder* SendOrder(SendOrderRec soOrderRec, std::string& strMessage);
  bool SendOrderChange(const ChangeOrderRec& coOrderRec, std::string& strMessage);
  bool SendCancel(const CancelOrderRec& coOrderRec, std::string& strMessage);
  bool SendCancel(std::string_view strAccountID, std::string_view strClOrdID, const TSecretText& strSenha,
                  TOrderSourceType Origin, std::string_view strOperatorID, int64_t nWalletID,
                  std::string& strMessage) override;
  bool AddOCOToPosition(StrategyPositionRec OCOPosition);

  // ---- Positions (CorretoraPositionsU.cpp)

  // A quantity of -1 is the whole position, a price of -1 none.
  TRoteamentoOrder* ZeroPosition(ZeroOrderRec Zero, std::string& strMessage);
  TRoteamentoOrder* ReversePosition(const ReverseOrderRec& Reverse, std::string& strMessage,
                                    std::optional<StrategyDefinitionRec> OCODefinition);
  bool CancelOrders(const CancelOrdersRec& corParam, std::string& strMessage);
  bool CancelAllOrders(const TAccountDescription& AccDesc, const TSecretText& strPassword,
                       TOrderSourceType ostOrderSource, std::string& strMessage);
  void ClearZeroOrders(bool bPasswordError);

  // Changes of leverage or margin type that the back office has not answered, by the low half of their ids
  using TLeverageRequests = std::unordered_map<int32_t, TLeverageChangeRequest>;
  TLeverageRequests& LeverageRequests() { return m_dctLeverageRequests; }

  // ---- Special-order strategies of its accounts (CorretoraStrategiesU.cpp)

  void AddStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                   std::string_view strClOrdID, int64_t nStrategyID, const TRoteamentoOrder& Order);
  void AddStrategyPosition(std::string_view strAccountID, int64_t nStrategyID,
                           const StrategyPositionRec& StrategyResult);
  void RemoveStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                      std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID);
  bool UpdateStrategy(OrderStrategyRecord* Strategy, const StrategyOrderRec& StrategyOrder,
                      std::string_view strClOrdID);
  void UpdatePositionStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                              std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID);
  void DeactivateStrategyHour(std::string_view strAccountID, std::string_view strSubAccountID,
                              std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID);
  // Null for none.
  OrderStrategyRecord* GetStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                                   std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID);

  // ---- Requests for data (CorretoraRequestsU.cpp)

  void RequestOstrelData();
  void RequestVellundData();
  void RequestAccountData(TRoteamentoAccount& Account);
  void RequestAccountOstrelData(TRoteamentoAccount& Account);
  void RequestAccountVellundData(TRoteamentoAccount& Account);
  void VellundDisconnected();
  void SubscribePositions();
  void AskForPositions();         // and once more for those that do not come
  void AskForPositionsInDoubt();  // unless that has just been done
  void AskForMissingPositions();  // some time after a login
  bool PositionRequested() const { return m_bPositionRequested; }
  void SetPositionRequested(bool value) { m_bPositionRequested = value; }
  void SubscribeBackOffice();
  void OrderHistoryReceived();
  void UpdateLastConsistent();  // at every sign of the server's clock
  void DateChanged();
  bool RequestPairPosition(std::string_view strAccountID, std::string_view strSubAccountID,
                           std::string_view strTicker, uint8_t nBolsa, bool bSubscribe) override;
  bool SendAccountPositionConfigRequest(std::string_view strAccountID, uint8_t nBolsa,
                                        std::string_view strTicker) override;

  // The user's own limits, where the server enforces them. Nothing is sent while the broker is not connected.
  void SendKestroRiskInnerAction(const TAccountDescription& AccDesc, TKestroRiskActionType Action) override;
  void SendKestroRiskInnerCreate(TKestroRiskInner a_RiskInfo) override;
  void UpdateKestroRiskInnerInfo(const TKestroRiskInner& a_RiskInfo);
  void UpdateKestroRiskInnerSummary(const TKestroRiskInnerSummary& a_RiskSummary);

  // ---- Copy trading, wallets, confirmations and sub-accounts (CorretoraSendsU.cpp)

  bool SendFollowStrategy(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nWalletID,
                          FollowStrategyRequestRec Request, std::string& strMessage);
  bool SendFollowEdit(const TAccountDescription& AccDesc, FollowStrategyRequestRec Request,
                      std::string& strMessage);
  bool SendStopTrading(const TAccountDescription& AccDesc, int64_t nInstanceID, int64_t nFollowWalletID,
                       std::string& strMessage);
  bool SendStartTrading(const TAccountDescription& AccDesc, int64_t nInstanceID, int64_t nFollowWalletID,
                        std::string& strMessage);
  // The empty asset stands for all of the wallet.
  bool SendZeroTransferWallet(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nWalletID,
                              int64_t nInstanceID, const TAssetIdentifier& AssetId, std::string& strMessage);
  bool SendTransferWalletAsset(const TAccountDescription& Sender, const TAccountDescription& Receiver,
                               const TAssetIdentifier& AssetID, int64_t nQtd, TKrellOrderSide Side,
                               double dPrice, std::string& strMessage);
  bool SendPasswordValidate(const TSecretText& strPassword, TMessageID& nMessageID, std::string& strMessage);
  // These answer the message id; None: not sent.
  TMessageID SendOrderConfirmation(std::string_view strAccountID, std::string_view strResultID,
                                   bool bConfirmation, std::string& strMessage);
  TMessageID SendRLPConfirmation(std::string_view strAccountID, std::string_view strResultID,
                                 bool bConfirmation, std::string& strMessage);
  bool ConfigureAndSendAssetClassPacote(std::string_view strAccountID, const SubAccountPlanDesc& Plano,
                                        const SubAccountAsset& AssetClass, std::string& strMessage);
  bool SendSubAccountPlanPrefix(std::string_view strAccountID, AssetPrefix Prefix, std::string& strMessage);
  bool SendSubAccountAssetRisk(std::string_view strAccountID, SubAssetRisk AssetRisk,
                               std::string& strMessage);
  // The list that the plan has, or a new one
  bool SendSubAccountPlanAssetList(std::string_view strAccountID, const SubAccountPlanDesc& Plan,
                                   std::string& strMessage);
  bool SendSubAccountPlanAssetList(std::string_view strAccountID, const SubAccountPlanDesc& Plan,
                                   std::string& strMessage, SubAccountPlanListRequest Request) override;

  // ---- Files (CorretoraFilesU.cpp)

  // Adds what writes its files, for WriteBrokerFiles().
  void SaveBroker(std::vector<std::function<void()>>& lstWrites);
  // After all brokers were made: their accounts with their orders.
  void PopulateDictionaryWithLoadedAccountsFromFile();

 private:
  struct TServiceState {
    TBrokerConnectionState State{}, LastState{};
  };
  const TServiceState& Service(TBrokerConnectionService csService) const;
  bool IsServerGone() const;
  const BrokerPermissionRec* FindPermission(uint8_t nBolsa) const;  // the first of its group
  // Visits all of a group until a visit answers false; false when there are none.
  template <class Visit>
  bool ForPermissions(TBrokerPermissionGroup group, Visit&& visit) const;
  void StartAccountData(TRoteamentoAccount& Account);
  TRoteamentoAccount& AddAccount(const AccountDesc& AccountDef);
  TRoteamentoAccount* FindWalletAccount(const TAccountDescription& AccDesc, std::string& strMessage);
  TRoteamentoAccount* FindPlanAccount(std::string_view strName, std::string_view strAccountID,
                                      std::string& strMessage);
  bool CheckRouting(std::string& strMessage) const;
  ConfirmationRec NewAnswer(std::string_view strAccountID, std::string_view strResultID, bool bConfirmation);
  void SendCopyAction(std::string_view strName, const TAccountDescription& AccDesc, int64_t nInstanceID,
                      int64_t nWalletID, TCopyAction caAction);
  // What an order that is known says of itself.
  KrellNewOrderRec OrderRecord(const TRoteamentoOrder& Order, const TSecretText& strPassword) const;
  TRoteamentoOrder* SendNewOrder(const SendOrderRec& soOrderRec, TRoteamentoAccount& Account,
                                 std::string& strMessage);
  // Whether the strategy went with it
  bool SendOrderRecord(KrellNewOrderRec Order, TRoteamentoOrder& Known,
                       std::optional<StrategyDefinitionRec> OCODefinition);
  bool CancelOpenOrders(TRoteamentoAccount& Account, const TOrdersToCancel& Orders,
                        const CancelOrdersRec& corParam, std::string_view strName, std::string& strMessage);

  static std::string AccountsFile(TBrokerID nBrokerID);
  template <class Stream>
  void TransferFile(Stream& stream, std::vector<AccountDesc>& lstAccounts);
  void LoadFromFile();
  void LoadStoredOrders();
  void KeepBrokenAccountsFile();
  void KeepStoredOrders(TSectionedBinaryWriter& writer);
  bool LoadAccount(TRoteamentoAccount& Account);  // what was stored of it; false when there are no orders

  const TBrokerID m_nCorretoraID;
  const std::string m_strAccountsFile;  // of the user who was logged in at first
  std::string m_strNome, m_strNomeCompleto;
  TDefinition m_Definition;
  TBackOffice m_BackOffice;
  bool m_bHasRealTimeBalance = false;
  std::vector<BrokerPermissionRec> m_lstPermission;
  std::vector<RiskGroupDesc> m_lstRiskGroups;
  std::array<TServiceState, 6> m_arServices;  // by TBrokerConnectionService
  uint8_t m_nProtocolVersion = 0;
  bool m_bHasTesouro = false;
  bool m_bIsPending = false;
  bool m_bCanSave = true;

  TAccounts m_dctAccounts;
  std::vector<AccountDesc> m_lstAccountsLoadedFromFile;  // until all brokers are there
  // The stored orders of accounts that are not there yet
  std::unordered_map<std::string, std::string> m_dctStoredOrders;
  size_t m_nStoredSize = 0;          // of their file
  bool m_bHasStoredOrders = false;   // they were read
  bool m_bIsBrokenFileKept = false;  // elsewhere, before it is replaced
  bool m_bReadsOldFiles = false;     // there is no file of them: accounts had files of their own once
  TOperators m_dctOperatorGHP;
  bool m_bCanEraseAcc = false;                   // the list that comes was begun since the last login
  std::vector<std::string> m_lstListedAccounts;  // what has come of it
  bool m_bHasListed = false;                     // one has come as a whole
  struct TListed {
    size_t nCount = 0, nAdded = 0;
    int64_t nTime = 0;  // ns
  } m_Listed;           // the same for the log, of all slices
  bool m_bCanEraseRisk = true;

  TLocalOrderID m_nLastKestroID;
  // A login of many accounts brings thousands. No table that grows in one piece holds up hosts.
  std::map<TMessageID, std::string> m_dctMessageIDs;  // accounts
  std::map<TMessageID, int64_t> m_dctMessageIDsWallets;
  TMessageID m_nLastMessageIDOfDay = TMessageID::None;  // those before it are forgotten at the next change
  TMessageID m_nLastSimBalanceVariation = TMessageID::None, m_nLastSimResetAccount = TMessageID::None;

  TLeverageRequests m_dctLeverageRequests;

  bool m_bPositionRequested = false, m_bBackOfficeRequested = false;
  std::unique_ptr<TKestroTimer> m_tmrPositions;  // asks again for those that did not come after a login
  TDateTime m_dtLastConsistent = 0;
  bool m_bCanUpdateLastConsistent = false;
};

}  // namespace kestro
