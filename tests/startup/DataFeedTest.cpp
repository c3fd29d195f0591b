#include <gtest/gtest.h>

#include "core/RuntimeInformationU.h"
#include "net/LoginManagerU.h"
#include "net/PingManagerU.h"
#include "platform/HostArguments.h"
#include "standin/StandInServer.h"
#include "startup/DataFeedManagerU.h"
#include "startup/FakeClients.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::Line;
using test::RunOnThread;
using test::TClientDiary;
using test::WaitFor;

// The s suffix keeps the zero bytes inside the text; a string made from a plain literal would end
// at the first one.
const std::string kAccepted = "\x02\x01\x38\0"s + std::string(25, '\0') +
                              "\x09\0TESTTOKEN\x01\x02\0\x06\0\0\0B\x01\x06\0\0\0F\x01\x03"s;

// The servers, and a connector thread that does after each good Info login what the real one does.
class TScene final : public ILoginNotifiable {
 public:
  // The handler copies the flag, because it is still called after the constructor's parameter is
  // gone.
  explicit TScene(bool confirmsServerLists = true)
      : m_InfoServer({.answer =
                          [=](Line& line, const std::string& frame) {
                            if (frame[1] == 13) line.Send(kAccepted);
                            if (frame[1] == 9 && confirmsServerLists) ConfirmServerList(line, frame[4]);
                          }}),
        m_OtherServer({.answer = [](Line& line, const std::string& frame) {
          if (frame[1] == 6) line.Send(TFrameWriter(1).Finish());
        }}) {
    // The diary is shared between scenes, so entries of an earlier one would spoil the counts.
    TClientDiary::Clear();
    g_ClientFactories = {.Lumeran = test::MakeFakeLumeran<BrevantiServiceType::Lumeran>,
                         .LumeranReplay = test::MakeFakeLumeran<BrevantiServiceType::Replay>,
                         .Krell = test::MakeFakeKrell};
    const std::string info = std::to_string(m_InfoServer.Port()),
                      other = std::to_string(m_OtherServer.Port());
    // The ports are known only once the servers exist. Both -h and -m lead to the same server, so
    // a full login opens two lines there.
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", info, "-i-nossl", "-m-e66", "-h",
                                                        "127.0.0.1", other, "-h-nossl", "-m", "127.0.0.1",
                                                        other});
    CreateLoginManager();
    g_LoginManager.load()->AddLoginSubscriber(this);
    CreateDataFeeder(std::make_unique<TPingManager>(std::vector<std::string>{}));
    m_Feed = static_cast<TDataFeedManager*>(g_DataFeeder.load());
  }
  // The feed must have ended before it is destroyed. The servers are members and go after this
  // body, so they are still there while it ends.
  ~TScene() {
    m_Feed->Release();
    m_Feed->WaitFor();
    DestroyDataFeeder();
    DestroyLoginManager();
  }

  TDataFeedManager& Feed() { return *m_Feed; }
  standin::Server& InfoServer() { return m_InfoServer; }
  standin::Server& OtherServer() { return m_OtherServer; }
  int Logins() const { return m_nLogins; }

  void Login() {
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    m_Feed->DoFirstLogin(login);
  }

 private:
  // Names in the answer the service byte that the request carried at index 4.
  static void ConfirmServerList(Line& line, char service) {
    line.Send(TFrameWriter(43).Byte(0).Byte(static_cast<uint8_t>(service)).Double(0).Text8("").Finish());
  }
  // Passes on the login and its exchanges each time, but sets up and starts the services only on
  // the first. The count rises before DoFullLogin, so a second login reads as 2 by the time its
  // full login begins.
  void LoginResult(const LoginRec& login, const LoginInfoType& result) override {
    SetCurrentLogin(login);
    m_Feed->SetExchanges(result.arExchanges);
    if (m_nLogins++ == 0) {
      m_Feed->InitializeServices();
      m_Feed->Start();
    }
    m_Feed->DoFullLogin(login);
  }

  standin::Server m_InfoServer, m_OtherServer;
  // Not owned through this pointer: DestroyDataFeeder ends the object's life.
  TDataFeedManager* m_Feed;
  int m_nLogins = 0;
};

TEST(DataFeed, LogsInAtTheInfoServerFirstAndThenEverywhere) {
  RunOnThread([] {
    TScene scene;
    scene.Login();
    ASSERT_TRUE(WaitFor([&] {
      return scene.Feed().GetLumeranState() == TConnectionState::csConnectedLogged &&
             scene.Feed().GetKrellState() == TConnectionState::csConnectedLogged;
    }));
    std::vector<std::string> diary = TClientDiary::Read();
    // The entries are indexed below, so another size ends the test here. The clients are made in a
    // fixed order, while their logins are only counted, whatever their order.
    ASSERT_EQ(diary.size(), 4u);
    EXPECT_EQ(diary[0], "Lumeran0");
    EXPECT_EQ(diary[1], "Krell");
    EXPECT_EQ(TClientDiary::Count("Lumeran0 Login"), 1u);
    EXPECT_EQ(TClientDiary::Count("Krell Login"), 1u);
    EXPECT_EQ(scene.Feed().GetInfoState(), TConnectionState::csConnectedLogged);
    EXPECT_TRUE(scene.Feed().IsLumeranConnected('B'));
    EXPECT_FALSE(scene.Feed().IsLumeranConnected('F'));
    EXPECT_EQ(GetKrellConnection().strServerAddress, "127.0.0.1");
  });
}

TEST(DataFeed, ASecondInfoLoginDisturbsNoLiveSession) {
  RunOnThread([] {
    TScene scene;
    scene.Login();
    ASSERT_TRUE(WaitFor([&] {
      return scene.OtherServer().LineCount() == 2 &&
             scene.Feed().GetKrellState() == TConnectionState::csConnectedLogged &&
             scene.Feed().GetLumeranState() == TConnectionState::csConnectedLogged;
    }));
    // Losing the Info line makes the feed log in there again, which brings LoginResult its second
    // call.
    scene.InfoServer().At(0).Close();
    ASSERT_TRUE(WaitFor([&] { return TClientDiary::Count("Lumeran0 NewToken") == 1; }));
    EXPECT_EQ(scene.Logins(), 2);
    // Two creations and two logins come from the first round, and NewToken is the fifth entry.
    EXPECT_EQ(TClientDiary::Read().size(), 5u) << "neither a new client nor another login";
    EXPECT_EQ(scene.OtherServer().LineCount(), 2u);
  });
}

}  // namespace
}  // namespace kestro
