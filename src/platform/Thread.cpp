/*
 * Gives each thread of ours a queue of messages with timers, windows and socket events, all served
 * by one loop. A Thread claims a Loop from a static table when it is constructed and gives it back
 * when its thread ends. Other threads reach a loop by thread id through WithLoop(), which locks
 * it, changes it and wakes the thread after unlocking. The owning thread reads with Loop::Next(),
 * which runs tasks, timers and socket handlers on the way and returns the other messages. Callers
 * without a loop fall back on the home thread or the service thread.
 */
#include "platform/Thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <atomic>
#include <cstdlib>
#include <deque>
#include <map>
#include <mutex>
#include <new>
#include <optional>
#include <set>
#include <stdexcept>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/Clock.h"
#include "platform/Guard.h"
#include "platform/Loop.h"

namespace kestro::platform {
namespace {

using SteadyClock = std::chrono::steady_clock;
using TimePoint = SteadyClock::time_point;
using Task = std::function<void()>;

// Counts messages not yet handed out; a limit of 0 means none.
constexpr size_t kDefaultQueueLimit = 10'000;
constexpr size_t kMessagesBetweenPolls = 64;
constexpr size_t kEventsBetweenMessages = 4;  // one can be a whole buffer of market data
constexpr int64_t kLongestPatience = 10;      // ms
// Reserved for PostTask(): Next() runs such messages itself and doesn't return them.
constexpr uint32_t kTaskMessage = 0xFFFFFFFF;
constexpr uint64_t kNotQuit = UINT64_MAX;

std::atomic<UncaughtHandler> g_UncaughtHandler{nullptr};

template <class Function>
void CallGuarded(std::string_view where, Function&& function) {
  Guard(function, [&] { ReportUncaught(where); });
}

// Something that one thread calls and another may end. End() returns when no call runs any more; inside the
// call itself it returns at once.
template <class... Arguments>
class Callee {
 public:
  explicit Callee(std::function<void(Arguments...)> function) : m_Function(std::move(function)) {}

  void Call(std::string_view where, Arguments... arguments) {
    std::lock_guard busy(m_Busy);
    // Checked under the lock, so a call that had to wait for End() does nothing.
    if (!m_Ended) CallGuarded(where, [&] { m_Function(arguments...); });
  }
  void End() {
    std::lock_guard busy(m_Busy);
    m_Ended = true;
  }

 private:
  std::recursive_mutex m_Busy;  // a call may end itself, and may pump messages that call again
  std::function<void(Arguments...)> m_Function;
  bool m_Ended = false;
};

struct Timer {
  std::chrono::milliseconds interval;
  // Also the key in `timersByTime`; the two must change together, or the entry is not found again.
  TimePoint due;
  // Shared, so that a tick that removes its own timer doesn't destroy the function that is
  // running.
  std::shared_ptr<Callee<>> tick;
};

// The queue and event loop of one thread. Loops live in static storage and are used again, so that a post to
// a thread that just ended finds a valid lock.
class Loop {
 public:
  std::mutex mutex;
  ThreadId id = 0;  // 0: free
  // Filled by any thread under the lock, and swapped as a whole into `batch`, which is then read
  // without it.
  std::vector<Message> incoming;
  size_t limit = kDefaultQueueLimit;
  // Counts what was appended, as `taken` counts what was handed out; Quit() marks its place in the
  // queue with it.
  uint64_t posted = 0;
  // Set under the lock just before the thread goes to sleep in `io`.
  bool waiting = false;
  bool wakes = false;  // whoever holds the lock is to wake the thread
  std::map<TimerId, Timer> timers;
  std::set<std::pair<TimePoint, TimerId>> timersByTime;
  std::multimap<TimePoint, Message> delayed;
  std::deque<Message> patient;  // those that can wait
  std::map<WindowId, std::shared_ptr<Callee<Message&>>> windows;
  // Shared, because a poster may still wake it after the loop was released.
  std::shared_ptr<asio::io_context> io;
  int nativeId = 0;

  std::atomic<size_t> unread{0};           // messages of `batch` not yet handed out
  std::atomic<uint64_t> quitAt{kNotQuit};  // the value of `posted` when Quit() was called

  // Used by the reading thread alone.
  std::vector<Message> batch;
  size_t next = 0;
  size_t sincePoll = 0;
  uint64_t taken = 0;
  int64_t messageTick = 0;

  // With the lock held, and done after its release: the thread would wake up only to wait for the lock.
  void Wake() { wakes = std::exchange(waiting, false) || wakes; }

  void Append(Message&& message) {  // with the lock held
    incoming.push_back(std::move(message));
    ++posted;
    Wake();
  }

  // For the owning thread alone. With `wait`, false means quit or deadline passed; without it,
  // that nothing is there now.
  bool Next(Message& message, bool wait, std::optional<TimePoint> deadline);

 private:
  void RunDueTimers();
  bool TakeIncoming();  // with the lock held, when the batch is used up
};

// Swapping lets the two vectors keep their memory from round to round. Messages left in the batch
// would be lost, so it must be used up.
bool Loop::TakeIncoming() {
  if (incoming.empty()) return false;
  batch.clear();
  next = 0;
  std::swap(batch, incoming);
  unread.store(batch.size(), std::memory_order_relaxed);
  return true;
}

void Loop::RunDueTimers() {
  // Read once for all rounds. Timers set again below are due at least 1 ms after it, so the loop
  // ends however long the ticks take.
  const TimePoint now = SteadyClock::now();
  for (;;) {
    std::shared_ptr<Callee<>> tick;
    {
      std::lock_guard lock(mutex);
      while (!delayed.empty() && delayed.begin()->first <= now) {
        Append(std::move(delayed.extract(delayed.begin()).mapped()));
      }
      if (timersByTime.empty() || timersByTime.begin()->first > now) return;
      const TimerId timerId = timersByTime.extract(timersByTime.begin()).value().second;
      Timer& timer = timers.at(timerId);
      // Counted from now and not from the missed time: a 10 ms timer that is 35 ms late ticks
      // once, not three times.
      timer.due = now + std::max(timer.interval, std::chrono::milliseconds(1));
      timersByTime.emplace(timer.due, timerId);
      tick = timer.tick;
    }
    // Without the lock, so that a tick may post, or start and stop timers.
    tick->Call("timer");
  }
}

bool Loop::Next(Message& message, bool wait, std::optional<TimePoint> deadline) {
  for (;;) {
    while (next < batch.size() && sincePoll < kMessagesBetweenPolls) {
      // What was appended before Quit() is still handed out: with 5 posted and 3 taken at that
      // time, two more come. Reads that don't wait disregard quitting.
      if (wait && taken >= quitAt) return false;
      // Taken out and counted before it runs, since a task may read messages itself and replace
      // the batch.
      Message current = std::move(batch[next++]);
      unread.store(batch.size() - next, std::memory_order_relaxed);
      ++taken;
      ++sincePoll;
      if (current.id == kTaskMessage) {
        if (auto task = current.Take<Task>()) CallGuarded("task", *task);
        continue;
      }
      messageTick = current.postTick;
      message = std::move(current);
      return true;
    }
    sincePoll = 0;
    RunDueTimers();
    // Not poll(): it goes on as long as a busy socket has something to tell.
    CallGuarded("socket event", [&] {
      for (size_t events = 0; events < kEventsBetweenMessages && io->poll_one(); ++events) {
      }
    });
    if (next < batch.size()) continue;

    std::optional<TimePoint> until = deadline;
    {
      std::lock_guard lock(mutex);
      // Checked again under the lock, which Quit() holds as well: it either is seen here or finds
      // `waiting` set.
      if (wait && taken >= quitAt) return false;
      // One at a time: the others get their turn after each.
      if (!patient.empty() &&
          (incoming.empty() || MillisecondTicks() - patient.front().postTick >= kLongestPatience)) {
        // A patient message moves up when nothing else has come in or when it has waited 10 ms. It
        // enters `posted` only now, so one still here at Quit() lies behind the mark and is not
        // handed out by a waiting read.
        Append(std::move(patient.front()));
        patient.pop_front();
      }
      if (TakeIncoming()) continue;
      if (!wait || (deadline && SteadyClock::now() >= *deadline)) return false;
      // Sleeps no longer than until the first timer, delayed message or deadline.
      if (!timersByTime.empty())
        until = std::min(until.value_or(TimePoint::max()), timersByTime.begin()->first);
      if (!delayed.empty()) until = std::min(until.value_or(TimePoint::max()), delayed.begin()->first);
      // Set in the same locked section that found the queue empty. A later post sees it and puts a
      // handler into `io`, which stays there even if this thread isn't asleep yet.
      waiting = true;
    }
    // Returns after one handler, be it a socket's or the empty one of WithLoop(); the loop then
    // looks at everything again.
    CallGuarded("socket event", [&] { until ? io->run_one_until(*until) : io->run_one(); });
    std::lock_guard lock(mutex);
    waiting = false;
    // The handler may have read messages itself and left some in the batch, which must not be
    // overwritten.
    if (next == batch.size()) TakeIncoming();  // at once: it is what the thread was woken for
  }
}

// Host threads have ids of their own, so that none is ever taken for a thread of ours.
constexpr ThreadId kLastOwnId = 0x7FFF;
// These ids run from 0x8000 to 0xFFFF, so that both kinds fit into the low 16 bits of a timer id.
constexpr ThreadId kHostIds = 0x8000;

constexpr size_t kMaxWindows = 4096;

// Plain storage, in which AcquireLoop() constructs a Loop at first use. The loops are not
// destroyed afterwards, so their locks stay valid for late posters.
struct LoopTable {
  alignas(Loop) std::byte storage[kMaxThreads][sizeof(Loop)];
  std::array<std::atomic<Loop*>, kMaxThreads> loops;
  std::mutex mutex;
  uint32_t lastId;
};
constinit LoopTable g_Loops{};

// Window and owning thread in one word, so that a post finds the thread without a lock.
constinit std::array<std::atomic<uint64_t>, kMaxWindows> g_Windows{};
// The first window gets the next number, 0x10000.
constinit std::atomic<uint32_t> g_LastWindow{0xFFFF};
constinit std::atomic<ThreadId> g_HostThreads{0};
constinit std::atomic<uint64_t> g_LastTimer{0};
constinit std::atomic<ThreadId> g_HomeThread{0};

constinit std::atomic<size_t> g_RunningThreads{0};
constinit std::atomic<bool> g_ThreadsAreLost{false};

// Only the forking thread lives on in a child process. If others were running, their loops and
// locks are left in an unknown state, and the child's handler marks them as lost. The mark stays
// for its own children.
void NoticeForks() {
  [[maybe_unused]] static const int result =
      pthread_atfork(nullptr, nullptr, [] { g_ThreadsAreLost = g_ThreadsAreLost || g_RunningThreads > 0; });
}

thread_local Loop* t_Loop = nullptr;
thread_local ThreadId t_Id = 0;
thread_local size_t t_UncaughtCount = 0;

Loop& AcquireLoop() {
  std::lock_guard tableLock(g_Loops.mutex);
  for (size_t tries = 0; tries < kMaxThreads; ++tries) {
    // Runs from 1 to 0x7FFF and begins again at 1, leaving out 0, which stands for a free loop. A
    // slot that is used again gets another id, by which WithLoop() can tell old ids from the new
    // one.
    const ThreadId id = g_Loops.lastId = g_Loops.lastId % kLastOwnId + 1;
    auto& entry = g_Loops.loops[id % kMaxThreads];
    Loop* loop = entry.load();
    if (!loop) {
      loop = new (g_Loops.storage[id % kMaxThreads]) Loop;
      // After the construction, since WithLoop() reads the pointer without the table's lock.
      entry.store(loop);
    }
    std::lock_guard lock(loop->mutex);
    if (loop->id != 0) continue;
    loop->id = id;
    loop->io = std::make_shared<asio::io_context>(1);
    return *loop;
  }
  throw std::runtime_error("Too many threads");
}

// Calls the function with the locked loop of the thread; false when the thread is gone.
template <class Function>
bool WithLoop(ThreadId id, Function&& function) {
  // After a fork that lost threads no loop is touched: its lock may be held by a thread that is
  // gone.
  Loop* loop =
      id && !ThreadsAreLost() ? g_Loops.loops[id % kMaxThreads].load(std::memory_order_acquire) : nullptr;
  if (!loop) return false;
  std::shared_ptr<asio::io_context> sleeper;
  {
    std::lock_guard lock(loop->mutex);
    // The slot may be free by now or belong to a later thread.
    if (loop->id != id) return false;
    function(*loop);
    // Copied under the lock; the thread may release its loop before the post below.
    if (std::exchange(loop->wakes, false)) sleeper = loop->io;
  }
  // The empty handler makes run_one() return.
  if (sleeper) asio::post(*sleeper, [] {});
  return true;
}

void ReleaseLoop(Loop& loop) {
  // Everything owned is freed outside the lock: destructors may post.
  std::vector<Message> incoming, batch;
  std::map<TimerId, Timer> timers;
  std::multimap<TimePoint, Message> delayed;
  std::deque<Message> patient;
  std::map<WindowId, std::shared_ptr<Callee<Message&>>> windows;
  std::shared_ptr<asio::io_context> io;
  // Declared last and so destroyed first: the containers above are freed after the lock is
  // released.
  std::lock_guard lock(loop.mutex);
  for (const auto& [window, procedure] : loop.windows) {
    // Clears the entry only if it still names this window and this thread, since another window
    // may have taken the place.
    uint64_t expected = uint64_t{window} << 32 | loop.id;
    g_Windows[window % kMaxWindows].compare_exchange_strong(expected, 0);
  }
  // From here on posts with the old id are refused, and AcquireLoop() may take the loop once it is
  // unlocked.
  loop.id = 0;
  loop.limit = kDefaultQueueLimit;
  loop.posted = loop.taken = 0;
  loop.quitAt = kNotQuit;
  loop.waiting = false;
  loop.nativeId = 0;
  loop.next = loop.sincePoll = 0;
  loop.unread = 0;
  loop.messageTick = 0;
  loop.timersByTime.clear();
  std::swap(incoming, loop.incoming);
  std::swap(batch, loop.batch);
  std::swap(timers, loop.timers);
  std::swap(delayed, loop.delayed);
  std::swap(patient, loop.patient);
  std::swap(windows, loop.windows);
  std::swap(io, loop.io);
}

}  // namespace

void SetUncaughtHandler(UncaughtHandler handler) { g_UncaughtHandler = handler; }

// To be called while the exception is being handled, or the handler gets a null one. The count
// grows without a handler as well; a handler that throws ends the process.
void ReportUncaught(std::string_view where) noexcept {
  ++t_UncaughtCount;
  if (const UncaughtHandler handler = g_UncaughtHandler) handler(where, std::current_exception());
}

size_t UncaughtCount() { return t_UncaughtCount; }

// The result keeps the context alive even after the thread has ended; null when the thread has no
// loop.
std::shared_ptr<asio::io_context> IoOfThread(ThreadId thread) {
  std::shared_ptr<asio::io_context> io;
  WithLoop(thread, [&](Loop& loop) { io = loop.io; });
  return io;
}

SignalsBlocked::SignalsBlocked() {
  sigset_t all;
  sigfillset(&all);
  // These are raised by the failing instruction itself. Blocked, they would end the process
  // without running the handler.
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS}) sigdelset(&all, fault);
  pthread_sigmask(SIG_SETMASK, &all, &m_Before);
}

SignalsBlocked::~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &m_Before, nullptr); }

// 0 also for a thread that has not begun to run.
int NativeThreadId(ThreadId thread) {
  int nativeId = 0;
  WithLoop(thread, [&](Loop& loop) { nativeId = loop.nativeId; });
  return nativeId;
}

// Posting

PostResult PostToThread(ThreadId thread, Message&& message) {
  bool full = false;
  const int64_t tick = MillisecondTicks();
  const bool found = WithLoop(thread, [&](Loop& loop) {
    // The thread lowers `unread` without the lock, so this is a close estimate. With a limit of
    // 10000, 9990 incoming and 10 unread messages are full; patient and delayed ones are not
    // counted.
    full = loop.limit && loop.incoming.size() + loop.unread.load(std::memory_order_relaxed) >= loop.limit;
    // The message is moved only when it is posted, so on Full and Gone the caller still has it.
    if (full) return;
    message.postTick = tick;
    if (message.canWait) {
      loop.patient.push_back(std::move(message));
      loop.Wake();
    } else {
      loop.Append(std::move(message));
    }
  });
  return !found ? PostResult::Gone : full ? PostResult::Full : PostResult::Posted;
}

PostResult PostToWindow(WindowId window, Message&& message) {
  message.window = window;
  return PostToThread(WindowThread(window), std::move(message));
}

bool PostToThreadDelayed(ThreadId thread, Message&& message, std::chrono::milliseconds delay) {
  return WithLoop(thread, [&](Loop& loop) {
    // The time when it falls due and not that of posting, so CurrentMessageTick() doesn't show the
    // delay as lateness.
    message.postTick = MillisecondTicks() + delay.count();
    loop.delayed.emplace(SteadyClock::now() + delay, std::move(message));
    // A sleeping thread has to work out anew how long it may sleep.
    loop.Wake();
  });
}

bool PostToWindowDelayed(WindowId window, Message&& message, std::chrono::milliseconds delay) {
  message.window = window;
  return PostToThreadDelayed(WindowThread(window), std::move(message), delay);
}

bool PostTask(ThreadId thread, Task task) {
  Message message;
  message.id = kTaskMessage;
  message.payload = MakePayload(std::make_unique<Task>(std::move(task)));
  // No limit applies to tasks; false means that the thread is gone.
  return WithLoop(thread, [&](Loop& loop) { loop.Append(std::move(message)); });
}

// Reading

bool ReadMessage(Message& message) { return t_Loop && t_Loop->Next(message, true, std::nullopt); }

bool ReadMessage(Message& message, std::chrono::milliseconds timeout) {
  return t_Loop && t_Loop->Next(message, true, SteadyClock::now() + timeout);
}

bool PeekMessage(Message& message) { return t_Loop && t_Loop->Next(message, false, std::nullopt); }

bool QuitRequested() { return t_Loop && t_Loop->quitAt != kNotQuit; }

// Messages for a window that no longer exists are dropped here, so a window may be destroyed while
// some are still queued.
void DispatchMessage(Message& message) {
  Message owned = std::move(message);
  if (!t_Loop || owned.window == 0) return;
  std::shared_ptr<Callee<Message&>> procedure;
  {
    std::lock_guard lock(t_Loop->mutex);
    const auto found = t_Loop->windows.find(owned.window);
    // Copied so that it can be called without the lock: the procedure may post messages or destroy
    // its own window.
    if (found != t_Loop->windows.end()) procedure = found->second;
  }
  if (procedure) procedure->Call("window", owned);
}

void RunMessageLoop() {
  Message message;
  while (ReadMessage(message)) DispatchMessage(message);
}

int64_t CurrentMessageTick() { return t_Loop ? t_Loop->messageTick : 0; }

// Threads

struct Thread::Impl {
  std::string name;
  std::function<void()> body;
  // Lies in the static table, so the reference stays valid after the release, when another thread
  // may have the loop.
  Loop& loop;
  ThreadId id;
  Priority priority = Priority::Normal;
  std::thread thread;
  std::atomic<bool> running{false};

  void Run() {
    t_Loop = &loop;
    t_Id = id;
    const auto nativeId = static_cast<int>(syscall(SYS_gettid));
    // Lets StackOfThread() send its signal to this thread.
    WithLoop(id, [&](Loop& self) { self.nativeId = nativeId; });
    sigset_t stackSignal;
    sigemptyset(&stackSignal);
    sigaddset(&stackSignal, StackSignal());
    // Start() creates the thread with nearly all signals blocked; without this one StackOfThread()
    // would get no answer.
    pthread_sigmask(SIG_UNBLOCK, &stackSignal, nullptr);
    // Linux takes 15 characters and a null, and refuses longer names altogether.
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    if (priority != Priority::Normal) {
      // On Linux a thread id here changes the nice value of that thread alone.
      setpriority(PRIO_PROCESS, static_cast<id_t>(nativeId), priority == Priority::Lowest ? 10 : 5);
    }
    const AlternateStack alternateStack;
    // Without it, run_one() would return at once when no socket operation is pending, and the
    // waiting loop would spin.
    const auto work = asio::make_work_guard(*loop.io);
    CallGuarded("thread", body);
    t_Loop = nullptr;
  }
};

// The loop is claimed here and not in Start(), so messages can be posted before the thread runs;
// they wait in the queue.
Thread::Thread(std::string name, std::function<void()> body) {
  Loop& loop = AcquireLoop();
  m_Impl.reset(
      new Impl{.name = std::move(name), .body = std::move(body), .loop = loop, .id = loop.id, .thread = {}});
}

// Waits until the body has returned, so it must not run on the thread itself, which cannot join
// itself.
Thread::~Thread() {
  Quit();
  Join();
  if (HasMessageQueue(Id())) ReleaseLoop(m_Impl->loop);  // it was never started
}

ThreadId Thread::Id() const { return m_Impl->id; }
// Read once when the thread begins, so it has to be set before Start().
void Thread::SetPriority(Priority priority) { m_Impl->priority = priority; }

void Thread::SetQueueLimit(size_t limit) {
  WithLoop(Id(), [&](Loop& loop) { loop.limit = limit; });
}

void Thread::Start() {
  if (m_Impl->thread.joinable()) return;
  NoticeForks();
  // The new thread inherits this mask, which leaves the host's signals to the host's own threads.
  const SignalsBlocked guard;
  // Set before the thread exists: a short one may have cleared it before its creation returns.
  m_Impl->running = true;
  ++g_RunningThreads;
  try {
    m_Impl->thread = std::thread([impl = m_Impl.get()] {
      // Releases the loop before `running` is cleared, so a thread reported as ended has given its
      // loop back.
      struct TEnd {  // also of a thread that the host ends
        ~TEnd() {
          ReleaseLoop(impl.loop);
          impl.running = false;
          --g_RunningThreads;
        }
        Impl& impl;
      } const end{*impl};
      impl->Run();
    });
  } catch (...) {
    // No thread came into being, so TEnd will not undo these two.
    m_Impl->running = false;
    --g_RunningThreads;
    throw;
  }
}

void Thread::Quit() {
  WithLoop(Id(), [](Loop& loop) {
    // The first call sets the mark; later ones don't move it. What is posted after it is not
    // handed out by waiting reads.
    if (loop.quitAt == kNotQuit) loop.quitAt = loop.posted;
    loop.Wake();
  });
}

void Thread::Join() {
  if (m_Impl->thread.joinable()) m_Impl->thread.join();
}

bool Thread::IsRunning() const { return m_Impl->running; }

bool ThreadsAreLost() { return g_ThreadsAreLost.load(std::memory_order_relaxed); }

ThreadId CurrentThreadId() {
  // A host thread gets its number when it first asks and keeps it. Numbers repeat after 0x8000
  // host threads.
  if (t_Id == 0) t_Id = kLastOwnId + 1 + g_HostThreads++ % kHostIds;
  return t_Id;
}

std::string CurrentThreadName() {
  std::array<char, 16> name{};
  pthread_getname_np(pthread_self(), name.data(), name.size());
  return name.data();
}

bool HasMessageQueue(ThreadId thread) {
  return WithLoop(thread, [](Loop&) {});
}

bool HasMessageQueue() { return t_Loop != nullptr; }

void ThreadCheck::Verify() const {
  const ThreadId current = CurrentThreadId(), owner = m_Owner;
  if (owner == current) return;
  // An owner that is a host thread or has ended has no queue; the object then passes to the
  // current thread. One with a living queue still owns it.
  if (HasMessageQueue(owner)) std::abort();  // the call stack tells whose object it is
  m_Owner = current;
}

// Windows

Window::Window(Procedure procedure) {
  const ThreadId thread = LoopThread();
  uint64_t expected = 0;
  size_t tries = 0;
  do {  // ids stay below 2^31, since some callers keep them in signed 32-bit fields
    if (tries++ == kMaxWindows) throw std::runtime_error("Too many windows");
    // A failed exchange has overwritten it with the entry it found.
    expected = 0;
    // Successive ids fall into successive places, so a taken place leads to the next one. The
    // highest id is 0x7FFEFFFF.
    m_Id = 0x10000 + (++g_LastWindow - 0x10000) % 0x7FFE0000;
  } while (!g_Windows[m_Id % kMaxWindows].compare_exchange_strong(expected, uint64_t{m_Id} << 32 | thread));
  auto callee = std::make_shared<Callee<Message&>>(std::move(procedure));
  WithLoop(thread, [&](Loop& loop) { loop.windows.emplace(m_Id, std::move(callee)); });
}

Window::~Window() {
  const ThreadId thread = WindowThread(m_Id);
  // The thread has ended and its release has cleared the entry, which may already belong to
  // another window.
  if (thread == 0) return;
  g_Windows[m_Id % kMaxWindows] = 0;
  std::shared_ptr<Callee<Message&>> procedure;
  WithLoop(thread, [&](Loop& loop) {
    if (auto node = loop.windows.extract(m_Id)) procedure = std::move(node.mapped());
  });
  // Without the loop's lock, which a running call may need. Afterwards no call runs any more,
  // except one that is destroying its own window.
  if (procedure) procedure->End();
}

ThreadId WindowThread(WindowId window) {
  const uint64_t entry = g_Windows[window % kMaxWindows].load(std::memory_order_acquire);
  // Ids 0x10001 and 0x11001 share place 1, so the whole id is compared.
  return window != 0 && entry >> 32 == window ? static_cast<ThreadId>(entry & 0xFFFFFFFF) : 0;
}

size_t CountWindows() {
  return static_cast<size_t>(
      std::ranges::count_if(g_Windows, [](const auto& window) { return window != 0; }));
}

// Timers. An id holds a running number and, in its low 16 bits, the thread.

static ThreadId ThreadOfTimer(TimerId timer) { return static_cast<ThreadId>(timer & 0xFFFF); }

TimerId StartTimer(std::chrono::milliseconds interval, Task tick) {
  return StartTimer(LoopThread(), interval, std::move(tick));
}

TimerId StartTimer(ThreadId thread, std::chrono::milliseconds interval, Task tick) {
  // Timer number 3 on thread 5 gets 0x30005, so the id alone leads back to the thread.
  const TimerId id = ++g_LastTimer << 16 | thread;
  const TimePoint due = SteadyClock::now() + interval;
  auto callee = std::make_shared<Callee<>>(std::move(tick));
  const bool found = WithLoop(thread, [&](Loop& loop) {
    loop.timers.emplace(id, Timer{interval, due, std::move(callee)});
    loop.timersByTime.emplace(due, id);
    // The new timer may be due before the time until which the thread sleeps.
    loop.Wake();
  });
  return found ? id : 0;
}

namespace {

// Takes the timer off its thread's loop. Null when it is not there.
std::shared_ptr<Callee<>> RemoveTimer(TimerId timer) {
  std::shared_ptr<Callee<>> tick;
  WithLoop(ThreadOfTimer(timer), [&](Loop& loop) {
    const auto found = loop.timers.find(timer);
    if (found == loop.timers.end()) return;
    loop.timersByTime.erase({found->second.due, timer});
    tick = std::move(found->second.tick);
    loop.timers.erase(found);
  });
  // Handed out so that the caller can end or free it without the lock.
  return tick;
}

}  // namespace

// Waits for a tick that is running on another thread; called by the tick itself, it returns at
// once.
void StopTimer(TimerId timer) {
  if (const auto tick = RemoveTimer(timer)) tick->End();
}

// Doesn't wait: a tick that has already been picked up may still run after this returns.
void CancelTimer(TimerId timer) { RemoveTimer(timer); }

bool RestartTimer(TimerId timer) {
  bool found = false;
  WithLoop(ThreadOfTimer(timer), [&](Loop& loop) {
    const auto entry = loop.timers.find(timer);
    if (entry == loop.timers.end()) return;
    found = true;
    // Taken out before `due` changes, as it is found by the old time. The same node goes back
    // under the new one, a full interval from now.
    auto place = loop.timersByTime.extract({entry->second.due, timer});
    entry->second.due = SteadyClock::now() + entry->second.interval;
    place.value().first = entry->second.due;
    loop.timersByTime.insert(std::move(place));
  });
  return found;
}

// The home thread and the service thread

namespace {
constinit std::mutex g_ServiceMutex;
constinit Thread* g_ServiceThread = nullptr;
}  // namespace

void SetHomeThread(ThreadId thread) { g_HomeThread = thread; }

ThreadId LoopThread() {
  // A thread with a loop uses its own; others use the home thread if one is set.
  if (t_Loop) return t_Id;
  const ThreadId home = g_HomeThread;
  return home ? home : ServiceThread();
}

ThreadId ServiceThread() {
  // Held while the thread is made, so that callers at the same time get the same one.
  std::lock_guard lock(g_ServiceMutex);
  if (!g_ServiceThread) {
    g_ServiceThread = new Thread("KestroService", RunMessageLoop);
    g_ServiceThread->SetQueueLimit(0);
    g_ServiceThread->Start();
  }
  return g_ServiceThread->Id();
}

void StopServiceThread() {
  std::unique_lock lock(g_ServiceMutex);
  const std::unique_ptr<Thread> thread(std::exchange(g_ServiceThread, nullptr));
  // Before the Thread is destroyed at the end of the scope, which joins: its last messages may ask
  // for ServiceThread() and would wait for this lock forever. Such a request starts a new service
  // thread.
  lock.unlock();
}

}  // namespace kestro::platform
