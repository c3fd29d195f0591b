#pragma once

#include <cstdint>
#include <functional>
#include <thread>

namespace kestro::standin {

// Accepts connections on loopback and hands each on; the receiver closes the descriptor.
class Listener final {
 public:
  Listener(uint16_t port, std::function<void(int descriptor)> accepted);
  ~Listener();  // no connection comes any more
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;
  uint16_t Port() const { return m_Port; }
  // From now on connections hold some 200 KB that nobody has read, in place of 4 MB.
  void Narrow();

 private:
  int m_Descriptor;
  uint16_t m_Port = 0;
  std::thread m_Thread;
};

}  // namespace kestro::standin
