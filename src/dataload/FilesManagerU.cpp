/*
 * Receives new reference files as window messages and gives their text to the managers that use
 * it. A single object owns the window and publishes its handle for as long as it lives; the
 * functions at the end create it, use it and destroy it. Each message that is handled brings its
 * data as an owned pointer, and a handler does nothing with an empty one. Market hours also travel
 * on to the calculation thread, and holidays are written to a file that LoadHolidays reads back.
 */
#include "dataload/FilesManagerU.h"

#include <memory>
#include <string>
#include <utility>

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
  // Runs before the window member is destroyed, so the handle is withdrawn while it is still good.
  ~TFilesManager() { g_FilesManagerHandle = 0; }

  void LoadHolidays() {
    // Without a stored file the holiday manager keeps what it has.
    if (!platform::FileExists(HolidayFile())) return;
    if (THolidayManager* const holidays = g_HolidayManager)
      holidays->ParseHolidayFile(ReadDataFile(HolidayFile()));
  }

 private:
  void ProcessMessage(platform::Message& message) {
    // Take hands the data over to the handler, which frees it or, for market hours, passes it on.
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
    // The loader must come first: it reads the data that is moved away below, and it stores the
    // hours, so that a calculation thread started later finds them.
    if (IDataLoader* const loader = g_DataLoader) loader->ReloadAfterFile(hours->nExchange, hours->strData);
    // The calculation thread has sessions of its own. It starts with what is stored.
    if (const platform::ThreadId calculation = g_CalcDaemonThreadID)
      SafePostThreadMessage(calculation, WM_RELOAD_AFTER_FILE, std::move(hours));
  }

  void ProcessTimezoneFile(std::unique_ptr<std::string> text) {
    if (!text) return;
    LogKestro("TFilesManager.ProcessTimezoneFile : Start");
    if (TQuorvTimeZoneManager* const zones = g_TimeZoneManager) zones->ReloadTimeZones(*text, true);
    LogKestro("TFilesManager.ProcessTimezoneFile : Done");
  }

  void ProcessHolidayFile(std::unique_ptr<std::string> text) {
    if (!text) return;
    // Parsed before it is written, so text that makes the parser throw does not replace the stored
    // file.
    if (THolidayManager* const holidays = g_HolidayManager) holidays->ParseHolidayFile(*text);
    try {
      // Stored with a UTF-8 mark in front and a line break behind, neither of which was in the
      // text just parsed. A failed write is only reported; the new holidays stay in use until the
      // program ends.
      platform::WriteWholeFile(HolidayFile(), "\xEF\xBB\xBF" + *text + "\r\n");
    } catch (const std::exception& error) {
      TExceptionObject::SilentException(
          this, Format("TFilesManager.ProcessHolidayFile: ERROR=%s : %s", ClassName(&error), error.what()));
    }
  }

  platform::Window m_Window;
};

// Set up at compile time, so it can be tested before anything has run. The manager does not go by
// itself at exit; DestroyFilesManager has to end it.
constinit NoDestroy<std::unique_ptr<TFilesManager>> g_FilesManager;

}  // namespace

void CreateFilesManager() {
  // A second call keeps the existing manager and its window handle.
  if (!*g_FilesManager) *g_FilesManager = std::make_unique<TFilesManager>();
}

void DestroyFilesManager() { g_FilesManager->reset(); }

void LoadHolidays() {
  // Must follow CreateFilesManager; before that, or after the destruction, the call does nothing.
  if (*g_FilesManager)
    CallReported(nullptr, "TMainProcessor.LoadHolidays : ", [] { (*g_FilesManager)->LoadHolidays(); });
}

}  // namespace kestro
