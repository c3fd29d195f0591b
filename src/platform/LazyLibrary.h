#pragma once

#include <dlfcn.h>

namespace kestro::platform {

// A library of the system that few hosts need: opened on first use, so that it may be missing. It stays open.
class LazyLibrary final {
 public:
  explicit LazyLibrary(const char* name) : m_Handle(dlopen(name, RTLD_NOW | RTLD_LOCAL)) {}

  bool IsThere() const { return m_Handle != nullptr; }
  // Null when there is no such function.
  template <class Function>
  Function Find(const char* name) const {
    return m_Handle ? reinterpret_cast<Function>(dlsym(m_Handle, name)) : nullptr;
  }

 private:
  void* const m_Handle;
};

// In a structure that begins with `const LazyLibrary Library`: a function of it, under its own name and with
// the type that its header gives.
#define KESTRO_LAZY_FUNCTION(name) const decltype(&::name) name = Library.Find<decltype(&::name)>(#name)

}  // namespace kestro::platform
