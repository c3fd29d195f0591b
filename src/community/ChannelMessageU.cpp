/*
 * Builds a message from the fields of a server frame and prepares its text for display. SetText
 * stores the raw text and empties the prepared form, which Display then works out again at its
 * next call.
 */
#include "community/ChannelMessageU.h"

#include "community/CommunityDecoder.h"
#include "core/TranslatorU.h"

namespace kestro {

TChannelMessage::TChannelMessage() : Language(static_cast<TLanguage>(TTranslator::CurrentLanguage())) {}

void TChannelMessage::SetText(std::string text) {
  m_strText = std::move(text);
  m_Display = {};
}

const TParsedMessage& TChannelMessage::Display() {
  // Loaded once, so that the test and the call use the same function even if another thread
  // changes MentionsProvider in between.
  const TMentionsProvider provider = MentionsProvider;
  if (!dctMentioned && !m_strText.empty() && provider) dctMentioned = provider(m_strText);
  // An empty text stands for "not worked out yet", so a message that parses to nothing is parsed
  // again at the next call.
  if (m_Display.strText.empty()) {
    m_Display = TZarelUtils::ParseMessageText(
        dctMentioned ? TZarelUtils::AddFullNameToMention(m_strText, *dctMentioned) : m_strText);
    TZarelUtils::RemoveMentionLinks(m_Display);
  }
  return m_Display;
}

TChannelMessage TChannelMessage::Clone() const {
  TChannelMessage copy = *this;
  copy.lstInOut.clear();
  copy.nTotalEntry = copy.nTotalExit = 0;
  copy.bCreatedLocal = false;
  return copy;
}

std::string TChannelMessage::ToString() const {
  const std::string text = " MsgID=" + std::to_string(nMsgID) + " MessageType=" + CodeToName(MsgType);
  return MsgType == TChannelMessageType::cmtOrderCall ? text + " CallID=" + std::to_string(nAuxID) : text;
}

TChannelMessage ReadChannelMessage(TProtocolFieldDecoder& fields) {
  TChannelMessage message;
  message.nMsgID = fields.GetInt64FromBuffer2();
  message.nAuxID = fields.GetInt64FromBuffer2();
  message.nAuthorID = fields.GetInt64FromBuffer2();
  message.dtDate = fields.GetDateTimeFromBuffer();
  message.MsgType = ReadCode<TChannelMessageType>(fields);
  message.Language = ReadCode<TLanguage>(fields);
  message.ChangeType = ReadCode<TMessageChangeType>(fields);
  const auto readCounts = [&](TReactionType first, TReactionType last) {
    for (auto type = static_cast<size_t>(first); type <= static_cast<size_t>(last); ++type) {
      message.arReactionCounts[type] = fields.GetSimpleIntegerFromBuffer();
    }
  };
  // The counts come in two runs, ratLike to ratAngry before the text and ratGain to ratLoss behind
  // the file size; moving either run would shift the fields after it.
  readCounts(TReactionType::ratLike, TReactionType::ratAngry);
  message.SetText(ReadText(fields));
  message.strFileName = ReadText(fields);
  message.nFileSize = fields.GetInt64FromBuffer2();
  readCounts(TReactionType::ratGain, TReactionType::ratLoss);
  message.rtMyReaction = ReadCode<TReactionType>(fields);
  message.bConfirmed = true;
  return message;
}

}  // namespace kestro
