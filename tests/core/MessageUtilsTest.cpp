/*
 * Checks message posting and job queues between threads when the receiver is slow, stuck or gone.
 * A reader held at a latch makes its queue fill up on demand; producers then send numbered items,
 * and the test verifies that none is lost, doubled or out of order. The job queue tests mostly use
 * one thread as sender and receiver, so notifications can be counted exactly. Log lines are
 * captured to check what is reported and how often. Results written by a reader are compared after
 * it has signalled through an atomic or been joined.
 */
#include <errno.h>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <latch>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/ComponentsLog.h"
#include "core/MergedJobs.h"
#include "core/MessageUtilsU.h"
#include "core/SafeMessageObjectU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro {
namespace {

using platform::Message;
using platform::Thread;
using test::ComponentsLog;
using test::RunOnThread;
using test::WaitFor;
using testing::ElementsAre;
using testing::Pointee;

// Who sent it and its running number there.
using Numbered = std::pair<size_t, int64_t>;

// A thread that reads nothing until it is let go, with a window.
class StallingReader {
 public:
  using Handler = std::function<void(Message&)>;

  // The handler serves both kinds of message: those for the window go through DispatchMessage, the
  // others are handed over directly. The default handler ignores them.
  explicit StallingReader(
      size_t limit, Handler handle = [](Message&) {})
      : m_Thread("Reader", [this, handle = std::move(handle)] {
          // Created on the reading thread, so that its messages land in that thread's queue.
          const platform::Window window(handle);
          m_nWindow = window.Id();
          // Until the latch opens nothing is read, and posted messages pile up to the limit.
          m_Go.wait();
          Message message;
          while (ReadMessage(message)) message.window ? DispatchMessage(message) : handle(message);
        }) {
    m_Thread.SetQueueLimit(limit);
    m_Thread.Start();
    // The window is made on the other thread. Waiting here means that WindowId is valid as soon as
    // the constructor returns.
    EXPECT_TRUE(WaitFor([&] { return m_nWindow != 0; }));
  }
  platform::ThreadId Id() const { return m_Thread.Id(); }
  platform::WindowId WindowId() const { return m_nWindow; }
  // Call it once per reader: a latch that starts at 1 must not be counted down twice.
  void LetGo() { m_Go.count_down(); }
  // Needs LetGo first. A thread still held at the latch does not see the quit request, and the
  // join would not return.
  void End() {
    m_Thread.Quit();
    m_Thread.Join();
  }

 private:
  std::latch m_Go{1};
  std::atomic<platform::WindowId> m_nWindow = 0;
  // Declared last because its body uses the latch and the window id: they exist before it starts,
  // and it is destroyed before them.
  Thread m_Thread;
};

void RunProducers(size_t count, const std::function<void(size_t)>& produce) {
  std::vector<std::unique_ptr<Thread>> producers;
  for (size_t producer = 0; producer < count; ++producer) {
    // The number is captured by value, since the loop variable changes while the thread runs.
    producers.push_back(std::make_unique<Thread>("Producer", [&, producer] { produce(producer); }));
    producers.back()->Start();
  }
}

void ExpectAllInOrder(const std::vector<Numbered>& read, size_t producers, int64_t count) {
  std::vector<int64_t> next(producers, 0);
  // The counter of each producer holds the number expected next, so a gap, a repeat or a swap
  // fails at once. Items of different producers may mix freely.
  for (const auto& [producer, value] : read) ASSERT_EQ(value, next.at(producer)++);
  EXPECT_EQ(next, std::vector<int64_t>(producers, count));
}

TEST(SafePost, AFullQueueLosesNothingAndKeepsTheOrder) {
  constexpr size_t kProducers = 8;
  constexpr int64_t kMessages = 5'000;
  ComponentsLog log;
  std::vector<Numbered> read;
  std::atomic<size_t> count = 0;
  // 40,000 messages meet a limit of 2,000, so many have to wait outside the queue. The producer
  // travels in wParam and its running number in lParam.
  StallingReader reader(2'000, [&](Message& message) {
    read.emplace_back(message.wParam, message.lParam);
    ++count;
  });
  // The reader takes what there is while more comes, so that its queue is full now and free then.
  RunProducers(kProducers, [&](size_t producer) {
    for (int64_t value = 0; value < kMessages; ++value) {
      if (producer == 0 && value == 1'000) reader.LetGo();
      SafePostThreadMessage(reader.Id(), 3000, static_cast<int64_t>(producer), value);
    }
  });
  EXPECT_TRUE(WaitFor([&] { return count == kProducers * kMessages; }));
  EXPECT_GE(log.Count("primeira mensagem acumulada"), 1);
  // Each backlog logs one line when it begins and one when it has been emptied. The last may come
  // a little later than the last message, hence the wait.
  EXPECT_TRUE(
      WaitFor([&] { return log.Count("esvaziamos a lista") == log.Count("primeira mensagem acumulada"); }));
  // Joins the reader before its list is read here without a lock.
  reader.End();
  ExpectAllInOrder(read, kProducers, kMessages);
}

TEST(SafePost, TellsWhatItHoldsBack) {
  RunOnThread([] {
    ComponentsLog log;
    std::unique_ptr<TCriticalErrorMsgDescription> report;
    // Belongs to this thread. It takes ownership of the record that the critical report carries.
    const platform::Window listener(
        [&](Message& message) { report = message.Take<TCriticalErrorMsgDescription>(); });
    SafeSetCriticalErrorHandle(listener.Id(), WM_CRITICAL_ERROR);
    // Room for a single message: WM_CLOCK gets in, and the next one is the first to be held back.
    StallingReader reader(1);
    const std::string thread = std::to_string(reader.Id());
    const std::string window = std::to_string(reader.WindowId());
    SetCalcDaemonThreadId(reader.Id());

    SafePostThreadMessage(reader.Id(), WM_CLOCK);
    SafePostThreadMessage(reader.Id(), WM_SUBSCRIBE_BOOK);
    const std::string prefix = "TSafeMessageObject.InnerPostMessage : ";
    // One refusal writes 12 lines in all; the checks below pick out the ones that name the last
    // sent and the first waiting message.
    EXPECT_EQ(log.Count(prefix), 12);
    EXPECT_EQ(log.Count(prefix +
                        "última msg enviada :  CurThreadID=" + std::to_string(platform::CurrentThreadId()) +
                        " Handle=0 ThreadID=" + thread + " Message=WM_CLOCK"),
              1);
    EXPECT_EQ(log.Count(prefix + "primeira mensagem acumulada : WM_SUBSCRIBE_BOOK"), 1);
    EXPECT_EQ(log.Count(prefix + "CalcDaemon = WM_CLOCK"), 1);
    EXPECT_EQ(log.Count("Enviado ao main"), 0) << "only messages to windows are reported at once";

    // Goes to the window of the same thread, so it queues behind the waiting message, which is
    // tried again first. Being for a window, it also triggers the report.
    SafePostMessage(reader.WindowId(), WM_CRITICAL_ERROR);
    EXPECT_GE(
        log.Count(
            "TSafeMessageObject.TryFlushQueue: tentou reenviar lista : primeira msg da lista ThreadID=" +
            thread + " Msg=WM_SUBSCRIBE_BOOK"),
        1);
    EXPECT_EQ(log.Count("TSafeMessageObject.InnerPostMessage: SysErrorCode=0 Enviado ao main: Handle=" +
                        window + " MsgID=WM_CRITICAL_ERROR"),
              1);
    // The report arrives as a message itself, so it is not there yet when the post returns.
    ASSERT_TRUE(WaitFor([&] { return report != nullptr; }));
    EXPECT_EQ(report->aHandle, reader.WindowId());
    EXPECT_EQ(report->nNextMsg, WM_CRITICAL_ERROR);
    EXPECT_EQ(report->nLastCalcDaemonMsg, WM_CLOCK);
    // WM_SUBSCRIBE_BOOK and WM_CRITICAL_ERROR; the WM_CLOCK that got into the queue does not
    // count.
    EXPECT_EQ(report->nCountPending, 2);

    for (int message = 3; message <= 100; ++message) SafePostThreadMessage(reader.Id(), WM_CLOCK);
    // The 98 clocks from the loop plus WM_SUBSCRIBE_BOOK make 99 waiting for the thread. The
    // single message to the window is counted apart.
    EXPECT_EQ(log.Count("InnerPostMessage Handle/Thread " + thread + " Count=99"), 1);
    EXPECT_EQ(log.Count("InnerPostMessage Handle/Thread " + window + " Count=1"), 1);
    EXPECT_EQ(log.Count("InnerPostMessage MsgID WM_CLOCK Count=98"), 1);
    // Both settings outlive this test and refer to a thread and a window that are about to end, so
    // they are cleared.
    SetCalcDaemonThreadId(0);
    SafeSetCriticalErrorHandle(0, 0);
    // Without it the reader would stay at its latch and could not end.
    reader.LetGo();
  });
}

TEST(SafePost, AThreadThatReadsNothingFloodsNoLog) {
  ComponentsLog log;
  StallingReader stuck(1);
  // Each of these posts but the first meets a full queue, yet the lines must stay far fewer than
  // the messages.
  for (int message = 0; message < 10'000; ++message) SafePostMessage(stuck.WindowId(), WM_CLOCK);
  EXPECT_LT(log.Take().size(), 200u);
  stuck.LetGo();

  // One that reads, but not fast enough.
  std::atomic<int> read = 0;
  StallingReader slow(1, [&](Message&) { ++read; });
  slow.LetGo();
  const auto start = std::chrono::steady_clock::now();
  for (int round = 1; round <= 20; ++round) {
    for (int message = 0; message < 10; ++message) SafePostThreadMessage(slow.Id(), WM_CLOCK);
    // Waiting for each round to be read empties the backlog, so the next round can begin another
    // one. Twenty rounds could thus log twenty beginnings.
    ASSERT_TRUE(WaitFor([&] { return read == round * 10; }));
  }
  slow.End();
  const auto seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  // At most one beginning per second is logged, plus the very first.
  EXPECT_LE(static_cast<double>(log.Count("primeira mensagem acumulada")), 1 + seconds);
}

TEST(SafePost, WithoutAReceiverItLogsAndFreesTheRecord) {
  ComponentsLog log;
  const auto tracked = std::make_shared<int>(0);
  // The record holds a second reference to the tracked value, so a use count of 1 afterwards
  // proves that it was freed.
  SafePostMessage(0, WM_CLOCK, std::make_unique<std::shared_ptr<int>>(tracked));
  SafePostThreadMessage(0, WM_CLOCK);
  EXPECT_EQ(tracked.use_count(), 1);
  EXPECT_EQ(log.Count("#Log#Error       SafePostMessage: [EmptyHandle] | Message=WM_CLOCK"), 1);
  EXPECT_EQ(log.Count("#Log#Error       SafePostThreadMessage: [EmptyHandle] | Message=WM_CLOCK"), 1);
  // Both calls get this far, so the line appears twice in addition to their own.
  EXPECT_EQ(
      log.Count("#Log#CompError   TSafeMessageObject.InnerPostMessage: Invalid Handle and ThreadId\r\n"), 2);
}

TEST(SafePost, AReceiverThatEndsIsLoggedOnceAndItsMessagesAreFreed) {
  ComponentsLog log;
  const auto tracked = std::make_shared<int>(0);
  StallingReader reader(10, [](Message&) {});
  const auto post = [&] {
    SafePostThreadMessage(reader.Id(), 3000, std::make_unique<std::shared_ptr<int>>(tracked));
  };
  // The queue takes 10 of the 50, and the rest wait outside it. Both groups hold records that have
  // to be freed.
  for (int message = 0; message < 50; ++message) post();
  reader.LetGo();
  reader.End();
  post();
  // The waiting records may be freed a little later, on another thread. After that, a new post
  // must free its record before it returns.
  EXPECT_TRUE(WaitFor([&] { return tracked.use_count() == 1; }));
  post();
  EXPECT_EQ(tracked.use_count(), 1);
  EXPECT_EQ(log.Count("destino encerrado"), 1);
}

TEST(SafePost, TheFirstRefusalIsNamedInAFile) {
  StallingReader reader(1);
  // Fills the queue of one; the second message is the one refused and named in the file.
  SafePostThreadMessage(reader.Id(), 64'000);
  SafePostThreadMessage(reader.Id(), 64'001);
  // Just the end is compared, as what precedes it in the file varies. EAGAIN is the error for a
  // full queue.
  EXPECT_THAT(platform::ReadWholeFile(platform::ModuleFolder() + "PostMessageError.log"),
              testing::EndsWith(" : BrevantiPostThreadMessage: msg perdida : 64001 SysLastError=" +
                                std::to_string(EAGAIN) + "\r\n"));
  reader.LetGo();
}

TEST(JobQueue, EightProducersLoseNothing) {
  constexpr size_t kProducers = 8;
  constexpr int64_t kJobs = 100'000;
  // A pointer, because the queue needs the id of the consumer, while the consumer's handler
  // already refers to the queue. Nothing is sent before it is filled.
  std::unique_ptr<TMessageQueueHandler<std::unique_ptr<Numbered>>> queue;
  std::vector<Numbered> handled;
  std::atomic<size_t> count = 0;
  StallingReader consumer(1'000, [&](Message&) {
    // One message stands for up to 1,000 jobs. If more are left, the queue must notify again by
    // itself, or the consumer would stop.
    queue->Drain(1'000, 0, "Consumer : ", [&](std::unique_ptr<Numbered> job) {
      handled.push_back(*job);
      ++count;
    });
  });
  queue = std::make_unique<TMessageQueueHandler<std::unique_ptr<Numbered>>>(consumer.Id(), 3000);
  RunProducers(kProducers, [&](size_t producer) {
    for (int64_t value = 0; value < kJobs; ++value) {
      queue->Send(std::make_unique<Numbered>(producer, value));
      // Half of this producer's jobs are sent to a consumer that is not reading yet, the other
      // half while it works.
      if (producer == 0 && value == kJobs / 2) consumer.LetGo();
    }
  });
  EXPECT_TRUE(WaitFor([&] { return count == kProducers * kJobs; }));
  consumer.End();
  ExpectAllInOrder(handled, kProducers, kJobs);
}

// Runs on a thread that counts the notifications of its own queue.
class JobQueueOfOneThread : public testing::Test {
 protected:
  // Reads until nothing comes any more, without waiting.
  int Notifications(const std::function<void()>& handle = [] {}) {
    int notifications = 0;
    Message message;
    while (PeekMessage(message)) {
      ++notifications;
      handle();
    }
    return notifications;
  }
};

TEST_F(JobQueueOfOneThread, NotifiesOncePerBatch) {
  RunOnThread([&] {
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    for (int job = 0; job < 1'000; ++job) queue.Send(job);
    int next = 0;
    // 1,000 jobs at 30 per call take 33 full batches and one of 10, so 34 notifications.
    EXPECT_EQ(Notifications([&] { queue.Drain(30, 0, "", [&](int job) { EXPECT_EQ(job, next++); }); }), 34);
    EXPECT_EQ(next, 1'000);
    EXPECT_EQ(queue.Get(), std::nullopt);
    // With nothing waiting there is nothing to announce, so no message is posted.
    EXPECT_FALSE(queue.Resend());
    EXPECT_EQ(Notifications(), 0);
  });
}

TEST_F(JobQueueOfOneThread, NoSecondNoticeComesWhileTheReceiverIsAtWork) {
  RunOnThread([&] {
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    int handled = 0;
    queue.Send(0);
    EXPECT_EQ(Notifications([&] {
                queue.Drain(1'000, 0, "", [&](int job) {
                  ++handled;
                  // The chain runs from job 0 to job 500 within one Drain. Sending during that
                  // call must not notify, as the receiver will look again anyway.
                  if (job < 500) queue.Send(job + 1);  // the queue was empty
                });
              }),
              1);
    EXPECT_EQ(handled, 501);
    queue.Send(0);
    EXPECT_EQ(Notifications([&] {
                // Taking jobs one by one follows the same rule: the receiver counts as busy until
                // Get returns nothing.
                while (const std::optional<int> job = queue.Get()) {
                  if (*job < 500) queue.Send(*job + 1);
                }
              }),
              1);
    // The empty Get ended the work, so this job needs a notification again.
    queue.Send(0);
    EXPECT_EQ(Notifications(), 1);
  });
}

TEST_F(JobQueueOfOneThread, BatchesTravelWhole) {
  RunOnThread([&] {
    TMessageQueueHandler<std::unique_ptr<int>> queue(platform::CurrentThreadId(), 3000);
    std::vector<std::unique_ptr<int>> batch, taken;
    for (int round = 0; round < 3; ++round) {
      for (const int job : {1, 2}) batch.push_back(std::make_unique<int>(round * 10 + job));
      queue.Send(std::move(batch));
      // The same vector is filled in the next round, so it must come back empty rather than in
      // some unspecified state.
      EXPECT_TRUE(batch.empty());  // NOLINT(bugprone-use-after-move): it can be filled again
    }
    queue.Send(std::make_unique<int>(30));
    EXPECT_EQ(queue.GetCount(), 7u);
    EXPECT_EQ(**queue.Get(), 1);
    // TakeAll replaces what the vector held; this null entry must be gone afterwards.
    taken.push_back(nullptr);
    queue.TakeAll(taken);
    EXPECT_EQ(queue.GetCount(), 0u);
    EXPECT_THAT(taken,
                ElementsAre(Pointee(2), Pointee(11), Pointee(12), Pointee(21), Pointee(22), Pointee(30)));
    EXPECT_EQ(Notifications(), 1);
    // The queue was emptied by TakeAll, and the next job must still be announced.
    queue.Send(std::make_unique<int>(40));
    EXPECT_EQ(Notifications(), 1);
  });
}

TEST_F(JobQueueOfOneThread, JobsThatNobodyWantsAnyMoreAreTakenBack) {
  RunOnThread([&] {
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    for (int job = 0; job < 10; ++job) queue.Send(job);
    EXPECT_EQ(queue.Get(), 0);
    // Job 0 is already taken. Of 1 to 9, six are not divisible by 3 and are removed; the others
    // keep their order.
    EXPECT_EQ(queue.RemoveIf([](int job) { return job % 3 != 0; }), 6u);
    std::vector<int> left;
    queue.TakeAll(left);
    EXPECT_THAT(left, ElementsAre(3, 6, 9));
  });
}

TEST_F(JobQueueOfOneThread, AStackHandsOutTheNewestFirst) {
  RunOnThread([&] {
    TMessageStackHandler<int> stack(platform::CurrentThreadId(), 3000);
    for (const int job : {1, 2, 3}) stack.Send(job);
    std::vector<int> jobs;
    stack.Drain(2, 0, "", [&](int job) { jobs.push_back(job); });
    // The limit of 2 leaves the oldest job, 1, for the next call.
    EXPECT_THAT(jobs, ElementsAre(3, 2));
    EXPECT_EQ(stack.GetCount(), 1U);
  });
}

TEST_F(JobQueueOfOneThread, GatheringJobsWaitUntilTheDelayEndsOrSomebodyHurries) {
  RunOnThread([&] {
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    // The hour-long delay only has to outlast the test: no notice may come from it.
    queue.SendOnTimer(1, 3'600'000);
    queue.SendOnTimer(2, 3'600'000);
    // A plain Send joins the jobs that are gathering and does not cut the delay short.
    queue.Send(3);
    EXPECT_TRUE(queue.Resend(3'600'000));
    EXPECT_EQ(Notifications(), 0);
    // A delay of 0 ends the waiting for all four jobs with one notification.
    queue.SendOnTimer(4, 0);
    EXPECT_EQ(Notifications(), 1);
  });
}

TEST_F(JobQueueOfOneThread, TheDelayEndsWithTheLastJobThatWaited) {
  RunOnThread([&] {
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    queue.SendOnTimer(1, 3'600'000);
    EXPECT_EQ(queue.Get(), 1);
    // Taking the last waiting job ended the delay, so this one is announced at once instead of
    // after an hour.
    queue.Send(2);
    EXPECT_EQ(Notifications(), 1);
    // Job 2 is still waiting and starts a delay again. This time RemoveIf empties the queue, which
    // has to end the delay just as Get did.
    EXPECT_TRUE(queue.Resend(3'600'000));
    EXPECT_EQ(queue.RemoveIf([](int) { return true; }), 1u);
    queue.Send(3);
    EXPECT_EQ(Notifications(), 1);
  });
}

TEST_F(JobQueueOfOneThread, AJobThatFailsIsReportedAndTheNextFollows) {
  RunOnThread([&] {
    ComponentsLog log;
    TMessageQueueHandler<int> queue(platform::CurrentThreadId(), 3000);
    for (const int job : {1, 2, 3}) queue.Send(job);
    int sum = 0;
    queue.Drain(10, 0, "TFoo.HandleBar : ", [&](int job) {
      if (job == 2) throw std::runtime_error("no such asset");
      sum += job;
    });
    // Jobs 1 and 3 are added up; the failure of job 2 costs neither the rest of the batch nor its
    // report.
    EXPECT_EQ(sum, 4);
    EXPECT_THAT(log.Take(), ElementsAre("TFoo.HandleBar : no such asset"));
  });
}

TEST(JobQueue, ADelayOutlivesTheProducer) {
  std::atomic<int> handled = 0;
  std::unique_ptr<TMessageQueueHandler<int>> queue;
  StallingReader consumer(0, [&](Message&) { queue->Drain(10, 0, "", [&](int job) { handled += job; }); });
  consumer.LetGo();
  queue = std::make_unique<TMessageQueueHandler<int>>(consumer.WindowId(), 3000);
  // The producer can be finished long before the 20 ms are over, so the delay must not depend on
  // its thread.
  RunProducers(1, [&](size_t) { queue->SendOnTimer(5, 20); });
  EXPECT_TRUE(WaitFor([&] { return handled == 5; }));
  consumer.End();
}

TEST(JobQueue, AConsumerThatEndsInTheMiddleLeavesOneLineAndFewJobs) {
  constexpr int kJobs = 20'000;
  ComponentsLog log;
  StallingReader consumer(1'000);
  TMessageQueueHandler<int> queue(consumer.Id(), 3000);
  RunProducers(8, [&](size_t producer) {
    for (int job = 0; job < kJobs; ++job) {
      queue.Send(job);
      if (producer != 0 || job != kJobs / 2) continue;
      // Runs on producer 0 halfway through its jobs, while the other seven go on sending to a
      // receiver that has ended.
      consumer.LetGo();
      consumer.End();
    }
  });
  // Of 160,000 jobs fewer than 1,024 may stay behind, so sending to an ended receiver must not let
  // the queue grow without limit.
  EXPECT_LT(queue.GetCount(), 1'024u);
  EXPECT_EQ(log.Count("destino encerrado"), 1);
}

struct Sum {
  std::string strKey;
  int nValue = 0;
};
// Tells the merging queue which jobs belong together and how to join them. The waiting job absorbs
// the value of the next one and keeps its place.
struct SumRule {
  static const std::string& Key(const Sum& job) { return job.strKey; }
  static void Merge(Sum& waiting, Sum&& next) { waiting.nValue += next.nValue; }
};

TEST(MergedJobs, OneJobWaitsForEachKeyInItsPlace) {
  std::vector<std::string> taken;
  RunOnThread([&] {
    TMergingQueue<Sum, SumRule> queue(platform::CurrentThreadId(), WM_CLOCK);
    const auto drain = [&](size_t limit) {
      queue.Drain(limit, 0, "",
                  [&](const Sum& job) { taken.push_back(job.strKey + std::to_string(job.nValue)); });
    };
    queue.Send({"a", 1});
    // "a" grows to 3 and "b" to 4, so five sent jobs wait as three: a3, b4, c1.
    queue.Send(std::vector<Sum>{{"b", 1}, {"a", 2}, {"c", 1}, {"b", 3}});
    EXPECT_EQ(queue.GetCount(), 3);
    drain(1);
    // a3 has been taken, so this "a" does not merge but starts again at the end, behind c1.
    queue.Send({"a", 5});  // its turn was over
    EXPECT_EQ(queue.RemoveIf([](const Sum& job) { return job.strKey == "b"; }), 1);
    // The waiting "b" was removed, so 7 is not added to 4, and its old place is lost too. The
    // order is now c1, a5, b7.
    queue.Send({"b", 7});
    drain(10);
  });
  EXPECT_THAT(taken, ElementsAre("a3", "c1", "a5", "b7"));
}

}  // namespace
}  // namespace kestro
