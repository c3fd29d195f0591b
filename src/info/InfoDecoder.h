#pragma once

#include <string_view>

#include "net/ClientDataTypesU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {

// Reads a frame from its first field on, up to its end mark.
inline TProtocolFieldDecoder FieldsOf(std::string_view frame) {
  TProtocolFieldDecoder fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  return fields;
}

// One data service that travels on the Info connection: it reads its own messages and builds its own
// requests. Lives on the Info client thread.
class IInfoDecoder {
 public:
  virtual ~IInfoDecoder() = default;

  // The whole frame. One that doesn't hold what it should is logged by its id and length, and dropped.
  virtual void ProcessMessage(std::string_view frame) = 0;

  virtual void ExecuteCreate() {}   // at the start of the client thread, to which timers belong
  virtual void ExecuteDestroy() {}  // at its end
  virtual void Connected() {}       // the connection is open, no one is logged in yet
  virtual void LoggedIn() {}        // requests may go out
  virtual void Disconnect() {}      // nothing half received is of use any more
  virtual void ConnectionStatusChanged(TServiceConnectionStatus) {}  // of the service behind the Info server
  // What LoggedIn() does, for the report of its failure.
  virtual std::string_view LoggedInStep() const { return {}; }
};

}  // namespace kestro
