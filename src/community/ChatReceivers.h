/*
 * Finds the windows and the thread of the chat managers, with 0 for a missing one, and posts
 * messages to them. A record is moved to the heap only when there is a target, and its unique_ptr
 * goes to the posting function.
 */
#pragma once

#include <memory>
#include <utility>

#include "community/IChatManagers.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"

// Where the chat service's records are posted to. Without a receiver they are freed.
namespace kestro::chat {

// The pointer is copied first, so that the null check and the call work on the same manager.
inline platform::WindowId ChannelWindow() {
  IChatChannelManager* const manager = g_ChatChannelManager;
  return manager ? manager->GetHandle() : 0;
}
inline platform::WindowId UserWindow() {
  IChatUserManager* const manager = g_ChatUserManager;
  return manager ? manager->GetHandle() : 0;
}
inline platform::ThreadId DaemonThread() {
  IChatDaemon* const daemon = g_ChatDaemon;
  return daemon ? daemon->GetThreadID() : 0;
}

inline void PostToWindow(platform::WindowId window, uint32_t message, int64_t wParam = 0,
                         int64_t lParam = 0) {
  if (window != 0) SafePostMessage(window, message, wParam, lParam);
}
// The constraint leaves plain numbers to the overload above; without it an int would match T
// better than int64_t.
template <class T>
void PostToWindow(platform::WindowId window, uint32_t message, T record,
                  int64_t lParam = 0) requires std::is_class_v<T> {
  if (window != 0) SafePostMessage(window, message, std::make_unique<T>(std::move(record)), 0, lParam);
}
template <class T>
void PostToDaemon(uint32_t message, T record, int64_t lParam = 0) {
  if (const platform::ThreadId thread = DaemonThread()) {
    SafePostThreadMessage(thread, message, std::make_unique<T>(std::move(record)), 0, lParam);
  }
}

}  // namespace kestro::chat
