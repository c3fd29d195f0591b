/*
 * Turns chat channel, user, message and call signalling records into short descriptive text, and
 * tells whether signalling data rejects or hangs up a call. The formatters keep no state and can
 * be called in any order: each reads one record and returns a new string, mostly joined by
 * RecordText, with enum values named through CodeToName. The two functions that read signalling
 * data share ParseObject, so malformed input becomes a null value there instead of an exception.
 * In several records the meaning of a numeric field depends on the request or action type, so that
 * type must be checked before the number is read.
 */
#include "community/TradingRoomDataTypesU.h"

#include <nlohmann/json.hpp>

#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using nlohmann::json;

// Null unless it is a JSON object. It comes from strangers and can be nested without end, so that a copy,
// which is made level by level, would overflow the stack.
json ParseObject(std::string_view text) {
  // The false argument turns exceptions off: bad text yields a discarded value, which fails the
  // is_object test below and so ends up null, just like valid JSON such as [1] or 5.
  json parsed = json::parse(text, nullptr, false);
  if (!parsed.is_object()) parsed = nullptr;
  return parsed;
}

// Keeps only the low byte, so 258 (0x102) gives reaction code 2. Higher bits are dropped without
// notice.
TReactionType ReactionOf(int64_t nValue1) { return static_cast<TReactionType>(nValue1 & 0xFF); }

}  // namespace

std::string EmbeddedLiveTypeToStr(TEmbeddedLiveType type) {
  return CodeToShortName(type, "elt", "Invalid Live Type");
}

// nValue is read as a user type only after the kind is confirmed; for another kind the cast would
// name an unrelated number.
std::string ChatUserAttributeToStr(TChatUserAttribute attribute) {
  if (attribute.nKind != TChatUserAttribute::tatUserType) return "Invalid Attribute Type";
  return "tatUserType - " + CodeToName(static_cast<TChannelUserType>(attribute.nValue));
}

std::string StreamingInfoRecToStr(const TStreamingInfoRec& info) {
  std::string text = RecordText("User: ", info.nUserID, " Channel: ", info.nChannelID);
  // Empty data is reported apart from invalid JSON, which it would otherwise be taken for, as
  // empty text does not parse.
  if (info.strData.empty()) return text + " | No data received";
  const std::string length = " | Length=" + std::to_string(info.strData.size());  // it can hold credentials
  const json data = ParseObject(info.strData);
  if (data.is_null()) return text + " | Invalid Json" + length;
  // Tested before the other members, so data holding both "description" and "hangup" is shown as a
  // description.
  if (const auto description = data.find("description"); description != data.end()) {
    // All three tests must pass before the value is read: operator[] on a const object needs an
    // existing key, and get<std::string> throws on a non-string. If one fails, the label is
    // printed with nothing after it.
    const bool hasType =
        description->is_object() && description->contains("type") && (*description)["type"].is_string();
    return text + " | Description: " + (hasType ? (*description)["type"].get<std::string>() : "");
  }
  // Order decides the label, as the first member found wins: {"hangup":1,"reject":1} prints
  // Reject.
  constexpr std::pair<const char*, const char*> kKinds[] = {{"reject", " | Reject"},
                                                            {"hangup", " | Hangup"},
                                                            {"iceCandidate", " | IceCandidate"},
                                                            {"callOffer", " | Call Offer"}};
  for (const auto& [member, name] : kKinds) {
    // Only the key's presence counts, so {"hangup":null} is still a Hangup.
    if (data.contains(member)) return text + name;
  }
  return text + " | Unknown" + length;
}

// Invalid or empty text gives false, because contains returns false on a null value. It looks at
// these two keys alone, so data that also has a "description" returns true here although
// StreamingInfoRecToStr labels it a description.
bool IsCallRejectOrHangup(std::string_view strData) {
  const json data = ParseObject(strData);
  return data.contains("reject") || data.contains("hangup");
}

std::string ChannelMessageHistoryRequestToStr(const ChannelMessageHistoryRequest& request) {
  return RecordText(request.bChecksumRequest ? "[Checksum] Channel: " : "Channel: ", request.nChannelID,
                    " | ", DateTimeMsToLogString(request.dtStart), " to ",
                    DateTimeMsToLogString(request.dtEnd), " | Count: ", request.nDesiredCount,
                    " | Request: ", request.nRequestID);
}

std::string ChannelRequestRecToStr(const ChannelRequestRec& request) {
  using enum TChannelRequestType;
  // Low byte of nValue1, for the request types that carry a small code or flag there. Cases that
  // need the full number, such as a file start or a parent channel, read request.nValue1 itself.
  const auto value = static_cast<uint8_t>(request.nValue1);
  const std::string text =
      RecordText("Channel: ", request.nChannelID, " ReqType: ", CodeToName(request.ReqType));
  // Both strings are built for every request, before its type is looked at, so CodeToName can be
  // handed a byte that is no user type. With a FileStart of 4098 it gets 2, and the result is
  // simply not used.
  const std::string user = " User=" + std::to_string(request.nID),
                    role = " Type=" + CodeToName(static_cast<TChannelUserType>(value));
  switch (request.ReqType) {
    case crtPhotoDownload:
    case crtFileDownload:
    case crtFileThumbnailDownload:
    case crtSmallPhotoDownload:
      return text + " FileStart=" + std::to_string(request.nValue1);
    case crtEnterUser:
    case crtChangeUserType:
      return text + user + role;
    case crtExitUser:
    case crtBanUser:
    case crtRemoveUserBan:
    case crtChannelDelete:
      return text + user;
    case crtMessageTyping:
      return text + RecordText(" Typing=", value != 0);
    case crtNotificationState:
      return text + " State=" + CodeToName(static_cast<TChannelNotificationState>(value));
    case crtUserStateChange:
      return text + user + " UserState=" + CodeToName(static_cast<TChannelUserState>(value));
    case crtMessageReactionList:
      // nID is a message ID here and in the read list, but a user ID in the cases that append
      // user.
      return text + RecordText(" MsgID=", request.nID, " Reaction=", CodeToName(ReactionOf(request.nValue1)));
    case crtMessageReadList:
      return text + " MsgID=" + std::to_string(request.nID);
    case crtChannelNameCheck:
      return text + RecordText(" Name=\"", request.strName, "\" ParentChannel=", request.nValue1);
    case crtUpdateUsersType:
      return text + role;
    // Types without a case still get the channel and request type, so a newly added one prints
    // without its other fields until it is listed above.
    default:
      return text;
  }
}

std::string UserExtendedInfoRecToStr(const UserExtendedInfoRec& user) {
  // The three search flags have no labels and are told apart by position alone: name, user name,
  // email.
  return RecordText("[EX User ", user.nUserID, " | ", user.strUsername, " | ", user.strName, " | ",
                    user.bAllowNameSearch, " | ", user.bAllowUserNameSearch, " | ", user.bAllowEmailSearch,
                    "]");
}

std::string ChannelExtendedInfoRecToStr(const ChannelExtendedInfoRec& channel) {
  return RecordText("[EX Channel: ", channel.nChannelID, " | ", channel.strName, " | ",
                    CodeToName(channel.ChannelType), " | ", channel.nDirectUserID, " | Ongoing Call",
                    channel.bOngoingCall, " | LiveType ", EmbeddedLiveTypeToStr(channel.eltLiveType),
                    " | LiveInfo ", channel.strLiveInfo, " | LiveStart ",
                    DateToLogString(channel.dtLiveStart), " | LiveEnd ", DateToLogString(channel.dtLiveEnd),
                    " | LastInfoChange ", DateTimeToStr(channel.dtLastInfoChange), " | CanHaveLives ",
                    channel.bCanHaveLives, "]");
}

std::string ChannelCreateRequestRecToStr(const ChannelCreateRequestRec& request) {
  return RecordText("strName: ", request.strName, " ChannelType: ", CodeToName(request.ChannelType),
                    " nDirectUserID: ", request.nDirectUserID,
                    " PendingChannelID: ", request.nPendingChannelID);
}

std::string ChannelNewMessageToSendRecToStr(const ChannelNewMessageToSendRec& message) {
  std::string text = RecordText("Channel: ", message.nChannelID, " PendingMsgID: ", message.nPendingMsgID,
                                " Type: ", CodeToName(message.cmtType));
  // -1 means no auxiliary ID and is left out; 0 is a value like others and is printed.
  if (message.nAuxID != -1) text += " AuxID: " + std::to_string(message.nAuxID);
  if (!message.strFilePath.empty()) text += " FilePath: " + message.strFilePath;
  return text;
}

std::string ChannelMessageActionToSendRecToStr(const ChannelMessageActionToSendRec& action) {
  // nValue1 is read only for a reaction change, through the same low-byte rule as in reaction list
  // requests. Other actions print strText, even when it is empty.
  const std::string detail = action.Action == TChannelMessageAction::cmaChangeReaction
                                 ? " Reaction: " + CodeToName(ReactionOf(action.nValue1))
                                 : " Text: " + action.strText;
  return RecordText("Channel: ", action.nChannelID, " MsgID: ", action.nMsgID,
                    " Action: ", CodeToName(action.Action), detail);
}

std::string ChannelUpdateRecToStr(const ChannelUpdateRec& channel) {
  return RecordText("ChannelID=", channel.nChannelID, " LastMessageID=", channel.nLastMsgId,
                    " LastInfoChangeDate=", DateToLogString(channel.dtLastInfoChange),
                    " UserState=", CodeToName(channel.cusUserState),
                    " LastValidMessageDate=", DateToLogString(channel.dtLastValidMessage),
                    " LastReadMsgID=", channel.nLastReadMsgID,
                    " NotificationState=", CodeToName(channel.cnsNotificationState),
                    " UserType=", CodeToName(channel.cutUserType));
}

}  // namespace kestro
