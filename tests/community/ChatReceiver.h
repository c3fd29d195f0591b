/*
 * Records what the chat client tells its receivers, so that a test can wait for a call and look at
 * what came with it. One object takes the place of four managers through their global pointers.
 * Each noted call becomes a line of text, its name and one telling value, and downloaded files are
 * kept whole besides. A mutex guards both lists, because the calls may come from another thread
 * than the one that reads them.
 */
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "community/ChannelMessageU.h"
#include "community/IChatManagers.h"
#include "support/Support.h"

namespace kestro::test {

// Every receiver of the chat in one, which notes who called it. What is posted goes to one window or thread.
class TChatReceiver final : public IChatDaemon,
                            public IChatChannelManager,
                            public IChatUserManager,
                            public IStreamingManager {
 public:
  // Takes over all four globals, so a second receiver would replace the first.
  TChatReceiver(platform::WindowId window, platform::ThreadId thread) : m_Window(window), m_Thread(thread) {
    g_ChatDaemon = this;
    g_ChatChannelManager = this;
    g_ChatUserManager = this;
    g_StreamingManager = this;
  }
  // The destructor does not do this. Call it before the object goes, or the globals keep pointing
  // at it.
  void Leave() {
    g_ChatDaemon = nullptr;
    g_ChatChannelManager = nullptr;
    g_ChatUserManager = nullptr;
    g_StreamingManager = nullptr;
  }

  // Gives a copy made under the lock, so the caller can go through it while new calls arrive.
  std::vector<std::string> Calls() const {
    std::lock_guard lock(m_Mutex);
    return m_Calls;
  }
  // Waits for a call, and gives what was noted with it: "name text".
  std::string Wait(std::string_view name) const {
    std::string found;
    // Lines are never removed, so a call noted before the wait counts as well. The loop runs to
    // its end, which makes the latest match win. The name is compared as a beginning: "AddUser"
    // would also match "AddUserSearchResult a 1". If nothing comes in time, the result is empty.
    WaitFor([&] {
      for (const std::string& call : Calls()) {
        if (call.starts_with(name)) found = call;
      }
      return !found.empty();
    });
    return found;
  }
  std::vector<ChannelFileDownloadResultRec> Files() const {
    std::lock_guard lock(m_Mutex);
    return m_Files;
  }

  platform::WindowId GetHandle() override { return m_Window; }
  platform::ThreadId GetThreadID() override { return m_Thread; }
  void RejectLinkMessage(int64_t, int64_t id) override { Note("RejectLinkMessage", id); }
  void AddUserBasicInfo(const UserBasicInfoRec& user) override { Note("AddUserBasicInfo", user.nUserID); }
  void SetOwnUser(int64_t id) override { Note("SetOwnUser", id); }
  // Puts all channels into one line, each closed by ";", so their number and order can be read
  // from it.
  void AddChannelList(int64_t, std::vector<ChannelUpdateRec> channels) override {
    std::string text;
    for (const ChannelUpdateRec& channel : channels) text += ChannelUpdateRecToStr(channel) + ";";
    Note("AddChannelList", text);
  }
  void AddPinnedList(PinnedChannelsListRec list) override { Note("AddPinnedList", list.lstChannels.size()); }
  void AddChannelBasicInfo(const ChannelBasicInfoRec& channel) override {
    Note("AddChannelBasicInfo", channel.nMemberCount);
  }
  void AddMessageFileDownload(ChannelFileDownloadResultRec file) override {
    Add("AddMessageFileDownload", file);
  }
  void AddChannelPhotoDownload(ChannelFileDownloadResultRec file) override {
    Add("AddChannelPhotoDownload", file);
  }
  void AddUserPhotoDownload(ChannelFileDownloadResultRec file) override { Add("AddUserPhotoDownload", file); }
  void ChannelCreateResult(ChannelCreateResultRec result, uint8_t) override {
    Note("ChannelCreateResult", result.nPendingChannelID);
  }
  void AddChannelUserStatus(const ChannelUserStatusRec& status) override {
    Note("AddChannelUserStatus", status.nUserID);
  }
  // Notes the key and how many were found: one hit for "a" gives "a 1".
  void AddUserSearchResult(std::vector<ChatSearchInfoRec> found, const std::string& key) override {
    Note("AddUserSearchResult", key + " " + std::to_string(found.size()));
  }
  void AddChannelMessageSingle(TChannelMessage message, int64_t) override {
    Note("AddChannelMessageSingle", message.Text());
  }
  void LinkBlocked(int64_t id) override { Note("LinkBlocked", id); }
  void UploadProgress(const ChannelFileUploadResultRec& progress) override {
    // The progress is cut to a whole number, and an "x" marks a cancelled upload, as in "50x".
    Note("UploadProgress",
         std::to_string(static_cast<int>(progress.sProgress)) + (progress.bCanceled ? "x" : ""));
  }
  void AddMemberSearchResult(int64_t, std::vector<ChannelMemberSearchedRec> members) override {
    Note("AddMemberSearchResult", members.size());
  }
  void ReactionBlocked(const ChannelMessageActionToSendRec& request) override {
    Note("ReactionBlocked", request.nMsgID);
  }
  // Agrees each time and leaves no line in the list.
  bool TakeUnbanNotice() override { return true; }
  void RemoteStreamingInfo(const TStreamingInfoRec& info) override {
    Note("RemoteStreamingInfo", info.strData);
  }
  void StreamingInfoFailed(const TStreamingInfoRec& info) override {
    Note("StreamingInfoFailed", info.strData);
  }
  void STUNServerList(const std::string& servers) override { Note("STUNServerList", servers); }

 private:
  // Text must come as a std::string. A plain literal would pick the template below, which takes
  // numbers only.
  void Note(const std::string& name, const std::string& text) {
    std::lock_guard lock(m_Mutex);
    m_Calls.push_back(name + " " + text);
  }
  template <class Number>
  void Note(const std::string& name, Number number) {
    Note(name, std::to_string(number));
  }
  void Add(const std::string& name, ChannelFileDownloadResultRec& file) {
    // Note takes the lock itself and the mutex cannot be locked twice by one thread, so it is
    // called before the lock here. It also has to read the progress before the file is moved away.
    Note(name, file.nProgress);
    std::lock_guard lock(m_Mutex);
    m_Files.push_back(std::move(file));
  }

  const platform::WindowId m_Window;
  const platform::ThreadId m_Thread;
  // Mutable because the reading methods are const and still have to lock.
  mutable std::mutex m_Mutex;
  std::vector<std::string> m_Calls;
  std::vector<ChannelFileDownloadResultRec> m_Files;
};

}  // namespace kestro::test
