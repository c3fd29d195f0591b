#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"

// What the market-data link, the reference data and the calculation thread tell each other about exchanges
// and assets. A record that goes to another thread belongs to the receiver.
namespace kestro {

// ---- Sessions and exchanges

// The hours of an exchange, or of one ticker on it, on one market date.
struct TMarketSession {
  uint8_t nBolsa = 0;
  std::string strTicker;
  TDateTime dtStart = 0;
  TDateTime dtEnd = 0;
  TDateTime dtStartAfter = 0;  // the after-market; none when both are equal
  TDateTime dtEndAfter = 0;
  TDateTime dtMarket = 0;

  // To the millisecond, the end excluded.
  bool IsInAfterMarket(TDateTime time) const;
  bool Contains(TDateTime time) const;  // with the after-market and the break before it
  std::string ToString() const;
};

// Asks for the session of an exchange on a day, and carries the answer.
struct TSessionRequest {
  TDateTime dtDate = 0;
  uint8_t nBolsa = 0;
  bool bResult = false;  // found
  TMarketSession msSession;

  // The same question; the answers do not count.
  bool operator==(const TSessionRequest& other) const {
    return dtDate == other.dtDate && nBolsa == other.nBolsa;
  }
};

struct TMarketHoursData {
  uint8_t nExchange = 0;
  std::string strData;  // as received
};

// The hours of a day, as the reference data gives them.
struct AfterRecord {
  TDateTime dtData = 0;
  uint8_t nHoraInicio = 0;
  uint8_t nMinutoInicio = 0;
  uint8_t nHoraFinal = 0;
  uint8_t nMinutoFinal = 0;
  uint8_t nHoraAfter = 0;
  uint8_t nMinutoAfter = 0;
  uint8_t nBolsa = 0;
  std::string strTicker;        // "*" stands for any text
  uint8_t nOffsetDays = 0;      // between the start of the session and its end
  uint8_t nMarketDays = 0;      // mask of weekdays, Monday first; 0: every day
  uint32_t nAfterDuration = 0;  // minutes
  uint8_t nAfterType = 0;
};

struct ExchangeInfoRec {
  std::string strName;
  uint8_t nExchange = 0;
  bool bReplay = false;
  uint8_t nReplayOriginalExchange = 0;  // what a replay exchange replays
  bool bNew = false;
  bool bIsRerize = false;    // trades crypto currencies
  bool bIsDeferred = false;  // its data is delayed
  int32_t nDeferringSeconds = 0;
};

// ---- Closes and snapshots

// The closes of an asset some time back: plain, and adjusted for corporate events.
struct TLastCloses {
  TAssetIdentifier AssetID;
  TDateTime dtToday = 0;  // the day from which the times count
  double dLastDayClose = 0;
  double dLastWeekClose = 0;
  double dLastMonthClose = 0;
  double dLastYearClose = 0;
  double dLast12MonthsClose = 0;
  double dAdjustedLastDayClose = 0;
  double dAdjustedLastWeekClose = 0;
  double dAdjustedLastMonthClose = 0;
  double dAdjustedLastYearClose = 0;
  double dAdjustedLast12MonthsClose = 0;

  bool operator==(const TLastCloses&) const = default;
};

// As the market-data link sends them.
struct FullLastCloseAssetSignal : TLastCloses {
  double dLast3Months = 0;
  double dLast6Months = 0;
  double dLastTrim = 0;  // quarter
  double dLastSem = 0;   // half-year

  bool operator==(const FullLastCloseAssetSignal&) const = default;
};

// As the calculation keeps them.
struct AssetCloseRec : TLastCloses {
  double dLastTriClose = 0;  // quarter
  double dLastSemClose = 0;  // half-year
  double dLast3MonthsClose = 0;
  double dLast6MonthsClose = 0;
  double dAdjustedLastTriClose = 0;
  double dAdjustedLastSemClose = 0;
  double dAdjustedLast3MonthsClose = 0;
  double dAdjustedLast6MonthsClose = 0;
  double dLastClose = 0;
  double dAdjustedLastClose = 0;
  TDateTime dtLastTrade = 0;
};

// When a quote came to each thread on its way, and when it left (HighResNowNs).
struct QuoteTimeStampTrack {
  bool bTracking = false;
  int64_t nTimeStampLumeranArrive = 0;
  int64_t nTimeStampLumeranSent = 0;
  int64_t nTimeStampCalcArrive = 0;
  int64_t nTimeStampCalcSent = 0;
  int64_t nTimeStampMainArrive = 0;
  int64_t nTimeStampMainDone = 0;
};

// The values of an asset's session so far.
struct TDayQuote {
  TDateTime dtDate = 0;
  TQuoteIdentifier qidLastSession;  // last item of the session before
  double curOpen = 0;
  double curMax = 0;
  double curMin = 0;
  double curClose = 0;
  double curAdjustedClose = 0;
  uint32_t nNegocios = 0;  // number of trades: all, started by buyers, by sellers
  uint32_t nNegociosBuyer = 0;
  uint32_t nNegociosSeller = 0;
  int64_t nQtd = 0;
  int64_t nQtdBuyer = 0;
  int64_t nQtdSeller = 0;
  double curVol = 0;  // in money
  double curVolBuyer = 0;
  double curVolSeller = 0;
  int64_t nContratosOpen = 0;
  double curAjuste = 0;  // settlement price
  double curAjusteAnterior = 0;
  double curVWAP = 0;
  double curVolProjetado = 0;
  int64_t nLastQtd = 0;  // of the last trade
  double curLastVol = 0;
  TTradeType LastTradeType = kNoTradeType;
  double curMarkPrice = 0;
  bool bQuoteToday = false;  // there was a trade today
  double dBandaMax = 0;      // price band
  double dBandaMin = 0;
  double dReferencePrice = 0;

  bool operator==(const TDayQuote&) const = default;
};

// The same on its way from the calculation thread, with the state of trading.
struct FullQuoteAssetSignal : TDayQuote {
  TAssetIdentifier AssetID;
  TTickerState AssetState{};
  TDateTime dtReinicio = 0;  // when trading resumes
  QuoteTimeStampTrack TimeStamp;
};

// All that is shown of an asset.
struct TickerSignal {
  TAssetIdentifier AssetID;
  std::string strSector;
  TDateTime dtDate = 0;
  double fOpen = 0;
  double fMax = 0;
  double fMin = 0;
  double fClose = 0;
  double fMinBand = 0;
  double fMaxBand = 0;
  double fReferencePrice = 0;
  uint32_t nNegocios = 0;
  int64_t nQtd = 0;
  int64_t nQtdTotal = 0;
  double fVol = 0;
  double sAgrVolBuy = 0;  // started by buyers, by sellers
  double sAgrVolSell = 0;
  int64_t nAgrQtdBuy = 0;
  int64_t nAgrQtdSell = 0;
  uint32_t nAgrNegBuy = 0;
  uint32_t nAgrNegSell = 0;
  double fVolTotal = 0;
  int32_t nBuyAgent = 0;  // of the last trade
  int32_t nSellAgent = 0;
  double fAverage = 0;
  double fVariacao = 0;  // against the close before
  double fLastClose = 0;
  double fLastWeek = 0;
  double fLastMonth = 0;
  double fLastYear = 0;
  double fLast12Months = 0;
  double fLast3Months = 0;
  double fLast6Months = 0;
  double fLastTrim = 0;
  double fLastSem = 0;
  double fBuy = 0;  // best offers
  double fSell = 0;
  int64_t nVOV = 0;
  int64_t nVOC = 0;
  double sAjuste = 0;
  double sAjusteAnterior = 0;
  int64_t nContratosOpen = 0;
  double sTheoreticalPrice = 0;  // of the auction
  int64_t nTheoreticalQtd = 0;
  char16_t chOfertSense = 0;  // side of the quantity that finds no counterpart
  int64_t nQtdNotAttended = 0;
  TTickerState tsTickerState{};
  TDateTime dtReinicio = 0;
  double fVolProj = 0;
  TTradeType TradeType{};
  double sHistVolat = 0;
  bool bQuoteToday = false;
  bool bReset = false;  // replaces what was known before
};

// ---- States, auctions and price bands

struct TickState {
  TAssetIdentifier AssetID;
  TTickerState State{};
  TDateTime dtInicio = 0;
};

struct TheoreticalPrice {
  TAssetIdentifier AssetID;
  double sTheoreticalPrice = 0;
  int64_t nTheoreticalQtd = 0;
};

struct TTunnelSignal {
  TAssetIdentifier AssetID;
  double dMinBand = 0;
  double dMaxBand = 0;
  double dReferencePrice = 0;
};

// ---- Market agents

struct AgentRec {
  int32_t nAgentID = 0;
  std::string strShortName;
  std::string strName;
  bool bActive = false;
};

enum class TAlgoType : uint8_t { altNone, altTWAP, altPOV, altVWAP, altBigPlayer };
enum class TAlgoState : uint8_t { alsNone, alsStable, alsIncrease, alsDecrease, alsDisabled, alsReenabled };

// What an agent does with an asset, and the algorithms that it seems to use. Values ending in 15 are those of
// the last 15 minutes, Positions are ranks.
struct VintrelAgentRec {
  TAssetIdentifier AssetID;
  int32_t nAgentID = 0;
  int64_t nWorseBuy = 0;
  int64_t nWorseSell = 0;
  int64_t nBuyVolume = 0;
  int64_t nSellVolume = 0;
  int64_t nDailyVolume = 0;
  int64_t nDailyVolume15 = 0;
  int64_t nAggressionBalance = 0;
  int64_t nAggressionBalance15 = 0;
  double dAvgVolume = 0;
  int32_t nAggressionBalancePosition = 0;
  int32_t nAgentBuyPartPosition = 0;
  int32_t nAgentSellPartPosition = 0;
  int32_t nAgentWorseBuyPosition = 0;
  int32_t nAgentWorseSellPosition = 0;
  TAlgoType atBuyAlgo{};
  TAlgoState asBuyAlgoState{};
  double sBuyAlgoSize = 0;
  TDateTime dtBuyAlgoStart = 0;
  TDateTime dtBuyAlgoStop = 0;
  TAlgoType atSellAlgo{};
  TAlgoState asSellAlgoState{};
  double sSellAlgoSize = 0;
  TDateTime dtSellAlgoStart = 0;
  TDateTime dtSellAlgoStop = 0;
  int64_t nWorseBuy15 = 0;
  int64_t nWorseSell15 = 0;
  int64_t nBuyVolume15 = 0;
  int64_t nSellVolume15 = 0;
};

// ---- Rankings, indices and weights

enum class TAssetRankingType : uint8_t {
  artNegocios,
  artVolume,
  artPositiveVar,
  artNegativeVar,
  artQtd,
  artTopNegocios,
  artTopVolume,
  artTopPositiveVar,
  artTopNegativeVar,
  artTopQtd
};

struct TAssetsRanking {
  uint8_t nBolsa = 0;
  std::string strRankingName;
  TAssetIDList lstTickers;
};

struct TRanking {
  std::string strName;
  TAssetRankingType artType{};
  TAssetIDList lstAtivos;
};

// An asset changes its place in a ranking.
struct TTickerRanking {
  TAssetIdentifier AssetID;
  std::string strRanking;
  int32_t nPosicao = 0;
  int32_t nNovaPosicao = 0;
  int32_t nDeletePos = 0;
};

enum class TIndexingType : uint8_t { itSubtraction, itDivision, itSum, itMultiplication };

// Prices an asset in terms of another one.
struct TAssetIndexer {
  TAssetIdentifier IndexedAsset;
  TIndexingType itIndexingType{};
  int32_t nAssetMultiplier = 0;
  int32_t nIndexerMultiplier = 0;

  bool operator==(const TAssetIndexer&) const = default;
};

// A weighted basket of assets.
struct THighInfoPosition {
  std::vector<TAssetIDWeight> lstMainAssets;
  double dTotalPosition = 0;
  TAssetIdentifier highAsset;  // of the highest value, of the lowest
  TAssetIdentifier lowAsset;
};

KESTRO_CODES(TContractStatus, csCurrentContract, csNextContract, csExpiredContract, csOtherContract,
             csNotContract);
inline std::string ContractStatusToString(TContractStatus status) { return CodeToShortName(status, "cs"); }

enum class TPriceType : uint8_t { ptMonetary, ptInterest };
enum class TradeSide : uint8_t { Buy, Sell };

// ---- Rank of the implied volatility

KESTRO_CODES(TIVRankSubscribeType, stTicker, stMaturity, stIVRank);
inline std::string IVRankSubscribeTypeToString(TIVRankSubscribeType type) {
  return CodeToShortName(type, "st", "");
}

// What a subscription is about; only the kind stMaturity has a maturity.
struct TIVRankKey {
  TIVRankSubscribeType stType{};
  TItemTime dtMaturity;

  static TIVRankKey Create(TIVRankSubscribeType type, TDateTime maturity) {
    return {type, type == TIVRankSubscribeType::stMaturity ? maturity : 0};
  }
  bool operator==(const TIVRankKey&) const = default;
};

struct TIVRankSignal {
  TAssetIdentifier AssetID;
  TIVRankSubscribeType stType{};
  TDateTime dtMaturity = 0;
  double dValue = 0;
  std::string strMsg;
};

struct TIVRankHistoricItem {
  TDateTime dtDate = 0;
  double sClose = 0;
};

struct TIVRankHistoric {
  TAssetIdentifier AssetID;
  TDateTime dtStart = 0;
  TDateTime dtEnd = 0;
  std::vector<TIVRankHistoricItem> lstHistoricItems;
};

struct TIVRankRequest {
  TAssetIdentifier AssetID;
  bool bSubscribe = false;
  TIVRankSubscribeType stType{};
  TDateTime dtMaturity = 0;
  TDateTime dtStart = 0;  // of the history
  TDateTime dtEnd = 0;

  TIVRankKey GetKey() const { return TIVRankKey::Create(stType, dtMaturity); }
  static bool SameAssetAndPeriod(const TIVRankRequest& a, const TIVRankRequest& b);
};

}  // namespace kestro

template <>
struct std::hash<kestro::TIVRankKey> {
  size_t operator()(const kestro::TIVRankKey& key) const;
};
