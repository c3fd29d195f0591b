#include "community/NotificationMessageHistoryU.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <ranges>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr uint8_t kVersion = 3;

NotificationMessageRec ReadMessage(TBinaryReader& reader, uint8_t version) {
  NotificationMessageRec message;
  message.nMsgID = reader.ReadInt64();
  message.nAuthorID = reader.ReadInt64();
  message.dtDate = reader.ReadDouble();
  message.strText = reader.ReadString();
  message.strTitle = reader.ReadString();
  message.dtSent = reader.ReadDouble();
  message.dtRead = reader.ReadDouble();
  message.MsgType = static_cast<TNotificationMessageType>(reader.ReadByte());
  message.strFileName = reader.ReadString();
  message.nFileSize = reader.ReadInt64();
  message.strFullFilePath = reader.ReadString();
  message.strThumbnailPath = reader.ReadString();
  message.bIsRead = version >= 1 ? reader.ReadBoolean() : message.dtRead != 0;
  if (version >= 2) message.bHasPopedUp = reader.ReadBoolean();
  if (version >= 3) {
    message.strLink = reader.ReadString();
    message.strLinkTitle = reader.ReadString();
  }
  return message;
}

void WriteMessage(TBinaryWriter& writer, const NotificationMessageRec& message) {
  writer.Write(message.nMsgID);
  writer.Write(message.nAuthorID);
  writer.Write(message.dtDate);
  writer.Write(message.strText);
  writer.Write(message.strTitle);
  writer.Write(message.dtSent);
  writer.Write(message.dtRead);
  writer.Write(static_cast<uint8_t>(message.MsgType));
  writer.Write(message.strFileName);
  writer.Write(message.nFileSize);
  writer.Write(message.strFullFilePath);
  writer.Write(message.strThumbnailPath);
  writer.Write(message.bIsRead);
  writer.Write(message.bHasPopedUp);
  writer.Write(message.strLink);
  writer.Write(message.strLinkTitle);
}

void MergeLocalState(const NotificationMessageRec& old, NotificationMessageRec& message) {
  message.bIsRead |= old.bIsRead;
  message.bHasPopedUp = old.bHasPopedUp;
  if (old.nFileSize != message.nFileSize || old.strFileName != message.strFileName) return;
  message.strFullFilePath = old.strFullFilePath;
  message.strThumbnailPath = old.strThumbnailPath;
}

void Sort(std::vector<NotificationMessageRec>& messages) {
  std::ranges::stable_sort(messages, {}, &NotificationMessageRec::nMsgID);
  const auto repeated = std::ranges::unique(messages, {}, &NotificationMessageRec::nMsgID);
  messages.erase(repeated.begin(), repeated.end());
}

}  // namespace

NotificationMessageRec* TNotificationMessageHistory::Find(int64_t a_nMsgID) {
  const auto place = std::ranges::lower_bound(m_lstMessages, a_nMsgID, {}, &NotificationMessageRec::nMsgID);
  return place != m_lstMessages.end() && place->nMsgID == a_nMsgID ? &*place : nullptr;
}

const NotificationMessageRec& TNotificationMessageHistory::Put(NotificationMessageRec message) {
  m_bDirty = true;
  if (NotificationMessageRec* const old = Find(message.nMsgID)) {
    MergeLocalState(*old, message);
    return *old = std::move(message);
  }
  const auto place =
      std::ranges::lower_bound(m_lstMessages, message.nMsgID, {}, &NotificationMessageRec::nMsgID);
  return *m_lstMessages.insert(place, std::move(message));
}

void TNotificationMessageHistory::Merge(std::vector<NotificationMessageRec> messages) {
  if (messages.empty()) return;
  Sort(messages);
  for (NotificationMessageRec& message : messages) {
    if (const NotificationMessageRec* const old = Find(message.nMsgID)) MergeLocalState(*old, message);
  }
  const auto id = &NotificationMessageRec::nMsgID;
  const auto first = std::ranges::lower_bound(m_lstMessages, messages.front().nMsgID, {}, id),
             last = std::ranges::upper_bound(m_lstMessages, messages.back().nMsgID, {}, id);
  m_lstMessages.insert(m_lstMessages.erase(first, last), std::make_move_iterator(messages.begin()),
                       std::make_move_iterator(messages.end()));
  m_bDirty = true;
}

void TNotificationMessageHistory::Replace(std::vector<NotificationMessageRec> messages) {
  Sort(messages);
  for (NotificationMessageRec& message : messages) {
    if (const NotificationMessageRec* const old = Find(message.nMsgID)) MergeLocalState(*old, message);
  }
  m_lstMessages = std::move(messages);
  m_bDirty = true;
}

std::string TNotificationMessageHistory::FilePath() const {
  return GetModuleFolder() + "database/notify/channel/" + std::to_string(m_nciChannel.nBrokerID) + "/" +
         std::to_string(m_nciChannel.nChannelID) + ".chl";
}

void TNotificationMessageHistory::Load() {
  const std::string path = FilePath();
  if (!platform::FileExists(path)) return;
  try {
    const std::string content = platform::ReadWholeFile(path);
    TBinaryReader reader(content);
    const uint8_t stored = reader.ReadByte(), version = stored <= kVersion ? stored : 0;
    std::vector<NotificationMessageRec> messages;
    for (int32_t count = reader.ReadInteger(); count > 0; --count) {
      messages.push_back(ReadMessage(reader, version));
    }
    Sort(messages);
    m_lstMessages = std::move(messages);
  } catch (const std::exception& error) {
    m_lstMessages.clear();
    m_bDirty = true;  // the next save replaces the file, or removes it
    TExceptionObject::SilentException(this, "TNotificationMessageHistory.LoadMessages: Error | Channel: " +
                                                m_nciChannel.ToString() + " | " + error.what());
  }
}

void TNotificationMessageHistory::SaveToFile() {
  if (!m_bDirty) return;
  const std::string path = FilePath();
  if (m_lstMessages.empty()) {
    platform::DeleteFile(path);
  } else {
    TBinaryWriter writer;
    writer.Write(kVersion);
    writer.Write(static_cast<int32_t>(m_lstMessages.size()));
    for (const NotificationMessageRec& message : m_lstMessages) WriteMessage(writer, message);
    platform::CreateFolders(path.substr(0, path.rfind('/')));
    platform::WriteWholeFile(path, writer.Bytes());
  }
  m_bDirty = false;
}

TNotificationMessageHistory TNotificationMessageHistory::Clone() const {
  constexpr std::ptrdiff_t kShown = 20;
  TNotificationMessageHistory copy(m_nciChannel);
  std::ptrdiff_t skip = std::ssize(m_lstMessages) - kShown;
  for (const NotificationMessageRec& message : m_lstMessages) {
    if (message.bIsRead && skip > 0) {
      --skip;
    } else {
      copy.m_lstMessages.push_back(message);
    }
  }
  return copy;
}

}  // namespace kestro
