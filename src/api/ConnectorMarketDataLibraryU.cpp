// The exports that a host follows the market with.
#include <stdexcept>
#include <string>
#include <utility>

#include "api/ConnectorCallbackManagerU.h"
#include "api/ExportFrameU.h"
#include "assets/DailyCloseU.h"
#include "core/HostTexts.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TextUtilsU.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/ConnectorRecords.h"
#include "records/ResultCodesU.h"
#include "reference/AgentManagerU.h"

namespace kestro {
namespace {

void RequireArgument(bool condition) {
  if (!condition) throw TResultCode{BX_INVALID_ARGS};
}

IDataFeedManager& RequireDataFeed() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) throw TResultCode{BX_NOT_INITIALIZED};
  return *dataFeed;
}

IDataLoader& RequireDataLoader() {
  IDataLoader* const loader = g_DataLoader;
  if (!loader) throw std::runtime_error("There was no accepted login yet");
  return *loader;
}

// Either text may be empty: the asset is then refused later on.
TAssetIdentifier TickerArgument(const char16_t* ticker, const char16_t* exchange) {
  RequireArgument(ticker && exchange && FitAssetID(ticker, exchange));
  return MakeAssetIDFromStrings(ticker, exchange);
}

// For requests, which need both texts.
TAssetIdentifier RequiredTickerArgument(const char16_t* ticker, const char16_t* exchange) {
  RequireArgument(ticker && *ticker && exchange && *exchange);
  return TickerArgument(ticker, exchange);
}

bool IsRefused(const TAssetIdentifier& asset) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return lumeran && !lumeran->IsAssetValid(asset);
}

struct TSubscriptionExport {
  std::string_view strName;
  THostSubject Subject;
  bool bLogs = true;
};

void RequireCallback(const TSubscriptionExport& self) {
  if (self.Subject == THostSubject::Adjusts && !g_ConnectorCallback.load()->GetHasAdjustHistoryCallback())
    throw TResultCode{BX_NOT_INITIALIZED};
}

int32_t Subscribe(const TSubscriptionExport& self, const char16_t* ticker, const char16_t* exchange,
                  std::string_view context = {}, TFailureReport report = LogExportFailure) {
  const std::string name = "ConnectorLibrary." + std::string(self.strName);
  return Export(
      context.empty() ? name : context,
      [&] {
        const TSessionLease session;
        RequireDataFeed();
        RequireCallback(self);
        TAssetIdentifier asset = TickerArgument(ticker, exchange);
        if (self.bLogs) LogDLL("T" + name + " : AssetID=" + asset.ToString());
        RequireDataLoader();
        if (IsRefused(asset)) {
          LogError(name + " : ERROR=Tried to subscribe to invalid ticker " + asset.ToString());
          return BX_INVALID_TICKER;
        }
        g_ConnectorCallback.load()->Subscribe(self.Subject, std::move(asset));
        return BX_OK;
      },
      report);
}

int32_t Unsubscribe(const TSubscriptionExport& self, const char16_t* ticker, const char16_t* exchange) {
  return Export("ConnectorLibrary." + std::string(self.strName), [&] {
    const TSessionLease session;
    RequireCallback(self);
    TAssetIdentifier asset = TickerArgument(ticker, exchange);
    RequireDataFeed();
    g_ConnectorCallback.load()->Unsubscribe(self.Subject, std::move(asset));
    return BX_OK;
  });
}

// Their trades are too many for longer histories.
bool HasShortHistory(const TAssetIdentifier& asset) {
  return asset.strTicker.starts_with("WIN") || asset.strTicker.starts_with("WDO");
}

DataSerieRequest HistoryRequest(TDataSerieIdentifier serie, const TQuoteIdentifier& begin,
                                const TQuoteIdentifier& end) {
  constexpr int32_t kTradesPerBatch = 102'400;
  DataSerieRequest request;
  request.DataSerieID = std::move(serie);
  request.qidBegin = begin;
  request.qidEnd = request.qidOriginalEnd = end;
  request.nCandles = kTradesPerBatch;
  request.nBatchesTotalProgress = AbsMillisecondsBetween(begin.dtDate, end.dtDate);
  request.lstBatches.emplace();
  request.bWaitOthers = true;
  return request;
}

using TAgentName = std::string (TAgentManager::*)(int32_t nAgentID) const;

const char16_t* AgentText(std::string_view name, TAgentName get, int32_t agent) {
  const char16_t* const text = Export<const char16_t*>(name, [&] {
    const TReadingLease session;
    const TAgentManager* const agents = g_AgentManager;
    return agents ? KeepForHost((agents->*get)(agent)) : nullptr;
  });
  return text ? text : u"Not_Initialized";
}

}  // namespace
}  // namespace kestro

using namespace kestro;

int32_t KCALL SubscribeTicker(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  const std::string context =
      "ConnectorLibrary.SubscribeTicker : Log= " + TextFromHost(pwcTicker) + " " + TextFromHost(pwcExchange);
  return Subscribe({"SubscribeTicker", THostSubject::Ticker}, pwcTicker, pwcExchange, context,
                   [](std::string_view where, const std::exception& error) {
                     LogError(std::string(where) + " ERROR=" + error.what());
                   });
}
int32_t KCALL UnsubscribeTicker(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Unsubscribe({"UnsubscribeTicker", THostSubject::Ticker}, pwcTicker, pwcExchange);
}

int32_t KCALL SubscribePriceBook(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Subscribe({"SubscribePriceBook", THostSubject::PriceBook}, pwcTicker, pwcExchange);
}
int32_t KCALL UnsubscribePriceBook(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Unsubscribe({"UnsubscribePriceBook", THostSubject::PriceBook}, pwcTicker, pwcExchange);
}

int32_t KCALL SubscribeOfferBook(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Subscribe({"SubscribeOfferBook", THostSubject::OfferBook}, pwcTicker, pwcExchange);
}
int32_t KCALL UnsubscribeOfferBook(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Unsubscribe({"UnsubscribeOfferBook", THostSubject::OfferBook}, pwcTicker, pwcExchange);
}

int32_t KCALL SubscribeAdjustHistory(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Subscribe({"SubscribeAdjustHistory", THostSubject::Adjusts, false}, pwcTicker, pwcExchange);
}
int32_t KCALL UnsubscribeAdjustHistory(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Unsubscribe({"UnsubscribeAdjustHistory", THostSubject::Adjusts}, pwcTicker, pwcExchange);
}

int32_t KCALL GetSerieHistory(const char16_t* pwcTicker, const char16_t* pwcExchange,
                              const char16_t* dtDateStart, const char16_t* dtDateEnd,
                              uint32_t nTradeNumberStart, uint32_t nTradeNumberEnd) {
  constexpr std::string_view kName = "TConnectorLibrary.GetSerieHistory";
  return Export(kName, [&] {
    const TSessionLease session;
    IDataFeedManager& dataFeed = RequireDataFeed();
    const TAssetIdentifier asset = RequiredTickerArgument(pwcTicker, pwcExchange);
    const auto moment = [](const char16_t* text, uint32_t number) {
      return TQuoteIdentifier{StrToDateTime(TextFromHost(text), FixedFormatSettings()), number};
    };
    try {
      const TQuoteIdentifier begin = moment(dtDateStart, nTradeNumberStart);
      const TQuoteIdentifier end = moment(dtDateEnd, nTradeNumberEnd);
      constexpr int64_t kShortHistoryDays = 10;
      const bool tooLong =
          HasShortHistory(asset) && WholeDaysBetween(begin.dtDate, end.dtDate) >= kShortHistoryDays;
      TDataSerieIdentifier serie = TDataSerieIdentifier::CreateTrade(asset);
      LogDLL(std::string(kName) + ": " + serie.ToString() + " Start=" + begin.ToString() +
             " End=" + end.ToString());
      RequireArgument(asset.nBolsa != '0' && !tooLong);
      dataFeed.RequestQuoteSerie(HistoryRequest(std::move(serie), begin, end));
    } catch (const std::exception& error) {
      LogError(std::string(kName) + " : Error=" + error.what());
      return BX_INVALID_ARGS;
    }
    return BX_OK;
  });
}

int32_t KCALL GetHistoryTrades(const char16_t* pwcTicker, const char16_t* pwcExchange,
                               const char16_t* dtDateStart, const char16_t* dtDateEnd) {
  return GetSerieHistory(pwcTicker, pwcExchange, dtDateStart, dtDateEnd, 0, 0);
}

int32_t KCALL RequestTickerInfo(const char16_t* pwcTicker, const char16_t* pwcExchange) {
  return Export("ConnectorLibrary.RequestTickerInfo", [&] {
    const TSessionLease session;
    TConnectorCallbackManager& callbacks = *g_ConnectorCallback.load();
    if (!callbacks.GetHasAssetListCallback()) throw TResultCode{BX_NOT_INITIALIZED};
    callbacks.AddWaitingInfoTicker(RequiredTickerArgument(pwcTicker, pwcExchange));
    return BX_OK;
  });
}

int32_t KCALL GetLastDailyClose(const char16_t* pwcTicker, const char16_t* pwcExchange, double* pClose,
                                int32_t bAdjusted) {
  return Export("ConnectorLibraryU.GetLastDailyClose", [&] {
    const TReadingLease session;
    RequireArgument(pClose);
    TAssetIdentifier asset = TickerArgument(pwcTicker, pwcExchange);
    RequireDataLoader();
    RequireArgument(IsValidTickerText(asset.strTicker, asset.nBolsa));
    if (const std::optional<TDailyClose> close = GetDailyClose(asset)) {
      *pClose = bAdjusted ? close->dAdjustedLastClose : close->dLastClose;
      return BX_OK;
    }
    if (IsRefused(asset)) return BX_INVALID_TICKER;
    g_ConnectorCallback.load()->KeepAsset(std::move(asset));
    return BX_WAITING_SERVER;
  });
}

const char16_t* KCALL GetAgentNameByID(int32_t nID) {
  return AgentText("ConnectorLibrary.GetAgentNameByID", &TAgentManager::GetCorretoraName, nID);
}
const char16_t* KCALL GetAgentShortNameByID(int32_t nID) {
  return AgentText("ConnectorLibrary.GetAgentShortNameByID", &TAgentManager::GetCorretoraShortname, nID);
}

int32_t KCALL GetServerClock(double* dtDate, int32_t* nYear, int32_t* nMonth, int32_t* nDay, int32_t* nHour,
                             int32_t* nMin, int32_t* nSec, int32_t* nMilisec) {
  return Export("ConnectorLibrary.GetServerClock", [&] {
    const TReadingLease session(TSessionState::Started);
    RequireArgument(dtDate && nYear && nMonth && nDay && nHour && nMin && nSec && nMilisec);
    *dtDate = GetSynchronizedNow(false);
    const SYSTEMTIME time = DateTimeToSystemTime(*dtDate);
    *nYear = time.wYear;
    *nMonth = time.wMonth;
    *nDay = time.wDay;
    *nHour = time.wHour;
    *nMin = time.wMinute;
    *nSec = time.wSecond;
    *nMilisec = time.wMilliseconds;
    return BX_OK;
  });
}

int32_t KCALL TranslateTrade(void* a_pTrade, TConnectorTrade* a_Trade) {
  const int32_t result = Export("ConnectorMarketDataLibraryU.TranslateTrade", [&] {
    const TReadingLease session;
    RequireArgument(a_pTrade && a_Trade);
    if (a_Trade->Version != 0) return BX_VERSION_NOT_SUPPORTED;
    const auto& trade = *static_cast<const IntraSignal*>(a_pTrade);
    a_Trade->TradeDate = DateTimeToSystemTime(trade.dtDate);
    a_Trade->TradeNumber = trade.nTradeNumber;
    a_Trade->Price = trade.dPrice;
    a_Trade->Quantity = trade.nQtd;
    a_Trade->Volume = trade.sVol;
    a_Trade->BuyAgent = trade.nBuyAgent;
    a_Trade->SellAgent = trade.nSellAgent;
    a_Trade->TradeType = static_cast<uint8_t>(trade.TradeType);
    return BX_OK;
  });
  if (result != BX_OK)
    LogDLL("ConnectorMarketDataLibraryU.TranslateTrade: Result=" + std::string(GetResultCodeName(result)));
  return result;
}
