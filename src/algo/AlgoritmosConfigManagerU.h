#pragma once

#include <array>
#include <cstdint>

#include "algo/AlgoDefaultConfigsU.h"
#include "algo/AlgoSettings.h"
#include "logging/ListSubscriberU.h"

namespace kestro {

class IAlgoConfigNotifiable {
 public:
  virtual void AlgoConfigChanged() = 0;

 protected:
  ~IAlgoConfigNotifiable() = default;
};

// What windows of algorithmic orders begin with, by kind.
enum class TAlgoDefault : uint8_t { Participativa, Oportunista, Spread, SpreadDI, Corvath };
enum class TInBrokerPopup : uint8_t { General, Modify, Cancel };

// The user's settings of algorithmic orders. They are read at the start, and each change is stored at once.
// On the connector thread.
class TAlgoritmosConfigManager final {
 public:
  TAlgoritmosConfigManager();
  void LoadAllConfigs();

  bool GetBool(TAlgoSetting Setting) const { return GetNumber(Setting) != 0; }
  int32_t GetInteger(TAlgoSetting Setting) const { return static_cast<int32_t>(GetNumber(Setting)); }
  double GetNumber(TAlgoSetting Setting) const { return m_arNumbers[Setting.Index()]; }
  void Set(TAlgoSetting Setting, double dValue);

  const TAlgoDefaultConfig& Default(TAlgoDefault Kind) const {
    return m_arDefaults[static_cast<size_t>(Kind)];
  }
  void SetDefault(TAlgoDefault Kind, TAlgoDefaultConfig Value);
  const TInBrokerPopupConfig& Popup(TInBrokerPopup Kind) const {
    return m_arPopups[static_cast<size_t>(Kind)];
  }
  void SetPopup(TInBrokerPopup Kind, TInBrokerPopupConfig Value);
  // The last pair of assets
  const TAssetIdentifier& LongAssetID() const { return m_LongAssetID; }
  const TAssetIdentifier& ShortAssetID() const { return m_ShortAssetID; }
  void SetLongAssetID(TAssetIdentifier Value);
  void SetShortAssetID(TAssetIdentifier Value);

  void AddAlgoConfigSubscriber(IAlgoConfigNotifiable* a_Notifiable) { m_lstSubscribers.Add(a_Notifiable); }
  void RemoveAlgoConfigSubscriber(IAlgoConfigNotifiable* a_Notifiable) {
    m_lstSubscribers.Remove(a_Notifiable);
  }

 private:
  void LoadDefaults();
  void LoadAsset(const char* strName, TAssetIdentifier& AssetID) const;
  void LogPopup(TInBrokerPopup Kind) const;
  void NotifyRefreshConfig();

  std::array<double, TAlgoSetting::Count()> m_arNumbers{};
  std::array<TAlgoDefaultConfig, 5> m_arDefaults;
  std::array<TInBrokerPopupConfig, 3> m_arPopups;
  TAssetIdentifier m_LongAssetID{"PETR4", 'B', 0}, m_ShortAssetID{"VALE3", 'B', 0};
  TListSubscriber<IAlgoConfigNotifiable> m_lstSubscribers;
};

}  // namespace kestro
