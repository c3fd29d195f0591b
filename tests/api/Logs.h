#pragma once

#include <string>

#include "platform/Files.h"
#include "support/Support.h"

namespace kestro::test {

// All text logs of this test. The last lines are there once the session has ended.
inline std::string ReadLogs() {
  const std::string folder = HomeFolder() + "/Logs/";
  std::string text;
  for (const std::string& file : platform::FindFiles(folder, "*.log"))
    text += platform::ReadWholeFile(folder + file);
  return text;
}

}  // namespace kestro::test
