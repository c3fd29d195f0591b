/*
 * Builds the text of one error report, writes it to disk, logs it and posts it. The constructor
 * puts the heading into m_lstError, gathers stacks and memory figures in m_lstStackList and counts
 * the failure. HandleRaiseException then appends the state of the program, its connections and the
 * machine, joins m_lstStackList on at the end and sends the result. Two lists are needed because
 * the stack and memory lines are made first yet stand last in the text. Sections only append, so
 * the order of calls is the order of the text, and describing the same object twice would repeat
 * them.
 */
#include "logging/ExceptionReportU.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/SystemInfoU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "logging/StackTextU.h"
#include "platform/Files.h"
#include "platform/Https.h"
#include "platform/Machine.h"

namespace kestro {
namespace {

constexpr int64_t kKilobyte = 1'024;
constexpr int64_t kMegabyte = 1'024 * kKilobyte;
constexpr bool kIs64Bit = sizeof(void*) == 8;

std::string Separator() { return std::string(150, '-'); }
// The description is read as HTML.
std::string Red(std::string_view text) { return Format("<b><span style=\"color:red\">%s</span></b>", text); }

// Takes bytes and shows whole kilobytes, rounded down. lowBelow is in kilobytes too; a figure
// under it turns red, and with the default of 0 no size does.
std::string Kilobytes(int64_t bytes, int64_t lowBelow = 0) {
  const std::string text = Format("%.0n kb", static_cast<double>(bytes / kKilobyte));
  return bytes / kKilobyte < lowBelow ? Red(text) : text;
}

// The elapsed time is counted in days: 36 hours give 1.5, of which the whole part becomes "1 days"
// and the time format is left to show the other 12 hours. The kNever case must return first, since
// it is no point in time to subtract.
std::string AgeText(const TServerConnection& connection) {
  if (connection.ConnectedSince == platform::kNever) return "-";
  using TDays = std::chrono::duration<TDateTime, std::chrono::days::period>;
  const TDateTime elapsed = TDays(platform::BootClock::now() - connection.ConnectedSince).count();
  const std::string time = FormatDateTime(GetFormatSettings().LongTimeFormat, elapsed);
  return elapsed >= 1 ? Format("%d days %s", static_cast<int64_t>(elapsed), time) : time;
}

std::string_view OrDash(std::string_view text) { return text.empty() ? "-" : text; }

void AddStack(std::vector<std::string>& lines, std::string_view title, const TExceptionStackRec& stack) {
  lines.emplace_back(title);
  lines.push_back(
      Format("Lista da pilha, gerada %s, ThreadID %.8x", DateTimeToStr(stack.TimeStamp), stack.ThreadID));
  const bool withFunctions = g_ExceptionThreadId != 0;  // else the session ends, and waits for this
  for (const CodeAddress address : stack.StackList)
    lines.push_back(LocationText(address, true, withFunctions));
}

std::string JoinLines(const std::vector<std::string>& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + "\r\n";
  return text;
}

}  // namespace

// Walks the text from the left. Only "(", "0" or "[" can open an address; other characters are
// copied one at a time. A run of token characters is dropped when it is at least eight long and
// something follows it, so "at 00007FF6A1B2C3D4 in" becomes "at  in", while the short "0" of "0x"
// stays.
std::string StripAddressTokens(std::string_view text) {
  constexpr size_t kShortestAddress = 8;
  constexpr std::string_view kTokenCharacters = "0123456789ABCDEF()[]";
  std::string kept;
  while (!text.empty()) {
    size_t end = 1;
    if (std::string_view("(0[").find(text[0]) != text.npos) {
      end = std::min(text.find_first_not_of(kTokenCharacters), text.size());
      // The exchange removes the run and sets end to 0, so that the two lines below then copy and
      // remove nothing.
      if (end < text.size() && end >= kShortestAddress) text.remove_prefix(std::exchange(end, 0));
    }
    kept += text.substr(0, end);
    text.remove_prefix(end);
  }
  return kept;
}

// m_Params has to be initialized before m_bSilentMode, whose value calls IsUserText; the order of
// the members in the class ensures it. User text is silent from here on even when bSilent is
// false, whereas m_bCreatedSilent keeps what the caller passed, and the statistics go by that.
TExceptionObjectInternal::TExceptionObjectInternal(TExceptionParams params, int32_t nErrorNumber,
                                                   bool bSilent, std::vector<std::string> lstStack)
    : m_Params(std::move(params)),
      m_nErrorNumber(nErrorNumber),
      m_bCreatedSilent(bSilent),
      m_bSilentMode(bSilent || IsUserText()) {
  if (IsUserText()) {
    Add(Format("%s: %s", ExceptionReportKindToStr(m_Params.etType), m_Params.strMsg));
  } else {
    Add("Exception class : " + m_Params.strClass);
    // Must stay the second line of a failure: AddRunTime later appends the instruction bytes to
    // m_lstError[1].
    Add("Exception Msg : " + m_Params.strMsg);
    const auto& thrown = m_Params.LastExceptionStack;
    // The innermost frame of the thrown stack stands for the place of the failure; 0 when no such
    // stack was captured or it is empty.
    const CodeAddress address = thrown && !thrown->StackList.empty() ? thrown->StackList[0] : 0;
    Add(m_Params.strThread.empty() ? Format("Exception Addr: %.16x", address)
                                   : "Thread: " + m_Params.strThread);
  }
  Add(Separator());
  if (!IsUserText()) AddStacks(lstStack);
  // Has to come before SendUsageStatistic, which reads the m_bLowVirtualMem that is set here.
  AddMemory();
  SendUsageStatistic();
}

// Runs while the object is still being constructed, so it may use nothing but m_Params.
bool TExceptionObjectInternal::IsUserText() const {
  return m_Params.etType == TExceptionReportKind::rkFeedback ||
         m_Params.etType == TExceptionReportKind::rkBugReport;
}

void TExceptionObjectInternal::AddStacks(const std::vector<std::string>& lstStack) {
  const auto& [last, current] = std::tie(m_Params.LastExceptionStack, m_Params.CurrentStack);
  const auto isKnown = [](const auto& stack) { return stack && !stack->StackList.empty(); };
  // Judged by the captured stacks alone. Lines handed over in lstStack do not make it "Present".
  ComponentSendStatistic(TStatisticType::stExceptionStack,
                         isKnown(last) || isKnown(current) ? "Present" : "Missing");
  if (!lstStack.empty()) {
    std::ranges::copy(lstStack, std::back_inserter(m_lstStackList));
  } else {
    if (last) AddStack(m_lstStackList, "LAST EXCEPTION STACK:", *last);
    if (last && current) m_lstStackList.push_back(Separator());
    if (current) AddStack(m_lstStackList, "CURRENT STACK:", *current);
  }
  m_lstStackList.push_back(Separator());
}

void TExceptionObjectInternal::AddMemory() {
  constexpr int64_t kLittle = 1'000'000, kSmallMachine = 8'000'000;  // kB
  const platform::MemoryStatus memory = platform::GetMemoryStatus();
  const auto disk = platform::FreeDiskSpace(GetModuleFolder());
  // The share of physical memory in use: 4 GB available of 16 GB gives 100 - 25 = 75. Multiplying
  // before dividing keeps the percentage in whole numbers, and a total of 0 must not reach the
  // division.
  const int64_t load =
      memory.totalPhysical == 0 ? 0 : 100 - 100 * memory.availablePhysical / memory.totalPhysical;
  m_bLowVirtualMem = memory.availableVirtual / kKilobyte < kLittle;

  m_lstStackList.push_back(Separator());
  m_lstStackList.push_back("Free Disk Space        : " +
                           (disk ? Format("%.0n MB", static_cast<double>(*disk / kMegabyte)) : " - "));
  m_lstStackList.push_back(Format("Mem Load          : %d %% ... - Memoria Em Uso (Platform) :  - ", load));
  // Red marks less than 1,000,000 kB available or a machine with less than 8,000,000 kB in all. A
  // full 8 GB is 8,388,608 kB and stays plain.
  const std::string physical =
      Kilobytes(memory.availablePhysical, kLittle) + " / " + Kilobytes(memory.totalPhysical, kSmallMachine);
  const std::string pageFile = Kilobytes(memory.availablePageFile) + " / " + Kilobytes(memory.totalPageFile);
  const std::string virtuals =
      Kilobytes(memory.availableVirtual, kLittle) + " / " + Kilobytes(memory.totalVirtual);
  m_lstStackList.push_back("Mem Fisica Livre / Total  : " + physical + "  - Mem PageFile Livre / Total  : " +
                           pageFile + " - Mem Virtual Livre / Total  : " + virtuals);
}

void TExceptionObjectInternal::SendUsageStatistic() const {
  constexpr size_t kMostCharacters = 255;
  // A report that was not created silently is counted by the place of its faulting instruction, if
  // PlaceText finds one; otherwise the message itself is used.
  std::string message = m_bCreatedSilent ? "" : PlaceText(m_Params.PointerMsg);
  if (message.empty()) message = m_Params.strMsg;
  if (message.find("Access violation") != message.npos) {
    // The last "+" and what follows it go, so that failures differing only in that offset fall
    // together. A "+" at the very start is left, as cutting there would leave nothing.
    if (const size_t plus = message.rfind('+'); plus != message.npos && plus > 0) message.resize(plus);
    message = StripAddressTokens(message);
  }
  // The first case that fits wins: a silent report is never a crash, and low virtual memory takes
  // precedence over a listed process that is running.
  const std::string_view kind =
      m_bCreatedSilent   ? (m_Params.etType == TExceptionReportKind::rkInformation ? "Info" : "Silent")
      : m_bLowVirtualMem ? "Crash LowVirtualMemory"
      : IsListedProcessRunning() ? "Crash Warsaw"
                                 : "Crash";
  ComponentSendStatistic(TStatisticType::stException, kind, m_Params.strClass,
                         TextLeft(message, kMostCharacters));
}

// The description has to be complete before SendError, which takes the text as it stands at that
// moment.
void TExceptionObjectInternal::HandleRaiseException() {
  CreateErrorDescription();
  SendError();
  if (!m_bSilentMode) LogError("TExceptionObjectInternal.HandleRaiseException : Exception not handled");
}

void TExceptionObjectInternal::CreateErrorDescription() {
  AddRunTime();
  AddConnections();
  AddMachine();
  // The whole second list becomes one entry. Trimming removes its last line break, because GetText
  // adds one after each entry.
  Add(std::string(Trim(JoinLines(m_lstStackList))));
  // A file that cannot be written is only logged; the report is still sent afterwards.
  try {
    platform::WriteWholeFile(GetModuleFolder() + "Erro.log", AnsiFromText(GetText()));
  } catch (const std::exception&) {
    LogError("TExceptionObjectInternal.CreateErrorDescription : Não pode salvar arquivo de erro");
  }
}

void TExceptionObjectInternal::AddRunTime() {
  if (!IsUserText()) {
    Add((m_bSilentMode ? "SILENT MODE - Error Number : " : "!WARNING! - NOT SILENT MODE - Error Number : ") +
        std::to_string(m_nErrorNumber));
    // Index 1 is the message line that the constructor added, which exists in this form only for
    // failures, not for user text.
    if (!m_bSilentMode) AppendInstructionBytes(m_lstError[1]);
    Add(Separator());
  }
  std::string version = GetProgramVersion();
  if (version == "6.0.0.0") version = "<b><span style=\"color:darkblue\">" + version + "</span></b>";
  const TKestroLanguage language = TTranslator::CurrentLanguage();
  const std::string code = UpperCase(LanguageToCode(language));
  Add(Format("Info            : %s (Classic) - %s - %s", version,
             language == TKestroLanguage::PT_BR ? code : "<b>" + code + "</b>",
             kIs64Bit ? "64 bits" : Red("32 bits")));
  Add("Prog Path       : " + GetModuleFolder() + " ");
  Add("Run Path        : " + platform::HostExecutableFolder() + " ");
  Add(Format("Warsaw          : %s - Protection active",
             IsListedProcessRunning() ? "<span style=\"color:red\">Installed</span>" : "Not installed"));
  const std::string isNew = IsNewInstallation() ? Red("True") : "False";
  Add(Format("LoginInfos      : FirstLogin=%s FreshInstall=%s ImportedConfig=False", isNew, isNew));
  Add(Format("Janelas: 0 - GDI Objects: 0 - User Objects: 0 ShowAfter:%s", BoolToText(g_bShowIntraAfter)));
  Add(Separator());
}

void TExceptionObjectInternal::AddConnections() {
  Add("Tempo : - > Application Running");
  for (const TServerConnection& connection : GetLumeranConnections()) {
    Add(Format("Tempo : %s - Servidor : %s (%s) > LumeranProxy ( 18 )", AgeText(connection),
               OrDash(connection.strServerAddress), connection.strClientText));
  }
  const TServerConnection krell = GetKrellConnection(), info = GetInfoConnection();
  Add(Format("Tempo : %s - Servidor : %s > KrellProxy ( 34 )", AgeText(krell),
             OrDash(krell.strServerAddress)));
  Add(Format("Tempo : %s - Servidor : %s > InfoProxy ( 18 )", AgeText(info), info.strServerAddress));
  Add(Separator());
}

void TExceptionObjectInternal::AddMachine() {
  const platform::OperatingSystem system = platform::GetOperatingSystem();
  const platform::Processor processor = platform::GetProcessor();
  Add(Format("Sistema    : %s %s [%s Bits], Version: %d.%d, Build: %x, Service Pack: , Release:  ",
             system.name, system.edition, kIs64Bit ? "64" : "32", system.major, system.minor, system.build));
  // The same build number as in the line above, there in hexadecimal: 22631 appears as 5867 first
  // and as 22631 here.
  Add(Format("Build      :%d", system.build));
  Add(Format("Processador: %s, %s, %d MHz %s", processor.vendor, processor.name,
             static_cast<int64_t>(processor.megahertz), processor.hasMmx ? "MMX" : ""));
  const std::vector<platform::VideoController> videos = platform::GetVideoControllers();
  // Controllers without a picture report a width of 0. The first one with a width is taken as the
  // monitor; if there is none, the line reads 0x0.
  const auto screen = std::ranges::find_if(videos, [](const auto& video) { return video.width != 0; });
  Add(Format("Monitor    : %dx%d pixels, 32 bpp", screen != videos.end() ? screen->width : 0,
             screen != videos.end() ? screen->height : 0));
  Add(Separator());
}

std::string TExceptionObjectInternal::GetText() const { return JoinLines(m_lstError); }

void TExceptionObjectInternal::SendError() const {
  const std::string text = GetText();
  const std::string silent = m_bSilentMode ? "1" : "0";
  // Logged before the host is looked up, so the report reaches the log even when nothing is
  // posted.
  LogError("Exception:  Version=" + GetProgramVersion() + " SilentMode=" + silent + "\r\n" + text + "\r\n");
  const std::string host = RegReadStringPath(RegistryPaths().strPreferencesKey, "ErrorReportHost", "");
  if (host.empty()) return;
  // The text holds line breaks, "&" and "=", which would break up the form fields if they were not
  // percent-encoded.
  const std::string body = "strVersion=" + platform::PercentEncode(GetProgramVersion()) +
                           "&str_error=" + platform::PercentEncode(text) + "&bSilentMode=" + silent +
                           "&nErrorType=" + std::to_string(static_cast<int>(m_Params.etType));
  // Nothing waits for the outcome: the answer is dropped, and a failed post is not repeated from
  // here.
  platform::StartHttps({.url = "https://" + host + "/software/error/",
                        .body = body,
                        .userAgent = "Brevanti/2024 (kestro/5)",
                        .proxy = ReadHttpProxySettings(host)},
                       [](const platform::HttpsAnswer&) {});
}

}  // namespace kestro
