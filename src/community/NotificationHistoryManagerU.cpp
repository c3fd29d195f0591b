/*
 * Keeps the notification messages of channels in memory and on disk, brings them in step with the
 * server and tells g_NotificationCenterManager what changed. A history is loaded when GetHistory
 * is first asked for it and stays in m_lstHistories until InvalidChannel drops it. Messages merged
 * by AddHistory lead to a request for checksums by day, and CompareChecksum asks for the whole
 * history again when the server's days differ from those here. Downloads wait in m_lstDownload
 * from the request to the final answer, then the file is written and its path goes into the
 * message.
 */
#include "community/NotificationHistoryManagerU.h"

#include <algorithm>
#include <optional>

#include "community/CommunityDecoder.h"
#include "community/INotificationCenterManager.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Adds up the fields that are compared with the server, wrapping at 2^32. What is only known here,
// such as bIsRead, bHasPopedUp and the two file paths, stays out, so changing it causes no
// mismatch. Adding or dropping a field here would make the days differ from the server's.
uint32_t MessageChecksum(const NotificationMessageRec& message) {
  return Int64ByteSum(message.nMsgID) + Int64ByteSum(message.nAuthorID) + DoubleByteSum(message.dtDate) +
         DoubleByteSum(message.dtSent) + DoubleByteSum(message.dtRead) + Int64ByteSum(message.nFileSize) +
         static_cast<uint8_t>(message.MsgType) + StringCharSum(message.strTitle) +
         StringCharSum(message.strText) + StringCharSum(message.strLink) +
         StringCharSum(message.strLinkTitle) + StringCharSum(message.strFileName);
}

// One for each day that has messages, from the given one on.
std::vector<NotificationMessageChecksumRec> ComputeChecksum(const TNotificationMessageHistory& history,
                                                            TDateTime firstDay) {
  const int64_t start = HighResNowNs();
  std::vector<NotificationMessageChecksumRec> days;
  for (const NotificationMessageRec& message : history.Messages()) {
    const TDateTime day = DatePartOf(message.dtDate);
    if (CompareDateTimeMs(message.dtDate, firstDay) < 0) continue;
    // Only the last entry is looked at, so the messages must be in date order. Days 3, 3, 4 give
    // two entries; 3, 4, 3 would give three, with day 3 split in two.
    if (days.empty() || days.back().dtDate != day) days.push_back({.dtDate = day});
    days.back().nChecksum += MessageChecksum(message);
  }
  LogPerformance(RecordText("TNotificationHistoryManager.ComputeChecksum: ", history.Channel().ToString(),
                            " | ", DateToLogString(firstDay), " | ", days.size(), " Days"),
                 HighResNowNs() - start, PerformanceLogType::pltNotify);
  return days;
}

bool IsThumbnail(TChannelDownloadType type) { return type == TChannelDownloadType::dwtMessageThumbnail; }

}  // namespace

TNotificationHistoryManager::~TNotificationHistoryManager() {
  for (TNotificationMessageHistory& history : m_lstHistories) Save(history);
}

// What a full disk doesn't take keeps neither the next requests from the server nor the host alive.
void TNotificationHistoryManager::Save(TNotificationMessageHistory& history) {
  CallReported(this, "TNotificationHistoryManager.SaveToFile : ", [&] { history.SaveToFile(); });
}

// Looks only at what is in memory and returns null for a channel that was not loaded, whereas
// GetHistory loads it.
TNotificationMessageHistory* TNotificationHistoryManager::FindHistory(
    const NotificationChannelIdentifier& channel) {
  const auto found = std::ranges::find(m_lstHistories, channel, &TNotificationMessageHistory::Channel);
  return found != m_lstHistories.end() ? &*found : nullptr;
}

// The reference points into m_lstHistories, so it must not be used after InvalidChannel has
// removed the channel.
TNotificationMessageHistory& TNotificationHistoryManager::GetHistory(
    const NotificationChannelIdentifier& channel) {
  if (TNotificationMessageHistory* const history = FindHistory(channel)) return *history;
  TNotificationMessageHistory& history = m_lstHistories.emplace_back(channel);
  history.Load();
  return history;
}

// Histories

void TNotificationHistoryManager::RequestHistory(const NotificationChannelIdentifier& a_nciChannel,
                                                 bool a_bChecksumRequest, bool bServ) {
  // Without bServ the manager gets a copy of what is stored here, nothing is sent and
  // a_bChecksumRequest has no effect. With it the server is asked, either from 0 for everything or
  // from just after the newest message.
  constexpr int32_t kDesiredCount = 30;
  const TNotificationMessageHistory& history = GetHistory(a_nciChannel);
  if (!bServ) {
    if (INotificationCenterManager* const manager = g_NotificationCenterManager)
      manager->ChannelHistory(history.Clone());
    return;
  }
  // One millisecond is added so that the newest message is not asked for again: if it is from
  // 10:00:00.000, the request starts at 10:00:00.001. An empty history has no last message to
  // start from, hence the check before back() is used.
  const bool isWhole = a_bChecksumRequest || history.Messages().empty();
  m_Parent.ChannelMessageHistory({a_nciChannel,
                                  isWhole ? 0 : AddMillisecondsTo(history.Messages().back().dtDate, 1), 0,
                                  kDesiredCount, -1, a_bChecksumRequest});
}

void TNotificationHistoryManager::MessageReceived(const NotificationChannelIdentifier& a_nciChannel,
                                                  NotificationMessageRec message) {
  // For a channel not yet in memory this loads the history and gives it to the manager first, so
  // that the new message arrives there on top of the older ones.
  if (!FindHistory(a_nciChannel)) RequestHistory(a_nciChannel, false, false);
  INotificationCenterManager* const manager = g_NotificationCenterManager;
  if (!manager) return;
  TNotificationMessageHistory& history = GetHistory(a_nciChannel);
  // Must be found out before Put, after which the message would be found in either case. It
  // decides whether the manager hears of a change or of a new message.
  const bool isKnown = history.Find(message.nMsgID) != nullptr;
  const NotificationMessageRec& stored = history.Put(std::move(message));
  isKnown ? manager->MessageChanged(a_nciChannel, stored) : manager->NewMessage(a_nciChannel, stored);
}

void TNotificationHistoryManager::Store(TNotificationMessageHistory& history) {
  Save(history);
  if (INotificationCenterManager* const manager = g_NotificationCenterManager)
    manager->ChannelHistory(history.Clone());
}

void TNotificationHistoryManager::AddHistory(const NotificationChannelIdentifier& a_nciChannel,
                                             std::vector<NotificationMessageRec> messages) {
  TNotificationMessageHistory& history = GetHistory(a_nciChannel);
  history.Merge(std::move(messages));
  LogNotify(RecordText("TNotificationHistoryManager.AddHistory: ", a_nciChannel.ToString(),
                       " | Total Count: ", history.Messages().size()));
  Store(history);
  // Comes after the merge, because the first day to compare is taken from the merged messages.
  RequestChecksum(history);
}

// Unlike AddHistory, this asks for no checksum afterwards. With one, a mismatch that a fresh
// history doesn't cure could lead to the same request again and again.
void TNotificationHistoryManager::ReplaceHistory(const NotificationChannelIdentifier& a_nciChannel,
                                                 std::vector<NotificationMessageRec> messages) {
  TNotificationMessageHistory& history = GetHistory(a_nciChannel);
  history.Replace(std::move(messages));
  Store(history);
}

void TNotificationHistoryManager::InvalidChannel(const NotificationChannelIdentifier& a_nciChannel) {
  TNotificationMessageHistory* const history = FindHistory(a_nciChannel);
  if (!history) return;
  Save(*history);
  // Compares addresses, so exactly the entry saved above is removed. The pointer is dead from here
  // on.
  m_lstHistories.remove_if([&](const TNotificationMessageHistory& one) { return &one == history; });
}

// Checksums

// The first day may have begun before what is stored: from the second on, if there is one.
void TNotificationHistoryManager::RequestChecksum(const TNotificationMessageHistory& history) {
  const std::vector<NotificationMessageRec>& messages = history.Messages();
  // With messages on days 3, 3, 4 and 5 the request starts at day 4. With day 3 alone it starts at
  // 3, and with no messages at 0.
  TDateTime day = messages.empty() ? 0 : DatePartOf(messages.front().dtDate);
  const auto next = std::ranges::find_if(
      messages, [&](const NotificationMessageRec& message) { return DatePartOf(message.dtDate) != day; });
  if (next != messages.end()) day = DatePartOf(next->dtDate);
  m_Parent.ChannelMessageChecksum({history.Channel(), day});
}

void TNotificationHistoryManager::CompareChecksum(
    const NotificationChannelIdentifier& a_nciChannel,
    const std::vector<NotificationMessageChecksumRec>& a_lstChecksumServer) {
  const TNotificationMessageHistory* const history = FindHistory(a_nciChannel);
  if (!history || a_lstChecksumServer.empty()) return;
  const auto local = ComputeChecksum(*history, a_lstChecksumServer.front().dtDate);
  const auto& server = a_lstChecksumServer;
  const auto number = [](uint32_t checksum) { return Format("%.0n", checksum); };

  bool isSame = true;
  // Walks both lists by date, with i in the local days and j in the server's. With 3, 4, 5 on the
  // server and 3, 5 here, day 3 matches, day 4 moves only j, and day 5 matches again, but isSame
  // is already false. Each round moves at least one index, and j stops at the last server day, so
  // server[j] remains valid.
  for (size_t i = 0, j = 0; i < local.size();) {
    const bool isLast = j + 1 == server.size();  // all later days here are compared with it
    const std::string day = DateToLogString(server[j].dtDate), localDay = DateToLogString(local[i].dtDate);
    const int order = CompareDateTimeMs(server[j].dtDate, local[i].dtDate);
    if (order != 0) {
      const bool isMissing = order < 0 ? !isLast : i + 1 == local.size();
      LogNotify(RecordText(
          "   Erro 0 : [Server] ", day, order < 0 ? " < " : " > ", localDay,
          isMissing ? " [Local] Local file missing." : " [Local] Local file not found in server."));
      isSame = false;
      order < 0 && !isLast ? ++j : ++i;
      continue;
    }
    const uint32_t expected = server[j].nChecksum, found = local[i].nChecksum;
    // A zero from the server counts as a difference even if the local sum is zero too, so it also
    // leads to a new request.
    if (expected == 0) {
      LogNotify(
          "   Erro 3 : [Servidor não calculou checksum, não temos itens nesse dia ou todas as notificações "
          "foram "
          "desfeitas] : " +
          day);
      isSame = false;
    } else if (expected != found) {
      LogNotify(RecordText("   Erro 2 : [Server]:", day, " : ", number(expected), " <> ", number(found)));
      isSame = false;
    } else if (j == 0 || isLast) {
      LogNotify(RecordText(j == 0 ? " First OK : [Server] " : "  Last OK : [Server] ", day, " : ",
                           number(expected), " = ", number(found), " [Local]"));
    }
    ++i;
    if (!isLast) ++j;
  }
  // The loop ends with the local days, so server days after them go unseen there; only the sizes
  // show them. With no local days the loop doesn't run at all, and the sizes alone cause the
  // request.
  const bool isOK = isSame && local.size() == server.size();
  if (isSame) {
    LogNotify(RecordText(isOK ? " Check OK : Size Serv: " : " Check Error : Size Serv: ", server.size(),
                         " Size Local ", local.size()));
  }
  if (!isOK) RequestHistory(a_nciChannel, true, true);
}

// What was done with a message here

void TNotificationHistoryManager::MarkAsRead(const NotificationChannelIdentifier& a_nciChannel,
                                             int64_t a_nMessageID) {
  TNotificationMessageHistory* const history = FindHistory(a_nciChannel);
  NotificationMessageRec* const message = history ? history->Find(a_nMessageID) : nullptr;
  if (!message) return;
  // The mark is kept in memory and the history flagged as changed; the file is not written here
  // but at a later Save.
  message->bIsRead = true;
  history->SetDirty();
}

void TNotificationHistoryManager::MarkPopedUp(const NotificationChannelIdentifier& a_nciChannel,
                                              int64_t a_nMessageID) {
  TNotificationMessageHistory* const history = FindHistory(a_nciChannel);
  NotificationMessageRec* const message = history ? history->Find(a_nMessageID) : nullptr;
  if (!message) return;
  message->bHasPopedUp = true;
  history->SetDirty();
}

void TNotificationHistoryManager::SetPath(const NotificationFileDownloadRequest& request,
                                          const std::string& path) {
  // The request also serves as the channel's identifier, here and in the call to the manager.
  TNotificationMessageHistory* const history = FindHistory(request);
  NotificationMessageRec* const message = history ? history->Find(request.nMsgID) : nullptr;
  if (!message) return;
  (IsThumbnail(request.DownloadType) ? message->strThumbnailPath : message->strFullFilePath) = path;
  history->SetDirty();
  if (INotificationCenterManager* const manager = g_NotificationCenterManager)
    manager->MessageChanged(request, *message);
}

void TNotificationHistoryManager::DownloadFileRequest(NotificationFileDownloadRequest request) {
  TNotificationMessageHistory* const history = FindHistory(request);
  if (!history || !history->Find(request.nMsgID)) return;
  // The name is appended to a folder below, so it has to be a bare file name; otherwise it could
  // lead out of that folder.
  if (!IsPlainFileName(request.strFileName)) {
    return LogError("TNotificationHistoryManager.DownloadFileRequest: Invalid name | " + request.ToString());
  }
  // The type is part of the comparison, so the thumbnail and the full file of one message can be
  // fetched at the same time.
  const bool isRunning =
      std::ranges::any_of(m_lstDownload, [&](const NotificationFileDownloadRequest& other) {
        return other == request && other.nMsgID == request.nMsgID &&
               other.DownloadType == request.DownloadType;
      });
  if (isRunning) return;
  // Joined without a separator, so strFileDir must end with one.
  const std::string path = request.strFileDir + request.strFileName;
  if (request.RequestType != NotificationFileDownloadRequest::kAlwaysNew && platform::FileExists(path))
    return SetPath(request, path);

  // Built before the request is moved into the list, since it reads its fields.
  const NotificationChannelRequestRec download{request,
                                               IsThumbnail(request.DownloadType)
                                                   ? TChannelRequestType::crtFileThumbnailDownload
                                                   : TChannelRequestType::crtFileDownload,
                                               request.nMsgID, 0};
  // Entered before the parent is called, so that DownloadMessageFile finds it however soon the
  // answer comes.
  m_lstDownload.push_back(std::move(request));
  m_Parent.ChannelRequest(download);
}

void TNotificationHistoryManager::DownloadMessageFile(NotificationFileDownloadResultRec result) {
  // Partial progress is ignored; only a cancelled or complete download ends the wait.
  if (!result.bCanceled && result.nProgress != 100) return;
  // The answer does not always name the broker.
  const auto request = std::ranges::find_if(m_lstDownload, [&](const NotificationFileDownloadRequest& one) {
    return one.nChannelID == result.nChannelID && one.nMsgID == result.nMsgID &&
           one.DownloadType == result.DownloadType;
  });
  if (request == m_lstDownload.end()) return;
  // Taken out before the erase, which destroys the list's element. The entry goes even if the
  // download was cancelled or saving fails, so the same file can be requested again.
  const NotificationFileDownloadRequest download = std::move(*request);
  m_lstDownload.erase(request);
  if (result.bCanceled) return;
  CallReported(this,
               "TNotificationHistoryManager.DownloadMessageFile : ", [&] { SaveFile(download, result); });
}

void TNotificationHistoryManager::SaveFile(NotificationFileDownloadRequest request,
                                           const NotificationFileDownloadResultRec& result) {
  const bool isThumbnail = IsThumbnail(request.DownloadType);
  // Cuts at the last dot: "a.tar.gz" gives "a.tar". Without a dot rfind returns npos and the whole
  // name remains. The extension then comes from the answer, not from the requested name.
  const std::string stem = request.strFileName.substr(0, request.strFileName.rfind('.'));
  const std::string folder = request.strFileDir + (isThumbnail ? "thumb/" : "full/");
  std::string name = stem + result.strFileExtension;
  if (!isThumbnail && request.RequestType == NotificationFileDownloadRequest::kAlwaysNew) {
    // A name counts as taken in either the base folder or the one written to. If "report.pdf" is
    // in one and "report (1).pdf" in the other, the file becomes "report (2).pdf".
    const auto isTaken = [&] {
      return platform::FileExists(request.strFileDir + name) || platform::FileExists(folder + name);
    };
    for (int number = 1; isTaken(); ++number) {
      name = stem + " (" + std::to_string(number) + ")" + result.strFileExtension;
    }
  }
  platform::CreateFolders(folder);
  platform::WriteWholeFile(folder + name, result.FileMemory);
  LogNotify("TNotificationHistoryManager.DownloadMessageFile FileMoved : Saved File");
  // Comes last, so that an exception while creating the folder or writing leaves the message
  // without a path to a file that isn't there.
  SetPath(request, folder + name);
}

}  // namespace kestro
