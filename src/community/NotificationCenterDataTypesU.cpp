/*
 * Turns the notification centre's identifiers, requests and messages into one-line texts for the
 * log and leaves out values that say nothing in the case at hand.
 */
#include "community/NotificationCenterDataTypesU.h"

#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

std::string NotificationChannelIdentifier::ToString() const {
  return RecordText("Broker=", nBrokerID, " Channel=", nChannelID);
}

std::string NotificationMessageRecToStr(const NotificationMessageRec& message) {
  // 0 is the default and means that no request brought the message, so only positive ids are
  // shown.
  const std::string request =
      message.nRequestID > 0 ? " | RequestID=" + std::to_string(message.nRequestID) : "";
  // Title Link is the title of the link; the message's own title and text don't go into the log.
  return RecordText("MsgID=", message.nMsgID, request, " Link=", message.strLink,
                    " Title Link=", message.strLinkTitle);
}

std::string NotificationMessageActionToSendRecToStr(const NotificationMessageActionToSendRec& action) {
  return RecordText(action.ToString(), " MsgID=", action.nMsgID, " Action=", CodeToName(action.Action),
                    " Text=\"", action.strText, "\" Value1=", action.nValue1);
}

std::string NotificationChannelRequestRecToStr(const NotificationChannelRequestRec& request) {
  const std::string text = request.ToString() + " ReqType=" + CodeToName(request.ReqType);
  // For other types nID can mean something else, such as the pending channel that
  // ProcessChannelCreateResult takes from it, so it isn't printed as a message.
  const bool isFile = request.ReqType == TChannelRequestType::crtFileDownload ||
                      request.ReqType == TChannelRequestType::crtFileThumbnailDownload;
  return isFile ? text + RecordText(" MsgID=", request.nID, " Position=", request.nValue1) : text;
}

std::string NotificationMessageHistoryRequestToStr(const NotificationMessageHistoryRequest& request) {
  return RecordText(request.bChecksumRequest ? "[Checksum] " : "", request.ToString(), " | ",
                    DateToLogString(request.dtStart), " to ", DateToLogString(request.dtEnd),
                    " | Count=", request.nDesiredCount, " | RequestID=", request.nRequestID);
}

}  // namespace kestro
