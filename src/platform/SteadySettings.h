#pragma once

namespace kestro::platform {

// While one lives, its thread reads the settings as they were at its beginning, with the changes that it
// makes itself, and touches no file for it.
class SteadySettings final {
 public:
  SteadySettings();
  ~SteadySettings();
  SteadySettings(const SteadySettings&) = delete;
  SteadySettings& operator=(const SteadySettings&) = delete;

 private:
  bool m_IsOutermost;
};

}  // namespace kestro::platform
