#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "records/CodeTable.h"
#include "records/TradingRoomDataTypesU.h"

// Requests to the notification centre, in which brokers write to their customers.
namespace kestro {

KESTRO_CODES(TNotificationMessageAction, nmaMsgRead, nmaMsgSent, nmaMsgLinkClicked, nmaUnknown = 255);

struct NotificationChannelIdentifier {
  uint16_t nBrokerID = 0;
  int64_t nChannelID = -1;

  bool operator==(const NotificationChannelIdentifier&) const = default;
};

struct NotificationChannelRequestRec : NotificationChannelIdentifier {
  TChannelRequestType ReqType{};
  int64_t nID = -1, nValue1 = -1;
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

}  // namespace kestro
