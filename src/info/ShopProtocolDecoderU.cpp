#include "info/ShopProtocolDecoderU.h"

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"

namespace kestro {

void TShopProtocolDecoder::ProcessMessage(std::string_view frame) {
  constexpr uint8_t kLanguageAnswer = 1;
  TProtocolFieldDecoder fields = FieldsOf(frame);
  if (fields.GetByteFromBuffer() != kLanguageAnswer) return;
  fields.GetByteFromBuffer();
  auto result = std::make_unique<TShopResultLanguage>();
  result->bSuccess = fields.GetByteFromBuffer() != 0;
  result->plLanguage = static_cast<TKestroLanguage>(fields.GetByteFromBuffer());
  fields.GetByteFromBuffer();
  result->strMessage = fields.GetText8();
  if (fields.Failed()) return m_Parent.ReportBadFrame("TShopProtocolDecoder.ProcessShopMessage", frame);
  if (result->plLanguage > TKestroLanguage::ES_ES) return;
  SafePostMessage(g_MainWindowHandle, WM_INFO_CHANGE_LANGUAGE_RESULT, std::move(result));
}

}  // namespace kestro
