#include "logging/EventWriterU.h"

#include <string>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/GlobalTimeUtilsU.h"

namespace kestro {
namespace {

constexpr uint32_t kLineMessage = 1524;

struct TEventMessageRec {
  TWindowsTick Time = 0;
  platform::ThreadId ThreadID = 0;
  std::string Msg;
};

}  // namespace

void PostLogLine(platform::ThreadId writer, std::string_view tag, std::string_view text) noexcept {
  if (writer == 0) return;
  try {
    auto record = std::make_unique<TEventMessageRec>();
    record->Time = platform::MillisecondTicks();
    record->ThreadID = platform::CurrentThreadId();
    record->Msg.reserve(tag.size() + text.size());
    record->Msg.append(tag).append(text);
    platform::Message message;
    message.id = kLineMessage;
    message.payload = platform::MakePayload(std::move(record));
    platform::PostToThread(writer, std::move(message));
  } catch (const std::exception& error) {
    ReportComponentException(nullptr, std::string("TEventWriter.WriteMsg : ERROR=") + error.what());
  }
}

}  // namespace kestro
