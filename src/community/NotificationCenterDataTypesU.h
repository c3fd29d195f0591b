#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "community/TradingRoomDataTypesU.h"
#include "records/CodeTable.h"

// The notification centre, in which brokers write to their customers: requests and what answers them.
namespace kestro {

KESTRO_CODES(TNotificationMessageType, nmtText, nmtTextAndStartup, nmtTextAndInstant, nmtSpotLight1,
             nmtSpotLight2);
KESTRO_CODES(TNotificationMessageAction, nmaMsgRead, nmaMsgSent, nmaMsgLinkClicked, nmaUnknown = 255);

struct NotificationChannelIdentifier {
  uint16_t nBrokerID = 0;
  int64_t nChannelID = -1;

  bool operator==(const NotificationChannelIdentifier&) const = default;
  std::string ToString() const;
};

struct NotificationChannelRequestRec : NotificationChannelIdentifier {
  TChannelRequestType ReqType{};
  int64_t nID = -1, nValue1 = -1;  // for downloads: the message, and the byte to begin at
};

struct TNotificationHistoryRequest : NotificationChannelIdentifier {
  bool bServ = false;  // from the server, whatever is stored
};

struct NotificationMessageActionToSendRec : NotificationChannelIdentifier {
  int64_t nMsgID = -1;
  TNotificationMessageAction Action{};
  std::string strText;
  int64_t nValue1 = -1;
};

// Messages that were shown.
struct TNotificationPopedUpRec : NotificationChannelIdentifier {
  std::vector<int64_t> lstMsgID;
};

struct NotificationMessageRec {
  int64_t nMsgID = 0, nAuthorID = 0;
  TDateTime dtDate = 0;
  std::string strText, strTitle;
  TDateTime dtSent = 0, dtRead = 0;  // dtRead is 0 until it is read
  TNotificationMessageType MsgType{};
  std::string strFileName;  // attached
  int64_t nFileSize = 0;
  std::string strLink, strLinkTitle;
  int64_t nRequestID = 0;                         // whose answer brought it; not stored
  std::string strFullFilePath, strThumbnailPath;  // the attachment here, once it is downloaded
  bool bIsRead = false;
  bool bHasPopedUp = false;  // was shown on this computer
};

struct NotificationMessageHistoryRequest : NotificationChannelIdentifier {
  TDateTime dtStart = 0, dtEnd = 0;  // 0: open
  int32_t nDesiredCount = 0;
  int64_t nRequestID = -1;
  bool bChecksumRequest = false;  // the answer replaces what is stored
};

struct NotificationMessageChecksumRequest : NotificationChannelIdentifier {
  TDateTime dtStart = 0;
};

// Of the messages of one day.
struct NotificationMessageChecksumRec {
  TDateTime dtDate = 0;
  uint32_t nChecksum = 0;
};

struct NotificationChannelBasicInfoRec : NotificationChannelIdentifier {
  std::string strName;
  TChannelType ChannelType{};
  int64_t nDirectUserID = 0;
  uint32_t nPhotoChecksum = 0, nThumbnailChecksum = 0;
};

struct NotificationFileDownloadRequest : NotificationChannelIdentifier {
  // Fetches the file even when it is there already, and saves it under a name of its own.
  static constexpr uint8_t kAlwaysNew = 1;

  int64_t nMsgID = -1;
  std::string strFileDir, strFileName;
  TChannelDownloadType DownloadType{};
  uint8_t RequestType = 0;
};

struct NotificationFileDownloadResultRec : NotificationChannelIdentifier {
  int64_t nMsgID = -1, nUserID = -1;
  TChannelDownloadType DownloadType{};
  std::string strFullPath;
  int32_t nProgress = 0;  // percent
  bool bCanceled = false;
  uint8_t RequestType = 0;
  std::string FileMemory;  // the whole file, once it is complete
  std::string strFileExtension;
};

std::string NotificationMessageRecToStr(const NotificationMessageRec& message);
std::string NotificationMessageActionToSendRecToStr(const NotificationMessageActionToSendRec& action);
std::string NotificationChannelRequestRecToStr(const NotificationChannelRequestRec& request);
std::string NotificationMessageHistoryRequestToStr(const NotificationMessageHistoryRequest& request);

}  // namespace kestro
