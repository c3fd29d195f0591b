#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "core/RuntimeInformationU.h"
#include "datafeed/DataFeedManagerU.h"
#include "datafeed/FakeClients.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "standin/StandInServer.h"
#include "startup/InitializationManagerU.h"
#include "support/Support.h"

namespace kestro::test {

// The library between stand-in servers, with fake clients for market data and routing, on a thread that does
// what the connector thread does: after each good Info login the rest of the start-up and the other logins.
class TScene final : public ILoginNotifiable {
 public:
  // Without a confirmation of the server lists, requests for market data wait for a while.
  explicit TScene(bool confirmsServerLists = true)
      : m_InfoServer({.answer =
                          [=](standin::Line& line, const std::string& frame) {
                            // The byte at index 1 picks the answer: 13 gets the acceptance, 9 a
                            // confirmation that repeats the service from byte 4, and other values
                            // get no reply.
                            if (frame[1] == 13) line.Send(Accepted());
                            if (frame[1] == 9 && confirmsServerLists) ConfirmServerList(line, frame[4]);
                          }}),
        m_OtherServer({.answer = [](standin::Line& line, const std::string& frame) {
          if (frame[1] == 6) line.Send(TFrameWriter(1).Finish());
        }}) {
    TClientDiary::Clear();
    g_ClientFactories = {.Lumeran = MakeFakeLumeran<BrevantiServiceType::Lumeran>,
                         .LumeranReplay = MakeFakeLumeran<BrevantiServiceType::Replay>,
                         .Krell = MakeFakeKrell};
    const std::string info = std::to_string(m_InfoServer.Port()),
                      other = std::to_string(m_OtherServer.Port());
    // "-h" and "-m" carry the same port, so m_OtherServer plays both of these roles.
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", info, "-i-nossl", "-h",
                                                        "127.0.0.1", other, "-h-nossl", "-m", "127.0.0.1",
                                                        other, "-m-e66"});
    CreateInitializationManager();
    g_InitializationManager.load()->InitializeBeforeLogin();
    g_LoginManager.load()->AddLoginSubscriber(this);
  }
  ~TScene() {
    // The logout needs the feeder, so it comes before the managers go. The servers are members and
    // outlive this body.
    g_DataFeeder.load()->SendLogout(false);
    DestroyInitializationManager();
  }

  IDataFeedManager& Feed() { return *g_DataFeeder; }
  standin::Server& InfoServer() { return m_InfoServer; }
  standin::Server& OtherServer() { return m_OtherServer; }
  // Counts calls of LoginResult, not calls of Login().
  int Logins() const { return m_nLogins; }

  void Login() {
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    Feed().DoFirstLogin(login);
  }
  bool LogsInEverywhere() {
    Login();
    return WaitFor([&] {
      return Feed().GetLumeranState() == TConnectionState::csConnectedLogged &&
             Feed().GetKrellState() == TConnectionState::csConnectedLogged;
    });
  }

 private:
  // With the token "TOKEN" and the exchanges B and F.
  static std::string Accepted() {
    // Fields go by position. Word(2) counts the groups after it, each an Integer, the exchange
    // letter and a Byte; a third exchange needs a 3 here and one more group.
    return TFrameWriter(1)
        .Byte(0)
        .Text8("")
        .Word(0)
        .Word(0)
        .Text8("")
        .Text8("")
        .Byte(0)
        .Bytes(std::string(9 + 2, 0))
        .Text8("")
        .Text8("TOKEN")
        .Byte(1)
        .Word(2)
        .Integer(6)
        .Byte('B')
        .Byte(1)
        .Integer(6)
        .Byte('F')
        .Byte(1)
        .Finish();
  }
  static void ConfirmServerList(standin::Line& line, char service) {
    line.Send(TFrameWriter(43).Byte(0).Byte(static_cast<uint8_t>(service)).Double(0).Text8("").Finish());
  }
  void LoginResult(const LoginRec& login, const LoginInfoType& result) override {
    ++m_nLogins;
    SetCurrentLogin(login);
    Feed().SetExchanges(result.arExchanges);
    TInitializationManager& start = *g_InitializationManager;
    // A later login finds the start-up done and goes straight on to the full login.
    if (!start.HasInitialized()) start.InitializeAfterLogin();
    Feed().DoFullLogin(login);
  }

  standin::Server m_InfoServer, m_OtherServer;
  int m_nLogins = 0;
};

}  // namespace kestro::test
