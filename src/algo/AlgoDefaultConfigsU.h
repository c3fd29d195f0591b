#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "algo/AlgoritmosDataTypesU.h"

// What the windows of algorithmic orders begin with, as the user has set it. Codes without an enumeration
// belong to those windows.
namespace kestro {

KESTRO_CODES(TTaskConfigType, tctParticipativa, tctSpread, tctCustomCorvath, tctOportunista);

struct TParticipativaDefaults {
  TParticipativaStrategy psStrategy = TParticipativaStrategy::psNone;
  TAlgoExecutionStyle aesStyle = TAlgoExecutionStyle::aesMarketPrice;
  double dMarketShare = 0;
  bool bFilterSuperior = false;
  double dSuperior = 0;
  // Trades that don't count
  bool bFilterDirect = true, bFilterAuction = true, bFilterOwn = true, bFilterInterrupted = true;
  bool bForcePosition = true, bFilterTermos = true, bFilterBeyondLimit = true;
  int32_t nOldVolume = 0, nMaxSpread = 0;
  int32_t nForcePosition = 1;  // seconds
  bool bRandom = false, bKeepPosition = false, bPartiMultiOrders = false;
  uint8_t lpcLimitPrice = 0;
  double dPercPrice = 0;
  uint8_t icInterventions = 5;
  int32_t nFixedIntervention = 0;
  double dAggressiveness = 0;
  double dHedgeFin = 100;  // percent
  bool bAutoRedist = true, bIcebergB3 = false;
};

struct TSpreadDefaults {
  TSpreadStrategy ssStrategy{};
  bool bIsDI = false;  // spreads of interest-rate futures
  int32_t nLotes = 0;
  bool bAutoFix = false;
  int32_t nCorrectionTimer = 0;
  TCorrectionRoutine crRoutine{};
  bool bChangeLote = false, bSpreadMultiOrders = false, bTrimFat = false, bChaseTarget = false;
  uint8_t mocMaxOrder = 0;
  double dMaxOrder = 0;
  TFishingRule frRule{};
  bool bAutoComplete = false;
};

struct TAlgoDefaultConfig {
  bool bUseDefaultAcc = false;
  int32_t nBrokerID = -1;
  std::string strAccountID;
  uint8_t ftFeed = 0;
  TDateTime dtBegin = 0, dtEnd = 0;  // times of day
  uint8_t emMethod = 0;
  bool bUseDefaultStrategy = false, bCustomDate = false;
  TTaskConfigType tctType{};
  std::variant<TParticipativaDefaults, TSpreadDefaults, TCorvathFields> Values;  // as tctType says

  // What a user has who never changed anything.
  static TAlgoDefaultConfig Create(TTaskConfigType tctType, bool bIsDI = false);
  std::string ToString() const;  // nothing for brokers' own strategies

  // Below the key of algorithmic orders. What the store lacks stays as it is; false when a value there is of
  // another kind, which is logged.
  bool Load(std::string_view strSubkey);
  void Save() const;  // under the name of its kind
};

// What a desk's window does when a care order comes, changes or is cancelled.
struct TInBrokerPopupConfig {
  bool bAutoAccept = false, bUpdate = false, bChange = false, bShowPopUp = true, bSoundOn = true;
  std::string strSound = "NOTIFY.WAV";

  std::string ToString() const;
  void Load(std::string_view strID);
  void Save(std::string_view strID) const;
};

}  // namespace kestro
