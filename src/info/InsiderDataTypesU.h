#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Thread.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"

// What insiders of companies bought, sold and hold: requests, answers and alarms that the server watches.
namespace kestro {

// The window that shows insider data; 0 while there is none. It gets the answers by the numbers of the
// requests.
inline constinit std::atomic<platform::WindowId> g_InsiderInformationManagerHandle{0};

KESTRO_CODES(TInsiderInformationDataType, idtMove, idtBalance);
enum class TInsiderInformationGroupType : uint8_t {
  igtControlador,
  igtConselhoAdmin,
  igtDiretoria,
  igtTesouraria,
  igtOrgaosTec,
  igtOutros,
  igtTodos,
  igtConselhoFiscal
};
enum class TInsiderInformationOpType : uint8_t { iotBuy, iotSell, iotOthers, iotAll };
KESTRO_CODES(TInsiderAlarmType, atAny, atAtivo, atIndice, atBolsa);
KESTRO_CODES(TInsiderActionAlarm, iaCreate, iaEdit, iaDelete);
enum class TInsiderResultType : uint8_t { rtError, rtSuccess };

TInsiderInformationGroupType IntToInsiderGroupType(uint8_t value);      // unknown ones count as igtOutros
std::string InsiderGroupTypeToStr(TInsiderInformationGroupType group);  // in the user's language
std::string InsiderOpTypeToStr(TInsiderInformationOpType type);         // in the user's language

// ---- Requests. Those that the "Same" functions find equal differ at most in who asks.

struct TSubsInsiderInformation {
  uint16_t nInsiderID = 0;  // the view that asks
  bool bSubscribe = false, bChangeDate = false;
  TAssetIdentifier AssetID;
  TInsiderInformationDataType idtType{};

  std::string ToString() const;
};
bool SameInsiderSubscription(const TSubsInsiderInformation& a, const TSubsInsiderInformation& b);

struct TInsiderInformationRequest {
  uint16_t nInsiderID = 0;
  TAssetIdentifier AssetID;
  TInsiderInformationDataType idtType{};
  TDateTime dtBegin = 0, dtEnd = 0;

  std::string ToString() const;
};
bool SameInsiderInformationRequest(const TInsiderInformationRequest& a, const TInsiderInformationRequest& b);

struct TInsiderRankingRequest {
  uint16_t nInsiderID = 0;
  uint8_t nBolsa = 0, nCountryID = 0;
  TDateTime dtBegin = 0, dtEnd = 0;

  std::string ToString() const;
};
bool SameInsiderRankingRequest(const TInsiderRankingRequest& a, const TInsiderRankingRequest& b);

// ---- History of an asset

struct TInsiderInformationDataBalance {
  std::string strPlayer, strMobValue, strCaract;
  int64_t nQtd = 0;
};

struct TInsiderInformationDataMove {
  int32_t nDay = 0;
  std::string strInterm;
  int32_t nAgent = 0;
  std::string strOperat;
  TInsiderInformationOpType iotOperat{};
  double dPrice = 0, dVol = 0, dFreeFloat = 0, dCapital = 0;
  TInsiderInformationDataBalance idBalanceMove;
};

// One insider on one date.
struct TInsiderInformationData {
  TDateTime dtDate = 0;
  TInsiderInformationGroupType igtGroup{};
  std::string strName, strCpfCnpj, strQualif;
  std::vector<TInsiderInformationDataMove> lstMove;
  std::vector<TInsiderInformationDataBalance> lstBalanceInitial, lstBalanceFinal;
};

struct TInsiderInformationResponse {
  int32_t nInsiderID = 0;
  TAssetIdentifier AssetID;
  int32_t nBolsaID = 0;
  bool bChangeDate = false;
  TInsiderInformationDataType idtType{};
  std::vector<TInsiderInformationData> lstData;
};

// ---- Ranking, screening and alarms

struct TInsiderFilterRequest {
  TInsiderInformationGroupType gtPlayer{};
  double dVolume = 0, dQtdPct = 0;
};

struct TInsiderRankingData {
  std::string strTicker;
  std::vector<TInsiderFilterRequest> lstData;
};

struct TInsiderRankingResponse {
  int32_t nInsiderID = 0, nBolsaID = 0, nCountryID = 0;
  TDateTime dtBegin = 0, dtEnd = 0;
  std::vector<TInsiderRankingData> lstData;
};

struct TInsiderScreeningData {
  std::string strTicker;
  uint8_t nBolsa = 0;
  TDateTime dtDate = 0;
  TInsiderInformationGroupType gtGroup{};
  std::string strName, strCPFCNPJ, strQualif, strValueMob, strFeature, strInter;
  int32_t nAgent = 0;
  std::string strOperation;
  TInsiderInformationOpType opType{};
  int64_t nQtd = 0;
  double dPrice = 0, dVolume = 0, dFreeFloat = 0, dCapital = 0, dMarketValue = 0;
};

// Request and answer in one.
struct TInsiderServerScreening {
  TInsiderInformationOpType opType = TInsiderInformationOpType::iotAll;
  TInsiderAlarmType atType = TInsiderAlarmType::atAny;
  std::string strDescription;
  int32_t nStartIndex = 0, nItemCount = 100, nTotalCount = 0;
  TDateTime dtBegin = 0, dtEnd = 0;
  std::map<TInsiderInformationGroupType, TInsiderFilterRequest> dctFilters;
  std::vector<TInsiderScreeningData> lstData;
};
std::string InsiderScreeningRequestToStr(const TInsiderServerScreening& screening);

struct TInsiderServerAlarm {
  TInsiderActionAlarm iaAction{};
  int64_t nAlarmID = 0;
  TInsiderInformationOpType opType{};
  TInsiderAlarmType atType{};
  std::string strDescription, strSound;
  int32_t nColor = 0;
  std::vector<TInsiderFilterRequest> lstData;
  std::string strFilterName;
  TDateTime dtDate = 0;
};
std::string InsiderAlarmRequestToStr(const TInsiderServerAlarm& alarm);

struct TInsiderAlarmResponse {
  int64_t nAlarmID = 0;
  TInsiderResultType rtResult{};
  std::string strResult;
  TInsiderServerAlarm saRequest;  // as it was sent; a new alarm with the id that it got
};

struct TInsiderAlarmTrigger {
  int64_t nAlarmID = 0;
  std::string strMessage;
  TDateTime dtDate = 0;
};

// Request and answer in one: all alarms, or those that changed after a date.
struct TInsiderServerSummary {
  TDateTime dtLastUpdate = 0;
  bool bFull = false;
  int32_t nChecksum = 0;
  std::vector<TInsiderServerAlarm> lstData;
};

}  // namespace kestro
