#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "platform/BootClock.h"
#include "platform/Thread.h"
#include "records/RoutingIds.h"

namespace kestro {

class TKrellFrame;
struct TPositionAge;
enum class TMessageType : uint8_t;

// The login at the routing server that holds. It changes as soon as the line is lost: what was told under
// another one may be old.
inline constinit std::atomic<uint64_t> g_nRoutingLogin{0};
inline constinit std::atomic<platform::BootTime> g_ClockRoutingLogin{};  // when it changed
// The session waits for its last answers, as long as some come: no new connection would follow.
inline constinit std::atomic<bool> g_bAwaitingLastAnswers{false};
// The thread from which orders leave. What is posted to it is done before the orders that are sent later.
inline constinit std::atomic<platform::ThreadId> g_nRoutingThreadID{0};

// What the parts of the routing connection ask of the session that they belong to. On its thread.
class IKrellSession {
 public:
  virtual bool CanSend() const = 0;                 // connected and logged in
  virtual std::string WhyNotReady() const = 0;      // a text for the user
  virtual bool Send(const TKrellFrame& frame) = 0;  // whether it has left, whole
  virtual bool HasSentAll() const = 0;              // nothing waits in the socket

  // A request that the server has to answer in time, and its answer.
  virtual void RegisterPendingMessage(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount,
                                      TMessageType mtType) = 0;
  virtual void PendingMsgIDReceived(TMessageID nMsgID, TBrokerID nBrokerID) = 0;
  // It is answered by something that does not name it.
  virtual void ForgetPendingMessage(TMessageID nMsgID, TBrokerID nBrokerID, TMessageType mtType) = 0;

  virtual void Reconnect() = 0;
  virtual TDateTime ServerNow() const = 0;
  virtual TPositionAge NextPositionAge() = 0;  // for a position or a live report that has just come
  virtual bool IsReplayExchange(uint8_t nExchange) const = 0;

 protected:
  ~IKrellSession() = default;
};

}  // namespace kestro
