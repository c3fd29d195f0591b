#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "community/NotificationCenterDataTypesU.h"

namespace kestro {

class TNotificationMessageHistory;

// What a program that shows notifications offers to hear of them. This library offers none: the global stays
// null. All calls come on the Info client's thread; what they hand over by value belongs to the receiver.
class INotificationCenterManager {
 public:
  virtual void ChannelInvalid(const NotificationChannelIdentifier& channel) = 0;
  virtual void NewMessage(const NotificationChannelIdentifier& channel,
                          const NotificationMessageRec& message) = 0;
  virtual void MessageChanged(const NotificationChannelIdentifier& channel,
                              const NotificationMessageRec& message) = 0;
  virtual void ChannelList(uint16_t nBrokerID, int64_t nUserID, std::vector<int64_t> channels) = 0;
  virtual void ChannelBasicInfo(const NotificationChannelBasicInfoRec& channel) = 0;
  virtual void ChannelCreateResult(const ChannelCreateResultRec& result) = 0;
  virtual void ChannelHistory(TNotificationMessageHistory history) = 0;
  virtual void FileDownloadResult(NotificationFileDownloadResultRec file) = 0;  // of a channel's photo

 protected:
  ~INotificationCenterManager() = default;
};
inline constinit std::atomic<INotificationCenterManager*> g_NotificationCenterManager{nullptr};

}  // namespace kestro
