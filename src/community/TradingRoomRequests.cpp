/*
 * Turns a pending request into a line for the log and into the frames that go to the server. Two
 * visitors, TToText and TToFrame, hold one overload for each record type they handle, and the type
 * held in Data picks the overload. BuildFrames covers what fits in frames of its own, and splits
 * streaming data; files go through BuildFilePart and BuildAbort instead. The functions only read
 * the request, so positions and file numbers must be filled in before they are called.
 */
#include "community/TradingRoomRequests.h"

#include "core/Text.h"
#include "records/RecordText.h"

namespace kestro::chat {
namespace {

constexpr uint8_t kToServer = 22;
constexpr size_t kMaxStreamingPart = 3038;

// KindOf looks up a row by the index of the variant, so the rows must stand in the order of the
// alternatives of TRequestData. The last text is what Issue logs when a request has to wait; where
// it is empty, Issue logs nothing.
constexpr TRequestKind kKinds[] = {{"UserRequest", "UserRequest", "Delayed "},
                                   {"UserChangeInfo", "RequestUserChangeInfo", ""},
                                   {"UserPhotoUpdate", "RequestUserPhotoUpdate", ""},
                                   {"SearchUser", "SearchUser", ""},
                                   {"ChannelRequest", "ChannelRequest", "Delayed "},
                                   {"ChannelChangeInfo", "RequestChannelChangeInfo", ""},
                                   {"ChannelCreate", "RequestChannelCreate", ""},
                                   {"ChannelNewMessage", "ChannelNewMessage", "Delayed Upload "},
                                   {"ChannelPhotoUpdate", "RequestChannelPhotoUpdate", ""},
                                   {"ChannelMessageAction", "ChannelMessageAction", ""},
                                   {"FileHistory", "RequestChannelFileHistory", "Delayed "},
                                   {"StreamingInfo", "SendStreamingInfo", "Delayed "},
                                   {"STUNServerRequest", "RequestSTUNServerList", "Delayed "},
                                   {"ChannelSearchMember", "RequestChannelSearchMember", ""},
                                   {"UserStatusRequest", "SendUserStatusRequest", "Delayed | "},
                                   {"UserChecksumRequest", "SendUserChecksumRequest", "Delayed | "}};
// Catches a missing row when a type is added, but not two rows in the wrong order.
static_assert(std::size(kKinds) == std::variant_size_v<TRequestData>);

struct TToText {
  const PendingSendMsg& request;

  std::string Upload(std::string_view label, const TPhotoUpdateRequest& photo) const {
    return RecordText(label, photo.nID, " Path=\"", photo.strPath, "\" FileID=", request.nFileID,
                      " FilePos=", request.nFilePos);
  }

  std::string operator()(const UserRequest& user) const {
    return RecordText("[UserRequest] | User=", user.nUserID, " UserReq=", CodeToName(user.ReqType));
  }
  std::string operator()(const UserExtendedInfoRec& user) const {
    return "[UserChangeInfo] | " + UserExtendedInfoRecToStr(user);
  }
  std::string operator()(const TUserPhotoUpdate& photo) const {
    return Upload("[UserPhotoUpdate] | User=", photo);
  }
  std::string operator()(const SearchRequestRec& search) const {
    constexpr size_t kMaxKey = 100;
    // Only the log is shortened; the frame gets the key as it is. The length is measured before
    // trimming: 99 letters and 5 blanks make 104, so the blanks go, while a key of 100 or fewer is
    // logged with its blanks.
    const std::string key = TextLength(search.strKey) > kMaxKey
                                ? std::string(Trim(TextLeft(Trim(search.strKey), kMaxKey)))
                                : search.strKey;
    return RecordText("[SearchUser] | Path=\"", key, "\" StartPos=", search.nStartPos,
                      " ItemCount=", search.nItemCount, " Filter=", CodeToName(search.Filter));
  }
  // Taken by value because nValue1 is changed for the log. A download that goes on shows the
  // position it really asks from, the same one that TToFrame writes, and the stored request keeps
  // its starting value.
  std::string operator()(ChannelRequestRec channel) const {
    if (request.nAskedFrom > 0) channel.nValue1 = request.FilePosition(request.nAskedFrom);
    return "[ChannelRequest] | " + ChannelRequestRecToStr(channel);
  }
  std::string operator()(const ChannelExtendedInfoRec& channel) const {
    return "[ChannelChangeInfo] | " + ChannelExtendedInfoRecToStr(channel);
  }
  std::string operator()(const ChannelCreateRequestRec& channel) const {
    return "[ChannelCreate] | " + ChannelCreateRequestRecToStr(channel);
  }
  std::string operator()(const ChannelNewMessageToSendRec& message) const {
    return RecordText("[NewMessage] | FileID=", request.nFileID, " FilePos=", request.nFilePos, " | ",
                      ChannelNewMessageToSendRecToStr(message));
  }
  std::string operator()(const TChannelPhotoUpdate& photo) const {
    return Upload("[ChannelPhotoUpdate] | Channel=", photo);
  }
  std::string operator()(const ChannelMessageActionToSendRec& action) const {
    return "[MessageAction] | " + ChannelMessageActionToSendRecToStr(action);
  }
  std::string operator()(const TChannelFileHistoryRequest& history) const {
    return RecordText("[FileHistory] | Channel: ", history.nChannelID, " | FinalMsg: ", history.nFinalMsgID,
                      " | Count: ", history.nDesiredCount);
  }
  std::string operator()(const TStreamingInfoRec& info) const {
    return "[StreamingInfo] | " + StreamingInfoRecToStr(info);
  }
  std::string operator()(const TSTUNServerRequest& stun) const {
    return RecordText("[STUNServerRequest] | Version=", stun.nVersion);
  }
  std::string operator()(const ChannelMemberSearchRequest& search) const {
    return RecordText("[ChannelSearchMember] | Channel: ", search.nChannelID, "StartItem=", search.nStartItem,
                      "ItemCount=", search.nItemCount, " Key=\"", search.strSearchKey, "\"");
  }
  std::string operator()(const TUserStatusRequest& status) const {
    return RecordText("[UserStatusRequest] | Channel=", status.nChannelID);
  }
  std::string operator()(const TUserChecksumRequest& users) const {
    return RecordText("[UserChecksumRequest] | Count=", users.size());
  }
};

// Fields are written without names, so the order and width of the calls are the format that the
// server reads. Swapping two calls or changing a type changes the meaning of what follows.
struct TToFrame {
  const PendingSendMsg& request;

  TFrameWriter Start(uint8_t type, uint8_t version = 0) const {
    return Head(type, version, request.nRequestID);
  }

  TFrameWriter operator()(const UserRequest& user) const {
    TFrameWriter frame = Start(1);
    frame.Int64(user.nUserID).Byte(static_cast<uint8_t>(user.ReqType));
    // For a user FilePosition adds nothing, so this is the count of bytes that have already come,
    // and 0 for a query that is no download.
    frame.Int64(request.FilePosition(request.nAskedFrom)).CutTextUTF8(user.strName);
    return frame;
  }
  // Changes come with a mark before each field that is there.
  TFrameWriter operator()(const UserExtendedInfoRec& user) const {
    TFrameWriter frame = Start(3);
    frame.Int64(user.nUserID).Byte(1).CutTextUTF8(user.strName).Byte(1).CutTextUTF8(user.strEmail);
    frame.Byte(1).CutTextUTF8(user.strUsername).Byte(1).Byte(static_cast<uint8_t>(user.Language));
    for (const bool allows : {user.bAllowNameSearch, user.bAllowUserNameSearch, user.bAllowEmailSearch}) {
      frame.Byte(1).Bool(allows);
    }
    // An empty description is sent as not there: a false mark with no text behind it. The mention
    // setting after it has no mark.
    frame.Bool(!user.strDescription.empty());
    if (!user.strDescription.empty()) frame.CutTextUTF8(user.strDescription);
    frame.Byte(static_cast<uint8_t>(user.nmcMentionConfig));
    return frame;
  }
  TFrameWriter operator()(const SearchRequestRec& search) const {
    TFrameWriter frame = Start(4);
    frame.CutTextUTF8(search.strKey).Integer(search.nStartPos).Integer(search.nItemCount);
    frame.Byte(static_cast<uint8_t>(search.Filter));
    return frame;
  }
  TFrameWriter operator()(const ChannelCreateRequestRec& channel) const {
    TFrameWriter frame = Start(5, 2);
    frame.CutTextUTF8(channel.strName).Byte(static_cast<uint8_t>(channel.ChannelType));
    frame.Int64(channel.nDirectUserID).CutTextUTF8(channel.strDescription);
    frame.Byte(static_cast<uint8_t>(channel.cutDefaultUserType));
    frame.Byte(static_cast<uint8_t>(channel.hutHideUsers)).Bool(channel.bBlockForward);
    frame.Bool(channel.bBlockAttachmentSaving).Bool(channel.bBlockGroupInvite);
    frame.Bool(channel.bBlockListenerReactions).Int64(channel.nParentGroup);
    return frame;
  }
  TFrameWriter operator()(const ChannelRequestRec& channel) const {
    TFrameWriter frame = Start(6);
    frame.Int64(channel.nChannelID).Byte(static_cast<uint8_t>(channel.ReqType));
    frame.Int64(channel.nID);
    // The same place in the frame serves two purposes: a download puts the position to read from
    // there, any other request its own nValue1.
    frame.Int64(request.IsDownload() ? request.FilePosition(request.nAskedFrom) : channel.nValue1);
    // The name can be left out only because it is last; no mark tells whether it is there.
    if (!channel.strName.empty()) frame.CutTextUTF8(channel.strName);
    return frame;
  }
  TFrameWriter operator()(const ChannelExtendedInfoRec& channel) const {
    TFrameWriter frame = Start(8, 2);
    // Here the type of the channel decides, not the text: an empty description still goes out for
    // a channel that is not direct, unlike that of a user.
    const bool hasDescription = channel.ChannelType != TChannelType::chtDirect;
    frame.Int64(channel.nChannelID).Byte(1).CutTextUTF8(channel.strName);
    frame.Byte(1).Byte(static_cast<uint8_t>(channel.ChannelType)).Bool(hasDescription);
    if (hasDescription) frame.CutTextUTF8(channel.strDescription);
    frame.Byte(1).Byte(static_cast<uint8_t>(channel.cutDefaultUserType));
    frame.Byte(1).Byte(static_cast<uint8_t>(channel.hutHideUsers)).Byte(1).Bool(channel.bBlockForward);
    frame.Byte(1).Bool(channel.bBlockAttachmentSaving).Byte(1).Bool(channel.bBlockGroupInvite);
    // From here on the fields have no marks and are written whatever they hold, so they are told
    // apart by their place alone.
    frame.Bool(channel.bBlockListenerReactions).Byte(static_cast<uint8_t>(channel.eltLiveType));
    frame.CutTextUTF8(channel.strLiveInfo).CutTextUTF8(channel.strLiveName);
    frame.Double(channel.dtLiveStart).Double(channel.dtLiveEnd);
    const TPinnedMessage& pinned = channel.pmPinnedMessage;
    frame.CutTextUTF8(pinned.strMessage).Int64(pinned.nMsgID).Int64(pinned.nAuthorID);
    frame.Double(pinned.dtMessageDate).Byte(static_cast<uint8_t>(pinned.cmtType));
    frame.CutTextUTF8(pinned.strFileName).Bool(channel.bBlockSendLinks);
    return frame;
  }
  TFrameWriter operator()(const ChannelNewMessageToSendRec& message) const {
    TFrameWriter frame = Start(9, 1);
    frame.Int64(message.nChannelID).Int64(message.nAuxID);
    // The file number comes from the pending request and not from the record, so it has to be set
    // there before this frame is built.
    frame.CutTextUTF8(message.strText).Int64(request.nFileID);
    frame.Byte(static_cast<uint8_t>(message.cmtType)).Bool(message.bParseMsg);
    return frame;
  }
  TFrameWriter operator()(const ChannelMessageActionToSendRec& action) const {
    TFrameWriter frame = Start(10, 1);
    frame.Int64(action.nChannelID).Int64(action.nMsgID).Byte(static_cast<uint8_t>(action.Action));
    frame.CutTextUTF8(action.strText).Int64(action.nValue1).Bool(action.bParseMsg);
    return frame;
  }
  // Writes type and version by hand because Head would add the number. The server therefore gets
  // no number that its answer could repeat.
  TFrameWriter operator()(const TSTUNServerRequest& stun) const {
    TFrameWriter frame(kToServer);  // without the number of the request
    frame.Byte(15).Byte(0).Integer(stun.nVersion);
    return frame;
  }
  TFrameWriter operator()(const TChannelFileHistoryRequest& history) const {
    TFrameWriter frame = Start(16);
    frame.Int64(history.nChannelID).Int64(history.nFinalMsgID);
    frame.Integer(static_cast<int32_t>(history.nDesiredCount));
    return frame;
  }
  TFrameWriter operator()(const ChannelMemberSearchRequest& search) const {
    TFrameWriter frame = Start(17);
    frame.Int64(search.nChannelID).TextAnsi(search.strSearchKey);
    frame.Integer(search.nStartItem).Integer(search.nItemCount);
    return frame;
  }
  TFrameWriter operator()(const TUserStatusRequest& status) const {
    TFrameWriter frame = Start(20);
    frame.Int64(status.nChannelID);
    return frame;
  }
  TFrameWriter operator()(const TUserChecksumRequest& users) const {
    // The size of an entry fits its own word of 2 bytes and the user number of 8. Only the numbers
    // of the users are sent. CheckUsers has already split the list, so the count written as a word
    // is at most kMaxChecksumUsers.
    constexpr uint16_t kEntrySize = 10;
    TFrameWriter frame = Start(21);
    frame.Word(static_cast<uint16_t>(users.size()));
    for (const TUserInfoChecksum& user : users) frame.Word(kEntrySize).Int64(user.nUserID);
    return frame;
  }
};

TFrameWriter FilePartHead(const PendingSendMsg& request, TUploadTarget target) {
  TFrameWriter frame = Head(13, 0, request.nRequestID);
  frame.Byte(target.nKind).Int64(target.nID);
  return frame;
}

}  // namespace

// An empty path means that there is no file to send, and callers choose between upload and plain
// frames by it. The result is a reference into the request and lasts no longer than the record;
// the shared empty string is never destroyed, so it stays valid to the end of the program.
const std::string& PendingSendMsg::UploadPath() const {
  static const std::string* const none = new std::string;
  if (const auto* const photo = As<TUserPhotoUpdate>()) return photo->strPath;
  if (const auto* const photo = As<TChannelPhotoUpdate>()) return photo->strPath;
  const auto* const message = As<ChannelNewMessageToSendRec>();
  return message ? message->strFilePath : *none;
}

// Decides more than the name of the request: downloads go one at a time, Issue sets nAskedFrom
// only for them, and their frame carries a position. A new kind of download has to be added here
// to get all three.
bool PendingSendMsg::IsDownload() const {
  if (const auto* const user = As<UserRequest>()) {
    using enum TUserRequestType;
    return user->ReqType == urtPhotoDownload || user->ReqType == urtSmallPhotoDownload;
  }
  using enum TChannelRequestType;
  const auto* const channel = As<ChannelRequestRec>();
  return channel &&
         (channel->ReqType == crtPhotoDownload || channel->ReqType == crtFileDownload ||
          channel->ReqType == crtFileThumbnailDownload || channel->ReqType == crtSmallPhotoDownload);
}

// A channel request may itself start inside the file. With nValue1 at 1000 and 500 bytes received
// the result is 1500; a negative nValue1 counts as 0, which gives 500.
int64_t PendingSendMsg::FilePosition(int64_t received) const {
  const auto* const channel = As<ChannelRequestRec>();
  return received + (channel ? std::max<int64_t>(channel->nValue1, 0) : 0);
}

const TRequestKind& KindOf(const PendingSendMsg& request) { return kKinds[request.Data.index()]; }

std::string PendingSendMsgToStr(const PendingSendMsg& request) {
  return RecordText(std::visit(TToText{request}, request.Data), " | RequestID=", request.nRequestID,
                    " Sent=", request.bSent, " Remove=", request.bRemove);
}

TFrameWriter Head(uint8_t type, uint8_t version, int64_t requestID) {
  TFrameWriter frame(kToServer);
  frame.Byte(type).Byte(version).Int64(requestID);
  return frame;
}

// A photo gives an empty list, since Issue sends it through UploadFile. The branches must be
// decided at compile time, because TToFrame has no overload for photos or streaming data.
std::vector<std::string> BuildFrames(const PendingSendMsg& request) {
  std::vector<std::string> frames;
  std::visit(
      [&]<class T>(const T& data) {
        if constexpr (std::is_same_v<T, TStreamingInfoRec>) {
          std::string_view left = data.strData;
          // Data of 7000 bytes goes out as parts of 3038, 3038 and 924, with the closing flag true
          // only on the third. Empty data still makes one frame, which is first and last at once.
          // All parts carry the same request number.
          do {
            const std::string_view part = left.substr(0, kMaxStreamingPart);
            left.remove_prefix(part.size());
            frames.push_back(Head(14, 0, request.nRequestID)
                                 .Int64(data.nUserID)
                                 .Int64(data.nChannelID)
                                 .TextUTF8(part)
                                 .Bool(left.empty())
                                 .Finish(kMaxCommunityFrame));
          } while (!left.empty());
        } else if constexpr (!std::is_base_of_v<TPhotoUpdateRequest, T>) {  // photos go as files
          frames.push_back(TToFrame{request}(data).Finish(kMaxCommunityFrame));
        }
      },
      request.Data);
  return frames;
}

TUploadTarget UploadTargetOf(const PendingSendMsg& request) {
  constexpr uint8_t kAttachment = 0, kChannelPhoto = 1, kUserPhoto = 3;
  if (const auto* const photo = request.As<TUserPhotoUpdate>()) return {kUserPhoto, photo->nID};
  if (const auto* const photo = request.As<TChannelPhotoUpdate>()) return {kChannelPhoto, photo->nID};
  // A message's file has no user or channel of its own to name, hence -1.
  return {kAttachment, -1};
}

// The size is that of the whole file, not of this part, and is repeated with the name in each
// part.
std::string BuildFilePart(const PendingSendMsg& request, const std::string& name, const TFilePart& part,
                          std::string_view bytes) {
  return FilePartHead(request, UploadTargetOf(request))
      .Bool(part.bFirst)
      .Bool(part.bConfirm)
      .Bool(part.bLast)
      .Int64(request.nFileSize)
      .TextUTF8(name)
      .TextUTF8(bytes)  // counted in the same way
      .Finish(kMaxCommunityFrame);
}

// Keeps the layout of BuildFilePart, with another kind but the same target number. The two zero
// words stand where the name and the bytes would be, so both are empty. With nFilePos at 0 the
// flags are true, false, true; after some of the file has gone the first one is false.
std::string BuildAbort(const PendingSendMsg& request) {
  constexpr uint8_t kAbort = 5;
  return FilePartHead(request, {kAbort, UploadTargetOf(request).nID})
      .Bool(request.nFilePos == 0)
      .Bool(false)
      .Bool(true)
      .Int64(request.nFileSize)
      .Word(0)
      .Word(0)
      .Finish();
}

}  // namespace kestro::chat
