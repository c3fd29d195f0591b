#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/CodeTable.h"

// Requests to the chat service. Users, channels and messages have 64-bit ids; -1 is none.
namespace kestro {

KESTRO_CODES(TSearchFilterType, sftAll, sftPeople, sfrGroups);

KESTRO_CODES(TUserRequestType, urtBasicInfo, urtBasicInfoSubscribe, urtBasicInfoUnsubscribe, urtExtendedInfo,
             urtPhotoDownload, urtSmallPhotoDownload, urtFileHistory, urtFileDelete, urtUserNameCheck,
             urtUnknown = 255);

KESTRO_CODES(TChannelRequestType, crtBasicInfo, crtExtendedInfo, crtPhotoDownload, crtEnterUser, crtExitUser,
             crtFileDownload, crtMessageTyping, crtNotificationState, crtUserStateChange,
             crtMessageReactionList, crtMessageReadList, crtFileThumbnailDownload, crtSmallPhotoDownload,
             crtChangeUserType, crtFileHistory, crtChannelNameCheck, crtBanUser, crtRemoveUserBan,
             crtChannelDelete, crtCallStart, crtCallEnd, crtUpdateUsersType, crtUnknown = 255);

KESTRO_CODES(TChannelMessageAction, cmaMsgRead, cmaMsgEdit, cmaMsgDelete, cmaChangeReaction, cmaForwardMsg,
             cmaUnknown = 255);

// Pairs a request with its answer; from any thread, each id once.
inline int64_t NextChatRequestID() {
  static constinit std::atomic<int64_t> next{1};
  return next++;
}

struct SearchRequestRec {
  std::string strKey;
  int32_t nStartPos = 0, nItemCount = 0;
  TSearchFilterType Filter{};
};

struct UserRequest {
  int64_t nUserID = -1;
  TUserRequestType ReqType{};
  std::string strName;
};

// What nID and nValue1 say depends on the kind: a user or a message, and a new state or a place in a file.
struct ChannelRequestRec {
  int64_t nChannelID = -1;
  TChannelRequestType ReqType{};
  int64_t nID = -1, nValue1 = -1;
  std::string strName;
};

struct PinnedChannelsListRec {
  int64_t nRequestID = -1, nUserID = -1;
  std::vector<int64_t> lstChannels;
};

// A file to become the photo of a user or a channel.
struct TPhotoUpdateRequest {
  int64_t nID = -1;
  std::string strPath;
};

struct ChannelMessageActionToSendRec {
  int64_t nChannelID = -1, nMsgID = -1;
  TChannelMessageAction Action{};
  std::string strText;
  int64_t nValue1 = -1;    // the reaction
  bool bParseMsg = false;  // the text has mentions and links
};

struct ChannelMessageHistoryRequest {
  int64_t nChannelID = -1;
  TDateTime dtStart = 0, dtEnd = 0;
  int32_t nDesiredCount = 0;
  int64_t nRequestID = -1;
  bool bChecksumRequest = false;  // for a comparison
  int64_t dtRequest = 0;          // when it was sent
};

struct ChannelMessageChecksumRequest {
  int64_t nChannelID = -1;
  TDateTime dtStart = 0;
  int64_t nRequestID = -1;
};

struct ChannelMessageSingleRec {
  int64_t nRequestID = -1, nChannelID = -1, nChannelMessageID = -1;
};

struct TChannelFileHistoryRequest {
  int64_t nChannelID = -1, nFinalMsgID = -1;
  uint32_t nDesiredCount = 0;
};

struct CancelRequestRec {
  int64_t nChannelID = -1, nMsgID = -1, nRequestID = -1;
  bool bChannelDeleted = false;
};

struct TStreamingInfoRec {
  int64_t nUserID = -1, nChannelID = -1;
  std::string strData;  // JSON that the sides of a call exchange
};

struct TUserStatusRequest {
  int64_t nChannelID = -1;
};

}  // namespace kestro
