/*
 * Checks host name lookup in both of its forms: one answers later through a callback on the asking
 * thread's loop, the other blocks up to a limit and returns the addresses.
 */
#include <gmock/gmock.h>

#include <optional>

#include "platform/Resolver.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Resolver, AnswersOnTheAskersLoopOnceEach) {
  test::RunOnThread([] {
    std::vector<Addresses> answers;
    const auto note = [&](const Addresses& addresses) { answers.push_back(addresses); };
    StartLookup("localhost", note);
    StartLookup("localhost", note);
    CancelLookup(StartLookup("localhost", note));
    CancelLookup(StartLookup("10.1.2.3", note));
    EXPECT_THAT(answers, IsEmpty());
    EXPECT_TRUE(test::WaitFor([&] { return answers.size() == 2; }));
    WaitForLookups(30s);
    // Serves the loop once more: the two cancelled lookups must not add a third answer.
    EXPECT_FALSE(test::WaitFor([&] { return answers.size() > 2; }, 0s));
    EXPECT_EQ(answers[0].at(0), "127.0.0.1");
    EXPECT_EQ(answers[1], answers[0]);
  });
}

TEST(Resolver, WaitsOnRequest) {
  EXPECT_THAT(LookUp("localhost", 30s), Contains("127.0.0.1"));
  EXPECT_THAT(LookUp("10.1.2.3", 30s), ElementsAre("10.1.2.3"));
  for (const char* host : {"", "0.0.0.0", "::", "0", "nowhere.invalid"})
    EXPECT_THAT(LookUp(host, 30s), IsEmpty());
  // The same name resolves above, so the empty result comes from the predicate that says false.
  EXPECT_THAT(LookUp("localhost", 30s, [] { return false; }), IsEmpty());
}

}  // namespace
}  // namespace kestro::platform
