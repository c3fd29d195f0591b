/*
 * Routes the two component log writers and the exception reports into one shared list of lines
 * that a test can take or search, and unhooks them when the object goes.
 */
#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiComponentsLogUtilsU.h"

namespace kestro::test {

// Collects what the low-level code logs and reports while it exists.
class ComponentsLog {
 public:
  ComponentsLog() {
    // Discards lines left over from an earlier instance, since the list outlives each of them.
    Take();
    SetComponentsMainWriter(&Add);
    SetComponentsMessagesWriter(&Add);
    SetExceptionReportHandler([](TSender, std::string_view text, TExceptionReportKind) { Add(text); });
  }
  ~ComponentsLog() {
    SetComponentsMainWriter(nullptr);
    SetComponentsMessagesWriter(nullptr);
    SetExceptionReportHandler(nullptr);
  }

  std::vector<std::string> Take() {
    std::lock_guard lock(g_Mutex);
    // The result is built before the lock is released, and moving out leaves the list empty for
    // what follows.
    return std::move(Lines());
  }
  ptrdiff_t Count(std::string_view part) const {
    std::lock_guard lock(g_Mutex);
    return std::ranges::count_if(Lines(),
                                 [&](const std::string& line) { return line.find(part) != line.npos; });
  }

 private:
  static std::vector<std::string>& Lines() {
    static auto& lines = *new std::vector<std::string>;  // threads may write until the process has ended
    return lines;
  }
  static void Add(std::string_view line) {
    std::lock_guard lock(g_Mutex);
    Lines().emplace_back(line);
  }
  static inline std::mutex g_Mutex;
};

}  // namespace kestro::test
