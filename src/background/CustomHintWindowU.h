#pragma once

#include <string>

#include "core/BrevantiComponentsTranslateUtilsU.h"

namespace kestro {

// What the hints of charts and rooms say, for programs that show them: read when they are asked for, in the
// user's language.
struct THintWindowTexts {
  std::string strClose = Caption("LabelClose"), strOpen = Caption("LabelOpen"),
              strHigh = Caption("LabelHigh"), strLow = Caption("LabelLow");
  std::string strParticipants = Text("Participants"), strSingleParticipant = Text("SingleParticipant"),
              strPublicAccess = Text("PublicAccess"), strPrivateAccess = Text("PrivateAccess"),
              strPremiumAccess = Text("PremiumAccess");

 private:
  static std::string Text(std::string_view key) { return TranslateComponents("CustomHintWindowU", key); }
  static std::string Caption(std::string_view key) { return Text(key) + ": "; }
};

}  // namespace kestro
