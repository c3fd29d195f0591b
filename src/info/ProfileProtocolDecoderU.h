#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "info/InfoDecoder.h"
#include "info/ProfileDataTypesU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/Thread.h"

namespace kestro {

class TInfoClientProcessor;

// The user's configuration files on the Info server: download, upload, deletion. One download and one upload
// are under way at a time, the others wait for their turn. Results go to the window of the profile manager,
// which makes itself known by WM_PROFILE_REFRESH_STATE with its WindowId, or 0 at its end.
class TProfileProtocolDecoder final : public IInfoDecoder {
 public:
  explicit TProfileProtocolDecoder(TInfoClientProcessor& parent);

  void ProcessMessage(std::string_view frame) override;
  void LoggedIn() override { GiveUploadsBack(); }
  void Disconnect() override;

 private:
  void RefreshProfileState(platform::WindowId window);
  void Send(std::string_view frame);

  void RequestProfileConfig(ProfileGetFileRequest request);
  void SendRequestProfileConfigToServer(const ProfileGetFileRequest& request);
  void RequestProfileConfigDone(bool success);
  void SendProfileConfig(ProfilePutFileRequest request);
  void SendNextProfileConfig();
  int SendPackets(const ProfilePutFileRequest& request);
  void GiveUploadsBack();
  void DeleteProfileConfig(const ProfileDeleteFileRequest& request);
  void HasFilesProfileConfig(const ProfileHasFilesFileRequest& request);
  void SubscriberProfiles(const ProfileSubscribersRequest& request);

  void ProcessGetResult(TProtocolFieldDecoder& fields);
  void ProcessActionResult(TProtocolFieldDecoder& fields, uint8_t kind);
  void ProcessLoginCountMessage(TProtocolFieldDecoder& fields);
  template <class T>
  void PostResult(uint8_t kind, uint16_t profileType, T result);

  TInfoClientProcessor& m_Parent;
  platform::WindowId m_ProfileManagerHandle = 0;
  bool m_bStopped = false;                                    // by a manager that went away
  std::deque<ProfileGetFileRequest> m_lstProfileGetRequests;  // the first is on the wire
  std::deque<ProfilePutFileRequest> m_lstProfilePutRequests;  // here, too
  std::string m_arrAuxResult;                                 // what has come of the file being downloaded
};

}  // namespace kestro
