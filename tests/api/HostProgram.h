#pragma once

#include <fmt/format.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "platform/Files.h"
#include "support/Support.h"

namespace kestro::test {

// A host in a program of its own that runs, with its data folder. It does what its standard input says.
class HostProgram {
 public:
  // The ports of the servers: login, market data, orders.
  HostProgram(const std::string& program, const std::string& home, const std::array<uint16_t, 3>& ports,
              const std::string& argument = {})
      : m_strOutput(fmt::format("{}/{}.txt", HomeFolder(), ++s_nCount)) {
    platform::CreateFolders(home);
    const std::string command =
        fmt::format("KESTRO_HOME={} exec {} -i 127.0.0.1 {} -m 127.0.0.1 {} -h 127.0.0.1 {} {} > {}", home,
                    program, ports[0], ports[1], ports[2], argument, m_strOutput);
    m_Input = popen(command.c_str(), "w");
  }
  HostProgram(HostProgram&& other) noexcept
      : m_strOutput(std::move(other.m_strOutput)), m_Input(std::exchange(other.m_Input, nullptr)) {}
  ~HostProgram() { End(); }

  int End() { return m_Input ? pclose(std::exchange(m_Input, nullptr)) : 0; }
  void Say(const std::string& command) const {
    std::fputs((command + "\n").c_str(), m_Input);
    std::fflush(m_Input);
  }
  // What it has written down, without the first word, which is this.
  std::vector<std::string> Lines(const std::string& what) const {
    std::vector<std::string> lines;
    std::ifstream output(m_strOutput);
    for (std::string line; std::getline(output, line);) {
      if (line.starts_with(what) && !output.eof()) lines.push_back(line.substr(what.size()));
    }
    return lines;
  }
  bool Says(const std::string& what, size_t count = 1) const {
    return WaitFor([&] { return Lines(what).size() >= count; });
  }

 private:
  static inline int s_nCount = 0;
  std::string m_strOutput;
  FILE* m_Input;
};

}  // namespace kestro::test
