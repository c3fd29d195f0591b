#include "algo/AlgoDefaultConfigsU.h"

#include <cstring>
#include <stdexcept>
#include <type_traits>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/RegistryUtilsU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr std::string_view kLine = "\n\r";

RegistryKey KeyOf(std::string_view strSubkey) {
  return RegistryKey(RegistryPaths().strAlgoritmosKey).Subkey(strSubkey);
}

// Takes the fields that there are in the store, each by its name.
class TLoader {
 public:
  explicit TLoader(RegistryKey key) : m_Key(std::move(key)) { m_Key.Create(); }

  template <class T>
  void operator()(std::string_view name, T& field) const {
    const auto value = m_Key.Read(name);
    if (!value) return;
    const bool isBinary = std::is_floating_point_v<T>;
    if ((value->kind == platform::RegistryValue::Kind::Binary) != isBinary ||
        (isBinary && value->data.size() != sizeof(double))) {
      throw std::runtime_error("Invalid data type for '" + std::string(name) + "'");
    }
    if constexpr (std::is_floating_point_v<T>) {
      std::memcpy(&field, value->data.data(), sizeof field);
    } else if constexpr (std::is_same_v<T, std::string>) {
      field = value->data;
    } else {
      field = static_cast<T>(RegReadIntegerDefault(m_Key, name, static_cast<int32_t>(field)));
    }
  }
  void operator()(std::string_view name, std::vector<int32_t>& list) const {
    constexpr int32_t kMost = 1'000;
    int32_t count = 0;
    (*this)(std::string(name) + "Count", count);
    if (count < 0 || count > kMost) {
      LogError(RecordText("TAlgoritmosConfigManager.LoadDefaultsFromReg : ", name, "Count=", count));
      count = 0;
    }
    list.assign(static_cast<size_t>(count), 0);
    for (size_t i = 0; i < list.size(); ++i) (*this)(std::string(name) + "_" + std::to_string(i), list[i]);
  }

 private:
  const RegistryKey m_Key;
};

class TSaver {
 public:
  explicit TSaver(RegistryKey key) : m_Key(std::move(key)) {}

  template <class T>
  void operator()(std::string_view name, const T& field) const {
    if constexpr (std::is_floating_point_v<T>) {
      RegWriteDouble(m_Key, name, field);
    } else if constexpr (std::is_same_v<T, std::string>) {
      RegWriteString(m_Key, name, field);
    } else {
      RegWriteInteger(m_Key, name, static_cast<int32_t>(field));
    }
  }
  void operator()(std::string_view name, const std::vector<int32_t>& list) const {
    (*this)(std::string(name) + "Count", list.size());
    for (size_t i = 0; i < list.size(); ++i) (*this)(std::string(name) + "_" + std::to_string(i), list[i]);
  }

 private:
  const platform::GatheredChanges m_Changes;
  const RegistryKey m_Key;
};

// The names under which fields are stored: one list for both ways.

template <class Record, class Way>
void StoreCommon(Record& r, const Way& way) {
  way("bUseDefaultAcc", r.bUseDefaultAcc);
  way("nBrokerID", r.nBrokerID);
  way("strAccountID", r.strAccountID);
  way("ftFeed", r.ftFeed);
  way("bCustomDate", r.bCustomDate);
  way("dtBegin", r.dtBegin);
  way("dtEnd", r.dtEnd);
  way("emMethod", r.emMethod);
  way("bUseDefaultStrategy", r.bUseDefaultStrategy);
}

template <class Record, class Way>
void StoreParticipativa(Record& r, bool isOportunista, const Way& way) {
  way("psStrategy", r.psStrategy);
  way("aesStyle", r.aesStyle);
  way("dMarketShare", r.dMarketShare);
  way("bFilterSuperior", r.bFilterSuperior);
  way("dSuperior", r.dSuperior);
  way("bFilterDirect", r.bFilterDirect);
  way("bFilterAuction", r.bFilterAuction);
  way("bFilterOwn", r.bFilterOwn);
  way("bFilterInterrupted", r.bFilterInterrupted);
  way("bFilterBeyondLimit", r.bFilterBeyondLimit);
  way("bFilterTermos", r.bFilterTermos);
  way("nOldVolume", r.nOldVolume);
  way("bForcePosition", r.bForcePosition);
  way("nForcePosition", r.nForcePosition);
  way("bRandom", r.bRandom);
  way("bKeepPosition", r.bKeepPosition);
  way("bMultipleOrders", r.bPartiMultiOrders);
  way("nLimitPrice", r.lpcLimitPrice);
  way("dPercPrice", r.dPercPrice);
  way("nNewInterventions", r.icInterventions);
  way("nFixedIntervention", r.nFixedIntervention);
  way("dAggressiveness", r.dAggressiveness);
  way("nMaxSpread", r.nMaxSpread);
  if (!isOportunista) way("dHedgeFin", r.dHedgeFin);
  way("bAutoRedist", r.bAutoRedist);
  if (isOportunista) way("bIcebergB3", r.bIcebergB3);
}

template <class Record, class Way>
void StoreSpread(Record& r, const Way& way) {
  way("bIsDI", r.bIsDI);
  way("ssStrategy", r.ssStrategy);
  way("nLotes", r.nLotes);
  way("bAutoFix", r.bAutoFix);
  way("nCorrectionTimer", r.nCorrectionTimer);
  way("crRoutine", r.crRoutine);
  way("bChangeLote", r.bChangeLote);
  way("bMultiOrders", r.bSpreadMultiOrders);
  way("bTrimFat", r.bTrimFat);
  way("bChaseTarget", r.bChaseTarget);
  way("nMaxOrder", r.mocMaxOrder);
  way("dMaxOrder", r.dMaxOrder);
  way("frRule", r.frRule);
  way("bAutoComplete", r.bAutoComplete);
}

template <class Record, class Way>
void StoreCorvath(Record& r, const Way& way) {
  way("nQtd", r.nQtd);
  way("bAllowReentry", r.bAllowReentry);
  way("dTargetMin", r.dTargetMin);
  way("dTargetMax", r.dTargetMax);
  way("nBookMinQtd", r.nBookMinQtd);
  way("dMarketSharePerc", r.dMarketSharePerc);
  way("nBreakeven", r.nBreakeven);
  way("nStopLoss", r.nStopLoss);
  way("nSpreadLoss", r.nSpreadLoss);
  way("MarketMakers", r.lstMarketMakers);
  way("bZeroPosition", r.bZeroPosition);
}

template <class Record, class Way>
void StoreConfig(Record& r, const Way& way) {
  StoreCommon(r, way);
  if (auto* const p = std::get_if<0>(&r.Values))
    StoreParticipativa(*p, r.tctType == TTaskConfigType::tctOportunista, way);
  if (auto* const s = std::get_if<1>(&r.Values)) StoreSpread(*s, way);
  if (auto* const c = std::get_if<2>(&r.Values)) StoreCorvath(*c, way);
}

template <class Record, class Way>
void StorePopup(Record& r, const Way& way) {
  way("bAutoAccept", r.bAutoAccept);
  way("bUpdate", r.bUpdate);
  way("bChange", r.bChange);
  way("bShowPopUp", r.bShowPopUp);
  way("bSoundOn", r.bSoundOn);
  way("strSound", r.strSound);
}

template <class Access>
bool Guarded(std::string_view where, Access&& access) {
  return platform::Guard(access, [&] { LogError(std::string(where) + CurrentExceptionText()); });
}

constexpr TDateTime TimeOfDay(int hour, int minute) { return (hour * 60 + minute) / 1440.0; }

}  // namespace

TAlgoDefaultConfig TAlgoDefaultConfig::Create(TTaskConfigType tctType, bool bIsDI) {
  using enum TTaskConfigType;
  TAlgoDefaultConfig config{.tctType = tctType};
  if (tctType == tctSpread) {
    config.Values = TSpreadDefaults{
        .ssStrategy = bIsDI ? TSpreadStrategy::ssFRA : TSpreadStrategy::ssPriceDiff, .bIsDI = bIsDI};
    return config;
  }
  config.dtBegin = TimeOfDay(9, 0);
  config.dtEnd = TimeOfDay(16, 54);
  if (tctType == tctOportunista)
    config.Values = TParticipativaDefaults{.icInterventions = 2, .bAutoRedist = false};
  if (tctType == tctCustomCorvath) {
    config.dtEnd = TimeOfDay(16, 20);
    config.emMethod = 255;
    config.Values = TCorvathFields{.nQtd = 2'000,
                                   .dTargetMin = 0.02,
                                   .dTargetMax = 0.15,
                                   .nBookMinQtd = 100'000,
                                   .dMarketSharePerc = 20,
                                   .nBreakeven = 100'000,
                                   .nStopLoss = 200'000,
                                   .bZeroPosition = true};
  }
  return config;
}

bool TAlgoDefaultConfig::Load(std::string_view strSubkey) {
  return Guarded("TAlgoritmosConfigManager.LoadDefaultsFromReg : ", [&] {
    const TLoader loader(KeyOf(strSubkey));
    TTaskConfigType stored = tctType;
    loader("ttType", stored);
    if (stored > TTaskConfigType::tctOportunista) throw std::runtime_error("Invalid ttType");
    if (stored != tctType) *this = Create(stored);
    StoreConfig(*this, loader);
  });
}

void TAlgoDefaultConfig::Save() const {
  static constexpr std::string_view kSubkeys[] = {"Participativa", "Spread", "Corvath", "Oportunista"};
  const auto* const spread = std::get_if<TSpreadDefaults>(&Values);
  const std::string_view subkey =
      spread && spread->bIsDI ? "SpreadDI" : kSubkeys[static_cast<size_t>(tctType) % 4];
  Guarded("TAlgoritmosConfigManager.SaveDefault : ", [&] {
    const TSaver saver(KeyOf(subkey));
    saver("ttType", tctType);
    StoreConfig(*this, saver);
  });
}

std::string TAlgoDefaultConfig::ToString() const {
  if (std::holds_alternative<TCorvathFields>(Values)) return {};
  const std::string common = RecordText(
      "UseDefaultAcc=", bUseDefaultAcc, kLine, "BrokerID=", nBrokerID, kLine, "AccountID=", strAccountID,
      kLine, "Feed=", ftFeed, kLine, "Begin=", DateTimeToStr(dtBegin), kLine, "End=", DateTimeToStr(dtEnd),
      kLine, "Method=", emMethod, kLine, "UseDefaultStrategy=", bUseDefaultStrategy, kLine,
      "CustomDate=", bCustomDate, kLine, "Strategy=");
  if (const auto* const s = std::get_if<TSpreadDefaults>(&Values)) {
    return common +
           RecordText(SpreadStrategyToStr(s->ssStrategy), kLine, "IsDI=", s->bIsDI, kLine,
                      "Lotes=", s->nLotes, kLine, "AutoFix=", s->bAutoFix, kLine,
                      "CorrectionTimer=", s->nCorrectionTimer, kLine,
                      "CorrectionRoutine=", CorrectionRoutineToStr(s->crRoutine), kLine,
                      "ChangeLote=", s->bChangeLote, kLine, "SpreadMultiOrders=", s->bSpreadMultiOrders,
                      kLine, "TrimFat=", s->bTrimFat, kLine, "ChaseTarget=", s->bChaseTarget, kLine,
                      "MaxOrderCalc=", s->mocMaxOrder, kLine, "MaxOrder=", s->dMaxOrder, kLine,
                      "FishingRule=", FishingRuleToStr(s->frRule), kLine, "AutoComplete=", s->bAutoComplete);
  }
  const auto& p = std::get<TParticipativaDefaults>(Values);
  return common +
         RecordText(ParticipationStrategyToStr(p.psStrategy), kLine,
                    "ExecutionStyle=", ExecutionStyleToStr(p.aesStyle), kLine, "MarketShare=", p.dMarketShare,
                    kLine, "FilterSuperior=", p.bFilterSuperior, kLine, "Superior=", p.dSuperior, kLine,
                    "FilterDirect=", p.bFilterDirect, kLine, "FilterAuction=", p.bFilterAuction, kLine,
                    "FilterOwn=", p.bFilterOwn, kLine, "FilterInterrupted=", p.bFilterInterrupted, kLine,
                    "ForcePosition=", p.bForcePosition, kLine, "FilterTermos=", p.bFilterTermos, kLine,
                    "FilterBeyondLimit=", p.bFilterBeyondLimit, kLine, "OldVolume=", p.nOldVolume, kLine,
                    "MaxSpread=", p.nMaxSpread, kLine, "ForcePositionTime=", p.nForcePosition, kLine) +
         RecordText("Random=", p.bRandom, kLine, "KeepPosition=", p.bKeepPosition, kLine,
                    "PartiMultiOrders=", p.bPartiMultiOrders, kLine, "LimitPriceCalc=", p.lpcLimitPrice,
                    kLine, "PercPrice=", p.dPercPrice, kLine, "InterventionsCalc=", p.icInterventions, kLine,
                    "FixedIntervention=", p.nFixedIntervention, kLine, "Aggressiveness=", p.dAggressiveness,
                    kLine, "HedgeFinPerc=", p.dHedgeFin, kLine, "IcebergB3=", p.bIcebergB3);
}

std::string TInBrokerPopupConfig::ToString() const {
  return RecordText("AutoAccept=", bAutoAccept, kLine, "Change=", bChange, kLine, "ShowPopUp=", bShowPopUp,
                    kLine, "SoundOn=", bSoundOn, kLine, "Sound=", strSound, kLine);
}

void TInBrokerPopupConfig::Load(std::string_view strID) {
  Guarded(RecordText("TAlgoritmosConfigManager.LoadInBrokerDefaults : strID=", strID, " Message="),
          [&] { StorePopup(*this, TLoader(KeyOf("InBroker").Subkey(strID))); });
}

void TInBrokerPopupConfig::Save(std::string_view strID) const {
  Guarded(RecordText("TAlgoritmosConfigManager.SaveInBrokerDefault : strID=", strID, " Message="),
          [&] { StorePopup(*this, TSaver(KeyOf("InBroker").Subkey(strID))); });
}

}  // namespace kestro
