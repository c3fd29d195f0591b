#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "community/NotificationMessageHistoryU.h"

namespace kestro {

// What the histories ask of the notification centre.
class INotificationRequests {
 public:
  virtual void ChannelMessageHistory(NotificationMessageHistoryRequest request) = 0;
  virtual void ChannelMessageChecksum(NotificationMessageChecksumRequest request) = 0;
  virtual void ChannelRequest(NotificationChannelRequestRec request) = 0;

 protected:
  ~INotificationRequests() = default;
};

// Keeps the notifications of each channel as the server has them, and what was done with them here: read,
// shown, downloaded. After each answer it compares the days with the server's and, where they differ, fetches
// the channel anew.
class TNotificationHistoryManager {
 public:
  explicit TNotificationHistoryManager(INotificationRequests& a_Parent) : m_Parent(a_Parent) {}
  ~TNotificationHistoryManager();

  // Shows what is stored; from the server, whatever is newer or, for a comparison, everything.
  void RequestHistory(const NotificationChannelIdentifier& a_nciChannel, bool a_bChecksumRequest, bool bServ);
  void MessageReceived(const NotificationChannelIdentifier& a_nciChannel, NotificationMessageRec message);
  void AddHistory(const NotificationChannelIdentifier& a_nciChannel,
                  std::vector<NotificationMessageRec> messages);
  void ReplaceHistory(const NotificationChannelIdentifier& a_nciChannel,
                      std::vector<NotificationMessageRec> messages);
  void CompareChecksum(const NotificationChannelIdentifier& a_nciChannel,
                       const std::vector<NotificationMessageChecksumRec>& a_lstChecksumServer);
  void DownloadFileRequest(NotificationFileDownloadRequest request);
  void DownloadMessageFile(NotificationFileDownloadResultRec result);
  void MarkAsRead(const NotificationChannelIdentifier& a_nciChannel, int64_t a_nMessageID);
  void MarkPopedUp(const NotificationChannelIdentifier& a_nciChannel, int64_t a_nMessageID);
  void InvalidChannel(const NotificationChannelIdentifier& a_nciChannel);

 private:
  TNotificationMessageHistory* FindHistory(const NotificationChannelIdentifier& channel);
  TNotificationMessageHistory& GetHistory(const NotificationChannelIdentifier& channel);
  void Save(TNotificationMessageHistory& history);
  void Store(TNotificationMessageHistory& history);
  void RequestChecksum(const TNotificationMessageHistory& history);
  void SaveFile(NotificationFileDownloadRequest request, const NotificationFileDownloadResultRec& result);
  void SetPath(const NotificationFileDownloadRequest& request, const std::string& path);

  INotificationRequests& m_Parent;
  std::list<TNotificationMessageHistory> m_lstHistories;
  std::list<NotificationFileDownloadRequest> m_lstDownload;  // not finished
};

}  // namespace kestro
