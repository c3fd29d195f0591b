/*
 * Holds the table that both the start and the end of the library follow, with the small functions
 * that its rows need where a plain create function isn't enough. RunPhase calls Create in the
 * order of the rows; DestroyManagers calls Stop and then Destroy by rising end number. A row may
 * build on the managers of earlier rows but has to check their pointers, as a failed step leaves
 * them empty. Rows under Elsewhere have no Create and only take part in the end.
 */
#include "startup/Managers.h"

#include "algo/AlgoritmosManagerU.h"
#include "api/ConnectorSenderU.h"
#include "assets/AdjustManagerU.h"
#include "assets/ReplayManagerU.h"
#include "assets/TickerInfoManagerU.h"
#include "background/FilesThreadU.h"
#include "background/IconManagerU.h"
#include "calc/IDataManager.h"
#include "calc/ZerediDataManagerU.h"
#include "core/ClockManagerU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "datafeed/DataFeedManagerU.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/FilesManagerU.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectThreadU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/LumeranManagerU.h"
#include "net/LoginManagerU.h"
#include "net/PingManagerU.h"
#include "records/IndicatorCatalogue.h"
#include "reference/AgentManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "reference/TimeZoneManagerU.h"
#include "routing/manager/TesouroManagerU.h"
#include "routing/rules/RotConfigManagerU.h"
#include "routing/rules/TradedAssets.h"
#include "routing/services/AccountManagerU.h"
#include "routing/services/ApiRoutingClientU.h"
#include "startup/InstallationU.h"
#include "startup/RoteamentoStartU.h"
#include "wallets/WalletManagerU.h"

namespace kestro {
namespace {

// Looks up the hosts that the setting "PingServers" names, separated by commas.
void CreateDataFeederWithPing() {
  std::vector<std::string> servers =
      SplitText(RegReadStringPath(RegistryPaths().strPreferencesKey, "PingServers", ""), ',');
  // An empty setting or a stray comma would otherwise count as a host without a name: a,,b leaves
  // a and b.
  std::erase(servers, "");
  CreateDataFeeder(std::make_unique<TPingManager>(std::move(servers)));
}

// The market-data clients share ticker information that begins with what the last run knew.
void CreateLumeranManager() {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (g_LumeranManager || !exchanges) return;
  g_LumeranManager = new TLumeranManager(std::make_shared<TTickerInfoManager>(*exchanges));
}
// Emptying the global first means that a second call finds null, and deleting null does nothing.
void DestroyLumeranManager() { delete g_LumeranManager.exchange(nullptr); }

// Called in the first pass of DestroyManagers. The object itself stays until DestroyDataFeeder in
// the second pass, so managers that end before number 90 can still reach it.
void StopDataFeeder() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  dataFeed->Release();
  dataFeed->WaitFor();
}

void StartDataFeeder() {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->Start();
}

// Has its row after the agents and holidays and before StartDataFeeder, so the services are set up
// ahead of the start.
void CreateServices() {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->InitializeServices();
}

// One step for both, so that the rows after it come when the holidays have been loaded, not just
// when their manager was made.
void CreateHolidays() {
  CreateHolidayManager();
  LoadHolidays();
}

// The one asset that is there from the start.
void CreateSelicAsset() {
  // DataLoader has its row well before this one, so null here means that it could not be made, and
  // the asset is left out.
  if (IDataLoader* const loader = g_DataLoader)
    loader->GetAsset({"SELIC", 'E', 0}, "TInitializationManager.InitializeAfterLogin");
}

// An exception that leaves OrganizeLayouts skips the market view as well, but it is reported here
// and the start goes on.
void OrganizeSavedWindows() {
  platform::Guard(
      [] {
        OrganizeLayouts();
        OrganizeMarketView();
      },
      [] { SilentExceptionText("TInitializationManager.InitializeAfterLogin Loads Failed"); });
}

void RefreshStudyList() {
  if (IDataLoader* const loader = g_DataLoader) loader->RefreshStudyList();
}

using enum TStartPhase;

// A new manager takes a row here: where its making belongs, and with the number of its end.
// clang-format off
constinit TManager g_Managers[] = {
    {Construction, 0, "TimeZoneManager", CreateTimeZoneManager, 10, nullptr, DestroyTimeZoneManager},
    {Construction, 0, "ApplyFormatSettings", ApplyFormatSettings},
    {Construction, 0, "RegisterIndicatorCatalogue", RegisterIndicatorCatalogue},
    {Construction, 0, "ClearDatabaseTempFiles", ClearDatabaseTempFiles},
    {Construction, 0, "ClearCorruptTickers", ClearCorruptTickers},

    {BeforeLogin, 1, "ExceptionObjectThread", CreateExceptionObjectThread, 230, nullptr, FreeExceptionObjectThread},
    {BeforeLogin, 1, "DataFeeder", CreateDataFeederWithPing, 90, StopDataFeeder, DestroyDataFeeder},
    {BeforeLogin, 1, "LoginManager", CreateLoginManager, 170, nullptr, DestroyLoginManager},
    {BeforeLogin, 1, "FilesManager", CreateFilesManager, 180, nullptr, DestroyFilesManager},
    {BeforeLogin, 1, "ClockManager", CreateClockManager, 160, nullptr, DestroyClockManager},
    {BeforeLogin, 2, "AccountManager", CreateAccountManager, 85, nullptr, DestroyAccountManager},
    {BeforeLogin, 2, "ApiAuthManager", CreateApiAuthManager, 86, nullptr, DestroyApiAuthManager},
    {BeforeLogin, 2, "FilesThread", [] { CreateFilesThread(kApiAccountClients); }, 80, StopFilesThread, DestroyFilesThread},
    {BeforeLogin, 3, "ExchangeManager", CreateExchangeManager, 190, nullptr, DestroyExchangeManager},
    {BeforeLogin, 6, "LumeranManager", CreateLumeranManager, 100, nullptr, DestroyLumeranManager},
    {BeforeLogin, 7, "ZerediDataManager", CreateZerediDataManager, 210, nullptr, DestroyZerediDataManager},
    {BeforeLogin, 7, "VerifyInstall", VerifyInstall},

    {AfterLogin, 0, "ReportStatisticInfo", [] { ReportStatisticInfo("Kestro Dll", IsDeveloper()); }},
    {AfterLogin, 6, "TesouroManager", CreateTesouroManager, 200, nullptr, DestroyTesouroManager},
    {AfterLogin, 7, "AgentManager", CreateAgentManager, 30, nullptr, DestroyAgentManager},
    {AfterLogin, 7, "HolidayManager", CreateHolidays, 20, nullptr, DestroyHolidayManager},
    {AfterLogin, 8, "CreateServices", CreateServices},
    {AfterLogin, 8, "TickerInfoRepo", CreateTickerInfoRepo, 140, nullptr, DestroyTickerInfoRepo},
    {AfterLogin, 9, "AdjustManager", CreateAdjustManager, 130, nullptr, DestroyAdjustManager},
    {AfterLogin, 9, "IconManager", CreateIconManager, 205, nullptr, DestroyIconManager},
    {AfterLogin, 9, "DataLoader", CreateDataLoader, 110, nullptr, DestroyDataLoader},
    {AfterLogin, 9, "DataManager", CreateDataManager, 120, ReleaseDataManager, DestroyDataManager},
    {AfterLogin, 12, "StartDataFeeder", StartDataFeeder},
    {AfterLogin, 13, "CurrencyConverter", CreateCurrencyConverter, 50, nullptr, DestroyCurrencyConverter},
    {AfterLogin, 13, "TradedAssets", CreateTradedAssets, 75, nullptr, DestroyTradedAssets},
    {AfterLogin, 14, "OrganizeSavedWindows", OrganizeSavedWindows},
    {AfterLogin, 19, "DeleteAlarmsReferences", DeleteAlarmsReferences},
    {AfterLogin, 25, "CountLogin", CountLogin},
    {AfterLogin, 26, "LogRTD", [] { LogRTD("RTDInitString="); }},
    {AfterLogin, 29, "ReplayManager", CreateReplayManager, 40, nullptr, DestroyReplayManager},
    {AfterLogin, 30, "CreateSelicAsset", CreateSelicAsset},
    {AfterLogin, 32, "RefreshStudyList", RefreshStudyList},

    {Initialized, 33, "SendMonitorInformation", SendMonitorInformation},
    {Initialized, 33, "WriteUninstallKey", WriteUninstallKey},

    {Elsewhere, 0, "AlgoritmosManager", nullptr, 57, nullptr, DestroyAlgoritmosManager},
    {Elsewhere, 0, "WalletManager", nullptr, 55, nullptr, DestroyWalletManager},
    {Elsewhere, 0, "Roteamento", nullptr, 60, nullptr, DestroyRoteamento},
    {Elsewhere, 0, "RotConfigManager", nullptr, 70, nullptr, DestroyRotConfigManager},
    {Elsewhere, 0, "ConnectorCallback", nullptr, 150, nullptr, DestroyConnectorCallbackManager},
    {Elsewhere, 0, "StatisticWriter", nullptr, 220, nullptr, FinalizeStatisticWriter},
};
// clang-format on

}  // namespace

// A view of the table itself, not a copy, so a change through it lasts. Line numbers should not
// fall within a phase, as the logged count only goes forward. Each manager needs an end number of
// its own, since the sort in DestroyManagers doesn't promise to keep equal ones in table order.
// With end number 0 a row is a mere step, and its Stop and Destroy are not called.
std::span<TManager> Managers() { return g_Managers; }

}  // namespace kestro
