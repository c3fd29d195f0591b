#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Servers for tests and demonstrations: they listen on loopback, speak the real protocols from a script and
// misbehave on request. They use nothing of the library.
namespace kestro::standin {

// How long the first frame in the bytes is; 0 while it is not complete.
using FrameRule = size_t (*)(std::string_view bytes);
size_t CutNothing(std::string_view bytes);     // each read is a frame
size_t CutInfo(std::string_view bytes);        // Info and routing
size_t CutMarketData(std::string_view bytes);  // what a market-data or replay client sends
size_t CutHttp(std::string_view bytes);        // requests with their bodies

enum class Certificate {
  None,       // no TLS
  Good,       // for localhost and 127.0.0.1, by the test authority
  OtherName,  // by the test authority, for another name
  Untrusted,  // for the right names, by an unknown authority
};

// From here on this process trusts the test authority (and, for TLS, no other).
void TrustTestAuthority();

// One accepted connection. Everything may be called from any thread, also from the script; it is done in
// order, on the connection's own thread.
class Line final {
 public:
  void Send(std::string_view bytes);
  // Leaves a moment between the pieces, so that they are read one by one.
  void SendInPieces(std::string_view bytes, size_t pieceSize);
  void Close();  // in order
  void Reset();  // as when a server dies
  // Reads nothing any more, and so lets the client's data pile up.
  void StopReading();

  std::vector<std::string> Frames() const;  // received so far
  bool Ended() const;                       // closed by either side
  bool operator==(const Line&) const = default;

  struct Impl;
  explicit Line(std::shared_ptr<Impl> impl) : m_Impl(std::move(impl)) {}

 private:
  std::shared_ptr<Impl> m_Impl;
};

struct Script {
  Certificate certificate = Certificate::None;
  FrameRule cut = CutInfo;
  bool shakesHands = true;  // false: accepts, then says nothing
  // Called on the connection's thread: when it is open, and for each frame.
  std::function<void(Line& line)> opened = nullptr;
  std::function<void(Line& line, const std::string& frame)> answer = nullptr;
};

class Server final {
 public:
  explicit Server(Script script, uint16_t port = 0);  // 0: any free port
  ~Server();                                          // drops every line
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  uint16_t Port() const;
  size_t LineCount() const;  // accepted so far
  Line At(size_t index) const;
  void NarrowLines();  // the next ones, see Listener

 private:
  struct Impl;
  std::unique_ptr<Impl> m_Impl;
};

}  // namespace kestro::standin
