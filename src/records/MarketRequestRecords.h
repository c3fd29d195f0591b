#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/MarketCodes.h"
#include "records/MarketDataRecords.h"
#include "records/TickerInfoRecords.h"

// What is asked of the market-data server about assets, the answers, and small reference data.
namespace kestro {

// ---- Searches

KESTRO_CODES(TTickerSearchType, Default, Replay, BTC, Unknown = 255);
inline std::string TickerSearchTypeToString(TTickerSearchType type) { return CodeToName(type); }

KESTRO_CODES(TMarketType, Spots, Futures, Stocks, Options, CryptoSpots, CryptoFutures, CryptoOptions, Forex,
             Commodity, Default = 254);
inline std::string MarketTypeToString(TMarketType type) { return CodeToName(type); }

KESTRO_CODES(TSearchResultType, rtHard, rtSoft);
inline std::string SearchResultTypeToString(TSearchResultType type) { return CodeToShortName(type, "rt"); }

struct TReqTickerMsgRec {
  std::string strWord;
  TTickerSearchType SearchType{};
  TMarketType SecurityType{};
  TSecuritySubType SecuritySubType{};
  std::string strBolsa;  // exchange codes
  std::string strCountry;
  TSearchResultType ResultType{};
};

struct TickerListItem {
  TAssetIdentifier AssetID;
  std::string strName;
  double dClose = 0;
  double dVariation = 0;
  TContractStatus csContract{};
};

struct TTickerListReq {
  std::string strSearch;
  std::vector<TickerListItem> lstTicker;  // received so far
};

// ---- Security lists

struct SecurityList {
  std::string strTicker;
  uint8_t nBolsa = 0;
  TSecurityListType slType{};
  TBrevantiType ntType{};

  bool operator==(const SecurityList&) const = default;
};

struct TSecurityAssetID {
  TAssetIdentifier AssetID;
  std::string NiceName;
  TDateTime dtValidity = 0;
  double dStrikePrice = 0;
  uint8_t esStyle = 0;  // exercise style
  uint8_t osType = 0;   // see OptionTypeToLetter
};
using TSecurityAssetIDList = std::vector<TSecurityAssetID>;

// Orders by the key texts of the assets alone.
struct TSecurityAssetIDComparer {
  bool operator()(const TSecurityAssetID& left, const TSecurityAssetID& right) const;
};

// A request for a security list and what has arrived of it.
struct TResultSecurityList {
  SecurityList Security;
  std::optional<TSecurityAssetIDList> AssetList;  // none before the first answer
  int64_t nStart = 0;                             // when it was asked (HighResNowNs)
};

// ---- The price of an asset at one moment

struct TReqAssetPrice {
  std::string strTicker;
  uint8_t nBolsa = 0;
  TDateTime dtDate = 0;
};

struct TAssetMomentPrice : TReqAssetPrice {
  double dPrice = 0;
};

// ---- Reference data

struct HolidayTypeRec {
  uint8_t nBolsa = 0;
  TDateTime dtHoliday = 0;
  TDateTime dtOpen = 0;  // of a shortened session
  TDateTime dtClose = 0;
  std::string strDescript;  // at most 255 characters of one byte
};

struct TAtivoDeUmIndice {
  TAssetIdentifier AssetID;
  double dParticipacaoEmPorcentagem = 0;  // weight in percent
  double sTheoreticalQtd = 0;
};

struct TFatorReducaoIndice {
  std::string strIndice;
  double dRedutor = 0;
};

struct TExchangeRankingType {
  uint16_t nRankID = 0;
  uint8_t rtType = 0;
  std::string strLabel;
};

struct TExchangeRankingValue {
  uint16_t nRankID = 0;
  double dValue = 0;
};

using MByteArray = std::vector<uint8_t>;

// The services that travel on the Info connection.
KESTRO_CODES(TInfoService, Recommendation, Shop, YoutubeService, NewsService, ProfileService, TradingRoom,
             Notification, Sefiras, Pelmor, PriceAlarm, StrategyStore = 12, PriceAlarmSwitcher = 15,
             MessageSwitcher, Social, MessageServiceHB, MediaService, SocialCache, KestroAI);
inline std::string InfoServiceToString(TInfoService service) { return CodeToName(service, ""); }

}  // namespace kestro
