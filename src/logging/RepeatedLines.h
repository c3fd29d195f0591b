#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace kestro {

// Keeps one failure from filling a log, such as a server that is away for a weekend: a line that comes again
// and again is written a few times, and then only now and then, with the number of those that were left out.
class TRepeatedLines final {
 public:
  // Whether to write it.
  bool Admit(std::string_view strLine) {
    if (m_dctLines.size() >= kMostKnown) {
      std::erase_if(m_dctLines, [](const auto& line) { return line.second.nCount <= kMostAtOnce; });
      if (m_dctLines.size() >= kMostKnown) return true;
    }
    TLine& line = m_dctLines[HashOf(strLine)];
    if (++line.nCount <= kMostAtOnce) return true;
    if (line.strText.empty()) line.strText = strLine;
    return false;
  }

  // Hands over what was left out since the last call: the line and how often.
  template <class Write>
  void Report(Write&& write) {
    for (auto known = m_dctLines.begin(); known != m_dctLines.end();) {
      TLine& line = known->second;
      if (line.nCount > kMostAtOnce) {
        write(line.strText, std::exchange(line.nCount, kMostAtOnce) - kMostAtOnce);
        ++known;
      } else {
        known = m_dctLines.erase(known);
      }
    }
  }

 private:
  static constexpr int64_t kMostAtOnce = 10;   // between two reports
  static constexpr size_t kMostKnown = 4'096;  // lines

  // Measurements are the same line whatever they took: "#Per#Main ... | Time=1,234".
  static size_t HashOf(std::string_view strLine) {
    constexpr std::string_view kTime = "Time=";
    const std::hash<std::string_view> hash;
    if (!strLine.starts_with("#Per#") && !strLine.starts_with("#Serv#")) return hash(strLine);
    size_t sum = 0;
    for (size_t time = strLine.find(kTime); time != strLine.npos; time = strLine.find(kTime)) {
      sum = sum * 31 + hash(strLine.substr(0, time));
      strLine.remove_prefix(time + kTime.size());
      strLine.remove_prefix(std::min(strLine.find_first_not_of("0123456789.,"), strLine.size()));
    }
    return sum * 31 + hash(strLine);
  }

  struct TLine {
    int64_t nCount = 0;
    std::string strText;  // of one that was left out
  };
  std::unordered_map<size_t, TLine> m_dctLines;  // by their hashes
};

}  // namespace kestro
