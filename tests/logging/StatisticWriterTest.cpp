/*
 * Lets the statistics writer talk to a local server and checks the batches that arrive there.
 * StatisticService puts its address into the settings and queues each batch until the test calls
 * Answer, which takes the oldest, sends the chosen status and returns the documents in it. The
 * service, and its SetConfig where one is needed, must come before InitializeStatisticWriter. As a
 * batch stays unanswered for as long as the test likes, the tests decide when the writer goes on
 * or tries again.
 */
#include <gmock/gmock.h>

#include <deque>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <set>

#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/EventWriterU.h"
#include "logging/LogFiles.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "platform/Files.h"
#include "standin/StandInProxy.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using nlohmann::json;
using standin::Line;

// The maker's service: hands out its settings and takes batches, as the test tells it to.
class StatisticService {
 public:
  StatisticService()
      : m_Server({.certificate = standin::Certificate::Good,
                  .cut = standin::CutHttp,
                  .answer = [this](Line& line, const std::string& request) { OnRequest(line, request); }}) {
    standin::TrustTestAuthority();
    RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsHost", Address());
    // Cleared, so that the SetConfig of an earlier test has no effect on this one.
    RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsConfigHost", "");
  }
  // The body runs before the members are destroyed, so the writer has ended before its server goes
  // away.
  ~StatisticService() { FinalizeStatisticWriter(); }

  std::string Address() const { return "localhost:" + std::to_string(m_Server.Port()); }
  // From now on the writer also asks for the settings; the service answers with these.
  void SetConfig(json config) {
    // The mutex doesn't cover this member. It must be set before the writer starts and asks for
    // it.
    m_Config = std::move(config);
    RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsConfigHost", Address());
  }
  json ChannelConfig(bool enabled) const {
    // The limit of 5 lets five failures in a row pass; the sixth ends the writer.
    return {{"server", "localhost"}, {"port", m_Server.Port()}, {"route", "route"},    {"sendInterval", 1},
            {"errorLimit", 5},       {"enabled", enabled},      {"collectInterval", 1}};
  }

  // Waits for the next batch and answers it. The documents are the ones that the service now holds (200).
  std::vector<json> Answer(const std::string& status) {
    std::optional<std::pair<Line, std::string>> batch;
    // The assignment inside the condition keeps the batch that the successful try took from the
    // queue.
    EXPECT_TRUE(test::WaitFor([&] { return (batch = TakeBatch()).has_value(); }));
    // ASSERT_TRUE can't be used in a function that returns a value, so a missing batch leaves by
    // hand.
    if (!batch) return {};
    batch->first.Send("HTTP/1.1 " + status + "\r\nContent-Length: 0\r\n\r\n");
    return Documents(batch->second);
  }
  bool HasBatch() {
    std::lock_guard lock(m_Mutex);
    return !m_Batches.empty();
  }

 private:
  void OnRequest(Line& line, const std::string& request) {
    // The settings are answered at once, whereas a batch waits in the queue with its line, through
    // which Answer replies later.
    if (request.starts_with("GET /produtos/bin/statistics.json ")) {
      const std::string body = m_Config.dump();
      line.Send("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
                "\r\n\r\n" + body);
      return;
    }
    std::lock_guard lock(m_Mutex);
    m_Batches.emplace_back(line, request);
  }
  std::optional<std::pair<Line, std::string>> TakeBatch() {
    std::lock_guard lock(m_Mutex);
    if (m_Batches.empty()) return std::nullopt;
    auto batch = std::move(m_Batches.front());
    m_Batches.pop_front();
    return batch;
  }
  static std::vector<json> Documents(const std::string& request) {
    std::vector<json> documents;
    // The body starts behind the blank line that ends the headers. It must end with a line break,
    // so the last piece is empty and is dropped.
    std::vector<std::string> lines = SplitText(request.substr(request.find("\r\n\r\n") + 4), '\n');
    EXPECT_EQ(lines.back(), "");
    lines.pop_back();
    for (size_t line = 0; line < lines.size(); ++line) {
      EXPECT_EQ(lines[line].back(), '\r');
      // Two lines make a record: the even ones, counted from 0, hold the action and the odd ones
      // the document. Four lines give two documents.
      if (line % 2 == 0) {
        EXPECT_EQ(lines[line], "{\"index\":{}}\r");
      } else {
        // The carriage return at the end is white space to the parser.
        documents.push_back(json::parse(lines[line]));
      }
    }
    return documents;
  }

  json m_Config;
  std::mutex m_Mutex;
  std::deque<std::pair<Line, std::string>> m_Batches;
  // Declared last, so it is made after the queue, the mutex and the settings and destroyed before
  // them. Its requests use all three.
  standin::Server m_Server;
};

std::vector<std::string> Messages(const std::vector<json>& documents) {
  std::vector<std::string> messages;
  for (const json& document : documents) messages.push_back(document.at("message"));
  return messages;
}

TEST(StatisticWriterTest, DescribesWhatHappened) {
  StatisticService service;
  InitializeStatisticWriter();
  ReportStatisticInfo("Kestro \"DLL\"", true);
  SendStatistic(TStatisticType::stChatyy, "12.5", "-", "012");
  SendStatistic(TStatisticType::ststFullBookIterations, "a\x01\tção\r\n\"b\"");
  FinalizeStatisticWriter();  // sends the rest

  // FinalizeStatisticWriter has returned although nobody answered yet; the batch is waiting in the
  // service.
  const std::vector<json> documents = service.Answer("200 OK");
  ASSERT_EQ(documents.size(), 2u);
  // The name of the type loses its leading "st" just once, so "ststFullBookIterations" below keeps
  // the second one.
  EXPECT_EQ(documents[0].at("type"), "Chatyy");
  EXPECT_EQ(documents[0].at("messageAsNumber"), 12.5);
  // Neither "-" nor "012" passes as a number, and both give 0. JSON has no numbers with a leading
  // zero either.
  EXPECT_EQ(documents[0].at("valueAsNumber"), 0);
  EXPECT_EQ(documents[0].at("valueAsNumber2"), 0);
  EXPECT_EQ(documents[0].at("product"), "Kestro \"DLL\"");
  EXPECT_EQ(documents[0].at("developer"), true);
  EXPECT_EQ(documents[0].at("x64"), Is64BitBuild);
  EXPECT_THAT(documents[0].at("@timestamp").get<std::string>(), testing::EndsWith("Z"));
  EXPECT_EQ(documents[1].at("type"), "stFullBookIterations");
  // Accents and the carriage return are taken out, while the control character, the tab, the line
  // feed and the quotes arrive unchanged.
  EXPECT_EQ(documents[1].at("message"), "a\x01\tcao\n\"b\"");
}

TEST(StatisticWriterTest, TakesTheSocksProxyForStatisticsAlone) {
  StatisticService service;
  service.SetConfig({{"statistics",
                      {{{"minVersion", "1.0.0.0"},
                        {"usage", service.ChannelConfig(true)},
                        {"performance", service.ChannelConfig(false)}}}}});
  const standin::ProxyServer proxy;
  const std::string& settings = RegistryPaths().strPreferencesKey;
  RegWriteString(settings, "StatisticsHost", "");  // nothing is sent before the answer with the settings
  RegWriteInteger(settings, "ProxySelection", 3);
  RegWriteString(settings, "ProxySocksServer", "127.0.0.1");
  RegWriteInteger(settings, "ProxySocksPort", proxy.Port());
  InitializeStatisticWriter(1ms);
  SendStatistic(TStatisticType::stAcademy, "1");
  EXPECT_EQ(Messages(service.Answer("200 OK")), std::vector<std::string>{"1"});
  // One target only: the batch went through the proxy, but the request for the settings, which
  // goes to the same address, did not.
  EXPECT_EQ(proxy.Targets(), std::vector{service.Address()});
}

TEST(StatisticWriterTest, EachRecordArrivesOnceWhateverTheServiceAnswers) {
  StatisticService service;
  service.SetConfig({{"statistics",
                      {{{"minVersion", "999.0.0.0"}},  // for versions to come
                       {{"minVersion", "1.0.0.0"},
                        {"usage", service.ChannelConfig(true)},
                        {"performance", service.ChannelConfig(false)}}}}});
  const std::string folder = test::NewLogFolder();
  TEventWriter log(g_DesktopLog, "Log", folder);
  log.Start();
  InitializeStatisticWriter(1ms);
  const auto send = [](const char* message) { SendStatistic(TStatisticType::stAcademy, message); };
  using List = std::vector<std::string>;

  send("1");
  // Without this wait "1" and "2" could travel in one batch.
  ASSERT_TRUE(test::WaitFor([&] { return service.HasBatch(); }));
  send("2");                          // while the first batch is on its way
  std::this_thread::sleep_for(20ms);  // many ticks, at which the writer must not send anything
  EXPECT_EQ(Messages(service.Answer("200 OK")), (List{"1"}));
  EXPECT_EQ(Messages(service.Answer("500 Broken")), (List{"2"}));
  send("3");
  // With the 500 before, these make five failures in a row, just within the limit. The batch is
  // offered again each time. When "3" joins it isn't certain, so only the front is checked.
  for (const char* failure : {"404 Not Found", "503 Busy", "500 Broken", "500 Broken"}) {
    EXPECT_EQ(Messages(service.Answer(failure)).front(), "2") << failure;
  }
  // Success empties the batch and starts the count of failures anew.
  EXPECT_EQ(Messages(service.Answer("200 OK")), (List{"2", "3"}));

  send("4");
  EXPECT_EQ(Messages(service.Answer("400 Bad Request")), (List{"4"}));  // refused for good
  // Arrives alone in the next batch, which shows that "4" isn't tried again after the 400.
  send("5");
  for (int attempt = 0; attempt < 6; ++attempt) {
    EXPECT_EQ(Messages(service.Answer("500 Broken")), (List{"5"}));
  }
  // The sixth failure in a row ends it.
  const std::string path = folder + "Log_" + LogDateText(UnsyncServerTimeMarker()) + ".log";
  // The message names each kind of failure once, in the order they first came up. So 404 is in it,
  // though the last six answers were all 500. The long lines are written again on each try until
  // the text is in the file.
  EXPECT_TRUE(test::WaitFor([&] {
    WriteDesktopLog(std::string(100'000, ' ') + "-");  // has the log write what it holds
    return platform::FileExists(path) &&
           platform::ReadWholeFile(path).find(
               "TStatisticWriter.WaitAndRetry : 500 - Broken || 404 - Not Found") != std::string::npos;
  }));
  // The writer has given up, so this one is lost, as is "5". Only a new start takes records again,
  // and "7" arrives alone.
  send("6");
  FinalizeStatisticWriter();
  InitializeStatisticWriter();
  send("7");
  FinalizeStatisticWriter();
  EXPECT_EQ(Messages(service.Answer("200 OK")), (List{"7"}));
}

TEST(StatisticWriterTest, SendsPerformanceWhenAskedTo) {
  StatisticService service;
  service.SetConfig({{"statistics",
                      {{{"minVersion", "1.0.0.0"},
                        {"usage", service.ChannelConfig(false)},
                        {"performance", service.ChannelConfig(true)}}}}});
  RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsHost", "");
  InitializeStatisticWriter(1ms);
  const std::vector<json> documents = service.Answer("200 OK");
  // Nothing was sent by the test: with "performance" enabled the writer collects these figures by
  // itself.
  ASSERT_EQ(documents.size(), 1u);
  EXPECT_GT(documents[0].at("TotalCPU"), 0);
  EXPECT_GT(documents[0].at("TotalMEM"), 0);
  // A share of the memory in percent, hence the upper bound.
  EXPECT_LE(documents[0].at("TotalMEM"), 100);
}

TEST(StatisticWriterTest, TakesFewOfSomeKindsAndNothingWithoutAHost) {
  StatisticService service;
  RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsHost", "");
  InitializeStatisticWriter();
  SendStatistic(TStatisticType::stInvalidCert, "nobody hears this");
  RegWriteString(RegistryPaths().strPreferencesKey, "StatisticsHost", service.Address());
  // Started a second time without an end in between, now with a host.
  InitializeStatisticWriter();
  for (int count = 0; count < 20; ++count) {
    SendStatistic(TStatisticType::stInvalidCert, "certificate");
    SendStatistic(TStatisticType::stInvalidOrderHistory, "history");
  }
  FinalizeStatisticWriter();
  const std::vector<std::string> messages = Messages(service.Answer("200 OK"));
  // Of 20 records each, one kind gets 1 through and the other 10. The total of 11 also proves that
  // the record sent without a host was not kept for later.
  EXPECT_EQ(std::ranges::count(messages, "certificate"), 1);
  EXPECT_EQ(std::ranges::count(messages, "history"), 10);
  EXPECT_EQ(messages.size(), 11u);
}

}  // namespace
}  // namespace kestro
