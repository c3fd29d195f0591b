#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/ListMapU.h"
#include "core/RegistryUtilsU.h"
#include "logging/ListSubscriberU.h"
#include "records/AccountDescription.h"
#include "records/OrderRequestRecords.h"
#include "routing/rules/OperationSummary.h"
#include "routing/rules/RotSettings.h"

namespace kestro {

// Is told of each setting that has changed.
class IRotConfigNotifiable {
 public:
  virtual void OnRotConfigChange(TRotSetting Setting) = 0;

 protected:
  ~IRotConfigNotifiable() = default;
};

// The user's settings of order entry. In this library they begin with their defaults, and nothing loads them;
// programs around it do. A change is stored at once. What orders, positions and accounts go by is also in
// g_RoutingSettings, which this object keeps up to date.
//
// Under the routing lock, but for the constructor and the destructor.
class TRotConfigManager final {
 public:
  using TTextLists = TListMap<std::string, std::vector<std::string>>;
  // Gives the whole description of an account, or the empty one.
  using TResolve = std::function<TAccountDescription(const TAccountDescription&)>;

  TRotConfigManager();
  ~TRotConfigManager();
  TRotConfigManager(const TRotConfigManager&) = delete;
  TRotConfigManager& operator=(const TRotConfigManager&) = delete;
  void LoadAllConfigs();

  // ---- Single settings

  bool GetBool(TRotSetting Setting) const { return GetNumber(Setting) != 0; }
  int32_t GetInteger(TRotSetting Setting) const { return static_cast<int32_t>(GetNumber(Setting)); }
  double GetNumber(TRotSetting Setting) const { return m_arNumbers[Setting.Index()]; }
  const std::string& GetText(TRotSetting Setting) const { return m_arTexts[Setting.Index()]; }
  // True when the value has changed.
  bool Set(TRotSetting Setting, double dValue);
  bool Set(TRotSetting Setting, std::string_view strValue);
  // Whoever has chosen none has that of the theme.
  int32_t ChartTradingColor(bool bDarkTheme) const;
  void SetChartTradingColor(int32_t Value, bool bDarkTheme);
  std::string GetConfirmConfigText() const;

  TAccountDescription AccountDesc() const {
    return TAccountDescription::CreateFromKey(GetText("AccountDesc"));
  }
  void SetAccountDesc(TAccountDescription Value);  // whatever its wallet
  TDateTime GetDate(TRotSetting Setting) const;    // of one that holds a date as text
  void SetDate(TRotSetting Setting, TDateTime Value);
  // The kind of position that orders of this account have; 0: an ordinary one.
  uint16_t GetStrategyType(TBrokerID nBrokerID, std::string_view strAccountID, bool bIsDOM,
                           std::string_view strFromClass, uint16_t nDefault) const;

  void AddSubscriber(IRotConfigNotifiable* subscriber) { m_lstSubscribers.Add(subscriber); }
  void RemoveSubscriber(IRotConfigNotifiable* subscriber) { m_lstSubscribers.Remove(subscriber); }

  // ---- Lists

  TTextLists& DeskIDs() { return m_lstDeskID; }  // by account key text, or that of all accounts
  TTextLists& MEMOs() { return m_lstMEMO; }
  void SaveDeskIDList() const { SaveTextLists("DeskID", m_lstDeskID); }
  void SaveMEMOList() const { SaveTextLists("MEMO", m_lstMEMO); }
  const std::vector<std::string>& LastPeriods() const { return m_lstLastPeriods; }
  void SetLastPeriods(std::vector<std::string> Value);  // the first ten
  // The accounts that older versions kept there; they are taken out of the store.
  std::vector<TAccountDescription> LoadRecentAccounts(const TResolve& resolve) const;
  std::vector<TAccountDescription> LoadFavoriteAccounts(const TResolve& resolve) const;
  struct TStoredGroup {
    std::string strName;
    std::vector<TAccountDescription> lstAccounts;
  };
  std::vector<TStoredGroup> LoadGroupList() const;

  // ---- Presets of single tickers (RotTickerConfigU.cpp)

  void LoadTickerConfig(const TResolve& resolve);                                 // outside the routing lock
  void RefreshTickerConfig(const TResolve& resolve);                              // the accounts have changed
  const RotAssetConfigType* GetRotConfig(const TAssetIdentifier& AssetID) const;  // null for none
  int64_t GetRotConfigMaxQtd(const TAssetIdentifier& AssetID) const;  // of one order; -1: no limit is known

  TOperationSummary& OperationSummary() { return m_Summary; }

 private:
  void LoadSetting(TRotSetting Setting);
  void Store(TRotSetting Setting) const;
  void Changed(TRotSetting Setting);
  void LogChange(TRotSetting Setting) const;
  std::string GetGraphicConfigText() const;
  void Publish() const;
  void LoadLastPeriods();
  void LoadTextLists(std::string_view strName, TTextLists& lists) const;
  void SaveTextLists(std::string_view strName, const TTextLists& lists) const;
  std::vector<TAccountDescription> LoadAccounts(std::string_view strKey, std::string_view strName,
                                                const TResolve& resolve) const;

  std::array<double, TRotSetting::Count()> m_arNumbers{};
  std::array<std::string, TRotSetting::Count()> m_arTexts;
  TListSubscriber<IRotConfigNotifiable> m_lstSubscribers;
  TTextLists m_lstDeskID, m_lstMEMO;
  std::vector<std::string> m_lstLastPeriods;
  bool m_bLoaded = false;  // else there are no lists to store
  std::vector<RotAssetConfigType> m_lstAtivosConfig;
  TOperationSummary m_Summary;
};

inline constinit std::atomic<TRotConfigManager*> g_RotConfigManager{nullptr};

// On the connector thread.
void CreateRotConfigManager();
void DestroyRotConfigManager();

}  // namespace kestro
