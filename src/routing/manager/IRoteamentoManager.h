#pragma once

#include <atomic>

namespace kestro {

// The routing manager, as lower floors see it.
class IRoteamentoManager {
 public:
  virtual void Disconnect() = 0;  // the routing server is lost

 protected:
  ~IRoteamentoManager() = default;
};

inline constinit std::atomic<IRoteamentoManager*> g_Roteamento{nullptr};

}  // namespace kestro
