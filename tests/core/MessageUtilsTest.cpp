#include <gmock/gmock.h>

#include <atomic>
#include <latch>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/SafeMessageObjectU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using platform::Message;
using platform::Thread;
using test::RunOnThread;
using test::WaitFor;
using testing::Contains;
using testing::HasSubstr;
using testing::StartsWith;

constexpr uint32_t kMessage = 3000;

// What the poster writes to the messages log.
class PostingLog {
 public:
  PostingLog() {
    Lines().clear();
    SetComponentsMessagesWriter([](std::string_view line) {
      std::lock_guard lock(g_Mutex);
      Lines().emplace_back(line);
    });
  }
  ~PostingLog() { SetComponentsMessagesWriter(nullptr); }
  std::vector<std::string> Get() const {
    std::lock_guard lock(g_Mutex);
    return Lines();
  }
  ptrdiff_t Count(std::string_view part) const {
    return std::ranges::count_if(Get(),
                                 [&](const std::string& line) { return line.find(part) != line.npos; });
  }

 private:
  static std::vector<std::string>& Lines() {
    static std::vector<std::string> lines;
    return lines;
  }
  static inline std::mutex g_Mutex;
};

// A thread that reads nothing until it is let go, then notes what it reads.
class StallingReader {
 public:
  explicit StallingReader(size_t limit) : m_Thread("Reader", [this] { Run(); }) {
    m_Thread.SetQueueLimit(limit);
    m_Thread.Start();
  }
  platform::ThreadId Id() const { return m_Thread.Id(); }
  void LetGo() { m_Go.count_down(); }
  size_t Count() const { return m_nCount; }
  void Quit() { m_Thread.Quit(); }
  std::vector<std::pair<int64_t, int64_t>> Join() {
    m_Thread.Join();
    return std::move(m_Read);
  }

 private:
  void Run() {
    m_Go.wait();
    Message message;
    while (ReadMessage(message)) {
      m_Read.emplace_back(message.wParam, message.lParam);
      ++m_nCount;
    }
  }
  std::latch m_Go{1};
  std::atomic<size_t> m_nCount = 0;
  std::vector<std::pair<int64_t, int64_t>> m_Read;
  Thread m_Thread;
};

void RunProducers(int count, const std::function<void(int)>& produce) {
  std::vector<std::unique_ptr<Thread>> producers;
  for (int producer = 0; producer < count; ++producer) {
    producers.push_back(std::make_unique<Thread>("Producer", [&, producer] { produce(producer); }));
    producers.back()->Start();
  }
}

void ExpectOrdered(const std::vector<std::pair<int64_t, int64_t>>& read, int producers, int64_t count) {
  std::vector<int64_t> next(static_cast<size_t>(producers), 0);
  for (const auto& [producer, value] : read) ASSERT_EQ(value, next.at(static_cast<size_t>(producer))++);
  EXPECT_EQ(next, std::vector<int64_t>(static_cast<size_t>(producers), count));
}

TEST(SafePost, HoldsBackWhatAFullQueueRefusesAndKeepsTheOrder) {
  constexpr int kProducers = 8;
  constexpr int64_t kMessages = 1'000;
  const PostingLog log;
  StallingReader reader(1'000);
  RunProducers(kProducers, [&](int producer) {
    for (int64_t value = 0; value < kMessages; ++value) {
      SafePostThreadMessage(reader.Id(), kMessage, producer, value);
    }
  });
  EXPECT_EQ(log.Count("última msg enviada"), 1);
  reader.LetGo();
  EXPECT_TRUE(WaitFor([&] { return reader.Count() == kProducers * kMessages; }));
  reader.Quit();
  ExpectOrdered(reader.Join(), kProducers, kMessages);
  EXPECT_TRUE(WaitFor([&] { return log.Count("esvaziamos a lista") == 1; }));
}

TEST(JobQueue, OneNotificationABatch) {
  constexpr int kProducers = 8;
  constexpr int64_t kJobs = 100'000;
  std::vector<std::pair<int64_t, int64_t>> handled;
  std::atomic<int64_t> count = 0, notifications = 0;
  std::latch go(1);
  std::unique_ptr<TMessageQueueHandler<std::unique_ptr<std::pair<int64_t, int64_t>>>> queue;
  Thread consumer("Consumer", [&] {
    go.wait();
    Message message;
    while (ReadMessage(message)) {
      ++notifications;
      queue->Drain(10'000, 0, "Consumer : ", [&](auto job) {
        handled.push_back(*job);
        ++count;
      });
    }
  });
  consumer.SetQueueLimit(1'000);
  queue = std::make_unique<TMessageQueueHandler<std::unique_ptr<std::pair<int64_t, int64_t>>>>(consumer.Id(),
                                                                                               kMessage);
  consumer.Start();
  RunProducers(kProducers, [&](int producer) {
    for (int64_t value = 0; value < kJobs; ++value) {
      queue->Send(std::make_unique<std::pair<int64_t, int64_t>>(producer, value));
    }
  });
  go.count_down();
  EXPECT_TRUE(WaitFor([&] { return count == kProducers * kJobs; }));
  consumer.Quit();
  consumer.Join();
  EXPECT_EQ(notifications, kProducers * kJobs / 10'000);
  ExpectOrdered(handled, kProducers, kJobs);
}

}  // namespace
}  // namespace kestro
