/*
 * Carries a frame from its raw bytes to the service's handler and holds helpers for texts, ids,
 * file extensions and popups. ProcessMessage reads the type, calls the virtual ProcessAnswer
 * inside a timed call and sorts failures in two: an exception goes to AnswerFailed, fields marked
 * as failed go to ReportBadFrame.
 */
#include "community/CommunityDecoder.h"

#include <exception>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {

void TCommunityDecoder::ProcessMessage(std::string_view frame) {
  constexpr int64_t kSlow = 500'000'000;
  TProtocolFieldDecoder fields = FieldsOf(frame);
  const uint8_t type = ReadType(fields);
  if (!fields.Failed()) {
    const auto name = [&] { return m_strName + "." + SlowText(type); };
    // The exception is caught inside the timed call, so one from ProcessAnswer does not pass
    // through CallTimed.
    CallTimed(name, kSlow, m_PerformanceArea, [&] {
      try {
        ProcessAnswer(type, fields);
      } catch (const std::exception& error) {
        AnswerFailed(type, error);
      }
    });
  }
  // Checked again because the handler reads on from the same fields; one frame can thus be
  // reported both for an exception and as bad.
  if (fields.Failed()) m_Parent.ReportBadFrame(m_strName + "." + MessageText(type), frame);
}

std::string TCommunityDecoder::MessageText(uint8_t type) {
  return "ProcessMessage : " + std::to_string(type);
}
void TCommunityDecoder::AnswerFailed(uint8_t type, const std::exception& error) {
  Report(LogFailure(type, error));
}
std::string TCommunityDecoder::LogFailure(uint8_t type, const std::exception& error) const {
  std::string text = MessageText(type) + " : ERROR=" + std::string(ClassName(&error)) + " : " + error.what();
  Log(text);
  return text;
}

bool TCommunityDecoder::CanSend() const { return m_Parent.CanSendMessage(); }
bool TCommunityDecoder::Send(const std::string& frame) { return CanSend() && m_Parent.Send(frame); }
void TCommunityDecoder::Log(std::string_view text) const {
  m_Parent.Log(m_strName + "." + std::string(text));
}
void TCommunityDecoder::Report(std::string_view text) const {
  TExceptionObject::SilentException(this, m_strName + "." + std::string(text));
}

std::string ReadText(TProtocolFieldDecoder& fields) {
  const std::string_view bytes = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  // The bytes are already consumed, so behind a text that is not UTF-8 the next field is still
  // read from its right place, and this check does not fail the frame.
  if (IsUtf8(bytes)) return std::string(bytes);
  SilentExceptionText("BufferReadString2UTF8: nStart: " +
                      std::to_string(fields.Position() - static_cast<int32_t>(bytes.size())) +
                      " | The text is not well-formed UTF-8");
  return {};
}

std::vector<int64_t> ReadIDs(TProtocolFieldDecoder& fields, std::optional<size_t> count) {
  const size_t available = static_cast<size_t>(fields.RemainingSize()) / sizeof(int64_t);
  std::vector<int64_t> ids;
  // Compared before the resize, so that a count from the frame cannot ask for more memory than its
  // bytes justify: with 80 bytes left 10 ids fit, and a count of 11 fails the fields. Without a
  // count, 20 bytes give 2 ids and 4 bytes stay unread.
  if (count.value_or(0) > available) fields.Fail();
  if (fields.Failed()) return ids;
  ids.resize(count.value_or(available));
  for (int64_t& id : ids) id = fields.GetInt64FromBuffer2();
  return ids;
}

std::string ExtensionOf(std::string_view fileName) {
  constexpr size_t kLongest = 10;
  // Without a dot rfind gives npos, which min turns into the size, so the extension is empty and
  // substr does not throw.
  const std::string_view extension = fileName.substr(std::min(fileName.rfind('.'), fileName.size()));
  // The size includes the dot: "a.tar.gz" gives ".gz", while "name." or 11 characters behind the
  // dot give nothing.
  const bool isPlain = extension.size() > 1 && extension.size() <= kLongest + 1 &&
                       std::ranges::all_of(extension.substr(1), [](char character) {
                         // Folds ASCII capitals for the test only; ".PDF" is returned as written.
                         const char letter = static_cast<char>(character | 0x20);
                         return (letter >= 'a' && letter <= 'z') || (character >= '0' && character <= '9');
                       });
  return isPlain ? std::string(extension) : std::string();
}

std::string ExtensionOfImage(std::string_view bytes) {
  constexpr std::pair<std::string_view, const char*> kKinds[] = {{"\x89PNG\r\n\x1A\n", ".png"},
                                                                 {"\xFF\xD8\xFF\xE0", ".jpg"},
                                                                 {"\xFF\xD8\xFF\xDB", ".jpg"},
                                                                 {"\xFF\xD8\xFF\xEE", ".jpg"},
                                                                 {"\xFF\xD8\xFF\xE1", ".jpg"},
                                                                 {"GIF87a", ".gif"},
                                                                 {"GIF89a", ".gif"}};
  // A JPEG whose fourth byte is not among those listed ends as ".dat".
  for (const auto& [signature, extension] : kKinds) {
    if (bytes.starts_with(signature)) return extension;
  }
  return ".dat";
}

void ShowToDeveloper(std::string_view title, std::string text) {
  const platform::WindowId window = g_MainWindowHandle;
  // Without a main window, or outside developer diagnostics, the text is dropped before a popup is
  // made.
  if (window == 0 || !IsDeveloperDiagnostics()) return;
  SafePostMessage(window, WM_NEW_POPUP,
                  std::make_unique<GenericPopUp>(GenericPopUp{.strTitle = std::string(title),
                                                              .strMessage = std::move(text),
                                                              .ntNotification = TNotificationType::ntInfo}));
}

}  // namespace kestro
