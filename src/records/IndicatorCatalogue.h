/*
 * Gives each kind of indicator a fixed number and declares the look-ups from that number to names,
 * descriptions, groups and help articles. Numbers rise by one from the name before, and explicit
 * values such as itBollingerBPercent = 41 leave gaps that belong to no kind. A name inserted in
 * the middle would shift those after it up to the next explicit value and so change what stored
 * layouts mean; new kinds belong at the end or, with explicit values, in a gap. Library indicators
 * stand apart: they have a text key instead of a number.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "records/CodeTable.h"

namespace kestro {

// Every kind of indicator, study, alarm and strategy. The numbers are stored in layouts of users.
KESTRO_SIZED_CODES(
    uint16_t, IndicatorType, itPrice, itRSI, itVolume, itAverage, itOBV, itCCI, itMACDHisto, itMACDLine,
    itAcDist, itChaikinOsc, itChaikinMoneyFlow, itStdDev, itBollingerBands, itFastStochastic,
    itSlowStochastic, itFullStochastic, itArmsEase, itTR, itDI, itMoneyFlow, itEnvelope, itParabolic, itADX,
    itROC, itWilliamsR, itDIPlus, itDIMinus, itBalancePower, itElliottFilter, itForceIndex, itTRIX,
    itBullPower, itBearPower, itMomentum, itTrixM, itQuantidade, itPivot, itPriceOsc, itDI_ADX, itPercentAcum,
    itBollingerBPercent = 41, itBollingerBandWidth, itZigZag, itComparison, itVolatility, itGarch,
    itGannSwing, itHiLoActivator, itAroonOsc, itMFI, itAroonOscLine, itKeltner, itRavi, itVirtual, itVSS,
    itSafeZoneUp, itSafeZoneDown, itNegocios, itAjuste, itContratosAbertos, itSpread, itFuraTeto, itFuraChao,
    itOBTR, itATR = 66, itVWAP, itRSIStoch, itTopTraders, itWaC, itMM9Exp, itIFR2, itDonchian,
    itMACDHistoAndLine, itLowest, itMomentumStochastic, itIchimokuCloud, itHighest = 80, itImplicitVolatility,
    itCandleCodeIndicator, itVolumeComCor, itBottomFinder, itPullbackFinder, itPriorCote, itHeikinAshi, itWAD,
    itTillsonMA, itMoneyFlowIndex, itKVOLine, itKVOHisto, itKVOHistoAndLine, itLineAdvDec, itDarvasBox,
    itTopBottomDetector, itPriceVolumeTrend, itVolAgressCompra, itVolAgressVenda, itVolAgressSaldo,
    itLanguageIndicator, itVolAccAgressSaldo = 103, itAvgAgressCompra, itAvgAgressVenda, itAvgAgressTotal,
    itAvgAgressBuySell, itTimeAgressCompra, itTimeAgressVenda, itTimeAgressTotal, itTimeAgressBuySell,
    itVolumeProfile, itMACDDifusor, itROCH = 116, itCCIH, itHullMovingAvg, itAvgVolatility = 120, itAvgOBV,
    itVWMA, itRenkoVTwo, itAdaptiveMovingAvg, itDTOscillator, itAvgSeparation, itHSI = 128,
    itTRDecisionPoints, itVWAPWeekly, itVWAPMonthly, itPTAX, itPTAXFuturo, itBookMapInd = 135,
    itCandleAgressor = 137, itBoletada, itPowerMeter, itAgentAsset, itAgentAssetTimeLine, itAutoPilot = 144,
    itColorStrategy = 146, itTradeStrategy, itTPOProfile = 151, itVintrelAlarm, itAlarmItem, itLineAlarmItem,
    itValueAlarmItem, itFiboFanAlarmItem, itFiboPriceAlarmItem, itPitchforkAlarmItem, itGannFanAlarmItem,
    itPowerAlarmItem, itVWAPBands = 162, itInversionAlarmItem, itSelectStrategy, itAlarmStrategy,
    itPriceGuide = 181, itRegression, itGraficoAjuste, itFlowHistogram, itWeisWave, itWeisWaveForm,
    itUltimateOscillator, itAdjustPriorCote = 190, itTimeCandle = 198, itContadorCandle = 200,
    itCumulativeDelta, itMarketWatchColorRule, itTradeDetectorPrice, itDividendYield, itLanguageRobot,
    itRerize, itRerizeUSDPrice, itRerizeHashRate, itRerizeMarketCap, itRerizeRealizedCap, itRerizeMVRV,
    itRerizeNVT, itRerizeNVTSignal, itRerizeSOPR, itRerizeUTXO, itRerizeActiveAddress, itRerizeTC,
    itRerizeTTC, itRerizeValueNative, itRerizeValueUSD, itRerizeTTVNative, itRerizeTTVUSD, itRerizeTVDD,
    itRerizeActiveSupply, itRerizeActiveSupply1Day, itRerizeActiveSupply7Days, itRerizeActiveSupply30Days,
    itRerizeActiveSupply90Days, itRerizeActiveSupply180Days, itRerizeActiveSupply1Year,
    itRerizeActiveSupply2Years, itRerizeRevivedSupply7Days, itRerizeRevivedSupply30Days,
    itRerizeRevivedSupply90Days, itRerizeRevivedSupply180Days, itRerizeRevivedSupply1Year,
    itRerizeRevivedSupply2Years, itRerizeAddressWithBalance, itRerizeExchFlowInNative, itRerizeExchFlowInUSD,
    itRerizeExchFlowOutNative, itRerizeExchFlowOutUSD, itRerizeVolatility30Days, itRerizeVolatility60Days,
    itRerizeVolatility180Days, itRerizeVelocityActice, itRerizeVelocityCurrent, itRerizeCurrentSupply,
    itRerizeTotalIssuanceNative, itRerizeTotalIssuanceUSD, itRerizeFeeNative, itRerizeFeeUSD,
    itRerizeTTFNative, itRerizeTTFUSD, itRerizeMinerRevenueNative, itRerizeMinerRevenueUSD,
    itRerizeTransactionSize, itRerizeBlockSize, itRerizeBlockHeight, itRerizeBlockInterval,
    itRerizeMiningDifficulty, itVWAPDate, itComparePrice, itTWAP = 267, itLSPair, itCorrelation,
    itRerizeMarketDominance, itExchangeEvolution, itPNB, itIndexPair, itRerizeAddressBalance1in100K,
    itRerizeAddressBalance1in100M, itRerizeAddressBalance1in10B, itRerizeAddressBalance1in10K,
    itRerizeAddressBalance1in10M, itRerizeAddressBalance1in1B, itRerizeAddressBalance1in1K,
    itRerizeAddressBalance1in1M, itRerizeAddressBalance1milliNative, itRerizeAddressBalance1centNative,
    itRerizeAddressBalance1decNative, itRerizeAddressBalance100Native, itRerizeAddressBalance100KNative,
    itRerizeAddressBalance10Native, itRerizeAddressBalance10KNative, itRerizeAddressBalance1Native,
    itRerizeAddressBalance1KNative, itRerizeAddressBalance1MNative, itRerizeAddressBalance100USD,
    itRerizeAddressBalance100KUSD, itRerizeAddressBalance10USD, itRerizeAddressBalance10KUSD,
    itRerizeAddressBalance10MUSD, itRerizeAddressBalance1USD, itRerizeAddressBalance1KUSD,
    itRerizeAddressBalance1MUSD, itRerizeRVTAdj, itRerizeRVTAdj90Days, itRerizeExchangeSupplyNative,
    itRerizeExchangeSupplyUSD, itRerizeTCExchanges, itRerizeGasLimitBlock, itRerizeGasLimitTrade,
    itRerizeGasUsedTrade, itRerizeMinerRevenueUSDTotal, itRerizeUTXOLossUnrealizedUSD,
    itRerizeUTXOGainUnrealizedUSD, itRerizeFlowMinerExchangeIn0Native, itRerizeFlowMinerExchangeIn0USD,
    itRerizeFlowMinerExchangeIn1Native, itRerizeFlowMinerExchangeIn1USD, itRerizeFlowMinerExchangeOut0Native,
    itRerizeFlowMinerExchangeOut0USD, itRerizeFlowMinerExchangeOut1Native, itRerizeFlowMinerExchangeOut1USD,
    itRerizeHashRevenueNative, itRerizeHashRevenuePerSecNative, itRerizeHashRevenuePerSecUSD,
    itRerizeHashRevenueUSD, itRerizeContractsWithBalance, itRerizeContractsCnt, itRerizeContractsERC20,
    itRerizeContractsERC721, itRerizeUTXOLoss, itRerizeUTXOGain, itRerizeUTXOAge,
    itRerizeAddressSupplyBal1in100K, itRerizeAddressSupplyBal1in100M, itRerizeAddressSupplyBal1in10B,
    itRerizeAddressSupplyBal1in10K, itRerizeAddressSupplyBal1in10M, itRerizeAddressSupplyBal1in1B,
    itRerizeAddressSupplyBal1in1K, itRerizeAddressSupplyBal1in1M, itRerizeAddressSupplyBal1MilliNative,
    itRerizeAddressSupplyBal1CentNative, itRerizeAddressSupplyBal1DecNative, itRerizeAddressSupplyBal1Native,
    itRerizeAddressSupplyBal10Native, itRerizeAddressSupplyBal100Native, itRerizeAddressSupplyBal100KNative,
    itRerizeAddressSupplyBal10KNative, itRerizeAddressSupplyBal1KNative, itRerizeAddressSupplyBal1MNative,
    itRerizeAddressSupplyBal1USD, itRerizeAddressSupplyBal10USD, itRerizeAddressSupplyBal100USD,
    itRerizeAddressSupplyBal100KUSD, itRerizeAddressSupplyBal10KUSD, itRerizeAddressSupplyBal10MUSD,
    itRerizeAddressSupplyBal1KUSD, itRerizeAddressSupplyBal1MUSD, itRerizeContractsSupplyNative,
    itRerizeContractsSupplyUSD, itRerizeNetworkDistributedFactor, itRerizeSupplyEqualityRatio,
    itRerizeAddressSupplyTop100, itRerizeAddressSupplyTop10Pct, itRerizeAddressSupplyTop1Pct,
    itRerizePuellMultipleCoinbase, itRerizePuellMultipleTotal, itRerizePuellMultipleRevenue,
    itRerizeUTXOLossSupply, itRerizeUTXOGainSupply, itRerizeTCCCalledContracts,
    itRerizeTCCCalledContractsSuccess, itRerizeTCCContracts, itRerizeTCCCreatedContracts,
    itRerizeTCCDestroyedContracts, itRerizeTCERC20, itRerizeTCERC721, itRerizeTCTokens,
    itRerizeTTVContractCallsNative, itRerizeTTVContractCallsUSD, itRerizeTTCERC20, itRerizeTTCERC721,
    itRerizeTTCTokens, itOpenDaily, itTextStrategy, itLanguageStudyStrategy, itAutoFibo,
    itLinearRegressionChannel, itDivergenceDetector, itTRPTAXFuturo = 388, itTRPTAX, itMarketThermometer,
    itHLC = 393, itBetaIndex, itMultLineAlarmItem, itCotation, itIndicatorStrategy, itTimeAgressSellBuy = 400,
    itJustIndicator, itInsiderTradesPrice = 406, itInsiderVolume, itWMA, itLongShort, itAutoFiboCustom,
    itLanguageVolumeAgent, itLanguageAverageAgent, itLanguageBalanceAgent, itBTCSpread, itBTCPrice,
    itLanguageHighestVolumePrice, itLanguageHighestVolume, itLanguageVolumeAtPrice, itAllTimeHigh,
    itAllTimeLow, itBidAsk, itVariationAnalysis, itAssetPriceOverlay);

// The headings under which kinds are grouped. GetIndicatorGroup returns only the first six,
// igOthers to igTapeReading; the remaining ones have no rows in its table. igOthers comes first,
// so it is also the value of a zero-initialised group, which matches its role as the answer for
// kinds that nobody assigned.
KESTRO_CODES(TIndicatorGroup, igOthers, igTrend, igOscillator, igVolume, igVolatility, igTapeReading,
             igCotation, igUserIndicator, igTradeExec, igIndicators, igOtherResults);

// Gives the name used in code, without its prefix and independent of the user's language, which
// suits texts that must read the same everywhere. It covers more kinds than GetIndicatorName:
// itGarch is "Garch" here, while GetIndicatorName returns its number, "46", because the catalogue
// leaves it out.
struct IndicatorTypeHelper {
  static std::string ToString(IndicatorType type);  // "RSI"; a number for one that is not listed
};

// Tells whether a kind has a name and a description to show. It is false for numbers in the gaps
// of the enum, such as 40 or 65, and also for itGarch, itCotation and itIndicatorStrategy,
// although these three are declared. A number read from a layout can be cast to the enum without
// any check by the language, so ask this before treating it as a known kind.
bool IsInCatalogue(IndicatorType type);
// In the user's language. The number for a kind that the catalogue does not have.
std::string GetIndicatorName(IndicatorType type);
// Unlike the name, which falls back to the number, this leaves nothing to display for a kind
// outside the catalogue, so a caller can test for emptiness. The text is looked up at each call;
// one that was kept does not follow a later change of language.
std::string GetIndicatorDescription(IndicatorType type);  // what it shows; empty for such a kind
// Accepts any number and always returns a group, because it does not ask IsInCatalogue.
// itMACDHisto, number 6, falls in the range 6 to 7 and gives igTrend; itGarch, number 46, falls in
// none and gives igOthers. A new kind is therefore igOthers until its number is added to the
// ranges in the source file, unless it fills a gap that a range already covers.
TIndicatorGroup GetIndicatorGroup(IndicatorType type);
// Of the article that explains it in the help centre; empty without one.
std::string_view GetIndicatorHelpPath(IndicatorType type);

// An indicator that the strategy language brings along. Strategies name it by its key.
struct TLibraryIndicator {
  // The key, such as "SampleRSI", is the same in every language and is the one to store. The two
  // names are copies of the translations made when the record was looked up, so they can differ
  // from one call to the next if the language changes in between.
  std::string strKey, strName, strPrettyName;  // the names in the user's language
};
// By its key or one of its names, in any case. For programs that show strategies.
std::optional<TLibraryIndicator> FindLibraryIndicator(std::string_view strName);

// Writes to the log and stores nothing, so the other functions work without it and a second call
// just logs the list again. Kinds outside the catalogue are skipped. The names come from the
// translator, so the log shows them in the language in use at the time of the call; choose the
// language first if the log should follow it.
void RegisterIndicatorCatalogue();  // logs all kinds with their names

}  // namespace kestro
