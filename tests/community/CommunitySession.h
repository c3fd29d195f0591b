/*
 * Starts the community services, logs a client in on a test line and collects what the services
 * send back. Tests put records in with Ask, play the server with Answer, and read the results with
 * Next or NextRecord. The window and the thread both hand their messages to Keep, so one queue
 * behind one mutex holds them until a test takes them out by number.
 */
#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "../info/InfoSession.h"
#include "community/CommunityDecoder.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"

namespace kestro::test {

// A logged-in client that speaks with the community services, and a window and a thread that remember what
// they are sent.
class TCommunitySession {
 public:
  explicit TCommunitySession(const TInfoSession::TAnswer& answer = nullptr) {
    StartCommunityServices();
    m_Thread.Start();
    m_Session = std::make_unique<TInfoSession>(answer);
  }
  // From then on its client calls nobody.
  void End() { m_Session.reset(); }
  TInfoSession* operator->() { return m_Session.get(); }
  template <class T>
  void Ask(uint32_t message, T record) {
    m_Session->Client().Request(message, std::move(record));
  }
  void Answer(const std::string& frames) { m_Session->Line().Send(frames); }

  platform::WindowId Window() const { return m_Window.Id(); }
  platform::ThreadId Thread() const { return m_Thread.Id(); }
  // The next message with this number to either of them, waited for.
  platform::Message Next(uint32_t id) {
    platform::Message found;
    WaitFor([&] {
      std::lock_guard lock(m_Mutex);
      // Takes the oldest message with this number and leaves the others queued, so a test may read
      // different numbers in another order than they came.
      const auto next = std::ranges::find(m_Messages, id, &platform::Message::id);
      if (next == m_Messages.end()) return false;
      found = std::move(*next);
      m_Messages.erase(next);
      return true;
    });
    return found;
  }
  template <class T>
  T NextRecord(uint32_t id) {
    const std::unique_ptr<T> record = Next(id).template Take<T>();
    EXPECT_TRUE(record) << GetWindowMessageName(static_cast<int32_t>(id));
    // After the failed expectation an empty record lets the test go on.
    return record ? std::move(*record) : T();
  }

 private:
  void Keep(platform::Message& message) {
    std::lock_guard lock(m_Mutex);
    m_Messages.push_back(std::move(message));
  }

  std::mutex m_Mutex;
  std::deque<platform::Message> m_Messages;
  platform::Window m_Window{[this](platform::Message& message) { Keep(message); }};
  platform::Thread m_Thread{"inbox", [this] {
                              platform::Message message;
                              while (platform::ReadMessage(message)) Keep(message);
                            }};
  // Declared last and so destroyed first: the client is gone before the window, the thread and the
  // queue behind them.
  std::unique_ptr<TInfoSession> m_Session;
};

}  // namespace kestro::test
