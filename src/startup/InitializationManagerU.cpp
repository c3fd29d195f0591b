#include "startup/InitializationManagerU.h"

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

#include "core/RuntimeInformationU.h"
#include "core/SystemCriticalU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "net/LoginManagerU.h"
#include "platform/Registry.h"
#include "startup/InstallationU.h"
#include "startup/Managers.h"

namespace kestro {
namespace {

// One step of a phase. The log counts how far the start has come: before the step it has got to `nLine`.
struct TStep {
  int nLine;
  std::string_view strName;
  void (*Run)();  // null when the library doesn't have what the step is for
};

void RunSteps(std::initializer_list<TStep> steps, int lastLine, void (*log)(const std::string& number)) {
  int line = steps.begin()->nLine;
  const auto logUpTo = [&](int last) {
    for (; line <= last; ++line) log(std::to_string(line));
  };
  for (const TStep& step : steps) {
    logUpTo(step.nLine);
    if (step.Run) CallReported(nullptr, std::string(step.strName) + " Failed | ", step.Run);
  }
  logUpTo(lastLine);
}

void LogTime(const std::string& text, int64_t start) {
  LogPerformance("TInitializationManager." + text, HighResNowNs() - start, PerformanceLogType::pltKestro);
}

void CreateServices() {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->InitializeServices();
}

void StartDataFeeder() {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->Start();
}

}  // namespace

TInitializationManager::TInitializationManager() {
  g_SystemCritical.SetIsCritical(true);
  RunSteps({{0, "CreateTimeZoneManager", g_Managers.TimeZoneManager.Create},
            {0, "ApplyFormatSettings", ApplyFormatSettings},
            {0, "RegisterIndicatorCatalogue", g_Managers.IndicatorCatalogue.Create},
            {0, "ClearDatabaseTempFiles", ClearDatabaseTempFiles}},
           0, [](const std::string&) {});
}

void TInitializationManager::InitializeBeforeLogin() {
  const platform::GatheredChanges settings;
  const int64_t start = HighResNowNs();
  const TManagers& managers = g_Managers;
  RunSteps({{1, "CreateExceptionObjectThread", managers.ExceptionObjectThread.Create},
            {1, "CreateDataFeeder", managers.DataFeeder.Create},
            {1, "CreateLoginManager", managers.LoginManager.Create},
            {1, "CreateFilesManager", managers.FilesManager.Create},
            {1, "CreateClockManager", managers.ClockManager.Create},
            {2, "CreateFilesThread", managers.FilesThread.Create},
            {3, "CreateExchangeManager", managers.ExchangeManager.Create},
            {6, "CreateLumeranManager", managers.LumeranManager.Create},
            {7, "CreateZerediDataManager", managers.ZerediDataManager.Create},
            {7, "VerifyInstall", VerifyInstall}},
           7, [](const std::string& number) { LogTime("InitializeBeforeLogin " + number, HighResNowNs()); });
  LogTime("InitializeBeforeLogin : ", start);
}

void TInitializationManager::InitializeAfterLogin() {
  const platform::GatheredChanges settings;
  const int64_t start = HighResNowNs();
  const TManagers& managers = g_Managers;
  const auto log = [](const std::string& number) {
    LogKestro("TInitializationManager.InitializeAfterLogin " + number);
  };
  RunSteps({{0, "ReportStatisticInfo", managers.StatisticWriter.Create},
            {6, "CreateTesouroManager", managers.TesouroManager.Create},
            {7, "CreateAgentManager", managers.AgentManager.Create},
            {7, "CreateHolidayManager", managers.HolidayManager.Create},
            {8, "CreateServices", CreateServices},
            {8, "CreateTickerInfoRepo", managers.TickerInfoRepo.Create},
            {9, "CreateAdjustManager", managers.AdjustManager.Create},
            {9, "CreateDataLoader", managers.DataLoader.Create},
            {9, "CreateDataManager", managers.DataManager.Create},
            {12, "StartDataFeeder", StartDataFeeder},
            {13, "CreateCurrencyConverter", managers.CurrencyConverter.Create},
            {14, "OrganizeLayouts", OrganizeLayouts},
            {14, "OrganizeMarketView", OrganizeMarketView},
            {19, "DeleteAlarmsReferences", DeleteAlarmsReferences},
            {25, "CountLogin", CountLogin},
            {26, "LogRTD", [] { LogRTD("RTDInitString="); }},
            {29, "CreateReplayManager", managers.ReplayManager.Create},
            {30, "CreateSelicAsset", managers.SelicAsset.Create}},
           32, log);
  m_bHasInitialized = true;
  g_bInitializedAfterLogin = true;
  RunSteps(
      {{33, "SendMonitorInformation", SendMonitorInformation}, {33, "WriteUninstallKey", WriteUninstallKey}},
      34, log);
  LogTime("InitializeAfterLogin : ", start);
}

// All threads end before anything that they use is gone. The failure reports come last, so that they take
// those of all other steps.
void TInitializationManager::DestroyManagers() {
  const TManagers& managers = g_Managers;
  const struct {
    std::string_view strName;
    const TManagerFunctions& Functions;
  } steps[] = {
      {"g_TimeZoneManager", managers.TimeZoneManager},
      {"g_HolidayManager", managers.HolidayManager},
      {"g_AgentManager", managers.AgentManager},
      {"g_ReplayManager", managers.ReplayManager},
      {"g_CurrencyConverter", managers.CurrencyConverter},
      {"g_Roteamento", managers.Roteamento},
      {"g_RotConfigManager", managers.RotConfigManager},
      {"g_FilesThread", managers.FilesThread},
      {"g_DataFeeder", managers.DataFeeder},
      {"g_LumeranManager", managers.LumeranManager},
      {"g_DataLoader", managers.DataLoader},
      {"g_DataManager", managers.DataManager},
      {"g_AdjustManager", managers.AdjustManager},
      {"g_TickerInfoRepo", managers.TickerInfoRepo},
      {"g_ConnectorCallback", managers.ConnectorCallback},
      {"g_ClockManager", managers.ClockManager},
      {"g_LoginManager", managers.LoginManager},
      {"g_FilesManager", managers.FilesManager},
      {"g_ExchangeManager", managers.ExchangeManager},
      {"g_TesouroManager", managers.TesouroManager},
      {"g_ZerediDataManager", managers.ZerediDataManager},
      {"g_StatisticWriter", managers.StatisticWriter},
      {"g_ExceptionObjectThread", managers.ExceptionObjectThread},
  };
  const auto run = [this](const std::string& name, void (*function)()) {
    if (!function) return;
    const int64_t start = HighResNowNs();
    const std::string line = "DestroyManagers : " + name;
    if (CallReported(this, "TInitializationManager." + line + " : ", function)) LogTime(line, start);
  };
  for (const auto& [name, functions] : steps) run(std::string(name) + " Release", functions.Stop);
  for (const auto& [name, functions] : steps) run(std::string(name), functions.Destroy);
}

TInitializationManager::~TInitializationManager() {
  DestroyManagers();
  g_bInitializedAfterLogin = false;
  SetCurrentLogin({});
  ClearTempFolder();
  g_SystemCritical.SetIsCritical(false);
  if (g_Managers.IndicatorCatalogue.Destroy) g_Managers.IndicatorCatalogue.Destroy();
  ConfirmCleanEnd();
}

void CreateInitializationManager() { g_InitializationManager = new TInitializationManager; }
void DestroyInitializationManager() { delete g_InitializationManager.exchange(nullptr); }

}  // namespace kestro
