/*
 * Defines versioned plain records for depth, auction, quote and asset data, plus two functions
 * that turn book rows into the first two of them. Each record opens with Version, which starts at
 * 0, the one version that those functions accept. Texts and lists have their length in the field
 * after them, and the raw pointers among them own nothing. Fields lie in memory in the order of
 * their declaration, so one inserted midway moves those behind it.
 */
#pragma once

#include <cstdint>

#include "KestroDLL.h"
#include "records/BookRecords.h"
#include "records/CorporateEventRecords.h"
#include "records/DLLDataTypesU.h"
#include "records/TickerInfoRecords.h"

// Books, quotes and assets as the asset and book objects of the exported interface fill them in.
namespace kestro {

// One price of a price book.
struct TPriceDepthEntry {
  // The filler reads this and never writes it: a caller that sets another value gets false back
  // and finds the rest of its entry unchanged.
  uint8_t Version = 0;
  KestroDouble Price = 0;
  KestroInt64 Quantity = 0;
  uint32_t Count = 0;
};

// One offer of an offer book.
struct TMarketDepthEntry {
  // Tested before the date is converted, so a refused entry keeps its old date too.
  uint8_t Version = 0;
  SYSTEMTIME OfferDate{};
  KestroDouble Price = 0;
  KestroInt64 Quantity = 0;
  int32_t AgentID = 0;
  KestroInt64 OfferID = 0;
};

// Of the auction.
struct TTheoreticalRec {
  uint8_t Version = 0;
  KestroDouble Price = 0;
  KestroInt64 Quantity = 0;
};

// One price with its quantity for each of the two sides. A side that nobody sets stays 0 in both
// fields.
struct TBidAsk {
  uint8_t Version = 0;
  KestroDouble BuyOfferPrice = 0;
  KestroInt64 BuyOfferQuantity = 0;
  KestroDouble SellOfferPrice = 0;
  KestroInt64 SellOfferQuantity = 0;
};

// The values of an asset's day.
struct TLastQuote {
  uint8_t Version = 0;
  SYSTEMTIME DateTime{};
  // Volume, Quantity and Trades each have a buyer and a seller counterpart. The record does not
  // make the two add up to the total.
  KestroDouble Open = 0, Max = 0, Min = 0, Close = 0, Volume = 0, Adjust = 0, VolumeBuyer = 0,
               VolumeSeller = 0;
  KestroInt64 Quantity = 0;
  uint32_t Trades = 0;
  KestroInt64 OpenContracts = 0, BuyerQuantity = 0, SellerQuantity = 0;
  uint32_t BuyerTrades = 0, SellerTrades = 0;
};

// One result of a search.
struct TQueryAssetResultIn {
  uint8_t Version = 0;
  TAssetIdentifierIn AssetID;
  TString1In Name{};
  int32_t NameLength = 0;
  KestroDouble Close = 0, Variation = 0;
  TContractStatus ContractStatus{};
};

// One underlying asset and its share; TAssetInfoIn points to these.
struct TAssetUnderlyingInfoIn {
  uint8_t Version = 0;
  TTicker Ticker{};
  // Eight bits wide, unlike the other lengths in this header, so 255 is the most it can hold.
  uint8_t TickerLength = 0;
  KestroDouble Percent = 0;  // its weight
};

// The full description of one asset. Codes, amounts and dates come first, then the texts as pairs
// of pointer and length, then the underlyings and the flags. Each pointer starts as null and its
// length as 0.
struct TAssetInfoIn {
  uint8_t Version = 0;
  TAssetIdentifierRec AssetID;
  SYSTEMTIME ChangeDate{};
  TAfterType AfterType{};
  KestroInt64 LotSize = 0;
  int32_t MinTradeVolume = 0, TickSizeDenominator = 0;
  KestroDouble MinPriceIncrement = 0;
  KestroInt64 MinOrderQtd = 0, MaxOrderQtd = 0;
  uint8_t PriceCurrency = 0, SettlCurrency = 0;
  TSecurityType SecurityType{};
  TSecuritySubType SecuritySubType{};
  TBrevantiType BrevantiType{};
  KestroDouble ContractMultiplier = 0;
  // Unset dates are all zeros. A SYSTEMTIME counts months and days from 1, so no real date looks
  // like that.
  SYSTEMTIME IssueDate{}, MaturityDate{}, ValidityDate{};
  KestroDouble StrikePrice = 0;
  uint8_t StrikeCurrency = 0, OrvessaPriceDisplay = 0;
  TTipoAtivo AssetType{};
  int32_t TimeZone = 0;
  KestroDouble PriceBookInc = 0, MinOrderIncrement = 0;
  int32_t QtdDigits = 0;
  KestroDouble QtdIncrement = 0;
  int32_t DisplayPriceDigits = 0;
  TPriceType PriceType{};
  int32_t QtdDigitsSuperDOM = 0;
  KestroInt64 QtdDefault = 0;
  uint8_t ExerciseStyle = 0;
  KestroDouble MinNotional = 0, IPOPrice = 0;
  SYSTEMTIME FirstTradingDay{};
  KestroDouble DSPriceMult = 0;
  TCryptoType CryptoType{};
  TCryptoSubType CryptoSubType{};
  int32_t DisplayQtyDigits = 0, Leverage = 0;
  SYSTEMTIME FirstTradeTime{}, FirstDailyTime{};
  TTradeFundType FundType{};
  KestroInt64 GlobalAssetID = 0;
  int32_t GlobalInstanceID = 0;
  // Copying the record copies this pointer and not the text, so a reader that keeps the record for
  // longer than the text lives must copy the text as well.
  const char16_t* Description = nullptr;
  int32_t DescriptionLength = 0;
  const char16_t* NiceName = nullptr;
  int32_t NiceNameLength = 0;
  const char16_t* Group = nullptr;
  int32_t GroupLength = 0;
  const char16_t* AssetString = nullptr;
  int32_t AssetStringLength = 0;
  const char16_t* Sector = nullptr;
  int32_t SectorLength = 0;
  const char16_t* SubSector = nullptr;
  int32_t SubSectorLength = 0;
  const char16_t* Segment = nullptr;
  int32_t SegmentLength = 0;
  const char16_t* CurrentContract = nullptr;
  int32_t CurrentContractLength = 0;
  const char16_t* ISINCode = nullptr;
  int32_t ISINCodeLength = 0;
  const char16_t* CFICode = nullptr;
  int32_t CFICodeLength = 0;
  const char16_t* CurrencyString = nullptr;
  int32_t CurrencyStringLength = 0;
  const char16_t* AlgoHash = nullptr;
  int32_t AlgoHashLength = 0;
  const char16_t* ProofType = nullptr;
  int32_t ProofTypeLength = 0;
  const char16_t* BaseAsset = nullptr;
  int32_t BaseAssetLength = 0;
  const char16_t* MarginAsset = nullptr;
  int32_t MarginAssetLength = 0;
  // An array, with UnderlyingInfoLength as its length.
  const TAssetUnderlyingInfoIn* UnderlyingInfo = nullptr;
  int32_t UnderlyingInfoLength = 0;
  uint32_t Flags = 0;
};

// A corporate event.
struct TMarketEventIn {
  uint8_t Version = 0;
  AdjustType EventType{};
  KestroDouble Value = 0;
  TString1In Observation{};
  int32_t ObservationLength = 0;
  SYSTEMTIME EventDate{}, ApprovedDate{}, PaymentDate{};
  uint32_t Flags = 0;
};

// One exchange; both of its ids are single bytes, so they run from 0 to 255.
struct TExchangeIn {
  uint8_t Version = 0, ExchangeID = 0;
  const char16_t* Name = nullptr;
  int32_t NameLength = 0;
  uint8_t OriginalExchangeID = 0;
  int32_t DelaySeconds = 0;
  uint32_t Flags = 0;
};

// Fill an entry of version 0; of any other version they leave it alone and return false.
bool TryPriceLevelToDepthEntry(const BookPriceGroup& level, TPriceDepthEntry& entry);
// Version stays 0 after a success, so the same entry can be filled again for the next offer.
bool TryBookOfferToMarketDepthEntry(const BookOffer& offer, TMarketDepthEntry& entry);

}  // namespace kestro
