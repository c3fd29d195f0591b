#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <queue>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "core/KestroTimerU.h"
#include "info/InfoDecoder.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/Files.h"
#include "platform/Thread.h"

namespace kestro {

class TInfoClientProcessor;
struct TInfoProxyFile;

// Programs with settings of their own set it: it puts them into a file and answers its path, or nothing. It
// is called on a thread that packs files, and the file is deleted when it has been sent.
inline constinit std::atomic<std::optional<std::string> (*)()> g_GenerateConfigFile{nullptr};

// Sends the library's logs when the Info server asks for them: one archive at a time, in packets, of which a
// server that acknowledges them gets 50 at a time, and any other as many as the connection takes. The server
// says when it has all of an archive.
class TInfoLogUpload final : public IInfoDecoder {
 public:
  explicit TInfoLogUpload(TInfoClientProcessor& parent);
  ~TInfoLogUpload() override { Disconnect(); }

  void ExecuteCreate() override;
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
  // Packing takes long, and its thread is not to keep the connection waiting.
  struct TPacking {
    explicit TPacking(const TLogRequestRecord& request);
    ~TPacking() { bIsWanted = false; }

    std::atomic<bool> bIsWanted{true};
    std::optional<std::string> strPath;  // when the thread has ended
    platform::Thread Thread;             // last: it uses the others
  };

  void SendFileToInfoProxy(const TInfoProxyFile& request);
  void SendNextLogPacketToInfoProxy();
  bool GenerateFile(const TLogRequestRecord& request);
  bool HasLogPacketToSend();
  bool SendPackets();
  size_t SendPacket(platform::File& file, int64_t& unsent, uint8_t nTipoLogID, bool awaitAck);
  void CloseAndRemoveLogFile();

  TInfoClientProcessor& m_Parent;
  std::queue<TLogRequestRecord> m_QueueUploadLog;  // the first is the one of the open file
  std::optional<platform::File> m_LogFile;
  std::string m_strDiskFile;
  int64_t m_nUnsent = 0;                // bytes of the open file
  std::unique_ptr<TPacking> m_Packing;  // of the file that comes next
  TKestroTimer m_Continue{"TInfoLogUpload.m_Continue"};
};

}  // namespace kestro
