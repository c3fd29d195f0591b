/*
 * Reads the host's command line from /proc/self/cmdline and cuts off what belongs to the program
 * or its interpreter. The file name of the first argument is looked up in a small table, which
 * tells which options take a second argument along. A list set for a test replaces the result
 * whole, and one mutex guards it.
 */
#include "platform/HostArguments.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string_view>

namespace kestro::platform {
namespace {

struct Interpreter {
  std::string_view name;                             // of its file, without a version
  // Unused places stay empty and match nothing, since only arguments that begin with "-" are
  // compared. Java fills all nine.
  std::array<std::string_view, 9> optionsWithValue;  // the value is the next argument
};
constexpr Interpreter kInterpreters[] = {
    {"python", {"-W", "-X", "--check-hash-based-pycs"}},
    {"java",
     {"-cp", "-classpath", "--class-path", "-p", "--module-path", "--add-opens", "--add-exports",
      "--add-modules", "--add-reads"}},
    {"node", {"-r", "--require", "--import", "--loader", "-C", "--conditions"}},
    {"dotnet",
     {"--depsfile", "--runtimeconfig", "--additionalprobingpath", "--fx-version", "--roll-forward"}},
    {"mono", {}},
};

std::vector<std::string> ReadCommandLine() {
  std::ifstream file("/proc/self/cmdline", std::ios::binary);
  std::vector<std::string> arguments;
  for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(std::move(argument));
  return arguments;
}

struct Override {
  std::mutex mutex;
  std::optional<std::vector<std::string>> arguments;
};
Override& TestOverride() {
  static Override& instance = *new Override;  // a host may still ask while it ends
  return instance;
}

}  // namespace

std::vector<std::string> ProgramArguments(const std::vector<std::string>& commandLine) {
  if (commandLine.empty()) return {};
  std::string_view name = commandLine[0];
  name.remove_prefix(name.rfind('/') + 1);
  // "/usr/bin/python3.11" has become "python3.11" and now becomes "python".
  name = name.substr(0, name.find_last_not_of("0123456789.") + 1);
  const auto interpreter = std::ranges::find(kInterpreters, name, &Interpreter::name);

  size_t first = 1;
  if (interpreter != std::end(kInterpreters)) {
    const auto& withValue = interpreter->optionsWithValue;
    // A lone "-" counts as the program, not as an option.
    while (first < commandLine.size() && commandLine[first].starts_with('-') && commandLine[first] != "-") {
      first += std::ranges::find(withValue, commandLine[first]) == withValue.end() ? 1 : 2;
    }
    ++first;  // the program
  }
  // "python3 -X" has two arguments but brings `first` to 4: without this limit the range would
  // begin behind its end.
  first = std::min(first, commandLine.size());
  return {commandLine.begin() + static_cast<ptrdiff_t>(first), commandLine.end()};
}

std::vector<std::string> HostArguments() {
  Override& test = TestOverride();
  std::lock_guard lock(test.mutex);
  return test.arguments ? *test.arguments : ProgramArguments(ReadCommandLine());
}

void SetHostArguments(std::optional<std::vector<std::string>> arguments) {
  Override& test = TestOverride();
  std::lock_guard lock(test.mutex);
  test.arguments = std::move(arguments);
}

}  // namespace kestro::platform
