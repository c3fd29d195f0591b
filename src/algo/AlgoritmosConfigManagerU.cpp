#include "algo/AlgoritmosConfigManagerU.h"

#include "core/RegistryUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr std::string_view kPairKey = "LongShort";

struct TDefaultKind {
  TTaskConfigType tctType;
  std::string_view strSubkey, strSetter;
  bool bIsDI = false;
};
constexpr TDefaultKind kDefaults[] = {
    {TTaskConfigType::tctParticipativa, "Participativa", "SetDefaultParticipativa"},
    {TTaskConfigType::tctOportunista, "Oportunista", "SetDefaultOportunista"},
    {TTaskConfigType::tctSpread, "Spread", "SetDefaultSpread Spread"},
    {TTaskConfigType::tctSpread, "SpreadDI", "SetDefaultSpreadDI SpreadDI", true},
    {TTaskConfigType::tctCustomCorvath, "Corvath", ""},
};
constexpr std::string_view kPopups[] = {"General", "Modify", "Cancel"};

RegistryKey AlgoKey() { return RegistryPaths().strAlgoritmosKey; }
std::string_view SectionOf(const TAlgoSettingRow& row) {
  return row.Kind == TAlgoSettingKind::Color ? "Colors" : "";
}

std::string ValueText(const TAlgoSettingRow& row, double value) {
  switch (row.Kind) {
    case TAlgoSettingKind::Bool:
      return BoolToText(value != 0);
    case TAlgoSettingKind::Double:
      return FloatToStr(value);
    case TAlgoSettingKind::Time:
      return TimeText(value);
    default:
      return std::to_string(static_cast<int32_t>(value));
  }
}

void LogDefault(std::string_view strWhere, const TAlgoDefaultConfig& config) {
  const std::string text = config.ToString();
  if (!text.empty()) LogAlgoritmos(RecordText("TAlgoritmosConfigManager.", strWhere, " Config:\n\r", text));
}

}  // namespace

TAlgoritmosConfigManager::TAlgoritmosConfigManager() {
  for (size_t i = 0; i < m_arNumbers.size(); ++i) m_arNumbers[i] = TAlgoSetting(i).Row().dDefault;
  for (size_t i = 0; i < m_arDefaults.size(); ++i)
    m_arDefaults[i] = TAlgoDefaultConfig::Create(kDefaults[i].tctType, kDefaults[i].bIsDI);
  LoadAllConfigs();
}

// Each step reports what it can't read, and the next one follows.
void TAlgoritmosConfigManager::LoadAllConfigs() {
  const platform::GatheredChanges changes;
  LoadDefaults();
  for (size_t i = 0; i < m_arPopups.size(); ++i) m_arPopups[i].Load(kPopups[i]);
  const RegistryKey key = AlgoKey();
  std::string text = "TAlgoritmosConfigManager.LoadAllConfigs Quillset Configs:";
  for (size_t i = 0; i < m_arNumbers.size(); ++i) {
    const TAlgoSettingRow& row = TAlgoSetting(i).Row();
    double& value = m_arNumbers[i];
    if (row.Kind == TAlgoSettingKind::Double || row.Kind == TAlgoSettingKind::Time) {
      value = RegReadDoubleDefault(key, row.strName, value);
    } else if (row.Kind == TAlgoSettingKind::Bool) {
      value = RegReadBoolDefault(key, row.strName, value != 0);
    } else {
      value = RegReadIntegerDefault(key, row.strName, static_cast<int32_t>(value), SectionOf(row));
    }
    if (row.Kind == TAlgoSettingKind::Color) continue;
    text += RecordText("\n\r", row.strLabel.empty() ? row.strProperty : row.strLabel, ": ",
                       ValueText(row, value));
  }
  LogAlgoritmos(text);
  for (const auto popup : {TInBrokerPopup::General, TInBrokerPopup::Modify, TInBrokerPopup::Cancel})
    LogPopup(popup);
}

void TAlgoritmosConfigManager::LoadDefaults() {
  for (size_t i = 0; i < m_arDefaults.size(); ++i) {
    m_arDefaults[i].Load(kDefaults[i].strSubkey);
    LogDefault(RecordText("LoadDefaults ", kDefaults[i].strSubkey), m_arDefaults[i]);
  }
  CallReported(this, "TAlgoritmosConfigManager.LoadDefaults : ", [this] {
    AlgoKey().Subkey(kPairKey).Create();
    LoadAsset("LastLong", m_LongAssetID);
    LoadAsset("LastShort", m_ShortAssetID);
  });
}

void TAlgoritmosConfigManager::LoadAsset(const char* strName, TAssetIdentifier& AssetID) const {
  const auto value = AlgoKey().Subkey(kPairKey).Read(strName);
  if (!value) return;
  if (value->kind != platform::RegistryValue::Kind::Text) {
    return LogError(RecordText("TAlgoritmosConfigManager.LoadDefaults : ", strName, " is no text"));
  }
  AssetID = StrToAssetIdentifier(value->data);
}

void TAlgoritmosConfigManager::Set(TAlgoSetting Setting, double dValue) {
  const TAlgoSettingRow& row = Setting.Row();
  double& value = m_arNumbers[Setting.Index()];
  if (value == dValue) return;
  value = dValue;
  if (row.Kind == TAlgoSettingKind::Double || row.Kind == TAlgoSettingKind::Time) {
    RegWriteDouble(AlgoKey(), row.strName, value);
  } else {
    RegWriteInteger(AlgoKey(), row.strName, static_cast<int32_t>(value), SectionOf(row));
  }
  if (row.Change == TAlgoSettingChange::Store) return;
  if (row.Change == TAlgoSettingChange::Notify) NotifyRefreshConfig();
  LogAlgoritmos(
      RecordText("TAlgoritmosConfigManager.",
                 row.strSetter.empty() ? "Set" + std::string(row.strProperty) : std::string(row.strSetter),
                 "=", ValueText(row, dValue)));
}

void TAlgoritmosConfigManager::SetDefault(TAlgoDefault Kind, TAlgoDefaultConfig Value) {
  const auto index = static_cast<size_t>(Kind);
  Value.Save();
  m_arDefaults[index] = std::move(Value);
  LogDefault(kDefaults[index].strSetter, m_arDefaults[index]);
}

void TAlgoritmosConfigManager::SetPopup(TInBrokerPopup Kind, TInBrokerPopupConfig Value) {
  const auto index = static_cast<size_t>(Kind);
  Value.Save(kPopups[index]);
  m_arPopups[index] = std::move(Value);
  LogPopup(Kind);
}

void TAlgoritmosConfigManager::LogPopup(TInBrokerPopup Kind) const {
  LogAlgoritmos(RecordText("TAlgoritmosConfigManager.LoadAllConfigs ", kPopups[static_cast<size_t>(Kind)],
                           " Inbroker Configs: \n\r", Popup(Kind).ToString()));
}

void TAlgoritmosConfigManager::SetLongAssetID(TAssetIdentifier Value) {
  m_LongAssetID = std::move(Value);
  RegWriteString(AlgoKey(), "LastLong", m_LongAssetID.ToString(), kPairKey);
}

void TAlgoritmosConfigManager::SetShortAssetID(TAssetIdentifier Value) {
  m_ShortAssetID = std::move(Value);
  RegWriteString(AlgoKey(), "LastShort", m_ShortAssetID.ToString(), kPairKey);
}

void TAlgoritmosConfigManager::NotifyRefreshConfig() {
  const auto report = [this](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, RecordText("TAlgoritmosConfigManager.NotifyRefreshConfig : nIndex=", failed.nIndex,
                         " Class=", failed.strName, " ERROR=", failed.strError));
  };
  m_lstSubscribers.Notify({.Order = TNotifyOrder::FirstToLast, .evFailed = report},
                          [](IAlgoConfigNotifiable& subscriber) { subscriber.AlgoConfigChanged(); });
}

}  // namespace kestro
