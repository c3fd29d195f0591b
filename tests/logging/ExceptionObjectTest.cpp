/*
 * Raises errors in several ways and checks where their reports arrive: in the log, in the saved
 * file Erro.log and in a request to a local test server. The fixture starts the logs and then the
 * reporting thread, and LogLines ends them in the reverse order, so tests call it once they have
 * nothing more to report. Two tests build a TExceptionObjectInternal themselves and read its text
 * without that thread. The last tests need no fixture and cover how messages with addresses are
 * extended or shortened.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/EventWriterU.h"
#include "logging/ExceptionObjectThreadU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/ExceptionReportU.h"
#include "logging/LogFiles.h"
#include "logging/LogStartU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "platform/Https.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using standin::Certificate;
using test::WaitFor;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ExceptionObjectTest : public testing::Test {
 protected:
  void SetUp() override {
    InitializeLogs();
    CreateExceptionObjectThread();
  }
  void TearDown() override { platform::StopHttps(0ms); }

  // Ends the reporting and returns the lines of the log that begin so.
  static std::vector<std::string> LogLines(std::string_view beginning) {
    // Reporting ends before the logs do, so that what it still has to log gets written. A test may
    // have ended it already, so this call must also work a second time.
    FreeExceptionObjectThread();
    FinalizeLogs();
    const std::string path =
        GetModuleFolder() + "Logs/LogDesktop_" + LogDateText(UnsyncServerTimeMarker()) + ".log";
    std::vector<std::string> lines = test::LogTexts(path);
    // Searches within the line rather than at its start, and drops what lacks the error tag
    // directly followed by the wanted beginning.
    std::erase_if(lines, [&](const std::string& line) {
      return line.find("#Log#Error       " + std::string(beginning)) == line.npos;
    });
    return lines;
  }
  static std::string SavedReport() {
    return TextFromAnsi(platform::ReadWholeFile(GetModuleFolder() + "Erro.log"));
  }
};

// Kept out of line so that its name shows in the stack of the exception it throws.
[[noreturn]] __attribute__((noinline)) void Fail() { throw std::runtime_error("no connection"); }

TEST_F(ExceptionObjectTest, OfAFloodTenReportsASecondPassAndTheFirstHasItsStacks) {
  for (int i = 0; i < 20; ++i) {
    try {
      Fail();
    } catch (const std::exception& error) {
      TExceptionObject::SilentException(this, Format("Test : %d Error=%s", i, error.what()));
    }
  }
  // The report is saved by another thread, so the file may not exist yet when the loop ends.
  ASSERT_TRUE(WaitFor([] { return std::filesystem::exists(GetModuleFolder() + "Erro.log"); }));
  const std::vector<std::string> lines = LogLines("TExceptionObjectInternal.SilentException : bSend=");
  // The 20 errors come in quick succession, and only ten of them reach the log. The tenth, number
  // 9, is logged but no longer sent.
  ASSERT_EQ(lines.size(), 10u);
  EXPECT_THAT(lines[0], HasSubstr("bSend=True Test : 0 Error=no connection | ["));
  EXPECT_THAT(lines[9], HasSubstr("bSend=False Test : 9 Error=no connection | ["));

  // Read only after LogLines has ended the reporting thread, which could otherwise still be
  // writing the file.
  const std::string report = SavedReport();
  EXPECT_THAT(report,
              StartsWith("Exception class : Exception\r\nException Msg : Test : 0 Error=no connection"));
  // The first section shows where the exception was thrown, so it names Fail although that call is
  // already over. The second shows where SilentException was called, which is in the test itself.
  const size_t last = report.find("LAST EXCEPTION STACK:"), current = report.find("CURRENT STACK:");
  ASSERT_NE(last, report.npos);
  ASSERT_NE(current, report.npos);
  EXPECT_THAT(report.substr(last, current - last), HasSubstr("] kestro::Fail ("));
  EXPECT_THAT(report.substr(current), HasSubstr("] kestro::ExceptionObjectTest"));
  EXPECT_THAT(report, HasSubstr("\r\nSILENT MODE - Error Number : 1\r\n"));
  EXPECT_THAT(report, HasSubstr("\r\nFree Disk Space        : "));
}

TEST_F(ExceptionObjectTest, HoldsUnderFireFromThreadsThatAlsoPostAndLog) {
  constexpr int kThreads = 8, kEach = 2'000;
  platform::Thread receiver("Receiver", platform::RunMessageLoop);
  // The threads post 16,000 messages to a queue limited to ten, so posting may find it full while
  // errors are being reported and logged.
  receiver.SetQueueLimit(10);
  receiver.Start();
  const int64_t start = HighResNowNs();
  {
    // Leaving this scope joins the threads, so the time below covers all their reports.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] {
        for (int i = 0; i < kEach; ++i) {
          SilentExceptionText("Fire");
          SafePostThreadMessage(receiver.Id(), WM_CLOCK);
          LogError("Noise");
        }
      });
    }
  }
  // Rounded down, hence the + 1 below: after 2.7 seconds this is 2, and three seconds with ten
  // lines each allow 30.
  const int64_t seconds = (HighResNowNs() - start) / 1'000'000'000;
  const size_t lines = LogLines("TExceptionObjectInternal.SilentException : bSend=").size();
  EXPECT_GE(lines, 10u);
  EXPECT_LE(lines, static_cast<size_t>(10 * (seconds + 1)));
}

TEST_F(ExceptionObjectTest, ReportsThatFindNoThreadReachTheLog) {
  FreeExceptionObjectThread();
  // With no thread to take it, the report is still logged, but as not sent.
  SilentExceptionText("Early");
  EXPECT_THAT(LogLines("TExceptionObjectInternal.SilentException"), Contains(HasSubstr("bSend=False Early")));
}

TEST_F(ExceptionObjectTest, WhatEscapesFromAThreadIsReportedAsUnhandled) {
  // The two failures follow each other closely, so the interval lets only the first be sent, while
  // both are logged.
  for (int i = 0; i < 2; ++i) test::RunOnThread(Fail, true);
  ASSERT_TRUE(WaitFor([] { return std::filesystem::exists(GetModuleFolder() + "Erro.log"); }));
  EXPECT_THAT(LogLines("TExceptionObject.ExceptionThreadHandler : "),
              ElementsAre(HasSubstr("SendByInterval=True Error=no connection"),
                          HasSubstr("SendByInterval=False Error=no connection")));
  const std::string report = SavedReport();
  // Unlike a silent report, this one names the real class of the exception and has no section for
  // the current stack, as the checks below require.
  EXPECT_THAT(report,
              StartsWith("Exception class : runtime_error\r\nException Msg : no connection\r\nThread: "));
  EXPECT_THAT(report, HasSubstr("!WARNING! - NOT SILENT MODE - Error Number : 1"));
  EXPECT_THAT(report, HasSubstr("kestro::Fail"));
  EXPECT_THAT(report, Not(HasSubstr("CURRENT STACK:")));
}

// The session's end waits for its last reports.
TEST_F(ExceptionObjectTest, AtTheEndReportsHaveBareAddresses) {
  // Once the reporting has ended, frames are no longer given by function name but as the program's
  // file name and an offset, such as (program+0x1a2b).
  FreeExceptionObjectThread();
  TExceptionParams params{.strMsg = "Last"};
  try {
    Fail();
  } catch (const std::exception&) {
    // Taken inside the handler, while the exception is still the current one.
    params.LastExceptionStack = CaptureLastExceptionStack();
  }
  TExceptionObjectInternal report(std::move(params), 1, true);
  report.CreateErrorDescription();
  EXPECT_THAT(
      report.GetText(),
      HasSubstr("] (" + std::filesystem::path(platform::HostExecutable()).filename().string() + "+0x"));
  EXPECT_THAT(report.GetText(), Not(HasSubstr("kestro::Fail")));
}

// A connection is older than what its server has told of the time.
TEST_F(ExceptionObjectTest, TellsTheAgeOfConnectionsWhateverTimeItIsAtTheServer) {
  SetKrellServer("10.0.0.1");
  // Sets the server's clock far ahead of the local one. The age must still begin with 00:00, so it
  // cannot be the plain difference between a server time and a local time.
  SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(Now() + 1.5), CaptureTimeMarker()));
  TExceptionObjectInternal report({.strMsg = "Slow"}, 1, true);
  report.CreateErrorDescription();
  EXPECT_THAT(report.GetText(),
              testing::ContainsRegex("Tempo : 00:00:.. - Servidor : 10.0.0.1 > KrellProxy"));
}

TEST_F(ExceptionObjectTest, SendsEachValueAsOneFieldToAServerThatProvesItsName) {
  standin::TrustTestAuthority();
  const standin::Script script{.certificate = Certificate::Good, .cut = standin::CutHttp};
  standin::Server server(script);
  // Must be stored before the report is made, as it directs the report to the test server's port.
  RegWriteString(RegistryPaths().strPreferencesKey, "ErrorReportHost",
                 "localhost:" + std::to_string(server.Port()));
  // The text holds characters that mean something in a form. Left as it is, "&" would start a
  // second nErrorType field with the value 9.
  TExceptionObject::SilentException(nullptr, "é+&nErrorType=9", TExceptionReportKind::rkFeedback);
  ASSERT_TRUE(WaitFor([&] { return server.LineCount() > 0 && !server.At(0).Frames().empty(); }));
  const std::string request = server.At(0).Frames()[0];
  EXPECT_THAT(request, StartsWith("POST /software/error/ HTTP/1.1\r\n"));
  // Here é becomes %C3%A9, + becomes %2B, & becomes %26 and = becomes %3D, so the whole text stays
  // within str_error and the request ends with its own nErrorType=2.
  EXPECT_THAT(request, HasSubstr("str_error=Feedback%3A%20%C3%A9%2B%26nErrorType%3D9%20%7C%20"));
  EXPECT_TRUE(request.ends_with("&bSilentMode=1&nErrorType=2"));
}

TEST_F(ExceptionObjectTest, SendsNothingToAServerWithAWrongCertificate) {
  standin::TrustTestAuthority();
  standin::Server server({.certificate = Certificate::OtherName, .cut = standin::CutHttp});
  RegWriteString(RegistryPaths().strPreferencesKey, "ErrorReportHost",
                 "localhost:" + std::to_string(server.Port()));
  TExceptionObject::SilentException(nullptr, "Secret", TExceptionReportKind::rkCriticalException);
  // Waits for the end of the connection, not just its beginning, for only then does an empty list
  // prove that nothing was sent.
  ASSERT_TRUE(WaitFor([&] { return server.LineCount() > 0 && server.At(0).Ended(); }));
  EXPECT_TRUE(server.At(0).Frames().empty());
}

TEST(AccessViolation, GetsTheBytesOfItsInstruction) {
  constexpr uint8_t kCode[8] = {0x0F, 1, 2, 3, 4, 5, 6, 0xFF};
  // The address of real data, so the eight bytes can be read through the number in the message.
  const auto address = reinterpret_cast<platform::CodeAddress>(kCode);
  const std::string digits = Format(sizeof(address) == 8 ? "%.16x" : "%.8x", address);
  const std::string violation = "Access violation at address " + digits + ". Read";
  // An empty suffix means that the message must stay as it is: for a failed execution, an address
  // with nothing to read, one with too few digits, or no address at all.
  const struct {
    std::string text;
    std::string suffix;
  } kCases[] = {
      {violation, " Instruction bytes=[0F, 01, 02, 03, 04, 05, 06, FF] "},
      {violation + " Execution of address", ""},
      {"Access violation at address 0000000000000010", ""},
      {"Access violation at address 12", ""},
      {"No connection", ""},
  };
  for (const auto& [text, suffix] : kCases) {
    std::string changed = text;
    // The result is the address whose bytes were added, or 0 if the text was left alone.
    EXPECT_EQ(AppendInstructionBytes(changed), suffix.empty() ? 0 : address);
    EXPECT_EQ(changed, text + suffix);
  }
}

TEST(StripAddressTokens, TakesOutLongOnesThatEndInTheText) {
  // The first address goes and leaves both its spaces behind. The second stays because the text
  // ends with it.
  EXPECT_EQ(StripAddressTokens("at 0000000012345678 of 00000000ABCDEF12"), "at  of 00000000ABCDEF12");
  // Eight digits in brackets go together with the brackets, while bare groups of seven stay, as do
  // the bare eight in the next check.
  EXPECT_EQ(StripAddressTokens("[0123ABCD] 0123ABC 0123ABC."), " 0123ABC 0123ABC.");
  EXPECT_EQ(StripAddressTokens("plain 12345678 text"), "plain 12345678 text");
}

}  // namespace
}  // namespace kestro
