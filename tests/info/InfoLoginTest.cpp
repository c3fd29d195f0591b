#include <gtest/gtest.h>

#include <atomic>

#include "core/RuntimeInformationU.h"
#include "core/SecurityUtilsU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "platform/Machine.h"
#include "standin/StandInInfo.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::Line;
using test::RunOnThread;
using test::WaitFor;

const std::string kAccepted = standin::LoginAccepted();

LoginRec SomeLogin() {
  LoginRec login;
  login.bxtLoginType = TLoginType::UserEmail;
  login.strLogin = "a@b.c";
  login.arPassword[0] = HashPasswordSHA1Hex("secret");
  return login;
}

// An Info server that answers each login with the frame, and the login manager that hears of it. It can be
// deaf to the first logins; the client then loses its patience soon.
class TSession {
 public:
  explicit TSession(std::string answer, int deafTo = 0)
      : m_Window([this](platform::Message& message) {
          if (const auto state = message.Take<ConnectionStateRec>()) m_States.push_back(state->csState);
          if (auto result = message.Take<TLoginResultRec>()) m_Results.push_back(*result);
          if (const auto logout = message.Take<THardLogoutRec>()) m_HardLogout = logout->strMessage;
          if (const auto token = message.Take<TSecretText>()) m_Token = *token;
        }),
        m_Server({.certificate = standin::Certificate::Good,
                  .answer = [this, deafTo, reply = std::move(answer)](Line& line, const std::string& frame) {
                    if (frame[1] == 13 && m_nLogins++ >= deafTo) line.Send(reply);
                    if (frame[1] == 35)
                      line.Send(TFrameWriter(33).Byte(0).Byte(0).Text8("").Text8("NEW").Finish());
                  }}) {
    standin::TrustTestAuthority();
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(m_Server.Port())});
    g_LoginManagerHandle = m_Window.Id();
    m_Client.emplace(deafTo > 0 ? 300 : 15'000);
    m_Client->Start();
    m_Client->Login(SomeLogin());
  }
  ~TSession() { g_LoginManagerHandle = 0; }

  const TLoginResultRec& Result() {
    EXPECT_TRUE(WaitFor([&] { return !m_Results.empty(); }));
    return m_Results.at(0);
  }

  std::vector<TConnectionState> m_States;
  std::vector<TLoginResultRec> m_Results;
  std::string m_HardLogout;
  TSecretText m_Token;
  std::atomic<int> m_nLogins{0};
  platform::Window m_Window;
  standin::Server m_Server;

  struct TClient final : TInfoClient {
    explicit TClient(uint32_t loginLimit) : TInfoClient(0, nullptr, TConnectionMode::cmDefault) {
      Processor().m_nLoginLimit = loginLimit;
    }
    ~TClient() override {  // its thread ends before it is taken apart
      Release();
      WaitFor();
    }
  };
  std::optional<TClient> m_Client;
};

TEST(InfoLogin, SendsTheLoginAndHandsOnWhatItBrings) {
  RunOnThread([] {
    TSession session(kAccepted);
    const auto& [info, login] = session.Result();
    EXPECT_EQ(info.LoginResult, TLoginResultType::OK);
    EXPECT_EQ(info.strToken, "TESTTOKEN");
    EXPECT_EQ(login.strToken, "TESTTOKEN");
    EXPECT_EQ(info.nCurrency, 1);
    EXPECT_EQ(info.arExchanges, (TServerExchanges{{'B', 1, 0}, {'F', 1, 0}}));
    using enum TConnectionState;
    EXPECT_EQ(session.m_States, (std::vector{csConnecting, csConnectedWaiting, csConnectedLogged}));

    const std::vector<std::string> frames = session.m_Server.At(0).Frames();
    const std::string computer = platform::ComputerName();
    const auto process = platform::OwnProcessId();
    const std::string expected = TFrameWriter(13)
                                     .Bytes("\x12\0\0\0\0\x01\0\0\x01\0\0"s)
                                     .Text8(computer)
                                     .Bytes("\x16\0\x14\0\0\x05\0a@b.c\x28\0"s)
                                     .Bytes("E5E9FA1BA31ECD1AE84F75CAAA474F3A663F05F4\0\0\xFF"s)
                                     .Integer(static_cast<int32_t>(process))
                                     .Bytes("\0\0"s)
                                     .Finish();
    EXPECT_EQ(frames.at(0).size(), 13u) << "a keep-alive comes first";
    EXPECT_EQ(frames.at(1), expected);
  });
}

TEST(InfoLogin, TellsWhyALoginWasRefused) {
  for (const uint8_t code : {4, 8, 9, 12, 14, 17, 19, 20, 22, 23, 28}) {
    RunOnThread([&] {
      TSession session(standin::LoginRefused(code));
      EXPECT_EQ(session.Result().info.LoginResult, static_cast<TLoginResultType>(code));
      EXPECT_EQ(session.Result().info.strMessage, "no");
      const bool otherwise = code == 4 || code == 17 || code == 19;  // may pass by itself
      EXPECT_EQ(session.Result().info.bHardLogout, !otherwise);
      EXPECT_EQ(session.Result().login.strLogin, "a@b.c");
      EXPECT_FALSE(session.m_Client->GetLogged());
      if (otherwise) return;
      session.m_Client->RequestNewToken();  // other clients need one, and must not have it log in again
      session.m_Client->Release();
      session.m_Client->WaitFor();
      ASSERT_TRUE(WaitFor([&] { return session.m_Server.At(0).Ended(); }));
      EXPECT_EQ(session.m_nLogins, 1);
    });
  }
}

// Name and password are as good as before; a token is not.
TEST(InfoLogin, RepeatsWhatWasRefusedForItsTokenOnlyWhenThatWasNone) {
  RunOnThread([] {
    TSession session(standin::LoginRefused(19));
    session.Result();
    session.m_Server.At(0).Close();
    ASSERT_TRUE(WaitFor([&] { return session.m_Results.size() == 2; }));
    EXPECT_EQ(session.m_Server.At(0).Frames().at(1), session.m_Server.At(1).Frames().at(1));

    LoginRec byToken = SomeLogin();
    byToken.bxtLoginType = TLoginType::SSOToken;
    session.m_Client->Login(byToken);
    ASSERT_TRUE(WaitFor([&] { return session.m_Results.size() == 3; }));
    EXPECT_TRUE(session.m_Results[2].login.strLogin.empty());
    EXPECT_FALSE(session.m_Results[2].login.HasPassword());
  });
}

TEST(InfoLogin, TriesAnotherConnectionWhenTheServerKeepsSilent) {
  RunOnThread([] {
    TSession session(kAccepted, 2);
    EXPECT_EQ(session.Result().info.LoginResult, TLoginResultType::OK);
    EXPECT_GE(session.m_Server.LineCount(), 3u);
    using enum TConnectionState;
    ASSERT_GE(session.m_States.size(), 4u);
    session.m_States.resize(4);
    EXPECT_EQ(session.m_States,
              (std::vector{csConnecting, csConnectedWaiting, csConnectedNotLogged, csDisconnected}));
  });
}

TEST(InfoLogin, TakesAResultThatWasCutForAnError) {
  // Up to the fixed parts a cut is an error; behind them each field may be missing, but not be half there.
  RunOnThread([] {
    for (size_t length = 5; length < kAccepted.size() - 1; ++length) {
      std::string frame = kAccepted.substr(0, length) + "\x03";
      frame[2] = static_cast<char>(frame.size());
      TSession session(frame);
      const LoginInfoType& info = session.Result().info;
      if (info.LoginResult != TLoginResultType::OK) {
        EXPECT_EQ(info.LoginResult, TLoginResultType::Error) << length;
        EXPECT_TRUE(info.arExchanges.empty());
      } else {
        EXPECT_TRUE(info.strToken.empty() || info.strToken == "TESTTOKEN") << length;
      }
    }
  });
}

TEST(InfoLogin, AsksForANewTokenAndObeysAHardLogout) {
  RunOnThread([] {
    TSession session(kAccepted);
    session.Result();
    session.m_Client->RequestNewToken();
    ASSERT_TRUE(WaitFor([&] { return session.m_Token == "NEW"; }));
    session.m_Server.At(0).Send("\x02\x29\x0C\0\0\x07\x03\0bye\x03"s);
    ASSERT_TRUE(WaitFor([&] { return session.m_HardLogout == "bye"; }));
    EXPECT_TRUE(session.m_Client->GetHardLogout());
  });
}

}  // namespace
}  // namespace kestro
