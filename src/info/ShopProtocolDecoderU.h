#pragma once

#include <string>
#include <string_view>

#include "core/TranslatorU.h"
#include "info/InfoDecoder.h"

namespace kestro {

class TInfoClientProcessor;

// Whether the server has taken the user's new language (WM_INFO_CHANGE_LANGUAGE_RESULT).
struct TShopResultLanguage {
  bool bSuccess = false;
  std::string strMessage;
  TKestroLanguage plLanguage{};
};

// The shop service, of which the library knows one answer: that to a change of the language.
class TShopProtocolDecoder final : public IInfoDecoder {
 public:
  explicit TShopProtocolDecoder(TInfoClientProcessor& parent) : m_Parent(parent) {}
  void ProcessMessage(std::string_view frame) override;

 private:
  TInfoClientProcessor& m_Parent;
};

}  // namespace kestro
