/*
 * Sends real HTTPS requests to servers and proxies that run within the test, and looks at both
 * ends: the answer that the callback gets and the frames that the server received. Most tests go
 * through Ask, which starts one request on a thread of its own and waits there for the answer.
 * Those on cancelling and stopping call StartHttps themselves, as they need to act while a request
 * is under way. The test authority is trusted before each test, and StopHttps ends what is left
 * after it.
 */
#include <gmock/gmock.h>

#include <thread>

#include "platform/Files.h"
#include "platform/Https.h"
#include "platform/Thread.h"
#include "standin/StandInProxy.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

using namespace std::chrono_literals;
using standin::Certificate;
using standin::Line;
using standin::Server;
using test::RunOnThread;
using test::WaitFor;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class HttpsTest : public testing::Test {
 protected:
  void SetUp() override { standin::TrustTestAuthority(); }
  void TearDown() override { StopHttps(0ms); }

  // Closes the line after the text, so an answer without Content-Length ends there, and one that
  // promises more than it sends is cut short.
  static standin::Script Answering(const std::string& text, Certificate certificate = Certificate::Good) {
    return {.certificate = certificate,
            .cut = standin::CutHttp,
            .answer = [text](Line& line, const std::string&) {
              line.Send(text);
              line.Close();
            }};
  }
  static std::string Url(const Server& server, const std::string& path = "/") {
    return "https://localhost:" + std::to_string(server.Port()) + path;
  }
  // The callback writes into a local variable, so the wait has to take place before this returns.
  // If no answer comes in time, the check fails and the caller gets an empty answer instead of
  // reading an empty optional.
  static HttpsAnswer Ask(HttpsRequest request) {
    std::optional<HttpsAnswer> answer;
    RunOnThread([&] {
      StartHttps(std::move(request), [&](const HttpsAnswer& its) { answer = its; });
      EXPECT_TRUE(WaitFor([&] { return answer.has_value(); }));
    });
    return answer.value_or(HttpsAnswer{});
  }
};

TEST_F(HttpsTest, TakesAnyMethodAndShowsHeaders) {
  Server server(Answering(
      "HTTP/1.1 204 None\r\nX-RateLimit-Reset:  7 \r\ndate: Mon, 12 Jan 1970 13:46:40 GMT\r\n\r\n"));
  HttpsAnswer answer = Ask({.url = Url(server), .method = "DELETE"});
  EXPECT_THAT(server.At(0).Frames().at(0), StartsWith("DELETE / HTTP/1.1\r\n"));
  EXPECT_EQ(answer.Header("x-ratelimit-reset"), "7");
  // The beginning of a header's name is not enough to find it.
  EXPECT_EQ(answer.Header("X-RateLimit"), std::nullopt);
  // Eleven days are 950,400 seconds and 13:46:40 is 49,600 more, which makes 1,000,000.
  EXPECT_EQ(SecondsOfHttpDate(std::string(answer.Header("Date").value())), 1'000'000);
  EXPECT_EQ(SecondsOfHttpDate("soon"), std::nullopt);
  // A body that is given but empty still has its length announced.
  Ask({.url = Url(server), .method = "PATCH", .body = ""});
  EXPECT_THAT(server.At(1).Frames().at(0),
              AllOf(StartsWith("PATCH /"), HasSubstr("\r\nContent-Length: 0\r\n")));
}

TEST_F(HttpsTest, PostsAndReadsTheAnswer) {
  Server server(Answering("HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\nnone"));
  const std::string body = "a=1&b=\xC3\xA9" + std::string(2'000'000, 'x');
  // No method is set here; the body alone makes it a POST.
  const HttpsAnswer answer = Ask({.url = Url(server, "/path?q"), .body = body, .contentType = "text/test"});
  EXPECT_EQ(answer.status, 404);
  EXPECT_EQ(answer.reason, "Not Found");
  EXPECT_EQ(answer.body, "none");
  EXPECT_EQ(answer.error, "");
  const std::string request = server.At(0).Frames().at(0);
  EXPECT_THAT(request, StartsWith("POST /path?q HTTP/1.1\r\n"));
  EXPECT_THAT(request, HasSubstr("\r\nContent-Type: text/test\r\n"));
  EXPECT_TRUE(request.ends_with("\r\n\r\n" + body));
}

TEST_F(HttpsTest, KeepsOnlyWholeDownloads) {
  struct {
    const char* answer;
    bool good;
  } const kCases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nwhole", true},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\npart", false},
      {"HTTP/1.1 500 Broken\r\nContent-Length: 5\r\n\r\nerror", false},
  };
  const std::string file = test::HomeFolder() + "/download";
  for (const auto& [text, good] : kCases) {
    // The old content shows that a failed download doesn't leave the earlier file behind as if it
    // were the new one.
    WriteWholeFile(file, "before");
    Server server(Answering(text));
    const HttpsAnswer answer = Ask({.url = Url(server), .file = file});
    EXPECT_EQ(answer.Good(), good) << text;
    EXPECT_EQ(FileExists(file), good) << text;
    EXPECT_EQ(good ? ReadWholeFile(file) : "", good ? "whole" : "");
  }
  // Without a Content-Length the size shows only as the bytes come in. Five bytes fit a limit of 5
  // but not one of 4, whether the answer goes to a file or into memory.
  Server server(Answering("HTTP/1.1 200 OK\r\n\r\nwhole"));
  EXPECT_TRUE(Ask({.url = Url(server), .file = file, .largest = 5}).Good());
  for (const std::string& target : {file, std::string()})
    EXPECT_EQ(Ask({.url = Url(server), .file = target, .largest = 4}).error, "The answer is too large");
  EXPECT_FALSE(FileExists(file));
  EXPECT_NE(Ask({.url = "https://localhost:1/", .file = test::HomeFolder() + "/no/such/folder"}).error, "");
}

TEST_F(HttpsTest, TellsNothingToAnUntrustedServer) {
  for (const Certificate certificate : {Certificate::OtherName, Certificate::Untrusted}) {
    Server server(Answering("HTTP/1.1 200 OK\r\n\r\n", certificate));
    const HttpsAnswer answer = Ask({.url = Url(server), .body = "secret"});
    EXPECT_EQ(answer.status, 0);
    EXPECT_THAT(answer.error, HasSubstr("SSL"));
    // The handshake fails before the request is sent, so the server sees no frame and thus nothing
    // of the body.
    EXPECT_THAT(server.At(0).Frames(), IsEmpty());
  }
}

TEST_F(HttpsTest, GoesThroughTheGivenProxyOnly) {
  // Nothing is expected to answer at this proxy, so the request succeeds only if the variable is
  // ignored.
  setenv("https_proxy", "http://127.0.0.1:1", 1);
  Server server(Answering("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok"));
  EXPECT_EQ(Ask({.url = Url(server)}).body, "ok");
  unsetenv("https_proxy");
  // A proxy that can't be reached must make the request fail rather than let it go out directly.
  EXPECT_NE(Ask({.url = Url(server), .proxy = {ProxyKind::Http, "127.0.0.1", 0, {}, {}}}).error, "");
  for (const ProxyKind kind : {ProxyKind::Http, ProxyKind::Socks5}) {
    standin::ProxyServer proxy("user", "pass");
    const Proxy good = {kind, "127.0.0.1", proxy.Port(), "user", "pass"};
    const Proxy bad = {kind, "127.0.0.1", proxy.Port(), "user", "word"};
    EXPECT_EQ(Ask({.url = Url(server), .proxy = good}).body, "ok");
    EXPECT_EQ(proxy.Targets().size(), 1u);
    EXPECT_NE(Ask({.url = Url(server), .proxy = bad}).error, "");
    // Still the one target of the good request: with the wrong password the proxy was never
    // brought to connect.
    EXPECT_EQ(proxy.Targets().size(), 1u);
  }
}

TEST_F(HttpsTest, ACancelledRequestSaysNothing) {
  Server silent({.certificate = Certificate::Good, .cut = standin::CutHttp});
  Server server(Answering("HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nok"));
  RunOnThread([&] {
    bool told = false;
    const RequestId waiting = StartHttps({.url = Url(silent)}, [&](const HttpsAnswer&) { told = true; });
    // Waits until the server holds the request, so that the cancel meets one that is truly under
    // way and has to end its connection.
    ASSERT_TRUE(WaitFor([&] { return silent.LineCount() == 1 && silent.At(0).Frames().size() == 1; }));
    CancelHttps(waiting);
    EXPECT_TRUE(WaitFor([&] { return silent.At(0).Ended(); }));
    // Here the server has answered and the line has ended before the cancel, but this thread
    // hasn't run its loop since. The cancel must therefore also hold back an answer that is
    // already on its way.
    const RequestId answered = StartHttps({.url = Url(server)}, [&](const HttpsAnswer&) { told = true; });
    while (server.LineCount() == 0 || !server.At(0).Ended())
      std::this_thread::yield();  // the loop stands still
    CancelHttps(answered);
    EXPECT_FALSE(WaitFor([&] { return told; }, 0s));
  });
}

// As when the program ends: the last words still go out, though nobody waits for the answer.
TEST_F(HttpsTest, StopLetsRequestsEndWithinItsLimit) {
  Server server(Answering("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"));
  Server silent({.certificate = Certificate::Good, .shakesHands = false});
  RunOnThread([&] { StartHttps({.url = Url(server), .body = "last words"}, nullptr); });
  // The thread that started the request is done by now, so it is this call that gives the request
  // time to finish.
  StopHttps(30s);
  EXPECT_THAT(server.At(0).Frames().at(0), EndsWith("last words"));

  RunOnThread([&] {
    std::string error;
    StartHttps({.url = Url(silent)}, [&](const HttpsAnswer& answer) { error = answer.error; });
    // The server never completes the handshake, so the limit runs out and the callback hears
    // "stopped". The request also shows that new ones can start after an earlier StopHttps.
    StopHttps(10ms);
    EXPECT_TRUE(WaitFor([&] { return error == "stopped"; }));
  });
}

}  // namespace
}  // namespace kestro::platform
