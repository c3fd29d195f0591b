#include <algorithm>

#include "community/ChatReceivers.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/CompressionU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "info/InfoClientProcessorU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"

// What the chat service says of users and channels. Each answer is read whole first, and does nothing when
// something was missing.
namespace kestro {

using enum TChannelRequestType;
using enum TUserRequestType;

namespace {

constexpr size_t kMaxCollectedText = 1 << 20;  // of one call, or of the server list
constexpr size_t kMaxCalls = 20;               // of which parts are here

// The end of a channel's description. Each group may be missing, with all that follow. Answers whether the
// one with its parent is there.
bool ReadChannelDetails(TProtocolFieldDecoder& fields, TChannelInfo& channel, ChannelBasicInfoRec* basic) {
  const auto more = [&] { return HasMore(fields); };
  channel.bCanHaveSubgroups = channel.ChannelType == TChannelType::chtPaid;
  if (more()) channel.verType = ReadCode<TUserVerificationType>(fields);
  if (more()) channel.strDescription = ReadText(fields);
  if (more()) {
    channel.cutDefaultUserType = ReadCode<TChannelUserType>(fields);
    channel.hutHideUsers = ReadCode<THideUsersType>(fields);
    channel.bBlockForward = ReadFlag(fields);
    channel.bBlockAttachmentSaving = ReadFlag(fields);
    channel.bBlockGroupInvite = ReadFlag(fields);
  }
  if (more()) channel.bBlockListenerReactions = ReadFlag(fields);
  const bool hasParent = more();
  if (hasParent) {
    channel.nParentChannelID = fields.GetInt64FromBuffer2();
    channel.lstSubgroupIDs = ReadIDs(fields, fields.GetSimpleWordFromBuffer());
  }
  if (more()) channel.bOngoingCall = ReadFlag(fields);
  if (more()) {
    channel.eltLiveType = ReadCode<TEmbeddedLiveType>(fields);
    channel.strLiveInfo = ReadText(fields);
    channel.strLiveName = ReadText(fields);
    channel.dtLiveStart = fields.GetDateTimeFromBuffer();
    channel.dtLiveEnd = fields.GetDateTimeFromBuffer();
  }
  if (more()) channel.dtLastInfoChange = fields.GetDateTimeFromBuffer();
  if (more()) channel.bCanHaveLives = ReadFlag(fields);
  if (more()) channel.bCanHaveSubgroups = ReadFlag(fields);
  if (basic && more()) {
    TPinnedMessage& pinned = basic->pmPinnedMessage;
    pinned.strMessage = ReadText(fields);
    pinned.nMsgID = fields.GetInt64FromBuffer2();
    pinned.nAuthorID = fields.GetInt64FromBuffer2();
    pinned.dtMessageDate = fields.GetDateTimeFromBuffer();
    pinned.cmtType = ReadCode<TChannelMessageType>(fields);
    pinned.strFileName = ReadText(fields);
  }
  if (basic && more()) {
    basic->cstChannelSize = ReadCode<TChannelSizeType>(fields);
    basic->nMemberCount = fields.GetSimpleIntegerFromBuffer();
  }
  if (more()) channel.bBlockSendLinks = ReadFlag(fields);
  return hasParent;
}

TChannelUserState ReadUserState(TProtocolFieldDecoder& fields) {
  return ReadCodeUpTo(fields, TChannelUserState::cusRejected);
}

}  // namespace

void TTradingRoomProtocolDecoder::ProcessAnswer(uint8_t type, TFields& fields) {
  using T = TTradingRoomProtocolDecoder;
  static constexpr TAnswer<T> kAnswers[] = {{1, &T::ProcessRequestResult},
                                            {2, &T::ProcessUserBasicInfo},
                                            {3, &T::ProcessUserExtendedInfo},
                                            {5, &T::ProcessSearchResult},
                                            {6, &T::ProcessChannelListDeprecated},
                                            {7, &T::ProcessChannelCreateResult},
                                            {8, &T::ProcessChannelBasicInfo},
                                            {9, &T::ProcessChannelExtendedInfo},
                                            {11, &T::ProcessChannelNewMessage},
                                            {12, &T::ProcessChannelMessageChecksum},
                                            {13, &T::ProcessChannelMessageHistory},
                                            {14, &T::ProcessChannelFileAck},
                                            {15, &T::ProcessChannelFileDownload},
                                            {16, &T::ProcessChannelUserStatus},
                                            {17, &T::ProcessChannelMessageReactionList},
                                            {18, &T::ProcessChannelMessageReadList},
                                            {19, &T::ProcessFileHistory},
                                            {20, &T::ProcessStreamingInfo},
                                            {21, &T::ProcessSTUNServerList},
                                            {22, &T::ProcessUpdateUsersAttribute},
                                            {23, &T::ProcessAllUserChannelStatus},
                                            {24, &T::ProcessChannelList},
                                            {25, &T::ProcessFileHistory},
                                            {26, &T::ProcessChannelSearchMember},
                                            {27, &T::ProcessPinnedList},
                                            {28, &T::ProcessChannelMessageSingle},
                                            {29, &T::ProcessUserInfoChecksum}};
  CallAnswer(*this, kAnswers, type, fields);
}

std::string TTradingRoomProtocolDecoder::SlowText(uint8_t type) const {
  return "ProcessMessage : " + GetWindowMessageName(type);
}

// Results

void TTradingRoomProtocolDecoder::ProcessRequestResult(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  const auto result = ReadCode<TChatRequestResult>(fields);
  const std::string message = ReadText(fields), translated = ReadText(fields);
  const auto reason = ReadCode<TChatErrorType>(fields);
  if (fields.Failed()) return;

  PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  if (!request || !TellSpecialResult(*request, result, reason)) {
    if (!message.empty()) ShowToDeveloper(request, id, message);
    TellResult(request, id, result, reason, translated);
  }
  LogChat(RecordText("ProcessRequestResult: ", request ? PendingSendMsgToStr(*request) : std::to_string(id),
                     " | Result=", CodeToName(result), " Message=\"", message,
                     "\" ErrorType=", CodeToName(reason)));
  if (result != TChatRequestResult::Success) {
    SendStatistic(TStatisticType::stChatRequestFail, CodeToName(result),
                  request ? KindOf(*request).strName : "", CodeToName(reason));
  }
  RequestDone(id);
}

// Results that have a receiver of their own.
bool TTradingRoomProtocolDecoder::TellSpecialResult(PendingSendMsg& request, TChatRequestResult result,
                                                    TChatErrorType reason) {
  const bool success = result == TChatRequestResult::Success;
  IChatChannelManager* const channels = g_ChatChannelManager;
  const auto* const user = request.As<UserRequest>();
  const auto* const channel = request.As<ChannelRequestRec>();
  const auto* const message = request.As<ChannelNewMessageToSendRec>();
  const auto* const action = request.As<ChannelMessageActionToSendRec>();
  if (user && user->ReqType == urtUserNameCheck) {
    chat::PostToWindow(chat::UserWindow(), WM_USERMANAGER_USERNAME_CHECK, success);
  } else if (channel && channel->ReqType == crtChannelNameCheck) {
    chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_NAME_CHECK_RESULT, success);
  } else if (message && reason == TChatErrorType::NotAllowedFileExtension) {
    chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_INVALIDEXT_RESULT);
  } else if (message && reason == TChatErrorType::BlockedMessageWithLink) {
    IChatDaemon* const daemon = g_ChatDaemon;
    if (channels) channels->LinkBlocked(message->nChannelID);
    if (channels && daemon) daemon->RejectLinkMessage(message->nChannelID, message->nPendingMsgID);
  } else if (const auto* const call = request.As<TStreamingInfoRec>()) {
    IStreamingManager* const streaming = g_StreamingManager;
    if (streaming && result == TChatRequestResult::Fail) streaming->StreamingInfoFailed(*call);
  } else if (action && action->Action == TChannelMessageAction::cmaChangeReaction &&
             reason == TChatErrorType::BigGroupReactionDisabled) {
    if (channels) channels->ReactionBlocked(*action);
  } else {
    const bool isPhoto = request.As<chat::TUserPhotoUpdate>() || request.As<chat::TChannelPhotoUpdate>();
    return success && isPhoto;
  }
  return true;
}

void TTradingRoomProtocolDecoder::ShowToDeveloper(const PendingSendMsg* request, int64_t nRequestID,
                                                  const std::string& message) {
  if (!IsDeveloperDiagnostics()) return;
  const std::string where = m_strName + ".ProcessRequestResult : " + message,
                    title = "(DEV) Chat RequestResult";
  if (request) {
    const std::string text = PendingSendMsgToStr(*request);
    LogError(where + " : " + text);
    return kestro::ShowToDeveloper(title, message + "\r\n" + text);
  }
  const bool isChecksum = LowerCase(message).find("checksum") != std::string::npos;
  if (isChecksum && !std::exchange(m_bShowChecksumError, false)) return;
  LogError(RecordText(where, " | Request: ", nRequestID, " not found"));
  kestro::ShowToDeveloper(title, RecordText("Request ", nRequestID, "\r\n", message));
}

void TTradingRoomProtocolDecoder::TellResult(const PendingSendMsg* request, int64_t nRequestID,
                                             TChatRequestResult result, TChatErrorType reason,
                                             const std::string& translated) {
  const platform::WindowId users = chat::UserWindow(), channels = chat::ChannelWindow();
  const auto* const channel = request ? request->As<ChannelRequestRec>() : nullptr;
  int64_t channelID = channel ? channel->nChannelID : -1;
  if (request && request->As<UserExtendedInfoRec>())
    chat::PostToWindow(users, WM_USERMANAGER_CHANGEUSERINFO_RESULT, translated);
  if (request && request->As<ChannelExtendedInfoRec>())
    chat::PostToWindow(channels, WM_CHANNELMANAGER_CHANGECHANNELINFO_RESULT, translated);
  if (channel && channel->ReqType == crtEnterUser) {
    chat::PostToWindow(channels, WM_CHANNELMANAGER_ENTERUSER_RESULT, TMessageResult{translated, channelID},
                       static_cast<int64_t>(reason));
  }

  const auto history = TakeHistoryRequest(nRequestID);
  const auto checksum = history ? std::nullopt : TakeChecksumRequest(nRequestID);
  if (history) channelID = history->nChannelID;
  if (checksum) channelID = checksum->nChannelID;
  if (result == TChatRequestResult::InvalidChannel && history) {
    LogChat(RecordText("ProcessRequestResult: [InvalidChannel] | ignored because history | Channel=",
                       channelID, " RequestID=", nRequestID));
  } else if (result == TChatRequestResult::InvalidChannel && channelID >= 0) {
    if (const platform::ThreadId daemon = chat::DaemonThread())
      SafePostThreadMessage(daemon, WM_INVALID_CHANNEL, channelID);
    chat::PostToWindow(channels, WM_INVALID_CHANNEL, channelID, 1);
  }
  if (result == TChatRequestResult::Banned) chat::PostToWindow(users, WM_USERMANAGER_USER_BAN);
  IChatUserManager* const manager = g_ChatUserManager;
  if (result == TChatRequestResult::Success && manager && manager->TakeUnbanNotice())
    chat::PostToWindow(users, WM_USERMANAGER_USER_UNBANNED);

  if (history && result != TChatRequestResult::InvalidChannel) {
    chat::PostToDaemon(
        WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY,
        TChannelMessageHistoryResult{*history, std::make_unique<TChannelMessageHistory>(
                                                   channelID, -1, TChannelMessageHistory::TPlace::Memory)});
  }
  if (history || checksum) SendNextQueuedRequest();
}

// Users

void TTradingRoomProtocolDecoder::ProcessUserBasicInfo(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  UserBasicInfoRec user;
  user.nUserID = fields.GetInt64FromBuffer2();
  user.bSelf = ReadFlag(fields);
  user.strUsername = ReadText(fields);
  user.strName = ReadText(fields);
  user.nPhotoChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  user.Language = ReadCode<TLanguage>(fields);
  user.nThumbnailChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  if (HasMore(fields)) user.verType = ReadCode<TUserVerificationType>(fields);
  if (HasMore(fields)) user.strDescription = ReadText(fields);
  if (fields.Failed()) return;

  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddUserBasicInfo(user);
  if (IChatUserManager* const manager = g_ChatUserManager) manager->AddUserBasicInfo(user);
  RequestDone(id);
  if (user.bSelf) ProcessOwnBasicInfo(user.nUserID);
  if (id == -1) LogChat(RecordText("ProcessUserBasicInfo: User: ", user.nUserID, " | Self: ", user.bSelf));
  SendDelayedInformation(chat::TRequestData(UserRequest()).index());
}

// The server knows now who is here: it can be asked.
void TTradingRoomProtocolDecoder::ProcessOwnBasicInfo(int64_t nUserID) {
  if (m_nUserID != -1 && m_nUserID != nUserID) ResetTradingRoom(true);
  const PendingSendMsg* const answered = m_lstPendingMessages.FindIf([&](const PendingSendMsg& request) {
    const auto* const user = request.As<UserRequest>();
    const auto* const change = request.As<UserExtendedInfoRec>();
    return (user && user->ReqType == urtBasicInfo && user->nUserID == nUserID) ||
           (change && change->nUserID == nUserID);
  });
  if (answered) m_lstPendingMessages.Take(answered->nRequestID);
  m_nUserID = nUserID;
  if (!std::exchange(m_bUserReset, false)) return;
  ReplayPendingMessages();
  const bool isAsked = m_lstPendingMessages.FindIf([&](const PendingSendMsg& request) {
    const auto* const user = request.As<UserRequest>();
    return user && user->ReqType == urtExtendedInfo && user->nUserID == nUserID;
  });
  if (!isAsked) Request(UserRequest{.nUserID = nUserID, .ReqType = urtExtendedInfo});
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->SetOwnUser(nUserID);
}

void TTradingRoomProtocolDecoder::ProcessUserExtendedInfo(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  UserExtendedInfoRec user;
  user.nUserID = fields.GetInt64FromBuffer2();
  user.strEmail = ReadText(fields);
  user.strName = ReadText(fields);
  user.strUsername = ReadText(fields);
  user.nPhotoChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  user.Language = ReadCode<TLanguage>(fields);
  user.bAllowNameSearch = ReadFlag(fields);
  user.bAllowUserNameSearch = ReadFlag(fields);
  user.bAllowEmailSearch = ReadFlag(fields);
  user.nThumbnailChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  if (HasMore(fields)) {
    user.nFileQuota = fields.GetInt64FromBuffer2();
    user.nFileQuotaUsage = fields.GetInt64FromBuffer2();
    user.nSingleFileQuota = fields.GetInt64FromBuffer2();
  }
  if (HasMore(fields)) {
    user.verType = ReadCode<TUserVerificationType>(fields);
    user.strDescription = ReadText(fields);
  }
  if (HasMore(fields)) user.bBan = ReadFlag(fields);
  if (HasMore(fields)) user.nmcMentionConfig = ReadCode<TNotifyMentionConfig>(fields);
  if (fields.Failed()) return;
  LogChat(RecordText("ProcessUserBasicInfo: Request: ", id, " | ", user.nUserID));
  chat::PostToWindow(chat::UserWindow(), WM_USERMANAGER_USER_EXTENDED_INFO, std::move(user));
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessSearchResult(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<ChatSearchInfoRec> part;
  while (HasMore(fields)) {
    ReadEntry(fields, [&](TFields& entry) {
      ChatSearchInfoRec& found = part.emplace_back();
      found.strName = ReadText(entry);
      const int64_t foundID = entry.GetInt64FromBuffer2();
      found.bHasPhoto = ReadFlag(entry);
      found.ChannelType = ReadCode<TChannelType>(entry);
      if (found.ChannelType == TChannelType::chtDirect) {  // a person
        found.nUserID = foundID;
        found.strUsername = ReadText(entry);
      } else {
        found.nChannelID = foundID;
        found.nMemberCount = entry.GetInt64FromBuffer2();
      }
      if (HasMore(entry)) found.verType = ReadCode<TUserVerificationType>(entry);
    });
  }
  if (fields.Failed()) return;
  auto found = m_Collected.Add<ChatSearchInfoRec>({id}, last, std::move(part));
  if (!found) return;
  LogChat(RecordText("ProcessSearchResult: Request: ", id, " | Results: ", found->size()));
  const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  const auto* const search = request ? request->As<SearchRequestRec>() : nullptr;
  if (IChatDaemon* const daemon = g_ChatDaemon)
    daemon->AddUserSearchResult(std::move(*found), search ? search->strKey : "");
  RequestDone(id);
}

// Channels

void TTradingRoomProtocolDecoder::ProcessChannelListDeprecated(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t user = fields.GetInt64FromBuffer2();
  std::vector<ChannelUpdateRec> part;
  for (const int64_t id : ReadIDs(fields)) part.push_back({.nChannelID = id});
  if (fields.Failed()) return;
  auto channels = m_Collected.Add<ChannelUpdateRec>({}, last, std::move(part));
  if (!channels) return;
  LogChat(RecordText("ProcessChannelListDeprecated: ChannelCount: ", channels->size(), " | ", user));
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddChannelList(user, std::move(*channels));
}

void TTradingRoomProtocolDecoder::ProcessChannelList(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t user = fields.GetInt64FromBuffer2();
  std::vector<ChannelUpdateRec> part;
  ReadEntries(fields, [&](TFields& entry) {
    ChannelUpdateRec& channel = part.emplace_back();
    if (HasMore(entry)) channel.nChannelID = entry.GetInt64FromBuffer2();
    if (HasMore(entry)) channel.nLastMsgId = entry.GetInt64FromBuffer2();
    if (HasMore(entry)) channel.dtLastInfoChange = entry.GetDateTimeFromBuffer();
    if (HasMore(entry)) channel.dtLastValidMessage = entry.GetDateTimeFromBuffer();
    if (HasMore(entry)) channel.cusUserState = ReadUserState(entry);
    if (!HasMore(entry)) return;
    channel.nLastReadMsgID = entry.GetInt64FromBuffer2();
    channel.cnsNotificationState = ReadCodeUpTo(entry, TChannelNotificationState::Disabled);
    channel.cutUserType = ReadCodeUpTo(entry, TChannelUserType::cutListener);
  });
  if (fields.Failed()) return;
  for (const ChannelUpdateRec& channel : part)
    LogChat("ProcessChannelList: " + ChannelUpdateRecToStr(channel));
  auto channels = m_Collected.Add<ChannelUpdateRec>({}, last, std::move(part));
  if (!channels) return;
  IChatDaemon* const daemon = g_ChatDaemon;
  LogChat(RecordText("ProcessChannelList: ChannelCount=", channels->size(), " UserID=", user,
                     " Manager=", daemon != nullptr));
  if (daemon) daemon->AddChannelList(user, std::move(*channels));
}

void TTradingRoomProtocolDecoder::ProcessPinnedList(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t user = fields.GetInt64FromBuffer2();
  std::vector<int64_t> part;
  for (uint8_t count = fields.GetByteFromBuffer(); count > 0 && !fields.Failed(); --count) {
    fields.GetSimpleWordFromBuffer();
    part.push_back(fields.GetInt64FromBuffer2());
  }
  if (fields.Failed()) return;
  auto channels = m_Collected.Add<int64_t>({0, "Pinned"}, last, std::move(part));
  if (!channels) return;
  LogChat(RecordText("ProcessPinnedList: PinnedCount: ", channels->size(), " | ", user));
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddPinnedList({-1, user, std::move(*channels)});
}

void TTradingRoomProtocolDecoder::ProcessChannelCreateResult(TFields& fields) {
  ChannelCreateResultRec result;
  result.nRequestID = fields.GetInt64FromBuffer2();
  result.nChannelID = fields.GetInt64FromBuffer2();
  result.bResult = ReadFlag(fields);
  result.strMessage = ReadText(fields);
  result.strMessageTranslated = ReadText(fields);
  const uint8_t value = fields.GetByteFromBuffer();
  if (fields.Failed()) return;

  m_tmrCreateChannel.SetEnabled(false);
  m_nChannelCreateRequest = -1;
  const int64_t id = result.nRequestID;
  const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  const auto* const creation = request ? request->As<ChannelCreateRequestRec>() : nullptr;
  if (creation) result.nPendingChannelID = creation->nPendingChannelID;
  LogChat("ProcessChannelCreateResult: " +
          (request ? PendingSendMsgToStr(*request)
                   : RecordText("Channel: ", result.nChannelID, " | Request: ", id)));
  if (result.nChannelID < 0) LogError(m_strName + ".ProcessChannelCreateResult : ChannelID negativo");
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->ChannelCreateResult(std::move(result), value);
  if (request) RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessChannelBasicInfo(TFields& fields) {
  ChannelBasicInfoRec channel;
  const int64_t id = ReadChannelBasics(fields, channel);
  const bool hasParent = ReadChannelDetails(fields, channel, &channel);
  if (fields.Failed()) return;
  if (hasParent) {
    LogChat(RecordText("ProcessChannelBasicInfo: ChannelID: ", channel.nChannelID,
                       " ChannelName: ", channel.strName, " ChannelParentID: ", channel.nParentChannelID));
  }
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddChannelBasicInfo(channel);
  RequestDone(id);
  if (id == -1) LogChat(RecordText("ProcessChannelBasicInfo: Channel: ", channel.nChannelID));
  SendDelayedInformation(chat::TRequestData(ChannelRequestRec()).index());
}

void TTradingRoomProtocolDecoder::ProcessChannelExtendedInfo(TFields& fields) {
  ChannelExtendedInfoRec channel;
  channel.nChannelID = fields.GetInt64FromBuffer2();
  channel.strName = ReadText(fields);
  channel.ChannelType = ReadCode<TChannelType>(fields);
  channel.dtCreated = fields.GetDateTimeFromBuffer();
  channel.nPhotoChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  channel.nDirectUserID = fields.GetInt64FromBuffer2();
  channel.nThumbnailChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  ReadChannelDetails(fields, channel, nullptr);
  if (fields.Failed()) return;
  LogChat(RecordText("ProcessChannelExtendedInfo: Channel: ", channel.nChannelID));
  chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_EXTENDED_INFO, std::move(channel));
}

// Messages

void TTradingRoomProtocolDecoder::ProcessChannelNewMessage(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2(), id = fields.GetInt64FromBuffer2();
  fields.GetSimpleWordFromBuffer();
  TChannelMessage message = ReadChannelMessage(fields);
  if (fields.Failed()) return;
  message.nRequestID = id;
  LogChat(RecordText("ProcessChannelNewMessage: Channel=", channel, message.ToString(), " Request=", id));
  chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_NEW_MESSAGE, std::move(message), channel);
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessChannelMessageSingle(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  fields.GetByteFromBuffer();
  const int64_t id = fields.GetInt64FromBuffer2();
  fields.GetSimpleWordFromBuffer();
  TChannelMessage message = ReadChannelMessage(fields);
  if (fields.Failed()) return;
  LogChat(RecordText("ProcessChannelMessageSingle: ChannelID=", channel, " MsgID=", message.nMsgID,
                     " RequestID=", id));
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddChannelMessageSingle(std::move(message), channel);
  RequestDone(id);
}

// Members of a channel

void TTradingRoomProtocolDecoder::TellUserStatus(const ChannelUserStatusRec& status,
                                                 std::string_view operation) {
  if (status.nUserID == m_nUserID) {
    LogChat(RecordText(operation, ": Channel=", status.nChannelID, " User=", status.nUserID,
                       " LastSent=", status.nLastSentMsgID, " LastRead=", status.nLastReadMsgID,
                       " Writing=", status.bWriting, " State=", CodeToName(status.cusUserState),
                       " UserType=", CodeToName(status.cutUserType), " InCall=", status.bInCall,
                       " NotificationState=", CodeToName(status.cnsNotificationState)));
  }
  if (IChatDaemon* const daemon = g_ChatDaemon) daemon->AddChannelUserStatus(status);
}

void TTradingRoomProtocolDecoder::ProcessChannelUserStatus(TFields& fields) {
  using enum TChannelUserState;
  ChannelUserStatusRec status;
  status.nChannelID = fields.GetInt64FromBuffer2();
  status.nUserID = fields.GetInt64FromBuffer2();
  status.nLastSentMsgID = fields.GetInt64FromBuffer2();
  status.nLastReadMsgID = fields.GetInt64FromBuffer2();
  status.bWriting = ReadFlag(fields);
  status.cusUserState = ReadUserState(fields);
  status.cnsNotificationState = ReadCode<TChannelNotificationState>(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  status.cutUserType = ReadCode<TChannelUserType>(fields);
  if (HasMore(fields)) status.nAuxValue = fields.GetSimpleIntegerFromBuffer();
  if (HasMore(fields)) status.bInCall = ReadFlag(fields);
  if (fields.Failed()) return;
  const TChannelUserState state = status.cusUserState;
  const bool isOut = state == cusRemoved || state == cusBanned || state == cusExpired || state == cusRejected;
  if (status.nUserID == m_nUserID && isOut) CleanPendingRequestsFromChannel(status.nChannelID);
  TellUserStatus(status, "ProcessChannelUserStatus");
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessAllUserChannelStatus(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  const auto ownNotification = ReadCode<TChannelNotificationState>(fields);
  fields.GetByteFromBuffer();
  std::vector<ChannelUserStatusRec> users;
  ReadEntries(fields, [&](TFields& entry) {
    ChannelUserStatusRec& status = users.emplace_back();
    status.nChannelID = channel;
    if (HasMore(entry)) status.nUserID = entry.GetInt64FromBuffer2();
    if (HasMore(entry)) status.nLastSentMsgID = entry.GetInt64FromBuffer2();
    if (HasMore(entry)) status.nLastReadMsgID = entry.GetInt64FromBuffer2();
    if (HasMore(entry)) status.bWriting = ReadFlag(entry);
    if (HasMore(entry)) status.cusUserState = ReadUserState(entry);
    if (HasMore(entry)) status.cutUserType = ReadCode<TChannelUserType>(entry);
    if (HasMore(entry)) status.nAuxValue = entry.GetSimpleIntegerFromBuffer();
    if (HasMore(entry)) status.bInCall = ReadFlag(entry);
    if (status.nUserID == m_nUserID) status.cnsNotificationState = ownNotification;
  });
  if (fields.Failed()) return;
  for (const ChannelUserStatusRec& status : users) TellUserStatus(status, "ProcessAllUserChannelStatus");
}

void TTradingRoomProtocolDecoder::ProcessUpdateUsersAttribute(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  TChatUserAttribute attribute{.nKind = fields.GetByteFromBuffer()};
  const bool isKnown = attribute.nKind == TChatUserAttribute::tatUserType;
  if (isKnown) attribute.nValue = fields.GetByteFromBuffer();
  const bool last = ReadFlag(fields);
  const int32_t expected = fields.GetSimpleIntegerFromBuffer();
  std::vector<int64_t> part = ReadIDs(fields);
  if (fields.Failed()) return;
  auto users = m_Collected.Add<int64_t>({channel, "Attribute"}, last, std::move(part));
  if (!users) return;
  const std::string text = ChatUserAttributeToStr(attribute),
                    where = m_strName + ".ProcessUpdateUsersAttribute: ";
  LogChat(RecordText("ProcessUpdateUsersAttribute: AttributeType: ", text, " | Channel ", channel));
  if (!isKnown) return LogError(where + "Unkown Attribute: " + text);
  if (std::ssize(*users) != expected) {
    LogError(RecordText(where, "Number of users received dont match. Expected ", expected, " Received ",
                        users->size()));
  }
  chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_USERS_ATTRIBUTE_CHANGED,
                     UsersAttributeChangeRec{channel, std::move(*users), attribute});
}

void TTradingRoomProtocolDecoder::ProcessChannelSearchMember(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2(), channel = fields.GetInt64FromBuffer2();
  std::vector<ChannelMemberSearchedRec> part;
  ReadEntries(fields, [&](TFields& entry) {
    ChannelMemberSearchedRec& member = part.emplace_back();
    member.nUserID = entry.GetInt64FromBuffer2();
    member.cusState = ReadCode<TChannelUserState>(entry);
    member.cutUserType = ReadCode<TChannelUserType>(entry);
    member.nUserChecksum = static_cast<uint32_t>(entry.GetSimpleIntegerFromBuffer());
    member.bInCall = ReadFlag(entry);
  });
  if (fields.Failed()) return;
  auto members = m_Collected.Add<ChannelMemberSearchedRec>({id}, last, std::move(part));
  if (!members) return;
  std::string users;
  for (const ChannelMemberSearchedRec& member : *members) users += std::to_string(member.nUserID) + ' ';
  LogChat(RecordText("ProcessChannelSearchMember: Automatic response | Count=", members->size(),
                     " ChannelID=", channel, " Users=", users));
  RequestDone(id);
  if (IChatChannelManager* const manager = g_ChatChannelManager)
    manager->AddMemberSearchResult(channel, std::move(*members));
}

void TTradingRoomProtocolDecoder::ProcessUserInfoChecksum(TFields& fields) {
  fields.GetByteFromBuffer();
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<TUserInfoChecksum> part;
  ReadEntries(fields, [&](TFields& entry) {
    const int64_t user = entry.GetInt64FromBuffer2();
    part.push_back({user, static_cast<uint32_t>(entry.GetSimpleIntegerFromBuffer())});
  });
  const bool last = ReadFlag(fields);
  if (fields.Failed()) return;

  PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  auto* const asked = request ? std::get_if<chat::TUserChecksumRequest>(&request->Data) : nullptr;
  chat::TUserChecksumRequest unasked;
  chat::TUserChecksumRequest& users = asked ? *asked : unasked;
  for (const TUserInfoChecksum& user : part) {
    Log(RecordText("ProcessUserInfoChecksum: User=", user.nUserID, " Checksum=", user.nChecksum));
    const auto place = std::ranges::lower_bound(users, user.nUserID, {}, &TUserInfoChecksum::nUserID);
    if (place != users.end() && place->nUserID == user.nUserID) {
      *place = user;
    } else {
      users.insert(place, user);
    }
  }
  if (asked && !last) return;
  chat::PostToWindow(chat::UserWindow(), WM_USER_INFO_CHECKSUM, std::move(users));
  RequestDone(id);
}

// Calls

void TTradingRoomProtocolDecoder::ProcessStreamingInfo(TFields& fields) {
  TStreamingInfoRec info;
  info.nUserID = fields.GetInt64FromBuffer2();
  info.nChannelID = fields.GetInt64FromBuffer2();
  const std::string_view part = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  const bool last = ReadFlag(fields);
  if (fields.Failed()) return;
  const std::pair key(info.nUserID, info.nChannelID);
  if (m_dctStreamingInfo.size() >= kMaxCalls && !m_dctStreamingInfo.contains(key)) m_dctStreamingInfo.clear();
  std::string& bytes = m_dctStreamingInfo[key];
  bytes += part;  // a part may end inside a character
  if (!last && bytes.size() <= kMaxCollectedText) return;
  info.strData = TextFromUtf16(Utf16FromText(bytes));
  m_dctStreamingInfo.erase(key);
  if (!last) return fields.Fail();

  LogChat("ProcessStreamingInfo: " + StreamingInfoRecToStr(info));
  if (IStreamingManager* const manager = g_StreamingManager) manager->RemoteStreamingInfo(info);
  const auto isOfCall = [&](const PendingSendMsg& request) {
    const auto* const sent = request.As<TStreamingInfoRec>();
    return sent && sent->nChannelID == info.nChannelID;
  };
  for (const int64_t id : m_lstPendingMessages.IDsIf(isOfCall)) RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessSTUNServerList(TFields& fields) {
  const int32_t size = fields.GetSimpleIntegerFromBuffer();
  const auto part = size > 0 ? Inflate(fields.GetBytes(static_cast<size_t>(size)), kMaxCollectedText) : "";
  const bool last = ReadFlag(fields);
  if (!part || m_strSTUNAddress.size() > kMaxCollectedText) fields.Fail();
  if (fields.Failed()) return m_strSTUNAddress.clear();
  m_strSTUNAddress += *part;
  if (!last) return;
  const std::string servers = TextFromUtf16(Utf16FromText(std::exchange(m_strSTUNAddress, {})));
  const PendingSendMsg* const request = m_lstPendingMessages.FindIf(
      [](const PendingSendMsg& pending) { return pending.As<chat::TSTUNServerRequest>() != nullptr; });
  if (request) RequestDone(request->nRequestID);
  IStreamingManager* const manager = g_StreamingManager;
  if (manager && !servers.empty()) manager->STUNServerList(servers);
}

}  // namespace kestro
