#pragma once

#include <optional>
#include <string>
#include <vector>

namespace kestro::platform {

// The arguments of the program that loaded the library, as its user typed them: without the program itself,
// and for a program run by an interpreter without the interpreter's own options and the program's name.
// "python3 -X dev -m trader a b" gives "a" and "b".
std::vector<std::string> HostArguments();

// Replaces them for a test; without a value the real ones return.
void SetHostArguments(std::optional<std::vector<std::string>> arguments);

// The same rule for a given command line, the program first.
std::vector<std::string> ProgramArguments(const std::vector<std::string>& commandLine);

}  // namespace kestro::platform
