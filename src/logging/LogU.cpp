/*
 * Turns the loggers' calls into tagged lines and hands them to PostLogLine, for the desktop log or
 * the messages log. Fixed tags are checked while compiling; those of services and measurements are
 * put together at run time from the two tables, and both kinds are padded to the same width. A
 * service missing from the table gets no line, except that connections of the Unknown one have a
 * tag of their own. Loggers that add times to the text first ask whether a writer runs.
 */
#include "logging/LogU.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <optional>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/EventWriterU.h"

namespace kestro {
namespace {

// A tag of the wrong width does not compile. The array's size counts the closing zero:
// "#Log#Analise" has 12 characters and takes 5 blanks, which makes 17, and 18 with the zero. A
// view is enough, since literals live as long as the program.
struct Tag {
  template <size_t size>
  consteval Tag(const char (&characters)[size]) : text(characters) {  // NOLINT(google-explicit-constructor)
    static_assert(size == kLogTagLength + 1);
  }
  std::string_view text;
};

// Takes the text by value, so that the function from LogRoteamentoLater can be moved on without a
// copy.
template <class Text>
void Log(Tag tag, Text text) {
  PostLogLine(g_DesktopLog, tag.text, std::move(text));
}

bool IsQuiet() { return GetRunModeSettings().bQuietLog; }

// A client index stands right behind the name; one of several digits makes the tag longer.
std::string MakeTag(std::string_view kind, std::string_view name, std::optional<int32_t> clientIndex = {}) {
  std::string tag = fmt::format("#{}#{}", kind, name);
  // Counted before the index goes in, with one place kept for it: "#Con#Replay" has 11 characters,
  // so of 17 there remain 5, and client 2 gives "#Con#Replay2" with 5 blanks. Kind and name must
  // leave that room, for the subtraction is unsigned and would wrap to a huge count.
  const size_t blanks = kLogTagLength - tag.size() - (clientIndex ? 1 : 0);
  if (clientIndex) tag += std::to_string(*clientIndex);
  return tag.append(blanks, ' ');
}

struct TService {
  BrevantiServiceType id;
  PerformanceLogType performance;
  std::string_view name;
  bool hasIndex;  // there are several clients of this service
};

// Searched by service and by performance type, so the order of the rows is free. Unknown has no
// row, and FindService gives null for it.
constexpr TService kServices[] = {
    {BrevantiServiceType::Lumeran, PerformanceLogType::pltLumeran, "Lumeran", true},
    {BrevantiServiceType::Replay, PerformanceLogType::pltLumeranReplay, "Replay", true},
    {BrevantiServiceType::Krell, PerformanceLogType::pltKrell, "Krell", false},
    {BrevantiServiceType::Info, PerformanceLogType::pltInfo, "Info", false},
};

// By the ordinals of PerformanceLogType.
constexpr std::string_view kPerformanceNames[] = {
    "Lumeran", "Krell",   "Info",   "Calc",   "Main",      "Roteamento", "Checksum", "Files",
    "Chat",    "Threads", "Notify", "Replay", "LumeranRT", "Unknown",    "Unmapped", "Exception",
};

const TService* FindService(BrevantiServiceType id) {
  const auto* service = std::ranges::find(kServices, id, &TService::id);
  return service == std::end(kServices) ? nullptr : service;
}

std::string ServiceTag(std::string_view kind, const TService& service, int32_t clientIndex) {
  return MakeTag(kind, service.name, service.hasIndex ? std::optional(clientIndex) : std::nullopt);
}

// The service table comes first, because its names may carry a client index. Other types go by
// their ordinal: pltKestro is 4 and becomes "#Per#Main" with its blanks. An ordinal past the end
// of the names gives "Unmapped" instead of a read outside the table.
std::string PerformanceTag(PerformanceLogType type, int32_t clientIndex) {
  const auto* service = std::ranges::find(kServices, type, &TService::performance);
  if (service != std::end(kServices)) return ServiceTag("Per", *service, clientIndex);
  const auto ordinal = static_cast<size_t>(type);
  return MakeTag("Per", ordinal < std::size(kPerformanceNames) ? kPerformanceNames[ordinal] : "Unmapped");
}

constexpr int64_t kHalfSecond = 500'000'000;
constexpr int64_t kSecond = 1'000'000'000;

}  // namespace

void LogAnalise(std::string_view text) {
  if (!IsQuiet()) Log("#Log#Analise     ", text);
}
void LogAlgoritmos(std::string_view text) {
  if (!IsQuiet()) Log("#Log#Algoritmos  ", text);
}
void LogRotOptional(std::string_view text) {
  // Read anew at each call, as the flag may change while other threads log.
  if (g_bLogRotOptional) Log("#Log#RotOptional ", text);
}
void LogProfile(std::string_view text) { Log("#Log#Profile     ", text); }
void LogChat(std::string_view text) { Log("#Log#Chat        ", text); }
void LogStgStore(std::string_view text) { Log("#Log#StgStore    ", text); }
void LogNotify(std::string_view text) { Log("#Log#Notify      ", text); }
void LogRTD(std::string_view text) { Log("#Log#RTD         ", text); }
constexpr Tag kRoteamento = "#Log#Roteamento  ";
void LogRoteamento(std::string_view text) { Log(kRoteamento, text); }
void LogRoteamentoLater(std::function<std::string()> text) { Log(kRoteamento, std::move(text)); }
void LogKestro(std::string_view text) { Log("#Log#Kestro      ", text); }
void LogCalc(std::string_view text) { Log("#Log#Calc        ", text); }
void LogDLL(std::string_view text) { Log("#Log#DLL         ", text); }
void LogUpdater(std::string_view text) { Log("#Log#Updater     ", text); }
void LogApi(std::string_view text) { Log("#Log#Api         ", text); }
void LogWarning(std::string_view text) { Log("#Log#Warning     ", text); }
void LogError(std::string_view text) { Log("#Log#Error       ", text); }
void LogActivity(std::string_view text) { Log("#Log#Activity    ", text); }
void LogTest(std::string_view text) { Log("#Log#Test        ", text); }

void WriteDesktopLog(std::string_view text) { PostLogLine(g_DesktopLog, "", text); }
void WriteMessagesLog(std::string_view text) { PostLogLine(g_MessagesLog, "", text); }

void LogServiceError(std::string_view text, BrevantiServiceType service) {
  // The tag leaves out the client, even for services that have several.
  if (const TService* found = FindService(service)) {
    PostLogLine(g_DesktopLog, MakeTag("Error", found->name), text);
  }
}

void LogConnection(std::string_view text, BrevantiServiceType service, int32_t clientIndex) {
  // Asked first: the table has no row for it, so the line would be dropped below.
  if (service == BrevantiServiceType::Unknown) {
    Log("#Con#Unknown     ", text);
  } else if (const TService* found = FindService(service)) {
    PostLogLine(g_DesktopLog, ServiceTag("Con", *found, clientIndex), text);
  }
}

void LogPerformance(std::string_view text, int64_t elapsed, PerformanceLogType type, bool aggregated,
                    int32_t clientIndex) {
  // Spares the copy and the formatting below when nobody would take the line.
  if (!g_DesktopLog.HasWriter()) return;
  std::string body(text);
  // With 0 the text stays as it is. Otherwise "Load\r\nDetails" gets its time right behind "Load";
  // without a line break find gives npos, which min turns into the end of the text.
  if (elapsed != 0) {
    // The time ends the first line.
    body.insert(std::min(body.find("\r\n"), body.size()),
                (text.ends_with(" |") ? "" : " |") +
                    TimeSuffix(elapsed, kHalfSecond, aggregated ? " (AGGREGATED)" : " (EXCEEDED)"));
  }
  PostLogLine(g_DesktopLog, PerformanceTag(type, clientIndex), body);
}

void LogServerPerformance(std::string_view text, int64_t responseTime, int64_t creationTime,
                          BrevantiServiceType service, int32_t clientIndex) {
  if (!g_DesktopLog.HasWriter()) return;
  // Both times are written as they are, with no limit and no mark such as " (EXCEEDED)".
  if (const TService* found = FindService(service)) {
    PostLogLine(g_DesktopLog, ServiceTag("Per", *found, clientIndex),
                fmt::format("{} | ResponseTime={} CreationTime={}", text, MicrosecondsText(responseTime),
                            MicrosecondsText(creationTime)));
  }
}

void LogServerDownload(std::string_view text, int64_t elapsed) {
  if (!g_DesktopLog.HasWriter()) return;
  Log("#Serv#Download   ", std::string(text) + TimeSuffix(elapsed, kHalfSecond, " (DOWNLOAD DELAY)"));
}

void LogServerDelay(std::string_view text, int64_t delay) {
  if (!g_DesktopLog.HasWriter()) return;
  Log("#Serv#Delay      ", std::string(text) + TimeSuffix(delay, kSecond, " (SERVER DELAY)"));
}

// A service without a row counts as pltUnknown.
PerformanceLogType ServiceToPerformanceLogType(BrevantiServiceType service) {
  const TService* found = FindService(service);
  return found ? found->performance : PerformanceLogType::pltUnknown;
}

std::string BoolToText(bool value) { return value ? "True" : "False"; }

std::string DescribeObject(TSender object) { return std::string(ClassName(object)); }

}  // namespace kestro
