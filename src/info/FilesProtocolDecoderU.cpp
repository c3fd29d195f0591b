#include "info/FilesProtocolDecoderU.h"

#include <algorithm>

#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"
#include "net/ServerListManagerU.h"
#include "records/MarketDataRecords.h"

namespace kestro {
namespace {

enum : uint8_t {  // messages of the server
  kAgentsFile = 5,
  kAfterFile = 6,  // long replaced by kMarketHoursFile
  kTimezoneFile = 7,
  kServerConfigFile = 8,
  kHolidayFile = 9,
  kQuotationGridFile = 10,
  kMarketHoursFile = 20,
  kServerConfigAck = 43,
};
constexpr size_t kMaxSize = 64 << 20;  // of all files that are on their way

std::string DataFile(std::string_view name) { return GetModuleFolder() + std::string(name); }

void ReportError(std::string_view where, const std::exception& error) {
  const std::string line =
      std::string(where) + "ERROR=" + std::string(ClassName(&error)) + " : " + error.what();
  LogError(line);
  SilentExceptionText(line);
}

// Holds the version of a data file. Empty without a file.
std::string ReadFirstLine(std::string_view path) {
  if (!platform::FileExists(path)) return {};
  try {
    std::string text = platform::File(path, platform::File::Access::Read).Read(kMaxFrameSize);
    text.resize(std::min(text.size(), text.find_first_of("\r\n")));
    return text.starts_with("\xEF\xBB\xBF") ? text.substr(3) : text;
  } catch (const std::exception& error) {
    ReportError("TInfoClientProcessor.GetDataFileVersion: ", error);
    return {};
  }
}

TDateTime ReadServerFileDate(std::string_view path) {
  TServerVersion version;
  TServerVersion::TryParse(ReadFirstLine(path), version);
  return version.dtVersion;
}

int32_t GetDataFileVersion(std::string_view path) {
  const std::string line = ReadFirstLine(path);
  const std::string_view version = Trim(line);
  return version.starts_with("//") ? TextToInt32(version.substr(2)).value_or(0) : 0;
}

std::string VersionToStr(BrevantiServiceType service, const TServerVersion& version) {
  return "Service=" + BrevantiServiceTypeToString(service) + " Version=" + DateTimeToStr(version.dtVersion) +
         " MultiRegionID=\"" + version.strMultiRegionID + "\"";
}

bool HasServerList(BrevantiServiceType service) {
  using enum BrevantiServiceType;
  return service == Lumeran || service == Replay || service == Krell || service == Info;
}

// Follows the last part of the agents. Without it the file still counts.
std::string ReadDigest(TProtocolFieldDecoder fields) {
  if (fields.Failed() || fields.RemainingSize() < 2) return {};
  const int32_t frameLength = fields.Position() + fields.RemainingSize() + 1;
  const uint16_t size = fields.GetSimpleWordFromBuffer();
  std::string digest = fields.GetCharacters(size);
  if (fields.Failed()) {
    const std::string line = "TFilesProtocolDecoder.ProcessAgentsFileReceived : nLength" +
                             std::to_string(frameLength) + " nSize" + std::to_string(size);
    LogError(line);
    SilentExceptionText(line);
  }
  return digest;
}

std::vector<std::string> SplitLines(std::string_view text) {
  std::vector<std::string> lines;
  while (!text.empty()) {
    const size_t end = std::min(text.find("\r\n"), text.size());
    lines.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 2, text.size()));
  }
  return lines;
}

// To write a file takes long enough that trades and orders go first.
template <class T>
void PostToFilesManager(uint32_t message, T record) {
  const platform::WindowId window = g_FilesManagerHandle;
  if (!window) return;
  platform::Message file = MessageWith(message, std::make_unique<T>(std::move(record)));
  file.canWait = true;
  SafePostMessage(window, std::move(file));
}

}  // namespace

TFilesProtocolDecoder::TFilesProtocolDecoder(TInfoClientProcessor& parent)
    : m_Parent(parent),
      m_tmrMissingServers(
          "TFilesProtocolDecoder.m_tmrMissingServers", g_nMissingServersPause,
          [this] { AskForMissingServers(); }, false) {
  parent.OnRequest(WM_INFO_SET_FILE_VERSION, this, &TFilesProtocolDecoder::SetInitialServerFileVersion);
  parent.OnRequest(WM_EXCHANGE_INFO, this, &TFilesProtocolDecoder::HandleExchangeInfo);
}

void TFilesProtocolDecoder::LoggedIn() {
  SendDataFilesVersion();
  m_tmrMissingServers.SetEnabled(true);
}

void TFilesProtocolDecoder::Disconnect() {
  m_tmrMissingServers.SetEnabled(false);
  m_dictBuffers.clear();
  for (const char* name : {"temp.dat", "Agentfiletemp.dat", "Cotgridfiletemp.dat"}) {
    platform::DeleteFile(DataFile(name));
  }
}

// Telling the versions

void TFilesProtocolDecoder::SendDataFilesVersion() {
  const auto step = [](std::string_view label, const std::function<void()>& send) {
    try {
      send();
    } catch (const std::exception& error) {
      ReportError("TInfoClientProcessor.SendDataFilesVersion: " + std::string(label) + " : ", error);
    }
  };
  step("Agents", [this] {
    const std::string path = DataFile("newagents.dat");
    SendVersion({kAgentsFile, 0}, TFrameWriter(6).Double(ReadServerFileDate(path)).Text8(GetMD5FIle(path)));
  });
  step("MarketHours", [this] { SendMarketHourVersions(); });
  step("TimeZone", [this] {
    const int32_t version = GetDataFileVersion(DataFile("timezone2.dat"));
    SendVersion({kTimezoneFile, 0}, TFrameWriter(27).Integer(version));
    m_Parent.Log("TInfoClientProcessor.SendDataFilesVersion: TimeZone: " + std::to_string(version));
  });
  step("ServerConfig", [this] { SendServerListVersions(); });
  step("Holiday", [this] {
    SendVersion({kHolidayFile, 0}, TFrameWriter(10).Double(ReadServerFileDate(DataFile("holidays.dat"))));
    m_Parent.Log("TInfoClientProcessor.SendDataFilesVersion: Holiday");
  });
}

// The server starts the file anew, so what came of it before is of no use.
void TFilesProtocolDecoder::SendVersion(TFileKey answer, TFrameWriter& request) {
  m_dictBuffers.erase(answer);
  m_Parent.Send(request.Finish());
}

TDateTime TFilesProtocolDecoder::SendMarketHourVersion(uint8_t exchange) {
  const TDateTime version = ReadServerFileDate(DataFile("MarketHours2/" + std::to_string(exchange) + ".dat"));
  SendVersion({kMarketHoursFile, exchange}, TFrameWriter(28).Double(version).Word(1).Byte(exchange));
  return version;
}

void TFilesProtocolDecoder::SendMarketHourVersions() {
  IExchangeManager* const exchanges = m_Parent.ExchangeManager();
  if (!exchanges) return;
  exchanges->LoadFromFile();
  for (const uint8_t exchange : exchanges->GetExchanges()) {
    const bool skipped = exchanges->IsReplay(exchange);
    const TDateTime version = skipped ? 0 : SendMarketHourVersion(exchange);
    m_Parent.Log("TInfoClientProcessor.SendDataFilesVersion: Skipped=" + std::string(BoolToText(skipped)) +
                 " MarketHours: " + std::to_string(exchange) + " : " + DateTimeToStr(version));
  }
}

void TFilesProtocolDecoder::SendServerListVersions() {
  for (const FileUpdateRec& file : m_arFilesVersions) SendServerListVersion(file);
}

void TFilesProtocolDecoder::SendServerListVersion(const FileUpdateRec& file) {
  const auto id = static_cast<uint8_t>(file.Service);
  const TServerVersion& version = file.svVersion;
  SendVersion({kServerConfigFile, id},
              TFrameWriter(9).Byte(id).Double(version.dtVersion).TextUTF8(version.strMultiRegionID).Byte(1));
  m_Parent.Log("TInfoClientProcessor.SendDataFilesVersion: [ServerConfig] | " +
               VersionToStr(file.Service, version));
}

// Without them nobody can trade, and the next login may be days away.
void TFilesProtocolDecoder::AskForMissingServers() {
  bool isMissing = false;
  for (const FileUpdateRec& file : m_arFilesVersions) {
    const bool isNeeded =
        file.Service == BrevantiServiceType::Krell || file.Service == BrevantiServiceType::Lumeran;
    if (!isNeeded || !TServerListManager::GetServerList(file.Service, {})->lstServers.empty()) continue;
    isMissing = true;
    const TFileKey answer{kServerConfigFile, static_cast<uint8_t>(file.Service)};
    if (!m_dictBuffers.contains(answer)) SendServerListVersion(file);  // else it is on its way
  }
  if (!isMissing) m_tmrMissingServers.SetEnabled(false);
}

std::string TFilesProtocolDecoder::BuildQuotationGridPacket() {
  return TFrameWriter(11).Double(ReadServerFileDate(DataFile("cotgridlist.dat"))).Finish();
}

void TFilesProtocolDecoder::SetInitialServerFileVersion(FileUpdateRec file) {
  const auto known = std::ranges::find(m_arFilesVersions, file.Service, &FileUpdateRec::Service);
  if (known != m_arFilesVersions.end()) {
    *known = std::move(file);
  } else {
    m_arFilesVersions.push_back(std::move(file));
  }
}

// A market-data server has told of an exchange: its hours are needed unless they are known.
void TFilesProtocolDecoder::HandleExchangeInfo(ExchangeInfoRec info) {
  IExchangeManager* const exchanges = m_Parent.ExchangeManager();
  const uint8_t exchange = info.nExchange;
  if (!exchanges || !exchanges->AddExchangeInfo(std::make_unique<ExchangeInfoRec>(std::move(info)))) return;
  if (exchanges->IsReplay(exchange)) return;
  const TDateTime version = SendMarketHourVersion(exchange);
  m_Parent.Log("TInfoClientProcessor.SendMarketHourVersionForExchange: MarketHours: " +
               std::to_string(exchange) + " : " + DateTimeToStr(version));
}

// Receiving the files

void TFilesProtocolDecoder::ProcessMessage(std::string_view frame) {
  const auto id = static_cast<uint8_t>(frame[1]);
  if (id == kAfterFile) return;
  TProtocolFieldDecoder fields = FieldsOf(frame);
  id == kServerConfigAck ? ProcessServerConfigAck(fields) : ProcessFileMessage(id, fields);
  if (fields.Failed()) m_Parent.ReportBadFrame("TFilesProtocolDecoder.ProcessFileMessage", frame);
}

void TFilesProtocolDecoder::ProcessFileMessage(uint8_t id, TProtocolFieldDecoder& fields) {
  TFileKey file{id, 0};
  uint16_t size;
  bool last;
  if (id == kServerConfigFile) {
    file.second = fields.GetByteFromBuffer();
    if (!HasServerList(static_cast<BrevantiServiceType>(file.second))) return;
    size = fields.GetSimpleWordFromBuffer();
    last = fields.GetByteFromBuffer() != 0;
  } else {
    last = fields.GetByteFromBuffer() != 0;
    if (id == kMarketHoursFile) file.second = StrToExchange(fields.GetText8());
    size = fields.GetSimpleWordFromBuffer();
  }
  const std::string_view packed = fields.GetBytes(size);
  const std::optional<std::string> data = packed.empty() ? std::string() : Inflate(packed);
  const std::string digest = id == kAgentsFile && last ? ReadDigest(fields) : std::string();

  std::optional<std::string>& buffer = m_dictBuffers.try_emplace(file, std::string()).first->second;
  size_t held = data ? data->size() : 0;
  for (const auto& [key, bytes] : m_dictBuffers) held += bytes ? bytes->size() : 0;
  if (!data || held > kMaxSize) fields.Fail();
  if (fields.Failed()) buffer.reset();
  if (buffer) *buffer += *data;
  if (last) {
    const std::optional<std::string> whole = std::move(m_dictBuffers.extract(file).mapped());
    if (whole) ProcessFileReceived(file, *whole, digest);
  } else if (id == kTimezoneFile) {
    m_Parent.Log("TInfoClientProcessor.ProcessTimezoneFileReceived : Packet");
  }
}

void TFilesProtocolDecoder::ProcessFileReceived(TFileKey file, const std::string& bytes,
                                                std::string_view digest) {
  switch (file.first) {
    case kAgentsFile:
      // The files manager checks the file that it writes against this.
      RegWriteStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", digest);
      PostToFilesManager(WM_RELOAD_NEW_AGENT_FILE, TextFromBytes(bytes));
      return m_Parent.Log("TFilesProtocolDecoder.ProcessAgentsFileReceived - FileSize:" +
                          std::to_string(bytes.size()));
    case kMarketHoursFile:
      m_Parent.Log("TFilesProtocolDecoder.ProcessMarketHoursReceived: " + ExchangeToStr(file.second));
      return PostToFilesManager(WM_RELOAD_AFTER_FILE, TMarketHoursData{file.second, TextFromBytes(bytes)});
    case kTimezoneFile:
      PostToFilesManager(WM_NEW_TIMEZONE_FILE, TextFromBytes(bytes));
      return m_Parent.Log("TInfoClientProcessor.ProcessTimezoneFileReceived : Last Packet : ");
    case kHolidayFile:
      return PostToFilesManager(WM_NEW_HOLIDAY_FILE, TextFromBytes(bytes));
    case kQuotationGridFile:
      try {
        platform::WriteWholeFile(DataFile("Cotgridfiletemp.dat"), bytes);
      } catch (const std::exception& error) {
        ReportError("TInfoClientProcessor.ProcessCotGridFileReceived : ", error);
      }
      return;
    case kServerConfigFile:
      return ProcessServerConfigReceived(static_cast<BrevantiServiceType>(file.second), bytes);
    default:
      return;
  }
}

void TFilesProtocolDecoder::ProcessServerConfigReceived(BrevantiServiceType service, std::string_view text) {
  std::vector<std::string> lines = SplitLines(text);
  const std::string version = lines.empty() ? "" : lines.front();
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (dataFeed && dataFeed->ServerFileUpdate(service, std::move(lines)))
    UpdateServerConfigVersion(service, version);
}

void TFilesProtocolDecoder::UpdateServerConfigVersion(BrevantiServiceType service, std::string_view line) {
  const auto file = std::ranges::find(m_arFilesVersions, service, &FileUpdateRec::Service);
  if (file == m_arFilesVersions.end()) return;
  TServerVersion::TryParse(line, file->svVersion);
  m_Parent.Log("TFilesProtocolDecoder.UpdateServerConfigVersion: " + VersionToStr(service, file->svVersion));
}

// The server has no newer list of the servers of a service.
void TFilesProtocolDecoder::ProcessServerConfigAck(TProtocolFieldDecoder& fields) {
  fields.GetByteFromBuffer();
  const auto service = static_cast<BrevantiServiceType>(fields.GetByteFromBuffer());
  const TDateTime date = fields.GetDateTimeFromBuffer();
  const std::string region = fields.GetText8();
  if (fields.Failed()) return;
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (dataFeed && service != BrevantiServiceType::Unknown) {
    SafePostMessage(dataFeed->GetWndHandle(), WM_SERVER_FILE_OK, static_cast<int64_t>(service));
  }
  m_Parent.Log(
      "TInfoClientProcessor.ProcessServerConfigAck: Service=" + BrevantiServiceTypeToString(service) +
      " FileDate=" + DateTimeToStr(date) + " Region=\"" + region + "\"");
}

}  // namespace kestro
