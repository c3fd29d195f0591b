/*
 * Moves files between this client and the chat server and passes on lists of files sent earlier.
 * An upload goes out in short bursts: UploadFile sends some parts, the server's acknowledgement
 * starts the next burst, and the message that owns the file follows at the end. A download gathers
 * its parts in m_Stream under the request id and hands the bytes to the daemon when the last one
 * is in. Both directions keep their state in the entries of m_lstPendingMessages, so a pointer to
 * such an entry is used up before RequestDone is called for it.
 */
#include <cmath>
#include <exception>
#include <span>

#include "community/ChatReceivers.h"
#include "community/TradingRoomDataVisualTypesU.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/TextUtilsU.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

// Files that the chat carries: attachments and photos up and down, and lists of what was attached.
namespace kestro {

using enum TChannelDownloadType;

// Up

void TTradingRoomProtocolDecoder::TellUploadProgress(const PendingSendMsg& request, double progress,
                                                     bool cancelled) {
  // A photo upload has no ChannelNewMessageToSendRec and so reports no progress. The global
  // manager is copied to a local first, so that the test and the call see the same pointer.
  const auto* const message = request.As<ChannelNewMessageToSendRec>();
  IChatChannelManager* const manager = g_ChatChannelManager;
  if (!message || !manager) return;
  manager->UploadProgress({message->nChannelID, message->nPendingMsgID, request.nRequestID,
                           message->strFilePath, progress, cancelled});
}

// One step of an upload: up to four parts, or its end.
void TTradingRoomProtocolDecoder::UploadFile(int64_t nRequestID) {
  // A request that is unknown, has no file or is already uploaded needs no step. Without a
  // connection nothing changes either, and the request stays in the list for a later try.
  PendingSendMsg* const request = m_lstPendingMessages.Find(nRequestID);
  if (!request || request->UploadPath().empty() || request->bUploaded || !CanSend()) return;
  // Cancelling takes effect here, between two bursts. The window hears of it first, then the
  // server gets the abort, and RequestDone comes last because the lines before it still read the
  // request.
  if (request->bRemove) {
    TellUploadProgress(*request, 100, true);
    Send(BuildAbort(*request));
    LogChat("UploadFile: Abort | " + PendingSendMsgToStr(*request));
    return RequestDone(nRequestID);
  }
  // Catches a file that can't be opened or read, and the exception that SendFile throws when the
  // file has shrunk.
  try {
    SendFile(*request);
  } catch (const std::exception& error) {
    const std::string_view text = "UploadFile : Erro ao fazer upload de arquivo : ";
    Report(RecordText(text, PendingSendMsgToStr(*request), " | ", error.what()));
    LogError(RecordText(m_strName, ".", text, request->UploadPath(), " | ", error.what()));
    request->bSent = false;
    // Keeps StartNextUpload from choosing this file again. Without it the call below would pick
    // the same request, fail and come back here without end; with it each failure takes one file
    // out of the choice.
    request->bUnreadable = true;
    StartNextUpload();
  }
}

// Opens the file anew for each burst; what carries over is nFileSize and nFilePos in the request.
void TTradingRoomProtocolDecoder::SendFile(PendingSendMsg& request) {
  constexpr int32_t kMaxNameLength = 100;
  // Shared by the name and the data of one part: a name of 20 bytes leaves 3'000 for data. The
  // subtraction below is unsigned and would wrap for a name longer than this, which the limit on
  // the name prevents.
  constexpr size_t kRoom = 3'020;
  constexpr uint32_t kPause = 1;  // second
  const platform::File file(request.UploadPath(), platform::File::Access::Read);
  // The size is taken on the first burst and kept, so bytes appended to the file later are not
  // sent.
  if (request.nFileSize == 0) {
    request.nFileSize = file.Size();
    LogChat("UploadFile: First Message | " + PendingSendMsgToStr(request));
  }
  const std::string name = ShortenFileName(request.UploadPath(), kMaxNameLength);
  // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the whole path counts
  // as the name. For C:\a\b.txt the last separator is at 4 and the name starts at 5. This affects
  // the log line alone.
  if (const size_t slash = request.UploadPath().find_last_of("/\\") + 1;
      name != std::string_view(request.UploadPath()).substr(slash)) {
    LogChat(
        RecordText("BuildChannelFileUploadMsg: FileNameSliced | From: ", request.UploadPath().substr(slash),
                   " To: ", name, " RequestID=", request.nRequestID, " MsgID=", UploadTargetOf(request).nID));
  }

  // Set before the parts go out: while it is true StartNextUpload passes over this request, which
  // is now waiting for its acknowledgement.
  request.bSent = true;
  double told = 0;
  const auto sendPart = [&](const TFilePart& part) {
    std::string bytes(part.nSize, '\0');
    // A short read means that the file no longer has the size announced to the server. Going on
    // would send zero bytes as content, so the upload stops through the handler in UploadFile.
    if (file.ReadAt(part.nPosition, std::as_writable_bytes(std::span(bytes))) != bytes.size())
      throw std::runtime_error("The file has become shorter");
    if (!Send(BuildFilePart(request, name, part, bytes))) return false;
    const int64_t sent = part.nPosition + static_cast<int64_t>(part.nSize);
    // Stops at 99 because 100 is kept for the server's confirmation: 5'990 of 6'000 bytes rounds
    // to 100 and is cut to 99. An empty file takes the fixed 99 and avoids a division by zero.
    const double percent = request.nFileSize == 0
                               ? 99
                               : std::min(std::nearbyint(static_cast<double>(sent) * 100 /
                                                         static_cast<double>(request.nFileSize)),
                                          99.0);
    // exchange stores the new percentage and returns the old one, so parts at 12, 12 and 13
    // percent cause two reports. The memory lasts for one burst.
    if (std::exchange(told, percent) != percent) TellUploadProgress(request, percent);
    return true;
  };
  const TFileBurst burst = SendFileBurst(request.nFileSize, request.nFilePos, kRoom - name.size(), sendPart);
  if (burst == TFileBurst::Finished) LogChat("UploadFile: Last Message | " + PendingSendMsgToStr(request));
  // Reached when Send refused a part. bSent has to be false again, or StartNextUpload would pass
  // over the file for good.
  if (burst != TFileBurst::Failed) return;
  request.bSent = false;
  StartCountdown(m_tmrUpload, kPause);  // without a connection the file waits for the next login
}

void TTradingRoomProtocolDecoder::StartNextUpload() {
  // Switched off first, so a countdown left from a failed burst doesn't fire again after this
  // attempt.
  m_tmrUpload.SetEnabled(false);
  PendingSendMsg* const next = m_lstPendingMessages.FindIf([](const PendingSendMsg& request) {
    return !request.bSent && !request.bUploaded && !request.bUnreadable && !request.UploadPath().empty();
  });
  // Just the first match gets a chance. When MaySend refuses it, the files behind it wait too.
  if (!next || !CanSend() || !MaySend(*next)) return;
  LogChat("ProcessChannelFileAck: Sent Next | " + PendingSendMsgToStr(*next));
  UploadFile(next->nRequestID);
}

void TTradingRoomProtocolDecoder::ProcessChannelFileAck(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2(), fileID = fields.GetInt64FromBuffer2();
  const bool done = ReadFlag(fields);
  PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  if (fields.Failed() || !request || request->UploadPath().empty()) return;
  request->nFileID = fileID;
  // Either the server wants more, or this is a photo, which has no message to follow. The next
  // burst starts unless the whole file is out: with bSent true and 5'000 of 5'000 bytes sent there
  // is nothing to do, while a failed burst has bSent false and is tried again.
  if (!done || !request->As<ChannelNewMessageToSendRec>()) {
    const bool isAllSent = request->bSent && request->nFilePos >= request->nFileSize;
    if (!isAllSent) UploadFile(id);
    return;
  }

  // From here on the file is finished and bSent speaks of the message instead. bUploaded keeps
  // UploadFile and StartNextUpload away from the request even if this Send fails.
  request->bUploaded = true;
  request->bSent = Send(BuildFrames(*request).front());
  LogChat("ProcessChannelFileAck: SendMessage | " + PendingSendMsgToStr(*request));
  TellUploadProgress(*request, 100);
  LogChat("ProcessChannelFileAck: Request Done | " + PendingSendMsgToStr(*request));
  StartNextUpload();
}

// Down

void TTradingRoomProtocolDecoder::ProcessChannelFileDownload(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  ChannelFileDownloadResultRec result;
  result.DownloadType = ReadCode<TChannelDownloadType>(fields);
  // The server sends one id, and the type of the download says whether it is a channel or a user.
  result.nChannelID = result.nUserID = fields.GetInt64FromBuffer2();
  result.nMsgID = fields.GetInt64FromBuffer2();
  const int64_t size = fields.GetInt64FromBuffer2();
  result.strFullPath = ReadText(fields);
  const bool asksAgain = ReadFlag(fields);
  const std::string_view part = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  bool last = ReadFlag(fields);
  if (fields.Failed()) return;

  PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  // The request was withdrawn while parts were still on their way. The part is dropped and the
  // next download gets its turn.
  if (!request || !request->IsDownload()) {
    LogChat("ProcessChannelFileDownload: [Cancelled]");
    RequestDone(id);
    return SendNextDownload();
  }
  const auto* const channel = request->As<ChannelRequestRec>();
  const bool isThumbnail = channel && channel->ReqType == TChannelRequestType::crtFileThumbnailDownload;
  if (isThumbnail && result.DownloadType == dwtMessageFile) result.DownloadType = dwtMessageThumbnail;

  // When m_Stream refuses the part, the download counts as ended and cancelled, so the request
  // isn't left open.
  const bool isTooLong = !m_Stream.Add(id, part);
  last |= isTooLong;
  const std::string_view file = m_Stream.Of(id);
  const int64_t received = request->FilePosition(std::ssize(file));
  const bool isSmallImage = result.DownloadType == dwtChannelSmallPhoto ||
                            result.DownloadType == dwtUserSmallPhoto ||
                            result.DownloadType == dwtMessageThumbnail;
  // Small images get their extension from their bytes: .png if they are recognised as that,
  // otherwise .jpg. This has to come before Take empties the stream.
  if (isSmallImage) {
    result.strFileExtension = ExtensionOfImage(file) == ".png" ? ".png" : ".jpg";
  } else {
    result.strFileExtension = ExtensionOf(result.strFullPath);
  }
  // A removal that arrives together with the last part doesn't cancel: the file is complete by
  // then.
  result.bCanceled = isTooLong || (request->bRemove && !last);
  if (size < 1 || last) {
    result.nProgress = 100;
    if (size >= 1 && size != received) {
      LogError(RecordText(m_strName, ".ProcessChannelFileDownload: FileSize: ", size, " / ", received));
      result.bCanceled = true;
    }
    if (size >= 1) result.FileMemory = m_Stream.Take(id);
  } else {
    // Cut down to a whole number and held at 99: 1'000'000 of 3'000'000 bytes gives 33.
    result.nProgress = static_cast<int32_t>(
        std::min<double>(static_cast<double>(received) * 100 / static_cast<double>(size), 99));
  }

  // Copied now because result is moved to the daemon below, and the log line still needs both.
  const std::string name = result.strFullPath, type = CodeToName(result.DownloadType);
  if (IChatDaemon* const daemon = g_ChatDaemon) {
    if (result.DownloadType == dwtMessageFile || result.DownloadType == dwtMessageThumbnail) {
      daemon->AddMessageFileDownload(std::move(result));
    } else if (result.DownloadType == dwtChannelPhoto || result.DownloadType == dwtChannelSmallPhoto) {
      daemon->AddChannelPhotoDownload(std::move(result));
    } else {
      daemon->AddUserPhotoDownload(std::move(result));
    }
  }
  // Ends the request even when there is no daemon to take the result.
  if (last || request->bRemove) {
    LogChat(RecordText("ProcessChannelFileDownload: ServerFileName: \"", name, "\" DownloadType: ", type,
                       " | FileSize: ", size, " / ", received, " | ", PendingSendMsgToStr(*request),
                       " | Remove=", request->bRemove));
    RequestDone(id);
  } else if (asksAgain) {
    LogChat("ProcessChannelFileDownload: [Waiting] | " + PendingSendMsgToStr(*request));
    Issue(*request);
  }
}

// Lists

namespace {

// The order of these reads is the wire format, shared by the channel list and the user list.
TChatFileHistory ReadFileEntry(TProtocolFieldDecoder& fields) {
  TChatFileHistory file;
  file.strFileName = ReadText(fields);
  file.strDiskFileName = ReadText(fields);
  file.nSize = fields.GetInt64FromBuffer2();
  file.dtDate = fields.GetDateTimeFromBuffer();
  file.nChannelID = fields.GetInt64FromBuffer2();
  file.nMsgID = fields.GetInt64FromBuffer2();
  return file;
}

}  // namespace

void TTradingRoomProtocolDecoder::ProcessFileHistory(TFields& fields) {
  const uint8_t version = fields.GetByteFromBuffer();
  if (version == 0) return ProcessFileHistoryChannel(fields);
  if (version == 1) return ProcessFileHistoryUser(fields);
  LogError(RecordText(
      m_strName, ".ProcessFileHistory : Versão de protocolo recebida não é suportada. Version= ", version));
}

void TTradingRoomProtocolDecoder::ProcessFileHistoryChannel(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<TChatFileHistory> part;
  ReadEntries(fields, [&](TFields& entry) { part.push_back(ReadFileEntry(entry)); });
  // Follows the entries in the packet, so ReadEntries has to consume exactly its own bytes. The
  // total that is passed on is the one from the last part.
  const int32_t total = fields.GetSimpleIntegerFromBuffer();
  if (fields.Failed()) return;
  // Gives nothing until the part marked last is in, then the files of all parts together.
  auto files = m_Collected.Add<TChatFileHistory>({id}, last, std::move(part));
  if (!files) return;

  const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  const auto* const history = request ? request->As<TChannelFileHistoryRequest>() : nullptr;
  if (request) {
    LogChat(RecordText("ProcessFileHistoryChannel: TotalCount: ", total, " FilesReceived: ", files->size(),
                       " | ", PendingSendMsgToStr(*request)));
  } else {
    LogError(m_strName + ".ProcessFileHistoryChannel : SendMsg = NIL | Histórico de arquivos descartado.");
  }
  // Posted with the channel of the request. The window is fetched once, so the one tested is the
  // one that gets the list.
  if (const platform::WindowId window = chat::ChannelWindow(); history && window != 0) {
    chat::PostToWindow(window, WM_CHANNELMANAGER_FILE_HISTORY,
                       ChannelFileHistoryResultRec{std::move(*files), total}, history->nChannelID);
  } else if (request) {
    Report("ProcessFileHistoryChannel : Target Handle = 0");
  }
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessFileHistoryUser(TFields& fields) {
  // Unlike the channel's list this one comes in a single packet, with no last flag and no total.
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<TChatFileHistoryVisual> files;
  while (HasMore(fields)) files.push_back({ReadFileEntry(fields)});
  if (fields.Failed()) return;
  const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  const auto* const user = request ? request->As<UserRequest>() : nullptr;
  const platform::WindowId window = chat::UserWindow();
  // Checks the kind of the request as well as its type, since other user requests wait in the same
  // list.
  if (user && user->ReqType == TUserRequestType::urtFileHistory && window != 0) {
    LogChat(RecordText("ProcessFileHistoryUser: User HistoryCount: ", files.size(), " | Request: ", id));
    chat::PostToWindow(window, WM_USERMANAGER_FILE_HISTORY, std::move(files));
  }
  RequestDone(id);
}

}  // namespace kestro
