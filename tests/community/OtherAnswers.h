/*
 * Builds sample frames of three further services for tests that play the server. Each service has
 * a small builder that sets its kind and puts its leading fields first, and others for the records
 * nested inside. The three functions that return lists put one request number into their frames.
 * Several samples carry a longer or an unknown record, so that the decoders also meet data that
 * goes beyond the fields they know.
 */
#pragma once

#include <string>
#include <vector>

#include "WireBytes.h"

// What the strategy store, the alarms and the assistant send, one frame of each type, as answers to the
// request with that number.
namespace kestro::test {

inline std::string Store(int type, const std::string& fields) { return Frame(31, B(type) + fields); }

// The tail goes inside the entry, so an entry can be longer than the plain one while the list
// around it keeps its form.
inline std::string SearchEntry(int64_t id, const std::string& tail = "") {
  return Entry(L(id) + L(2) + L(3) + T("strategy") + T("plan") + T("short") + B(1) + B(0) + B(0) + B(1) +
               B(0) + B(1) + B(1) + B(0) + D(1.5) + D(2) + D(3) + B(4) + I(5) + I(6) + tail);
}
inline std::string Media(int64_t request, int version, bool waiting, int64_t size, const std::string& name,
                         const std::string& part, bool last) {
  // The 42 is the number DamagedFramesTest asks for in its media and contract requests.
  return Store(4,
               B(version) + L(request) + L(42) + B(1) + B(waiting) + L(size) + T(name) + T(part) + B(last));
}
inline std::vector<std::string> StoreAnswers(int64_t request) {
  return {
      Store(1, B(0) + L(request) + B(1) + T("Unknown user") + B(1)),
      Store(2, B(0) + L(request) + B(1) + W(2) + B(3) + Entry("any") + Entry("")),
      Store(3, B(0) + L(request) + B(1) + L(42) + T("made") + B(0)),
      Media(request, 1, false, 3, "cover.png", "abc", true),
      Store(5, B(0) + L(request) + B(1) + B(0) + W(1) + Entry("any")),
      Store(6, B(0) + L(request) + B(1) + W(2) + SearchEntry(1) + SearchEntry(2, L(9) + T("url") + B(1))),
      Store(7, B(0) + L(request) + L(42) + T("contract") + B(1)),
      Store(8, B(0) + B(1) + L(request) + L(42) + W(1) + Entry(T("a.png") + T("url"))),
      Store(14, B(0) + L(request)),
  };
}

// Here the type comes after the request number and not first in the body as with the other
// services. The number has 32 bits, and -1 stays -1.
inline std::string Alarm(int type, int64_t request, const std::string& fields) {
  return Frame(26, B(9) + I(static_cast<int32_t>(request)) + B(type) + fields);
}
inline std::string UserAlarms(int64_t request, const std::vector<std::string>& alarms) {
  // The count is one byte, so a list can hold at most 255 alarms. Each alarm has a length of its
  // own in front, by which one of an unknown kind can be passed over.
  std::string fields = B(static_cast<int>(alarms.size()));
  for (const std::string& alarm : alarms) fields += T(alarm);
  return Alarm(6, request, fields);
}
// Stands right after the number and the kind in each of the three alarm records below.
inline std::string CommonBlock() { return B(1) + T("msg") + T("snd") + I(255) + B(1) + I(-1) + W(1) + L(77); }
inline std::string PriceAlarm(int64_t id, bool last) {
  return L(id) + B(0) + CommonBlock() + T("PETR4") + B('B') + D(9) + D(30.5) + T("") + D(0.5) + B(last) +
         D(1) + D(2);
}
inline std::string LineAlarm(int64_t id, bool last) {
  // The 40 bytes have no length in front, so a reader has to know their size.
  return L(id) + B(5) + CommonBlock() + T("PETR4") + B('B') + D(9) + D(30.5) + T("") + D(0.5) + D(1) + D(2) +
         B(3) + B(1) + std::string(40, 'l') + B(1) + I(5) + I(6) + B(1) + I(7) + I(8) + B(last) + D(1) + D(2);
}
inline std::string TimeAlarm(int64_t id, bool last) {
  // The text at the end stands for fields added later, behind those of this kind.
  return L(id) + B(6) + CommonBlock() + D(0.5) + B(1) + B(last) + "newer";
}
// The list of type 6 has an alarm of the unknown kind 7 between known ones, and only its final
// alarm is marked as the last.
inline std::vector<std::string> AlarmAnswers(int64_t request) {
  return {
      Alarm(1, request,
            L(5) + B('B') + T("PETR4") + D(30.5) + D(1) + B(0) + B(1) + D(2) + T("msg") + B(1) + T("snd") +
                I(3) + B(0) + I(-1) + D(1) + D(2) + B(1) + std::string(40, 'x') + B(0) + B(1) + I(5) + I(6) +
                B(1) + L(77) + B(0) + I(1) + I(2)),
      Alarm(2, request, L(5) + B(0) + I(10) + I(9) + T("")),
      Alarm(3, request, L(5) + B(1) + T("PETR4") + D(1) + D(2) + D(3) + D(4)),
      Alarm(4, request,
            L(5) + D(0.5) + B(1) + B(6) + B(1) + T("msg") + B(1) + T("snd") + I(3) + B(0) + I(0) + B(1) +
                L(77)),
      Alarm(5, request, L(5) + B(6) + D(0.5) + B(1)),
      UserAlarms(request,
                 {PriceAlarm(1, false), L(9) + B(7) + "unknown", LineAlarm(2, false), TimeAlarm(3, true)}),
      Alarm(7, request, I(123)),
  };
}

inline std::string Assistant(int kind, const std::string& fields) { return Frame(46, B(kind) + fields); }
// The text has a length of one byte and ends in a lone \xE9, which is not valid UTF-8. The I(4)
// stands where the closing frame in DamagedFramesTest has its MessageID.
inline std::string AnswerHead(int64_t request) { return B(1) + L(request) + I(4) + B(2) + "s\xE9" + B(3); }
inline std::string AnswerText(const std::string& output) {
  return B(1) + B(0) + B(2) + T(output) + W(1) + T("stripped") + W(1) + T("l") + T("o") + T("p") + T("e");
}
// Without params the action carries a count of zero in their place.
inline std::string Action(const std::string& value, const std::string& params = W(0)) {
  return Entry(B(7) + B(5) + value + params + W(0));
}
inline std::vector<std::string> AssistantAnswers(int64_t request) {
  // Five parameters, each with another byte behind its number and a value of another form: pairs,
  // nested lists, an object, a plain list and numbers. The first has additional bytes at the end
  // of its entry.
  const std::string params =
      W(5) + Entry(W(1) + B(9) + W(2) + B(2) + "P1" + B('B') + B(2) + "P2" + B('B') + "newer") +
      Entry(W(60) + B(11) + T(R"([[[["a"]],"=",[["b"]]],[]])")) + Entry(W(66) + B(10) + T(R"({"a":1})")) +
      Entry(W(41) + B(12) + T("[1]")) + Entry(W(5) + B(13) + B(1) + I(5) + I(0));
  return {
      Assistant(0, AnswerHead(request) + AnswerText("out") + B(1) + W(2) + Action(B(0) + L(7), params) +
                       Action(B(6) + W(2) + T("a") + T("b"))),
      Assistant(1, AnswerHead(request) + B(0) + B(1)),
  };
}

}  // namespace kestro::test
