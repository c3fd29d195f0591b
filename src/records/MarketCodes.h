#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "records/CodeTable.h"

// The codes of market data, replay and alarms. The names are for logs, except those of trade types.
namespace kestro {

KESTRO_CODES(TTickerState, tsOpened, tsSuspended, tsFrozen, tsInhibited, tsAuctioned, tsOpenReprogramed,
             tsClosed, tsUnknown, tsNightProcess, tsPreparation, tsPreClosing, tsPromoter, tsEODConsulting,
             tsPreOpening, tsAfterMarket, tsTrading, tsImpedido, tsBovespa, tsInterrupted, tsRevocable,
             tsIrrevocable, tsStateNone = 255);
inline std::string TickerStateToString(TTickerState state) { return CodeToName(state); }

// How a trade came about. Shown in the user's language.
KESTRO_CODES(TTradeType, CrossTrade = 1, Buyer, Seller, Auction, Surveillance, Expit, OptionExercise,
             OverTheCounter, DerivativeTerm, IndexType, BTC, OnBehalf, RLP);
inline constexpr TTradeType kNoTradeType{32};
std::string TradeTypeToString(TTradeType type);

// What kind of signal updates a quote.
KESTRO_CODES(TQuoteType, Trade, Daily, Cancel, Quote, QuoteCancel, DailyQuote);
inline std::string QuoteTypeToString(TQuoteType type) { return CodeToName(type, "Unknown"); }

// What happened to an entry of a book. The decoded updates carry a TActionType, which counts differently.
KESTRO_CODES(TBookChangeKind, Add, Edit, Delete, Insert, FullBook, Prepare, Flush, TheoricPrice, DeleteFrom);
inline std::string BookActionToString(TBookChangeKind kind) { return CodeToName(kind, ""); }

KESTRO_CODES(TUpdateType, Added, Edited, Deleted, Inserted, Full, Nothing = 255);
inline std::string UpdateTypeToString(TUpdateType type) { return CodeToName(type, ""); }

KESTRO_CODES(TSecurityListType, slAllTickers = 2, slMetrics, slRR, slDI1 = 6, slMetricsBases, slslSynthetic,
             slslExchangeTickers, slSearch, slOptionBuy, slOptionSell, slHashAlgorithms = 15, slProofOfType,
             slMainCryptoCurrencies, slCurrencyAsset, slBaseAsset, slOptionBuyAndSell,
             slAllTickersNicename = 23, slDAP = 25, slFRC);
inline std::string SecurityListTypeToString(TSecurityListType type) { return CodeToName(type); }

KESTRO_CODES(TAlarmType, atValue, atLine, atFibo, atFiboPrice, atFiboFan, atFan, atPitch, atRiskGain,
             atResistance, atAuction, atAdjustment, atCrossTrade, atOffer, atAggression, atInversion,
             atCandleClose, atPtax, atStrategy, atPercentage, atScreening, atCorrelation, atTime, atChannel,
             atEconomicCalendar, atRiskGainNew = 25, atGoal, atNone = 255);
inline std::string AlarmTypeToString(TAlarmType type) { return CodeToName(type, ""); }

KESTRO_CODES(TReplayAction, repPlay, repPause, repStop, repForward, repGoTo, repNextTrade, repNextOffer,
             repNextOfferBuy, repNextOfferSell, repUnknown = 255);
inline std::string ReplayActionToString(TReplayAction action) { return CodeToName(action); }

KESTRO_CODES(TReplayStatus, resWaiting, resOk, resNotAvailable, resPaused, resPlaying, resWaitingGoTo,
             repUnknown = 255);
inline std::string ReplayStatusToString(TReplayStatus status) { return CodeToName(status); }

KESTRO_CODES(TReplayRoomAction, ListRooms, EnterRoom, ExitRoom, DestroyRoom, AcceptEnter, RejectEnter,
             ListAssets, ListClients, AddAsset, RemoveAsset);
inline std::string ReplayRoomActionToString(TReplayRoomAction action) { return CodeToName(action); }

// What a request for a series is after. The names fill columns of equal width.
enum class TChecksumRequestKind : uint8_t { None, History, Checksum };
std::string ChecksumRequestKindToString(TChecksumRequestKind kind);

std::string ByteListToString(std::span<const uint8_t> bytes);  // "1,20,255"

}  // namespace kestro
