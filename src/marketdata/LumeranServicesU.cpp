// What a market-data server answers beside its streams: agent trades, ranks of volatilities, price bands,
// days that can be replayed and prices of a moment.
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "calc/IPlayerTradeManager.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranClientRTProcessorU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "records/NoticeRecords.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// For the log only. The assets are listed from last to first, so A, B, C reads as C, B, A.
std::string DaysText(const DaysRequestRec& request) {
  std::string text = " Count=" + std::to_string(request.arrAssetID.size()) +
                     " Date=" + DateToLogString(request.dtDate) +
                     " Interval=" + DaysRequestIntervalToString(request.driInterval);
  for (auto asset = request.arrAssetID.rbegin(); asset != request.arrAssetID.rend(); ++asset)
    text += " AssetID=" + asset->ToString();
  return text;
}

// Identifies a price by ticker, exchange and time in milliseconds. Request and answer must give
// the same text, or the answer does not find when it was asked for; two moments one second apart
// differ by 1000.
std::string MomentKey(const TReqAssetPrice& request) {
  return request.strTicker + ExchangeToStr(request.nBolsa) + std::to_string(DateTimeToMs(request.dtDate));
}

}  // namespace

// Decodes one agent trade and hands it to the player trade manager. A short frame is only dropped,
// but a whole frame with an impossible date or price closes the connection, so the check for
// failure has to come first.
void TLumeranClientRTProcessor::ProcessNewAgentTrade(TProtocolFieldDecoder& decoder) {
  TPlayerTrade trade{.AssetID = {.strTicker = decoder.GetStringFromBuffer()}};
  trade.AssetID.nBolsa = decoder.GetByteFromBuffer();
  int64_t date = 0;
  trade.qidQuoteID.dtDate = decoder.GetDateFromBuffer(0, date);
  // The wire carries 64 bits and the low 32 are kept: 4294967301 becomes 5.
  trade.qidQuoteID.nQuoteNumber = static_cast<uint32_t>(decoder.GetInt64FromBuffer());
  trade.dPrice = decoder.GetDoubleFromBuffer();
  trade.nQtd = decoder.GetInt64FromBuffer();
  trade.sVol = decoder.GetDoubleFromBuffer();
  trade.nBuyAgent = decoder.GetIntegerFromBuffer();
  trade.nSellAgent = decoder.GetIntegerFromBuffer();
  trade.TradeType = static_cast<TTradeType>(decoder.GetByteFromBuffer());
  if (decoder.Failed()) return;
  if (!CheckSignalValidity(trade.qidQuoteID.dtDate, trade.dPrice)) {
    CloseOnBadSignal(TCloseReasonType::crProcessNewAgentTrade,
                     "TLumeranClientRTProcessor.ProcessNewAgentTrade : ERROR : Currupted Signal");
    return;
  }
  ICalcDaemon* const calc = g_CalcDaemonIntf;
  IPlayerTradeManager* const manager = calc ? calc->GetPlayerTradeManager() : nullptr;
  // Without the calculation daemon or its manager there is nobody to take the trade, and it is
  // dropped without a log.
  if (!manager) return;
  // From here on the trade carries the client's own name for the asset instead of the server's.
  trade.AssetID = FromServerAsset(trade.AssetID);
  manager->AddNewPlayerTrade(std::move(trade));
}

// Ranks of implied volatilities, and price bands

void TLumeranClientRTProcessor::ProcessIVService(TProtocolFieldDecoder& decoder) {
  // The first byte of the message tells the three kinds apart. Signals and updates share their
  // leading fields and are read together below; history has a layout of its own, and other values
  // are ignored.
  enum { Signal = 2, Update = 3, History = 4 };
  const uint8_t kind = decoder.GetByteFromBuffer();
  if (kind == History) return ProcessIVRankHistoryResponse(decoder);
  if (kind != Signal && kind != Update) return;
  TIVRankSignal signal;
  signal.stType = static_cast<TIVRankSubscribeType>(decoder.GetByteFromBuffer());
  signal.AssetID.strTicker = decoder.GetStringFromBuffer();
  signal.AssetID.nBolsa = decoder.GetByteFromBuffer();
  int64_t date = 0;
  // The date is on the wire only for this type. Reading it for another would take bytes of the
  // text or value that follows. Otherwise dtMaturity keeps its default, which then also goes into
  // the key.
  if (signal.stType == TIVRankSubscribeType::stMaturity)
    signal.dtMaturity = decoder.GetDateFromBuffer(0, date);
  if (kind == Signal) {
    signal.strMsg = decoder.GetStringFromBuffer();
  } else {
    signal.dValue = decoder.GetDoubleFromBuffer();
  }
  if (decoder.Failed()) return;

  TLumeranProtocolAsset* const asset = FindProtocolAsset(signal.AssetID);
  // A signal needs an asset known to this connection. An update goes on to the data manager
  // without one, but is not logged.
  if (kind == Signal && !asset) return;
  const TIVRankKey key = TIVRankKey::Create(signal.stType, signal.dtMaturity);
  if (kind == Update && asset && !asset->m_hshIVRankLogged.contains(key)) {
    Log("TLumeranClientRTProcessor.ProcessIVRankUpdate: " + signal.AssetID.ToString() +
        " | Type=" + IVRankSubscribeTypeToString(signal.stType) +
        " Maturity=" + DateToLogString(signal.dtMaturity) + " Value=" + FloatToStr(signal.dValue));
    // Zero does not count as a first value, so logging goes on until a real one arrives. The
    // values 0, 0, 12.5 and 13 give three log lines, and 13 passes without one.
    if (signal.dValue != 0) asset->m_hshIVRankLogged.insert(key);
  }
  IDataManager* const dataManager = g_DataManager;
  if (!dataManager) return TExceptionObject::SilentException(this, "g_DataManager = nil");
  dataManager->Add(std::move(signal));
}

// Collects a history that comes in several packets. The ID leads to the entry that
// RequestHistoryIVRank made, each packet adds its items there, and the one marked as last posts
// the whole to the main window and ends the request.
void TLumeranClientRTProcessor::ProcessIVRankHistoryResponse(TProtocolFieldDecoder& decoder) {
  const std::string method = "TLumeranClientRTProcessor.ProcessIVRankHistoryResponse: ";
  const int64_t id = decoder.GetInt64FromBuffer();
  // Not used, but it must be read to reach the flag and the count.
  decoder.GetSimpleWordFromBuffer();
  const bool last = decoder.GetByteFromBuffer();
  const uint16_t count = decoder.GetSimpleWordFromBuffer();
  const auto pending = m_PendingIVRankHistories.find(id);
  if (pending == m_PendingIVRankHistories.end())
    return Log(method + "Not Found RequestID=" + std::to_string(id));
  // Both are references into the map entry, so they hold only until it is erased at the end.
  const TIVRankRequest& request = pending->second.Request;
  std::vector<TIVRankHistoricItem>& items = pending->second.lstItems;
  for (uint16_t index = 0; index < count; ++index) {
    const TDateTime date = decoder.GetDateTimeFromBuffer();
    const double close = decoder.GetDoubleFromBuffer();
    // Checked for each item, so a count larger than the packet holds cannot add made-up items.
    if (decoder.Failed()) return;
    items.push_back({date, close});
  }
  if (!last) return;
  std::string text = "LastPacket RequestID=" + std::to_string(id) + " nCount=" + std::to_string(items.size());
  if (!items.empty()) {
    text += " FirstDateRecive= " + DateTimeToStr(items.front().dtDate) +
            " LastDateRecive= " + DateTimeToStr(items.back().dtDate);
  }
  Log(method + text + " Request=" + IVRankRequestText(request));
  // The items are moved out, so the log text with their count and dates has to be built before
  // this. The request is still read here, which is why the entry is erased only afterwards.
  SafePostMessage(g_MainWindowHandle, WM_NOTIFY_HISTORIC_IVRANK,
                  std::make_unique<TIVRankHistoric>(
                      TIVRankHistoric{request.AssetID, request.dtStart, request.dtEnd, std::move(items)}));
  m_PendingIVRankHistories.erase(pending);
}

std::string TLumeranClientRTProcessor::IVRankRequestText(const TIVRankRequest& request) {
  return "AssetID=" + request.AssetID.ToString() + " Subscribe=" + BoolToText(request.bSubscribe) +
         " Type=" + IVRankSubscribeTypeToString(request.stType) +
         " Maturity=" + DateToLogString(request.dtMaturity) + " Start=" + DateToLogString(request.dtStart) +
         " End=" + DateToLogString(request.dtEnd);
}

void TLumeranClientRTProcessor::RequestHistoryIVRank(const TIVRankRequest& Request) {
  const std::string text = IVRankRequestText(Request);
  const std::string method = "TLumeranClientProcessor.RequestHistoryIVRank ";
  // A request that cannot be sent is only logged, not kept for the next login, so the caller has
  // to ask again.
  if (!CanSendMessage())
    return Log(method + ": CanSendMessage : " + text + " Logged=" + BoolToText(m_bLogged));
  const auto isSame = [&](const auto& pending) {
    return TIVRankRequest::SameAssetAndPeriod(pending.second.Request, Request);
  };
  // While one history is on its way, the same asset and period are not asked for twice.
  if (std::ranges::any_of(m_PendingIVRankHistories, isSame))
    return Log(method + "Already Requested :" + text);
  const int64_t id = NextSequenceNumber();
  // Stored before the frame is sent, so that the answer finds its entry. The items start empty and
  // are filled packet by packet.
  m_PendingIVRankHistories[id] = {Request, {}};
  SendMessageToServer(lumeran::IVRankHistory(id, Request));
  Log(method + "Send :" + text);
}

// Days that can be replayed

void TLumeranClientRTProcessor::DaysRequest(const DaysRequestRec& Days) {
  // Built first, because the old request it describes is cleared or overwritten below.
  std::string text = m_PendigReplayDays ? " Old=" + DaysText(*m_PendigReplayDays) : std::string();
  text += " New=" + DaysText(Days);
  if (CanSendMessage()) {
    // One message goes out for each asset, as the frame has room for a single ticker. An older
    // request that was waiting is dropped, since this one takes its place.
    for (const TAssetIdentifier& asset : Days.arrAssetID) RequestReplayDays(asset, Days);
    m_PendigReplayDays.reset();
  } else {
    // Only the newest request is kept: if two come before the login, RenewDaysRequest sends just
    // the second.
    m_PendigReplayDays = Days;
    text += " CanSendMessage=False";
  }
  Log("TLumeranClientRTProcessor.DaysRequest: " + text);
}

void TLumeranClientRTProcessor::RenewDaysRequest() {
  if (!m_PendigReplayDays) return;
  // A copy is needed because DaysRequest resets or assigns m_PendigReplayDays, and a reference
  // into it would change or end during the call. If sending is still not possible, the request is
  // simply stored again.
  const DaysRequestRec pending = *m_PendigReplayDays;
  Log("TLumeranClientRTProcessor.StartDataRequest - ReplayDays: " + DaysText(pending));
  DaysRequest(pending);
}

void TLumeranClientRTProcessor::RequestReplayDays(const TAssetIdentifier& asset, const DaysRequestRec& days) {
  constexpr uint32_t kRed = 255;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // Days are asked for on the replay exchange that belongs to the asset's own. Without an exchange
  // manager the asset's exchange is used, but only for the texts, since the test below then fails
  // and the user gets the error popup.
  const uint8_t replay = exchanges ? exchanges->GetReplayExchange(asset.nBolsa) : asset.nBolsa;
  const std::string text =
      asset.ToString() + " Bolsa: " + ExchangeToStr(replay) + " " + FormatDateTime("mmm/yyyy", days.dtDate);
  if (exchanges && exchanges->IsReplay(replay)) {
    SendRequest(lumeran::ReplayDays({asset.strTicker, replay, 0}, days.dtDate, days.driInterval));
    // One start time serves all requests. With three assets sent in a row, the delay logged for
    // each answer counts from the third.
    m_nRequestDelay = HighResNowNs();
    return LogRequestTime("TLumeranClientRTProcessor.DaysRequest: Sent " + text);
  }
  const auto translated = [](std::string_view key) { return TTranslator::Translate("TranslateUtilsU", key); };
  SafePostMessage(g_MainWindowHandle, WM_NEW_POPUP,
                  std::make_unique<GenericPopUp>(GenericPopUp{.strTitle = translated("InvalidReplayTitle"),
                                                              .strMessage = translated("InvalidReplayBody"),
                                                              .clColor = kRed,
                                                              .ntNotification = TNotificationType::ntError}));
  LogError("TLumeranClientRTProcessor.DaysRequest: Fail " + text);
}

// Logs how long the server took and passes the days to the replay manager. The answer names no
// asset, only the interval and the date, and a frame that ends too early is dropped.
void TLumeranClientRTProcessor::ProcessDaysRequest(TProtocolFieldDecoder& decoder) {
  DaysRequestResultRec result{.nResult = decoder.GetIntegerFromBuffer()};
  result.drInterval = static_cast<TDaysRequestInterval>(decoder.GetByteFromBuffer());
  int64_t date = 0;
  result.dtDate = decoder.GetDateFromBuffer(0, date);
  if (decoder.Failed()) return;
  LogRequestTime(Format("TLumeranClientRTProcessor.ProcessDaysRequest: R:%d Interval:%d Date:%s",
                        result.nResult, result.drInterval, FormatDateTime("mmm/yyyy", result.dtDate)),
                 HighResNowNs() - m_nRequestDelay);
  SafePostMessage(g_ReplayManagerHandle, WM_REPLAY_AVAILABLE_RESULT,
                  std::make_unique<DaysRequestResultRec>(result));
}

// Prices of a moment

void TLumeranClientRTProcessor::RequestAssetMomentPrice(const TReqAssetPrice& Request) {
  const std::string key = MomentKey(Request);
  // A price with a key already in the map is not asked for again. The key is added only after
  // sending, so a request refused here for want of a connection can be repeated later.
  if (m_dctPendingAssetMomentPrice.contains(key) || !CanSendMessage()) return;
  SendRequest(lumeran::MomentPrice(Request));
  m_dctPendingAssetMomentPrice[key] = HighResNowNs();
  Log("TLumeranClientRTProcessor.RequestAssetMomentPrice: Ticker: " + Request.strTicker +
      " Bolsa: " + ExchangeToStr(Request.nBolsa) + " Date: " + DateToLogString(Request.dtDate));
}

void TLumeranClientRTProcessor::ProcessAssetMomentPrice(TProtocolFieldDecoder& decoder) {
  // The server writes -999.99 where it has no price. Comparing rounded hundredths avoids an exact
  // test on a fraction that a double cannot hold: -999.99 becomes -99999 and matches, while
  // -999.98 becomes -99998 and stays a price.
  constexpr double kNoPrice = -99'999;  // in hundredths
  TAssetMomentPrice price;
  price.strTicker = decoder.GetStringFromBuffer();
  price.nBolsa = decoder.GetByteFromBuffer();
  price.dtDate = decoder.GetDateTimeFromBuffer();
  price.dPrice = decoder.GetDoubleFromBuffer();
  if (decoder.Failed()) return;
  // Receivers have to test for minus infinity before they calculate with the price.
  if (std::round(price.dPrice * 100) == kNoPrice) price.dPrice = -std::numeric_limits<double>::infinity();
  // The entry only supplies the time for the log. An answer that was not asked for under this key
  // is still posted below.
  if (const auto sent = m_dctPendingAssetMomentPrice.find(MomentKey(price));
      sent != m_dctPendingAssetMomentPrice.end()) {
    LogServerDownload("TLumeranClientRTProcessor.ProcessAssetMomentPrice: Ticker: " + price.strTicker +
                          " Bolsa: " + ExchangeToStr(price.nBolsa) +
                          " Date: " + DateToLogString(price.dtDate) + " Price: " + FloatToStr(price.dPrice),
                      HighResNowNs() - sent->second);
  }
  SafePostMessage(g_hCurrencyConverterWnd, WM_ASSET_MOMENT_PRICE_RESULT,
                  std::make_unique<TAssetMomentPrice>(std::move(price)));
}

}  // namespace kestro
