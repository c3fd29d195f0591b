// What reaches the host's callbacks, and with which values.
#include <algorithm>
#include <span>
#include <string>

#include "api/BookArraysU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/HostCallU.h"
#include "assets/AssetU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "platform/Clock.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

// The most offers of one side in a single call; a longer full book goes out in several.
constexpr size_t kOfferBookChunkSize = 610;
// The second version of the adjustment callback gets this as its last value in every call.
constexpr double kNoMultiplier = -9999;

// The numbers 1 and 0, not the characters for them.
char16_t HostFlag(bool value) { return value ? 1 : 0; }
// Keeps the low 32 bits, so large values wrap: 3,000,000,000 becomes -1,294,967,296. The second
// versions of the book callbacks get the full quantity instead.
int32_t Low32(int64_t value) { return static_cast<int32_t>(value); }

// The order of trades: by time, then by number.
std::weak_ordering Compare(const IntraSignal& a, const IntraSignal& b) {
  // Trades with equal time and number are equivalent here even if their prices differ.
  return TQuoteIdentifier{a.dtDate, a.nTradeNumber} <=> TQuoteIdentifier{b.dtDate, b.nTradeNumber};
}

}  // namespace

// Trades

void TConnectorCallbackManager::ProcessTrade(const TRealtimeTrade& signal) {
  // Tells one live trade to up to three callbacks and then keeps it for comparison with the next.
  // The pointer is not const because isWanted() looks the asset up again.
  TDLLAssetRegister* asset = m_dctAssets.Find(signal.pAssetID);
  if (!asset || !asset->IsActive(THostSubject::Ticker)) return;
  // Each callback may end the subscription.
  const auto isWanted = [&] {
    // The count spares the lookup in the usual case. Once requests have been done, the old pointer
    // may no longer be valid, so asset is replaced before anyone uses it.
    if (!HasHostRequests()) return true;
    DoHostRequests();
    asset = m_dctAssets.Find(signal.pAssetID);
    return asset && asset->IsActive(THostSubject::Ticker);
  };
  const IntraSignal& trade = signal.Trade;
  // This refers into the register entry, which may go after a callback; edit and newPrice are
  // therefore worked out before the first call, and last is not read later.
  const std::optional<IntraSignal>& last = asset->m_LastTrade;
  const auto order = last ? Compare(trade, *last) : std::weak_ordering::greater;
  // Say the last trade was number 10 at 25.00. Number 11 at 25.10 is a new price; number 9 of the
  // same time is an edit and no new price; number 10 again is neither. A first trade counts as a
  // new price and not as an edit.
  const bool edit = order < 0;
  const bool newPrice = !last || (order > 0 && trade.dPrice != last->dPrice);

  if (const auto callback = m_TradeCallback.load()) {
    CallHost("TConnectorCallbackManager.InvokeTradeCallback", callback, TAssetIDRec(asset->m_HostID),
             m_DateText.Of(trade.dtDate), trade.nTradeNumber, trade.dPrice, trade.sVol, Low32(trade.nQtd),
             trade.nBuyAgent, trade.nSellAgent, static_cast<int32_t>(trade.TradeType), HostFlag(edit));
    if (!isWanted()) return;
  }
  // The host gets a pointer to the queued trade itself, good only during the call; the cast just
  // fits the callback's type.
  CallHost("TConnectorCallbackManager.InvokeTradeCallbackV2", m_TradeCallbackV2.load(),
           TConnectorAssetIdentifier(asset->m_HostID), const_cast<IntraSignal*>(&trade), uint32_t{edit});
  if (!isWanted()) return;
  const auto changeCotation = m_ChangeCotation.load();
  if (changeCotation && newPrice) {
    CallHost("TConnectorCallbackManager.InvokeChangeCotation", changeCotation, TAssetIDRec(asset->m_HostID),
             m_DateText.Of(trade.dtDate), trade.nTradeNumber, trade.dPrice);
    if (!isWanted()) return;
  }
  // Reached only while the subscription lasts; the returns above keep this from writing through a
  // pointer to an entry that has gone.
  asset->m_LastTrade = trade;
}

// What is old comes bit by bit, whenever there are no news.
void TConnectorCallbackManager::TellHistories() {
  // Half a millisecond for each message, after which the window's other messages get their turn.
  constexpr int64_t kBriefly = 500'000;  // ns
  const int64_t end = platform::MonotonicNanoseconds() + kBriefly;
  do {
    // A history begun in an earlier message goes on before anything new is taken from the queue,
    // so histories do not mix.
    if (m_History) {
      if (!TellSome(*m_History, end)) m_History.reset();
      // In a do loop this jumps to the time check below, not past it.
      continue;
    }
    auto next = m_Queues->m_mhQuoteHistory.Get();
    // Nothing is left, so no message is posted; the next Send() brings one.
    if (!next) return;
    if (auto* const history = std::get_if<DataSerieHistorySignal>(&*next)) {
      m_History.emplace(std::move(*history));
    } else {
      InvokeProgress(std::get<TDataSerieProgress>(*next));
    }
  } while (platform::MonotonicNanoseconds() < end);
  // Time is up and something may remain. Without this message a history told in part would wait
  // until a producer sends again.
  SafePostMessage(m_hwdHandle->Id(), platform::Message{.id = WM_CONNECTOR_QUOTE_HISTORY, .canWait = true});
}

// Reads one trade ahead, because a trade can be marked as the last only when nothing follows it.
// For A, B, C: A is kept; reading B tells A; reading C tells B; reading the end tells C as the
// last. True means that time ran out and the caller must keep the history.
bool TConnectorCallbackManager::TellSome(DataSerieHistorySignal& history, int64_t end) {
  constexpr int kAtOnce = 16;  // before the time is looked at
  const TDataSerieIdentifier& serie = history.Request.DataSerieID;
  const THostAssetID asset(serie.AssetID);
  // A series of another kind skips the loop, and InvokeProgress() then tells nothing for it. An
  // empty trade series tells no trade, only the progress of 100.
  for (int count = 1; serie.IsTradeSerie(); ++count) {
    const IntraSignal* next = nullptr;
    const bool isRead = CallReported(nullptr, "TConnectorCallbackManager.TellSome : ", [&] {
      next = static_cast<const IntraSignal*>(history.TakeNext());
    });
    // If reading failed, the kept trade is still told, but without the mark of the last one.
    if (m_OldTrade) InvokeHistory(asset, *m_OldTrade, isRead && !next);
    m_OldTrade.reset();
    if (!isRead) return false;  // has no end, so that no host takes it for whole
    if (!next) break;
    // A copy in a member, so that it survives a return for lack of time; the next call tells it
    // first.
    m_OldTrade = *next;
    // Counting starts at 1, so the clock is first read after the 16th trade. Each call thus moves
    // on by at least that many, if there are so many, even when the time is already over.
    if (count % kAtOnce == 0 && platform::MonotonicNanoseconds() >= end) return true;
  }
  InvokeProgress({serie, 100});
  return false;
}

void TConnectorCallbackManager::InvokeHistory(const THostAssetID& asset, const IntraSignal& trade,
                                              bool bIsLast) {
  // Differs from the 1 that ProcessTrade() sends for an edit. Only the second version has this
  // flag; the first gives the host no sign of the end.
  constexpr uint32_t kLastOfHistory = 2;
  if (const auto callback = m_HistoryTradeCallback.load()) {
    CallHost("TConnectorCallbackManager.InvokeHistoryTradeCallback", callback, TAssetIDRec(asset),
             m_DateText.Of(trade.dtDate), trade.nTradeNumber, trade.dPrice, trade.sVol, Low32(trade.nQtd),
             trade.nBuyAgent, trade.nSellAgent, static_cast<int32_t>(trade.TradeType));
  }
  CallHost("TConnectorCallbackManager.InvokeHistoryTradeCallbackV2", m_HistoryTradeCallbackV2.load(),
           TConnectorAssetIdentifier(asset), const_cast<IntraSignal*>(&trade), bIsLast ? kLastOfHistory : 0u);
}

void TConnectorCallbackManager::InvokeProgress(const TDataSerieProgress& progress) {
  // The host hears of progress for trade series only, whoever sent it.
  if (!progress.DataSerieID.IsTradeSerie()) return;
  const THostAssetID asset(progress.DataSerieID.AssetID);
  CallHost("TConnectorCallbackManager.InvokeSerieProgress", m_SerieProgressCallback.load(),
           TAssetIDRec(asset), progress.nProgress);
}

void TConnectorCallbackManager::InvokeInvalidTickerCallback(const TRefusedTicker& refused) {
  // The library asks for assets of its own accord, too: the host hears of them what a server has decided.
  if (refused.bInformation) {
    // Erasing also ends the wait, so one request gets at most one answer, either this refusal or
    // the information in UpdateTickerInfoChange().
    if (m_lstWaitingInfoTicker.erase(refused.AssetID) == 0) return;
  } else {
    // Noted even when the host does not hold the asset, hence before the return below.
    if (refused.bNoRoom) m_lstNoRoom.insert(refused.AssetID);
    TDLLAssetRegister* const wanted = m_dctAssets.Find(refused.AssetID);
    // After this line a refusal with bNoRoom always has a wanted asset, which the block below
    // relies on. An asset that is not held is still reported when neither flag is set.
    if (!wanted && (refused.bNoRoom || refused.bNoServer)) return;
    if (wanted) wanted->m_bRefused = true;
    if (refused.bNoRoom) {  // a ticker comes whole or not at all
      if (!wanted->IsActive(THostSubject::Ticker)) return;
      // A refusal that comes back leaves the subscription in place; the host is told in both
      // cases.
      if (!refused.bComesBack) Remove(THostSubject::Ticker, refused.AssetID);
    }
  }
  // Made from the refusal and not from wanted, whose entry Remove() may just have changed.
  const THostAssetID asset(refused.AssetID);
  CallHost("TConnectorCallbackManager.InvokeInvalidTickerCallback", m_InvalidTickerCallback.load(),
           TConnectorAssetIdentifier(asset));
}

// Books

void TConnectorCallbackManager::InvokeOfferBook(BookOfferUpdateSignal& update) {
  // Values without their flag are set to zero, so the host never sees what happened to be in them.
  if (!update.bHasOfferID) update.nOfferID = 0;
  if (!update.bHasQtd) update.nQtd = 0;
  if (!update.bHasPrice) update.dPrice = 0;
  if (!update.bHasAgent) update.nAgent = 0;
  // A full book concerns both sides, so the host gets a fixed value here.
  if (update.Action == TActionType::atFullBook) update.Side = TBookSide::Buy;
  const char16_t* const date =
      m_DateText.Of(update.bHasDate ? update.dtDate : std::numeric_limits<double>::quiet_NaN());

  // One call with the offers of both sides from `start` on.
  const auto call = [&](std::string_view where, auto callback, auto quantity, TBookArrayVersion version,
                        size_t start) {
    // Null for a side without offers or one already passed. A side that ends exactly at start
    // yields an array of no offers, marked as the end. With 1300 buy and 610 sell offers, the buy
    // side goes out as 610, 610 and 80, the sell side as 610, none and null.
    const auto side = [&](const std::vector<BookOffer>& offers) -> TBookArray {
      if (offers.empty() || start > offers.size()) return nullptr;
      const size_t count = std::min(kOfferBookChunkSize, offers.size() - start);
      return MakeOfferArray(std::span(offers).subspan(start, count),
                            start + kOfferBookChunkSize >= offers.size(), version);
    };
    // Checked for each call, since the one before may have ended the subscription. Without a
    // callback, no arrays are built.
    const TDLLAssetRegister* const asset =
        callback ? FindWanted(THostSubject::OfferBook, update.AssetID) : nullptr;
    if (!asset) return;
    TBookArray sell = side(update.lstSell), buy = side(update.lstBuy);
    // With release() the arrays pass to the host; they are not freed here after the call.
    CallHost(where, callback, TAssetIDRec(asset->m_HostID), static_cast<int32_t>(update.Action),
             update.nPosition, static_cast<int32_t>(update.Side), quantity,
             static_cast<int32_t>(update.nAgent), update.nOfferID, update.dPrice, HostFlag(update.bHasPrice),
             HostFlag(update.bHasQtd), HostFlag(update.bHasDate), HostFlag(update.bHasOfferID),
             HostFlag(update.bHasAgent), date, sell.release(), buy.release());
  };
  size_t start = 0;
  // Runs at least once, because an update of a single offer has empty lists and must still be
  // told. The longer side decides the number of rounds, and both versions get the same chunk
  // before the next begins.
  do {
    call("TConnectorCallbackManager.InvokeOfferBookCallback", m_OfferBookCallback.load(), Low32(update.nQtd),
         TBookArrayVersion::V1, start);
    call("TConnectorCallbackManager.InvokeOfferBookCallbackV2", m_OfferBookCallbackV2.load(), update.nQtd,
         TBookArrayVersion::V2, start);
    start += kOfferBookChunkSize;
  } while (start < std::max(update.lstBuy.size(), update.lstSell.size()));
}

void TConnectorCallbackManager::InvokePriceBook(const BookPriceDepthUpdateSignal& update) {
  // The types of quantity and count are left open: the first version takes 32 bits, the second the
  // full values. Unlike the offer book, all prices go out in one call.
  const auto call = [&](std::string_view where, auto callback, auto quantity, auto count,
                        TBookArrayVersion version) {
    const TDLLAssetRegister* const asset =
        callback ? FindWanted(THostSubject::PriceBook, update.AssetID) : nullptr;
    if (!asset) return;
    TBookArray sell = MakePriceArray(update.lstSell, version);
    TBookArray buy = MakePriceArray(update.lstBuy, version);
    CallHost(where, callback, TAssetIDRec(asset->m_HostID), static_cast<int32_t>(update.Action),
             update.nPosition, static_cast<int32_t>(update.Side), quantity, count, update.dPrice,
             sell.release(), buy.release());
  };
  call("TConnectorCallbackManager.InvokePriceBookCallback", m_PriceBookCallback.load(), Low32(update.nQtd),
       Low32(update.nCount), TBookArrayVersion::V1);
  call("TConnectorCallbackManager.InvokePriceBookCallbackV2", m_PriceBookCallbackV2.load(), update.nQtd,
       update.nCount, TBookArrayVersion::V2);
}

// Reference data

// Once for a subscription: a host applies each event as it hears of it. More answers can come when the
// subscription was renewed, or when the library has asked for itself.
void TConnectorCallbackManager::InvokeAdjustHistory(const AdjustMessageResultRec& adjustments) {
  TDLLAssetRegister* const asset = m_dctAssets.Find(adjustments.AssetID);
  // The flag is cleared last, and only for an active subscription, so an answer that is not wanted
  // does not use it up.
  if (!asset || !asset->IsActive(THostSubject::Adjusts) || !std::exchange(asset->m_bWaitsForAdjusts, false))
    return;
  for (const TAdjustmentRec& adjustment : adjustments.lstAdjusts) {
    // Looked up for each adjustment. If the host renews the subscription at the second of five,
    // the flag is set again; the other three are dropped here, and the new answer tells them all
    // from the start.
    const TDLLAssetRegister* const wanted = FindWanted(THostSubject::Adjusts, adjustments.AssetID);
    if (!wanted || wanted->m_bWaitsForAdjusts) return;  // the last callback has ended or renewed it
    InvokeAdjustHistory(wanted->m_HostID, adjustment);
  }
}

void TConnectorCallbackManager::InvokeAdjustHistory(const THostAssetID& asset,
                                                    const TAdjustmentRec& adjustment) {
  const std::u16string type = Utf16FromText(AdjustTypeToString(adjustment.atTipo));
  const std::u16string remark = Utf16FromText(adjustment.strObserv);
  // One object for each date, because the three texts have to exist side by side during a call.
  THostDateText adjusted, decided, paid;
  const auto call = [&](std::string_view where, auto callback, auto... last) {
    CallHost(where, callback, TAssetIDRec(asset), adjustment.dValue, type.c_str(), remark.c_str(),
             adjusted.Of(adjustment.dtAjuste), decided.Of(adjustment.dtDeliber),
             paid.Of(adjustment.dtPagamento), last...);
  };
  call("TConnectorCallbackManager.InvokeAdjustHistoryCallback", m_AdjustHistoryCallback.load(),
       int32_t{adjustment.bAfetaPreco});
  // Bit 0 is bAfetaPreco and bit 1 is bSoma: with both set the host gets 3, with bSoma alone 2.
  call("TConnectorCallbackManager.InvokeAdjustHistoryCallbackV2", m_AdjustHistoryCallbackV2.load(),
       uint32_t{adjustment.bAfetaPreco} + 2 * uint32_t{adjustment.bSoma}, kNoMultiplier);
}

void TConnectorCallbackManager::UpdateTickerInfoChange(const TNewTickerInfo& info) {
  // This applies to a subscribed ticker whether or not the host waits for its information. The
  // lookup also does waiting requests first, so one just made by AddWaitingInfoTicker() counts
  // below.
  if (const TDLLAssetRegister* const watched = FindWanted(THostSubject::Ticker, info.AssetID))
    ExpectOrders(*watched->m_Asset);
  // Later changes of the same asset end here until the host asks again.
  if (m_lstWaitingInfoTicker.erase(info.AssetID) == 0) return;
  const THostAssetID asset(info.AssetID);
  const std::u16string name = Utf16FromText(info.strNiceName);
  const auto callInfo = [&](std::string_view where, auto callback, auto... last) {
    // The converted texts are temporaries that live until CallHost() returns, so their pointers
    // are good only during the call.
    CallHost(where, callback, TAssetIDRec(asset), name.c_str(), Utf16FromText(info.strDescription).c_str(),
             Low32(info.nMinOrderQtd), Low32(info.nMaxOrderQtd), Low32(info.nLote),
             static_cast<int32_t>(info.stSecurityType), static_cast<int32_t>(info.ssSecuritySubType),
             info.sMinPriceIncrement, info.sContractMultiplier, m_DateText.Of(info.dtValidity),
             Utf16FromText(info.strISINCode).c_str(), last...);
  };
  callInfo("TConnectorCallbackManager.InvokeAssetListInfoCallback", m_AssetListInfoCallback.load());
  callInfo("TConnectorCallbackManager.InvokeAssetListInfoCallbackV2", m_AssetListInfoCallbackV2.load(),
           Utf16FromText(info.strSetor).c_str(), Utf16FromText(info.strSubSetor).c_str(),
           Utf16FromText(info.strSegmento).c_str());
  CallHost("TConnectorCallbackManager.InvokeAssetListCallback", m_AssetListCallback.load(),
           TAssetIDRec(asset), name.c_str());
}

// The live quote of a subscribed ticker

// What is known of an asset that was held before the host subscribed to it.
void TConnectorCallbackManager::TellQuote(const TAssetIdentifier& AssetID) {
  // A plain lookup is enough, as DrainQueue() has done the requests just before this.
  const TDLLAssetRegister* asset = FindActive(THostSubject::Ticker, AssetID);
  if (!asset) return;
  TAssetQuote& quote = asset->m_Asset->GetQuote();
  // The three handlers check the subscription themselves, so a callback that ends it silences the
  // rest. A state of none, a price of 0 or a date of 0 means that there is nothing to tell.
  if (quote.TickerState() != TTickerState::tsStateNone) AssetStateChange(quote, quote.TickerState());
  if (quote.GetTheoreticalPrice() != 0) AssetTheoreticalChange(quote);
  if (quote.Day().dtDate != 0 && quote.IsFresh()) AssetCotationChange(quote);
  for (const TBookSide side : {TBookSide::Buy, TBookSide::Sell}) {
    // InvokeTinyBookCallback() does not check the subscription, so that is done here for each
    // side.
    asset = FindWanted(THostSubject::Ticker, AssetID);
    const bool buy = side == TBookSide::Buy;
    if (asset && !quote.IsOfferOld(side) && (buy ? quote.BuyOfferPrice() : quote.SellOfferPrice()) != 0)
      InvokeTinyBookCallback(*asset, side);
  }
}

void TConnectorCallbackManager::AssetCotationChange(IAssetSender& sender) {
  // Quote changes also arrive without DrainQueue(), so the requests are done here before the
  // lookup.
  DoHostRequests();
  const TDLLAssetRegister* const asset = FindActive(THostSubject::Ticker, sender.GetAssetID());
  const auto callback = m_DailyCallback.load();
  if (!asset || !callback) return;
  const TAssetQuote& quote = asset->m_Asset->GetQuote();
  const TDayQuote& day = quote.Day();
  // The host gets 0 for both limits, whatever the quote holds.
  constexpr double kNoLimit = 0;
  CallHost("TConnectorCallbackManager.InvokeDailyCallback", callback, TAssetIDRec(asset->m_HostID),
           m_DateText.Of(day.dtDate), day.curOpen, day.curMax, day.curMin, quote.GetClose(), day.curVol,
           day.curAjuste, kNoLimit, kNoLimit, day.curVolBuyer, day.curVolSeller, Low32(day.nQtd),
           static_cast<int32_t>(day.nNegocios), Low32(day.nContratosOpen), Low32(day.nQtdBuyer),
           Low32(day.nQtdSeller), static_cast<int32_t>(day.nNegociosBuyer),
           static_cast<int32_t>(day.nNegociosSeller));
}

void TConnectorCallbackManager::AssetTheoreticalChange(IAssetSender& sender) {
  DoHostRequests();
  const TDLLAssetRegister* const asset = FindActive(THostSubject::Ticker, sender.GetAssetID());
  if (!asset) return;
  const TAssetQuote& quote = asset->m_Asset->GetQuote();
  CallHost("TConnectorCallbackManager.InvokeTheoreticalPriceCallback", m_TheoreticalPriceCallback.load(),
           TAssetIDRec(asset->m_HostID), quote.GetTheoreticalPrice(), quote.GetTheoreticalQtd());
}

void TConnectorCallbackManager::AssetStateChange(IAssetSender& sender, TTickerState) {
  DoHostRequests();
  // The sender only names the asset; the values come from the quote of the registered one.
  const TDLLAssetRegister* const asset = FindActive(THostSubject::Ticker, sender.GetAssetID());
  if (!asset) return;
  const TAssetQuote& quote = asset->m_Asset->GetQuote();
  // The previous state is not passed on. TellQuote() relies on that when it gives the present
  // state in its place.
  CallHost("TConnectorCallbackManager.InvokeChangeStateTicker", m_ChangeStateTicker.load(),
           TAssetIDRec(asset->m_HostID), m_DateText.Of(quote.AssetReOpen()),
           static_cast<int32_t>(quote.TickerState()));
}

void TConnectorCallbackManager::AssetTinyBookChange(IAssetSender& sender) {
  for (const TBookSide side : {TBookSide::Buy, TBookSide::Sell}) {
    // Repeated for each side, because the buy callback may end the subscription before the sell
    // side is told. A change of both sides makes two calls, buy first.
    DoHostRequests();
    const TDLLAssetRegister* const asset = FindActive(THostSubject::Ticker, sender.GetAssetID());
    if (!asset) return;
    const TBookSide changed = asset->m_Asset->GetQuote().LastUpdateSide();
    if (changed == side || changed == TBookSide::Both) InvokeTinyBookCallback(*asset, side);
  }
}

// The caller must have found the asset active just before; price and quantity are of the given
// side only.
void TConnectorCallbackManager::InvokeTinyBookCallback(const TDLLAssetRegister& asset, TBookSide side) {
  const TAssetQuote& quote = asset.m_Asset->GetQuote();
  const bool buy = side == TBookSide::Buy;
  CallHost("TConnectorCallbackManager.InvokeTinyBookCallback", m_TinyBookCallback.load(),
           TAssetIDRec(asset.m_HostID), buy ? quote.BuyOfferPrice() : quote.SellOfferPrice(),
           Low32(buy ? quote.BuyOfferQtd() : quote.SellOfferQtd()), static_cast<int32_t>(side));
}

}  // namespace kestro
