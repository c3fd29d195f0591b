#pragma once

#include <atomic>

namespace kestro {

// Starts and ends the library's managers in their fixed order. One, on the connector thread.
//
// A step that fails is reported, and the others follow.
class TInitializationManager final {
 public:
  TInitializationManager();
  ~TInitializationManager();  // ends every manager, whichever exist, and waits for their threads
  TInitializationManager(const TInitializationManager&) = delete;
  TInitializationManager& operator=(const TInitializationManager&) = delete;

  void InitializeBeforeLogin();  // what it takes to log in
  void InitializeAfterLogin();   // the rest: once, at the first good login
  bool HasInitialized() const { return m_bHasInitialized; }

 private:
  void DestroyManagers();

  bool m_bHasInitialized = false;
};

inline constinit std::atomic<TInitializationManager*> g_InitializationManager{nullptr};

void CreateInitializationManager();
void DestroyInitializationManager();

}  // namespace kestro
