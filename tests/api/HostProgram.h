#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <csignal>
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
      : m_strHome(home), m_strOutput(fmt::format("{}/{}.txt", HomeFolder(), ++s_nCount)) {
    platform::CreateFolders(home);
    const std::string command =
        fmt::format("KESTRO_HOME={} exec {} -i 127.0.0.1 {} -m 127.0.0.1 {} -h 127.0.0.1 {} {} > {}", home,
                    program, ports[0], ports[1], ports[2], argument, m_strOutput);
    m_Input = popen(command.c_str(), "w");
    std::setbuf(m_Input, nullptr);
  }
  ~HostProgram() { End(); }
  HostProgram(const HostProgram&) = delete;
  HostProgram& operator=(const HostProgram&) = delete;

  // Whoever wasn't told to die has to end as it should.
  void End() {
    if (!m_Input) return;
    const int status = pclose(std::exchange(m_Input, nullptr));
    EXPECT_EQ(status, m_IsToDie ? SIGKILL : 0) << "It has written:\n" << Written();
  }
  void Say(const std::string& command) {
    m_IsToDie |= command.starts_with("die");
    const auto before = std::signal(SIGPIPE, SIG_IGN);  // it may have ended: End() says how
    std::fputs((command + "\n").c_str(), m_Input);
    std::signal(SIGPIPE, before);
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
  std::string Written() const {
    const std::string logs = m_strHome + "/Logs/";
    std::string text = platform::ReadWholeFile(m_strOutput);
    for (const std::string& crash : platform::FindFiles(logs, "LogExceptionReport_*"))
      text += platform::ReadWholeFile(logs + crash);
    return text;
  }

  static inline int s_nCount = 0;
  const std::string m_strHome, m_strOutput;
  bool m_IsToDie = false;
  FILE* m_Input;
};

}  // namespace kestro::test
