// Whole sessions through the exports, against a stand-in Info server.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <mutex>
#include <thread>

#include "KestroDLL.h"
#include "api/Logs.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "net/ClientDataTypesU.h"
#include "net/LoginManagerU.h"
#include "platform/Files.h"
#include "platform/HostArguments.h"
#include "platform/Machine.h"
#include "platform/Thread.h"
#include "standin/StandInInfo.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// What the host's callbacks were told, in order, and whether on the thread they should come on.
class THost {
 public:
  // The thread is stored before Hear compares with it, so even this first call is judged rightly.
  static void KCALL OnInitialized(uint32_t thread) {
    s_nThread = thread;
    Hear("initialized");
  }
  static void KCALL OnState(int32_t type, int32_t value) {
    Hear(std::to_string(type) + " " + std::to_string(value));
  }
  static void KCALL OnAfterLogin() { Hear("after login"); }

  static std::vector<std::string> Heard() {
    std::lock_guard lock(s_Mutex);
    return s_Heard;
  }
  // Counts all calls since the last Forget, not new ones. A count of 0 is met at once.
  static bool WaitForCalls(size_t count) {
    return test::WaitFor([&] { return Heard().size() >= count; });
  }
  static void Forget() {
    std::lock_guard lock(s_Mutex);
    s_Heard.clear();
  }

 private:
  // A call on another thread than the one told to OnInitialized gets a suffix: state 0 1 becomes
  // "0 1 elsewhere". The expected lists thus check the thread along with the order.
  static void Hear(const std::string& call) {
    std::lock_guard lock(s_Mutex);
    const bool home = platform::OwnThreadId() == s_nThread;
    s_Heard.push_back(home ? call : call + " elsewhere");
  }

  static inline constinit std::mutex s_Mutex;
  // Atomic, because OnInitialized writes it without the mutex.
  static inline constinit std::atomic<uint32_t> s_nThread{0};
  static inline std::vector<std::string> s_Heard;
};

// As a message of a hidden window, and waits until it was handled.
void RunOnConnectorThread(const std::function<void()>& function) {
  // Declared ahead of the window, whose handler refers to it, so that it outlives the window.
  std::atomic<bool> done{false};
  const platform::Window window([&](platform::Message&) {
    // Sets the flag in a destructor, since some tests pass a function that throws or calls
    // pthread_exit. A plain assignment after the call would be skipped then, and the wait below
    // would run out.
    struct TDone {
      ~TDone() { flag = true; }
      std::atomic<bool>& flag;
    } const guard{done};
    function();
  });
  platform::PostToWindow(window.Id(), {});
  EXPECT_TRUE(test::WaitFor([&] { return done.load(); }));
}

int32_t Login() {
  return DLLInitializeMarketLogin(u"a@b.c", u"secret", THost::OnState, nullptr, nullptr, nullptr, nullptr,
                                  nullptr, nullptr, nullptr);
}

class Session : public testing::Test {
 protected:
  // Set before a session starts, so that the thread is known when the first state comes.
  Session() { SetInitializedCallback(THost::OnInitialized); }
  ~Session() override { THost::Forget(); }

  void Serve(const std::string& answer) {
    standin::TrustTestAuthority();
    m_Server.emplace(standin::InfoServer(answer));
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(m_Server->Port())});
  }

  std::optional<standin::Server> m_Server;
};

TEST_F(Session, TellsTheHostOfALoginAndOfOneThatWasLostAndRegained) {
  Serve(standin::LoginAccepted());
  // Taken after Serve, so the server's own threads are in the count and only those of the session
  // must be gone at the end.
  const size_t threads = test::CountThreads();
  EXPECT_EQ(Login(), BX_OK);
  EXPECT_EQ(SetInitializedAfterLoginCallback(THost::OnAfterLogin), BX_OK);
  ASSERT_TRUE(THost::WaitForCalls(3));
  // Cuts the connection. The login and the call after it must then be told a second time, which
  // makes five calls out of three.
  m_Server->At(0).Reset();
  ASSERT_TRUE(THost::WaitForCalls(5));
  EXPECT_EQ(DLLFinalize(), BX_OK);
  // The last three come from DLLFinalize, off the thread that was announced.
  EXPECT_THAT(THost::Heard(), ElementsAre("initialized", "0 0", "after login", "0 0", "after login",
                                          "0 1 elsewhere", "1 0 elsewhere", "2 0 elsewhere"));
  EXPECT_TRUE(test::WaitFor([&] { return test::CountThreads() == threads; }));
}

// A user who has little space there may have moved them to another disk.
TEST_F(Session, ClearsNoFolderOfTheUserThatALinkLeadsTo) {
  namespace fs = std::filesystem;
  // The letters lie beside the temp folders, and each temp folder is a link to them. A cleanup
  // that followed a link would delete letter.txt.
  const fs::path database = fs::path(test::HomeFolder()) / "database", letters = database / "letters";
  fs::create_directories(letters);
  platform::WriteWholeFile((letters / "letter.txt").string(), "Dear");
  for (const char* const folder : {"temp", "chat/temp", "notify/temp", "strategy/temp"}) {
    // A link can't be made in a folder that doesn't exist, as for "chat/temp".
    fs::create_directories((database / folder).parent_path());
    fs::create_symlink(letters, database / folder);
  }
  Serve(standin::LoginAccepted());
  Login();
  EXPECT_TRUE(THost::WaitForCalls(2));
  DLLFinalize();
  EXPECT_TRUE(fs::exists(letters / "letter.txt"));
}

// The refusal is told as state 0 3. The callback for after the login is set but must stay silent,
// so it is missing from the list.
TEST_F(Session, TellsTheHostOfABlockedPassword) {
  Serve(standin::LoginRefused(8));
  Login();
  SetInitializedAfterLoginCallback(THost::OnAfterLogin);
  ASSERT_TRUE(THost::WaitForCalls(2));
  DLLFinalize();
  EXPECT_THAT(THost::Heard(),
              ElementsAre("initialized", "0 3", "0 1 elsewhere", "1 0 elsewhere", "2 0 elsewhere"));
}

TEST_F(Session, MayBeLeftByAHostThatNeverEndsIt) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it would report the threads that nobody joins, which is the point here";
#endif
  // In this style the child runs the test program afresh instead of going on from a fork in which
  // the other threads are missing. The server and the session are therefore started inside the
  // lambda, in the child.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto leave = [this] {
    Serve(standin::LoginAccepted());
    Login();
    // Leaves without DLLFinalize. Code 0 needs both that the login was told and that the exit
    // itself neither hangs nor crashes.
    exit(THost::WaitForCalls(2) ? 0 : 1);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

// As the destructor of a global object does. What the host used before, its TLS library among it, is gone
// then.
TEST_F(Session, MayBeEndedWhileTheProgramExits) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it would report the threads of the server, which nobody joins here";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto leave = [this] {
    // Registered before the session starts, because exit runs handlers in reverse order: whatever
    // is registered later is torn down before DLLFinalize is called. The _exit replaces the code
    // given to exit, so 2 or 3 would mean that the handler did not get that far.
    atexit([] { _exit(DLLFinalize() == BX_OK ? 0 : 1); });
    Serve(standin::LoginAccepted());
    Login();
    exit(THost::WaitForCalls(2) ? 2 : 3);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

TEST_F(Session, StaysWithTheProcessThatStartedIt) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "their allocators can stay locked for ever in a forked process";
#endif
  Serve(standin::LoginAccepted());
  EXPECT_EQ(Login(), BX_OK);
  // Each child has a copy of the parent's memory but only the thread that forked. Its calls must
  // be refused, not wait for threads that it doesn't have.
  for (int fork = 0; fork < 10; ++fork) {
    const pid_t child = ::fork();
    if (child == 0) {
      // Ends a child that hangs. Its status is then not 0, and waitpid returns instead of blocking
      // the test.
      alarm(60);
      // With _exit the child skips the exit handlers and global destructors that it has copied
      // from the parent.
      _exit(Login() != BX_OK && SetStateCallback(nullptr) != BX_OK && DLLFinalize() != BX_OK ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  // The parent's session must have gone on undisturbed by the ten children.
  EXPECT_TRUE(THost::WaitForCalls(2));
  EXPECT_EQ(DLLFinalize(), BX_OK);
}

TEST_F(Session, LogsWhoStartsItAndNoSecret) {
  Serve(standin::LoginAccepted());
  // The two ports differ so that the log shows which call fills which switch: 1 must follow -m,
  // and 2 must follow -h.
  SetServerAndPort(u"127.0.0.1", u"1");
  SetServerAndPortRoteamento(u"127.0.0.1", u"2");
  Login();
  SetTradeCallback(nullptr);
  SetInitializedAfterLoginCallback(nullptr);
  ASSERT_TRUE(THost::WaitForCalls(2));
  DLLFinalize();
  const std::string log = test::ReadLogs();
  for (const char* line : {" DLLMarketInitialize (", "@DLLInitializeMarketLogin=$", "Caminho .exe    : /",
                           "System          : ", "ConnectorCallbackSetter.SetTradeCallback: Result=BX_OK",
                           "ConnectorCallbackSetter.SetInitializedAfterLogin: Result=BX_OK",
                           "TCustomClient.SetServerAddress : Params= -m 127.0.0.1 1 -h 127.0.0.1 2"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
  EXPECT_THAT(log, Not(HasSubstr("secret")));
  EXPECT_THAT(log, Not(HasSubstr("E5937D08C6B48E1212D1437483308CBA6F117DF9"))) << "as good as the password";
}

TEST_F(Session, RefusesAServerThatCannotBe) {
  using TServer = std::pair<const char16_t*, const char16_t*>;
  // The ports 0 and 65536 lie just outside the range, and 65535 below is its upper end. A space
  // inside a name is refused, while spaces around it are accepted. Null for both is accepted, but
  // a name without a port is not.
  for (const auto& [server, port] : {TServer{u"host", u""}, TServer{u"host", nullptr}, TServer{u"host", u"0"},
                                     TServer{u"host", u"65536"}, TServer{u"a host", u"1"}}) {
    EXPECT_EQ(SetServerAndPort(server, port), BX_INVALID_ARGS);
  }
  EXPECT_EQ(SetServerAndPortRoteamento(u"host", u"x"), BX_INVALID_ARGS);
  EXPECT_EQ(SetServerAndPort(u" host ", u"65535"), BX_OK);
  EXPECT_EQ(SetServerAndPort(nullptr, nullptr), BX_OK);
}

TEST_F(Session, CannotBeStartedOrEndedByACallback) {
  // Static, so that the lambda captures nothing and can still become a plain function pointer.
  static std::atomic<int> answers{0};
  EXPECT_EQ(InitializeCustom([](int32_t, int32_t) KCALL {
              // Counted before the throw. The exceptions must not keep the session from ending
              // with BX_OK.
              answers += DLLFinalize() == BX_INTERNAL_ERROR;
              throw std::runtime_error("host");
            }),
            BX_OK);
  EXPECT_EQ(Login(), BX_OK) << "which changes nothing";
  RunOnConnectorThread([] {
    EXPECT_EQ(DLLFinalize(), BX_INTERNAL_ERROR);
    EXPECT_EQ(InitializeCustom(nullptr), BX_OK);
  });
  EXPECT_EQ(DLLFinalize(), BX_OK);
  EXPECT_EQ(answers, 3);
  // THost::OnState, which the second start passed, was never called: the first callback has stayed
  // in place.
  EXPECT_THAT(THost::Heard(), ElementsAre("initialized"));
}

// While a server is away, the connection to it says again and again that it tries.
TEST_F(Session, TellsChangesOfConnectionsOnly) {
  using enum BrevantiServiceType;
  EXPECT_EQ(InitializeCustom(THost::OnState), BX_OK);
  ASSERT_TRUE(THost::WaitForCalls(1));
  constexpr auto kConnecting = TConnectionState::csConnecting, kAway = TConnectionState::csDisconnected;
  // The last state is kept for each service and index. Rows three and four repeat the first two
  // and are not told, while Lumeran with index 1 is new and gives a second "2 1". Krell then goes
  // away and comes back, which gives "1 0" and "1 1": five lines from seven messages.
  for (const auto& [service, index, state] : {std::tuple{Krell, -1, kConnecting},
                                              {Lumeran, 0, kConnecting},
                                              {Krell, -1, kConnecting},
                                              {Lumeran, 0, kConnecting},
                                              {Lumeran, 1, kConnecting},
                                              {Krell, -1, kAway},
                                              {Krell, -1, kConnecting}}) {
    SafePostMessage(g_LoginManagerHandle, WM_CONNECTION_STATE,
                    std::make_unique<ConnectionStateRec>(ConnectionStateRec{
                        .strServer = "", .csState = state, .nstClient = service, .nClientIndex = index}));
  }
  // An empty task, posted behind the seven messages, so that they are handled before the list is
  // read.
  RunOnConnectorThread([] {});
  EXPECT_THAT(THost::Heard(), ElementsAre("initialized", "1 1", "2 1", "2 1", "1 0", "1 1"));
  EXPECT_EQ(DLLFinalize(), BX_OK);
}

TEST_F(Session, EndsWhenFailuresPileUpAndCanStartAgain) {
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(InitializeCustom(THost::OnState), BX_OK);
    // Ten failures are borne, and the call after them still gets BX_OK. The eleventh ends the
    // session, which is awaited because it needn't be over when the task returns.
    for (int failure = 0; failure < 10; ++failure)
      RunOnConnectorThread([] { throw std::runtime_error("failure"); });
    EXPECT_EQ(SetEnabledHistOrder(1), BX_OK);
    RunOnConnectorThread([] { throw std::runtime_error("failure"); });
    ASSERT_TRUE(test::WaitFor([] { return SetEnabledHistOrder(1) == BX_NOT_INITIALIZED; }));
  }
  // Ending a session that has already died is no error. The second round above also started
  // without this call.
  EXPECT_EQ(DLLFinalize(), BX_OK);
  EXPECT_THAT(THost::Heard(), ElementsAre("initialized", "initialized")) << "no state of a dead session";
}

TEST_F(Session, CanBeEndedAndStartedAgainAfterTheHostHasEndedItsThread) {
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(InitializeCustom(THost::OnState), BX_OK);
    // Ends the thread from within a handler. Unlike the test before, each round then calls
    // DLLFinalize on what is left.
    RunOnConnectorThread([] { pthread_exit(nullptr); });
    EXPECT_TRUE(test::WaitFor([] { return SetEnabledHistOrder(1) == BX_NOT_INITIALIZED; }));
    EXPECT_EQ(DLLFinalize(), BX_OK);
  }
}

TEST_F(Session, MayEndWhileOthersUseIt) {
  Serve(standin::LoginAccepted());
  const size_t threads = test::CountThreads();
  std::atomic<bool> done{false};
  std::vector<std::thread> hosts;
  for (int host = 0; host < 3; ++host) {
    hosts.emplace_back([&] {
      // The results are ignored, since a call may fall between two sessions.
      while (!done) {
        SetStateCallback(THost::OnState);
        SetTradeCallbackV2(nullptr);
        SetEnabledLogToDebug(0);
        SetEnabledHistOrder(1);
        SetServerAndPort(u"", u"");
        GetLocationInfo(reinterpret_cast<void*>(&DLLFinalize));
        std::this_thread::sleep_for(std::chrono::microseconds(100));  // each call is a line in the log
      }
    });
  }
  for (int round = 0; round < 50; ++round) {
    // Without it the calls of earlier rounds would satisfy the wait below at once. With it, round
    // 0 ends without waiting, round 1 after one call and round 2 after two.
    THost::Forget();
    EXPECT_EQ(Login(), BX_OK);
    // Ends at every stage of its start.
    EXPECT_TRUE(THost::WaitForCalls(static_cast<size_t>(round % 3)));
    EXPECT_EQ(DLLFinalize(), BX_OK);
  }
  // Must precede the joins, as the hosts loop until it is set.
  done = true;
  for (std::thread& host : hosts) host.join();
  EXPECT_TRUE(test::WaitFor([&] { return test::CountThreads() == threads; }));
}

}  // namespace
}  // namespace kestro
