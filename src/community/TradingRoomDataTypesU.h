/*
 * Holds the plain records that pass between the code that wants something from the chat server and
 * the code that takes the answer. A request is given a number by NextChatRequestID, and the
 * protocol decoder finds the waiting request again by that number when the answer comes in. The
 * decoder then fills a result record and hands it to a window or to the chat daemon. Several of
 * these records are filled by position in braces, so the order of their fields matters as much as
 * their names.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/CodeTable.h"
#include "records/NewsDataTypesU.h"

// The chat service: requests and what answers them. Users, channels and messages have 64-bit ids; -1 is none.
namespace kestro {

KESTRO_CODES(TSearchFilterType, sftAll, sftPeople, sfrGroups);

// ProcessFileHistoryUser compares the waiting request with urtFileHistory before it posts a list,
// so an answer whose id belongs to another kind of user request is dropped.
KESTRO_CODES(TUserRequestType, urtBasicInfo, urtBasicInfoSubscribe, urtBasicInfoUnsubscribe, urtExtendedInfo,
             urtPhotoDownload, urtSmallPhotoDownload, urtFileHistory, urtFileDelete, urtUserNameCheck,
             urtUnknown = 255);

// crtFileThumbnailDownload still matters after the request has gone: the answer may be marked
// dwtMessageFile, and ProcessChannelFileDownload looks at the waiting request to tell a thumbnail
// from the file itself.
KESTRO_CODES(TChannelRequestType, crtBasicInfo, crtExtendedInfo, crtPhotoDownload, crtEnterUser, crtExitUser,
             crtFileDownload, crtMessageTyping, crtNotificationState, crtUserStateChange,
             crtMessageReactionList, crtMessageReadList, crtFileThumbnailDownload, crtSmallPhotoDownload,
             crtChangeUserType, crtFileHistory, crtChannelNameCheck, crtBanUser, crtRemoveUserBan,
             crtChannelDelete, crtCallStart, crtCallEnd, crtUpdateUsersType, crtUnknown = 255);

KESTRO_CODES(TChannelMessageAction, cmaMsgRead, cmaMsgEdit, cmaMsgDelete, cmaChangeReaction, cmaForwardMsg,
             cmaUnknown = 255);

KESTRO_CODES(TChannelSizeType, cstNormal, cstBig);
KESTRO_CODES(TMessageChangeType, mctNone, mctDeleted, mctEdited, mctDeletedAdmin);
KESTRO_CODES(TChannelMessageType, cmtText, cmtSystem, cmtReplay, cmtForward, cmtReply, cmtUserEntry,
             cmtUserExit, cmtShare, cmtGroup, cmtStartCall, cmtEndCall, cmtOrderCfg, cmtPoll, cmtInOutGroup,
             cmtOrderCall);
KESTRO_CODES(TNotifyMentionConfig, nmcUnknown, nmcAlways, nmcEnabled);
KESTRO_CODES(TEmbeddedLiveType, eltNone, eltYoutube, eltZoom);
// ProcessChannelMessageReactionList casts the low byte of a request's nValue1 to this type for its
// log line, so the order of the names has to match the numbers in use: 2 is ratHeart.
KESTRO_CODES(TReactionType, ratLike, ratDislike, ratHeart, ratLaugh, ratSurprise, ratSad, ratAngry, ratGain,
             ratLoss);
KESTRO_CODES(TChannelType, chtDirect, chtPublic, chtPrivate, chtPaid, chtUnknown = 255);
// The first code is cusActive, so a field set up with {} starts as active, not as unknown.
// ChannelUpdateRec has to name cusUnknown to start without a state; ChannelUserStatusRec and
// ChannelMemberSearchedRec read as active until they are filled.
KESTRO_CODES(TChannelUserState, cusActive, cusPendingAccept, cusAcceptRejected, cusRemoved, cusBanned,
             cusPendingAdminAccept, cusExpired, cusRejected = 8, cusUnknown = 255);
// With {} a field of this type starts as cutOwner, the first code. A default or unknown role has
// to be named, as cutDefaultUserType and ChannelUpdateRec do.
KESTRO_CODES(TChannelUserType, cutOwner, cutAdmin, cutUser, cutListener, cutUnknown = 255);
// Decides which method of the daemon gets a download: message files with thumbnails, channel
// photos, or user photos, where codes outside the first two groups end up as well.
// ProcessChannelFileDownload sets dwtMessageThumbnail itself when the request was for a thumbnail.
KESTRO_CODES(TChannelDownloadType, dwtMessageFile, dwtChannelPhoto, dwtChannelSmallPhoto, dwtUserPhoto,
             dwtUserSmallPhoto, dwtMessageThumbnail = 250, dwtUnknown = 255);
KESTRO_CODES(TChannelNotificationState, Enabled, Disabled, Unknown = 255);
KESTRO_CODES(TChatRequestResult, Success, Fail, InvalidChannel, Banned);
// Why a request failed.
KESTRO_CODES(TChatErrorType, UnknownText, SentAFile, SentAnImage, InvRequest, FullSpace,
             NotReceiveFileCurrently, UnknownUser, EmptyName, NameTooLong, EmptyEmail, EmailTooLong, InvEmail,
             EmptyUsername, UsernameTooLong, UsernameExists, NotAuthorizedEditUser, UnknownRequest,
             UnknownChannel, UnknownOwner, ParentChannelNotFound, NotEnoughRights, NotAuthorizedAddSubgroup,
             MaxQuantityOfSubchannels, SubchannelExists, ChannelExists, UnknownChannelID, ChannelNameEmpty,
             ChannelNameExists, UserNotParticipate, AlreadySub, NotSubscribed, GenErrorUpdatePhoto,
             NotAuthorizedChangeOwner, NotOwnerEmpty, UserHasThisType, UserIsNotPart,
             NotPossibleChangeUserType, ChannelRemoved, NotAuthorizedEnterSubgroup, MaxQuantityOfInvites,
             AdminNotAcceptedYet, UserIsAlreadyPart, UnableToAddUserDirectChannel, GenErrorRemoveOwner,
             NotRemoveUserChDirect, NotRemoveUserChPaid, NotRemoveUserSubch, UserIsAlreadyBanned,
             NotAuthorizedBanOwner, NotBanUserChDirect, NotRemoveBanUserChDirect, NotTheOwner,
             NotAuthorizedModify, EmptyText, GroupInviteBlocked, MessageFloodBlocked, InvalidMessageType,
             MessageNotFound, ForwardMessageBlocked, ForwardGrInviteBlocked, CantChecksumHistory,
             AcessNotAuthorized, FailedPhotoUpload, TargetUserNotFoundChannel, SourceUserNotFoundChannel,
             TargetUserNotActive, TargetUserNotConnected, NotTheAuthorMessage, SameMessageText,
             NotFoundNewChannel, MessageAlreadyDeleted, NotCanChangeReaction, TyppingAlreadyThisValue,
             NotAuthorizedWrite, NotificationStateAlreadyThisValue, InvalidID, InvalidState,
             StateAlreadyThisValue, NotTheFileOwner, UserNotTheOwner, NotAuthorizedDeletePaidChannel,
             ChannelAlreadyRemoved, TargetUserCanNotParticipate, InvalidChannelName, UnableToCreateChannel,
             ChannelNameExistsFormatted, UnableToCreateChannelWithYourself, UnableToCreatePaidChannel,
             UserAlreadyOnChannel, ChannelIsNotDirect, SourceUserNotActive, BannedUser, BannedUserFromChannel,
             BlockedMessageWithLink, NotAllowedFileExtension, FileNotFound, UserNeverBanned,
             UserIsAlreadyOutFromChannel, DisabledCallRequests, UserNotFoundOnChannel, NoCurrentCall,
             MessageActionUnknown, UnableToEditMessage, SameTextMessage, UnknownProblem,
             UnableToDeleteMessage, InvalidChannelUserType, CallStart, LivesNoAllowed, UserHasNoOptional,
             ChannelLinkedToStategy, BigGroupReactionDisabled, InvalidChannelType, FileNameTooLong,
             Success = 255);
// An enum with a fixed underlying type can hold 0 to 255 without naming a single value, so a code
// from the server can be stored and passed on unchanged.
enum class TUserVerificationType : uint8_t {};  // these two are as the server has them
enum class THideUsersType : uint8_t {};

std::string EmbeddedLiveTypeToStr(TEmbeddedLiveType type);

// Something that changes for members of a channel; so far only their role.
struct TChatUserAttribute {
  // Goes into nKind and says that nValue is a role. A fresh record has nKind 0, which is not this
  // kind, so it announces nothing yet.
  static constexpr uint8_t tatUserType = 1;
  uint8_t nKind = 0, nValue = 0;
};
std::string ChatUserAttributeToStr(TChatUserAttribute attribute);

// Pairs a request with its answer; from any thread, each id once.
inline int64_t NextChatRequestID() {
  // The function is inline, so the whole program shares this one counter. The increment is atomic
  // and yields the old value: the first caller gets 1, the next 2, and two threads can't get the
  // same number. Starting at 1 keeps clear of -1, which means none.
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
  // For a list of reactions or of readers nID is the message, and for reactions the low byte of
  // nValue1 is the kind of reaction. Those answers don't repeat the values, so the decoder takes
  // them from the waiting request.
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
  // Also decides what a timeout does. A checksum request is answered with a null history and
  // forgotten; an ordinary one is answered with an empty history and set aside, so that late
  // messages can still be delivered.
  bool bChecksumRequest = false;  // for a comparison
  // Holds two things in turn: the clock in nanoseconds when the request goes out, then, from the
  // first packet of the answer, the time that passed. Sent at 5'000'000'000 and answered at
  // 5'250'000'000, it ends as 250'000'000.
  int64_t dtRequest = 0;          // when it was sent
};

// Has a start but no end and no count. While it is in flight it stays at the front of its queue,
// and it leaves through TakeChecksumRequest.
struct ChannelMessageChecksumRequest {
  int64_t nChannelID = -1;
  TDateTime dtStart = 0;
  int64_t nRequestID = -1;
};

struct ChannelMessageSingleRec {
  int64_t nRequestID = -1, nChannelID = -1, nChannelMessageID = -1;
};

// Is looked up once the last part of the list is in. Its nChannelID then goes along with the
// posted result, whatever channels the entries name.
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
std::string StreamingInfoRecToStr(const TStreamingInfoRec& info);  // its kind, never its data
bool IsCallRejectOrHangup(std::string_view strData);

struct TUserStatusRequest {
  int64_t nChannelID = -1;
};

struct ChannelMemberSearchRequest {
  int64_t nChannelID = -1;
  std::string strSearchKey;
  int32_t nStartItem = 0, nItemCount = 0;
};

struct TUserInfoChecksum {
  int64_t nUserID = -1;
  uint32_t nChecksum = 0;
};

struct ChannelCreateRequestRec {
  std::string strName;
  TChannelType ChannelType{};
  int64_t nDirectUserID = -1;
  // ChannelCreateResultRec has the same field, which ties the result to the place holder when the
  // channel gets its real id.
  int64_t nPendingChannelID = -1;  // of the channel's place holder here
  std::string strDescription;
  TChannelUserType cutDefaultUserType = TChannelUserType::cutUser;
  THideUsersType hutHideUsers{};
  bool bBlockForward = false, bBlockAttachmentSaving = false, bBlockGroupInvite = false;
  // Starts as false here but as true in TChannelInfo, so code that turns one record into the other
  // has to copy it and can't rely on the defaults.
  bool bBlockListenerReactions = false;
  int64_t nParentGroup = -1;
  bool bBlockSendLinks = false;
};

// With a strFilePath the file goes up first, in parts, and the message follows when the server
// reports the file as complete; see ProcessChannelFileAck.
struct ChannelNewMessageToSendRec {
  int64_t nChannelID = -1;
  int64_t nPendingMsgID = -1;  // of the message's place holder here
  std::string strText;
  int64_t nAuxID = -1;      // the message that it answers or forwards
  std::string strFilePath;  // attached
  TChannelMessageType cmtType{};
  int64_t nRequestID = -1;
  bool bParseMsg = false;  // the text has mentions and links
};

// ---- Users

struct UserBasicInfoRec {
  int64_t nUserID = -1;
  bool bSelf = false;  // who is logged in
  std::string strUsername, strName, strDescription;
  uint32_t nPhotoChecksum = 0, nThumbnailChecksum = 0;
  TLanguage Language{};
  TUserVerificationType verType{};
};

// Also asks for a change.
struct UserExtendedInfoRec {
  int64_t nUserID = -1;
  std::string strEmail, strUsername, strName;
  uint32_t nPhotoChecksum = 0, nThumbnailChecksum = 0;
  TLanguage Language{};
  bool bAllowNameSearch = false, bAllowUserNameSearch = false, bAllowEmailSearch = false;
  // Starting at -1 keeps a quota that isn't known yet apart from a quota of 0.
  int64_t nFileQuota = -1, nFileQuotaUsage = -1, nSingleFileQuota = -1;  // bytes
  TUserVerificationType verType{};
  std::string strDescription;
  bool bBan = false;
  TNotifyMentionConfig nmcMentionConfig = TNotifyMentionConfig::nmcAlways;
};

// What a search finds: a person, or a group.
struct ChatSearchInfoRec {
  int64_t nUserID = -1, nChannelID = -1;
  std::string strName, strUsername;
  TChannelType ChannelType{};
  bool bHasPhoto = false;
  int64_t nMemberCount = 0;
  TUserVerificationType verType{};
};

// ---- Channels

// A channel of the user's.
struct ChannelUpdateRec {
  int64_t nChannelID = -1, nLastMsgId = -1;
  TDateTime dtLastInfoChange = 0;
  TChannelUserState cusUserState = TChannelUserState::cusUnknown;
  TDateTime dtLastValidMessage = 0;
  int64_t nLastReadMsgID = -1;
  TChannelNotificationState cnsNotificationState = TChannelNotificationState::Unknown;
  TChannelUserType cutUserType = TChannelUserType::cutUnknown;
};

struct ChannelCreateResultRec {
  int64_t nChannelID = -1, nRequestID = -1;
  bool bResult = false;
  std::string strMessage, strMessageTranslated;
  int64_t nPendingChannelID = -1;
};

struct TPinnedMessage {
  int64_t nMsgID = -1, nAuthorID = -1;
  std::string strMessage;
  TDateTime dtMessageDate = 0;
  TChannelMessageType cmtType{};
  std::string strFileName;
};

// What the short and the full description of a channel have in common. It has no virtual
// destructor, so a derived record must not be deleted through a pointer to this type, and a copy
// into a plain TChannelInfo loses the derived fields.
struct TChannelInfo {
  int64_t nChannelID = -1;
  std::string strName;
  TChannelType ChannelType{};
  int64_t nDirectUserID = -1;  // the other one of a direct channel
  uint32_t nPhotoChecksum = 0, nThumbnailChecksum = 0;
  TUserVerificationType verType{};
  std::string strDescription;
  TChannelUserType cutDefaultUserType = TChannelUserType::cutUser;  // role of new members
  THideUsersType hutHideUsers{};
  bool bBlockForward = false, bBlockAttachmentSaving = false, bBlockGroupInvite = false;
  bool bBlockListenerReactions = true, bOngoingCall = false;
  int64_t nParentChannelID = -1;
  std::vector<int64_t> lstSubgroupIDs;
  TEmbeddedLiveType eltLiveType{};
  std::string strLiveInfo, strLiveName;
  TDateTime dtLiveStart = 0, dtLiveEnd = 0, dtLastInfoChange = 0;
  bool bCanHaveLives = false, bCanHaveSubgroups = false;
  TPinnedMessage pmPinnedMessage;
  bool bBlockSendLinks = false;
};

struct ChannelBasicInfoRec : TChannelInfo {
  TChannelSizeType cstChannelSize{};
  int32_t nMemberCount = 0;
};

// Also asks for a change.
struct ChannelExtendedInfoRec : TChannelInfo {
  TDateTime dtCreated = 0;
};

struct ChannelMemberSearchedRec {
  int64_t nUserID = -1;
  TChannelUserState cusState{};
  TChannelUserType cutUserType{};
  uint32_t nUserChecksum = 0;  // of the user's information
  bool bInCall = false;
};

struct ChannelUserStatusRec {
  int64_t nChannelID = -1, nUserID = -1, nLastSentMsgID = -1, nLastReadMsgID = -1;
  bool bWriting = false, bInCall = false;
  TChannelUserState cusUserState{};
  TChannelNotificationState cnsNotificationState{};
  TChannelUserType cutUserType{};
  int32_t nAuxValue = 0;  // as the server has it
};

struct UsersAttributeChangeRec {
  int64_t nChannelID = -1;
  std::vector<int64_t> lstUsers;
  // One value for the whole of lstUsers; users whose roles become different need records of their
  // own.
  TChatUserAttribute Attribute;
};

struct TMessageResult {
  std::string strMessage;
  int64_t nChannelID = -1;
};

// ---- Messages and files

struct TInOutInfo {
  int64_t nUserID = -1;
  bool bInOut = false;  // came in; else went out
};

// The server sends the checksum as a signed 32-bit number, and the cast in
// ProcessChannelMessageChecksum keeps its bits: -1 becomes 4'294'967'295. Compare it as unsigned.
struct MessageChecksumEntry {
  int64_t nChannelID = -1, nMsgID = -1;
  uint32_t nChecksum = 0;
};

struct MessageReactionListRec {
  int64_t nChannelID = -1, nMsgID = -1;
  // The request's nValue1 in full; the mask to the low byte is for the log line alone.
  int64_t nReaction = -1;
  std::vector<int64_t> lstUsers;
};

// Who has read a message, as the server has it.
struct TReadReceipt {
  // ProcessChannelMessageReadList loops over this array to read an entry, so its length is part of
  // the wire format: another size would shift the entries that follow.
  int64_t arValues[3] = {};
};
struct MessageReadListRec {
  int64_t nChannelID = -1, nMsgID = -1;
  std::vector<TReadReceipt> lstReads;
};

struct ChannelFileDownloadResultRec {
  TChannelDownloadType DownloadType{};
  // A download answer has one id for both the channel and the user, and the decoder writes it to
  // both fields. DownloadType tells which of them is meant.
  int64_t nChannelID = -1, nMsgID = -1, nUserID = -1;
  // Held at 99 while more parts are expected, so 100 marks the end, also of a cancelled download.
  int32_t nProgress = 0;  // percent
  // True as well when the bytes received don't match the size the server gave, so test it before
  // using FileMemory.
  bool bCanceled = false;
  std::string FileMemory;  // the whole file, once it is complete
  std::string strFileExtension, strFullPath;
};

// TellUploadProgress fills this by position. Several neighbours are 64-bit ids, so swapped fields
// would still compile.
struct ChannelFileUploadResultRec {
  int64_t nChannelID = -1, nPendingMsgID = -1, nRequestID = -1;
  std::string strFilePath;
  double sProgress = 0;  // percent
  bool bCanceled = false;
};

struct TChatFileHistory {
  int64_t nChannelID = -1, nMsgID = -1, nSize = 0;
  std::string strFileName;      // for the user
  std::string strDiskFileName;  // on the server
  TDateTime dtDate = 0;
};
struct ChannelFileHistoryResultRec {
  std::vector<TChatFileHistory> lstFiles;
  // Can be larger than lstFiles.size(), since the request names how many files it wants.
  int32_t nTotalCount = 0;  // which the server has
};

// ---- Log texts

std::string ChannelMessageHistoryRequestToStr(const ChannelMessageHistoryRequest& request);
std::string ChannelRequestRecToStr(const ChannelRequestRec& request);
std::string UserExtendedInfoRecToStr(const UserExtendedInfoRec& user);
std::string ChannelExtendedInfoRecToStr(const ChannelExtendedInfoRec& channel);
std::string ChannelCreateRequestRecToStr(const ChannelCreateRequestRec& request);
std::string ChannelNewMessageToSendRecToStr(const ChannelNewMessageToSendRec& message);
std::string ChannelMessageActionToSendRecToStr(const ChannelMessageActionToSendRec& action);
std::string ChannelUpdateRecToStr(const ChannelUpdateRec& channel);

// Has the files thread read an attachment that holds an order (WM_READ_CHAT_FILE), and what it found there: a
// JSON object, as text (WM_CHANNELMANAGER_CHANNEL_UPDATE_ORDER).
struct TReadFileRec {
  int64_t nMsgID = -1, nChannelID = -1;
  std::string strFullFilePath;
};
// Repeats the ids of TReadFileRec, because the result comes back later from another thread and
// needs them to find its message.
struct TReadFileResultRec {
  int64_t nMsgID = -1, nChannelID = -1;
  std::string strOrder;
};

}  // namespace kestro
