#include <gtest/gtest.h>
#include <pthread.h>

#include <memory>

#include "core/KestroTimerU.h"
#include "core/MessageUtilsU.h"
#include "logging/HandleMessageU.h"
#include "logging/ListSubscriberU.h"

namespace kestro {
namespace {

// A Python host that ends does this to each thread that calls it back. Whoever takes it for a failure on the
// way up ends the process.
TEST(HandleMessage, AHostMayEndTheThreadThatCallsIt) {
  std::unique_ptr<TMessageQueueHandler<int>> queue;
  const auto endThread = [](int&) { pthread_exit(nullptr); };
  platform::Thread thread("Connector", [&] {
    int subscriber = 0;
    TListSubscriber<int> subscribers;
    subscribers.Add(&subscriber);
    const platform::Window window([&](platform::Message& message) {
      HandleMessage(nullptr, "Test : ", message,
                    [&] { queue->Drain(1, 0, "Test : ", [&](int) { subscribers.Notify({}, endThread); }); });
    });
    queue = std::make_unique<TMessageQueueHandler<int>>(window.Id(), 3000);
    const TKestroTimer timer("Test.timer", 1, [&] {
      queue->Send(1);
      platform::Message message;
      while (platform::ReadMessage(message)) platform::DispatchMessage(message);
    });
    platform::RunMessageLoop();
  });
  thread.Start();
  thread.Join();
  EXPECT_FALSE(thread.IsRunning());
  EXPECT_FALSE(platform::HasMessageQueue(thread.Id()));
}

}  // namespace
}  // namespace kestro
