/*
 * Describes a fault of the running program and appends the description to daily log files.
 * StartFunctionPatcher does what allocates or reads settings and leaves the results in g_Prepared;
 * only then does it register WriteFault. At a fault, WriteFault builds the text in the fixed
 * buffers g_Text and g_Path, which all the writers share, so each one clears g_Text and finishes
 * its file before the next begins. A stack overflow gets a second file and a mark that the next
 * start turns into a setting.
 */
#include "logging/FunctionPatcher.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <string>
#include <string_view>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Clock.h"
#include "platform/Faults.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using platform::CodeAddress;
using platform::FaultKind;

constexpr std::string_view kEnd = "###########################################\r\n";

// Builds a text in memory of its own; formatting numbers and texts into it allocates nothing. What does not
// fit is cut.
class TFaultText final {
 public:
  template <class... Arguments>
  void Add(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    // One byte is held back for the zero that Path writes.
    const size_t space = m_Text.size() - 1 - m_nLength;
    const auto result =
        fmt::format_to_n(m_Text.data() + m_nLength, space, format, std::forward<Arguments>(arguments)...);
    // format_to_n returns the length the whole text would have had. With 10 characters free and 16
    // wanted, the length must grow by 10 only.
    m_nLength += std::min(space, result.size);
  }
  std::string_view View() const { return {m_Text.data(), m_nLength}; }
  const char* Path() {
    m_Text[m_nLength] = 0;
    return m_Text.data();
  }
  void Clear() { m_nLength = 0; }

 private:
  std::array<char, 8'192> m_Text{};
  size_t m_nLength = 0;
};

struct TFaultName {
  FaultKind kind;
  uint32_t code;
  std::string_view text;
};
// WriteReport dereferences the result of its search in this table, so a new FaultKind needs a row
// of its own here; "Other" is not a fallback for kinds that are absent.
constexpr TFaultName kNames[] = {
    {FaultKind::ReadingMemory, 0xC0000005, "Access violation reading location="},
    {FaultKind::WritingMemory, 0xC0000005, "Access violation writing location="},
    {FaultKind::ExecutingMemory, 0xC0000005, "Access violation executing location="},
    {FaultKind::StackOverflow, 0xC00000FD, "Stack overflow at address="},
    {FaultKind::PageError, 0xC0000006, "Page error at address="},
    {FaultKind::Misalignment, 0x80000002, "Datatype misalignment at address="},
    {FaultKind::IllegalInstruction, 0xC000001D, "Illegal instruction at address="},
    {FaultKind::IntegerDivideByZero, 0xC0000094, "Integer divide by zero at address="},
    {FaultKind::IntegerOverflow, 0xC0000095, "Integer overflow at address="},
    {FaultKind::FloatDivideByZero, 0xC000008E, "Float division by zero at address="},
    {FaultKind::FloatOverflow, 0xC0000091, "Float overflow at address="},
    {FaultKind::FloatUnderflow, 0xC0000093, "Float underflow at address="},
    {FaultKind::FloatInexactResult, 0xC000008F, "Float inexact result at address="},
    {FaultKind::FloatInvalidOperation, 0xC0000090, "Float invalid operand at address="},
    {FaultKind::Breakpoint, 0x80000003, "Breakpoint at address="},
    {FaultKind::SingleStep, 0x80000004, "Single step at address="},
    {FaultKind::Other, 0x40000015, "Unknown exception at address="},
};

// Made ready before there is a fault: finding them out allocates.
struct TPreparation {
  std::array<char, 4'096> Folder, OverflowMark;
  int64_t nLocalOffset;  // ms to add to universal time; an hour off once the clocks change
};
// Starts as all zeros. StartFunctionPatcher copies its texts in without a terminator and relies on
// these zeros to end them.
constinit TPreparation g_Prepared{};

constinit TFaultText g_Path, g_Text;  // one fault is described at a time
constinit int64_t g_nLastOverflow = 0;

platform::CalendarTime LocalTime() {
  return platform::CalendarFromMilliseconds(platform::UnixMilliseconds() + g_Prepared.nLocalOffset);
}

// Writes what g_Text holds at this moment. The padded date gives names such as
// "LogExceptionReport_2024_03_07.log", the form that DateInLogName can read when logs are packed.
void AppendTo(std::string_view radical) {
  const platform::CalendarTime now = LocalTime();
  g_Path.Clear();
  g_Path.Add("{}{}{:04}_{:02}_{:02}.log", g_Prepared.Folder.data(), radical, now.wYear, now.wMonth, now.wDay);
  platform::AppendFromSignalHandler(g_Path.Path(), g_Text.View());
}

void WriteReport(const platform::Fault& fault) {
  const auto& name = *std::ranges::find(kNames, fault.kind, &TFaultName::kind);
  // The innermost frame is taken as the address of the fault, or 0 when there is no stack.
  const CodeAddress address = fault.stack.empty() ? 0 : fault.stack[0];
  const platform::CalendarTime now = LocalTime();
  g_Text.Clear();
  g_Text.Add("ExceptionCode={:X}\r\nExceptionFlags=0\r\nAddress={:016X}\r\n", name.code, address);
  g_Text.Add("Datetime={:04}/{:02}/{:02} {:02}:{:02}:{:02}.{:03}\r\n", now.wYear, now.wMonth, now.wDay,
             now.wHour, now.wMinute, now.wSecond, now.wMilliseconds);
  g_Text.Add("CurrentThread={}\r\n{}{:016X}\r\n", fault.thread, name.text, address);
  g_Text.Add("LibraryBase={:016X}\r\n", platform::OwnBase());  // turns the addresses into places in its file
  // Each frame takes 18 characters of the 8,191 available. Some 440 frames would fill the buffer,
  // and the registers, which come last, would be cut.
  for (const CodeAddress frame : fault.stack) g_Text.Add("{:016X}\r\n", frame);
  g_Text.Add("{}", kEnd);
  for (const auto& [label, value] : fault.registers) {
    g_Text.Add("{}={:0{}X}\r\n", label, value, label == "EFlags" ? 8 : 16);
  }
  AppendTo("LogExceptionReport_");
}

// The start-up sequence sends this file at the next start. It looks for it when the settings say so; these
// are out of reach here, and a mark stands in for them until then.
void WriteOverflow(const platform::Fault& fault) {
  constexpr int64_t kQuietTime = 300'000'000'000;
  const int64_t now = HighResNowNs();
  // At most one overflow is written in five minutes, counted from the last one written. 0 means
  // that there was none yet.
  if (g_nLastOverflow != 0 && now - g_nLastOverflow <= kQuietTime) return;
  g_nLastOverflow = now;
  g_Text.Clear();
  g_Text.Add("StackOverflow " KESTRO_VERSION "{}\r\n", sizeof(void*) == 8 ? " 64 Bits" : "");
  // Addresses are decimal in this file, unlike the hexadecimal ones of the exception report.
  for (const CodeAddress frame : fault.stack) g_Text.Add("{}\r\n", frame);
  g_Text.Add("{}", kEnd);
  AppendTo("LogStackOverflow_");
  platform::AppendFromSignalHandler(g_Prepared.OverflowMark.data(), "1");
}

void WriteFault(const platform::Fault& fault) {
  // The general report is on disk before WriteOverflow clears and reuses the shared text.
  WriteReport(fault);
  if (fault.kind == FaultKind::StackOverflow) WriteOverflow(fault);
}

}  // namespace

void StartFunctionPatcher() {
  const std::string folder = GetModuleFolder() + "Logs/";
  const std::string mark = folder + "StackOverflow";
  // Comes before the check of "CrashReports", so a mark from an earlier run is still passed on
  // when reports have since been switched off.
  if (platform::DeleteFile(mark)) RegWriteBool(RegistryPaths().strMainFormKey, "StackOverflow", true);

  const bool isWanted = RegReadBoolDefault(RegistryPaths().strPreferencesKey, "CrashReports", true);
  // The mark is the longer of the two paths. Requiring it to be shorter than its array leaves a
  // closing zero for both.
  if (!isWanted || mark.size() >= g_Prepared.OverflowMark.size() || !platform::CreateFolders(folder)) return;
  folder.copy(g_Prepared.Folder.data(), folder.size());
  mark.copy(g_Prepared.OverflowMark.data(), mark.size());
  // Seconds to milliseconds: three hours behind universal time is -10,800 s, kept as -10,800,000.
  g_Prepared.nLocalOffset =
      int64_t{1'000} * platform::LocalOffsetSeconds(platform::UnixMilliseconds() / 1'000);
  // Must be last, because a fault may call WriteFault at once and that reads g_Prepared.
  platform::WatchFaults(&WriteFault);
}

void StopFunctionPatcher() { platform::StopWatchingFaults(); }

}  // namespace kestro
