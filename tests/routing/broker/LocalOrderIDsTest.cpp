/*
 * Checks that local order ids never repeat, whether the file that remembers them is good, damaged
 * or can't be written. An id holds a broker number and a count, and tests take it apart with
 * kOfBroker. A new TLocalOrderIDs plays a newly started program, which has to call Start before it
 * asks for ids.
 */
#include <gtest/gtest.h>

#include <set>

#include "core/RuntimeInformationU.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "routing/broker/LocalOrderIDs.h"
#include "support/FileSizeLimit.h"
#include "support/Support.h"

namespace kestro {
namespace {

// Dividing an id by this gives the broker number, and the remainder is the count.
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
    // So many ids must make the file change before they run out.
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
  // Numbers 79 to 89 are used by now. At 90 an id could come near 9.1e15, above 2^53, about
  // 9.007e15, so numbering goes on with 0.
  EXPECT_EQ(IdValue(ids.Next(ids.NewBroker())) / kOfBroker, 0) << "90 would not fit a double";
}

TEST(LocalOrderIDs, BeginNearTheTimeWhateverTheFileHolds) {
  TLocalOrderIDs ids;
  const int64_t clock = FirstOf(ids);
  for (const char* const text : {"", "7", "99 1\n", "07 99999999999999\n", "-1 -1\n"}) {
    platform::WriteWholeFile(File(), text);
    TLocalOrderIDs damaged;
    EXPECT_NEAR(FirstOf(damaged), clock, 3'000'000) << text;
  }
}

// Quick starts of a program that sends a thousand orders each time.
TEST(LocalOrderIDs, AreGivenOnceThoughNoFileKeepsThem) {
  platform::CreateFolders(test::HomeFolder() + "/roteamento");
  const auto startOften = [] {
    std::set<TLocalOrderID> given;
    for (int start = 0; start < 40; ++start) {
      TLocalOrderIDs ids;
      ids.Start();
      TLocalOrderID last = ids.NewBroker();
      for (int order = 0; order < 1'000; ++order) given.insert(last = ids.Next(last));
    }
    // The set drops repeats, so 40 starts with 1,000 ids each leave 40,000 only if all differ.
    EXPECT_EQ(given.size(), 40'000u);
  };
  platform::WriteWholeFile(File(), "07 00000000000000\n");
  test::RunOnThread([&] {  // on a host's thread the limit would raise a signal
    const test::FileSizeLimit fullDisk(0);
    startOften();
  });
  platform::DeleteFile(File());
  // A folder now has the file's name.
  platform::CreateFolders(File());  // which can't be opened
  startOften();
}

}  // namespace
}  // namespace kestro
