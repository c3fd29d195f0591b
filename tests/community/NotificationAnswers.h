/*
 * Builds the frames with which a test plays the notification centre. Notice puts the type in front
 * of the fields and the other builders go through it, so a test can set just the values it cares
 * about. NotificationAnswers strings them into a list for tests that need a sample of each.
 */
#pragma once

#include <string>
#include <vector>

#include "WireBytes.h"

// What the notification centre sends, one frame of each type, as answers to the request with that number.
namespace kestro::test {

inline std::string Notice(int type, const std::string& fields) { return Frame(22, B(type) + fields); }

inline std::string NoticeEntry(int64_t id, double date, const std::string& text, double read = 0,
                               const std::string& linkTitle = "link title") {
  // The date goes out twice, and the checksum in NotificationTest counts it twice for that reason.
  return L(id) + L(1) + D(date) + B(0) + D(date) + D(read) + T("title") + T(text) + T("report.pdf") + L(3) +
         T("link") + T(linkTitle);
}
inline std::string NoticeHistory(int64_t request, const std::vector<std::string>& entries, bool last = true) {
  // With last false, further frames for the same request are to follow. The count is taken from
  // the entries and so fits them.
  std::string fields = L(3) + B(last) + L(request) + W(entries.size());
  for (const std::string& entry : entries) fields += entry;
  return Notice(13, fields + W(7));
}
inline std::string NoticeFile(int64_t request, int64_t message, int64_t size, bool again,
                              const std::string& part, bool done) {
  return Notice(15, L(request) + B(0) + L(3) + L(message) + L(size) + T("server.PDF") + B(again) + T(part) +
                        B(done) + W(7));
}

// Types 6 and 12 have no place for the request number and are the same for each request.
inline std::vector<std::string> NotificationAnswers(int64_t request) {
  return {
      Notice(1, L(request) + B(2) + T("no")),
      Notice(6, B(1) + L(5) + W(2) + L(1) + L(2) + W(7)),
      Notice(7, L(request) + L(3) + B(1) + T("made")),
      Notice(8, L(3) + L(request) + T("c") + B(1) + I(1) + L(2) + I(3) + W(7)),
      Notice(11, L(3) + L(50) + L(1) + L(request) + D(45'000) + B(1) + T("t") + T("new") + D(1) + D(0) +
                     T("") + L(0) + T("") + T("") + W(7)),
      Notice(12, L(3) + B(1) + L(-1) + W(1) + D(45'000) + I(9) + W(7)),
      NoticeHistory(request, {NoticeEntry(51, 45'000.5, "a"), NoticeEntry(-1, 45'000.5, "b")}),
      NoticeFile(request, 51, 3, false, "abc", true),
  };
}

}  // namespace kestro::test
