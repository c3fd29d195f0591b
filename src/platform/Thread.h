#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

// Threads, messages, hidden windows and timers.
//
// Every thread made here has a message queue from construction on and one event loop that serves messages,
// timers and sockets together. Reading a message (ReadMessage, PeekMessage) is what drives the loop: due
// timers, posted tasks and socket events run inside these calls, on the reading thread.
namespace kestro::platform {

using ThreadId = uint32_t;                   // 1 to 65,535, not reused soon; 0 is no thread
inline constexpr size_t kMaxThreads = 1024;  // at a time; their ids differ modulo this
using WindowId = uint32_t;                   // 65,536 and up, not reused soon; 0 is no window
using TimerId = uint64_t;                    // never reused; 0 is no timer

// An owned object that travels with a message. Whoever takes the message takes the object; a message that is
// dropped or never read frees it.
using Payload = std::unique_ptr<void, void (*)(void*)>;

template <class T>
void DeletePayload(void* object) {
  delete static_cast<T*>(object);
}

template <class T>
Payload MakePayload(std::unique_ptr<T> object) {
  return Payload(object.release(), &DeletePayload<T>);
}

inline Payload NoPayload() {
  return Payload(nullptr, [](void*) {});
}

struct Message {
  uint32_t id = 0;
  WindowId window = 0;  // 0: addressed to the thread itself
  int64_t wParam = 0;
  int64_t lParam = 0;
  int64_t postTick = 0;  // MillisecondTicks() at the moment of posting
  Payload payload = NoPayload();
  // Read when nothing else waits for the thread, but in its turn after 10 ms. Such messages keep their order.
  bool canWait = false;

  // The payload when it is a T, else null (and the payload stays where it is).
  template <class T>
  std::unique_ptr<T> Take() {
    if (payload.get_deleter() != &DeletePayload<T>) return nullptr;
    return std::unique_ptr<T>(static_cast<T*>(payload.release()));
  }
};

enum class PostResult { Posted, Full, Gone };

// Posting never blocks and may be done from any thread. The message is moved from only when the answer is
// Posted; otherwise it stays with the caller.
PostResult PostToThread(ThreadId thread, Message&& message);
PostResult PostToWindow(WindowId window, Message&& message);  // sets message.window

// Delivers after the delay, whatever the queue's limit. False when the receiver is gone.
bool PostToThreadDelayed(ThreadId thread, Message&& message, std::chrono::milliseconds delay);
bool PostToWindowDelayed(WindowId window, Message&& message, std::chrono::milliseconds delay);

// Runs the task on the thread, in order with its messages, whatever the queue's limit. False when the thread
// is gone; the task is then not run.
bool PostTask(ThreadId thread, std::function<void()> task);

class Thread final {
 public:
  enum class Priority { Normal, BelowNormal, Lowest };

  // Makes the queue and the id; the body runs after Start().
  Thread(std::string name, std::function<void()> body);
  // Quits and joins. Unread messages are freed.
  ~Thread();
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

  ThreadId Id() const;
  void SetPriority(Priority priority);  // before Start()
  void SetQueueLimit(size_t limit);     // 0: no limit; the default is 10,000
  void Start();
  // Asks the thread to end: its reads answer "no more" once what was posted before has been read.
  void Quit();
  // Waits for the end of the body. Returns at once when the thread was never started.
  void Join();
  bool IsRunning() const;  // started and not yet ended

 private:
  struct Impl;
  std::unique_ptr<Impl> m_Impl;
};

// Whether this process was forked from one in which our threads ran: here they do not exist, posts find
// nobody, and a lock may be held for ever.
bool ThreadsAreLost();

// The id of the calling thread; host threads get one at their first call.
ThreadId CurrentThreadId();
std::string CurrentThreadName();  // as the system knows it: 15 characters at most
// Whether messages to the thread can still be read.
bool HasMessageQueue(ThreadId thread);
// Whether the calling thread has a message queue of ours.
bool HasMessageQueue();

// The calling thread's queue. On a thread without one these answer false at once.
bool ReadMessage(Message& message);  // waits; false once Quit() took effect
bool ReadMessage(Message& message, std::chrono::milliseconds timeout);  // false also after the timeout
bool PeekMessage(Message& message);                                     // does not wait
bool QuitRequested();  // Quit() was called for the calling thread, read or not
// Hands a window's message to its procedure. Messages to the thread or to a gone window are freed.
void DispatchMessage(Message& message);
// Reads and dispatches until Quit() takes effect.
void RunMessageLoop();
// Posting tick of the message that the calling thread read last; 0 when there was none.
int64_t CurrentMessageTick();

// For objects that belong to one thread, called by each of their operations: debug builds stop when one runs
// on another thread. The owner is the first thread that asks and, once that has ended, the next.
class ThreadCheck final {
 public:
  void operator()() const {
#ifndef NDEBUG
    Verify();
#endif
  }

 private:
  void Verify() const;

  mutable std::atomic<ThreadId> m_Owner{0};
};

// A hidden window: an address for messages that are handled by one procedure on the thread that made it (for
// a host thread: on the home thread, see SetHomeThread). Destroying it from another thread waits for a
// running procedure; do not hold a lock then that the procedure takes.
class Window final {
 public:
  using Procedure = std::function<void(Message&)>;
  explicit Window(Procedure procedure);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;
  WindowId Id() const { return m_Id; }

 private:
  WindowId m_Id;
};

// The thread that owns the window; 0 when the window is gone.
ThreadId WindowThread(WindowId window);

// Calls `tick` every `interval` on the calling thread's loop (for a host thread: on the home thread's), or on
// the given thread's. A late timer ticks once, not once for each missed interval. 0 when the thread is gone.
TimerId StartTimer(std::chrono::milliseconds interval, std::function<void()> tick);
TimerId StartTimer(ThreadId thread, std::chrono::milliseconds interval, std::function<void()> tick);
// After this call the tick does not run any more. From another thread it waits for a running tick; do not
// hold a lock then that the tick takes. From inside the tick it returns at once.
void StopTimer(TimerId timer);
// The same without waiting: a tick that runs on another thread, or is just about to, still does.
void CancelTimer(TimerId timer);
// Starts the countdown to the next tick anew. False when there is no such timer any more.
bool RestartTimer(TimerId timer);

// The thread that serves windows and timers made on host threads; 0: the service thread.
void SetHomeThread(ThreadId thread);
// The thread on which a window or timer made by the caller lands.
ThreadId LoopThread();
// A thread of this layer for work that belongs to no other; started at its first use.
ThreadId ServiceThread();
// Ends and joins the service thread; the next use starts a new one.
void StopServiceThread();

// Receives what escapes from tasks, timers, window procedures and thread bodies. The default drops it.
using UncaughtHandler = void (*)(std::string_view where, std::exception_ptr error);
void SetUncaughtHandler(UncaughtHandler handler);
void ReportUncaught(std::string_view where) noexcept;  // call inside a catch block
size_t UncaughtCount();                                // how much has escaped on the calling thread so far

}  // namespace kestro::platform
