#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <random>
#include <stdexcept>
#include <thread>

#include "core/ComponentStatisticWriterU.h"
#include "net/CustomClientU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

// Takes the place of the system's, of which one name needs long.
constexpr const char* kSlowName = "slow.test";
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* wanted, addrinfo** found) {
  if (std::string_view(kSlowName) == name) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    name = "127.0.0.1";
  }
  static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return system(name, service, wanted, found);
}

namespace kestro {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using standin::Certificate;
using standin::Line;
using standin::Script;
using test::RunOnThread;
using test::WaitFor;
using enum TConnectionState;

std::string KeepAlive() { return TFrameWriter(0).Double(45'292.5).Finish(); }
const std::string kLoginAccepted = "\x02\x01\x0A\x00\x00\x00\x00\x00\x00\x03"s;

// A small service of its own on the routing link's frames: its login is id 6, the answer id 1.
class TTestProcessor final : public TCustomClientProcessor {
 public:
  explicit TTestProcessor(TCustomClient& parent)
      : TCustomClientProcessor(parent, BrevantiServiceType::Krell) {
    m_nSendAliveInterval = 100;
    m_nSilenceLimit = 100;
  }
  std::atomic<int> m_nFrames{0};
  std::atomic<bool> m_bFailsToDisconnect{false};

 private:
  int32_t GetMessageLength(std::string_view data, uint8_t id) const override {
    return id <= 23 ? WordLength(data) : -1;
  }
  void SendImAlive(TDateTime dtNow, std::string_view) override {
    SendMessageToServer(TFrameWriter(0).Double(dtNow).Finish());
  }
  void SendAckRequest() override {}
  void Connected() override {
    TCustomClientProcessor::Connected();
    DoLogIn();
  }
  void Disconnect() override {
    TCustomClientProcessor::Disconnect();
    if (m_bFailsToDisconnect) throw std::runtime_error("failed");
  }
  void DoLogIn() override { SendMessageToServer(TFrameWriter(6).Finish()); }
  void SendCloseReason(TCloseReasonType reason, std::string_view text) override {
    SendMessageToServer(TFrameWriter(2).Word(static_cast<uint16_t>(reason)).Text8(text).Finish());
    TCustomClientProcessor::SendCloseReason(reason, text);
  }
  void ProcessMessage(std::string_view frame, uint8_t id) override {
    ++m_nFrames;
    if (id == 1 && frame[4] == 0) {
      m_bLogged = true;
      PostConnectionState(csConnectedLogged);
    }
    if (id == 23) m_bHardLogout = true;
  }
};

constexpr int32_t kFirstDataLimit = 500;

class TTestClient final : public TCustomClient {
 public:
  explicit TTestClient(int32_t receiveLimit = 5'000)
      : TCustomClient(0, nullptr, BrevantiServiceType::Krell, TConnectionMode::cmDefault) {
    m_ServerManager = std::make_unique<TServerListManager>(m_nstService, TConnectionMode::cmDefault);
    auto processor = std::make_unique<TTestProcessor>(*this);
    m_Test = processor.get();
    m_Processor = std::move(processor);
    m_nRcvAliveInterval = receiveLimit;
    m_nFirstDataLimit = kFirstDataLimit;
  }
  ~TTestClient() override {
    Release();
    WaitFor();
  }
  int Frames() const { return m_Test->m_nFrames; }
  int32_t Attempts() const { return m_nConAttempts; }
  void FailToDisconnect() { m_Test->m_bFailsToDisconnect = true; }

  std::atomic<bool> m_bReceiversBehind{false};
  std::atomic<int> m_nHeldBack{0};  // how often it had to wait for them

 private:
  bool HoldsBack() override {
    m_nHeldBack += m_bReceiversBehind;
    return m_bReceiversBehind;
  }

  TTestProcessor* m_Test;
};

// Plays the login manager, and the host that names the server.
class TScene {
 public:
  explicit TScene(uint16_t port, bool tls = true)
      : m_Window([this](platform::Message& message) {
          if (const auto state = message.Take<ConnectionStateRec>()) m_States.push_back(state->csState);
        }) {
    standin::TrustTestAuthority();
    std::vector<std::string> arguments{"-h", "127.0.0.1", std::to_string(port)};
    if (!tls) arguments.push_back("-h-nossl");
    platform::SetHostArguments(arguments);
    g_LoginManagerHandle = m_Window.Id();
  }
  ~TScene() { g_LoginManagerHandle = 0; }

  bool Reaches(std::vector<TConnectionState> states) {
    return WaitFor([&] { return m_States.size() >= states.size(); }) && m_States == states;
  }
  size_t Count(TConnectionState state) const {
    return static_cast<size_t>(std::ranges::count(m_States, state));
  }

 private:
  std::vector<TConnectionState> m_States;
  platform::Window m_Window;
};

LoginRec SomeLogin() {
  LoginRec login;
  login.bxtLoginType = TLoginType::UserEmail;
  login.strLogin = "a@b.c";
  return login;
}

size_t CountFrames(const Line& line, char id) {
  return static_cast<size_t>(
      std::ranges::count_if(line.Frames(), [id](const std::string& frame) { return frame[1] == id; }));
}

// Answers keep-alives and accepts the login.
Script Healthy(Certificate certificate = Certificate::Good) {
  return {.certificate = certificate, .answer = [](Line& line, const std::string& frame) {
            if (frame[1] == 0) line.Send(KeepAlive());
            if (frame[1] == 6) line.Send(kLoginAccepted);
          }};
}

void Play(Script script, const std::function<void(standin::Server&, TScene&, TTestClient&)>& test,
          int32_t receiveLimit = 5'000) {
  RunOnThread([&] {
    standin::Server server(std::move(script));
    TScene scene(server.Port());
    TTestClient client(receiveLimit);
    client.Start();
    client.Login(SomeLogin());
    test(server, scene, client);
  });
}

TEST(Client, LogsInOnceAndStaysConnectedWhileOnlyKeepAlivesAreAnswered) {
  Play(Healthy(), [](standin::Server& server, TScene& scene, TTestClient& client) {
    ASSERT_TRUE(scene.Reaches({csConnecting, csConnectedWaiting, csConnectedLogged}));
    EXPECT_TRUE(client.GetLogged());
    const Line line = server.At(0);
    EXPECT_EQ(line.Frames().at(0)[1], 0) << "a session begins with a keep-alive";
    ASSERT_TRUE(WaitFor([&] { return CountFrames(line, 0) >= 8; }));
    EXPECT_EQ(CountFrames(line, 6), 1u);
    EXPECT_EQ(server.LineCount(), 1u);
  });
}

TEST(Client, DispatchesFramesHoweverTheyArrive) {
  constexpr struct {
    int frames;
    size_t piece;
  } kCases[] = {{700, 9100}, {700, 4097}, {700, 997}, {20, 1}};
  for (const auto& [frames, piece] : kCases) {
    std::string stream;
    for (int count = 0; count < frames; ++count) stream += KeepAlive();
    Script script = Healthy();
    script.answer = [&](Line& line, const std::string& frame) {
      if (frame[1] == 6) line.SendInPieces(stream, piece);
    };
    Play(std::move(script), [&](standin::Server& server, TScene&, TTestClient& client) {
      EXPECT_TRUE(WaitFor([&] { return client.Frames() == frames; })) << "in pieces of " << piece;
      EXPECT_EQ(server.LineCount(), 1u);
    });
  }
}

TEST(Client, ClosesOnABrokenStreamAndConnectsAgain) {
  std::string noise(20'000, '\0');
  std::ranges::generate(noise, std::mt19937(5));
  // Then: no such message, a frame shorter than its own length field, one that does not end.
  for (const std::string& bytes :
       {noise, "\0\0\0\0"s, "\x02\x18\x05\x00\x03"s, "\x02\x05\x03\x00"s, "\x02\x05\x05\x00\x00"s}) {
    std::atomic<int> lines{0};
    Script script = Healthy();
    script.opened = [&](Line& line) {
      if (lines++ == 0) line.Send(bytes);
    };
    Play(std::move(script), [](standin::Server& server, TScene& scene, TTestClient&) {
      ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 1 && server.LineCount() == 2; }));
      const std::vector<std::string> frames = server.At(0).Frames();
      EXPECT_EQ(frames.back(), "\x02\x02\x09\x00\x11\x00\x00\x00\x03"s) << "the close reason 17";
    });
  }
}

TEST(Client, ConnectsAgainAfterTheServerLeaves) {
  static std::atomic<int> error;
  SetComponentStatisticWriter(
      [](TStatisticType type, std::string_view, std::string_view value, std::string_view) {
        if (type == TStatisticType::stSocketClosed) error = std::stoi(std::string(value));
      });
  for (const bool reset : {false, true}) {
    Play(Healthy(), [&](standin::Server& server, TScene& scene, TTestClient& client) {
      ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
      reset ? server.At(0).Reset() : server.At(0).Close();
      ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 2; }));
      EXPECT_EQ(scene.Count(csDisconnected), 1u);
      EXPECT_EQ(error, reset ? platform::kSocketReset : 0);
    });
  }
}

TEST(Client, ConnectsAgainWhateverFailsAtTheEndOfAConnection) {
  Play(Healthy(), [](standin::Server& server, TScene& scene, TTestClient& client) {
    ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
    client.FailToDisconnect();
    server.At(0).Close();
    EXPECT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 2; }));
  });
}

// However long that takes, and although the server may say nothing for so long only.
TEST(Client, LeavesDataAtTheServerWhileItsReceiversAreBehind) {
  constexpr int32_t kSilence = 400;
  constexpr int kFrames = 1000;
  Play(
      Healthy(),
      [](standin::Server& server, TScene&, TTestClient& client) {
        ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
        client.m_bReceiversBehind = true;
        ASSERT_TRUE(WaitFor([&] { return client.m_nHeldBack > 0; }));
        const int before = client.Frames();
        for (int frame = 0; frame < kFrames; ++frame) server.At(0).Send(KeepAlive());
        ASSERT_TRUE(WaitFor([&] { return client.m_nHeldBack * 10 > 2 * kSilence; }));
        EXPECT_EQ(client.Frames(), before);
        client.m_bReceiversBehind = false;
        EXPECT_TRUE(WaitFor([&] { return client.Frames() >= before + kFrames; }));
        EXPECT_EQ(server.LineCount(), 1u);
      },
      kSilence);
}

TEST(Client, GivesUpASilentServer) {
  std::atomic<bool> silent{false};
  Script script = Healthy();
  script.answer = [&](Line& line, const std::string& frame) {
    if (frame[1] == 0 && !silent) line.Send(KeepAlive());
    if (frame[1] == 6) line.Send(kLoginAccepted);
  };
  Play(
      std::move(script),
      [&](standin::Server& server, TScene& scene, TTestClient&) {
        ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 1; }));
        silent = true;
        ASSERT_TRUE(WaitFor([&] { return server.LineCount() == 2; }));
        EXPECT_EQ(server.At(0).Frames().back()[4], 20) << "DisconnectImAlive";
      },
      400);
}

TEST(Client, GivesUpAServerThatNeverShakesHands) {
  Script script = Healthy();
  script.shakesHands = false;
  Play(std::move(script), [](standin::Server& server, TScene&, TTestClient&) {
    EXPECT_TRUE(WaitFor([&] { return server.LineCount() >= 2; }));
  });
}

TEST(Client, GivesAServerTheTimeThatALoginMayTake) {
  Script script = Healthy();
  script.answer = [](Line& line, const std::string& frame) {
    if (frame[1] != 6) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(2 * kFirstDataLimit));
    line.Send(kLoginAccepted);
  };
  Play(std::move(script), [](standin::Server& server, TScene&, TTestClient& client) {
    EXPECT_TRUE(WaitFor([&] { return client.GetLogged(); }));
    EXPECT_EQ(server.LineCount(), 1u);
  });
}

TEST(Client, TellsNothingToAServerThatItCannotTrust) {
  for (const Certificate certificate : {Certificate::Untrusted, Certificate::OtherName}) {
    Play(Healthy(certificate), [](standin::Server& server, TScene& scene, TTestClient&) {
      ASSERT_TRUE(WaitFor([&] { return server.LineCount() >= 2; }));
      EXPECT_TRUE(server.At(0).Frames().empty());
      EXPECT_EQ(scene.Count(csConnectedWaiting), 0u);
    });
  }
}

TEST(Client, TriesARefusedPortUntilItOpens) {
  RunOnThread([] {
    uint16_t port = 0;
    {
      standin::Server closed(Healthy());
      port = closed.Port();
    }
    TScene scene(port);
    TTestClient client;
    client.Start();
    client.Login(SomeLogin());
    ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnecting) == 2; }));
    standin::Server server(Healthy(), port);
    EXPECT_TRUE(WaitFor([&] { return client.GetLogged(); }));
  });
}

TEST(Client, StaysAwayAfterAHardLogoutUntilTheNextLogin) {
  Script script = Healthy();
  std::atomic<bool> first{true};
  script.answer = [&](Line& line, const std::string& frame) {
    if (frame[1] != 6) return;
    line.Send(kLoginAccepted);
    if (first.exchange(false)) {
      line.Send("\x02\x17\x09\x00\x00\x0E\x00\x00\x03"s);
      line.Close();
    }
  };
  Play(std::move(script), [](standin::Server& server, TScene& scene, TTestClient& client) {
    ASSERT_TRUE(WaitFor([&] { return scene.Count(csDisconnected) == 1; }));
    EXPECT_FALSE(WaitFor([&] { return server.LineCount() > 1; }, 2s));
    client.Login(SomeLogin());
    EXPECT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 2; }));
  });
}

TEST(Client, OpensNoConnectionThatIsNoLongerWanted) {
  RunOnThread([] {
    const standin::Server server(Healthy());
    const TScene scene(server.Port());
    TTestClient client;
    client.Login(SomeLogin());
    client.Disconnect();
    client.Start();  // and finds both
    EXPECT_FALSE(WaitFor([&] { return server.LineCount() > 0; }, 1s));
    client.RecoverPassword({});
    EXPECT_TRUE(WaitFor([&] { return server.LineCount() > 0; })) << "who cannot log in needs one";
  });
}

// With a limit of 0.8 s for the connection itself.
TEST(Client, HasPatienceWithASlowNameService) {
  RunOnThread([] {
    const standin::Server server(Healthy(Certificate::None));
    TScene scene(server.Port());
    platform::SetHostArguments(
        std::vector<std::string>{"-h", kSlowName, std::to_string(server.Port()), "-h-nossl"});
    TTestClient client;
    client.Start();
    client.Login(SomeLogin());
    EXPECT_TRUE(scene.Reaches({csConnecting, csConnectedWaiting, csConnectedLogged}));
  });
}

TEST(Client, CountsAttemptsAnewAfterALogin) {
  Play(Healthy(), [](standin::Server& server, TScene& scene, TTestClient& client) {
    for (size_t login = 1; login <= 3; ++login) {
      ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == login; }));
      EXPECT_EQ(client.Attempts(), 1);
      server.At(login - 1).Close();
    }
  });
}

TEST(Client, StaysAwayWhenToldToUntilItIsWantedAgain) {
  const auto logOut = [](TTestClient& client) { client.SendLogout(true); };
  const struct {
    std::function<void(TTestClient&)> leave, comeBack;
    size_t losses;  // of which the others are told
  } kCases[] = {
      {logOut, [](TTestClient& client) { client.Login(SomeLogin()); }, 0},
      {logOut, [](TTestClient& client) { client.DoHardLogin(false); }, 0},
      {[](TTestClient& client) { client.Disconnect(); }, [](TTestClient& client) { client.Connect(); }, 1},
  };
  for (const auto& [leave, comeBack, losses] : kCases) {
    Play(Healthy(), [&](standin::Server& server, TScene& scene, TTestClient& client) {
      ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 1; }));
      const size_t lines = server.LineCount(), before = scene.Count(csDisconnected);
      leave(client);
      EXPECT_FALSE(WaitFor([&] { return server.LineCount() > lines; }, 2s));
      EXPECT_EQ(scene.Count(csDisconnected), before + losses);
      comeBack(client);
      ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 2; }));
      server.At(lines).Close();
      EXPECT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 3; })) << "a loss counts again";
    });
  }
}

TEST(Client, SendsItsLogoutBeforeItEnds) {
  Play(Healthy(), [](standin::Server& server, TScene& scene, TTestClient& client) {
    ASSERT_TRUE(WaitFor([&] { return scene.Count(csConnectedLogged) == 1; }));
    const size_t last = server.LineCount() - 1, before = scene.Count(csDisconnected);
    client.SendLogout(true);
    client.Release();
    client.WaitFor();
    ASSERT_TRUE(WaitFor([&] { return server.At(last).Ended(); }));
    EXPECT_EQ(server.At(last).Frames().back(), "\x02\x02\x09\x00\x02\x00\x00\x00\x03"s);
    EXPECT_EQ(scene.Count(csDisconnected), before);
  });
}

TEST(Client, GoesToTheServerThatItIsToldOf) {
  Play(Healthy(), [](standin::Server&, TScene&, TTestClient& client) {
    ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
    standin::Server other(Healthy());
    client.SetServerAddress("-H 127.0.0.1 " + std::to_string(other.Port()));
    EXPECT_TRUE(WaitFor([&] { return other.LineCount() == 1 && client.GetLogged(); }));
    EXPECT_EQ(client.GetServer().strPort, std::to_string(other.Port()));
  });
}

TEST(Client, GoesThereAsItsHostsSwitchesSay) {
  standin::Server plain(Healthy(Certificate::None)), other(Healthy(Certificate::None));
  RunOnThread([&] {
    TScene scene(plain.Port(), false);
    TTestClient client;
    client.Start();
    client.Login(SomeLogin());
    ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
    client.SetServerAddress("-h 127.0.0.1 " + std::to_string(other.Port()));
    EXPECT_TRUE(WaitFor([&] { return other.LineCount() == 1 && client.GetLogged(); }));
    EXPECT_FALSE(client.GetServer().bTLS);
  });
}

TEST(Client, ManyRoundsLeaveNothingBehind) {
  RunOnThread([] {
    standin::Server server(Healthy());
    TScene scene(server.Port());
    for (int round = 0; round < 50; ++round) {
      TTestClient client;
      client.Start();
      client.Login(SomeLogin());
      if (round % 3 != 0) {
        ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
      }
      if (round % 3 == 2) server.At(server.LineCount() - 1).Close();
      client.Release();
      client.WaitFor();
      EXPECT_FALSE(client.GetLogged());
    }
  });
}

TEST(Client, EndsWithoutHavingBegun) {
  RunOnThread([] {
    TScene scene(1);
    TTestClient client;
    client.Login(SomeLogin());
    client.Release();
    client.WaitFor();
  });
}

}  // namespace
}  // namespace kestro
