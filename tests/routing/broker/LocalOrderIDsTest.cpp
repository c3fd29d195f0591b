#include <gtest/gtest.h>

#include <filesystem>

#include "core/RuntimeInformationU.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "routing/broker/LocalOrderIDs.h"
#include "support/Support.h"

namespace kestro {
namespace {

constexpr int64_t kOfBroker = 100'000'000'000'000;

std::string File() { return test::HomeFolder() + "/roteamento/OrderIDs.dat"; }

// Each stands for a program.
int64_t FirstOf(TLocalOrderIDs& ids) {
  ids.Start();
  return IdValue(ids.Next(ids.NewBroker())) % kOfBroker;
}

TEST(LocalOrderIDs, BeginAboveAllThatWereGivenInTheFolder) {
  test::RunOnThread([] {
    g_nFilesThreadID = platform::CurrentThreadId();
    TLocalOrderIDs fast, other;
    TLocalOrderID last = TLocalOrderID{FirstOf(fast)};
    const std::string before = platform::ReadWholeFile(File());
    for (int count = 0; count < 700'000; ++count) last = fast.Next(last);
    EXPECT_TRUE(test::WaitFor([&] { return platform::ReadWholeFile(File()) != before; }));
    for (int count = 0; count < 700'000; ++count) last = fast.Next(last);
    EXPECT_GT(FirstOf(other), IdValue(last));
    g_nFilesThreadID = 0;
  });
}

TEST(LocalOrderIDs, CountBrokersFromTheNumberOfTheFolder) {
  platform::CreateFolders(test::HomeFolder() + "/roteamento");
  platform::WriteWholeFile(File(), "79 00000000000000\n");
  TLocalOrderIDs ids;
  ids.Start();
  for (const int64_t number : {79, 80, 81}) EXPECT_EQ(IdValue(ids.Next(ids.NewBroker())) / kOfBroker, number);
  for (int broker = 3; broker < 11; ++broker) ids.NewBroker();
  EXPECT_EQ(IdValue(ids.Next(ids.NewBroker())) / kOfBroker, 0) << "90 would not fit a double";
}

TEST(LocalOrderIDs, GoOnByTheClockWithoutAFile) {
  TLocalOrderIDs ids;
  const int64_t clock = FirstOf(ids);
  for (const char* const text : {"", "7", "99 1\n", "07 99999999999999\n", "-1 -1\n"}) {
    platform::WriteWholeFile(File(), text);
    TLocalOrderIDs damaged;
    EXPECT_NEAR(FirstOf(damaged), clock, 3'000'000) << text;
  }
  platform::DeleteFile(File());
  platform::CreateFolders(File());  // which can't be written to
  TLocalOrderIDs none;
  const TLocalOrderID first{FirstOf(none)};
  EXPECT_NEAR(IdValue(first), clock, 3'000'000);
  EXPECT_GT(none.Next(first), first);
}

}  // namespace
}  // namespace kestro
