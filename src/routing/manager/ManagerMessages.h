#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <utility>

#include "logging/LogU.h"
#include "routing/client/KrellReports.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {

// A message of the routing manager's window and what handles it, on the connector thread under the routing
// lock.
struct TManagerMessage {
  uint32_t nMessage;
  void (*Handle)(TRoteamentoManager& manager, platform::Message& message);
};

// For a message that brings a record: `Process(manager, broker, record)`, a function or an operation of the
// manager. Without its record nothing happens.
template <uint32_t nMessage, auto Process, class Record = TKrellReport<nMessage>>
constexpr TManagerMessage ReportTo() {
  return {nMessage, [](TRoteamentoManager& manager, platform::Message& message) {
            auto record = message.Take<Record>();
            if (!record)
              return LogError("TRoteamentoManager.ProcessMessage : No record : Message=" +
                              GetWindowMessageName(nMessage));
            std::invoke(Process, manager, TBrokerID{static_cast<int32_t>(message.wParam)},
                        std::move(*record));
          }};
}

// For one that only says that something waits: an operation without arguments.
template <uint32_t nMessage, auto Process>
constexpr TManagerMessage WakeUp() {
  return {nMessage, [](TRoteamentoManager& manager, platform::Message&) { std::invoke(Process, manager); }};
}

// For one that nobody in this library looks at.
constexpr TManagerMessage Ignore(uint32_t nMessage) {
  return {nMessage, [](TRoteamentoManager&, platform::Message&) {}};
}

// Those whose handlers need nothing of the manager but what everybody may ask stand beside these handlers.
std::span<const TManagerMessage> SubAccountMessages();  // and of risk: RoteamentoSubAccountsU.cpp
std::span<const TManagerMessage> BackOfficeMessages();  // RoteamentoBackOfficeU.cpp
std::span<const TManagerMessage> ResultMessages();      // RoteamentoResultsU.cpp

}  // namespace kestro
