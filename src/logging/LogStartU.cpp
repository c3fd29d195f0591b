/*
 * Owns the writers of the three logs and connects the components' logging to them. InitializeLogs
 * creates and starts them once, and FinalizeLogs disconnects the components before it ends them;
 * both work on g_Writers under g_Mutex. The remaining functions pass clock markers to the logs and
 * write a description of the machine to the desktop log.
 */
#include "logging/LogStartU.h"

#include <cmath>
#include <memory>
#include <mutex>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/Format.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "logging/EventWriterU.h"
#include "logging/FunctionPatcher.h"
#include "logging/LeakTrackerU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "platform/Files.h"
#include "platform/Machine.h"

namespace kestro {
namespace {

struct TLogWriters {
  explicit TLogWriters(const std::string& folder)
      : structured(folder),
        messages(g_MessagesLog, "LogMessages", folder + "/"),
        desktop(g_DesktopLog, "LogDesktop", folder + "/") {
    desktop.Start();
    structured.Start();
    messages.Start();
  }

  // The last one ends first.
  TSemiStructuredLogWriter structured;
  TEventWriter messages;
  TEventWriter desktop;
};

constinit std::mutex g_Mutex;
// Initialized at compile time, like the mutex, so InitializeLogs may be called even while other
// globals are being constructed.
constinit NoDestroy<std::unique_ptr<TLogWriters>> g_Writers;

void WriteMachine() {
  constexpr std::string_view kBits = sizeof(void*) == 8 ? "64" : "32";
  const platform::OperatingSystem system = platform::GetOperatingSystem();
  const platform::Processor processor = platform::GetProcessor();
  const auto memory = static_cast<double>(platform::GetMemoryStatus().totalPhysical);
  // An unknown amount of free space is written as 0 GB.
  const auto freeSpace = static_cast<double>(platform::FreeDiskSpace(GetModuleFolder()).value_or(0));

  WriteDesktopLog(Format("System          : %s %s, Version: %d.%d %s Bits (Build=%d)", system.name,
                         system.edition, system.major, system.minor, kBits, system.build));
  WriteDesktopLog("CPU version     : " + processor.name);
  WriteDesktopLog(Format("Cores           : %d, %.2f GHz", processor.cores, processor.megahertz / 1000));
  WriteDesktopLog(Format("Logical Cores   : %d", processor.logicalProcessors));
  // The divisor is 1024 * 1024 * 1024 / 1000, so the figure is in thousandths of a binary
  // gigabyte: 17'179'869'184 bytes give 16000 and not 16384.
  WriteDesktopLog(Format("Memory          : %.0f MB", std::nearbyint(memory / 1'073'741.824)));
  WriteDesktopLog(Format("Free disk space : %.0f GB", std::nearbyint(freeSpace / 1'073'741'824)));
  WriteDesktopLog(Format("Version arch    : %s bits", kBits));
  constexpr int kAttached = 1;
  for (const platform::VideoController& video : platform::GetVideoControllers()) {
    if (video.width != 0) {
      WriteDesktopLog(Format("Display Device    : %s DeviceID=%s Flags=%d", video.name, video.id, kAttached));
    }
  }
}

}  // namespace

// Does nothing while writers exist. If creating them throws, g_Writers stays empty and a later
// call tries again. The components are connected only once the writers have started.
void InitializeLogs() {
  std::lock_guard lock(g_Mutex);
  if (*g_Writers) return;
  *g_Writers = std::make_unique<TLogWriters>(GetModuleFolder() + "Logs");
  SetComponentsMainWriter(WriteDesktopLog);
  SetComponentsMessagesWriter(WriteMessagesLog);
  StartFunctionPatcher();
  LogLeakTracker();
}

void FinalizeLogs() {
  std::unique_lock lock(g_Mutex);
  StopFunctionPatcher();
  SetComponentsMainWriter(nullptr);
  SetComponentsMessagesWriter(nullptr);
  // Leaves g_Writers empty, so that InitializeLogs can start the logs again. The writers end when
  // this local goes, which is before `lock` would go; hence the explicit unlock.
  const std::unique_ptr<TLogWriters> writers = std::move(*g_Writers);
  lock.unlock();  // before the writers' threads are waited for
}

void PostClockToEventWriters(const TServerTimeMarker& marker) {
  g_DesktopLog.PostClock(marker);
  g_MessagesLog.PostClock(marker);
}

void PostClockToStructuredLog(const TServerTimeMarker& marker) { g_StructuredLog.PostClock(marker); }

void AppendLogSystem() {
  // When this fails halfway, the lines already passed on stay in the log, followed by the error.
  const bool isWritten = CallReported(nullptr, "AppendLogSystem: ", [] {
    CallTimed("AppendLogSystemDiag: ", 100'000'000, PerformanceLogType::pltFiles, WriteMachine);
  });
  if (!isWritten) LogError("Não foi possível obter diagnóstico do sistema");
}

}  // namespace kestro
