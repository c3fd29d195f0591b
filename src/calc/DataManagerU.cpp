/*
 * Passes calls from other threads on to the calculation thread, mostly in one of two ways. Data
 * and serie requests go into typed queues, while other operations become closures that
 * TCalcDaemon::Call takes together with a message number. CallData builds on the second way and
 * looks up the asset's series only when the closure runs. Unrequests first search the request
 * queue for a request that is still waiting, and what they find decides for some kinds whether an
 * unrequest is sent at all. The free functions at the top create, stop and delete the one manager
 * behind g_DataManager, in that order.
 */
#include "calc/DataManagerU.h"

#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/IDataChecker.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/IndicatorCatalogue.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

constexpr uint32_t kUnrequestPriority = 10;

// Wraps one signal in the list form that the queues carry. An arrival time of 0, the default,
// means that it is unknown: TimeStamp then keeps its defaults and no tracking is switched on.
TSerieSignals Signals(TDataSerieIdentifier serie, TSerieSignal signal, int64_t nArrival = 0) {
  TSerieSignals signals{.DataSerieID = std::move(serie)};
  signals.lstSignals.push_back(std::move(signal));
  if (nArrival != 0) {
    signals.TimeStamp = {
        .bTracking = true, .nTimeStampLumeranArrive = nArrival, .nTimeStampLumeranSent = HighResNowNs()};
  }
  return signals;
}

// bRequest is tested as well, so that a waiting unrequest for the same serie is never taken for a
// request and removed.
bool IsQuoteRequest(const RequestSerieRec& request, const TDataSerieIdentifier& serie) {
  return request.ReqType == TRequestSerieType::rstQuote && request.bRequest && request.DataSerieID == serie;
}

// The request for the settlement prices of an asset.
RequestSerieRec AdjustmentRequest(const TAssetIdentifier& AssetID, bool bRequest) {
  // Request and unrequest are built here alike, so they name the same daily serie and differ in
  // bRequest alone.
  return {.ReqType = TRequestSerieType::rstAdjustment,
          .bRequest = bRequest,
          .DataSerieID = {AssetID, TDataSerieLevel::Day, 1, 1}};
}

}  // namespace

void CreateDataManager() {
  CallReported(nullptr, "CreateDataManager Failed | ", [] {
    auto manager = std::make_unique<TDataManager>();
    WriteMessagesLog("TDataManager           Creation Completed");
    manager->Start();
    // Published only after Start has returned, so whoever finds the pointer finds a started
    // manager. Until then the unique_ptr owns it: if Start throws, the manager is deleted and
    // g_DataManager stays as it was.
    g_DataManager = manager.release();
  });
}

// Stops the daemon but leaves the object and g_DataManager in place, so calls that still arrive
// meanwhile find a live manager. DestroyDataManager has to come afterwards. Without a manager this
// does nothing.
void ReleaseDataManager() {
  auto* const manager = static_cast<TDataManager*>(g_DataManager.load());
  if (!manager) return;
  manager->Release();
  manager->WaitFor();
}

// The pointer is cleared before the deletion, so later readers get null, and a second call deletes
// null, which has no effect. A thread that read the pointer earlier still holds it, so such users
// must have finished by now.
void DestroyDataManager() { delete static_cast<TDataManager*>(g_DataManager.exchange(nullptr)); }

void TDataManager::CallData(uint32_t message, const TAssetIdentifier& AssetID,
                            std::function<void(ICalcData&)> task) {
  // The identifier is copied because the caller's reference may be gone when the closure runs. The
  // lookup also waits until then: an asset that was removed in between gives null and the task is
  // dropped without a word.
  m_DataClient.Call(message, [this, AssetID, task = std::move(task)] {
    if (ICalcData* const data = m_DataClient.Loader().FindData(AssetID)) task(*data);
  });
}

// From the market-data clients

void TDataManager::AddTradeSignalSafe(const TAssetIdentifier& AssetID, const IntraSignal& Trade,
                                      int64_t nArrival) {
  Queues().Trades.Send(Signals(TDataSerieIdentifier::CreateTrade(AssetID), {Trade}, nArrival));
}

void TDataManager::AddQuoteSignalSafe(const TDataSerieIdentifier& a_DataSerieID, TSerieSignalItem a_Quote,
                                      int64_t nArrival) {
  // The visitor is compiled for each alternative of the variant, so whichever kind of quote is
  // held becomes a TSerieSignal without a switch that would need extending for a new kind.
  Queues().Quotes.Send(
      std::visit([&](const auto& item) { return Signals(a_DataSerieID, {item}, nArrival); }, a_Quote));
}

void TDataManager::AddTradeCancelSafe(TradeCancel Cancel) {
  // Built in a statement of its own. In a single call the order of the arguments isn't fixed, so
  // Cancel could be moved from before its AssetID is read.
  auto serie = TDataSerieIdentifier::CreateTrade(Cancel.AssetID);
  // Cancels share the queue of the trades and carry no arrival time, so they aren't tracked.
  Queues().Trades.Send(Signals(std::move(serie), {std::move(Cancel)}));
}

void TDataManager::AddQuoteCancelSafe(const TDataSerieIdentifier& DataSerieID,
                                      const TQuoteIdentifier& QuoteID) {
  Queues().Quotes.Send(Signals(DataSerieID, {QuoteID}));
}

void TDataManager::AddBookMessageSafe(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) {
  // front() below is undefined for an empty list, so there is nothing to send.
  if (lstUpdate.empty()) return;
  const int64_t now = HighResNowNs();
  // One clock reading serves the whole list, so its updates all carry the same moment in nDelay.
  for (const auto& update : lstUpdate) update->nDelay = now;
  // The list is filed under the asset of its first update and the others aren't compared with it,
  // so a list must hold updates of one asset.
  TAssetIdentifier asset = lstUpdate.front()->AssetID;
  Queues().OfferBooks.Send({std::move(asset), std::move(lstUpdate)});
}

void TDataManager::AddPriceBookMessageSafe(
    std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) {
  // Handled like the offers, with the same condition of one asset per list, but no time is written
  // into the updates.
  if (lstUpdate.empty()) return;
  TAssetIdentifier asset = lstUpdate.front()->AssetID;
  Queues().PriceBooks.Send({std::move(asset), std::move(lstUpdate)});
}

void TDataManager::AddConnectionStateSafe(ConnectionStateRec a_State) {
  m_DataClient.Call(WM_CONNECTION_STATE,
                    [this, state = std::move(a_State)] { m_DataClient.HandleConnectionState(state); });
}

void TDataManager::AddQuoteSerieProgressSafe(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) {
  constexpr int64_t kSlow = 30'000'000;  // ns
  // The text is passed as a function, which leaves it to CallTimed when to build the string. The
  // limit of 30'000'000 ns is 30 ms.
  CallTimed([&] { return "TDataLoader.AddQuoteSerieProgressSafe " + DataSerieID.ToString() + " : "; }, kSlow,
            PerformanceLogType::pltKestro,
            [&] {
              Queues().Progress.Send({DataSerieID, nProgress});
            });
}
void TDataManager::AddDataSerieHistorySafe(DataSerieRequest Request, std::shared_ptr<TPageDataSerie> lstData,
                                           bool bPartial) {
  // The argument replaces whatever the request held in bPartial, and travels inside it because the
  // queue entry has no other place for it.
  Request.bPartial = bPartial;
  Queues().Histories.Send({std::move(Request), std::move(lstData)});
}
void TDataManager::AddTickerInfoListSafe(std::vector<TInfoHolderRec> lstNewInfo) {
  Queues().TickerInfos.Send(std::move(lstNewInfo));
}
void TDataManager::SetAssetInvalid(const TAssetIdentifier& a_AssetID) {
  Queues().InvalidAssets.Send(a_AssetID);
}

void TDataManager::AddAdjustSafe(AdjustMessageResultRec Adjusts) {
  // The manager is fetched when the closure runs, not when it is queued. If there is none at that
  // moment, the adjustments are dropped.
  m_DataClient.Call(WM_REQUEST_ADJUSTS_TICKER, [this, adjusts = std::move(Adjusts)] {
    if (TCalcAdjustManager* const manager = m_DataClient.AdjustManager()) manager->AdjustHistory(adjusts);
  });
}

void TDataManager::ClearCalcPendingQuotes(const TServerExchanges& a_arExchanges) {
  // Runs at once on the caller's thread, unlike the neighbouring operations, which are queued.
  m_DataClient.Loader().ClearPendingQuotes(a_arExchanges);
}

void TDataManager::ClearChecksum(const TServerExchanges& a_arLumeranExchanges) {
  // The exchanges are copied into the closure, since the caller's reference needn't last until it
  // runs. Without a checker nothing happens.
  m_DataClient.Call(WM_CLEAR_CHECKSUM, [this, exchanges = a_arLumeranExchanges] {
    if (IDataChecker* const checker = m_DataClient.DataChecker()) checker->ClearChecksum(exchanges);
  });
}

void TDataManager::SaveDataSerieQuotesBeforeChecksumCheck(DataSerieChecksumRequest Request,
                                                          DataSerieChecksumAssetRec Result) {
  m_DataClient.Call(WM_DATA_SERIE_SAVE, [this, request = std::move(Request), result = std::move(Result)] {
    m_DataClient.SaveSerieBeforeChecksum(request, result);
  });
}

// The identifier isn't used: only the result is queued, so it has to say by itself what it belongs
// to.
void TDataManager::ChecksumDataSerieFixSafe(const TDataSerieIdentifier&, ChecksumResult CheckResult) {
  Queues().Checksums.Send(std::move(CheckResult));
}

// From the connector thread

void TDataManager::AddAsset(const TAssetIdentifier& AssetID, TFrequencySerieUpdate a_fsuFrequency,
                            bool bCreateData, bool a_bManualTinyBookSubs) {
  m_DataClient.AddAsset({AssetID, bCreateData, static_cast<uint8_t>(a_fsuFrequency), a_bManualTinyBookSubs});
}

void TDataManager::RemoveAsset(const TAssetIdentifier& AssetID) {
  m_DataClient.Call(WM_REMOVE_ASSET, [this, AssetID] { m_DataClient.Loader().RemovePaper(AssetID); });
}

void TDataManager::SubscribeBook(const TAssetIdentifier& a_AssetID) {
  // Offer and price books share the daemon's methods; TShownBook tells them apart. The mini book
  // below is the Price one.
  m_DataClient.Call(WM_SUBSCRIBE_BOOK, [this, a_AssetID] {
    m_DataClient.SubscribeBook(TCalcDaemon::TShownBook::Offer, a_AssetID);
  });
}
void TDataManager::UnsubscribeBook(const TAssetIdentifier& a_AssetID) {
  m_DataClient.Call(WM_UNSUBSCRIBE_BOOK, [this, a_AssetID] {
    m_DataClient.UnsubscribeBook(TCalcDaemon::TShownBook::Offer, a_AssetID);
  });
}
void TDataManager::SubscribeMiniBook(const TAssetIdentifier& a_AssetID) {
  m_DataClient.Call(WM_SUBSCRIBE_MINI_BOOK, [this, a_AssetID] {
    m_DataClient.SubscribeBook(TCalcDaemon::TShownBook::Price, a_AssetID);
  });
}
void TDataManager::UnsubscribeMiniBook(const TAssetIdentifier& a_AssetID) {
  m_DataClient.Call(WM_UNSUBSCRIBE_MINI_BOOK, [this, a_AssetID] {
    m_DataClient.UnsubscribeBook(TCalcDaemon::TShownBook::Price, a_AssetID);
  });
}
void TDataManager::SubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  m_DataClient.SubscribeTinyBook(a_AssetID);
}

void TDataManager::RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                             TIVRankSubscribeType a_stType, TDateTime dtMaturity) {
  m_DataClient.Call(WM_REQUEST_IVRANK_SUBSCRIBE,
                    [this, request = TIVRankRequest{AssetID, bSubscribe, a_stType, dtMaturity}] {
                      m_DataClient.RequestIVRankSubscription(request);
                    });
}

void TDataManager::RequestAdjusts(const TAssetIdentifier& AssetID) {
  m_DataClient.Call(WM_REQUEST_ADJUSTS, [this, AssetID] { m_DataClient.RequestAdjusts(AssetID); });
}

void TDataManager::ChangeAdjustState(bool bAdjusts, bool bSplits) {
  m_DataClient.Call(WM_CHANGE_ADJUST_STATE, [=, this] { m_DataClient.ChangeAdjustState(bAdjusts, bSplits); });
}

// Series

void TDataManager::RequestDataSerie(const TDataSerieIdentifier& a_DataSerieID,
                                    const TQuoteIdentifier& a_qidStart, const TQuoteIdentifier& a_qidEnd,
                                    uint32_t a_nPriority, TFrequencySerieUpdate a_fsuFrequency) {
  LogKestro("TDataManager.RequestDataSerie: " + a_DataSerieID.ToString() +
            " | Start=" + a_qidStart.ToString() + " End=" + a_qidEnd.ToString() + " Priority=" +
            std::to_string(a_nPriority) + " Frequency=" + FrequencySerieUpdateToString(a_fsuFrequency));
  // nTimeStamp is the moment of sending.
  m_DataClient.Requests().Send({.DataSerieID = a_DataSerieID,
                                .qidStart = a_qidStart,
                                .qidEnd = a_qidEnd,
                                .nTimeStamp = HighResNowNs(),
                                .nPriority = a_nPriority,
                                .fsuFrequency = a_fsuFrequency});
}

void TDataManager::RefreshDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  CallData(WM_REFRESH_SERIE, a_DataSerieID.AssetID,
           [a_DataSerieID](ICalcData& data) { data.RefreshQuoteSerie(a_DataSerieID); });
}

void TDataManager::UnrequestDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  // Removes all waiting requests for the serie, whatever their start or end, and logs each from
  // within the predicate. With two waiting for different starts, both go.
  m_DataClient.Requests().RemoveIf([&](const RequestSerieRec& request) {
    if (!IsQuoteRequest(request, a_DataSerieID)) return false;
    LogKestro("TCalcDaemon.UnrequestQuoteDataSerie: " + a_DataSerieID.ToString() +
              " | Pending request deleted | Start: " + request.qidStart.ToString());
    return true;
  });
  // Sent even when requests were removed above, because an earlier one may already have left the
  // queue and be in effect.
  m_DataClient.Requests().Send({.bRequest = false,
                                .DataSerieID = a_DataSerieID,
                                .nTimeStamp = HighResNowNs(),
                                .nPriority = kUnrequestPriority});
}

bool TDataManager::ClearRequestsDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  // Takes back waiting requests without sending an unrequest, so a request that has already left
  // the queue stays in effect.
  return m_DataClient.Requests().RemoveIf(
             [&](const RequestSerieRec& request) { return IsQuoteRequest(request, a_DataSerieID); }) > 0;
}

void TDataManager::RefreshDataSerieFrequency(const TDataSerieIdentifier& a_DataSerieID,
                                             TFrequencySerieUpdate a_fsuFrequency) {
  CallData(WM_REFRESH_SERIE_FREQUENCY, a_DataSerieID.AssetID,
           [=](ICalcData& data) { data.RefreshFrequency(a_DataSerieID, a_fsuFrequency); });
}

void TDataManager::RequestIndicatorDataSerie(RequestSerieRec Request) {
  m_DataClient.Requests().Send(std::move(Request));
}

bool TDataManager::TryUnrequestIndicatorDataSerie(const TAssetIdentifier& AssetID, int32_t nID) {
  return m_DataClient.Requests().RemoveIf([&](const RequestSerieRec& request) {
    // The number and the asset identify the request; the rest of the serie identifier isn't
    // compared.
    return request.ReqType == TRequestSerieType::rstIndicator && request.bRequest && request.nID == nID &&
           request.DataSerieID.AssetID == AssetID;
  }) > 0;
}

void TDataManager::UnrequestIndicatorDataSerie(int32_t nID, const TDataSerieIdentifier& DataSerieID,
                                               IndicatorType Indicator) {
  // A request that is still waiting has had no effect yet, so removing it is enough. If number 7
  // is requested and unrequested before the queue is read, nothing is sent; if it was already
  // read, the unrequest below carries the 7 to end it.
  if (TryUnrequestIndicatorDataSerie(DataSerieID.AssetID, nID)) {
    return LogKestro("TCalcDaemon.UnrequestIndicatorDataSerie : Found : not unrequested " +
                     GetIndicatorName(Indicator));
  }
  m_DataClient.Requests().Send({.ReqType = TRequestSerieType::rstIndicator,
                                .bRequest = false,
                                .DataSerieID = DataSerieID,
                                .nID = nID,
                                .itpIndicator = Indicator});
}

void TDataManager::RequestAdjustmentData(const TAssetIdentifier& AssetID) {
  m_DataClient.Requests().Send(AdjustmentRequest(AssetID, true));
}

void TDataManager::UnrequestAdjustmentData(const TAssetIdentifier& AssetID) {
  bool found = false;  // one is enough: the others have somebody else who wants them
  m_DataClient.Requests().RemoveIf([&](const RequestSerieRec& request) {
    // The assignment yields the result of the test, so the first match is removed, and from then
    // on !found is false and keeps the rest. Of three waiting requests for an asset, one goes and
    // two stay.
    return !found && (found = request.ReqType == TRequestSerieType::rstAdjustment && request.bRequest &&
                              request.DataSerieID.AssetID == AssetID);
  });
  // With none waiting, the request has already left the queue and needs an unrequest.
  if (!found) m_DataClient.Requests().Send(AdjustmentRequest(AssetID, false));
}

// Clocks

void TDataManager::NotifyTimeZoneChange() {
  // The global is read when the closure runs, so a manager that is gone by then is simply skipped.
  m_DataClient.Call(WM_TIMEZONE_CHANGED, [] {
    if (TQuorvTimeZoneManager* const zones = g_TimeZoneManager) zones->NotifyChangeLocalTime();
  });
}

void TDataManager::NotifyResetCandleCloseTimer(std::vector<TDataSerieIdentifier> a_lstDataSerieID) {
  m_DataClient.Call(WM_RESET_DATASERIE_CANDLE_CLOSE_TIMER, [this, series = std::move(a_lstDataSerieID)] {
    m_DataClient.ResetCandleCloseTimers(series);
  });
}

// Replays

void TDataManager::AddReplayAsset(const TAssetIdentifier& AssetID, const TAssetIdentifier&,
                                  TDateTime dtReplay) {
  m_DataClient.Call(WM_ADD_ASSET_REPLAY, [=, this] { m_DataClient.AddReplayAsset(AssetID, dtReplay); });
}
void TDataManager::PrepareReplayAction(const TAssetIdentifier& a_AssetID) {
  // A pointer to a member function fits because std::function invokes it on the ICalcData it is
  // given.
  CallData(WM_PREPARE_REPLAY_ACTION, a_AssetID, &ICalcData::PrepareReplayAction);
}
void TDataManager::UpdateAllDataSeries(const TAssetIdentifier& a_AssetID) {
  CallData(WM_UPDATE_ALL_SERIES, a_AssetID, &ICalcData::UpdateDataSeries);
}
void TDataManager::RequestAllDataSeries(const TAssetIdentifier& a_AssetID, TDateTime a_dtStart,
                                        TDateTime a_dtEnd) {
  // The dates are captured by value and turned into quote identifiers only inside the task, so an
  // asset without series costs no conversion.
  CallData(WM_REQUEST_ALL_SERIES, a_AssetID, [=](ICalcData& data) {
    data.RequestDataSeries(TQuoteIdentifier::FromDate(a_dtStart), TQuoteIdentifier::FromDate(a_dtEnd));
  });
}

}  // namespace kestro
