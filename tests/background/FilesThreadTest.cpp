/*
 * Drives the files thread and checks what it leaves behind: server lists on disk, orders found in
 * chat attachments, calls to account clients, and token requests to a local HTTPS server.
 * Constructing TFilesThread already provides a queue that takes messages, so several tests post
 * first, then call Start, Release and WaitFor, and compare results once the thread has ended. Fake
 * account clients note their calls in one shared list, which makes the order of handling visible.
 * Two tests work without that pattern: one kills a process while it writes, the other logs in
 * where no folder can be made.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "../community/ChatReceiver.h"
#include "background/FilesThreadU.h"
#include "core/BufferUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogStartU.h"
#include "net/ServerListManagerU.h"
#include "platform/Files.h"
#include "platform/Https.h"
#include "standin/StandInServer.h"
#include "startup/Scene.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::WaitFor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Each list has a header line with a time and a region, then one line per server, so reading it
// back must give two servers and the region "br". Unknown goes first to show that a service
// without a file does not hold up those behind it.
TEST(FilesThread, KeepsServerListsForTheNextRun) {
  using enum BrevantiServiceType;
  TFilesThread files;
  const auto send = [](BrevantiServiceType service) {
    SafePostThreadMessage(
        g_nFilesThreadID, WM_SERVER_FILE_UPDATE,
        std::make_unique<TServerFileUpdateRec>(TServerFileUpdateRec{
            .Service = service,
            .Lines = {"//05/03/2024 14:07:09.250,br", "0:1.1.1.1:one:1", "0:2.2.2.2:two:2"}}));
  };
  send(Unknown);  // has no file
  send(Info);     // before the start
  files.Start();
  send(Krell);
  files.Release();  // what was posted before is still done
  files.WaitFor();
  TServerListManager::ChangeConnectionType();
  for (const BrevantiServiceType service : {Info, Krell}) {
    const auto list = TServerListManager::GetServerList(service, TConnectionMode::cmDefault);
    EXPECT_EQ(list->lstServers.size(), 2u);
    EXPECT_EQ(list->svVersion.strMultiRegionID, "br");
    // Appending to the list's own path names a second file, which must not be there once the
    // thread has ended.
    EXPECT_FALSE(platform::FileExists(TServerListManager::GetServerFilePath(service, {}) + "raw.txt"));
  }
}

TEST(FilesThread, FindsTheOrderInAChatsAttachment) {
  test::RunOnThread([] {
    std::vector<std::string> found;
    platform::Window window([&](platform::Message& message) {
      // Take yields nothing for a message that carries another record, so such messages are passed
      // over.
      if (const auto result = message.Take<TReadFileResultRec>()) found.push_back(result->strOrder);
    });
    test::TChatReceiver receiver(window.Id(), 0);
    TFilesThread files;
    for (const std::string text : {"[1]", "no JSON", "", R"({"a":1})"}) {
      const std::string path = test::HomeFolder() + "/" + std::to_string(text.size());
      if (!text.empty()) platform::WriteWholeFile(path, text);  // else it is gone
      SafePostThreadMessage(g_nFilesThreadID, WM_READ_CHAT_FILE,
                            std::make_unique<TReadFileRec>(TReadFileRec{1, 2, path}));
    }
    files.Start();
    files.Release();
    files.WaitFor();
    // The result travels as a message to the window and may still be under way when the thread has
    // ended, hence a second wait.
    EXPECT_TRUE(WaitFor([&] { return !found.empty(); }));
    EXPECT_THAT(found, ElementsAre(R"({"a":1})"));
    receiver.Leave();
  });
}

TEST(FilesThread, AKilledProcessLeavesTheOldServerListOrTheNewOne) {
  const std::string path = TServerListManager::GetServerFilePath(BrevantiServiceType::Info, {});
  // The lists differ in letter and in length, so a mixed or shortened file equals neither of them.
  const std::string lists[] = {std::string(300'000, 'a'), std::string(200'000, 'b')};
  // Written before the first fork, so a child killed before its first write still leaves a whole
  // list to read.
  EncryptStringToFile(path, lists[0]);
  for (int round = 0; round < 50; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      for (size_t turn = 0;; ++turn) EncryptStringToFile(path, lists[turn % 2]);
    }
    // The delay grows from 1000 microseconds in round 0 to 7713 in round 49, so the kill hits
    // different moments of a write.
    usleep(static_cast<useconds_t>(1000 + 137 * round));
    kill(writer, SIGKILL);
    // Once the child is reaped it can no longer write while the file is read.
    waitpid(writer, nullptr, 0);
    const std::string found = DecryptStringFromFile(path);
    EXPECT_TRUE(found == lists[0] || found == lists[1]) << found.size();
  }
}

TEST(FilesThread, ALoginNeedsNoFolderThatCanBeWritten) {
  const std::string home = test::HomeFolder();
  // The folder has to go before a plain file can take its name; after that nothing can be created
  // beneath that path.
  std::filesystem::remove_all(home);
  platform::WriteWholeFile(home, "no folder");
  test::RunOnThread([] {
    test::TScene scene;
    EXPECT_TRUE(scene.LogsInEverywhere());
  });
}

// Filled on the files thread and read after WaitFor, so it needs no lock. Nothing here empties it,
// so the exact comparisons below count on a list that is empty when the test begins.
std::vector<std::string>& Calls() {
  static std::vector<std::string> calls;
  return calls;
}

template <char kName>
class TFakeClient final : public IApiAccountClient {
  void ProcessMessage(platform::Message& message) override {
    Calls().push_back(kName + std::to_string(message.id));
    // Thrown after the call is noted, so the list shows both the failing call and that the thread
    // goes on with later messages.
    if (message.id == WM_API_VALIDATE_AUTH) throw std::runtime_error("failed");
  }
  void ProceProcessMessageReturn(platform::Message& message) override {
    // The parentheses matter: a char plus a string literal would be pointer arithmetic, while a
    // char plus a std::string joins text.
    Calls().push_back(kName + ("<" + std::to_string(message.id)));
  }
  void SaveToReg() override { Calls().push_back(std::string(1, kName) + " saved"); }
};
template <char kName>
std::unique_ptr<IApiAccountClient> MakeFake() {
  return std::make_unique<TFakeClient<kName>>();
}
constexpr TApiAccountClients kClients{.CreateKrell = MakeFake<'K'>,
                                      .CreateWeb = MakeFake<'W'>,
                                      .ClearToken = [] { Calls().push_back("clear"); }};

// Everything is queued before Start, so the expected list follows the order of posting. The last
// argument of ADD_ACCOUNT picks the client: 0 gives "W1821", 1 gives "K1821". The returned account
// list goes to K through the other method, shown by "<". Both clients save when the thread ends, K
// first.
TEST(FilesThread, PassesEachMessageToItsAccountClient) {
  TFilesThread files(kClients);
  const platform::ThreadId thread = g_nFilesThreadID;
  SafePostThreadMessage(thread, WM_API_VALIDATE_AUTH);  // fails
  SafePostThreadMessage(thread, WM_API_ROUTING_ADD_ACCOUNT, 0, 0);
  SafePostThreadMessage(thread, WM_API_ROUTING_ADD_ACCOUNT, 0, 1);
  SafePostThreadMessage(thread, WM_API_ROUTING_RSA_REQUEST);  // for neither
  SafePostThreadMessage(thread, WM_API_ROUTING_ACCOUNT_LIST_RETURN);
  files.ApiRoutingGetAccountList();
  files.Start();
  files.Release();
  files.WaitFor();
  EXPECT_THAT(Calls(), ElementsAre("W1835", "W1821", "K1821", "K<1820", "W1818", "K saved", "W saved"));
}

class TokenTest : public testing::Test {
 protected:
  void SetUp() override {
    standin::TrustTestAuthority();
    InitializeLogs();
  }
  // Runs while m_Server still exists, because a fixture's members are destroyed only after
  // TearDown.
  void TearDown() override { platform::StopHttps(std::chrono::milliseconds(0)); }

  // Password and ID token are distinct marker words, so a request body shows which of the two was
  // used.
  static void SetLogin(TLoginType type, const std::string& name, const char* password = "DIGEST") {
    auto login = std::make_unique<LoginRec>();
    login->bxtLoginType = type;
    login->strLogin = name;
    login->arPassword[0] = password;
    login->strIdToken = "IDTOKEN";
    SafePostThreadMessage(g_nFilesThreadID, WM_API_SET_LOGIN_INFO, std::move(login));
  }
  void Ask(uint32_t message, const std::string& token = {}) {
    const std::string url = "https://localhost:" + std::to_string(m_Server.Port()) + "/auth/";
    SafePostThreadMessage(g_nFilesThreadID, message,
                          std::make_unique<TApiTokenRequest>(TApiTokenRequest{url, token}));
  }

  standin::Server m_Server{{.certificate = standin::Certificate::Good,
                            .cut = standin::CutHttp,
                            .answer = [](standin::Line& line, const std::string&) {
                              // Content-Length has to equal the 58 bytes of the JSON below.
                              // Closing after each answer puts every request on a connection of
                              // its own, which the test relies on to find it by index.
                              line.Send(
                                  "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 58\r\n\r\n"
                                  R"({"access_token":"TOKEN","token_type":"x","expires_in":300})");
                              line.Close();
                            }}};
};

TEST_F(TokenTest, AsksWithTheLoginAndShowsItToNobodyElse) {
  // Static because a local class cannot use the automatic variables of its function.
  static std::vector<std::unique_ptr<TApiTokenResponse>> answers;
  class TWebClient final : public IApiAccountClient {
    void ProcessMessage(platform::Message& message) override {
      if (auto answer = message.Take<TApiTokenResponse>()) answers.push_back(std::move(answer));
    }
    void ProceProcessMessageReturn(platform::Message&) override {}
    void SaveToReg() override {}
  };
  // For Apple the password field is sent as the username, for Facebook the ID token; the other two
  // send name and password.
  const struct {
    TLoginType type;
    const char *name, *path, *body;
  } kLogins[] = {
      {TLoginType::Document, "123", "login/",
       R"({"username":"123","password":"DIGEST","hashType":"1","method":"kestro"})"},
      {TLoginType::UserEmail, "a@b.c", "login/",
       R"({"username":"a@b.c","password":"DIGEST","hashType":"1","method":"kestro-email"})"},
      {TLoginType::Apple, "a@b.c", "v2/login/social", R"({"username":"DIGEST","provider":"2"})"},
      {TLoginType::Facebook, "a@b.c", "v2/login/social", R"({"username":"IDTOKEN","provider":""})"},
  };
  TFilesThread files(
      {.CreateWeb = []() -> std::unique_ptr<IApiAccountClient> { return std::make_unique<TWebClient>(); }});
  files.Start();
  // Waits until connection number index has ended with at least one frame, and returns the first.
  // Each request is awaited before the next is posted, so indexes match the order of asking.
  const auto request = [&](size_t index) {
    EXPECT_TRUE(WaitFor([&] {
      return m_Server.LineCount() > index && m_Server.At(index).Ended() &&
             !m_Server.At(index).Frames().empty();
    }));
    return m_Server.At(index).Frames().at(0);
  };
  size_t count = 0;
  for (const auto& login : kLogins) {
    SetLogin(login.type, login.name);
    Ask(WM_REQUEST_API_AUTH_TOKEN_REQUEST);
    const std::string text = request(count++);
    EXPECT_THAT(text, StartsWith("POST /auth/" + std::string(login.path) + " "));
    EXPECT_TRUE(text.ends_with("\r\n\r\n" + std::string(login.body))) << text;
  }
  Ask(WM_REQUEST_API_AUTH_TOKEN_REFRESH, "Authorization: Bearer TOKEN");
  const std::string text = request(count++);
  EXPECT_THAT(text, StartsWith("POST /auth/refresh "));
  EXPECT_THAT(text, HasSubstr("\r\nAuthorization: Bearer TOKEN\r\n"));
  EXPECT_TRUE(text.ends_with("\r\n\r\n{}"));
  EXPECT_EQ(files.GetLoginUser(), "a@b.c");

  // The answers arrive on the thread; a message behind the last shows that they are there.
  ASSERT_TRUE(WaitFor([&] {
    // answers belongs to the files thread while that runs, so its size is read by a task there.
    // looked is set after arrived, and arrived is compared only once looked is seen.
    size_t arrived = 0;
    std::atomic<bool> looked{false};
    platform::PostTask(g_nFilesThreadID, [&] {
      arrived = answers.size();
      looked = true;
    });
    return WaitFor([&] { return looked.load(); }) && arrived == count;
  }));
  files.Release();
  files.WaitFor();
  EXPECT_EQ(answers.back()->strAccessToken, TSecretText("TOKEN"));
  EXPECT_EQ(answers.back()->nExpiresIn, 300);
  answers.clear();

  FinalizeLogs();
  for (const std::string& name : platform::FindFiles(GetModuleFolder() + "Logs", "*")) {
    const std::string log = platform::ReadWholeFile(GetModuleFolder() + "Logs/" + name);
    // TOKEN is searched with the quote behind it, as it stands in the server's JSON.
    for (const char* secret : {"DIGEST", "TOKEN\"", "IDTOKEN"}) EXPECT_THAT(log, Not(HasSubstr(secret)));
  }
}

// The first login has nothing to clear and the second is identical. Then type, password and name
// change in turn, and each change puts a "clear" before the web client gets its message.
TEST_F(TokenTest, AnotherLoginTakesTheTokenAway) {
  TFilesThread files(kClients);
  SetLogin(TLoginType::UserEmail, "a@b.c");
  SetLogin(TLoginType::UserEmail, "a@b.c");
  SetLogin(TLoginType::Google, "a@b.c");
  SetLogin(TLoginType::Google, "a@b.c", "CHANGED");
  SetLogin(TLoginType::Google, "other@b.c", "CHANGED");
  files.Start();
  files.Release();
  files.WaitFor();
  EXPECT_THAT(Calls(), ElementsAre("W1834", "W1834", "clear", "W1834", "clear", "W1834", "clear", "W1834",
                                   "K saved", "W saved"));
}

}  // namespace
}  // namespace kestro
