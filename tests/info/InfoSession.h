#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "info/InfoClientU.h"
#include "platform/HostArguments.h"
#include "standin/StandInInfo.h"
#include "support/Support.h"

namespace kestro::test {

// A stand-in Info server that accepts every login, and a client that is logged in there. For threads with a
// message queue.
class TInfoSession final {
 public:
  using TAnswer = std::function<void(standin::Line& line, const std::string& frame)>;
  using TPrepare = std::function<void(TInfoClient& client)>;

  // `answer` sees what the client sends, its login included; `prepare` is for requests before the login.
  explicit TInfoSession(TAnswer answer = nullptr, const TPrepare& prepare = nullptr)
      : m_Server({.answer =
                      [reply = std::move(answer)](standin::Line& line, const std::string& frame) {
                        if (frame[1] == 13) line.Send(standin::LoginAccepted());
                        if (reply) reply(line, frame);
                      }}),
        m_Client(MakeClient(m_Server.Port())) {
    if (prepare) prepare(*m_Client);
    m_Client->Start();
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    m_Client->Login(login);
    m_bLogged = WaitFor([&] { return m_Client->GetLogged(); });
    std::atomic<bool> isDone = !m_bLogged;  // with what follows a login
    platform::PostTask(m_Client->ThreadID(), [&] { isDone = true; });
    WaitFor([&] { return isDone.load(); });
  }

  TInfoClient& Client() { return *m_Client; }
  bool Logged() const { return m_bLogged; }
  // Until the client has connected again.
  void LoseConnection() {
    const size_t count = m_Server.LineCount();
    Line().Close();
    WaitFor([&] { return m_Server.LineCount() > count; });
  }
  // Waits for the login on the second connection, for servers that drop the first.
  bool LogsInAgain() {
    return WaitFor([&] { return m_Server.LineCount() > 1 && m_Client->GetLogged(); });
  }
  standin::Line Line() { return m_Server.At(m_Server.LineCount() - 1); }

  // What the client has sent on the last connection with this id; waits until there are so many.
  std::vector<std::string> Sent(char id, size_t count) {
    std::vector<std::string> frames;
    WaitFor([&] {
      frames = Line().Frames();
      std::erase_if(frames, [&](const std::string& frame) { return frame[1] != id; });
      return frames.size() >= count;
    });
    return frames;
  }

 private:
  static std::unique_ptr<TInfoClient> MakeClient(uint16_t port) {
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(port), "-i-nossl"});
    return std::make_unique<TInfoClient>(0, nullptr, TConnectionMode::cmDefault);
  }

  standin::Server m_Server;
  std::unique_ptr<TInfoClient> m_Client;
  bool m_bLogged = false;
};

}  // namespace kestro::test
