/*
 * Turns loose arguments or half-filled records into requests and hands each to feed.TellInfo under
 * its own WM_ message. Control runs one way: a record is built, in some cases checked or changed,
 * then passed on. Nothing is kept here between calls and nothing is returned, so a dropped request
 * leaves no sign for the caller. TradingRoomChannelRequest and ChannelMessageAction are the gates
 * through which several of the other functions send, and they hold the check on the channel's id
 * for them.
 */
#include "community/CommunityRequests.h"

#include <filesystem>
#include <limits>
#include <stdexcept>

namespace kestro {

using enum TChannelRequestType;

// Channels

void TradingRoomChannelRequest(IDataFeedRequests& feed, ChannelRequestRec request) {
  // Channel 0 passes; only ids below it are dropped.
  if (request.nChannelID >= 0) feed.TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST, std::move(request));
}

// The record gets the parent in nValue1 and leaves nChannelID at its default, so it goes straight
// to the feed and not through the check on nChannelID in TradingRoomChannelRequest.
void ValidateChannelName(IDataFeedRequests& feed, std::string_view strName, int64_t a_nParentChannelID) {
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{.ReqType = crtChannelNameCheck,
                                                                  .nValue1 = a_nParentChannelID,
                                                                  .strName = std::string(strName)});
}

void ChannelDeleteRequest(IDataFeedRequests& feed, int64_t nChannelID, int64_t nUserID) {
  TradingRoomChannelRequest(feed, {nChannelID, crtChannelDelete, nUserID});
}

void ChangeChannelTyping(IDataFeedRequests& feed, int64_t nChannelID, bool bWriting) {
  // -1 fills the place where other requests put a user or a message; the flag travels in the
  // fourth place, as 1 or 0.
  TradingRoomChannelRequest(feed, {nChannelID, crtMessageTyping, -1, bWriting});
}

void ChangeChannelNotification(IDataFeedRequests& feed, int64_t nChannelID, uint8_t nState) {
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST,
                ChannelRequestRec{nChannelID, crtNotificationState, -1, nState});
}

void ChangeChannelUserState(IDataFeedRequests& feed, int64_t nChannelID, int64_t nUserID, uint8_t nState) {
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_REQUEST,
                ChannelRequestRec{nChannelID, crtUserStateChange, nUserID, nState});
}

// Messages and files

void ChannelMessageAction(IDataFeedRequests& feed, ChannelMessageActionToSendRec ActionToSend) {
  if (ActionToSend.nChannelID < 0) return;
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_MESSAGE_ACTION, std::move(ActionToSend));
}

void ChannelMessageReaction(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID, uint8_t nReaction) {
  ChannelMessageAction(feed, {.nChannelID = nChannelID,
                              .nMsgID = nMsgID,
                              .Action = TChannelMessageAction::cmaChangeReaction,
                              .nValue1 = nReaction});
}

void ChannelMessageReactionList(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID,
                                uint8_t nReaction) {
  // The third place holds the message here, while ChannelDeleteRequest puts the user there: its
  // meaning depends on the request type.
  TradingRoomChannelRequest(feed, {nChannelID, crtMessageReactionList, nMsgID, nReaction});
}

void ChannelMessageReadList(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID) {
  TradingRoomChannelRequest(feed, {nChannelID, crtMessageReadList, nMsgID});
}

void ChannelMessageHistory(IDataFeedRequests& feed, ChannelMessageHistoryRequest request) {
  if (request.nChannelID < 0) return;
  // Drawn after the check, so a dropped request uses up no number. Whatever the caller had put in
  // nRequestID is overwritten.
  request.nRequestID = NextChatRequestID();
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_MESSAGE_HISTORY, request);
}

void ChannelMessageSingle(IDataFeedRequests& feed, int64_t a_nChannelID, int64_t a_nChannelMessageID) {
  feed.TellInfo(
      WM_TRADINGROOM_CHANNEL_MESSAGE_SINGLE,
      ChannelMessageSingleRec{.nChannelID = a_nChannelID, .nChannelMessageID = a_nChannelMessageID});
}

void ChannelFileHistory(IDataFeedRequests& feed, TChannelFileHistoryRequest request) {
  // 0 stands for no limit and is sent as 4294967295, the largest count a uint32_t holds.
  if (request.nDesiredCount == 0) request.nDesiredCount = std::numeric_limits<uint32_t>::max();
  feed.TellInfo(WM_TRADINGROOM_CHANNEL_FILE_HISTORY, request);
}

void TradingRoomCancelFileDownloadRequest(IDataFeedRequests& feed, CancelRequestRec request) {
  if (request.nChannelID >= 0) feed.TellInfo(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, request);
}

// Strategy store and notification centre

void StrategyStoreRequestUploadMedia(IDataFeedRequests& feed, int64_t a_nStrategyID,
                                     std::string_view a_strStrategyName, TMediaType mtType,
                                     std::string_view a_strFilePath, std::string a_arFile) {
  // A string_view may hold a NUL in its middle, where a C string would end, so such a path is
  // refused before anything is sent.
  if (a_strFilePath.find('\0') != a_strFilePath.npos) throw std::invalid_argument("Invalid path");
  // Read while a_arFile still has its content, which the last initializer below moves away.
  const auto size = static_cast<int64_t>(a_arFile.size());
  // The name is the last part of the path: media/plan/cover.png gives cover.png, and a path that
  // ends in a slash gives an empty name.
  feed.TellInfo(WM_SS_REQUEST_UPLOAD_MEDIA,
                TUploadMediaReq{.nStrategyID = a_nStrategyID,
                                .strStrategyName = std::string(a_strStrategyName),
                                .mtType = mtType,
                                .strFileName = std::filesystem::path(a_strFilePath).filename().string(),
                                .strFilePath = std::string(a_strFilePath),
                                .nFileSize = size,
                                .arFile = std::move(a_arFile)});
}

void NotificationCenterMessageAction(IDataFeedRequests& feed, const NotificationChannelIdentifier& channel,
                                     int64_t nMsgID, TNotificationMessageAction action) {
  feed.TellInfo(WM_NOTIFICATIONCENTER_MESSAGE_ACTION,
                NotificationMessageActionToSendRec{channel, nMsgID, action});
}

void NotificationCenterMarkPopedUp(IDataFeedRequests& feed, const NotificationChannelIdentifier& a_nciChannel,
                                   std::vector<int64_t> a_lstMsgID) {
  // An empty list is sent as well.
  feed.TellInfo(WM_NOTIFICATIONCENTER_MARK_POPEDUP,
                TNotificationPopedUpRec{a_nciChannel, std::move(a_lstMsgID)});
}

}  // namespace kestro
