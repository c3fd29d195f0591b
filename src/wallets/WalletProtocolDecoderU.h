#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "records/PositionRecords.h"
#include "records/WalletRecords.h"
#include "routing/client/KrellServiceDecoderU.h"
#include "wallets/CopySubAccountRecords.h"
#include "wallets/IWalletManager.h"

namespace kestro {

class TKrellClientProcessor;
struct TOperationPart;
struct TSentRequest;

// Whether the log has a request that there was no way to write.
enum class TUnbuilt : uint8_t { Logged, Silent };

// Who shows the plans of copy trading between sub-accounts, if anybody does.
inline constinit std::atomic<platform::WindowId> g_CopySubAccountHandle{0};

// Wallets and copy trading, on the connection to the routing server. Three services share it: the wallets of
// each broker, the copy instances, whose strategies wallets follow, and the one that finds strategies.
class TWalletProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames and requests from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TWalletProtocolDecoder(IKrellSession& session) : TKrellServiceDecoder(session) {}
  ~TWalletProtocolDecoder() override;

  void ProcessMessage(std::string_view frame) override;
  void ProcessServiceState(std::string_view frame) override;
  void Disconnect() override;

 private:
  // A list that comes in several messages, by the ids of its records: what comes again after a lost
  // connection replaces what came before it. With one that could not be read the list is no longer whole, and
  // whoever took it for that would delete the missing record.
  template <class Record>
  struct TTransfer {
    std::map<int64_t, Record> dctRecords;
    bool bDamaged = false;
  };

  struct TPositions {
    std::vector<AccountOpenPositionRec> lstOpen;
    std::vector<AccountTotalPositionRec> lstDaily;
  };
  struct AccountDecodingRec {
    TPositions Positions, ReplayPositions;
    std::optional<KrellReportPerformance> ReceivingReplayReport, ReceivingHistoryReport,
        ReceivingUpdateReport;
  };
  struct BrokerDecodingRec {
    TBrokerID nBrokerID{};
    std::map<std::pair<std::string, int64_t>, AccountDecodingRec> dctAccounts;  // by account and wallet
    bool bPositionsDamaged = false;
    TTransfer<TNewWallet> Wallets;
  };
  struct InstanceDecodingRec {
    int64_t nInstanceID = 0;
    TTransfer<TNewWallet> Wallets;
    TTransfer<TCopySubAccountPlanDescription> Plans;
  };
  using TBroker = BrokerDecodingRec;
  using TInstance = InstanceDecodingRec;
  template <class Owner>
  struct TAnswerKind {
    uint8_t nSubType;
    void (TWalletProtocolDecoder::*Handler)(Owner& owner, TKrellFields& fields);
  };

  void ServiceStateCame(const KrellServiceStateRec& State) override;
  void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) override;

  // ---- Frames
  void ProcessWalletMessage(TKrellFields& fields);
  void ProcessCopyTradeMessage(TKrellFields& fields);
  void ProcessQuellarMessage(TKrellFields& fields);
  void ProcessCopyInstanceMessageResult(TKrellFields& fields);
  template <class Owner, size_t N>
  bool Dispatch(const TAnswerKind<Owner> (&kinds)[N], uint8_t nSubType, Owner& owner, TKrellFields& fields);
  TBroker& GetBrokerDecodingRec(TBrokerID nBrokerID);
  TInstance& GetnInstanceDecodingRec(int64_t nInstanceID);
  static AccountDecodingRec& GetAccountDecodingRec(TBroker& broker, const std::string& strAccountID,
                                                   int64_t nWalletID);

  // ---- Wallets (WalletProtocolWalletsU.cpp)
  void ProcessWalletLoginResult(TBroker& broker, TKrellFields& fields);
  void ProcessWalletMessageResult(TBroker& broker, TKrellFields& fields);
  void ProcessWalletOpenPosition(TBroker& broker, TKrellFields& fields);
  void ProcessWalletDailyPosition(TBroker& broker, TKrellFields& fields);
  void ProcessWalletList(TBroker& broker, TKrellFields& fields);
  void ProcessWalletResult(TBroker& broker, TKrellFields& fields);
  void ProcessHistoryOperation(TBroker& broker, TKrellFields& fields);
  void ProcessRealtimeOperation(TBroker& broker, TKrellFields& fields);
  TPositions& PositionsOf(TBroker& broker, const std::string& strAccountID, int64_t nWalletID,
                          uint8_t nExchange);
  static void EndPositions(const TBroker& broker, TPositions positions, WalletHistoryListRec list);
  static void EndReport(std::optional<KrellReportPerformance>& receiving, KrellReportPerformance report,
                        bool isReplay);
  static void EndWallets(TTransfer<TNewWallet>& wallets, WalletHistoryListRec list,
                         void (IWalletManager::*take)(WalletHistoryListRec), uint32_t nUpdateMessage);

  // ---- Copy trading (WalletProtocolCopyTradeU.cpp)
  void ProcessCopyTradeMessageResult(TInstance& instance, TKrellFields& fields);
  void ProcessCopyTradeChartHistoryResult(TInstance& instance, TKrellFields& fields);
  void ProcessCopyTradeSummary(TInstance& instance, TKrellFields& fields);
  void ProcessCopyTradeWalletDetails(TInstance& instance, TKrellFields& fields);
  void ProcessCopyTradeWalletList(TInstance& instance, TKrellFields& fields);
  void ProcessCopyTradeHistoryResult(TInstance& instance, TKrellFields& fields);
  void ProcessCopySubAccountPlanInfo(TInstance& instance, TKrellFields& fields);
  void ProcessCopySubAccountPlanSummary(TInstance& instance, TKrellFields& fields);
  void ProcessSearchResult(TKrellFields& fields);
  void ProcessRealTimeData(TKrellFields& fields);

  // ---- Requests (WalletProtocolRequestsU.cpp)

  // What the answer to a copy-trading request, which names it by its number only, is completed with: the
  // strategy that was to be followed, the result for a sub-account, the days of a chart so far.
  using TPendingCopyRequest = std::variant<FavoriteStrat, TCopySubAccountResult, ChartInfoResultRec>;

  void AddRequests(TKrellClientProcessor& processor);
  template <class Record>
  void OnCopyRequest(TKrellClientProcessor& processor, uint32_t nMessage,
                     TKrellFrame (*build)(const Record& request),
                     std::string (*describe)(const Record& request),
                     std::string (*line)(const Record& request, const TSentRequest& sent),
                     TUnbuilt unbuilt = TUnbuilt::Logged);

  // ---- To the wallet manager, when there is one
  template <class Record>
  static void ToWallets(void (IWalletManager::*take)(Record), std::type_identity_t<Record> record) {
    if (IWalletManager* const wallets = g_WalletManager) (wallets->*take)(std::move(record));
  }
  template <class Record>
  static void PostToWallets(uint32_t nMessage, Record record) {
    IRoteamentoManager* const routing = g_Roteamento;
    if (!routing) return;
    SafePostMessage(routing->GetWalletManagerHandle(), nMessage, std::make_unique<Record>(std::move(record)));
  }

  std::unordered_map<TBrokerID, BrokerDecodingRec> m_dctBrokers;
  std::unordered_map<int64_t, InstanceDecodingRec> m_dctInstances;            // outlive a lost connection
  std::unordered_map<int32_t, std::vector<WalletStrategyRec>> m_dctSearches;  // by request
  std::unordered_map<TMessageID, TPendingCopyRequest> m_dctPendingMessages;
  int64_t m_nLastCopyMessageID = 0;
};

}  // namespace kestro
