#include "datafeed/IDataFeedMarketData.h"

#include <cmath>
#include <map>

#include "api/ConnectorSenderU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "marketdata/CustomLumeranClientU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/CorporateEventRecords.h"
#include "records/LumeranRequestRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketRequestRecords.h"
#include "records/RecordText.h"
#include "records/ReplayRecords.h"

namespace kestro {
namespace {

constexpr uint32_t kChecksumFixPriority = 10;
constexpr int32_t kTradesPerBatch = 102'400;

// Hands the client a copy of the record, however often it is called.
template <class T>
IDataFeedRequests::TLumeranCall Post(uint32_t message, T record) {
  return [message, record = std::move(record)](TCustomLumeranClient& client) {
    client.Request(message, record);
  };
}
IDataFeedRequests::TLumeranCall Post(uint32_t message) {
  return [message](TCustomLumeranClient& client) { client.Request(message); };
}

TServerRequest ForAsset(std::string_view name, const TAssetIdentifier& asset, std::string parameters = {}) {
  return {name, asset.nBolsa, asset, std::move(parameters)};
}

TServerRequest ForExchange(std::string_view name, uint8_t exchange, std::string parameters = {}) {
  return {.strName = name, .nExchange = exchange, .strParameters = std::move(parameters)};
}

// By what makes series equal.
TServerRequest ForSerie(std::string_view name, const TDataSerieIdentifier& serie) {
  return ForAsset(name, serie.AssetID,
                  RecordText("Level=", DataSerieLevelToString(serie.Level), " Offset=", serie.Offset,
                             " Factor=", serie.Factor));
}

std::string PeriodText(TDateTime start, TDateTime end) {
  return RecordText("StartDate=", DateTimeToStr(start), " EndDate=", DateTimeToStr(end));
}

TServerRequest ForIVRank(std::string_view name, const TIVRankRequest& request) {
  return ForAsset(name, request.AssetID,
                  RecordText("Type=", request.stType, " Maturity=", DateTimeToStr(request.dtMaturity)));
}

// Takes back the subscription, whether it still waits or has reached a client.
template <class T>
void Unsubscribe(IDataFeedRequests& feed, TServerRequest subscription, std::string_view name,
                 uint32_t message, T record) {
  feed.CancelPendingRequest(subscription);
  subscription.strName = name;
  feed.TellLumeran(subscription, Post(message, std::move(record)));
}

// For subscriptions. An asset that no server of the login has is refused as a server would refuse it.
TServerRequest Refusable(TServerRequest request) {
  request.evRefused = [asset = request.AssetID] {
    TLumeranManager* const lumeran = g_LumeranManager;
    IConnectorSender* const host = g_ConnectorSender;
    const bool isNews = !lumeran || lumeran->SetInvalidAsset(asset, nullptr);
    if (host && isNews) host->AddInvalidTicker({.AssetID = asset, .bNoServer = true});
  };
  return request;
}

// The common operations on one asset.
void Subscribe(IDataFeedRequests& feed, std::string_view name, uint32_t message,
               const TAssetIdentifier& asset) {
  if (asset.strTicker.empty()) return;
  feed.RequestFromLumeran(Refusable(ForAsset(name, asset)), Post(message, asset));
}
void Unsubscribe(IDataFeedRequests& feed, std::string_view subscription, std::string_view name,
                 uint32_t message, const TAssetIdentifier& asset) {
  if (!asset.strTicker.empty()) Unsubscribe(feed, ForAsset(subscription, asset), name, message, asset);
}
void Refresh(IDataFeedRequests& feed, std::string_view name, uint32_t message,
             const TAssetIdentifier& asset) {
  if (!asset.strTicker.empty()) feed.TellLumeran(ForAsset(name, asset), Post(message, asset));
}

// The host waits for the end of a history, also of one that no server has.
void TellNoHistory(const TDataSerieIdentifier& serie) {
  constexpr int32_t kComplete = 100;
  LogKestro("TDataFeedManager.RequestQuoteSerie: [NoServer] | " + serie.ToString());
  if (IConnectorSender* const host = g_ConnectorSender) host->AddProgressSafe({serie, kComplete});
}

void PostFakeAssetAction(IDataFeedRequests& feed, uint8_t action, int32_t value = 0) {
  feed.RequestFromLumeran({.strName = "FakeAssetAction"}, [=](TCustomLumeranClient& client) {
    client.Request(platform::Message{.id = WM_FAKE_ASSET_ACTION, .wParam = action, .lParam = value});
  });
}

}  // namespace

// Books

void IDataFeedMarketData::SubscribeBook(const TAssetIdentifier& AssetID) {
  Subscribe(*this, "SubscribeBook", WM_SUBSCRIBE_BOOK, AssetID);
}
void IDataFeedMarketData::UnsubscribeBook(const TAssetIdentifier& AssetID) {
  Unsubscribe(*this, "SubscribeBook", "UnsubscribeBook", WM_UNSUBSCRIBE_BOOK, AssetID);
}
void IDataFeedMarketData::RefreshSubscribeBook(const TAssetIdentifier& AssetID) {
  Refresh(*this, "RefreshSubscribeBook", WM_REFRESH_BOOK, AssetID);
}
void IDataFeedMarketData::SubscribeMiniBook(const TAssetIdentifier& AssetID) {
  Subscribe(*this, "SubscribeMiniBook", WM_SUBSCRIBE_MINI_BOOK, AssetID);
}
void IDataFeedMarketData::UnsubscribeMiniBook(const TAssetIdentifier& AssetID) {
  Unsubscribe(*this, "SubscribeMiniBook", "UnsubscribeMiniBook", WM_UNSUBSCRIBE_MINI_BOOK, AssetID);
}
void IDataFeedMarketData::RefreshSubscribeMiniBook(const TAssetIdentifier& AssetID) {
  Refresh(*this, "RefreshSubscribeMiniBook", WM_REFRESH_MINI_BOOK, AssetID);
}
void IDataFeedMarketData::SubscribeTinyBook(const TAssetIdentifier& AssetID) {
  Subscribe(*this, "SubscribeTinyBook", WM_SUBSCRIBE_TINY_BOOK, AssetID);
}
void IDataFeedMarketData::UnsubscribeTinyBook(const TAssetIdentifier& AssetID) {
  Unsubscribe(*this, "SubscribeTinyBook", "UnsubscribeTinyBook", WM_UNSUBSCRIBE_TINY_BOOK, AssetID);
}

// Series and their history

void IDataFeedMarketData::SubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID,
                                             TFrequencySerieUpdate a_fsuFrequency) {
  using enum TDataSerieLevel;
  if (a_DataSerieID.Level == Volume || a_DataSerieID.Level == BookMap ||
      a_DataSerieID.Level == kNoSerieLevel) {
    return LogError("TDataFeedManager.SubscribeDataSerie: " + a_DataSerieID.ToString() +
                    " | Tentiva de subscribe de série sem subscribe");
  }
  RequestFromLumeran(Refusable(ForSerie("SubscribeDataSerie", a_DataSerieID)),
                     Post(WM_SUBSCRIBE_DATASERIE, TDataSerieSubscribeRequest{a_DataSerieID, a_fsuFrequency}));
}

void IDataFeedMarketData::UnSubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  Unsubscribe(*this, ForSerie("SubscribeDataSerie", a_DataSerieID), "UnSubscribeDataSerie",
              WM_UNSUBSCRIBE_DATASERIE, a_DataSerieID);
}

void IDataFeedMarketData::UnSubscribeAllDataSeries(const TAssetIdentifier& a_AssetID) {
  Unsubscribe(*this, "SubscribeDataSerie", "UnSubscribeAllDataSeries", WM_UNSUBSCRIBE_ALL_DATASERIE,
              a_AssetID);
}

void IDataFeedMarketData::RequestQuoteSerie(const DataSerieRequest& SerieRequest) {
  const TDataSerieIdentifier& serie = SerieRequest.DataSerieID;
  // Exchanges with a delay have no single trades.
  if (serie.IsTradeSerie() && GetExchange(serie.AssetID.nBolsa).IsDelayed()) return TellNoHistory(serie);
  TServerRequest request = ForSerie("RequestQuoteSerie", serie);
  request.evRefused = [serie] { TellNoHistory(serie); };
  RequestFromLumeran(request, Post(WM_DATA_SERIE_REQUEST, SerieRequest));
}

void IDataFeedMarketData::RemoveDataSerieRequest(const TDataSerieIdentifier& a_DataSerieID) {
  Unsubscribe(*this, ForSerie("RequestQuoteSerie", a_DataSerieID), "RemoveDataSerieRequest",
              WM_DATA_SERIE_REMOVE_REQUEST, a_DataSerieID);
}

void IDataFeedMarketData::RequestDataSerieChecksum(const TDataSerieIdentifier& DataSerieID, TDateTime dtStart,
                                                   platform::ThreadId ThreadID, int32_t nRebuildCount) {
  const TDateTime start = IsIntradayLevel(DataSerieID.Level) ? std::trunc(dtStart)
                          : dtStart == 0                     ? 0
                                                             : YearStartOfDate(dtStart);
  RequestFromLumeran(ForSerie("RequestDataSerieChecksum", DataSerieID),
                     Post(WM_DATA_SERIE_CHECKSUM, DataSerieChecksumRequest{.DataSerieID = DataSerieID,
                                                                           .dtStart = start,
                                                                           .ThreadID = ThreadID,
                                                                           .nRebuildCount = nRebuildCount}));
}

void IDataFeedMarketData::RequestDataSerieChecksumFix(const TDataSerieIdentifier& DataSerieID,
                                                      TDateTime dtStart, TDateTime dtEnd,
                                                      platform::ThreadId ThreadID) {
  DataSerieRequest request{.DataSerieID = DataSerieID,
                           .qidBegin = TQuoteIdentifier::FromDate(dtStart),
                           .qidEnd = TQuoteIdentifier::FromDate(dtEnd),
                           .nCandles = -1,
                           .ThreadID = ThreadID,
                           .qidOriginalEnd = TQuoteIdentifier::FromDate(dtEnd),
                           .nPriority = kChecksumFixPriority};
  const bool priceActions = DataSerieID.Level == TDataSerieLevel::PriceAction && DataSerieID.Offset == 1;
  if (DataSerieID.IsTradeSerie() || priceActions) {
    request.nCandles = kTradesPerBatch;
    request.nBatchesTotalProgress = std::abs(DateTimeToUnixMs(dtEnd) - DateTimeToUnixMs(dtStart));
    request.lstBatches.emplace();
  }
  RequestFromLumeran(
      ForSerie("RequestDataSerieChecksumFix", DataSerieID),
      [DataSerieID, post = Post(WM_DATA_SERIE_REQUEST, std::move(request))](TCustomLumeranClient& client) {
        if (!client.Terminating()) return post(client);
        LogError("TLumeranClient.RequestDataSerieChecksumFix: ERRO=Terminated :" + DataSerieID.ToString());
      });
}

void IDataFeedMarketData::SubscribeAdjustHistory(const TAssetIdentifier& AssetID, TDateTime dtLastUpdate,
                                                 bool bChecksumReload) {
  RequestFromLumeran(
      Refusable(ForAsset("SubscribeAdjustHistory", AssetID, "LastUpdate=" + DateTimeToStr(dtLastUpdate))),
      Post(WM_REQUEST_ADJUSTS_TICKER, AdjustMessageRequest{AssetID, dtLastUpdate, bChecksumReload}));
}
void IDataFeedMarketData::UnsubscribeAdjustHistory(const TAssetIdentifier& AssetID) {
  Unsubscribe(*this, "SubscribeAdjustHistory", "UnsubscribeAdjustHistory", WM_CLEAR_ADJUSTS, AssetID);
}

// Assets

void IDataFeedMarketData::RequestTickerList(std::string_view strWord, TTickerSearchType SearchType) {
  RequestTickerList({.strWord = std::string(strWord),
                     .SearchType = SearchType,
                     .SecurityType = TMarketType::Default,
                     .SecuritySubType = TSecuritySubType{254},
                     .ResultType = TSearchResultType::rtHard});
}

void IDataFeedMarketData::RequestTickerList(const TReqTickerMsgRec& request) {
  RequestFromLumeran({.strName = "RequestTickerList", .strParameters = "Word=" + request.strWord},
                     Post(WM_REQUEST_TICKER_LIST, request));
}

void IDataFeedMarketData::RequestInfoTicker(const TAssetIdentifier& AssetID) {
  if (AssetID.strTicker.empty()) return;
  TServerRequest request = ForAsset("RequestInfoTicker", AssetID);
  request.evRefused = [AssetID] {
    if (IConnectorSender* const host = g_ConnectorSender) host->AddInvalidTicker({AssetID, true});
  };
  RequestFromLumeran(request, Post(WM_REQUEST_NEW_INFO_TICKER, AssetID));
}

void IDataFeedMarketData::RequestSecurityList(const SecurityList& request) {
  RequestFromLumeran(ForExchange("RequestSecurityList", request.nBolsa, "Ticker=" + request.strTicker),
                     Post(WM_REQUEST_SECURITY_LIST, request));
}

void IDataFeedMarketData::RequestAssetMomentPrice(std::string_view strTicker, uint8_t nBolsa,
                                                  TDateTime dtDate) {
  const TAssetIdentifier asset{std::string(strTicker), nBolsa, 0};
  RequestFromLumeran(ForAsset("RequestAssetMomentPrice", asset, "Date=" + DateTimeToStr(dtDate)),
                     [=](TCustomLumeranClient& client) {
                       const TDateTime date = dtDate != 0 ? dtDate : std::trunc(GetSynchronizedNow());
                       client.Request(WM_ASSET_MOMENT_PRICE, TReqAssetPrice{asset.strTicker, nBolsa, date});
                     });
}

void IDataFeedMarketData::RequestTunnelSubscription(const TAssetIdentifier& a_AssetID, bool a_bSubscribe) {
  constexpr std::string_view kName = "SubscribeTunnel";
  if (a_bSubscribe) {
    Subscribe(*this, kName, WM_SUBSCRIBE_TUNNEL, a_AssetID);
  } else {
    Unsubscribe(*this, kName, "UnsubscribeTunnel", WM_UNSUBSCRIBE_TUNNEL, a_AssetID);
  }
}

void IDataFeedMarketData::SubscribeIVRank(const TIVRankRequest& Request) {
  const TServerRequest request = ForIVRank("SubscribeIVRank", Request);
  if (Request.AssetID.strTicker.empty()) return;
  if (Request.bSubscribe) {
    RequestFromLumeran(request, Post(WM_SUBSCRIBE_IVRANK, Request));
  } else {
    Unsubscribe(*this, request, request.strName, WM_SUBSCRIBE_IVRANK, Request);
  }
}

void IDataFeedMarketData::UnsubscribeAllIVRanks(const TAssetIdentifier& a_AssetID) {
  Unsubscribe(*this, "SubscribeIVRank", "UnsubscribeAllIVRanks", WM_UNSUBSCRIBE_IVRANK, a_AssetID);
}

void IDataFeedMarketData::RequestHistoryIVRank(const TIVRankRequest& Request) {
  if (Request.AssetID.strTicker.empty()) return;
  RequestFromLumeran(ForIVRank("RequestHistoryIVRank", Request), Post(WM_REQUEST_HISTORY_IVRANK, Request));
}

// Exchanges

void IDataFeedMarketData::SubscribeAgentSummary(uint8_t nBolsa, TDateTime a_dtStartDate,
                                                TDateTime a_dtEndDate) {
  RequestFromLumeran(
      ForExchange("SubscribeAgentSummary", nBolsa, PeriodText(a_dtStartDate, a_dtEndDate)),
      Post(WM_SUBSCRIBE_AGENT_SUMMARY, TAgentSummaryRequest{nBolsa, a_dtStartDate, a_dtEndDate}));
}

void IDataFeedMarketData::UnsubscribeAgentSummary(uint8_t nBolsa) {
  Unsubscribe(*this, ForExchange("SubscribeAgentSummary", nBolsa), "UnsubscribeAgentSummary",
              WM_UNSUBSCRIBE_AGENT_SUMMARY, TAgentSummaryRequest{.nBolsa = nBolsa});
}

void IDataFeedMarketData::SubscribePlayer(uint8_t nBolsa, int32_t a_nAgent, TDateTime a_dtStartDate,
                                          TDateTime a_dtEndDate) {
  RequestFromLumeran(ForExchange("SubscribePlayer", nBolsa,
                                 RecordText("Agent=", a_nAgent, ' ', PeriodText(a_dtStartDate, a_dtEndDate))),
                     Post(WM_SUBSCRIBE_PLAYER, TPlayerRequest{nBolsa, a_nAgent, a_dtStartDate, a_dtEndDate}));
}

void IDataFeedMarketData::UnsubscribePlayer(uint8_t nBolsa, int32_t a_nAgent) {
  Unsubscribe(*this, ForExchange("SubscribePlayer", nBolsa, RecordText("Agent=", a_nAgent)),
              "UnsubscribePlayer", WM_UNSUBSCRIBE_PLAYER,
              TPlayerRequest{.nBolsa = nBolsa, .nAgent = a_nAgent});
}

void IDataFeedMarketData::RequestIndexList() {
  RequestFromLumeran(ForExchange("RequestIndexList", 'B'), Post(WM_REQUEST_INDEX_LIST));
}

void IDataFeedMarketData::RequestIndexComposition(std::string_view a_strIndice) {
  const std::string index(a_strIndice);
  RequestFromLumeran(ForExchange("RequestIndexComposition", 'B', "Indice=" + index),
                     Post(WM_REQUEST_INDEX_COMPOSITION, index));
}

void IDataFeedMarketData::RequestAssetRankingList(platform::WindowId a_hWinHandle, uint8_t nBolsa) {
  RequestFromLumeran(ForExchange("RequestAssetRankingList", nBolsa, RecordText("WinHandle=", a_hWinHandle)),
                     Post(WM_REQUEST_ASSET_TRANKING_LIST, TAssetRankingListRequest{a_hWinHandle, nBolsa}));
}

void IDataFeedMarketData::SubscribeAssetRanking(std::string_view a_strRanking, uint8_t nBolsa) {
  const std::string ranking(a_strRanking);
  RequestFromLumeran(ForExchange("SubscribeAssetRanking", nBolsa, "Ranking=" + ranking),
                     Post(WM_SUBSCRIBE_RANKING, TSubscribeAssetRankingParam{ranking, nBolsa}));
}

void IDataFeedMarketData::UnsubscribeAssetRanking(std::string_view a_strRanking, uint8_t nBolsa) {
  const std::string ranking(a_strRanking);
  Unsubscribe(*this, ForExchange("SubscribeAssetRanking", nBolsa, "Ranking=" + ranking),
              "UnsubscribeAssetRanking", WM_UNSUBSCRIBE_RANKING,
              TSubscribeAssetRankingParam{ranking, nBolsa});
}

// The empty asset stands for the ranking of all.
void IDataFeedMarketData::SubscribeVintrelRanking() {
  RequestFromLumeran(ForExchange("SubscribeVintrelRanking", 'B'),
                     Post(WM_SUBSCRIBE_VINTREL_RANKING, TAssetIdentifier::Empty()));
}
void IDataFeedMarketData::SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID) {
  RequestFromLumeran(ForAsset("SubscribeVintrelRanking", a_AssetID),
                     Post(WM_SUBSCRIBE_VINTREL_RANKING, a_AssetID));
}
void IDataFeedMarketData::UnsubscribeVintrelRanking() {
  Unsubscribe(*this, ForExchange("SubscribeVintrelRanking", 'B'), "UnsubscribeVintrelRanking",
              WM_UNSUBSCRIBE_VINTREL_RANKING, TAssetIdentifier::Empty());
}
void IDataFeedMarketData::UnsubscribeVintrelRanking(const TAssetIdentifier& a_AssetID) {
  Unsubscribe(*this, ForAsset("SubscribeVintrelRanking", a_AssetID), "UnsubscribeVintrelRanking",
              WM_UNSUBSCRIBE_VINTREL_RANKING, a_AssetID);
}

void IDataFeedMarketData::RequestTypesExchangeRanking() {
  RequestFromLumeran({.strName = "RequestTypesExchangeRanking"}, Post(WM_REQUEST_RANKING_EXCHANGE_TYPES));
}

void IDataFeedMarketData::SubsUnsSubscribeExchangeRanking(uint16_t nRankID, bool bSubscribe) {
  const TServerRequest request{.strName = "SubsUnsSubscribeExchangeRanking",
                               .strParameters = RecordText("RankID=", nRankID)};
  const TExchangeRankingRequest ranking{nRankID, bSubscribe};
  if (bSubscribe) {
    RequestFromLumeran(request, Post(WM_SUBSCRIBE_EXCHANGE_RANKING, ranking));
  } else {
    Unsubscribe(*this, request, request.strName, WM_SUBSCRIBE_EXCHANGE_RANKING, ranking);
  }
}

void IDataFeedMarketData::BovespaMarketSessionChange(const TMarketSession& a_msBovespaMarketSession) {
  if (a_msBovespaMarketSession.dtStart == 0) return;
  RequestFromLumeran(ForExchange("BovespaMarketSessionChange", 'B', a_msBovespaMarketSession.ToString()),
                     Post(WM_BOVESPA_MARKETSESSION_CHANGE, a_msBovespaMarketSession));
}

void IDataFeedMarketData::AddExchangeInfo(const ExchangeInfoRec& Info) {
  TellKrell(WM_EXCHANGE_INFO, Info);
  TellInfo(WM_EXCHANGE_INFO, Info);
}

void IDataFeedMarketData::ClearExchangeManager(uint8_t nExchange) {
  TellAllLumerans(Post(WM_CLEAR_EXCHANGE_MANAGER, nExchange));
}

// Each exchange gets its own assets, and those without any get none.
void IDataFeedMarketData::VintrelExportReconfig(const std::vector<std::string>& lstAssets) {
  constexpr std::string_view kName = "VintrelExportReconfig";
  constexpr size_t kHeader = 2;
  constexpr int kFirstExchange = 'A', kLastExchange = 254;
  // What still waits is out of date.
  for (int code = kFirstExchange; code <= kLastExchange; ++code)
    CancelPendingRequest(ForExchange(kName, static_cast<uint8_t>(code)));
  if (lstAssets.size() <= kHeader) {
    const auto post = Post(WM_SCEXPORT_RECONFIG, TVintrelExportConfig{lstAssets, 0});
    return TellAllLumerans([&](TCustomLumeranClient& client) {
      if (!client.IsReplayClient()) post(client);
    });
  }
  const std::vector<std::string> header(lstAssets.begin(), lstAssets.begin() + kHeader);
  std::map<uint8_t, std::vector<std::string>> exchanges;
  for (size_t line = lstAssets.size(); line-- > kHeader;) {
    const uint8_t exchange = StrToAssetIdentifier(lstAssets[line]).nBolsa;
    exchanges.try_emplace(exchange, header).first->second.push_back(lstAssets[line]);
  }
  for (const auto& [exchange, assets] : exchanges) {
    RequestFromLumeran(ForExchange(kName, exchange),
                       Post(WM_SCEXPORT_RECONFIG, TVintrelExportConfig{assets, exchange}));
  }
  for (int code = kFirstExchange; code <= kLastExchange; ++code) {
    const auto exchange = static_cast<uint8_t>(code);
    if (exchanges.contains(exchange)) continue;
    TellLumeran(ForExchange(kName, exchange),
                Post(WM_SCEXPORT_RECONFIG, TVintrelExportConfig{header, exchange}));
  }
}

// Replays

void IDataFeedMarketData::ReplayRequest(const TAssetIdentifier& AssetID, TDateTime dtDate) {
  RequestFromLumeran(ForAsset("ReplayRequest", AssetID, "Date=" + DateTimeToStr(dtDate)),
                     Post(WM_REPLAY_REQUEST, TReplayRequestParam{AssetID, dtDate}));
}

void IDataFeedMarketData::ReplayAction(const ReplayActionRequestRec& request) {
  RequestFromLumeran(ForExchange("ReplayAction", request.nExchange,
                                 RecordText("ReplayID=", request.nReplayID, " Action=", request.Action,
                                            " Speed=", request.nSpeed)),
                     Post(WM_REPLAY_ACTION, request));
}

void IDataFeedMarketData::ReplayStatus(uint8_t nBolsa, int32_t nReplayID) {
  RequestFromLumeran(ForExchange("ReplayStatus", nBolsa, RecordText("ReplayID=", nReplayID)),
                     Post(WM_REPLAY_STATUS, TReplayStatusRequest{nBolsa, nReplayID}));
}

void IDataFeedMarketData::ReplayParams(uint8_t nBolsa, bool bStatus) {
  RequestFromLumeran(ForExchange("ReplayParams", nBolsa, RecordText("Status=", bStatus)),
                     Post(WM_REPLAY_PARAMS, bStatus));
}

void IDataFeedMarketData::ReplayDaysAvailable(const DaysRequestRec& DaysRequest) {
  if (DaysRequest.arrAssetID.empty()) return;
  RequestFromLumeran(
      {.strName = "ReplayDaysAvailable", .strParameters = "Date=" + DateTimeToStr(DaysRequest.dtDate)},
      Post(WM_REPLAY_AVAILABLE, DaysRequest));
}

void IDataFeedMarketData::ReplayRoomRequest(std::string_view strRoomName, uint8_t nExchange) {
  const std::string room(strRoomName);
  RequestFromLumeran(ForExchange("ReplayRoomRequest", nExchange, "RoomName=" + room),
                     Post(WM_REPLAY_ROOM_REQUEST, TReplayRoomRequestParam{room, nExchange}));
}

void IDataFeedMarketData::ReplayRoomAction(const ReplayRoomActionRequestRec& request) {
  RequestFromLumeran(
      ForExchange("ReplayRoomAction", request.nExchange,
                  RecordText("RoomID=", request.strRoomID, " Action=", request.Action,
                             " ClientID=", request.strClientID, " ReplayID=", request.nReplayID)),
      Post(WM_REPLAY_ROOM_ACTION, request));
}

void IDataFeedMarketData::ReplayClockSync(const TReplayClockRec& clock) {
  TellAllLumerans([&](TCustomLumeranClient& client) {
    if (client.IsReplayClient()) client.Request(WM_NOTIFY_REPLAY_CLOCK, clock);
  });
}

// Tests of the servers

void IDataFeedMarketData::FakeAssetAction(uint8_t action) { PostFakeAssetAction(*this, action); }
void IDataFeedMarketData::FakeAssetSpeed(int32_t a_nSpeed) { PostFakeAssetAction(*this, 3, a_nSpeed); }
void IDataFeedMarketData::ToogleAsset(std::string_view a_strTicker) {
  const TAssetIdentifier asset{std::string(a_strTicker), 'F', 0};
  RequestFromLumeran({.strName = "ToogleAsset"}, [=](TCustomLumeranClient& client) {
    client.Request(MessageWith(WM_FAKE_ASSET_ACTION, std::make_unique<TAssetIdentifier>(asset), 5));
  });
}
void IDataFeedMarketData::SimulateDOLFUTCurrentContractChange() {
  TellAllLumerans(Post(WM_DOLFUT_CURRENTCONTRACT_CHANGE));
}

}  // namespace kestro
