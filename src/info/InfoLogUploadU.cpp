#include "info/InfoLogUploadU.h"

#include <utility>

#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "info/InfoClientProcessorU.h"
#include "info/InfoRequests.h"
#include "logging/ExceptionObjectU.h"
#include "logging/ImportExportUtilities.h"

namespace kestro {
namespace {

constexpr uint8_t kLogRequest = 11;
constexpr uint8_t kLogPacket = 12;
constexpr uint8_t kConfiguration = 0;  // kind of log
constexpr size_t kBlockSize = 1'025;
constexpr int kPacketsPerAck = 50;
constexpr int kPacketsAtATime = 200;  // to a server that acknowledges nothing: some milliseconds of work
constexpr uint32_t kPause = 10;       // milliseconds

std::string BuildLogPacket(std::string_view block, uint8_t nTipoLogID, bool endOfFile, bool awaitAck) {
  const std::string packed = block.empty() ? std::string() : Deflate(block, 9);
  return TFrameWriter(kLogPacket)
      .Bool(endOfFile)
      .Byte(nTipoLogID)
      .Word(static_cast<uint16_t>(packed.size()))
      .Bytes(packed)
      .Bool(endOfFile || awaitAck)
      .Finish();
}

}  // namespace

TInfoLogUpload::TInfoLogUpload(TInfoClientProcessor& parent) : m_Parent(parent) {
  parent.OnRequest(WM_SEND_LOG_FILE, this, &TInfoLogUpload::SendFileToInfoProxy);
}

TInfoLogUpload::TPacking::TPacking(const TLogRequestRecord& request)
    : Thread("LogPackage", [this, request] {
        if (request.nTipoLogID != kConfiguration) {
          strPath = GenerateLogsFile(request.dtFrom, request.dtTo, [this] { return bIsWanted.load(); });
        } else if (const auto generate = g_GenerateConfigFile.load()) {
          strPath = generate();
        }
      }) {
  Thread.SetPriority(platform::Thread::Priority::BelowNormal);
  Thread.Start();
}

void TInfoLogUpload::ExecuteCreate() {
  m_Continue.SetEnabled(false);
  m_Continue.SetInterval(kPause);
  m_Continue.SetOnTimer([this] { SendNextLogPacketToInfoProxy(); });
}

void TInfoLogUpload::ProcessMessage(std::string_view frame) {
  TProtocolFieldDecoder fields = FieldsOf(frame);
  frame[1] == kLogRequest ? ProcessInfoLogRequest(fields) : ProcessInfoLogPacketAck(fields);
  if (fields.Failed()) m_Parent.ReportBadFrame("TInfoLogUpload.ProcessMessage", frame);
}

void TInfoLogUpload::Disconnect() {
  m_Continue.SetEnabled(false);
  CloseAndRemoveLogFile();
  m_QueueUploadLog = {};
}

void TInfoLogUpload::ProcessInfoLogRequest(TProtocolFieldDecoder& fields) {
  TLogRequestRecord request{.nTipoLogID = fields.GetByteFromBuffer()};
  if (fields.RemainingSize() > 0) {
    request.dtFrom = fields.GetDateTimeFromBuffer();
    request.dtTo = fields.GetDateTimeFromBuffer();
  }
  if (fields.RemainingSize() > 0) request.bSupportsAck = fields.GetByteFromBuffer() != 0;
  if (fields.Failed()) return;
  m_QueueUploadLog.push(request);
  if (!m_LogFile && !m_Packing) SendNextLogPacketToInfoProxy();
  m_Parent.Log("TInfoClientProcessor.ProcessInfoLogRequest : " + std::to_string(request.nTipoLogID));
}

void TInfoLogUpload::ProcessInfoLogPacketAck(TProtocolFieldDecoder& fields) {
  fields.GetBytes(2);
  const bool complete = fields.GetByteFromBuffer() != 0;
  if (fields.Failed()) return;
  if (m_QueueUploadLog.empty()) {
    if (!complete) return;
    return LogError(
        "ProcessInfoLogPacketAck : Conclusão de upload invalida, não havia um item na fila ao acabar o "
        "upload");
  }
  if (complete) {
    CloseAndRemoveLogFile();
    m_QueueUploadLog.pop();
  }
  if (!m_QueueUploadLog.empty()) SendNextLogPacketToInfoProxy();
}

// Goes on with the open file, or else with the first request that brings one. A request that fails is
// dropped.
void TInfoLogUpload::SendNextLogPacketToInfoProxy() {
  m_Continue.SetEnabled(false);
  if (m_QueueUploadLog.empty()) {
    LogError(
        "TInfoClientProcessor.HasLogPacketToSend : Não foi possível enviar nenhum log pois a fila está "
        "vazia.");
  }
  while (!m_QueueUploadLog.empty()) {
    if (!m_Parent.CanSendMessage()) return;
    if ((m_Packing && m_Packing->Thread.IsRunning()) || !m_Parent.HasSentAll()) {
      return m_Continue.SetEnabled(true);
    }
    if (!m_LogFile && !m_Packing && GenerateFile(m_QueueUploadLog.front())) continue;
    if (HasLogPacketToSend() && SendPackets()) return;
    CloseAndRemoveLogFile();
    m_QueueUploadLog.pop();
  }
  SilentExceptionText(
      "TInfoClientProcessor.SendNextLogPacketToInfoProxy : UpdateCurrentLogRequest falhou e não há mais "
      "requisições pendentes.");
}

bool TInfoLogUpload::HasLogPacketToSend() {
  if (m_LogFile) return true;
  const std::optional<std::string> path = m_Packing ? m_Packing->strPath : std::nullopt;
  m_Packing.reset();
  if (path) {
    m_strDiskFile = *path;
    try {
      m_LogFile.emplace(m_strDiskFile, platform::File::Access::Read);
      m_nUnsent = m_LogFile->Size();
      return true;
    } catch (const std::exception& error) {
      LogError(
          std::string("TInfoClientProcessor.HasLogPacketToSend : Falha ao resetar arquivo. E.Message: ") +
          error.what());
      SilentExceptionText("TInfoClientProcessor.HasLogPacketToSend : Falha ao resetar arquivo - ERROR=" +
                          std::string(ClassName(&error)) + " : " + error.what());
    }
  }
  LogError("TInfoClientProcessor.HasLogPacketToSend : Falha no preparo para envio bSend=" +
           std::string(BoolToText(path.has_value())));
  return false;
}

// False when there is nothing to make.
bool TInfoLogUpload::GenerateFile(const TLogRequestRecord& request) {
  switch (request.nTipoLogID) {
    case kConfiguration:
      if (!g_GenerateConfigFile) {
        LogError("TInfoClientProcessor.HasLogPacketToSend : g_GenerateConfigFile=nil");
        return false;
      }
      m_Parent.Log("TInfoClientProcessor.HasLogPacketToSend : Config");
      m_Packing = std::make_unique<TPacking>(request);
      return true;
    case 1:
      m_Parent.Log("TInfoClientProcessor.HasLogPacketToSend : LogFile From=" + DateTimeToStr(request.dtFrom) +
                   " To=" + DateTimeToStr(request.dtTo));
      m_Packing = std::make_unique<TPacking>(request);
      return true;
    default:
      LogError("TInfoClientProcessor.HasLogPacketToSend : Tipo de Log invalido: " +
               std::to_string(request.nTipoLogID));
      return false;
  }
}

// Answers the size of the packet.
size_t TInfoLogUpload::SendPacket(platform::File& file, int64_t& unsent, uint8_t nTipoLogID, bool awaitAck) {
  const std::string block = file.Read(kBlockSize);
  unsent = block.size() == kBlockSize ? unsent - static_cast<int64_t>(kBlockSize) : 0;
  const std::string frame = BuildLogPacket(block, nTipoLogID, unsent == 0, awaitAck);
  if (!m_Parent.Send(frame)) throw std::runtime_error("Not sent");
  return frame.size();
}

bool TInfoLogUpload::SendPackets() {
  const TLogRequestRecord& request = m_QueueUploadLog.front();
  const int limit = request.bSupportsAck ? kPacketsPerAck : kPacketsAtATime;
  size_t sent = 0;
  try {
    for (int packet = 1; m_nUnsent > 0 && packet <= limit; ++packet) {
      const bool awaitAck = request.bSupportsAck && packet == limit;
      sent += SendPacket(*m_LogFile, m_nUnsent, request.nTipoLogID, awaitAck);
    }
  } catch (const std::exception& error) {
    LogError(
        std::string(
            "TInfoClientProcessor.SendNextLogPacketToInfoProxy : Falha no envio do pacote. E.Message: ") +
        error.what());
    return false;
  }
  m_Parent.Log("TInfoClientProcessor.SendNextLogPacketToInfoProxy : Sent=" + std::to_string(sent));
  if (m_nUnsent > 0 && !request.bSupportsAck) m_Continue.SetEnabled(true);
  return true;
}

// At once, and nobody confirms it. Packets bear no name: between those of an archive it would damage both.
void TInfoLogUpload::SendFileToInfoProxy(const TInfoProxyFile& request) {
  if (m_LogFile || !platform::FileExists(request.strPath))
    return LogError("TInfoClientProcessor.SendFileToInfoProxy : Not sent " + request.strPath);
  platform::File file(request.strPath, platform::File::Access::Read);
  for (int64_t unsent = file.Size(); unsent > 0;) SendPacket(file, unsent, request.nTipoLogID, false);
}

void TInfoLogUpload::CloseAndRemoveLogFile() {
  if (m_Packing) {
    m_Packing->bIsWanted = false;
    m_Packing->Thread.Join();
    m_strDiskFile = m_Packing->strPath.value_or("");
    m_Packing.reset();
  }
  m_LogFile.reset();
  const std::string path = std::exchange(m_strDiskFile, {});
  if (path.empty() || platform::DeleteFile(path) || !platform::FileExists(path)) return;
  constexpr std::string_view kWhere = "TInfoClientProcessor.CloseAndRemoveLogFile : ";
  const std::string text = "Cannot delete " + path;
  LogError(std::string(kWhere) + "E.Message: " + text);
  SilentExceptionText(std::string(kWhere) + "ERROR=" + text);
}

}  // namespace kestro
