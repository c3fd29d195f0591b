#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "community/TradingRoomDataTypesU.h"
#include "platform/Thread.h"

// What a program with a chat window offers to hear of the chat service. This library offers none: each global
// stays null, and what was meant for it is dropped. All calls come on the Info client's thread; what they
// hand over by value belongs to the receiver.
namespace kestro {

class TChannelMessage;

class IChatDaemon {
 public:
  virtual platform::ThreadId GetThreadID() = 0;  // 0: none, for what is posted
  virtual void RejectLinkMessage(int64_t nChannelID, int64_t nPendingMsgID) = 0;
  virtual void AddUserBasicInfo(const UserBasicInfoRec& user) = 0;
  virtual void SetOwnUser(int64_t nUserID) = 0;
  virtual void AddChannelList(int64_t nUserID, std::vector<ChannelUpdateRec> channels) = 0;
  virtual void AddPinnedList(PinnedChannelsListRec channels) = 0;
  virtual void AddChannelBasicInfo(const ChannelBasicInfoRec& channel) = 0;
  virtual void AddMessageFileDownload(ChannelFileDownloadResultRec file) = 0;
  virtual void AddChannelPhotoDownload(ChannelFileDownloadResultRec file) = 0;
  virtual void AddUserPhotoDownload(ChannelFileDownloadResultRec file) = 0;
  virtual void ChannelCreateResult(ChannelCreateResultRec result, uint8_t value) = 0;
  virtual void AddChannelUserStatus(const ChannelUserStatusRec& status) = 0;
  virtual void AddUserSearchResult(std::vector<ChatSearchInfoRec> found, const std::string& key) = 0;
  virtual void AddChannelMessageSingle(TChannelMessage message, int64_t nChannelID) = 0;

 protected:
  ~IChatDaemon() = default;
};
inline constinit std::atomic<IChatDaemon*> g_ChatDaemon{nullptr};

class IChatChannelManager {
 public:
  virtual platform::WindowId GetHandle() = 0;
  virtual void LinkBlocked(int64_t nChannelID) = 0;
  virtual void UploadProgress(const ChannelFileUploadResultRec& progress) = 0;
  virtual void AddMemberSearchResult(int64_t nChannelID, std::vector<ChannelMemberSearchedRec> members) = 0;
  virtual void ReactionBlocked(const ChannelMessageActionToSendRec& request) = 0;

 protected:
  ~IChatChannelManager() = default;
};
inline constinit std::atomic<IChatChannelManager*> g_ChatChannelManager{nullptr};

class IChatUserManager {
 public:
  virtual platform::WindowId GetHandle() = 0;
  virtual bool TakeUnbanNotice() = 0;  // whether the user has yet to hear that a ban has ended
  virtual void AddUserBasicInfo(const UserBasicInfoRec& user) = 0;

 protected:
  ~IChatUserManager() = default;
};
inline constinit std::atomic<IChatUserManager*> g_ChatUserManager{nullptr};

class IStreamingManager {
 public:
  virtual void RemoteStreamingInfo(const TStreamingInfoRec& info) = 0;
  virtual void StreamingInfoFailed(const TStreamingInfoRec& info) = 0;
  virtual void STUNServerList(const std::string& servers) = 0;

 protected:
  ~IStreamingManager() = default;
};
inline constinit std::atomic<IStreamingManager*> g_StreamingManager{nullptr};

}  // namespace kestro
