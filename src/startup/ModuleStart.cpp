/*
 * Starts and stops the basic modules from one table, forward at the first StartModules() and
 * backward at the last StopModules(). A count under a mutex pairs the calls, and a row may leave
 * out either function where there is nothing to do.
 */
#include "startup/ModuleStart.h"

#include <iterator>
#include <mutex>

#include "algo/VellundProtocolDecoderU.h"
#include "community/CommunityDecoder.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/ExceptionObjectThreadU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LeakTrackerU.h"
#include "logging/StatisticWriterU.h"
#include "platform/Network.h"
#include "reference/ExchangeManagerU.h"
#include "routing/services/ApiKeyProtocolDecoderU.h"
#include "routing/services/BackOfficeProtocolDecoderU.h"
#include "routing/services/TesouroProtocolDecoderU.h"
#include "wallets/WalletProtocolDecoderU.h"

namespace kestro {
namespace {

// What travels on the connection to the routing server beside the orders.
void StartRoutingServices() {
  // Only sets the hook: the decoders are added later, each time it is called with a processor.
  g_AddKrellDecoders = [](TKrellClientProcessor& processor) {
    TBackOfficeProtocolDecoder::AddTo(processor);
    TTesouroProtocolDecoder::AddTo(processor);
    TApiKeyProtocolDecoder::AddTo(processor);
    TWalletProtocolDecoder::AddTo(processor);
    TVellundProtocolDecoder::AddTo(processor);
  };
}

struct Module {
  void (*start)();
  void (*stop)();
};

// In the order in which they build on each other; stopped in reverse.
constexpr Module kModules[] = {
    {StartLeakTracker, FinishLeakTracker},
    {platform::StartNetwork, platform::StopNetwork},
    {StartGlobalTimeUtilsU, nullptr},
    {StartRuntimeInformationU, StopRuntimeInformationU},
    {nullptr, StopMessageUtilsU},
    {StartExceptionObjectU, StopExceptionObjectU},
    {StartExceptionObjectThreadU, StopExceptionObjectThreadU},
    {StartStatisticWriterU, StopStatisticWriterU},
    {StartExchangeManagerU, nullptr},
    {StartCommunityServices, nullptr},
    {StartRoutingServices, nullptr},
};

constinit std::mutex g_Mutex;
constinit int g_StartCount = 0;

}  // namespace

void StartModules() {
  // Held through the whole start, so a second caller returns only after the first has finished. A
  // start function must not call back in here, as the mutex isn't recursive.
  std::lock_guard lock(g_Mutex);
  if (g_StartCount++ > 0) return;
  for (const Module& module : kModules) {
    if (module.start) module.start();
  }
}

void StopModules() {
  std::lock_guard lock(g_Mutex);
  // Start, Start, Stop, Stop counts 1, 2, 1, 0, and only the last call stops the modules. A Stop
  // too many is ignored, so the count can't fall below 0.
  if (g_StartCount == 0 || --g_StartCount > 0) return;
  for (auto module = std::rbegin(kModules); module != std::rend(kModules); ++module) {
    if (module->stop) module->stop();
  }
}

}  // namespace kestro
