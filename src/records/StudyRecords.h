#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"
#include "records/MarketDataRecords.h"

// What the calculation thread finds out and is asked for. nID names the indicator that a record is about.
namespace kestro {

using TDoubleArray = std::vector<double>;
using TIntegerArray = std::vector<int32_t>;
using TColorArray = std::vector<uint32_t>;  // colours are 0x00BBGGRR
using TDateArray = std::vector<TDateTime>;
using ByteArray = std::vector<uint8_t>;
using TDoubleListArray = std::vector<TDoubleArray>;
using TIntegerListArray = std::vector<TIntegerArray>;
using TColorListArray = std::vector<TColorArray>;

enum class TInversionType : uint8_t { itUnknown, itUp, itDown };
enum class TStudyAction : uint8_t { saNormal, saAdded, saModified, saRemoved };
enum class LanguageTradeType : uint8_t { lttOpen, lttClose, lttPending };
enum class TIndicatorMode : uint8_t {
  imNormal,
  imGrid,
  imFromReg,
  imPreview,
  imGridFromReg,
  imDDE,
  imAux,
  imDOM,
  imTreeMap,
  imAlarm
};

// ---- Series

struct TCandleInfo {
  double Open = 0, Close = 0, Min = 0, Max = 0;
};

// The extremes and totals of a range.
struct TMaxMinInfo {
  double Max = 0, Min = 0, Volume = 0;
  int64_t Qtd = 0;
};

// How far a series of bricks has come.
struct CompositeConfigRec {
  int64_t nLoteCount = 0;
  double sLastCandlePrice = 0, sMaxCandlePrice = 0, sMinCandlePrice = 0;
  TDateTime dtLastCandleDate = 0;
  uint32_t nLastQuoteNumber = 0;
  TInversionType itLastInv{};
  int32_t nInvCount = 0;
  TDateTime dtLastInv = 0;
};

// Asks to drop the intraday data of an asset up to a time.
struct RemoveIntraRequest {
  TAssetIdentifier AssetID;
  TDateTime dtLastCons = 0;
};

// Asks to add an asset to the calculation.
struct AddAssetRec {
  TAssetIdentifier AssetID;
  bool bCreateData = false;
  uint8_t nFrequency = 0;
  bool bManualTinyBookSubs = false;
};

// Asks to go on with a calculation later.
struct ContinueCalcRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  int64_t nTimer = 0;
};

// A saved study of a chart.
struct RecStudy {
  int32_t ID = 0;
  ByteArray ByteStream;
  TStudyAction StudyAction{};
};

// ---- Values of an indicator. Serie holds complete lines; arCotacao holds rows with one value a line, the
// first of them for the item nValueIndex. What is no number in a row stands for no item.

// Marks an item that has no value.
inline constexpr double EmptyValueMarker = -1e16;

struct IndicatorResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TDoubleListArray Serie;
  std::vector<TDoubleArray> arCotacao;
  int32_t nValueIndex = 0;
  std::optional<std::vector<int32_t>> lstValidOffset;
};

struct IndicatorColorResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TColorListArray Serie;
  TColorArray arCotacao;
  int32_t nValueIndex = 0;
};

struct IndicatorWidthResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TIntegerListArray Serie;
  TIntegerArray arCotacao;
  int32_t nValueIndex = 0;
};

// A text that a strategy draws.
struct TextStgRec {
  std::string strContent;
  uint32_t clColor = 0;
  uint8_t nPosition = 0;
  int32_t nFontSize = 0;
  double dPrice = 0;
};

using TTextListArray = std::vector<std::vector<TextStgRec>>;

struct IndicatorTextResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TTextListArray Serie;
  std::vector<TextStgRec> arCotacao;
  int32_t nValueIndex = 0;
};

// How each line is drawn.
struct IndicatorTypeResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TIntegerArray Serie;
};

struct IndicatorStyleResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  TIntegerArray Serie;
};

// In percent.
struct IndicatorProgressRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0, nProgress = 0;
};

struct IndicatorSelectResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  bool Selected = false;
};

// The adjustment factor of an asset.
struct AdjustmentDataResultRec {
  TAssetIdentifier AssetID;
  double dAdjust = 0;
  bool bPreview = false;
};

// ---- Strategies and alarms

// What an order of a strategy does.
enum class OrderType : uint8_t {
  otBuyAtMarket,
  otSellShortAtMarket,
  otBuyToCoverAtMarket,
  otSellToCoverAtMarket,
  otBuy,
  otSellToCover,
  otSellShort,
  otBuyToCover,
  otBuyStop,
  otSellToCoverStop,
  otSellShortStop,
  otBuyToCoverStop,
  otZero,
  otReverse,
  otUnknown
};

struct OrderStgRec {
  TQuoteIdentifier qidCreate, qidUpdate;
  int32_t nSeriePos = 0;
  OrderType otOrder{};
  double dLimit = 0, dStop = 0;
  int64_t nQtd = 0;
  int32_t nValidity = 0, nLine = 0;
  bool bDefault = false, bCover = false, bFakeCover = false, bHasChangedOnLoop = false;
  int32_t nIndex = 0;
  bool bFromRisk = false;
};

struct DebugReportPerf {
  double dMaxGain = 0, dMaxLoss = 0, dResult = 0;
};

struct TradeStgRec {
  TQuoteIdentifier qidStart;
  double dStartPrice = 0;
  TQuoteIdentifier qidEnd;
  double dEndPrice = 0;
  std::optional<OrderStgRec> osOrderCover;
  OrderType otOrderType{};
  TradeSide Side{};
  int64_t nQtd = 0;
  DebugReportPerf drpReport;
  bool bDefault = false, bFromRisk = false;
};

// The trades that an indicator marks.
struct IndicatorTradeResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::vector<TradeStgRec> Serie;
  int32_t Index = 0;
  LanguageTradeType Side{};
};

// A variable of a strategy as the user sees it.
struct XRayVar {
  std::string strName;
  bool bValue = false;
  double dValue = 0;
  uint32_t clColorOn = 0, clColorOff = 0;
  std::string strGroup;
};

struct IndicatorXRaysRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::vector<XRayVar> lstVars;
};

// An alarm that went off.
struct AlarmResultRec {
  TAssetIdentifier AssetID;
  int32_t nIndicatorID = 0;
  bool bIsBuyAlarm = false;
  double dAlarmValue = 0;
  std::string strPrice;
  bool bSound = false;
  TDateTime dtDate = 0;
  double dPrice = 0;
  int32_t nTriggerId = 0;
};

// An alarm that a strategy raised.
struct AlarmStrategyResultRec {
  TAssetIdentifier AssetID;
  int32_t nIndicatorID = 0, nAlarmID = 0;
  std::string strText;
  std::string strURL;
  uint32_t clColor = 0;
  TDateTime dtDate = 0;
  double dPrice = 0;
};

// ---- Profiles. A missing list leaves the known ones as they are; the single entry next to it is new or
// changed.

// What was traded at one price. nRank is its place among the prices.
struct VolumePriceRec {
  double curPrice = 0;
  int64_t nQtd = 0, nAgrBuy = 0, nAgrSell = 0;
  int32_t nRank = 0, nTrades = 0;
  uint32_t nBuyTrades = 0, nSellTrades = 0;
  double sBuyVol = 0, sSellVol = 0, sVol = 0;
};

struct TVolumeProfileTotals {
  TDateTime dtLastTrade = 0;
  int64_t nQtdMax = 0;  // the largest quantity, and its price
  double dQtdMaxPrice = 0;
  double dAgentVolume = 0, dAgentBalance = 0, dAgentAvgPrice = 0;
};

// What was traded at each price of one period.
struct VolumeProfileRec : TVolumeProfileTotals {
  std::vector<VolumePriceRec> lstPrices;
};

struct VolumeProfileResultRec : TVolumeProfileTotals {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::optional<std::vector<VolumeProfileRec>> lstVolume;
  VolumePriceRec Price;
};

// One price of a market profile: the letters of the periods that traded it, and their number.
struct MarketPriceRec {
  double curPrice = 0;
  std::vector<double> lstAlphabetVal;
  int32_t nTPO = 0;
};

// The value area (VAH, VAL), the point of control (POC) and the initial balance (IB) of a market profile, as
// indices into its prices.
struct TMarketProfileLevels {
  int32_t nVAHIndex = 0, nPOCIndex = 0, nVALIndex = 0, nIBUpperIndex = 0, nIBLowerIndex = 0, nOpenIndex = 0;
  double curMaxValue = 0, curOpen = 0, curClose = 0;
};

struct MarketProfileRec : TMarketProfileLevels {
  int32_t nTPOSum = 0;
  TDateTime dtStart = 0, dtEnd = 0;
  std::vector<MarketPriceRec> lstPrices;
};

struct MarketProfileResultRec : TMarketProfileLevels {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  MarketPriceRec MarketPrice;
  std::optional<std::vector<MarketProfileRec>> lstProfiles;
};

// ---- Large orders and aggressors, in the same manner

// Trades of one agent at one price that belong together.
struct BoletadaRec {
  TQuoteIdentifier qidFirst, qidLast;
  double dPrice = 0, sFirstPrice = 0;
  int32_t nAgent = 0;
  int64_t nQtd = 0;
  TTradeType Trade{};
};

struct BoletadaResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::optional<std::vector<BoletadaRec>> lstBoletada;
  BoletadaRec Boletada;
  int32_t nItemIndex = 0;
};

struct PriceDetectorRec {
  double dPrice = 0;
  int64_t nQtdBuy = 0, nQtdSell = 0;
};

// A candle with its large orders.
struct CandleDetectorRec {
  TQuoteIdentifier qidCandle;
  std::vector<PriceDetectorRec> lstPrices;
  int64_t nMaxBuy = 0, nMaxSell = 0;
  bool bValid = false;
  TQuoteIdentifier qidFirst, qidLast;
};

struct CandleDetectorResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::optional<std::vector<CandleDetectorRec>> lstCandles;
  CandleDetectorRec Candle;
  std::vector<PriceDetectorRec> arPrice;
  TDateTime dtLastTrade = 0;
  int32_t nCandleIndex = 0;
};

// What was traded at one price of a candle, by side.
struct CandlePriceRec {
  double dPrice = 0;
  int64_t nQtdBuy = 0, nQtdSell = 0, nQtd = 0;
  uint32_t nTradesBuy = 0, nTradesSell = 0, nTrades = 0;
  double sVolBuy = 0, sVolSell = 0, sVol = 0;
  int32_t nBolBuy = 0, nBolSell = 0;
};

// A candle with who started its trades. The numbered fields are the three prices with the largest volumes.
struct CandleAgressorRec {
  TQuoteIdentifier qidCandle;
  std::vector<CandlePriceRec> lstPrices;
  int64_t nSaldoQtd = 0, nMaxBuy = 0, nMaxSell = 0;
  double dAgentBuyVol = 0;
  int64_t nAgentBuyQtd = 0;
  double dAgentSellVol = 0;
  int64_t nAgentSellQtd = 0;
  double dAgentVolume = 0, dAgentBalance = 0, dAgentAvgPrice = 0;
  bool bValid = false;
  TQuoteIdentifier qidFirst, qidLast;
  bool bLastBuy = false;
  double sVolumePrice1 = 0;
  int64_t nVolumeQtd1 = 0;
  double sVolumePrice2 = 0;
  int64_t nVolumeQtd2 = 0;
  double sVolumePrice3 = 0;
  int64_t nVolumeQtd3 = 0;
  std::array<double, 6> arVol{};
  BoletadaRec PBoletada;
};

struct CandleAgressorResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  std::optional<std::vector<CandleAgressorRec>> lstCandles;
  CandleAgressorRec Candle;
  std::vector<CandlePriceRec> arPrice;
  TDateTime dtLastTrade = 0;
  int32_t nCandleIndex = 0;
};

// Who started the trades of an asset.
struct PowerMeterResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  int64_t nAgressorBuyQtd = 0, nAgressorSellQtd = 0, nAgressorBuyNeg = 0, nAgressorSellNeg = 0;
  double curAgressorBuyVol = 0, curAgressorSellVol = 0;
};

// ---- Agents: all they traded, what they started (Agr) and what they answered (Pas)

struct AgentAssetRec {
  int32_t nAgentID = 0;
  std::string strAgent;
  int64_t nQtd = 0, nBuyQtd = 0, nSellQtd = 0, nAgrBuyQtd = 0, nAgrSellQtd = 0, nPasBuyQtd = 0,
          nPasSellQtd = 0, nActBuyQtd = 0, nActSellQtd = 0;
  double curVol = 0, curBuyVol = 0, curSellVol = 0, curAgrBuyVol = 0, curAgrSellVol = 0, curPasBuyVol = 0,
         curPasSellVol = 0;
  int64_t nSaldoQtd = 0, nPreviousSaldoQtd = 0, nAuctionTrades = 0;
  double curAverageDefault = 0, curAverageVolQtd = 0, curAverageVWAP = 0, curLPBruto = 0;
};

struct AgentAssetResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0;
  AgentAssetRec Agent;
  std::optional<std::vector<AgentAssetRec>> lstAgents;
  int64_t nQtdTotal = 0;
};

// An agent on an asset at one time. Acum: since the beginning.
struct TAgentTimeLineRec {
  TDateTime dtDate = 0;
  int64_t nQtdAcum = 0, nNetAgressionAcum = 0, nNetPassiveAcum = 0;
  double curBuyVolAcum = 0, curSellVolAcum = 0, sAvgPrice = 0;
  int64_t nQtdTotal = 0;
  double curVolTotal = 0;
  int64_t nQtd = 0, nQtdAgression = 0, nQtdPassive = 0;
  double curBuyVol = 0, curSellVol = 0;
  int64_t nAgrBuyQtd = 0, nAgrSellQtd = 0, nPasBuyQtd = 0, nPasSellQtd = 0, nActBuyQtd = 0, nActSellQtd = 0;
};

struct AgentAssetTimelineRec {
  int32_t nAgentID = 0;
  std::string strAgent;
  std::vector<TAgentTimeLineRec> lstTimeLine;
  int64_t nNetQtd = 0;
};

// A negative nUpdateIndex comes with complete lists.
struct AgentAssetTimelineResultRec {
  TAssetIdentifier AssetID;
  int32_t nID = 0, nUpdateIndex = 0;
  std::vector<AgentAssetTimelineRec> lstAgents;
  std::vector<TAgentTimeLineRec> lstTimeRec;
};

// ---- All of these on their way to whoever shows the indicator: results of one kind for one indicator, the
// oldest first.

template <class... Result>
using TResultLists = std::variant<std::vector<Result>...>;
using TIndicatorResults =
    TResultLists<IndicatorResultRec, IndicatorColorResultRec, IndicatorWidthResultRec, IndicatorTextResultRec,
                 IndicatorTypeResultRec, IndicatorStyleResultRec, IndicatorSelectResultRec,
                 IndicatorTradeResultRec, IndicatorXRaysRec, AlarmResultRec, AlarmStrategyResultRec,
                 VolumeProfileResultRec, MarketProfileResultRec, BoletadaResultRec, CandleDetectorResultRec,
                 CandleAgressorResultRec, PowerMeterResultRec, AgentAssetResultRec,
                 AgentAssetTimelineResultRec>;

int32_t IndicatorID(const auto& result) {
  if constexpr (requires { result.nIndicatorID; }) {
    return result.nIndicatorID;
  } else {
    return result.nID;
  }
}

// ---- CSV files

struct TConfigExportCSV {
  std::string strFolder;
  TDataSerieLevel itLevel{};
  bool bFormatData = false, vAdIdiDure = false;
  int32_t nOffset = 0;
  TDateTime dtInitialDate = 0, dtFinalDate = 0;
  std::vector<TAssetIdentifier> lstAssets;
};

struct TProgressExportCSV {
  std::string strMessage;
  std::string strAsset;
  int32_t nPending = 0;
};

struct TOfferImportCSV {
  int64_t nOfferID = 0;
  std::string strAsset;
  TDateTime dtDay = 0;
};

}  // namespace kestro
