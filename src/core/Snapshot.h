#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace kestro {

// A table that many threads read and that is replaced whole. Who has got it keeps reading the one it got.
template <class T>
class TSnapshot final {
 public:
  std::shared_ptr<const T> Get() const {
    std::lock_guard lock(m_Lock);
    return m_Value;
  }
  void Set(std::shared_ptr<const T> value) {
    std::lock_guard lock(m_Lock);
    m_Value.swap(value);  // the old one is freed outside the lock
  }

 private:
  mutable std::mutex m_Lock;
  std::shared_ptr<const T> m_Value = std::make_shared<T>();
};

}  // namespace kestro
