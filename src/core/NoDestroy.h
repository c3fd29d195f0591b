#pragma once

#include <utility>

namespace kestro {

// Holds a global whose destructor must never run: a host may exit without DLLFinalize, while our threads
// still use it. Whoever stops the module empties the value. Declare it constinit.
template <class T>
union NoDestroy {
  T value;
  template <class... Arguments>
  constexpr explicit NoDestroy(Arguments&&... arguments) : value(std::forward<Arguments>(arguments)...) {}
  constexpr ~NoDestroy() {}
  NoDestroy(const NoDestroy&) = delete;
  NoDestroy& operator=(const NoDestroy&) = delete;

  constexpr T& operator*() { return value; }
  constexpr T* operator->() { return &value; }
};

}  // namespace kestro
