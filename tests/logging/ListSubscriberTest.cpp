/*
 * Checks how the two subscriber lists notify their members and what the desktop log says about
 * slow or failing calls. Each subscriber appends its name to a vector of the test, so the order of
 * the calls can be compared. Tell clears that vector, notifies and hands it over; Logged runs a
 * function beside an event writer and returns the lines written meanwhile. The tests of the
 * statistics pass moments in the future as the present one instead of waiting for an interval to
 * go by.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "logging/EventWriterU.h"
#include "logging/ListSubscriberU.h"
#include "logging/LogFiles.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing::UnorderedElementsAre;

class INotifiable {
 public:
  virtual void Changed() = 0;

 protected:
  // Protected and not virtual: nobody can delete a subscriber through this interface. The tests
  // own their subscribers on the stack, and the lists get pointers.
  ~INotifiable() = default;
};

// Notes its name when it is told, then does what the test wants.
class TSubscriber final : public INotifiable {
 public:
  TSubscriber(
      std::vector<std::string>& told, std::string name, std::function<void()> react = [] {})
      : m_Told(told), m_strName(std::move(name)), m_React(std::move(react)) {}
  void Changed() override {
    // Comes before the reaction, so that a subscriber which throws is still among those told.
    m_Told.push_back(m_strName);
    m_React();
  }

 private:
  std::vector<std::string>& m_Told;
  std::string m_strName;
  std::function<void()> m_React;
};

// What the desktop log gets while the function runs.
std::vector<std::string> Logged(const std::function<void()>& function) {
  const std::string folder = test::NewLogFolder();
  {
    // The inner block destroys the writer before the file is read below.
    TEventWriter writer(g_DesktopLog, "Log", folder);
    writer.Start();
    function();
  }
  return test::LogTexts(folder + "Log_" + LogDateText(UnsyncServerTimeMarker()) + ".log");
}

template <class List>
std::vector<std::string> Tell(List& list, std::vector<std::string>& told, const TNotification& notification) {
  // The vector was moved from at the end of an earlier call; clearing gives it a known state
  // again.
  told.clear();
  list.Notify(notification, [](INotifiable& subscriber) { subscriber.Changed(); });
  return std::move(told);
}

TEST(ListSubscriber, TellsInTheOrderThatTheOwnerWants) {
  std::vector<std::string> told;
  TSubscriber a(told, "a"), b(told, "b");
  TListSubscriber<INotifiable> list;
  EXPECT_TRUE(list.Add(&a));
  EXPECT_TRUE(list.Add(&b));
  // A subscriber is refused a second time unless the second argument is false, as on the next
  // line. Then it is in the list twice and is told twice.
  EXPECT_FALSE(list.Add(&a));
  EXPECT_TRUE(list.Add(&a, false));
  EXPECT_FALSE(list.Add(nullptr));
  EXPECT_THAT(Tell(list, told, {}), ElementsAre("a", "b", "a"));
  // Takes out one entry only, the first. Of a, b, a there remain b, a, which the default order
  // tells from last to first and FirstToLast as they stand.
  EXPECT_TRUE(list.Remove(&a));
  EXPECT_THAT(Tell(list, told, {}), ElementsAre("a", "b"));
  EXPECT_THAT(Tell(list, told, {.Order = TNotifyOrder::FirstToLast}), ElementsAre("b", "a"));
}

template <class List>
void ExpectSubscribersMayComeGoAndFail(List& list) {
  std::vector<std::string> told;
  TSubscriber victim(told, "victim"), guest(told, "guest");
  // The lambda refers to quitter inside its own initializer. It runs only from Changed, when the
  // construction is over.
  TSubscriber quitter(told, "quitter", [&] {
    list.Remove(&quitter);
    list.Remove(&victim);
  });
  TSubscriber broken(told, "broken", [] { throw std::runtime_error("no data"); });
  TSubscriber host(told, "host", [&] { list.Add(&guest); });
  for (TSubscriber* subscriber : {&quitter, &victim, &broken, &host}) list.Add(subscriber);

  const TNotification notification{.strWhere = "TFoo.NotifyBar: ", .Order = TNotifyOrder::FirstToLast};
  const auto lines = Logged([&] {
    // The victim is removed before its turn and isn't told. The guest joins at the end during the
    // round and is still reached.
    EXPECT_THAT(Tell(list, told, notification), ElementsAre("quitter", "broken", "host", "guest"));
    // The quitter took itself out and broken is dropped after its exception. The host adds the
    // guest again, but that doesn't make a second entry, hence the count of 2 below.
    EXPECT_THAT(Tell(list, told, notification), UnorderedElementsAre("host", "guest"));
  });
  EXPECT_THAT(lines, Contains(HasSubstr("TFoo.NotifyBar: TSubscriber | ERROR=no data")));
  EXPECT_EQ(list.Count(), 2U);
}

TEST(ListSubscriber, SubscribersMayComeGoAndFailWhileTheyAreTold) {
  TListSubscriber<INotifiable> list;
  ExpectSubscribersMayComeGoAndFail(list);
  TSubscriberCollection<INotifiable> collection("Collection", {"Changed"});
  ExpectSubscribersMayComeGoAndFail(collection);
}

TEST(SubscriberCollection, RevivesWhoComesBackAtOnce) {
  std::vector<std::string> told;
  TSubscriberCollection<INotifiable> collection("Collection", {});
  TSubscriber last(told, "last");
  // A removal during the round hides the subscriber from Contains, but its entry is still counted.
  // Adding it again revives that entry, so Add returns false, and last is told in this same round.
  TSubscriber first(told, "first", [&] {
    EXPECT_TRUE(collection.Remove(&last));
    EXPECT_FALSE(collection.Contains(&last));
    EXPECT_EQ(collection.Count(), 2U);
    EXPECT_FALSE(collection.Add(&last)) << "it had never quite left";
  });
  collection.Add(&first);
  collection.Add(&last);
  EXPECT_THAT(Tell(collection, told, {}), ElementsAre("first", "last"));
}

TEST(SubscriberCollection, LogsWhatTheCallsTook) {
  std::vector<std::string> told;
  TSubscriber slow(told, "slow", [] { std::this_thread::sleep_for(250ms); });
  TSubscriber broken(told, "broken", [] {
    std::this_thread::sleep_for(250ms);
    throw std::runtime_error("no data");
  });
  TSubscriber quick(told, "quick");  // answers for neither
  const auto lines = Logged([&] {
    TSubscriberCollection<INotifiable> collection("TAsset.m_lstSubscribers", {"Quote", "State"});
    collection.Add(&slow, "PETR4");
    collection.Add(&broken, "broken");
    collection.Add(&quick, "quick");
    // The limit is in nanoseconds: 200 ms, which the two sleepers of 250 ms exceed. Statistic 1 is
    // the second name given to the collection, "State".
    Tell(collection, told, {.strWhere = "TAsset.Notify: ", .nSlowCall = 200'000'000, .nStatistic = 1});
    // The two sleeps take 0.5 s after the collection was made, and with these 10.5 s the log shows
    // an elapsed time of 11 s.
    collection.LogStatistics(HighResNowNs() + 10'500'000'000);
    collection.LogStatistics(HighResNowNs() + 22'000'000'000);  // nothing happened since
  });
  EXPECT_THAT(lines, Contains(StartsWith("#Per#Main        TAsset.Notify: TSubscriber (PETR4) | ")));
  EXPECT_THAT(lines, Not(Contains(StartsWith("#Per#Main        TAsset.Notify: TSubscriber (quick)"))));
  EXPECT_THAT(lines, Contains(AllOf(StartsWith("#Per#Main        TSubscriberCollection.LogStatistics: "
                                               "TAsset.m_lstSubscribers | Elapsed=11."),
                                    HasSubstr(" (2) | Time=")))
                         .Times(1));
  EXPECT_THAT(lines, Contains(StartsWith("#Per#Main            TSubscriber (PETR4): State=")));
}

TEST(SubscriberCollection, TheLoggerAddsUpCollectionsBySubscriber) {
  constexpr int64_t kMs = 1'000'000;
  // The logger gets just an address and a type name, so plain numbers will do as subscribers.
  const int subscriber = 0, other = 0;
  const auto lines = Logged([&] {
    TSubscriberCollectionLogger logger("Logger", PerformanceLogType::pltCalc);
    // Nothing has been added yet, but this call moves the start of the interval, so the elapsed
    // time below counts from here and not from the construction.
    logger.LogStatistics(HighResNowNs() + 61'000 * kMs);
    const int64_t start = HighResNowNs() + 61'000 * kMs;
    logger.Add(&subscriber, "TFoo", "Quotes", {2, 800 * kMs});
    logger.Add(&subscriber, "TFoo", "Quotes", {1, 100 * kMs});
    logger.Add(&subscriber, "TFoo", "Books", {1, 5 * kMs});
    logger.Add(&other, "TBar", "Books", {1, 6 * kMs});
    // Too early: nothing is written after 50 s, and the sums stay for the next call.
    logger.LogStatistics(start + 50'000 * kMs);
    logger.LogStatistics(start + 61'000 * kMs);
  });
  // The sums cover all that was added: 800 + 100 + 5 + 6 = 911 ms in 2 + 1 + 1 + 1 = 5 calls.
  EXPECT_THAT(
      lines, Contains(AllOf(StartsWith("#Per#Calc        TSubscriberCollectionLogger.LogStatistics: Logger | "
                                       "Elapsed=61."),
                            HasSubstr(" (5) | Time=911.000 (AGGREGATED)")))
                 .Times(1));
  // Small amounts count in the totals but aren't listed: the 5 ms of 'Books' are in the 905
  // without a part of their own, and TBar with 6 ms gets no line.
  EXPECT_THAT(lines, Contains("#Per#Calc            TFoo: Total=905.000 (4) 'Quotes'=900.000 (3) "));
  EXPECT_THAT(lines, Not(Contains(HasSubstr("TBar"))));
}

}  // namespace
}  // namespace kestro
