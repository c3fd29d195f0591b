#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "community/TradingRoomDataTypesU.h"
#include "community/ZarelUtilsU.h"

namespace kestro {

class TProtocolFieldDecoder;

// A message of a chat channel.
class TChannelMessage {
 public:
  TChannelMessage();

  int64_t nMsgID = 0;
  int64_t nRequestID = -1;  // under which it was sent from here
  int64_t nAuxID = 0;       // depends on the kind: of cmtOrderCall, the call
  int64_t nAuthorID = 0;
  TDateTime dtDate = 0;
  int32_t nDuration = 0;
  TChannelMessageType MsgType{};
  TLanguage Language;  // the user's, unless set
  TMessageChangeType ChangeType{};
  std::string strFileName;  // attached
  int64_t nFileSize = 0;
  std::string strFullFilePath, strThumbnailPath;  // the attachment here

  std::array<int32_t, kCodeNames<TReactionType>.size()> arReactionCounts{};
  TReactionType rtMyReaction{255};                            // 255: none
  std::map<TReactionType, std::vector<int64_t>> dctReaction;  // who reacted how
  std::vector<TReadReceipt> lstRead;
  int32_t nReadCount = 0, nReceivedCount = 0;
  bool bConfirmed = false;  // the server has it

  // Of cmtInOutGroup.
  std::vector<TInOutInfo> lstInOut;
  uint32_t nTotalEntry = 0, nTotalExit = 0;
  bool bCreatedLocal = false;

  std::optional<TMentionedUsers> dctMentioned;

  const std::string& Text() const { return m_strText; }
  void SetText(std::string text);
  // Without markup, and with the full names of who is mentioned. Worked out at the first call.
  const TParsedMessage& Display();

  TChannelMessage Clone() const;  // without what belongs to who came and went
  std::string ToString() const;

  // Finds the names of the users that a text mentions. Null: they stay as they are written.
  using TMentionsProvider = std::optional<TMentionedUsers> (*)(std::string_view text);
  static constinit inline std::atomic<TMentionsProvider> MentionsProvider{nullptr};

 private:
  std::string m_strText;
  TParsedMessage m_Display;
};

// As the server sends it in several kinds of frames.
TChannelMessage ReadChannelMessage(TProtocolFieldDecoder& fields);

}  // namespace kestro
