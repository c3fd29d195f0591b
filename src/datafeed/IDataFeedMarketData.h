#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "datafeed/IDataFeedRequests.h"
#include "records/MarketCodes.h"

namespace kestro {

enum class TFrequencySerieUpdate : uint8_t;
enum class TTickerSearchType : uint8_t;
struct DataSerieRequest;
struct DaysRequestRec;
struct ExchangeInfoRec;
struct ReplayActionRequestRec;
struct ReplayRoomActionRequestRec;
struct SecurityList;
struct TDataSerieIdentifier;
struct TIVRankRequest;
struct TMarketSession;
struct TReplayClockRec;
struct TReqTickerMsgRec;

// What the market-data and replay servers are asked for. Requests for data wait until the servers are known
// and go to the client that serves the exchange. Those that stop something also take back what still waits.
class IDataFeedMarketData : public virtual IDataFeedRequests {
 public:
  // ---- Books
  void SubscribeBook(const TAssetIdentifier& AssetID);
  void UnsubscribeBook(const TAssetIdentifier& AssetID);
  void RefreshSubscribeBook(const TAssetIdentifier& AssetID);
  void SubscribeMiniBook(const TAssetIdentifier& AssetID);
  void UnsubscribeMiniBook(const TAssetIdentifier& AssetID);
  void RefreshSubscribeMiniBook(const TAssetIdentifier& AssetID);
  void SubscribeTinyBook(const TAssetIdentifier& AssetID);
  void UnsubscribeTinyBook(const TAssetIdentifier& AssetID);

  // ---- Series and their history
  void SubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID, TFrequencySerieUpdate a_fsuFrequency);
  void UnSubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID);
  void UnSubscribeAllDataSeries(const TAssetIdentifier& a_AssetID);
  void RequestQuoteSerie(const DataSerieRequest& SerieRequest);
  void RemoveDataSerieRequest(const TDataSerieIdentifier& a_DataSerieID);
  // The answers go to the thread.
  void RequestDataSerieChecksum(const TDataSerieIdentifier& DataSerieID, TDateTime dtStart,
                                platform::ThreadId ThreadID, int32_t nRebuildCount);
  void RequestDataSerieChecksumFix(const TDataSerieIdentifier& DataSerieID, TDateTime dtStart,
                                   TDateTime dtEnd, platform::ThreadId ThreadID);
  void SubscribeAdjustHistory(const TAssetIdentifier& AssetID, TDateTime dtLastUpdate, bool bChecksumReload);
  void UnsubscribeAdjustHistory(const TAssetIdentifier& AssetID);  // it is not asked for again after a login

  // ---- Assets
  void RequestTickerList(std::string_view strWord, TTickerSearchType SearchType);  // anything, anywhere
  void RequestTickerList(const TReqTickerMsgRec& request);
  void RequestInfoTicker(const TAssetIdentifier& AssetID);
  void RequestSecurityList(const SecurityList& request);
  void RequestAssetMomentPrice(std::string_view strTicker, uint8_t nBolsa, TDateTime dtDate);  // 0: today
  void RequestTunnelSubscription(const TAssetIdentifier& a_AssetID, bool a_bSubscribe);
  void SubscribeIVRank(const TIVRankRequest& Request);  // or unsubscribes, as the request says
  void UnsubscribeAllIVRanks(const TAssetIdentifier& a_AssetID);
  void RequestHistoryIVRank(const TIVRankRequest& Request);

  // ---- Exchanges: agents, indexes, rankings and sessions
  void SubscribeAgentSummary(uint8_t nBolsa, TDateTime a_dtStartDate, TDateTime a_dtEndDate);
  void UnsubscribeAgentSummary(uint8_t nBolsa);
  void SubscribePlayer(uint8_t nBolsa, int32_t a_nAgent, TDateTime a_dtStartDate, TDateTime a_dtEndDate);
  void UnsubscribePlayer(uint8_t nBolsa, int32_t a_nAgent);
  void RequestIndexList();
  void RequestIndexComposition(std::string_view a_strIndice);
  void RequestAssetRankingList(platform::WindowId a_hWinHandle, uint8_t nBolsa);
  void SubscribeAssetRanking(std::string_view a_strRanking, uint8_t nBolsa);
  void UnsubscribeAssetRanking(std::string_view a_strRanking, uint8_t nBolsa);
  void SubscribeVintrelRanking();
  void SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID);
  void UnsubscribeVintrelRanking();
  void UnsubscribeVintrelRanking(const TAssetIdentifier& a_AssetID);
  void RequestTypesExchangeRanking();
  void SubsUnsSubscribeExchangeRanking(uint16_t nRankID, bool bSubscribe);
  void BovespaMarketSessionChange(const TMarketSession& a_msBovespaMarketSession);
  void AddExchangeInfo(const ExchangeInfoRec& Info);  // tells the Info and routing clients of an exchange
  void ClearExchangeManager(uint8_t nExchange);       // 0: of all exchanges

  // Which assets have their trades written to files: "1" while that is on, the folder, then the keys of the
  // assets.
  void VintrelExportReconfig(const std::vector<std::string>& lstAssets);

  // ---- Replays of past days
  void ReplayRequest(const TAssetIdentifier& AssetID, TDateTime dtDate);
  void ReplayAction(const ReplayActionRequestRec& request);
  void ReplayStatus(uint8_t nBolsa, int32_t nReplayID);
  void ReplayParams(uint8_t nBolsa, bool bStatus);
  void ReplayDaysAvailable(const DaysRequestRec& DaysRequest);
  void ReplayRoomRequest(std::string_view strRoomName, uint8_t nExchange);
  void ReplayRoomAction(const ReplayRoomActionRequestRec& request);
  void ReplayClockSync(const TReplayClockRec& clock);

  // ---- For tests of the servers
  void FakeAssetAction(uint8_t action);
  void FakeAssetSpeed(int32_t a_nSpeed);
  void ToogleAsset(std::string_view a_strTicker);
  void SimulateDOLFUTCurrentContractChange();

 protected:
  ~IDataFeedMarketData() = default;
};

}  // namespace kestro
