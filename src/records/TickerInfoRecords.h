/*
 * Defines the classification codes of assets and the record that carries an asset's reference data
 * from a server to its users. A record starts with usable defaults for lot, price step and
 * quantities, and with explicit "unknown" or "none" values where zero would already mean
 * something. Its comparison covers the whole content, including the underlyings, while its text
 * form is meant for logs. A holder record wraps it with an action that says whether the asset is
 * kept or removed.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/KestroDateUtils.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/CurrencyTable.h"
#include "records/MarketDataRecords.h"

// What is known about an asset besides its prices.
namespace kestro {

// The position in the list is the code, so new types go after CorporateFixedIncome and nothing may
// be reordered. Unknown is 11, not 0: a zeroed code reads as Future.
KESTRO_CODES(TSecurityType, Future, Spot, SpotOption, FutureOption, DerivativeTerm, Stock, Option, Forward,
             ETF, Index, OptionExercise, Unknown, EconomicIndicator, MultilegInstrument, CommonStock,
             PreferredStock, SecurityLoan, OptionOnIndex, Rights, CorporateFixedIncome,
             BrevantiSynthetic = 255);
// The fallback has the same wording as the listed code Unknown, so the text does not tell code 11
// from a number that is not in the list.
inline std::string SecurityTypeToString(TSecurityType type) { return CodeToName(type, "Unknown"); }

// Numbered by position from 0, as the security types are, but with codes of its own: Index is 2
// here and 9 there, and Unknown is 17 here and 11 there. Never cast one type to the other.
KESTRO_CODES(TSecuritySubType, FXSpot, Gold, Index, InterestRate, FXRate, ForeignDebt, Agricultural, Energy,
             EconomicIndicator, Strategy, FutureOption, Volatility, Swap, MiniContract, FinancialRollOver,
             AgriculturalRollOver, CarbonCredit, Unknown, Fractionary, Stock, Currency, OTC, FII,
             OrdinaryRights, PreferredRights, CommonShares, PreferredShares, ClassApreferredShares,
             ClassBpreferredShares, ClassCpreferredShares, ClassDpreferredShares, OrdinaryReceipts,
             PreferredReceipts, CommonForward, FlexibleForward, DollarForward, IndexPointsForward,
             NonTradeableETFIndex, PredefinedCoveredSpread, TraceableETF, NonTradeableIndex,
             UserDefinedSpread, ExchangeDefinedspread, SecurityLoan, TradeableIndex, Others,
             BrazilianDepositaryReceipt, Fund, OtherReceipt, OtherRight, UNIT, ClassEPreferredShare,
             ClassFPreferredShare, ClassGPreferredShare, Warrant, NonTradableSecurityLending, ForeignIndexETF,
             GovernmentETF, IpoOrFollowOn, GrossAuction, NetAuction, TradableIndexInPartnership,
             NontradableIndexInPartnership, FixedIncomeETF, NontradableFixedIncomeETF, OutrightPurchase,
             SpecificCollateralRepo, Debenture, RealStateReceivableCertificate,
             AgribusinessReceivableCertificate, PromissoryNote, LetraFinanceira, AmericanDepositaryReceipt,
             UnitInvestmentFund, ReceivableInvestmentFund, OutrightTPlus1, RepoTPlus1,
             NonTradableGrossSettlement, NonTradableNetSettlement, ETFPrimaryMarket, SharesPrimaryMarket,
             RightsPrimaryMarket, UnitPrimaryMarket, FundPrimaryMarket, ForeignIndexETFPrimaryMarket,
             WarrantPrimaryMarket, ReceiptPrimaryMarket, GermanPublicDebts, StockRollover);
// Passes no fallback text, unlike SecurityTypeToString, so CodeToName decides what an unlisted
// code looks like.
inline std::string SecuritySubTypeToString(TSecuritySubType type) { return CodeToName(type); }

// The system's own classification: the security types, and groups of its own at the top.
KESTRO_CODES(TBrevantiType, ntFutures, ntSpot, ntSpotOption, ntFutureOption, ntDerivativeTerm, ntStock,
             ntOption, ntForward, ntETF, ntIndex, ntOptionExercise, ntUnknown, ntEconomicIndicator,
             ntMultilegInstrument, ntCommonStock, ntPreferredStock, ntSecurityLoan, ntOptionOnIndex, ntRights,
             ntCorporateFixedIncome, ntMetals = 249, ntBonds, ntIndexFutures, ntCommodity, ntCrypto, ntForex,
             ntBrevantiSyntheticAsset);
// The first twenty codes, 0 to 19, run parallel to TSecurityType, and 255 is the synthetic asset
// in both. The groups between count up from 249, so one more group there needs a lower start, or
// the last code would pass 255.
inline std::string BrevantiTypeToString(TBrevantiType type) { return CodeToName(type); }

enum class TAfterType : uint8_t { After_D0, After_D1 };
// Unknown is the last value, 2, so a zeroed field would claim tftCash. TNewTickerInfo therefore
// sets tftUnknown explicitly.
enum class TTradeFundType : uint8_t { tftCash, tftMargin, tftUnknown };
enum class TCryptoType : uint8_t { ctSpot, ctFutures, ctOptions, ctReference, ctSyntetic };
// The numbers in the names are not the codes: csTradingGroup3 is 11 and csTradingGroup4 is 13.
// Likewise csNone is 8, while 0 means csSpot.
enum class TCryptoSubType : uint8_t {
  csSpot,
  csFutures,
  csVolatility,
  csPrediction,
  csMargin,
  csLeveraged,
  csTokenized,
  csOptions,
  csNone,
  csSyntetic,
  csInfo,
  csTradingGroup3,
  csOpenInterest,
  csTradingGroup4,
  csTradingGroup5,
  csNonTradable
};

// One component of an asset that is built from others, held in TNewTickerInfo::arInfoUnderlying.
struct InfoUnderlying {
  std::string strTicker;
  double sPercent = 0;  // its weight

  // The comparison of TNewTickerInfo reaches this through its vector and cannot do without it.
  // Weights are compared exactly, with no tolerance for rounding.
  bool operator==(const InfoUnderlying&) const = default;
};

// The reference data of one asset. Each thread keeps copies of its own.
struct TNewTickerInfo {
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  bool bImport = false;                // the calculation side has taken this up
  // Evaluated whenever a record is constructed without a value, so default records made on
  // different days are unequal.
  TDateTime dtChange = CurrentDate();  // last change of the information
  TAfterType AfterType = TAfterType::After_D0;
  int64_t nLote = 1;
  int32_t nMinTradeVolume = 1;
  int32_t nTickSizeDenominator = 2;  // decimals of prices, as the server gave them: bound before use
  double sMinPriceIncrement = 0.01;
  int64_t nMinOrderQtd = 1;
  int64_t nMaxOrderQtd = 100'000'000;
  uint8_t pcPriceCurrency = 0;  // currency ids
  uint8_t pcSettlCurrency = 0;
  // Set explicitly because the zero code is a real type, not an unknown one.
  TSecurityType stSecurityType = TSecurityType::Unknown;
  TSecuritySubType ssSecuritySubType = TSecuritySubType::Unknown;
  TBrevantiType ntBrevantiType = TBrevantiType::ntUnknown;
  std::string strDescription;
  std::string strNiceName;
  // Test for -1 before multiplying, or a missing multiplier turns the sign of the result.
  double sContractMultiplier = -1;  // -1: not given
  std::string strCFICode;
  TDateTime dtIssueDate = 0;
  std::string strGroup;
  std::string strAsset;  // root code
  // Ten days after construction, so a record whose maturity was not filled in does not look
  // expired at once. The same goes for dtValidity.
  TDateTime dtMaturity = CurrentDate() + 10;
  TDateTime dtValidity = CurrentDate() + 10;
  double sStrikePrice = 0;
  uint8_t pcStrikeCurrency = 0;
  uint8_t spdtOrvessaPriceDisplay = 255;  // 255: none
  bool bBuyOption = true;                 // a call, not a put
  // Order counts: the same components in another order make two records unequal.
  std::vector<InfoUnderlying> arInfoUnderlying;
  std::string strSetor;
  std::string strSubSetor;
  std::string strSegmento;
  TTipoAtivo atAtivoType{};
  int32_t nTimeZone = 0;
  double dPriceBookInc = 0.01;  // price step of the book
  double dMinOrderIncrement = 0.01;
  int32_t nQtdDigits = 0;
  // Starts at 0, unlike the price steps, so code that divides by it has to test it first.
  double dQtdIncrement = 0;
  int32_t nDisplayPriceDigits = 2;
  TPriceType ptPriceType = TPriceType::ptMonetary;
  std::string strCurrentContract;  // of a generic future
  std::string strISINCode;
  int32_t nQtdDigitsSuperDOM = 0;
  int64_t nQtdDefault = 1;
  bool bHistoric = false;         // no longer traded
  uint8_t esExerciseStyle = 255;  // 255: none
  double dMinNotional = 0;
  // The code of currency id 0, which is also the default of pcPriceCurrency. Setting one later
  // does not change the other.
  std::string strCurrency{CurrencyIdToCode(0)};
  bool bIsInvalid = false;
  bool bFromServer = false;
  std::string strAlgoHash;  // of a crypto currency
  std::string strProofType;
  std::string strBaseAsset;
  double dIPOPrice = 0;
  TDateTime dtFirstTradingDay = 0;
  // Takes the value of dPriceBookInc at construction, 0.01 unless the initialiser gives another,
  // and does not follow later changes. dPriceBookInc must stay declared above it, because members
  // are initialised in order of declaration.
  double dDSPriceMult = dPriceBookInc;
  TCryptoType ctCryptoType = TCryptoType::ctSpot;
  TCryptoSubType cstCryptoSubType = TCryptoSubType::csSpot;
  int32_t nDisplayQtyDigits = 2;
  int32_t nLeverage = 0;
  std::string strMarginAsset;
  bool bDailyOnly = false;
  TDateTime dtFirstTrade = 0;  // from when on data exists
  TDateTime dtFirstDaily = 0;
  TTradeFundType tFundType = TTradeFundType::tftUnknown;

  // Compares bookkeeping as well as market facts: bImport, dtChange and bFromServer count too, so
  // the same information with a new change date is unequal.
  bool operator==(const TNewTickerInfo&) const = default;
  std::string ToString() const;
};

// What a server says of an asset.
struct TInfoHolderRec {
  uint8_t nAction = 0;  // 0: new or changed, 1: removed
  TNewTickerInfo Info;
};

}  // namespace kestro
