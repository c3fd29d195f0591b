#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/MessageUtilsU.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/PositionRecords.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/KrellFrameU.h"
#include "routing/client/KrellHistoriesU.h"
#include "routing/client/KrellReporter.h"

namespace kestro {

struct TOperationPart;

// Turns what the routing server says about brokers, accounts, orders and positions into records for the
// routing manager. Lists that come in several pieces wait here until they are whole; those that a lost
// connection left in pieces are forgotten.
//
// A frame that does not hold what it should is logged by its kind and length, and dropped. Until the next
// login no list of its kind counts as whole: whoever took it for that would delete what the frame was about.
class TKrellProtocolDecoder final : TKrellReporter {
 public:
  TKrellProtocolDecoder(IKrellSession& session, TKrellOrderHistories& histories,
                        TKrellDownloads<KrellTradeHistoryRec>& tradeHistories);
  ~TKrellProtocolDecoder();

  // A frame of type 5, 6, 8 or 14, or of type 4 for the services 0 and 7.
  void ProcessFrame(std::string_view frame);
  void Disconnect() { m_dctBrokers.clear(); }

  // In which form the broker's routing service reads prices; 0 until it has said so.
  uint8_t ProtocolVersion(TBrokerID nBrokerID) const;
  std::string TakeStatistics();  // of the broker messages since the last call

 private:
  // The operations of one account or sub-account that a performance report is made of.
  struct TOperationReports {
    std::optional<KrellReportPerformance> ReceivingReplayReport, ReceivingHistoryReport,
        ReceivingUpdateReport;
  };

  struct AccountDecodingRec {
    bool bReceivingOrderHistory = false;
    bool bOrderUnread = false;                                 // since the end of the last list
    uint64_t nPositionsEnd = 0;                                // when the last list of positions did
    TDateTime dtStartOrderHistory = 0, dtEndOrderHistory = 0;  // of the running download
    std::vector<KrellOrderRec> lstOrderToday, lstOrderHistory, lstOrderReplay;
    std::optional<KrellOrderRec> ReceivingOrder;  // its trades are still to come
    std::optional<KrellOrderEventHistoryReturnRec> ReceivingEvents;
    std::vector<PositionTradeRec> lstTrades;
    std::vector<AccountTotalPositionRec> lstDailyPosition, lstDailyPositionReplay;
    std::vector<AccountOpenPositionRec> lstOpenPosition, lstOpenPositionReplay;
    std::map<std::string, TOperationReports> dctReports;  // by sub-account
    std::optional<ActiveStrategiesRec> ActiveStrategies;

    std::vector<SubAccountDesc> lstSubAccounts;
    std::vector<SubAccountPlanDesc> lstPlans, lstSubAccountPnlBlock;
    std::vector<SubAccountGroupDesc> lstGroups;
    std::vector<SubAccountAsset> lstSubAcccountAsset;
    std::vector<SubAssetRisk> lstAssetRisks;
    std::vector<AssetPrefix> lstPrefixes;
    std::vector<KrellSubAccountLosses> lstSubAccountsLosses;
    KrellSubAccountBrokerageReturn Brokerages;
    std::map<int32_t, SubAccountPlanListRequest> dctPlanAssetLists;  // by plan
  };

  struct BrokerDecodingRec {
    TBrokerID nBrokerID = TBrokerID::None;
    uint8_t nProtocolVersion = 0;
    uint64_t nPositionUnread = 0;  // the arrival of the last one that could not be read
    std::bitset<256> Damaged;      // by sub-type
    std::optional<BrokerDesc> Desc;
    std::vector<AccountDesc> lstAccounts;
    std::vector<OperatorRec> lstOperators;
    bool bReceivingRiskHistory = false;
    std::vector<KrellRiskGroupRec> lstRiskGroups;
    TKrellRiskAccounts dctRiskAccounts;
    std::vector<TKestroRiskInnerSummary> lstRiskInnerSummaries;
    std::unordered_map<std::string, AccountDecodingRec> dctAccounts;
  };

  // The sub-types of which lists are made that replace what was known before.
  static constexpr uint8_t kAccountInfo = 1, kOrder = 3, kSubAccountInfo = 11, kSubAccountPlan = 12,
                           kSubAccountGroup = 21, kOpenPosition = 24, kDailyPosition = 25,
                           kBrokerPermission = 46, kSubAccountPnlBlock = 52, kOperatorInfo = 59;
  struct TMessageKind;
  static const TMessageKind* FindKind(uint8_t nSubType);

  BrokerDecodingRec& FindBroker(TBrokerID nBrokerID);
  static AccountDecodingRec* FindAccountDecoding(BrokerDecodingRec& broker, const std::string& strAccountID);
  void ReportBadFrame(std::string_view frame) const;

  // Frames
  void ProcessBrokerMessage(std::string_view frame);
  void ProcessBrokerMessageResult(TKrellFields& fields);
  void ProcessTextMessage(TKrellFields& fields);
  void ProcessDisableLanguageRobotsMessage(TKrellFields& fields);
  void ProcessServiceState(TKrellFields& fields);

  // Broker messages
  using TBroker = BrokerDecodingRec;
  void Ignore(TBroker&, TKrellFields&) {}
  void ProcessBrokerLoginResult(TBroker& broker, TKrellFields& fields);
  void ProcessAccountInfo(TBroker& broker, TKrellFields& fields);
  void ProcessBrokerInfo(TBroker& broker, TKrellFields& fields);
  void ProcessBrokerPermissionPacket(TBroker& broker, TKrellFields& fields);
  void ProcessChangePasswordResult(TBroker& broker, TKrellFields& fields);
  void ProcessGHPInfo(TBroker& broker, TKrellFields& fields);
  void ProcessRealTimeBalance(TBroker& broker, TKrellFields& fields);
  void ProcessKestroRiskInnerInfo(TBroker& broker, TKrellFields& fields);
  void ProcessKestroRiskInnerSummary(TBroker& broker, TKrellFields& fields);

  void ProcessMessageResult(TBroker& broker, TKrellFields& fields);
  void ProcessOrder(TBroker& broker, TKrellFields& fields);
  void ProcessOrderEventList(TBroker& broker, TKrellFields& fields);
  void ProcessOrderTradeList(TBroker& broker, TKrellFields& fields);
  void ProcessKrellResult(TBroker& broker, TKrellFields& fields);
  void ProcessOrderChecksum(TBroker& broker, TKrellFields& fields);
  void ProcessTradeChecksum(TBroker& broker, TKrellFields& fields);
  void ProcessTradeHistory(TBroker& broker, TKrellFields& fields);
  void ProcessOrderConfirmation(TBroker& broker, TKrellFields& fields);

  void ProcessStrategyResult(TBroker& broker, TKrellFields& fields);
  void ProcessStrategyOrder(TBroker& broker, TKrellFields& fields);
  void ProcessStrategyChange(TBroker& broker, TKrellFields& fields);
  void ProcessStrategyPosition(TBroker& broker, TKrellFields& fields);
  void ProcessActiveStrategies(TBroker& broker, TKrellFields& fields) {
    ActiveStrategies(broker, fields, false);
  }
  void ProcessAllActiveStrategies(TBroker& broker, TKrellFields& fields) {
    ActiveStrategies(broker, fields, true);
  }

  void ProcessOpenPosition(TBroker& broker, TKrellFields& fields);
  void ProcessDailyPosition(TBroker& broker, TKrellFields& fields);
  void ProcessHistoryOperation(TBroker& broker, TKrellFields& fields);
  void ProcessRealtimeOperation(TBroker& broker, TKrellFields& fields);
  void ProcessInvalidateOperation(TBroker& broker, TKrellFields& fields);
  void ProcessPositionModeChange(TBroker& broker, TKrellFields& fields);
  void ProcessAccountConfig(TBroker& broker, TKrellFields& fields);
  void ProcessSimAccountResetResult(TBroker& broker, TKrellFields& fields);

  void ProcessSubAccountInfo(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountPlan(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountGroup(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountPropInfo(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountPlanPrefix(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountLosses(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountAssetClass(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountPnlBlock(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountAssetRisk(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountPlanAssetList(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountBrokerage(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountBrokeragePrefix(TBroker& broker, TKrellFields& fields);
  void ProcessSubAccountRerizeBrokerage(TBroker& broker, TKrellFields& fields);

  void ProcessRiskAccount(TBroker& broker, TKrellFields& fields);
  void ProcessRiskPrefix(TBroker& broker, TKrellFields& fields);
  void ProcessRiskGroup(TBroker& broker, TKrellFields& fields);
  void ProcessRiskHistoryResult(TBroker& broker, TKrellFields& fields);
  void ProcessRiskInfoMargem(TBroker& broker, TKrellFields& fields);
  void ProcessUpdateRiskLimits(TBroker& broker, TKrellFields& fields);

  // Orders
  struct TOrderFlags {
    bool bHasTrade = false;    // its trades follow
    bool bRecHistory = false;  // part of a download
  };
  static KrellOrderRec DecodeOrder(TKrellFields& fields, uint8_t nProtocolVersion, TOrderFlags& flags);
  void LogOrder(const KrellOrderRec& order, const TOrderFlags& flags) const;
  void CompleteOrder(AccountDecodingRec& account, KrellOrderRec order);
  bool IsToday(const KrellOrderRec& order) const;
  void EndOrderHistory(TBroker& broker, const std::string& strAccount, KrellOrderHistoryListRec list,
                       TMessageID nMessageID);
  void EndReport(TBroker& broker, const std::string& strAccount, const std::string& strSubAccount,
                 TMessageID nMessageID, bool isReplay);
  void ActiveStrategies(TBroker& broker, TKrellFields& fields, bool isCurrentForm);
  void LogOperationPart(const TOperationPart& part) const;

  IKrellSession& m_Session;
  TKrellOrderHistories& m_Histories;
  TKrellDownloads<KrellTradeHistoryRec>& m_TradeHistories;
  std::unordered_map<TBrokerID, BrokerDecodingRec> m_dctBrokers;
  // The last ones that were told, on any connection: reports also come while a service is down or lacks its
  // version.
  std::unordered_map<TBrokerID, uint8_t> m_dctReportVersions;

  struct TMessageTime {
    int64_t nTime = 0, nCount = 0, nBytes = 0;
  };
  std::array<TMessageTime, 256> m_MsgTimeHistogram{};  // by sub-type
};

}  // namespace kestro
