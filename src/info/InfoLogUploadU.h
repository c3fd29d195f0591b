#pragma once

#include <cstdint>
#include <optional>
#include <queue>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "info/InfoDecoder.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/Files.h"

namespace kestro {

class TInfoClientProcessor;

// Sends the library's logs when the Info server asks for them: one archive at a time, in packets, of which a
// server that acknowledges them gets 50 at a time. The server says when it has all of an archive.
class TInfoLogUpload final : public IInfoDecoder {
 public:
  explicit TInfoLogUpload(TInfoClientProcessor& parent) : m_Parent(parent) {}
  ~TInfoLogUpload() override { Disconnect(); }

  void ProcessMessage(std::string_view frame) override;
  void Disconnect() override;

 private:
  struct TLogRequestRecord {
    uint8_t nTipoLogID = 0;
    TDateTime dtFrom = 0;  // 0: no bound
    TDateTime dtTo = 0;
    bool bSupportsAck = false;
  };

  void ProcessInfoLogRequest(TProtocolFieldDecoder& fields);
  void ProcessInfoLogPacketAck(TProtocolFieldDecoder& fields);
  void SendNextLogPacketToInfoProxy();
  bool HasLogPacketToSend();
  std::optional<std::string> GenerateFile(const TLogRequestRecord& request) const;
  bool SendPackets();
  void CloseAndRemoveLogFile();

  TInfoClientProcessor& m_Parent;
  std::queue<TLogRequestRecord> m_QueueUploadLog;  // the first is the one of the open file
  std::optional<platform::File> m_LogFile;
  std::string m_strDiskFile;
  int64_t m_nUnsent = 0;  // bytes of the open file
};

}  // namespace kestro
