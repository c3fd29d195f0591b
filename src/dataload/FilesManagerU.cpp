#include "dataload/FilesManagerU.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/MessageUtilsU.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "dataload/IDataLoader.h"
#include "logging/HandleMessageU.h"
#include "platform/Files.h"
#include "reference/AgentManagerU.h"
#include "reference/DataFileU.h"
#include "reference/HolidayManagerU.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

std::string HolidayFile() { return GetModuleFolder() + "holidays.dat"; }

class TFilesManager final {
 public:
  TFilesManager() : m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
    g_FilesManagerHandle = m_Window.Id();
  }
  ~TFilesManager() { g_FilesManagerHandle = 0; }

  void LoadHolidays() {
    if (!platform::FileExists(HolidayFile())) return;
    auto text = std::make_unique<std::string>(ReadDataFile(HolidayFile()));
    if (THolidayManager* const holidays = g_HolidayManager) holidays->ParseHolidayFile(*text);
    HandOff(MessageWith(WM_NEW_HOLIDAY_FILE, std::move(text)));
  }

 private:
  void ProcessMessage(platform::Message& message) {
    HandleMessage(this, "TFilesManager.ProcessMessage : ", message, [&] {
      switch (message.id) {
        case WM_RELOAD_NEW_AGENT_FILE:
          return ProcessAgentsFile(message.Take<std::string>());
        case WM_RELOAD_AFTER_FILE:
          return ProcessMarketHours(message.Take<TMarketHoursData>());
        case WM_NEW_TIMEZONE_FILE:
          return ProcessTimezoneFile(message.Take<std::string>());
        case WM_NEW_HOLIDAY_FILE:
          return ProcessHolidayFile(message.Take<std::string>());
        case WM_CALC_BUFFER_MESSAGE:  // from the data loader; lParam is what the calculation thread gets it
                                      // as
          message.id = static_cast<uint32_t>(std::exchange(message.lParam, 0));
          return HandOff(std::move(message));
        default:
          return;
      }
    });
  }

  static void ProcessAgentsFile(std::unique_ptr<std::string> text) {
    TAgentManager* const agents = g_AgentManager;
    if (agents && text) agents->ReloadAgentsFile(*text);
  }

  void ProcessMarketHours(std::unique_ptr<TMarketHoursData> hours) {
    if (!hours) return;
    if (IDataLoader* const loader = g_DataLoader) loader->ReloadAfterFile(hours->nExchange, hours->strData);
    HandOff(MessageWith(WM_RELOAD_AFTER_FILE, std::move(hours)));
  }

  void ProcessTimezoneFile(std::unique_ptr<std::string> text) {
    if (!text) return;
    LogKestro("TFilesManager.ProcessTimezoneFile : Start");
    if (TQuorvTimeZoneManager* const zones = g_TimeZoneManager) zones->ReloadTimeZones(*text, true);
    HandOff(MessageWith(WM_NEW_TIMEZONE_FILE, std::move(text)));
    LogKestro("TFilesManager.ProcessTimezoneFile : Done");
  }

  void ProcessHolidayFile(std::unique_ptr<std::string> text) {
    if (!text) return;
    if (THolidayManager* const holidays = g_HolidayManager) holidays->ParseHolidayFile(*text);
    try {
      platform::WriteWholeFile(HolidayFile(), "\xEF\xBB\xBF" + *text + "\r\n");
    } catch (const std::exception& error) {
      TExceptionObject::SilentException(
          this, Format("TFilesManager.ProcessHolidayFile: ERROR=%s : %s", ClassName(&error), error.what()));
    }
    HandOff(MessageWith(WM_NEW_HOLIDAY_FILE, std::move(text)));
  }

  // Gives a file to the calculation thread, after those that still wait for it.
  void HandOff(platform::Message message) {
    m_arWaiting.push_back(std::move(message));
    SendWaiting();
  }

  void SendWaiting() {
    const platform::ThreadId calculation = g_CalcDaemonThreadID;
    m_tmrWaiting.SetEnabled(calculation == 0);
    if (calculation == 0) return;
    for (platform::Message& message : std::exchange(m_arWaiting, {})) {
      SafePostThreadMessage(calculation, std::move(message));
    }
  }

  std::vector<platform::Message> m_arWaiting;  // for the calculation thread to come into being
  TKestroTimer m_tmrWaiting{"TFilesManager.m_tmrWaiting", 100, [this] { SendWaiting(); }, false};
  platform::Window m_Window;  // ends before what it uses
};

constinit NoDestroy<std::unique_ptr<TFilesManager>> g_FilesManager;

}  // namespace

void CreateFilesManager() {
  if (!*g_FilesManager) *g_FilesManager = std::make_unique<TFilesManager>();
}

void DestroyFilesManager() { g_FilesManager->reset(); }

void LoadHolidays() {
  if (*g_FilesManager)
    CallReported(nullptr, "TMainProcessor.LoadHolidays : ", [] { (*g_FilesManager)->LoadHolidays(); });
}

}  // namespace kestro
