#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "community/NotificationCenterDataTypesU.h"

namespace kestro {

// The notifications of one channel, by their ids, and the file that keeps them.
class TNotificationMessageHistory {
 public:
  explicit TNotificationMessageHistory(const NotificationChannelIdentifier& channel)
      : m_nciChannel(channel) {}

  const NotificationChannelIdentifier& Channel() const { return m_nciChannel; }
  const std::vector<NotificationMessageRec>& Messages() const { return m_lstMessages; }
  NotificationMessageRec* Find(int64_t a_nMsgID);

  // A message that is there already gets the new content and keeps what was done with it here.
  const NotificationMessageRec& Put(NotificationMessageRec message);
  // From the first to the last of them, the channel then has these messages and no others.
  void Merge(std::vector<NotificationMessageRec> messages);
  void Replace(std::vector<NotificationMessageRec> messages);
  void SetDirty() { m_bDirty = true; }

  // From the channel's file. One that is damaged counts as empty.
  void Load();
  // Where something has changed. A history without messages has no file.
  void SaveToFile();
  // What has to be shown: all that is not read, and of the rest the newest, 20 together.
  TNotificationMessageHistory Clone() const;

 private:
  std::string FilePath() const;

  NotificationChannelIdentifier m_nciChannel;
  std::vector<NotificationMessageRec> m_lstMessages;
  bool m_bDirty = false;
};

}  // namespace kestro
