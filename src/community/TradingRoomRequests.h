#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "community/CommunityDecoder.h"
#include "community/TradingRoomDataTypesU.h"

// What is asked of the chat service, and the frames that carry it.
namespace kestro::chat {

struct TUserPhotoUpdate : TPhotoUpdateRequest {};
struct TChannelPhotoUpdate : TPhotoUpdateRequest {};
struct TSTUNServerRequest {
  int32_t nVersion = 0;
};
using TUserChecksumRequest = std::vector<TUserInfoChecksum>;

using TRequestData =
    std::variant<UserRequest, UserExtendedInfoRec, TUserPhotoUpdate, SearchRequestRec, ChannelRequestRec,
                 ChannelExtendedInfoRec, ChannelCreateRequestRec, ChannelNewMessageToSendRec,
                 TChannelPhotoUpdate, ChannelMessageActionToSendRec, TChannelFileHistoryRequest,
                 TStreamingInfoRec, TSTUNServerRequest, ChannelMemberSearchRequest, TUserStatusRequest,
                 TUserChecksumRequest>;

struct PendingSendMsg {
  int64_t nRequestID = -1;
  TRequestData Data;
  bool bSent = false;    // and not answered yet
  bool bRemove = false;  // was cancelled: its transfer stops at the next step

  // Of an upload.
  int64_t nFileSize = 0, nFilePos = 0;  // bytes that there are, and that were sent
  int64_t nFileID = -1;                 // which the server gave it
  bool bUploaded = false;               // the server has all of it
  bool bUnreadable = false;             // until it is tried again after a login
  // Of a download.
  int64_t nAskedFrom = 0;  // so much of it was here when it was last asked for

  template <class T>
  const T* As() const {
    return std::get_if<T>(&Data);
  }
  const std::string& UploadPath() const;  // empty: it uploads nothing
  bool IsDownload() const;                // one at a time
  int64_t FilePosition(int64_t received) const;  // in the file of a download that began in its middle
};

struct TRequestKind {
  std::string_view strName, strOperation;
  std::string_view strDelayed;  // for the log, when it has to wait; empty: nothing
};
const TRequestKind& KindOf(const PendingSendMsg& request);
std::string PendingSendMsgToStr(const PendingSendMsg& request);

// A message whose file was uploaded before goes with the number of that file.
std::vector<std::string> BuildFrames(const PendingSendMsg& request);
struct TUploadTarget {
  uint8_t nKind;
  int64_t nID;  // of the user or the channel
};
TUploadTarget UploadTargetOf(const PendingSendMsg& request);
std::string BuildFilePart(const PendingSendMsg& request, const std::string& name, const TFilePart& part,
                          std::string_view bytes);
std::string BuildAbort(const PendingSendMsg& request);  // ends an upload
TFrameWriter Head(uint8_t type, uint8_t version, int64_t requestID);

inline constexpr size_t kMaxChecksumUsers = 305;  // in a frame

}  // namespace kestro::chat
