#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "info/InfoDecoder.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {

class TInfoClientProcessor;
struct ExchangeInfoRec;

// The list of servers that the library has of a service. Posted as WM_INFO_SET_FILE_VERSION.
struct FileUpdateRec {
  BrevantiServiceType Service{};
  TServerVersion svVersion;
};

// How long the library waits before it asks again for servers of which it knows none, in ms. For tests.
inline constinit std::atomic<uint32_t> g_nMissingServersPause{15'000};

// Reference data that the Info server owns: market agents, hours and holidays of the exchanges, time zones,
// lists of servers. After each login the library tells which version it has of each file; newer ones then
// come in parts and go on to their owners, which store them.
class TFilesProtocolDecoder final : public IInfoDecoder {
 public:
  explicit TFilesProtocolDecoder(TInfoClientProcessor& parent);

  // Asks for the quotation grid unless cotgridlist.dat is the latest one. Only programs that show a grid send
  // this; the answer lies in Cotgridfiletemp.dat until the connection ends.
  static std::string BuildQuotationGridPacket();

  void ProcessMessage(std::string_view frame) override;
  void ExecuteDestroy() override { m_tmrMissingServers.SetEnabled(false); }
  void LoggedIn() override;
  void Disconnect() override;

 private:
  // A message id, and the exchange or the service where each has a file of its own.
  using TFileKey = std::pair<uint8_t, uint8_t>;

  void SendDataFilesVersion();
  void SendVersion(TFileKey answer, TFrameWriter& request);
  TDateTime SendMarketHourVersion(uint8_t exchange);
  void SendMarketHourVersions();
  void SendServerListVersions();
  void SendServerListVersion(const FileUpdateRec& file);
  void AskForMissingServers();
  void SetInitialServerFileVersion(FileUpdateRec file);
  void HandleExchangeInfo(ExchangeInfoRec info);

  void ProcessFileMessage(uint8_t id, TProtocolFieldDecoder& fields);
  void ProcessFileReceived(TFileKey file, const std::string& bytes, std::string_view digest);
  void ProcessServerConfigReceived(BrevantiServiceType service, std::string_view text);
  void UpdateServerConfigVersion(BrevantiServiceType service, std::string_view line);
  void ProcessServerConfigAck(TProtocolFieldDecoder& fields);

  TInfoClientProcessor& m_Parent;
  std::vector<FileUpdateRec> m_arFilesVersions;
  // What has come so far of the files on their way; nothing of one that has lost a part.
  std::map<TFileKey, std::optional<std::string>> m_dictBuffers;
  TKestroTimer m_tmrMissingServers;
};

}  // namespace kestro
