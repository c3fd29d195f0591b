#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <type_traits>

#include "core/MessageUtilsU.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/IKrellSubDecoder.h"
#include "routing/client/KrellReporter.h"

namespace kestro {

class TKrellFields;

// What the services on the routing connection have in common: how their state becomes known, how their
// records reach the routing manager, and what becomes of a frame that does not hold what it should.
class TKrellServiceDecoder : public IKrellSubDecoder, protected TKrellReporter {
 public:
  void ProcessServiceState(std::string_view frame) override;

 protected:
  explicit TKrellServiceDecoder(IKrellSession& session) : m_Session(session) {}

  virtual void ServiceStateCame(const KrellServiceStateRec&) {}  // told of every state, before the next one
  // Not told of a service without a version, for which the connection is made anew.
  virtual void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) = 0;

  // Posts broker and state to the manager.
  static void ReportState(uint32_t nMessage, const KrellServiceStateRec& State);
  // The same for services that cannot be talked to without a version: such a one counts as disconnected.
  static void ReportVersionedState(uint32_t nMessage, KrellServiceStateRec State);

  // Writes the kind and length of the frame to the log when it did not hold all that was read. The byte that
  // tells messages of one frame type apart stands at `nSubTypeAt`.
  void ReportBadFrame(std::string_view frame, const TKrellFields& fields, size_t nSubTypeAt = 6) const;

  IKrellSession& m_Session;
};

}  // namespace kestro
