#pragma once

#include <span>
#include <string_view>

namespace kestro {

enum class TStartPhase {
  Construction,
  BeforeLogin,
  AfterLogin,   // at the first good one
  Initialized,  // all managers are there
  Elsewhere     // others make it, when it is wanted; the end is ours
};

// One step of the start, which for most makes a manager of the whole program, and what ends that. Each
// function reports its own failure and leaves the manager's global empty, which the others must expect.
struct TManager {
  TStartPhase Phase;
  int nLine;                 // the log counts how far the start has come: it gets here before the step
  std::string_view strName;  // of the global without "g_"; of what is done, where there is no manager
  void (*Create)() = nullptr;
  int nEnd = 0;                 // managers end in this order, which is not that of the start
  void (*Stop)() = nullptr;     // ends the threads of one that was made, before any manager is destroyed
  void (*Destroy)() = nullptr;  // does nothing without the manager

  bool IsManager() const { return nEnd != 0; }
};

// All of them, in the order of the start. Changed by tests alone.
std::span<TManager> Managers();

}  // namespace kestro
