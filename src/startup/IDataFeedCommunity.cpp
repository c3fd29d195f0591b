/*
 * Packs chat, file, strategy store and notification requests into records and hands each to
 * TellInfo with the message id that names its kind. Nothing is returned to the caller. Several
 * channel requests share TradingRoomChannelRequest or ChannelMessageAction, which silently drop
 * negative channel ids; others go to TellInfo directly, without that test.
 */
#include "startup/IDataFeedCommunity.h"

#include <filesystem>
#include <limits>
#include <stdexcept>

namespace kestro {

using enum TChannelRequestType;

// Channels

void IDataFeedCommunity::TradingRoomChannelRequest(ChannelRequestRec request) {
  // Channel 0 passes; only negative ids are dropped.
  if (request.nChannelID >= 0) TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST, std::move(request));
}

void IDataFeedCommunity::ValidateChannelName(std::string_view strName, int64_t a_nParentChannelID) {
  // The name is checked for a channel that has no id yet, so nChannelID keeps its default and
  // nValue1 carries the parent. Going through TradingRoomChannelRequest would put that default to
  // the test for negative ids.
  TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{.ReqType = crtChannelNameCheck,
                                                             .nValue1 = a_nParentChannelID,
                                                             .strName = std::string(strName)});
}

void IDataFeedCommunity::ChannelDeleteRequest(int64_t nChannelID, int64_t nUserID) {
  TradingRoomChannelRequest({nChannelID, crtChannelDelete, nUserID});
}

void IDataFeedCommunity::ChangeChannelTyping(int64_t nChannelID, bool bWriting) {
  // The third field holds a user or message id in other requests; typing has neither and sends -1.
  // The fourth carries the flag as 1 or 0.
  TradingRoomChannelRequest({nChannelID, crtMessageTyping, -1, bWriting});
}

void IDataFeedCommunity::ChangeChannelNotification(int64_t nChannelID, uint8_t nState) {
  TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{nChannelID, crtNotificationState, -1, nState});
}

void IDataFeedCommunity::ChangeChannelUserState(int64_t nChannelID, int64_t nUserID, uint8_t nState) {
  TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST,
           ChannelRequestRec{nChannelID, crtUserStateChange, nUserID, nState});
}

// Messages and files

void IDataFeedCommunity::ChannelMessageAction(ChannelMessageActionToSendRec ActionToSend) {
  if (ActionToSend.nChannelID < 0) return;
  TellInfo(WM_TRADINGROOM_CHANNEL_MESSAGE_ACTION, std::move(ActionToSend));
}

void IDataFeedCommunity::ChannelMessageReaction(int64_t nChannelID, int64_t nMsgID, uint8_t nReaction) {
  // Goes through ChannelMessageAction for its test of the channel id; the reaction travels in
  // nValue1.
  ChannelMessageAction({.nChannelID = nChannelID,
                        .nMsgID = nMsgID,
                        .Action = TChannelMessageAction::cmaChangeReaction,
                        .nValue1 = nReaction});
}

void IDataFeedCommunity::ChannelMessageReactionList(int64_t nChannelID, int64_t nMsgID, uint8_t nReaction) {
  // Here the third field is the message and the fourth the reaction, where ChangeChannelUserState
  // puts user and state.
  TradingRoomChannelRequest({nChannelID, crtMessageReactionList, nMsgID, nReaction});
}

void IDataFeedCommunity::ChannelMessageReadList(int64_t nChannelID, int64_t nMsgID) {
  TradingRoomChannelRequest({nChannelID, crtMessageReadList, nMsgID});
}

void IDataFeedCommunity::ChannelMessageHistory(ChannelMessageHistoryRequest request) {
  if (request.nChannelID < 0) return;
  // Overwrites whatever id the caller has set. It comes after the test, so that a dropped request
  // uses up no number.
  request.nRequestID = NextChatRequestID();
  TellInfo(WM_TRADINGROOM_CHANNEL_MESSAGE_HISTORY, request);
}

void IDataFeedCommunity::ChannelMessageSingle(int64_t a_nChannelID, int64_t a_nChannelMessageID) {
  TellInfo(WM_TRADINGROOM_CHANNEL_MESSAGE_SINGLE,
           ChannelMessageSingleRec{.nChannelID = a_nChannelID, .nChannelMessageID = a_nChannelMessageID});
}

void IDataFeedCommunity::ChannelFileHistory(TChannelFileHistoryRequest request) {
  // A count of 0 stands for no limit and becomes 4294967295, while 20 stays 20.
  if (request.nDesiredCount == 0) request.nDesiredCount = std::numeric_limits<uint32_t>::max();
  TellInfo(WM_TRADINGROOM_CHANNEL_FILE_HISTORY, request);
}

void IDataFeedCommunity::TradingRoomCancelFileDownloadRequest(CancelRequestRec request) {
  if (request.nChannelID >= 0) TellInfo(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, request);
}

// Strategy store and notification centre

void IDataFeedCommunity::StrategyStoreRequestUploadMedia(int64_t a_nStrategyID,
                                                         std::string_view a_strStrategyName,
                                                         TMediaType mtType, std::string_view a_strFilePath,
                                                         std::string a_arFile) {
  // C functions end a string at the first NUL, so a path with one inside could name another file
  // there than here. The exception comes before anything is sent.
  if (a_strFilePath.find('\0') != a_strFilePath.npos) throw std::invalid_argument("Invalid path");
  // Read before a_arFile is moved into the record, since a moved-from string has no dependable
  // size. The file name is the last part of the path: "media/logo.png" gives "logo.png", and a
  // path that ends in a slash gives an empty name.
  const auto size = static_cast<int64_t>(a_arFile.size());
  TellInfo(WM_SS_REQUEST_UPLOAD_MEDIA,
           TUploadMediaReq{.nStrategyID = a_nStrategyID,
                           .strStrategyName = std::string(a_strStrategyName),
                           .mtType = mtType,
                           .strFileName = std::filesystem::path(a_strFilePath).filename().string(),
                           .strFilePath = std::string(a_strFilePath),
                           .nFileSize = size,
                           .arFile = std::move(a_arFile)});
}

void IDataFeedCommunity::NotificationCenterMessageAction(const NotificationChannelIdentifier& channel,
                                                         int64_t nMsgID, TNotificationMessageAction action) {
  TellInfo(WM_NOTIFICATIONCENTER_MESSAGE_ACTION, NotificationMessageActionToSendRec{channel, nMsgID, action});
}

void IDataFeedCommunity::NotificationCenterMarkPopedUp(const NotificationChannelIdentifier& a_nciChannel,
                                                       std::vector<int64_t> a_lstMsgID) {
  TellInfo(WM_NOTIFICATIONCENTER_MARK_POPEDUP, TNotificationPopedUpRec{a_nciChannel, std::move(a_lstMsgID)});
}

}  // namespace kestro
