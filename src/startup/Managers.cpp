#include "startup/Managers.h"

#include "api/ConnectorSenderU.h"
#include "assets/AdjustManagerU.h"
#include "assets/ReplayManagerU.h"
#include "assets/TickerInfoManagerU.h"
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
#include "logging/StatisticWriterU.h"
#include "marketdata/LumeranManagerU.h"
#include "net/LoginManagerU.h"
#include "net/PingManagerU.h"
#include "records/IndicatorCatalogue.h"
#include "reference/AgentManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

// Looks up the hosts that the setting "PingServers" names, separated by commas.
void CreateDataFeederWithPing() {
  std::vector<std::string> servers =
      SplitText(RegReadStringPath(RegistryPaths().strPreferencesKey, "PingServers", ""), ',');
  std::erase(servers, "");
  CreateDataFeeder(std::make_unique<TPingManager>(std::move(servers)));
}

// The market-data clients share ticker information that begins with what the last run knew.
void CreateLumeranManager() {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (g_LumeranManager || !exchanges) return;
  g_LumeranManager = new TLumeranManager(std::make_shared<TTickerInfoManager>(*exchanges));
}
void DestroyLumeranManager() { delete g_LumeranManager.exchange(nullptr); }

void StopDataFeeder() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  dataFeed->Release();
  dataFeed->WaitFor();
}

}  // namespace

constinit TManagers g_Managers{
    .TimeZoneManager = {.Create = CreateTimeZoneManager, .Destroy = DestroyTimeZoneManager},
    .IndicatorCatalogue = {.Create = RegisterIndicatorCatalogue},
    .ExceptionObjectThread = {.Create = CreateExceptionObjectThread, .Destroy = FreeExceptionObjectThread},
    .DataFeeder = {.Create = CreateDataFeederWithPing, .Stop = StopDataFeeder, .Destroy = DestroyDataFeeder},
    .LoginManager = {.Create = CreateLoginManager, .Destroy = DestroyLoginManager},
    .FilesManager = {.Create = CreateFilesManager, .Destroy = DestroyFilesManager},
    .ClockManager = {.Create = CreateClockManager, .Destroy = DestroyClockManager},
    .FilesThread = {},
    .ExchangeManager = {.Create = CreateExchangeManager, .Destroy = DestroyExchangeManager},
    .LumeranManager = {.Create = CreateLumeranManager, .Destroy = DestroyLumeranManager},
    .ZerediDataManager = {.Create = CreateZerediDataManager, .Destroy = DestroyZerediDataManager},
    .StatisticWriter = {.Create = [] { ReportStatisticInfo("Kestro Dll", IsDeveloper()); },
                        .Destroy = FinalizeStatisticWriter},
    .TesouroManager = {},
    .AgentManager = {.Create = CreateAgentManager, .Destroy = DestroyAgentManager},
    .HolidayManager = {.Create =
                           [] {
                             CreateHolidayManager();
                             LoadHolidays();
                           },
                       .Destroy = DestroyHolidayManager},
    .TickerInfoRepo = {.Create = CreateTickerInfoRepo, .Destroy = DestroyTickerInfoRepo},
    .AdjustManager = {.Create = CreateAdjustManager, .Destroy = DestroyAdjustManager},
    .DataLoader = {.Create = CreateDataLoader, .Destroy = DestroyDataLoader},
    .DataManager = {.Create = CreateDataManager, .Stop = ReleaseDataManager, .Destroy = DestroyDataManager},
    .CurrencyConverter = {.Create = CreateCurrencyConverter, .Destroy = DestroyCurrencyConverter},
    .ReplayManager = {.Create = CreateReplayManager, .Destroy = DestroyReplayManager},
    .SelicAsset = {.Create =
                       [] {
                         if (IDataLoader* const loader = g_DataLoader)
                           loader->GetAsset({"SELIC", 'E', 0}, "TInitializationManager.InitializeAfterLogin");
                       }},
    .Alarms = {},
    .ConnectorCallback = {.Destroy = DestroyConnectorCallbackManager},
    .Roteamento = {},
    .RotConfigManager = {},
};

}  // namespace kestro
