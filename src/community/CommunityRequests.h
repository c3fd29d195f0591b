/*
 * Gives callers one free function per request to the chat, the strategy store, the notification
 * centre, the alarms and the assistant. A KESTRO_TO_INFO line names just a function, a payload
 * type and a message, and suits requests whose caller already has the whole payload. Requests that
 * check an id, fill in a field or build their record from loose arguments are written out as
 * functions, nearly all with their bodies in CommunityRequests.cpp. Those take the feed first and
 * return nothing, so a caller cannot tell from the call whether a request was sent or dropped.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "community/AlarmDataTypesU.h"
#include "community/KestroAIDataTypesU.h"
#include "community/NotificationCenterDataTypesU.h"
#include "community/StrategyStoreDataTypesU.h"
#include "community/TradingRoomDataTypesU.h"
#include "datafeed/IDataFeedRequests.h"

// What the chat, the strategy store and the notification centre are asked for, which stand behind the Info
// server. Most requests about a channel are dropped when its id is negative.
// ---- Users
namespace kestro {

// The three arguments must agree: the payload type has to be the one that the receiver of the
// message expects. To add a check to one of these requests, replace its line by a written-out
// function of the same name, as was done for ChannelMessageAction further down.
KESTRO_TO_INFO(SearchTradingRoomUser, SearchRequestRec, WM_TRADINGROOM_SEARCH_USER)
KESTRO_TO_INFO(TradingRoomUserRequest, UserRequest, WM_TRADINGROOM_USER_REQUEST)
KESTRO_TO_INFO(ChangeUserExtendedInfo, UserExtendedInfoRec, WM_TRADINGROOM_USER_CHANGE_INFO)
KESTRO_TO_INFO(ChangeUserPhoto, TPhotoUpdateRequest, WM_TRADINGROOM_UPDATE_USER_PHOTO)
KESTRO_TO_INFO(ChangePinnedList, PinnedChannelsListRec, WM_TRADINGROOM_UPDATE_PINNED_LIST)
KESTRO_TO_INFO(TradingRoomSendUserStatusRequest, TUserStatusRequest, WM_TRADINGROOM_USER_STATUS_REQUEST)
KESTRO_TO_INFO(TradingRoomSendUserChecksumRequest, std::vector<TUserInfoChecksum>, WM_USER_INFO_CHECKSUM)

// ---- Channels
void TradingRoomChannelRequest(IDataFeedRequests& feed, ChannelRequestRec request);
// strName is copied into the record, so it need only live until the call returns. The parent's id
// is not checked and goes out even when negative.
void ValidateChannelName(IDataFeedRequests& feed, std::string_view strName, int64_t a_nParentChannelID);
// Dropped without notice when nChannelID is negative; nUserID is passed on unchecked.
void ChannelDeleteRequest(IDataFeedRequests& feed, int64_t nChannelID, int64_t nUserID);
void ChangeChannelTyping(IDataFeedRequests& feed, int64_t nChannelID, bool bWriting);
// Unlike the typing notice above, this request and ChangeChannelUserState go out with a negative
// channel id too, so a check is up to the caller.
void ChangeChannelNotification(IDataFeedRequests& feed, int64_t nChannelID, uint8_t nState);
void ChangeChannelUserState(IDataFeedRequests& feed, int64_t nChannelID, int64_t nUserID, uint8_t nState);
KESTRO_TO_INFO(ChannelCreateRequest, ChannelCreateRequestRec, WM_TRADINGROOM_CHANNEL_CREATE_REQUEST)
KESTRO_TO_INFO(ChangeChannelExtendedInfo, ChannelExtendedInfoRec, WM_TRADINGROOM_CHANNEL_CHANGE_INFO)
KESTRO_TO_INFO(ChannelSearchMemberRequest, ChannelMemberSearchRequest, WM_TRADINGROOM_CHANNEL_SEARCH_MEMBER)
KESTRO_TO_INFO(ChangeChannelPhoto, TPhotoUpdateRequest, WM_TRADINGROOM_CHANNEL_PHOTO_UPDATE)
inline void DisableCreateChannelTimer(IDataFeedRequests& feed) {
  // The message says it all: no payload goes with it.
  feed.TellInfo(WM_TRADINGROOM_DISABLE_TIMER);
}

// ---- Messages, files and calls
KESTRO_TO_INFO(ChannelNewMessage, ChannelNewMessageToSendRec, WM_TRADINGROOM_CHANNEL_NEW_MESSAGE)
// Goes on with an upload that waits, by the number of its request.
KESTRO_TO_INFO(TradingRoomUploadFile, int64_t, WM_TRADINGROOM_UPLOAD_FILE)
void ChannelMessageAction(IDataFeedRequests& feed, ChannelMessageActionToSendRec ActionToSend);
// A change of reaction is an action on a message and goes out as
// WM_TRADINGROOM_CHANNEL_MESSAGE_ACTION, whereas the two lists below are channel requests and go
// out as WM_TRADINGROOM_CHANNEL_REQUEST. All three are dropped when the channel's id is negative.
void ChannelMessageReaction(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID, uint8_t nReaction);
void ChannelMessageReactionList(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID,
                                uint8_t nReaction);
void ChannelMessageReadList(IDataFeedRequests& feed, int64_t nChannelID, int64_t nMsgID);
// The number is set on the function's own copy, so the caller's record does not show which one was
// given.
void ChannelMessageHistory(IDataFeedRequests& feed,
                           ChannelMessageHistoryRequest request);  // gives it a request id
KESTRO_TO_INFO(ChannelMessageChecksum, ChannelMessageChecksumRequest, WM_TRADINGROOM_CHANNEL_MESSAGE_CHECKSUM)
void ChannelMessageSingle(IDataFeedRequests& feed, int64_t a_nChannelID, int64_t a_nChannelMessageID);
// The count is replaced in the function's own copy; the caller's record keeps its 0. A negative
// channel id is not filtered here.
void ChannelFileHistory(IDataFeedRequests& feed, TChannelFileHistoryRequest request);  // 0 files: all
// A negative channel id makes this do nothing, so a download stays uncancelled without an error.
void TradingRoomCancelFileDownloadRequest(IDataFeedRequests& feed, CancelRequestRec request);
KESTRO_TO_INFO(SendStreamingData, TStreamingInfoRec, WM_STREAMING_INFO_REMOTE)
KESTRO_TO_INFO(RequestSTUNServerList, int32_t, WM_UPDATE_STUN_SERVER_LIST)  // the version that is known

// ---- Strategy store. Numbers are those of strategies.
inline void StrategyStoreRequestStrategyList(IDataFeedRequests& feed) {
  // The whole list is asked for, so there is no strategy number to send.
  feed.TellInfo(WM_SS_REQUEST_STRATEGY_LIST);
}
KESTRO_TO_INFO(StrategyStoreRequestEditOrCreatePlan, TPlanDescription, WM_SS_REQUEST_CREATE_PLAN)
KESTRO_TO_INFO(StrategyStoreRequestSearchStrategy, TStrategySearchQuery, WM_SS_REQUEST_SEARCH_STRATEGY)
KESTRO_TO_INFO(StrategyStoreRequestMediaFile, int64_t, WM_SS_REQUEST_MEDIA_FILE)
KESTRO_TO_INFO(StrategyStoreRequestGalleryMedia, int64_t, WM_SS_REQUEST_GALLERY_MEDIA)
// The file's content comes with its path, of which the server gets the name.
void StrategyStoreRequestUploadMedia(IDataFeedRequests& feed, int64_t a_nStrategyID,
                                     std::string_view a_strStrategyName, TMediaType mtType,
                                     std::string_view a_strFilePath, std::string a_arFile);
KESTRO_TO_INFO(StrategyStoreRequestDeleteMedia, TDeleteMediaReq, WM_SS_REQUEST_DELETE_MEDIA)
KESTRO_TO_INFO(StrategyStoreRequestPlanAction, TPlanActionRequest, WM_SS_REQUEST_PLAN_ACTION)
KESTRO_TO_INFO(StrategyStoreNameCheck, TNameCheckRequest, WM_SS_REQUEST_NAME_CHECK)
KESTRO_TO_INFO(StrategyStoreRequestStratetyContract, int64_t, WM_SS_REQUEST_CONTRACT)
KESTRO_TO_INFO(StrategyStoreRequestStratetyContractSign, int64_t, WM_SS_REQUEST_CONTRACT_SIGN)

// ---- Notification centre
KESTRO_TO_INFO(NotificationCenterChannelRequest, NotificationChannelRequestRec,
               WM_NOTIFICATIONCENTER_CHANNEL_REQUEST)
KESTRO_TO_INFO(NotificationCenterChannelHistory, TNotificationHistoryRequest,
               WM_NOTIFICATIONCENTER_CHANNEL_HISTORY)
void NotificationCenterMessageAction(IDataFeedRequests& feed, const NotificationChannelIdentifier& channel,
                                     int64_t nMsgID, TNotificationMessageAction action);
// One call covers many messages of a single channel; messages of two channels take two calls. Pass
// the list with std::move to spare a copy.
void NotificationCenterMarkPopedUp(IDataFeedRequests& feed, const NotificationChannelIdentifier& a_nciChannel,
                                   std::vector<int64_t> a_lstMsgID);
KESTRO_TO_INFO(NotificationCenterDownloadFile, NotificationFileDownloadRequest,
               WM_NOTIFICATIONCENTER_DOWNLOAD_FILE)

// ---- Alarms and assistant
KESTRO_TO_INFO(AlarmRequest, TAlarmRequest, WM_ALARM_OPERATION)
KESTRO_TO_INFO(RequestKestroAIInference, TKestroAIInferenceRequest, WM_KESTRO_AI_SEND_INFERENCE_REQUEST)
KESTRO_TO_INFO(RequestKestroAIFeedback, TKestroAIFeedbackRequest, WM_KESTRO_AI_SEND_FEEDBACK_REQUEST)

}  // namespace kestro
