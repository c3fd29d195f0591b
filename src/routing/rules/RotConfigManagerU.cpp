/*
 * Keeps the routing settings in memory and in step with the registry. Numbers and texts lie in two
 * arrays that share the index of TRotSetting. The constructor fills in defaults, LoadAllConfigs
 * then replaces them with what is stored, and after that each Set writes a changed value to memory
 * and registry, copies the common ones to g_RoutingSettings through Publish and tells the
 * subscribers. Periods, text lists, groups and accounts have numbered registry entries of their
 * own, read and written apart from the settings. The two functions at the end make and destroy the
 * one shared instance.
 */
#include "routing/rules/RotConfigManagerU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/AccountTexts.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// Holds for reading as well as for writing, so a longer stored list is cut when it is loaded.
constexpr size_t kMaxPeriods = 10;

const std::string& RoutingKey() { return RegistryPaths().strRoteamentoKey; }

// The parts are joined as they are, so the routing key has to bring its own trailing backslash.
std::string KeyOf(TRotSettingSection section) {
  switch (section) {
    case TRotSettingSection::ChartTrading:
      return RoutingKey() + "ChartTrading\\";
    case TRotSettingSection::TickerConfig:
      return RoutingKey() + "TickerConfig\\";
    case TRotSettingSection::Default:  // the whole path of the settings once more
      return RoutingKey() + RegistryPaths().strBaseKey + "Default";
    default:
      return RoutingKey();
  }
}

// Serves both to show the default colour and to recognise it when it is set, so both directions
// have to use the same values.
constexpr int32_t ThemeColor(bool isDark) { return isDark ? 0x333333 : 0xF0F0F0; }

}  // namespace

// Writes to the arrays directly, since Set would store the defaults in the registry over the
// user's values and notify subscribers. The registry values come only with LoadAllConfigs.
TRotConfigManager::TRotConfigManager() {
  for (size_t i = 0; i < TRotSetting::Count(); ++i) m_arNumbers[i] = TRotSetting(i).Group().dDefault;
  m_arNumbers[TRotSetting("ExecEventGraphic").Index()] = IsDeveloper();
  // LoadSetting uses the value already in memory as the fallback for this setting, so the choice
  // by language made here survives a load that finds nothing stored.
  if (TTranslator::CurrentLanguage() != TKestroLanguage::PT_BR)
    m_arNumbers[TRotSetting("PreDefCurrencyTotal").Index()] = 2;
  m_arTexts[TRotSetting("AccountDesc").Index()] = TAccountDescription{}.ToKey();
  m_arTexts[TRotSetting("DefaultAccDesc").Index()] = TAccountDescription::Empty().ToKey();
  // Dates are kept as text holding a number in the registry's format, which GetDate parses.
  m_arTexts[TRotSetting("LastValidityDate").Index()] = "0";
  m_arTexts[TRotSetting("ValidityDefaultDate").Index()] =
      FloatToStr(DatePartOf(GetSynchronizedNow()), RegistryFormatSettings());
  // Has to come before the next line, which reads the position type from g_RoutingSettings and not
  // from the arrays.
  Publish();
  const bool isDayTrade = g_RoutingSettings.PositionType == TPositionType::ptIntraday;
  SendStatistic(TStatisticType::stRotConfig, "DayTradeMode", BoolToText(isDayTrade));
  LogRoteamento(RecordText("TRotConfigManager.Create : DayTradeMode=", isDayTrade,
                           " UseGraphicAutoStop=", GetBool("UseGraphicAutoStop"),
                           " GraphAutoStopByBook=", GetBool("GraphicAutoStopByBook"),
                           " AutoStopLevels=", GetInteger("GraphicAutoStopLevels"),
                           " LastMarket=", GetBool("LastMarket"), " ExecAlarm=", GetBool("ExecAlarm")));
}

TRotConfigManager::~TRotConfigManager() {
  m_Summary.SaveOperationSummary();
  // The lists go back only if they were read before. Saving them after a load that never took
  // place or broke off would put empty lists over the stored ones.
  if (m_bLoaded) {
    SaveDeskIDList();
    SaveMEMOList();
  }
  LogRoteamento(GetConfirmConfigText());
}

// ---- Single settings

bool TRotConfigManager::Set(TRotSetting Setting, double dValue) {
  if (Setting == TRotSetting("LastPopulateAccountType")) {
    constexpr double kAccounts = 3, kNone = 5;  // groups of accounts lie between them
    // Written as a negation so that NaN fails too. Both -1 and 7 become 0 and are then stored as
    // 0.
    if (!(dValue >= 0 && dValue <= kNone)) dValue = 0;
    // A value of 4 or 5 is in range but leaves memory and registry as they were, so the last list
    // of accounts is still remembered.
    if (dValue > kAccounts) return false;  // only lists of accounts are remembered
  }
  double& value = m_arNumbers[Setting.Index()];
  // Assigns and compares in one step. The new value is in place before LogChange, Store and
  // Changed run, and all three read it from memory.
  const bool isSame = std::exchange(value, dValue) == dValue;
  // "LastMarket" is logged even when it is set to the value it already has, which is why this
  // stands before the early return.
  if (!isSame || Setting == TRotSetting("LastMarket")) LogChange(Setting);
  if (isSame) return false;
  Store(Setting);
  Changed(Setting);
  return true;
}

// The counterpart for texts. An equal text returns at once, without a registry write or a
// notification, so subscribers may set the value they were just told of without starting a loop.
bool TRotConfigManager::Set(TRotSetting Setting, std::string_view strValue) {
  std::string& value = m_arTexts[Setting.Index()];
  if (value == strValue) return false;
  value = strValue;
  Store(Setting);
  Changed(Setting);
  return true;
}

// Takes the value from memory, so callers assign first. The kind of the setting's group decides
// the registry type, and LoadSetting has to read it back by the same kind.
void TRotConfigManager::Store(TRotSetting Setting) const {
  const std::string key = KeyOf(Setting.Group().Section);
  const std::string_view name = Setting.Row().strName;
  const double number = GetNumber(Setting);
  switch (Setting.Group().Kind) {
    case TRotSettingKind::Bool:
      return RegWriteBool(key, name, number != 0);
    case TRotSettingKind::Integer:
      return RegWriteInteger(key, name, static_cast<int32_t>(number));
    case TRotSettingKind::Byte:
      return RegWriteBytes(key, name, std::string(1, static_cast<char>(number)));
    case TRotSettingKind::Double:
      return RegWriteDouble(key, name, number);
    case TRotSettingKind::Text:
      return RegWriteString(key, name, GetText(Setting));
  }
}

// Publishes first, so that a subscriber that looks into g_RoutingSettings during its call already
// finds the new value.
void TRotConfigManager::Changed(TRotSetting Setting) {
  Publish();
  const auto report = [this](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, RecordText("TRotConfigManager.NotifyRefreshConfig : nIndex=", failed.nIndex,
                         " Class=", failed.strName, " ERROR=", failed.strError));
  };
  m_lstSubscribers.Notify({.Order = TNotifyOrder::FirstToLast, .evFailed = report},
                          [&](IRotConfigNotifiable& subscriber) { subscriber.OnRotConfigChange(Setting); });
}

// kDefaultColor stands for "follow the theme" and is turned into a real colour only here, so the
// result can change with the theme while the setting stays the same.
int32_t TRotConfigManager::ChartTradingColor(bool bDarkTheme) const {
  const int32_t stored = GetInteger("ChartTradingColor");
  return stored == static_cast<int32_t>(kDefaultColor) ? ThemeColor(bDarkTheme) : stored;
}

// Choosing the theme's own colour stores the marker instead. 0x333333 set under the dark theme
// shows as 0xF0F0F0 under the light one, while 0x333333 set under the light theme stays 0x333333
// in both.
void TRotConfigManager::SetChartTradingColor(int32_t Value, bool bDarkTheme) {
  Set("ChartTradingColor", Value == ThemeColor(bDarkTheme) ? kDefaultColor : Value);
}

// Copies field by field. A field added to TRoutingSettings that mirrors a setting needs a line
// here, or it keeps its old value after a change.
void TRotConfigManager::Publish() const {
  TRoutingSettings& settings = g_RoutingSettings;
  settings.PositionType = static_cast<TPositionType>(GetInteger("PositionType"));
  settings.UseRiskLocalValidation = GetBool("UseRiskLocalValidation");
  settings.UseBrokerageValues = GetBool("UseBrokerageValues");
  settings.UseResultPtsAvg = GetBool("UseResultPtsAvg");
  settings.UseOppositeValues = GetBool("UseOppositeValues");
  settings.ShowOnlyPositonAsset = GetBool("ShowOnlyPositonAsset");
  settings.ShowOnlyPercResult = GetBool("ShowOnlyPercResult");
  settings.UpdateAvgPositionPrice = GetBool("UpdateAvgPositionPrice");
  settings.HideAccountNumber = GetBool("HideAccountNumber");
  settings.HideAccountTitular = GetBool("HideAccountTitular");
  settings.ConfirmCancel = GetBool("ConfirmCancel");
  settings.ConfirmChange = GetBool("ConfirmChange");
  settings.GraphicTrades = GetBool("GraphicTrades");
  settings.SavePassword = GetBool("SavePassword");
  settings.nCurrency = static_cast<uint8_t>(GetInteger("Currency"));
}

// The key is built without the wallet, so the remembered account is the same whichever wallet was
// chosen. The parameter is a copy, and the caller's record keeps its wallet.
void TRotConfigManager::SetAccountDesc(TAccountDescription Value) {
  Value.nWalletID = 0;
  Set("AccountDesc", Value.ToKey());
}

// Thousands separators are removed before parsing. Text that is no number gives the present
// moment, while a number outside the valid dates gives 0, so callers have to expect both.
TDateTime TRotConfigManager::GetDate(TRotSetting Setting) const {
  const std::string text = ReplaceAll(GetText(Setting), RegistryFormatSettings().ThousandSeparator, "");
  const TDateTime date = TryStrToFloat(text, RegistryFormatSettings()).value_or(Now());
  return IsValidDateValue(date) ? date : 0;
}
// Writes with the format settings that GetDate parses with. Going through Set also stores the date
// and notifies subscribers.
void TRotConfigManager::SetDate(TRotSetting Setting, TDateTime Value) {
  Set(Setting, FloatToStr(Value, RegistryFormatSettings()));
}

// Reads the registry on each call and keeps nothing in the arrays. For broker 15 and account 123
// the value is "Strategy_Type_DOM_15_123" in the DOM and "Strategy_Type_Chart_15_123" on a chart.
uint16_t TRotConfigManager::GetStrategyType(TBrokerID nBrokerID, std::string_view strAccountID, bool bIsDOM,
                                            std::string_view strFromClass, uint16_t nDefault) const {
  const std::string path =
      std::string(bIsDOM ? "DOM" : "Chart") + "_" + IdToStr(nBrokerID) + "_" + std::string(strAccountID);
  const std::string name = "Strategy_Type_" + path;
  // A missing value stays missing.
  const bool isStored = RegistryEntryExists(RoutingKey(), name);
  const auto type =
      isStored ? static_cast<uint16_t>(RegReadIntegerPath(RoutingKey(), name, nDefault)) : nDefault;
  LogRoteamento(RecordText("TRotConfigManager.GetStrategyType : Day Trade ", type, " Path= ", path,
                           " FromClass= ", strFromClass));
  return type;
}

// ---- Loading everything

void TRotConfigManager::LoadSetting(TRotSetting Setting) {
  const std::string key = KeyOf(Setting.Group().Section);
  const std::string_view name = Setting.Row().strName;
  // What the setting gets when nothing is stored. It comes from dLoadDefault, which is separate
  // from the dDefault that the constructor uses.
  double missing = Setting.Group().dLoadDefault;
  // Some defaults follow from settings that stand before them.
  if (Setting == TRotSetting("ConfirmCancelThenZero"))
    missing = GetBool("ConfirmZerar") || GetBool("ConfirmCancelAll");
  if (Setting == TRotSetting("BoletaExpanded")) missing = IsNewInstallation();
  if (Setting == TRotSetting("ResultDisplayMode")) missing = GetBool("ShowOnlyPercResult");
  if (Setting == TRotSetting("ExecEventGraphic")) missing = IsDeveloper();
  // Keeps the value in memory, which on the first load is the one that the constructor chose by
  // language.
  if (Setting == TRotSetting("PreDefCurrencyTotal")) missing = GetNumber(Setting);

  double& number = m_arNumbers[Setting.Index()];
  switch (Setting.Group().Kind) {
    case TRotSettingKind::Bool:
      number = RegReadBoolDefault(key, name, missing != 0);
      break;
    case TRotSettingKind::Integer:
      number = RegReadIntegerDefault(key, name, static_cast<int32_t>(missing));
      break;
    case TRotSettingKind::Byte: {
      const std::string bytes = RegReadBytes(key, name);
      // Anything but exactly one byte counts as missing. The cast through uint8_t keeps high
      // values positive: 0xC8 becomes 200 and not -56.
      number = bytes.size() == 1 ? static_cast<uint8_t>(bytes[0]) : missing;
      // Puts the fallback into the registry. Store reads it from memory, so the line above has to
      // run first.
      if (bytes.size() != 1) Store(Setting);
      break;
    }
    case TRotSettingKind::Double:
      number = RegReadDoubleDefault(key, name, missing);
      break;
    case TRotSettingKind::Text: {
      std::string& text = m_arTexts[Setting.Index()];
      // Drops the constructor's key, so that a missing entry leaves the text empty.
      if (Setting == TRotSetting("AccountDesc")) text.clear();
      if (Setting == TRotSetting("LastValidityDate") || Setting == TRotSetting("ValidityDefaultDate"))
        text = FloatToStr(Now(), RegistryFormatSettings());
      // The text in memory is the fallback as well as the target, so other texts keep what they
      // hold when nothing is stored.
      text = RegReadStringDefault(key, name, text);
      break;
    }
  }
}

void TRotConfigManager::LoadAllConfigs() {
  CallReported(this, "TRotConfigManager.LoadAllConfigs: Error=", [&] {
    const platform::GatheredChanges gathered;
    // Taken before anything is read, so that the currency is logged below only if loading has
    // changed it.
    const int32_t currency = GetInteger("Currency");
    // Settings of older versions
    const RegistryKey key(RoutingKey());
    // Turns the old switch into the option, on into 2 and off into 1. This has to precede the
    // reading of the settings, and the old value is deleted so that it cannot overwrite a later
    // choice at the next load.
    if (RegistryEntryExists(key, "Send_Qtd_Boleta")) {
      RegWriteInteger(key, "Boleta_Qtd_Option", RegReadBoolDefault(key, "Send_Qtd_Boleta", false) ? 2 : 1);
      DeleteRegistryValue(key, "Send_Qtd_Boleta");
    }
    // The mere presence of the old value decides; what it holds is not read.
    if (RegistryEntryExists(key, "ConvertResultToBR")) {
      RegWriteInteger(key, "Currency", 1);
      DeleteRegistryValue(key, "ConvertResultToBR");
    }

    // Read ahead because fallbacks of other settings are derived from them. With ConfirmZerar off
    // and ConfirmCancelAll on, a missing ConfirmCancelThenZero becomes on, wherever it stands in
    // the table. The loop below reads these three again.
    for (const TRotSetting first :
         {TRotSetting("ConfirmZerar"), TRotSetting("ConfirmCancelAll"), TRotSetting("ShowOnlyPercResult")}) {
      LoadSetting(first);
    }
    for (size_t i = 0; i < TRotSetting::Count(); ++i) LoadSetting(TRotSetting(i));
    // The way in which results are shown has taken its place.
    m_arNumbers[TRotSetting("ShowOnlyPercResult").Index()] = false;
    // Like the assignment before it, this changes memory only. The registry keeps its value, and
    // every load overrides it again.
    m_arNumbers[TRotSetting("PreventAccWheelChange").Index()] = true;
    double& accounts = m_arNumbers[TRotSetting("LastPopulateAccountType").Index()];
    if (!(accounts >= 0 && accounts <= 5)) accounts = 0;
    // Follows the reading and precedes both the comparison and Publish, so 255 reaches neither the
    // log nor g_RoutingSettings.
    if (GetInteger("Currency") == 255) m_arNumbers[TRotSetting("Currency").Index()] = 1;
    if (GetInteger("Currency") != currency) LogChange("Currency");
    // One call after all corrections. Loading does not go through Changed, so subscribers are not
    // told of the loaded values.
    Publish();

    LoadLastPeriods();
    LoadTextLists("DeskID", m_lstDeskID);
    LoadTextLists("MEMO", m_lstMEMO);
    // Set only after both lists have been read, since the destructor takes it as leave to write
    // them back.
    m_bLoaded = true;

    const auto type = static_cast<TPositionType>(GetInteger("PositionType"));
    SendStatistic(TStatisticType::stPositionType, CodeToShortName(type, "pt"));
    LogRoteamento(
        RecordText("TRotConfigManager.LoadAllConfigs : DayTradeMode=", type == TPositionType::ptIntraday));
    LogRoteamento(RecordText("TRotConfigManager.LoadAllConfigs : ExecAlarm=", GetBool("ExecAlarm")));
    LogRoteamento(RecordText(
        "TRotConfigManager.LoadAllConfigs : ValidityDefaultEnable=", GetBool("ValidityDefaultEnable"),
        " ValidityDefault=", GetInteger("ValidityDefault")));
    LogRoteamento(RecordText("TRotConfigManager.LoadAllConfigs : DefaultAccountEnabled=",
                             GetBool("DefaultAccountEnabled"), " DefaultAccountDescription=",
                             TAccountDescription::CreateFromKey(GetText("DefaultAccDesc")).ToLogString()));
    LogRoteamento(GetGraphicConfigText());
    LogRoteamento(GetConfirmConfigText());
    // The pointer is copied once, so the test and the call use the same object. The call comes
    // last, when the settings are complete.
    if (IRoutingEvents* const routing = g_RoutingEvents) routing->LoadGroupAccounts();
  });
}

// ---- Lists

void TRotConfigManager::LoadLastPeriods() {
  const RegistryKey key(RoutingKey()), section = key.Subkey("LastPeriods");
  constexpr std::string_view kAreDeleted = "DeprecatedLastPeriodKeys_Deleted";
  int32_t deleted = 0;
  for (const std::string& name : key.ValueNames()) {  // where older versions kept them
    // Compared without regard to case. The current entries lie in the subkey "LastPeriods" and are
    // not among the names gone through here.
    if (!LowerCase(name).starts_with("lastperiod") && !SameText(name, "lstLastPeriodCount")) continue;
    DeleteRegistryValue(key, name);
    ++deleted;
  }
  // The marker limits the message to the first load. The deletion above runs on each load, whether
  // the marker is there or not.
  if (!RegistryEntryExists(key, kAreDeleted)) {
    RegWriteBool(key, kAreDeleted, true);
    LogError(
        RecordText("TRotConfigManager.LoadAllConfigs: ", deleted, " Deprecated Last Period Keys Deleted"));
  }
  m_lstLastPeriods.clear();
  const int32_t count = RegReadIntegerDefault(section, "lstLastPeriodCount", 0);
  // With a count of 12 only entries 0 to 9 are read, and a negative count reads none. Empty or
  // missing entries are skipped, so the list can be shorter than the count.
  for (int32_t i = 0; i < std::min<int32_t>(count, kMaxPeriods); ++i) {
    std::string period = RegReadStringDefault(section, "LastPeriod(" + std::to_string(i) + ")", "");
    if (!period.empty()) m_lstLastPeriods.push_back(std::move(period));
  }
}

// A longer list loses its last entries, so callers put the periods that matter most first.
void TRotConfigManager::SetLastPeriods(std::vector<std::string> Value) {
  if (Value.size() > kMaxPeriods) Value.resize(kMaxPeriods);
  m_lstLastPeriods = std::move(Value);
  const platform::GatheredChanges gathered;
  const RegistryKey section = RegistryKey(RoutingKey()).Subkey("LastPeriods");
  // The count decides what is valid. When five periods shrink to three, entries 3 and 4 stay in
  // the registry but are no longer read.
  RegWriteInteger(section, "lstLastPeriodCount", static_cast<int32_t>(m_lstLastPeriods.size()));
  for (size_t i = 0; i < m_lstLastPeriods.size(); ++i)
    RegWriteString(section, "LastPeriod(" + std::to_string(i) + ")", m_lstLastPeriods[i]);
}

// "key;text;text", where "all" or no key stands for all accounts.
void TRotConfigManager::LoadTextLists(std::string_view strName, TTextLists& lists) const {
  lists.Clear();
  const std::string name(strName), all = GetAllAccountsText();
  const int32_t count = RegReadIntegerPath(RoutingKey(), name + "Count", 0);
  // The upper limit keeps a damaged count from holding up the load. Gaps in the numbering are
  // skipped.
  for (int32_t i = 0; i < std::min(count, 100'000); ++i) {
    const std::string item = name + "Item_" + std::to_string(i);
    if (!RegistryEntryExists(RoutingKey(), item)) continue;
    std::vector<std::string> parts = SplitText(RegReadStringPath(RoutingKey(), item, ""), ';');
    // "123;a;b" gives a and b to account 123, while "all;a" and a lone "a" both go to all
    // accounts. With a single part there is no key to remove, so it stays as the text.
    std::string key = parts.size() == 1 || parts[0] == "all" ? all : parts[0];
    if (parts.size() > 1) parts.erase(parts.begin());
    if (parts.front().empty() && parts.size() == 1) continue;
    // Entries with the same key are joined into one list in the order of their numbers.
    std::vector<std::string>* list = lists.Find(key);
    if (!list) list = &lists.Add(std::move(key), {});
    list->insert(list->end(), parts.begin(), parts.end());
  }
}

// Numbers the entries anew from 0, leaving out empty lists, and writes the count last. Entries
// from an earlier, longer list may remain beyond the count, where LoadTextLists does not look.
void TRotConfigManager::SaveTextLists(std::string_view strName, const TTextLists& lists) const {
  const platform::GatheredChanges gathered;
  const std::string name(strName), all = GetAllAccountsText();
  int32_t count = 0;
  for (const auto& [key, texts] : lists) {
    if (texts.empty()) continue;
    // The fixed word is stored in place of the displayed text, so the entry is still recognised if
    // GetAllAccountsText returns something else at the next load.
    std::string item = key == all ? "all" : key;
    for (const std::string& text : texts) item += ";" + text;
    RegWriteStringPath(RoutingKey(), name + "Item_" + std::to_string(count++), item);
  }
  RegWriteIntegerPath(RoutingKey(), name + "Count", count);
}

// Each entry is "name;account;account", with the accounts as keys. It only reads: the groups are
// returned to the caller and not kept here.
std::vector<TRotConfigManager::TStoredGroup> TRotConfigManager::LoadGroupList() const {
  std::vector<TStoredGroup> groups;
  const int32_t count = RegReadIntegerPath(RoutingKey(), "GroupCount", 0);
  for (int32_t i = 0; i < std::min(count, 100'000); ++i) {
    const std::string item = "Group_" + std::to_string(i);
    if (!RegistryEntryExists(RoutingKey(), item)) continue;
    const std::vector<std::string> parts = SplitText(RegReadStringPath(RoutingKey(), item, ""), ';');
    if (parts.front().empty()) continue;
    TStoredGroup& group = groups.emplace_back(parts.front());
    for (size_t part = 1; part < parts.size(); ++part) {
      const TAccountDescription account = TAccountDescription::CreateFromKey(parts[part]);
      // An account listed twice in a group is taken once, at its first place: "G;k1;k2;k1" gives
      // k1 and k2.
      if (std::ranges::count(group.lstAccounts, account) == 0) group.lstAccounts.push_back(account);
    }
  }
  return groups;
}

// "C|account", "S|account|sub-account" or "W||wallet"
std::vector<TAccountDescription> TRotConfigManager::LoadAccounts(std::string_view strKey,
                                                                 std::string_view strName,
                                                                 const TResolve& resolve) const {
  // Each entry is handed over once: what `resolve` finds is deleted from the registry and
  // returned. The rest stays for a later call, when the account may be known, so the caller has to
  // keep the result.
  std::vector<TAccountDescription> accounts;
  const RegistryKey key = RegistryKey(RoutingKey()).Subkey(strKey);
  for (int i = 0; i < 100; ++i) {
    const std::string item = std::string(strName) + std::to_string(i);
    if (!RegistryEntryExists(key, item)) continue;
    const std::vector<std::string> parts = SplitText(RegReadStringDefault(key, item, ""), '|');
    TAccountDescription asked = TAccountDescription::Empty();
    if (parts.size() >= 2 && (parts[0] == "C" || parts[0] == "S")) asked.strAccountID = parts[1];
    if (parts.size() >= 3 && parts[0] == "S") asked.strSubAccountID = parts[2];
    // The wallet number is in the third part, or in the second if that is filled, and its dots are
    // dropped: "W||1.234" asks for wallet 1234. Text that is no number gives 0.
    if (parts.size() >= 3 && parts[0] == "W")
      asked.nWalletID = TextToInt64(ReplaceAll(parts[1].empty() ? parts[2] : parts[1], ".", "")).value_or(0);
    // An entry that names no account is not passed to `resolve`. It counts as not found and stays
    // in the registry.
    const TAccountDescription found = asked.IsEmpty() ? asked : resolve(asked);
    if (found.IsEmpty()) continue;
    DeleteRegistryValue(key, item);
    accounts.push_back(found);
  }
  return accounts;
}
std::vector<TAccountDescription> TRotConfigManager::LoadRecentAccounts(const TResolve& resolve) const {
  return LoadAccounts("RecentAccounts", "RecentAccount_", resolve);
}
std::vector<TAccountDescription> TRotConfigManager::LoadFavoriteAccounts(const TResolve& resolve) const {
  return LoadAccounts("FavoriteAccounts", "FavoriteAccount_", resolve);
}

// ---- The one of the library

void CreateRotConfigManager() {
  // A second call changes nothing. The pointer is assigned only after the constructor has
  // finished, so it stays null if that throws, and code run by the constructor cannot reach the
  // manager through it.
  if (g_RotConfigManager) return;
  CallReported(nullptr, "CreateRoteamento Failed : g_RotConfigManager | ",
               [] { g_RotConfigManager = new TRotConfigManager; });
}

void DestroyRotConfigManager() {
  TRotConfigManager* config = nullptr;
  {
    // Only the exchange happens under the lock. The destructor writes to registry and log, so it
    // runs after the guard has gone. A second call gets null, and deleting that does nothing.
    TRoutingGuard guard(g_RoutingLock);
    config = g_RotConfigManager.exchange(nullptr);
  }
  delete config;
}

}  // namespace kestro
