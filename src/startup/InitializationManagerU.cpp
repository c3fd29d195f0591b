/*
 * Brings the library up by walking the table of Managers() one phase at a time, and takes it down
 * by the end numbers in the same table. The constructor runs the first phase;
 * InitializeBeforeLogin and then InitializeAfterLogin must follow, as later rows use the managers
 * of earlier ones. m_bHasInitialized tells the end whether the managers made after login may have
 * threads to stop.
 */
#include "startup/InitializationManagerU.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string>
#include <vector>

#include "core/RuntimeInformationU.h"
#include "core/SystemCriticalU.h"
#include "logging/LogU.h"
#include "net/LoginManagerU.h"
#include "platform/Registry.h"
#include "startup/InstallationU.h"
#include "startup/Managers.h"

namespace kestro {
namespace {

// Numbers between two steps are logged too: in BeforeLogin the rows at 3 and 6 give 4, 5 and 6
// before LumeranManager is made. The counter starts at the phase's first row, so a phase passed
// here needs at least one.
void RunPhase(TStartPhase phase, int lastLine, void (*log)(const std::string& number)) {
  std::optional<int> line;
  const auto logUpTo = [&](int last) {
    for (; *line <= last; ++*line) log(std::to_string(*line));
  };
  for (const TManager& step : Managers()) {
    if (step.Phase != phase) continue;
    if (!line) line = step.nLine;
    logUpTo(step.nLine);
    const std::string name = (step.IsManager() ? "Create" : "") + std::string(step.strName);
    if (step.Create) CallReported(nullptr, name + " Failed | ", step.Create);
  }
  logUpTo(lastLine);
}

void LogTime(const std::string& text, int64_t elapsed) {
  LogPerformance("TInitializationManager." + text, elapsed, PerformanceLogType::pltKestro);
}

}  // namespace

TInitializationManager::TInitializationManager() {
  g_SystemCritical.SetIsCritical(true);
  RunPhase(TStartPhase::Construction, 0, [](const std::string&) {});
}

void TInitializationManager::InitializeBeforeLogin() {
  const platform::GatheredChanges settings;
  const int64_t start = HighResNowNs();
  RunPhase(TStartPhase::BeforeLogin, 7,
           [](const std::string& number) { LogTime("InitializeBeforeLogin " + number, 0); });
  LogTime("InitializeBeforeLogin : ", HighResNowNs() - start);
}

void TInitializationManager::InitializeAfterLogin() {
  const platform::GatheredChanges settings;
  const int64_t start = HighResNowNs();
  const auto log = [](const std::string& number) {
    LogKestro("TInitializationManager.InitializeAfterLogin " + number);
  };
  RunPhase(TStartPhase::AfterLogin, 32, log);
  // Set between the two phases, so that the Initialized steps already find both flags true.
  m_bHasInitialized = true;
  g_bInitializedAfterLogin = true;
  RunPhase(TStartPhase::Initialized, 34, log);
  LogTime("InitializeAfterLogin : ", HighResNowNs() - start);
}

// All threads end before anything that they use is gone. The failure reports come last, so that they take
// those of all other steps.
void TInitializationManager::DestroyManagers() {
  std::vector<TManager> managers;
  std::ranges::copy_if(Managers(), std::back_inserter(managers), &TManager::IsManager);
  std::ranges::sort(managers, {}, &TManager::nEnd);
  const auto run = [this](const std::string& name, void (*function)()) {
    if (!function) return;
    const int64_t start = HighResNowNs();
    const std::string line = "DestroyManagers : g_" + name;
    if (CallReported(this, "TInitializationManager." + line + " : ", function))
      LogTime(line, HighResNowNs() - start);
  };
  for (const TManager& manager : managers) {
    // Until InitializeAfterLogin has got through its managers, the Stop of its rows is skipped.
    // Destroy below runs for every row that has one and relies on doing nothing where the manager
    // is missing.
    const bool wasMade = manager.Phase != TStartPhase::AfterLogin || m_bHasInitialized;
    if (wasMade) run(std::string(manager.strName) + " Release", manager.Stop);
  }
  for (const TManager& manager : managers) run(std::string(manager.strName), manager.Destroy);
}

TInitializationManager::~TInitializationManager() {
  DestroyManagers();
  g_bInitializedAfterLogin = false;
  SetCurrentLogin({});
  ClearTempFolder();
  g_SystemCritical.SetIsCritical(false);
  // Written last: a run that breaks off earlier keeps the CloseCrash mark that VerifyInstall set,
  // and the next start reports it.
  ConfirmCleanEnd();
}

void CreateInitializationManager() { g_InitializationManager = new TInitializationManager; }
// The global is emptied before the destructor runs, so code called during the end finds null, and
// a second call deletes nothing.
void DestroyInitializationManager() { delete g_InitializationManager.exchange(nullptr); }

}  // namespace kestro
