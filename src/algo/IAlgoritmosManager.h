#pragma once

#include <atomic>

#include "platform/Thread.h"

namespace kestro {

// The manager of algorithmic orders, as the routing manager sees it.
class IAlgoritmosManager {
 public:
  virtual platform::WindowId GetHandle() const = 0;
  virtual void DateChanged(
      bool bUTC) = 0;  // for brokers whose days are those of universal time, or the others

 protected:
  ~IAlgoritmosManager() = default;
};

inline constinit std::atomic<IAlgoritmosManager*> g_AlgoritmosManager{nullptr};

}  // namespace kestro
