/*
 * Turns requests for the user's configuration files into frames for the Info server, and the
 * server's frames into window messages for the profile manager. Downloads and uploads each wait in
 * a queue whose front is under way until its answer takes it off and sends the next. A download
 * gathers chunk by chunk in m_arrAuxResult, while an upload is cut into chunks and sent in one go.
 * A disconnection or a new login empties the upload queue and tells the manager which types to
 * send anew, but downloads stay queued. Once the manager reports window 0, Send drops frames and
 * answers other than login counts are ignored.
 */
#include "info/ProfileProtocolDecoderU.h"

#include <algorithm>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {
namespace {

constexpr uint8_t kProfileRequest = 20;  // frame to the server
constexpr uint8_t kLoginCount = 27;      // frame from it
// ResultMessage reckons with the distance from kGet, so kGet, kPut and kDelete have to stay
// consecutive and in this order.
enum : uint8_t { kGet = 1, kPut = 2, kDelete = 3, kHasFiles = 4, kSubscribers = 5 };

// Bounds the size a download may announce, and with it what m_arrAuxResult may hold: 64 << 20 is
// 67,108,864 bytes.
constexpr size_t kMaxFileSize = 64 << 20;
constexpr size_t kChunkSize = 3'550;
// Each upload frame repeats both names beside its chunk, so they may take what a full chunk and
// the 31 set aside leave of kMaxFrameSize.
constexpr size_t kMaxNamesSize = kMaxFrameSize - kChunkSize - 31;  // of the file and the device together

// Says how a request for a file of that type has ended; 0: nobody wants to know.
uint32_t ResultMessage(uint8_t kind, uint16_t profileType) {
  // Of downloads. Those of uploads and deletions follow each.
  static constexpr uint32_t kMessages[] = {0,
                                           WM_PROFILE_GET_OCO_RESULT,
                                           WM_PROFILE_GET_OCOSTOP_RESULT,
                                           WM_PROFILE_GET_STUDY_RESULT,
                                           WM_PROFILE_GET_LAYOUT_RESULT,
                                           WM_PROFILE_GET_DESKTOP_RESULT,
                                           WM_PROFILE_GET_COTATIONGRID_RESULT,
                                           0,
                                           WM_PROFILE_GET_ALARM_RESULT,
                                           WM_PROFILE_GET_STRATEGY_RESULT,
                                           WM_PROFILE_GET_KESTROCONFIG_RESULT,
                                           WM_PROFILE_GET_MARQUEE_RESULT,
                                           WM_PROFILE_GET_DDE_RESULT,
                                           0,
                                           WM_PROFILE_GET_PORTFOLIO_RESULT,
                                           WM_PROFILE_GET_TRADERSPLAN_RESULT,
                                           0,
                                           0,
                                           WM_PROFILE_GET_VIRTUALPOSITION_RESULT,
                                           WM_PROFILE_GET_LASTLOGIN_RESULT,
                                           WM_PROFILE_GET_MYCRYPTOS_RESULT};
  // The table ends at type 20. A greater type gives 0, just like a type whose entry is 0.
  const uint32_t message = profileType < std::size(kMessages) ? kMessages[profileType] : 0;
  // The messages of one type have to be numbered in a row: download, upload, deletion. Type 8 with
  // kDelete gives WM_PROFILE_GET_ALARM_RESULT + 3 - 1, two above the download's. A 0 is kept as it
  // is, or the sum would make it look like a message.
  return message == 0 ? 0 : message + kind - kGet;
}

template <class Request>
TFrameWriter RequestHead(uint8_t kind, const Request& request) {
  TFrameWriter frame(kProfileRequest);
  frame.Byte(kind).Byte(request.nProtocolVersion).Int64(request.nRequestId);
  // Requests without a profile type, such as ProfileHasFilesFileRequest, end their head after the
  // request id.
  if constexpr (requires { request.nProfileType; })
    frame.Word(request.nProfileType).Word(request.nFileVersion);
  return frame;
}

template <class Request>
std::string DescribeFile(const Request& request) {
  // The protocol version has no label, since the callers' text already ends in "PVersion=".
  return std::to_string(request.nProtocolVersion) + " Filename=" + request.strProfileName +
         " FileVersion=" + std::to_string(request.nFileVersion);
}

std::string DescribeDownload(const ProfileGetFileRequest& request) {
  return " MsgID=" + std::to_string(request.nRequestId) + " Type=" + std::to_string(request.nProfileType);
}

}  // namespace

TProfileProtocolDecoder::TProfileProtocolDecoder(TInfoClientProcessor& parent) : m_Parent(parent) {
  parent.OnRequest(WM_PROFILE_REFRESH_STATE, this, &TProfileProtocolDecoder::RefreshProfileState);
  parent.OnRequest(WM_PROFILE_GET_REQUEST, this, &TProfileProtocolDecoder::RequestProfileConfig);
  parent.OnRequest(WM_PROFILE_PUT_REQUEST, this, &TProfileProtocolDecoder::SendProfileConfig);
  parent.OnRequest(WM_PROFILE_DELETE_REQUEST, this, &TProfileProtocolDecoder::DeleteProfileConfig);
  parent.OnRequest(WM_PROFILE_HAS_FILES_REQUEST, this, &TProfileProtocolDecoder::HasFilesProfileConfig);
  parent.OnRequest(WM_PROFILE_SUBSCRIBERS, this, &TProfileProtocolDecoder::SubscriberProfiles);
  // With false the front download stays in the queue, so this message repeats the same request
  // instead of moving on.
  parent.OnRequest(WM_PROFILE_CONTINUE_GET_REQUEST, [this] { RequestProfileConfigDone(false); });
}

void TProfileProtocolDecoder::Disconnect() {
  // The bytes of a repeated download would otherwise be appended to those of the broken one.
  // m_lstProfileGetRequests is kept, so its front can still be requested again.
  m_arrAuxResult.clear();
  GiveUploadsBack();
}

void TProfileProtocolDecoder::RefreshProfileState(platform::WindowId window) {
  m_ProfileManagerHandle = window;
  // Not final: a later call with a real window lifts the stop.
  m_bStopped = window == 0;
  if (m_bStopped) m_arrAuxResult.clear();  // the rest of the file is not read any more
}

void TProfileProtocolDecoder::Send(std::string_view frame) {
  // The queues know nothing of a dropped frame. A download requested while stopped still joins its
  // queue and goes out with a RequestProfileConfigDone after the stop.
  if (!m_bStopped) m_Parent.Send(frame);
}

// Downloads

void TProfileProtocolDecoder::RequestProfileConfig(ProfileGetFileRequest request) {
  // Equality covers all fields, so the same profile type under another request id or date counts
  // as a request of its own.
  if (std::ranges::find(m_lstProfileGetRequests, request) != m_lstProfileGetRequests.end()) return;
  m_lstProfileGetRequests.push_back(std::move(request));
  // A size of 1 means that the queue was empty and no other download is under way. Otherwise
  // RequestProfileConfigDone sends the request when its turn comes.
  if (m_lstProfileGetRequests.size() == 1) SendRequestProfileConfigToServer(m_lstProfileGetRequests.front());
}

void TProfileProtocolDecoder::SendRequestProfileConfigToServer(const ProfileGetFileRequest& request) {
  Send(RequestHead(kGet, request).Double(request.dtDate).Finish());
  LogProfile("TInfoClientProcessor.SendRequestProfileConfigToServer" + DescribeDownload(request));
}

// Goes on with the next download or, after a failure, with the same one again.
void TProfileProtocolDecoder::RequestProfileConfigDone(bool success) {
  // With A and B queued, success drops A and sends B, while a failure skips this block and sends A
  // again. The queue may be empty when an answer comes, and then it has no front to log or remove.
  if (success && !m_lstProfileGetRequests.empty()) {
    LogProfile("TInfoClientProcessor.RequestProfileConfigDone" +
               DescribeDownload(m_lstProfileGetRequests.front()));
    m_lstProfileGetRequests.pop_front();
  }
  if (!m_lstProfileGetRequests.empty()) {
    SendRequestProfileConfigToServer(m_lstProfileGetRequests.front());
  } else if (success) {
    m_Parent.Log("TInfoClientProcessor.RequestProfileConfigDone: All Config Requests Received");
  }
}

// Uploads

void TProfileProtocolDecoder::SendProfileConfig(ProfilePutFileRequest request) {
  // Copied because the request is moved into the queue before the name is logged for the last
  // time.
  const std::string name = request.strProfileName;
  LogProfile("TInfoClient.SendProfileConfig : PVersion=" + DescribeFile(request));
  if (m_bStopped) return m_Parent.Log("TInfoClientProcessor.SendProfileConfig ProfileDecoder=nil");
  // Checked before the request is queued, since SendPackets relies on both names fitting beside a
  // full chunk.
  if (TextLength(name) + TextLength(request.strDeviceName) > kMaxNamesSize) {
    return LogError("TInfoClientProcessor.SendProfileConfig: Name too long | " + name);
  }
  // The request stays here after it has been sent, until ProcessActionResult finds its id or
  // GiveUploadsBack empties the queue.
  m_lstProfilePutRequests.push_back(std::move(request));
  if (m_lstProfilePutRequests.size() > 1) {
    m_Parent.Log("TInfoClientProcessor.SendProfileConfig: delayed send | " + name);
  } else {
    const int64_t start = HighResNowNs();
    const int count = SendPackets(m_lstProfilePutRequests.front());
    LogPerformance(
        "TInfoClientProcessor.SendProfileConfig: Name=" + name + " PacketCount=" + std::to_string(count),
        HighResNowNs() - start, PerformanceLogType::pltInfo);
  }
  LogProfile("TInfoClient.HandleSendProfileConfig : " + name);
}

void TProfileProtocolDecoder::SendNextProfileConfig() {
  if (m_lstProfilePutRequests.empty()) {
    return m_Parent.Log("TInfoClientProcessor.SendNextProfileConfig: no requests left");
  }
  SendPackets(m_lstProfilePutRequests.front());
  LogProfile("TInfoClientProcessor.SendNextProfileConfig: " + m_lstProfilePutRequests.front().strProfileName);
}

int TProfileProtocolDecoder::SendPackets(const ProfilePutFileRequest& request) {
  const std::string_view content = request.msContent;
  size_t position = 0;
  int count = 0;
  // Runs at least once, so an empty file still sends one frame, with size 0 and the last flag set.
  // A file of 8,000 bytes goes out as 3,550, 3,550 and 900, with the flag on the third frame.
  do {
    const std::string_view chunk = content.substr(position, kChunkSize);
    position += chunk.size();
    // Between the frames of a file just the chunk, its length and the last flag differ; names,
    // total size and device are repeated.
    Send(RequestHead(kPut, request)
             .TextAnsi(request.strProfileName)
             .Integer(static_cast<int32_t>(content.size()))
             .Word(static_cast<uint16_t>(chunk.size()))
             .Bytes(chunk)
             .Bool(position == content.size())
             .TextAnsi(request.strDeviceName)
             .Byte(static_cast<uint8_t>(request.nDeviceType))
             .Finish());
    ++count;
  } while (position < content.size());
  return count;
}

// Their owner has to send anew what the server has not confirmed.
void TProfileProtocolDecoder::GiveUploadsBack() {
  // The queue is emptied before the loop, so a login after a disconnection does not report the
  // same uploads twice. Without a manager window they are dropped with no message.
  for (const ProfilePutFileRequest& request : std::exchange(m_lstProfilePutRequests, {})) {
    if (m_ProfileManagerHandle != 0) {
      SafePostMessage(m_ProfileManagerHandle, WM_PROFILE_SET_DIRTY, request.nProfileType);
    }
  }
}

// Other requests

void TProfileProtocolDecoder::DeleteProfileConfig(const ProfileDeleteFileRequest& request) {
  LogProfile("TInfoClient.DeleteProfileConfig : PVersion=" + DescribeFile(request));
  // A deletion is sent at once and not kept, so nothing here repeats it after a disconnection. Its
  // answer arrives in ProcessActionResult.
  Send(RequestHead(kDelete, request)
           .TextAnsi(request.strProfileName)
           .TextAnsi(request.strDeviceName)
           .Byte(static_cast<uint8_t>(request.nDeviceType))
           .Finish());
  m_Parent.Log("TInfoClientProcessor.DeleteProfileConfig: " + request.strProfileName);
}

void TProfileProtocolDecoder::HasFilesProfileConfig(const ProfileHasFilesFileRequest& request) {
  Send(RequestHead(kHasFiles, request).Finish());
}

void TProfileProtocolDecoder::SubscriberProfiles(const ProfileSubscribersRequest& request) {
  Send(RequestHead(kSubscribers, request)
           .Byte(0)
           .Text8(GetRunModeSettings().strMachineID)
           .Text8(request.strProfiles)
           .Finish());
}

// Answers

void TProfileProtocolDecoder::ProcessMessage(std::string_view frame) {
  TProtocolFieldDecoder fields = FieldsOf(frame);
  // Read for login counts as well: they do not use this byte, but their count comes after it.
  const uint8_t kind = fields.GetByteFromBuffer();
  // Tested before m_bStopped, so login counts are logged even when the manager is gone.
  if (frame[1] == kLoginCount) {
    ProcessLoginCountMessage(fields);
  } else if (m_bStopped) {
    return;
  } else if (kind == kHasFiles || kind == kSubscribers) {
    const uint8_t result = fields.GetByteFromBuffer();
    const uint32_t message = kind == kHasFiles ? WM_PROFILE_HAS_FILES_RESULT : WM_PROFILE_SUBSCRIBERS_RESULT;
    // The result is a single byte and travels as the parameter of the message, without a record.
    if (!fields.Failed()) SafePostMessage(m_ProfileManagerHandle, message, result);
  } else if (kind == kGet) {
    ProcessGetResult(fields);
  } else if (kind == kPut || kind == kDelete) {
    ProcessActionResult(fields, kind);
  }
  if (fields.Failed()) m_Parent.ReportBadFrame("TProfileProtocolDecoder.ProcessProfileMessage", frame);
}

template <class T>
void TProfileProtocolDecoder::PostResult(uint8_t kind, uint16_t profileType, T result) {
  // For a type without a message the result is dropped here.
  if (const uint32_t message = ResultMessage(kind, profileType)) {
    SafePostMessage(m_ProfileManagerHandle, message, std::make_unique<T>(std::move(result)));
  }
}

void TProfileProtocolDecoder::ProcessGetResult(TProtocolFieldDecoder& fields) {
  const uint16_t profileType = fields.GetSimpleWordFromBuffer();
  ProfileGetFileResult file;
  file.nFileVersion = fields.GetSimpleWordFromBuffer();
  file.strProfileName = fields.GetText8();
  file.nRequestId = fields.GetInt64FromBuffer2();
  file.Status = static_cast<TProfileGetStatus>(fields.GetByteFromBuffer());
  file.dtDate = fields.GetDateTimeFromBuffer();
  file.nTotalContentLength = fields.GetSimpleIntegerFromBuffer();
  file.nContentLength = fields.GetSimpleWordFromBuffer();
  // Appended before the frame is known to be whole; every failure below clears the buffer again.
  m_arrAuxResult += fields.GetBytes(file.nContentLength);
  const bool last = fields.GetByteFromBuffer() != 0;
  file.strDeviceName = fields.GetText8();
  file.nDeviceType = static_cast<TProfileDeviceType>(fields.GetByteFromBuffer());
  file.bLastProfile = fields.GetByteFromBuffer() != 0;
  file.FileStatus = static_cast<TProfileFileStatus>(fields.GetByteFromBuffer());

  // Some answers name the size of a file without bringing it; what does come has to be complete.
  const size_t received = m_arrAuxResult.size();
  // A negative size becomes 0, since the cast would turn it into a huge one. The check below still
  // refuses it by the field itself.
  const auto total = static_cast<size_t>(std::max(file.nTotalContentLength, 0));
  // With a total of 8,000, a last frame that brings the sum to 7,100 is incomplete. A sum of 8,000
  // passes, and so does 0, the size without content.
  const bool incomplete = last && received > 0 && received < total;
  if (!fields.Failed() &&
      (file.nTotalContentLength < 0 || total > kMaxFileSize || received > total || incomplete)) {
    SilentExceptionText("TProfileProtocolDecoder.ProcessGetResult : Filename=" + file.strProfileName +
                        " TotalSize=" + std::to_string(file.nTotalContentLength) + " ChunkSize=" +
                        std::to_string(file.nContentLength) + " Index=" + std::to_string(received));
    // Lets ProcessMessage report the frame as bad, just as if it had been too short.
    fields.Fail();
  }
  // Remains of this file must not get into the next one. The request stays at the front of its
  // queue, where WM_PROFILE_CONTINUE_GET_REQUEST can repeat it.
  if (fields.Failed()) return m_arrAuxResult.clear();
  if (!last) return;
  // Read before the file is moved away. One request may bring several files, each posted on its
  // own, and the queue moves on after the one marked as the last.
  const bool lastProfile = file.bLastProfile;
  file.arrContent = std::exchange(m_arrAuxResult, {});
  PostResult(kGet, profileType, std::move(file));
  if (lastProfile) RequestProfileConfigDone(true);
}

void TProfileProtocolDecoder::ProcessActionResult(TProtocolFieldDecoder& fields, uint8_t kind) {
  const uint16_t profileType = fields.GetSimpleWordFromBuffer();
  ProfileActionResult result;
  result.nFileVersion = fields.GetSimpleWordFromBuffer();
  result.nRequestId = fields.GetInt64FromBuffer2();
  result.Status = fields.GetByteFromBuffer();
  result.dtDate = fields.GetDateTimeFromBuffer();
  if (fields.Failed()) return;
  PostResult(kind, profileType, result);
  // Deletions are not queued, so their answers leave nothing to remove or to send next.
  if (kind != kPut) return;
  // The status is not looked at: an answer ends the upload whatever came of it, and the posted
  // result carries the status.
  std::erase_if(m_lstProfilePutRequests, [&](const ProfilePutFileRequest& request) {
    return request.nRequestId == result.nRequestId;
  });
  SendNextProfileConfig();
}

// Where else the user is logged in.
void TProfileProtocolDecoder::ProcessLoginCountMessage(TProtocolFieldDecoder& fields) {
  auto logins = std::make_unique<TLoginCount>();
  logins->nLoginCount = fields.GetByteFromBuffer();
  std::string text =
      "TInfoClientProcessor.ProcessLoginCountMessage:  Count=" + std::to_string(logins->nLoginCount);
  // One byte for each login: a count of 2 is followed by two device types. The enum is unsigned,
  // so a char of -1 becomes 255, which is Unknown.
  for (const char device : fields.GetBytes(static_cast<size_t>(logins->nLoginCount))) {
    logins->arPlatforms.push_back(static_cast<TProfileDeviceType>(device));
    text += " " + ProfileDeviceTypeToStr(logins->arPlatforms.back());
  }
  logins->strHostNames = fields.GetText8();
  if (fields.Failed()) return;
  m_Parent.Log(text);
  // Without a manager window the logins are just logged.
  if (m_ProfileManagerHandle != 0) SafePostMessage(m_ProfileManagerHandle, WM_LOGIN_COUNT, std::move(logins));
}

}  // namespace kestro
