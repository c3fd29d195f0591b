#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/WindowMessages.h"
#include "platform/Thread.h"

namespace kestro {

// What is done with the records that other threads post: the requests to a client (TCustomClient::Request),
// the results for a window.
class TRequestHandlers {
 public:
  template <class T>
  void OnRequest(uint32_t message, std::function<void(T)> handler) {
    OnMessage(message, [handle = std::move(handler)](platform::Message& posted) {
      if (auto record = posted.Take<T>()) return handle(std::move(*record));
      ReportComponentException(nullptr, "TRequestHandlers: Wrong record | " +
                                            GetWindowMessageName(static_cast<int32_t>(posted.id)));
    });
  }
  // The same with a member function.
  template <class Object, class T>
  void OnRequest(uint32_t message, Object* object, void (Object::*handler)(T)) {
    OnRequest<std::decay_t<T>>(
        message, [object, handler](std::decay_t<T> request) { (object->*handler)(std::move(request)); });
  }
  // The same for one that carries no record.
  void OnRequest(uint32_t message, std::function<void()> handler) {
    OnMessage(message, [handle = std::move(handler)](platform::Message&) { handle(); });
  }
  void OnMessage(uint32_t message, std::function<void(platform::Message&)> handler) {
    m_arRequests[message] = std::move(handler);
  }

  // False when nobody handles it.
  bool HandleRequest(platform::Message& message) {
    const auto found = m_arRequests.find(message.id);
    if (found == m_arRequests.end()) return false;
    found->second(message);
    return true;
  }

 private:
  std::unordered_map<uint32_t, std::function<void(platform::Message&)>> m_arRequests;
};

}  // namespace kestro
