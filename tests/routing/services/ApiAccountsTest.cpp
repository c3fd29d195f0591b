/*
 * Tests linking trading accounts by both routes: over HTTPS with a local TAccountService, and
 * through a local routing server with TApiKeyScene. Requests go through TAccountManager and, for
 * HTTPS, the files thread. Answers come back as callbacks on TAccountScene, which records them as
 * short texts. Tests therefore wait with WaitFor for a number of callbacks or requests before they
 * compare, and a later request often serves to prove that earlier ones are done.
 */
#include <gmock/gmock.h>

#include <map>
#include <mutex>

#include "background/FilesThreadU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/LogStartU.h"
#include "platform/Files.h"
#include "platform/Https.h"
#include "routing/client/KrellScene.h"
#include "routing/services/AccountManagerU.h"
#include "routing/services/ApiKeyProtocolDecoderU.h"
#include "routing/services/ApiRoutingClientU.h"
#include "support/RecordingFeed.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::RoutingFrame;
using test::Bytes;
using test::RunOnThread;
using test::Text;
using test::WaitFor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Deep enough for a function that calls itself for each level to overflow the stack.
std::string NestedJson() { return std::string(300'000, '[') + std::string(300'000, ']'); }

// The service that links accounts, with the one that gives tokens.
class TAccountService {
 public:
  // The two hosts are written to the preferences, where the client finds them, so the service has
  // to be built before a scene starts the files thread. The login answer is a default that a test
  // can replace.
  TAccountService() {
    standin::TrustTestAuthority();
    const std::string host = "localhost:" + std::to_string(m_Server.Port());
    RegWriteStringPath(RegistryPaths().strPreferencesKey, "ApiAuthHost", host + "/auth");
    RegWriteStringPath(RegistryPaths().strPreferencesKey, "ApiAccountHost", host + "/api");
    Answer("POST /auth/login/", "200", R"({"access_token":"T0K3N","token_type":"bearer","expires_in":3600})");
  }
  // Runs before the members are destroyed, so open transfers are stopped while the server and its
  // answers still exist.
  ~TAccountService() { platform::StopHttps(std::chrono::milliseconds(0)); }

  // Of the requests that begin so; other ones find nothing.
  void Answer(const std::string& request, const std::string& status, const std::string& body = {}) {
    std::lock_guard lock(m_Mutex);
    // Giving an answer again for the same start replaces the old one, which is how tests change
    // the state of the service midway.
    m_Answers[request] = status + " So\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  }
  // The first lines without the protocol, and the bodies.
  std::vector<std::string> Requests(std::string_view with = "") const {
    std::lock_guard lock(m_Mutex);
    std::vector<std::string> requests;
    for (const std::string& request : m_Requests) {
      const std::string line = request.substr(0, request.find(" HTTP/1.1"));
      // The filter looks at the first line only, so a text that occurs just in a body does not
      // match. The 4 skips the blank line that ends the headers.
      if (line.find(with) != line.npos)
        requests.push_back(line + request.substr(request.find("\r\n\r\n") + 4));
    }
    return requests;
  }
  std::string LastRequest() const {
    std::lock_guard lock(m_Mutex);
    return m_Requests.back();
  }

 private:
  void Handle(standin::Line& line, const std::string& request) {
    std::lock_guard lock(m_Mutex);
    // Recorded before the answer goes out, so a test that has seen an effect of the answer also
    // finds the request.
    m_Requests.push_back(request);
    std::string answer = "404 Nothing\r\nContent-Length: 0\r\n\r\n";
    // If several starts fit, the last in map order wins. Of two that fit the same request one is
    // the beginning of the other and sorts first, so the longer, more exact one is used.
    for (const auto& [start, text] : m_Answers) {
      if (request.starts_with(start)) answer = text;
    }
    line.Send("HTTP/1.1 " + answer);
  }

  mutable std::mutex m_Mutex;
  std::map<std::string, std::string> m_Answers;
  std::vector<std::string> m_Requests;
  // Declared last, so it is created after the mutex and the maps that its callback uses and
  // destroyed before them.
  standin::Server m_Server{
      {.certificate = standin::Certificate::Good,
       .cut = standin::CutHttp,
       .answer = [this](standin::Line& line, const std::string& request) { Handle(line, request); }}};
};

// A program that shows the accounts. On a thread with a queue.
struct TAccountScene : IApiRoteamentoNotifiable {
  // The accounts are replaced with each list, while the other three grow. The counter tells a
  // repeated list from the one before even if both are equal.
  std::vector<std::string> accounts, brokers, results, keys;
  size_t lists = 0;

  // The files thread starts after the managers exist, and the destructor stops it before they go,
  // so its work does not meet a missing manager.
  TAccountScene() {
    CreateAccountManager();
    CreateApiAuthManager();
    CreateFilesThread(kApiAccountClients);
    Manager().AddSubscriber(this);
  }
  virtual ~TAccountScene() {
    DestroyFilesThread();
    DestroyApiAuthManager();
    DestroyAccountManager();
  }
  static TAccountManager& Manager() { return *g_AccountManager; }
  // The default name appears as a%40b.c in the paths that the tests expect.
  static void LogIn(const std::string& name = "a@b.c") {
    LoginRec login = test::SomeRoutingLogin();
    login.strLogin = name;
    Manager().SetLoginInfo(login);
  }

  void OnApiAccountList(const std::vector<TApiAcountInfo>* List, TApiReturnCode,
                        const std::string& Text) override {
    ++lists;
    accounts.clear();
    // A null list stands for a failure, whose text is recorded in its place. An empty list records
    // nothing but is still counted.
    if (!List) accounts.push_back(Text);
    for (size_t i = 0; List && i < List->size(); ++i) accounts.push_back((*List)[i].strAccount);
  }
  void OnApiBrokerList(const std::vector<TApiBrokerInfo>* List, TApiReturnCode,
                       const std::string& Text) override {
    if (!List) brokers.push_back(Text);
    for (size_t i = 0; List && i < List->size(); ++i) {
      const auto& algorithm = (*List)[i].pRerizeAlgorithm;
      // "none" means that the broker has no algorithm, while an empty text after the colon means
      // one without a key.
      brokers.push_back((*List)[i].strValue + ":" + (algorithm ? algorithm->strPublicKey : "none"));
    }
  }
  void OnApiAccountRequest(TApiReturnCode Code, const std::string& Text) override {
    // The code comes first as a digit, so "2" followed by a text is code 2 with that message.
    results.push_back(std::to_string(static_cast<int>(Code)) + Text);
  }
  void OnApiAuthResult(TApiAuthResult Result, const std::string& Text) override {
    results.push_back(ApiAuthResultToString(Result) + Text);
  }
  void OnApiRSAKey(const TApiKeyRSAResult& Result) override { keys.push_back(Result.strPublicKey); }
};

// The request number also names the account, so number 77 gives account A77.
std::string Account(int request, int status) {
  return Format(
      R"({"broker":"B","account":"A%d","status":%d,"name":"N","brokerId":7,"simulator":false,"requestId":%d,)"
      R"("lastUpdate":"2024-03-05T14:07:09.250Z","instanciaSoftwareId":1})",
      request, status, request);
}

// The passphrase holds a quote, a slash and a letter outside ASCII, each of which needs care in
// JSON or in the bytes of the routing server.
const TApiAddAcount kAccount{.atAccountType = TApiAccountType::atRerize,
                             .nBroker = 7,
                             .strBrokerName = "B",
                             .strAccount = "A77",
                             .strKey = TSecretText("K3Y"),
                             .strSecret = TSecretText("{S3CRET}"),
                             .strPassphrase = TSecretText("P4SS\"/é"),
                             .nAlgorithmID = 3};

TEST(ApiAccounts, AreLinkedByTheServiceAndFollowedUntilItHasDecided) {
  InitializeLogs();
  RunOnThread([] {
    TAccountService service;
    // The blank at the end closes the path. Without it this answer would also serve longer paths
    // that begin with the same login.
    service.Answer("POST /api/accounts/a%40b.c ", "200", R"({"requestId":77})");
    service.Answer("GET /api/accounts/a%40b.c ", "200", "[" + Account(77, 0) + "," + Account(78, 5) + "]");
    service.Answer("GET /api/accounts/request/77 ", "200", R"({"status":0})");
    service.Answer("GET /api/accounts/request/78 ", "200", R"({"status":5,"backOfficeStatus":0})");
    // Requests still undecided are kept under this key, one subkey for each request number.
    const RegistryKey stored = RegistryKey(RegistryPaths().strRoutingKey).Subkey("PendingAccounts");
    {
      TAccountScene scene;
      scene.LogIn();
      scene.Manager().AddAccount(kAccount, false);
      ASSERT_TRUE(WaitFor([&] { return scene.lists == 1; }));
      EXPECT_THAT(scene.results, ElementsAre("0Sua solicitação foi cadastrada com sucesso."));
      EXPECT_THAT(scene.accounts, ElementsAre("A77", "A78"));
      EXPECT_THAT(
          service.Requests("POST /api"),
          ElementsAre(R"(POST /api/accounts/a%40b.c{"broker":"7","apiId":"K3Y","apiSecret":"{S3CRET}",)"
                      R"("apiPassphrase":"P4SS\"\/é","accessKey":"3"})"));
      EXPECT_THAT(service.LastRequest(), HasSubstr("\r\nAuthorization: Bearer T0K3N\r\n"));
      // Both are asked for, and the answer to one decides nothing about the other.
      ASSERT_TRUE(WaitFor([&] { return !service.Requests("request/78").empty(); }));
      // The list changes before the state does, because the client may fetch the list as soon as
      // it learns that request 78 is decided. In the other order it could still receive the old
      // one.
      service.Answer("GET /api/accounts/a%40b.c ", "200", "[" + Account(77, 0) + "," + Account(78, 1) + "]");
      service.Answer("GET /api/accounts/request/78 ", "200", R"({"status":5,"backOfficeStatus":1})");
      ASSERT_TRUE(WaitFor([&] { return scene.lists == 2; }));
    }
    // What is open is known to the next run, and asked for when its user is back.
    EXPECT_THAT(stored.Subkeys(), ElementsAre("77"));
    EXPECT_EQ(RegReadStringDefault(stored, "Broker", "", "77"), "B");
    // The user is stored as a digest of the login, which lets the next run tell whose request it
    // is without the name itself.
    EXPECT_EQ(RegReadStringDefault(stored, "UserKey", "", "77"), MD5HexLower("a@b.c"));
    // Counted after the first scene has stopped its files thread, so the number no longer grows by
    // itself.
    const size_t questions = service.Requests("request/77").size();
    service.Answer("GET /api/accounts/request/77 ", "200", R"({"status":2})");
    service.Answer("GET /api/accounts/a%40b.c ", "204");
    TAccountScene scene;
    // With another user logged in, request 77 must not be asked for. The broker list is fetched
    // only to prove that the queue has been worked through, and its 404 arrives as one failure
    // text. When the right user is back, exactly one more question is seen, and status 2 removes
    // the stored entry.
    scene.LogIn("other");
    scene.Manager().RefreshBrokerList();
    ASSERT_TRUE(WaitFor([&] { return scene.brokers.size() == 1; }));
    scene.LogIn();
    scene.Manager().RefreshBrokerList();
    ASSERT_TRUE(WaitFor([&] { return scene.lists == 1; }));
    EXPECT_EQ(service.Requests("request/77").size(), questions + 1);
    EXPECT_TRUE(WaitFor([&] { return stored.Subkeys().empty(); }));
  });
  // The logs must be closed before their files are read below.
  FinalizeLogs();
  std::string files = platform::ReadWholeFile(GetModuleFolder() + "Registry.json");
  for (const std::string& name : platform::FindFiles(GetModuleFolder() + "Logs", "*"))
    files += platform::ReadWholeFile(GetModuleFolder() + "Logs/" + name);
  // Proves that the request was logged at all. Otherwise the search for secrets could succeed on
  // empty files.
  EXPECT_NE(files.find("WMApiAddAccount RERIZE broker=7"), files.npos);
  // The password as the client holds it must not appear in the registry file or the logs either.
  const std::string digest(test::SomeRoutingLogin().GetPassword().Reveal());
  for (const std::string& secret :
       {std::string("K3Y"), std::string("S3CRET"), std::string("P4SS"), std::string("T0K3N"), digest}) {
    EXPECT_EQ(files.find(secret), files.npos) << secret;
  }
}

// The requests are sent without waiting in between, and the service must see them in that order.
// Routes without an answer get 404, which is an error for a change but an empty list for the
// account list.
TEST(ApiAccounts, AreManagedInTheOrderOfTheRequests) {
  RunOnThread([] {
    TAccountService service;
    service.Answer("GET /api/brokers/", "200",
                   R"({"algorithms":[{"id":3,"publicKey":"PK","algo":"RSA"}],"brokers":[)"
                   R"({"value":"X","regexp":"","key":1,"instructionMsg":"","algorithmId":3},)"
                   R"({"value":"Y","regexp":"","key":2,"instructionMsg":"","algorithmId":null}]})");
    // The character after the login tells the two deletions apart: "?" for a pending request, "/"
    // for an active account.
    service.Answer("DELETE /api/accounts/a%40b.c?", "400", R"({"code":111})");
    service.Answer("DELETE /api/accounts/request/", "500", "no JSON");
    service.Answer("DELETE /api/accounts/a%40b.c/", "403", R"({"code":102})");
    TAccountScene scene;
    TAccountManager& manager = scene.Manager();
    scene.LogIn();
    manager.RefreshBrokerList();
    manager.AddAccount(
        {.nBroker = 7, .strAccount = "1", .strName = "é", .strDocument = "123", .strEmail = "m"}, false);
    // The account text contains characters with a meaning in URLs. Escaped as 1%26x%3D2 it stays
    // one parameter, and "../1" below stays one path segment as ..%2F1.
    manager.CancelAccountRequest({.strAccount = "1&x=2", .nBrokerID = 7});
    manager.DeleteAccountRequest(-5);
    manager.CancelActiveAccountRequest({.strAccount = "../1", .nEnvironmentID = 4});
    manager.UpdateAccountName({"1", "new name"});
    // Goes straight to the files thread, yet takes its place in the same queue. It reports nothing
    // to the scene, so there are five results for six changes and posts.
    SafePostThreadMessage(g_nFilesThreadID, WM_API_GET_LEARNING_VIDEO,
                          std::make_unique<TTriggerLearningRequest>(TTriggerLearningRequest{
                              TTriggerLearningType::JumpedOrder, {5, 6}, TKestroLanguage::EN_US}));
    // Asked for last, so its answer shows that all the others have been handled.
    manager.RefreshAccountList();
    ASSERT_TRUE(WaitFor([&] { return scene.lists == 1; }));
    EXPECT_THAT(
        service.Requests("/api"),
        ElementsAre(
            "GET /api/brokers/a%40b.c?protocol=1",
            R"(POST /api/accounts/a%40b.c{"document":"123","broker":"7","account":"1","name":"é","email":"m"})",
            "DELETE /api/accounts/a%40b.c?broker=7&account=1%26x%3D2", "DELETE /api/accounts/request/-5",
            "DELETE /api/accounts/a%40b.c/..%2F1?environmentId=4",
            "PATCH /api/accounts/a%40b.c/1?name=new%20name",
            R"(POST /api/learning-practice/listTriggers{"triggerTypeId":"2","languageId":"1","listAgentId":[5, 6]})",
            "GET /api/accounts/a%40b.c"));
    EXPECT_THAT(scene.brokers, ElementsAre("X:PK", "Y:none"));
    EXPECT_THAT(scene.accounts, IsEmpty());
    const auto text = [](const char* key) { return TTranslator::Translate("ApiRoutingClientU", key); };
    // The code in the answer picks the text: 111 gives InvalidAccountFormat and 102 gives
    // NoAccountFound. An answer without a usable code, whether 404 or a 500 that is no JSON, gives
    // GenericError.
    EXPECT_THAT(scene.results, ElementsAre("2" + text("GenericError"), "2" + text("InvalidAccountFormat"),
                                           "2" + text("GenericError"), "1" + text("NoAccountFound"),
                                           "2" + text("GenericError")));
  });
}

// After a 401 the same login is not sent again, and requests that need a token fail at once with
// code 1. A wanted account list is remembered instead of failing, and is fetched as soon as
// another login succeeds.
TEST(ApiAccounts, ARefusedLoginIsNotTriedAgain) {
  RunOnThread([] {
    TAccountService service;
    service.Answer("POST /auth/login/", "401", "no");
    TAccountScene scene;
    SafePostThreadMessage(g_nFilesThreadID, WM_API_VALIDATE_AUTH);  // without a login
    scene.LogIn();
    scene.Manager().DeleteAccountRequest(1);
    scene.Manager().RefreshAccountList();
    ASSERT_TRUE(WaitFor([&] { return scene.results.size() == 2; }));
    scene.LogIn();
    scene.Manager().DeleteAccountRequest(1);
    ASSERT_TRUE(WaitFor([&] { return scene.results.size() == 3; }));
    EXPECT_THAT(scene.results, ElementsAre("AuthFailed", "1", "1"));
    // Two logins with the same name and two deletions have led to a single request, the refused
    // login.
    EXPECT_EQ(service.Requests().size(), 1u);
    // Another login may be good. The list that was wanted comes with it.
    service.Answer("POST /auth/login/", "200",
                   R"({"access_token":"T","expires_in":5,"token_type":)" + NestedJson() + "}");
    scene.LogIn("other");
    ASSERT_TRUE(WaitFor([&] { return scene.lists == 1; }));
    // The refused login, the accepted one and the list. The token lives for 5 seconds and its type
    // is deeply nested JSON, neither of which may stop its use.
    EXPECT_EQ(service.Requests().size(), 3u) << "a token that lives shortly is used";
  });
}

TEST(ApiAccounts, AreAskedForNoOftenerThanTheServiceAllows) {
  const auto interval = [](const std::string& reset, const std::string& left) {
    // The date in the header is second 1,000,000 since 1970, so a reset at 1000059 lies 59 seconds
    // ahead. The wait follows from the service's own clock, not the local one, and the names of
    // the headers match in either case.
    return GetRateLimitInterval(
        {.headers = {"date: Mon, 12 Jan 1970 13:46:40 GMT", "x-ratelimit-reset: " + reset,
                     "X-RateLimit-Remaining: " + left}});
  };
  // Eleven requests left are spread over the remaining time, 6 seconds apart. With none left the
  // wait of 60 seconds goes just past the reset. Two seconds is the lower bound, as with 1000
  // left, and also the fallback for a reset that is unreadable, past or absent.
  EXPECT_EQ(interval("1000059", "11"), 6'000u);
  EXPECT_EQ(interval("1000059", "1"), 2'000u);
  EXPECT_EQ(interval("1000059", "0"), 60'000u);  // nothing more until then
  EXPECT_EQ(interval("1000059", "1000"), 2'000u);
  EXPECT_EQ(interval("soon", "11"), 2'000u);
  EXPECT_EQ(interval("999", "11"), 2'000u);
  EXPECT_EQ(GetRateLimitInterval({}), 2'000u);
}

TEST(ApiAccounts, ReadsDatesAndRules) {
  const TDateTime date = MakeDateTime(2024, 3, 5, 14, 7, 9);
  EXPECT_EQ(ApiDateTimeFromText("2024-03-05T14:07:09"), date);
  EXPECT_EQ(ApiDateTimeFromText("2024-03-05T14:07:09Z"), date);
  EXPECT_EQ(ApiDateTimeFromText("2024-03-05T14:07:09.250Z"), AddMillisecondsTo(date, 250));
  // A missing time, a month of 13 and letters in the minutes all throw instead of giving a partial
  // date.
  for (const char* text : {"", "2024-03-05", "2024-13-05T14:07:09", "2024-03-05T14:xx:09"})
    EXPECT_THROW(ApiDateTimeFromText(text), EConvertError) << text;

  // Field names that are not known are dropped, so "foo" leaves no entry. Text that is no JSON
  // gives an empty map and does not throw.
  const auto rules = ApiRequestRulesFromJSON(R"({"apiSecret":["required","string"],"foo":["required"]})");
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_TRUE(rules.at(TApiRuleField::apiSecret).bRequired);
  EXPECT_EQ(rules.at(TApiRuleField::apiSecret).itIdentType, 1);
  EXPECT_THAT(ApiRequestRulesFromJSON("{"), IsEmpty());
  // The nesting sits under a field that is ignored, so the reader has to pass over 300,000 levels
  // without calling itself for each, and still keep the rule before it.
  const std::vector<TApiBrokerInfo> brokers = ApiBrokerListFromJSON(
      R"({"algorithms":[],"brokers":[{"value":"X","regexp":"","key":1,"instructionMsg":"","request_rules":)"
      R"({"apiSecret":["required"],"foo":)" +
      NestedJson() + "}}]}");
  EXPECT_TRUE(brokers.at(0).dctRequestRules.at(TApiRuleField::apiSecret).bRequired);
  // 300 does not fit in a byte. It becomes 255, not the 44 that would remain if the upper bits
  // were cut off.
  const std::string account = Account(1, 300);
  const TApiAcountInfo info = ApiAccountListFromJSON("[" + account + "]").at(0);
  EXPECT_EQ(info.strApiID, "-");
  EXPECT_EQ(info.nBackOffStatus, -1);
  EXPECT_EQ(CodeToName(info.asStatus), "255");
  // Fields such as the API key may be absent and get defaults, but a missing name is an error.
  EXPECT_ANY_THROW(ApiAccountListFromJSON("[" + ReplaceAll(account, "\"name\":\"N\",", "") + "]"));
}

// The requests of the files thread reach the routing client.
class TForwardingFeed final : public test::TIdleDataFeed {
 public:
  // Takes the place of the global feed while it lives, so that messages for the routing server end
  // up in the client of the scene.
  explicit TForwardingFeed(TKrellClient& client) : m_Client(client) { g_DataFeeder = this; }
  virtual ~TForwardingFeed() { g_DataFeeder = nullptr; }
  bool TellKrell(platform::Message request) override { return m_Client.Request(std::move(request)); }

 private:
  TKrellClient& m_Client;
};

// The order of the members matters: the decoder hook is set before the client is created, the feed
// needs that client, and the accounts come last so that they are the first to be destroyed.
struct TApiKeyScene {
  TApiKeyScene() { EXPECT_TRUE(krell.IsReady()); }
  // Returns the frames of this kind since the start of the scene, not just new ones, so the
  // positions used in the tests keep counting up.
  std::vector<std::string> Received(size_t count) {
    EXPECT_TRUE(WaitFor([&] { return krell.server->Received(12).size() >= count; }));
    return krell.server->Received(12);
  }
  void Answer(uint8_t kind, const std::string& payload) {
    krell.server->Send(RoutingFrame(15, Bytes(uint16_t{0}, kind) + payload));
  }

  // The comma expression sets the hook as a side effect of initialising the first member, before
  // the constructor of krell runs.
  const bool m_bAdded = (g_AddKrellDecoders = TApiKeyProtocolDecoder::AddTo, true);
  test::TKrellScene krell;
  TForwardingFeed feed{*krell.client};
  TAccountScene accounts;
};

// The number of the request normally equals that of the frame, so 0 means "the same". State
// questions carry a different one in each place.
std::string Asked(int64_t id, uint8_t kind, uint8_t format, const std::string& fields = {},
                  int64_t request = 0) {
  return RoutingFrame(12, Bytes(id, kind, request ? request : id, format) + fields);
}

TEST(ApiKeys, LinkAccountsThroughTheRoutingServer) {
  RunOnThread([] {
    TApiKeyScene scene;
    scene.accounts.Manager().AddAccount(kAccount, true);
    // The letter é, two bytes in the UTF-8 of the account, goes out as the single byte E9.
    const std::string fields = Bytes(uint8_t{1}, int32_t{7}, int32_t{3}) + Text("A77") + Text("K3Y") +
                               Text("{S3CRET}") + Text("P4SS\"/\xE9") + Text("");
    EXPECT_EQ(scene.Received(1).at(0), Asked(1, 0, 3, fields + '\0'));
    scene.Answer(1, Bytes(true) + Text("ok") + Bytes(int32_t{77}));
    ASSERT_TRUE(WaitFor([&] { return scene.accounts.results.size() == 1; }));
    // Its state is asked for until it is decided; the refused question counts for nothing.
    EXPECT_EQ(scene.Received(2).at(1), Asked(2, 4, 2, Bytes(int32_t{77}), 3));
    const auto state = [](bool good, int32_t status, int32_t backOffice) {
      return Bytes(good, int32_t{77}, status, backOffice) + Text("") + Bytes(0.0, 0.0, 0.0) + Text("A77") +
             Bytes(int32_t{1}) + Text("");
    };
    // The refused answer is ignored although its status is 1. Status 5 with back office 0 leaves
    // the request open, and the accepted status 1 then decides it.
    scene.Answer(4, state(false, 1, 0));
    scene.Answer(4, state(true, 5, 0));
    scene.Answer(4, state(true, 1, 0));
    // Sent last so that its result proves the three states were read without adding results of
    // their own. The byte E3 has to come back as UTF-8.
    scene.Answer(1, Bytes(false) + Text("n\xE3o") + Bytes(int32_t{-1}, uint8_t{4}));
    ASSERT_TRUE(WaitFor([&] { return scene.accounts.results.size() == 2; }));
    EXPECT_EQ(scene.accounts.results[1], "2não");
  });
}

// Walks through the lists, keys and changes on one connection. The numbers of the frames run on
// from 1 across the whole test, so an extra or missing request shifts all the expectations that
// follow.
TEST(ApiKeys, BringListsAndKeys) {
  RunOnThread([] {
    TApiKeyScene scene;
    const auto ask = [&](uint32_t message) { scene.krell.client->Request(message); };
    const auto broker = [](const std::string& name, const std::string& key) {
      return std::string(5, 'x') + Bytes(int32_t{3}) + Text(name) + Bytes(int32_t{1}) + Text("") + "x" +
             Text("") + Text("RSA") + Text(key) + Text(R"({"name":["required"]})") + "x";
    };
    const std::string catalogue = broker("X", "PK") + broker("Y", "");
    // A piece carries the number of its request, its index, its length and whether it is the last.
    const auto chunk = [&](int64_t id, int32_t index, const std::string& bytes, bool last) {
      scene.Answer(2, Bytes(id, index, static_cast<int32_t>(bytes.size())) + bytes + Bytes(last));
    };
    ask(WM_API_ROUTING_GET_BROKER_LIST);
    EXPECT_EQ(scene.Received(1).at(0), Asked(1, 3, 3));
    chunk(1, 0, catalogue, false);  // never ends
    ask(WM_API_ROUTING_GET_BROKER_LIST);
    // Waits until the second request is out, so that the pieces sent next reach a client that
    // already expects number 2.
    scene.Received(2);
    // A late piece of the first request, even one marked as last, must neither complete nor spoil
    // the second.
    chunk(1, 1, "old", true);
    chunk(2, 0, "wrong", false);
    // Index 0 again starts the list afresh, so "wrong" is thrown away. The cut after 30 bytes
    // falls inside a record, which means that pieces must be joined before they are decoded.
    chunk(2, 0, catalogue.substr(0, 30), false);
    chunk(2, 1, catalogue.substr(30), true);
    ASSERT_TRUE(WaitFor([&] { return scene.accounts.brokers.size() == 2; }));
    EXPECT_THAT(scene.accounts.brokers, ElementsAre("X:PK", "Y:"));

    // The request number follows from the status: 81 for status 1 and 85 for status 5.
    const auto account = [&](int64_t id, const std::string& name, int32_t status, bool last) {
      scene.Answer(3, Bytes(id, int32_t{7}) + Text("B") + Text(name) + Text("N") +
                          Bytes(status, 45'000.0, false) + Text("-") +
                          Bytes(int32_t{1}, int32_t{2}, int32_t{3}, 80 + status) + Text("") +
                          Bytes(int32_t{0}) + Text("") + Bytes(uint8_t{0}, last));
    };
    ask(WM_API_ROUTING_GET_ACCOUNT_LIST);
    EXPECT_EQ(scene.Received(3).at(2), Asked(3, 2, 1));
    // Belongs to request 3, which request 4 replaces before it is complete, so this account must
    // not appear in the list.
    account(3, "lost", 0, false);
    ask(WM_API_ROUTING_GET_ACCOUNT_LIST);
    scene.Received(4);
    account(4, "A1", 1, false);
    account(4, "A2", 5, true);
    ASSERT_TRUE(WaitFor([&] { return scene.accounts.lists == 1; }));
    EXPECT_THAT(scene.accounts.accounts, ElementsAre("A1", "A2"));
    // What becomes of the second one is still open.
    EXPECT_EQ(scene.Received(5).at(4), Asked(5, 4, 2, Bytes(int32_t{85}), 6));

    scene.accounts.Manager().GenerateRSAKey({7});
    EXPECT_EQ(scene.Received(6).at(5), Asked(7, 9, 1, Bytes(int32_t{7})));
    // Comes before the right answer, so that a client that ignored the number would record "false"
    // first.
    scene.Answer(9, Bytes(int64_t{4}, true) + Text("false"));  // nobody asked for it
    scene.Answer(9, Bytes(int64_t{7}, true) + Text("PUBLIC"));
    ASSERT_TRUE(WaitFor([&] { return !scene.accounts.keys.empty(); }));
    EXPECT_THAT(scene.accounts.keys, ElementsAre("PUBLIC"));

    // The numbers all differ, so a field written in the wrong place shows in the frames.
    const TApiCancelAccount cancel{
        .strAccount = "A1", .nEnvironmentID = 1, .nRotBrokerID = 2, .nBrokerID = 3, .nRequestID = 4};
    scene.krell.Ask(WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT, cancel);
    scene.krell.Ask(WM_API_ROUTING_CANCEL_REQUEST, cancel);
    scene.krell.Ask(WM_API_ROUTING_DELETE_REQUEST, cancel);
    scene.krell.Ask(WM_API_ROUTING_UPDATE_ACCOUNT_NAME,
                    TApiAddAcount{.strAccount = "A1", .strDocument = "D"});
    const std::vector<std::string> frames = scene.Received(10);
    // Each change takes other fields from the same record: 2 for the active account, 3 and 4 for
    // the pending request, and 4 alone for the deletion.
    EXPECT_EQ(frames[6], Asked(8, 1, 1, Text("A1") + Bytes(int32_t{2})));
    EXPECT_EQ(frames[7], Asked(9, 5, 1, Bytes(int32_t{3}) + Text("A1") + Bytes(int32_t{4})));
    EXPECT_EQ(frames[8], Asked(10, 6, 1, Bytes(int32_t{4})));
    // Fields that were not set still go out, as zeros and empty texts, because the layout is
    // fixed.
    EXPECT_EQ(frames[9], Asked(11, 7, 3,
                               Bytes(uint8_t{0}, int32_t{0}, int32_t{0}) + Text("A1") + Text("") + Text("D") +
                                   Text("")));
  });
}

}  // namespace
}  // namespace kestro
