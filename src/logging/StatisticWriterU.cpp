/*
 * Gathers usage records from other threads in an inbox under g_Mutex and lets a thread of its own
 * turn them into JSON lines and post them over HTTPS. That thread runs a message loop whose timer
 * samples CPU and memory and decides when each of the two channels is due. A channel has one batch
 * on its way at a time: an accepted or refused batch is dropped, and after other failures it is
 * kept for the next due time, until too many of them switch the channel off. Channels and samples
 * carry no lock, which relies on timer and answers being handled on the writer's thread.
 */
#include "logging/StatisticWriterU.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <string>
#include <utility>
#include <vector>

#include "core/FileVersion.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/KestroTimerU.h"
#include "core/NoDestroy.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/StatisticsU.h"
#include "core/SystemInfoU.h"
#include "core/TextUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Https.h"
#include "platform/Thread.h"

namespace kestro {
namespace {

struct TStatisticRec {
  TStatisticType stType;
  std::string strMessage, strValue, strValue2;
};

// The limit is compared with the count before the new record is counted, so a kind with limit 1
// gets through once. Counts live in the inbox and start at 0 with a new writer.
uint32_t SendLimit(TStatisticType type) {
  switch (type) {
    case TStatisticType::stInvalidCert:
    case TStatisticType::stLumeranInvalid:
    case TStatisticType::stAssetMarqueeForm:
    case TStatisticType::stUnsupportedFrequency:
      return 1;
    case TStatisticType::stInvalidOrderHistory:
      return 10;
    case TStatisticType::stCloseReason:
    case TStatisticType::stSocketClosed:
    case TStatisticType::stKestroTimer:
      return 300;
    default:
      return 10'000;
  }
}

// What any thread hands over and the writer's thread takes. Guarded by g_Mutex.
struct TInbox {
  // Swapped out whole by SendStatistics, so the lock is held for a moment and not while the JSON
  // is built.
  std::vector<TStatisticRec> lstStatistic;
  // Counts what was taken in, not what was sent, and is not reset when the list is emptied.
  std::map<TStatisticType, uint32_t> dctSendCount;
  std::string strProductName;
  bool bIsDeveloper = false;
  // True from the start, even while the remote configuration is still awaited, so early records
  // aren't lost. Once EndWhatIsOff sets it to false it stays so, and records no longer pile up
  // unsent.
  bool bIsOpen = true;
};

// One JSON document, on a line of its own behind the line that announces it.
class TDocument {
 public:
  // The value goes in as raw JSON, so text has to come through AddText, which quotes and escapes
  // it. The first field opens the brace that Lines() closes, so a document needs at least one
  // field.
  void Add(std::string_view name, std::string_view value) {
    m_strText += m_strText.empty() ? "{" : ",";
    m_strText.append("\"").append(name).append("\":").append(value);
  }
  void AddText(std::string_view name, std::string_view text) {
    Add(name, "\"" + EscapeJSONText(text) + "\"");
  }
  void AddFlag(std::string_view name, bool value) { Add(name, value ? "true" : "false"); }
  // Text that is no JSON number becomes 0, so the field holds a number in each document: "12.5"
  // stays 12.5, "abc" gives 0.
  void AddAsNumber(std::string_view name, std::string_view text) {
    Add(name, IsJSONNumberText(text) ? text : "0");
  }
  // The last line ends with a line break as well, so batches grow by plain appending.
  std::string Lines() const { return "{\"index\":{}}\r\n" + m_strText + "}\r\n"; }

 private:
  std::string m_strText;
};

// The time is that of building the document. For a record this is when SendStatistics collects it,
// which can be minutes after it was reported.
void AddTime(TDocument& document) {
  document.AddText("@timestamp",
                   DateTimeToISO8601Text(UTCTimeToDateTime(CaptureTimeMarker().m_utUTCTime), true));
}

// One of the two kinds of data: where it goes, how often, and what is on its way.
struct TChannel {
  const std::string_view strClient, strHandler;  // for the log
  bool bEnabled = false;
  std::string strBaseUrl, strRoute;
  // The interval is not in seconds: OnTimer advances the two channels in different steps. The
  // limit is the number of failures borne since the last accepted batch; the one after it switches
  // the channel off.
  int32_t nInterval = 0, nErrorLimit = 5;

  std::string strUrl;    // settled at the first use
  std::string strBatch;  // not accepted by the service yet
  // While this is true nothing may be added to strBatch, because OnAfterExecute clears it as a
  // whole.
  bool bIsSending = false;
  // nSendCount is the progress towards nInterval, not a number of requests.
  int32_t nSendCount = 0, nErrorCount = 0;
};

// Each member is required: at() throws when one is missing, and what was read before it stays
// changed.
void ReadChannel(const nlohmann::json& config, TChannel& channel) {
  const int port = config.at("port");
  config.at("route").get_to(channel.strRoute);
  config.at("sendInterval").get_to(channel.nInterval);
  config.at("errorLimit").get_to(channel.nErrorLimit);
  config.at("enabled").get_to(channel.bEnabled);
  // 443 is the default port of HTTPS and is left out; 8443 would appear as ":8443" before the
  // slash. The route is appended directly, so the slash must stay.
  channel.strBaseUrl = "https://" + config.at("server").get<std::string>() +
                       (port == 443 ? "" : ":" + std::to_string(port)) + "/";
}

class TStatisticWriter final {
 public:
  TStatisticWriter(const std::string& host, std::string configHost, std::chrono::milliseconds tick);
  ~TStatisticWriter();

  void Start() { m_Thread.Start(); }
  TInbox& Inbox() { return m_Inbox; }

 private:
  void Execute();
  void GetRemoteConfig();
  void GetRemoteConfigDone(const platform::HttpsAnswer& answer);
  void CreateClient(TChannel& channel);
  void OnTimer();
  void CollectPerformance();
  void SendStatistics();
  void SendPerformance();
  void Post(TChannel& channel);
  void OnAfterExecute(TChannel& channel, const platform::HttpsAnswer& answer);
  void WaitAndRetry(TChannel& channel, const std::string& error);
  void EndWhatIsOff();
  std::string StatisticLines(const TStatisticRec& record) const;
  void AddSession(TDocument& document) const;

  const std::string m_strHost, m_strConfigHost;
  const std::chrono::milliseconds m_Tick;
  const std::string m_strFileVersion = GetProgramVersion();

  platform::Proxy m_Proxy;
  TInbox m_Inbox;
  TChannel m_Statistics{.strClient = "Stats", .strHandler = "OnStatAfterExecute"};
  TChannel m_Performance{.strClient = "Performance", .strHandler = "OnPerfAfterExecute"};
  // m_nCount halves the tick. The two collect values count the runs of OnTimer that remain after
  // that.
  int32_t m_nCount = 0, m_nPerfCollectInterval = 5, m_nPerfCollectCount = 0;
  TBasicStatistics m_CPUKestro, m_CPUTotal, m_MemoryTotal;  // since the last performance document
  // The failures of both channels in one text, logged when both are off.
  std::string m_strErrorMessage;
  // Declared last, so that what Execute uses is built before the thread object and destroyed after
  // it.
  platform::Thread m_Thread;
};

// Guards the pointer g_Writer as well as the inbox. It isn't recursive, so code that holds it must
// not call SendStatistic or AddSession.
constinit std::mutex g_Mutex;
constinit NoDestroy<std::unique_ptr<TStatisticWriter>> g_Writer;

// Sets the values that hold until a remote configuration replaces them. Performance data stays off
// unless that configuration enables it; statistics are on at once when there is a host. The thread
// does its work only after Start().
TStatisticWriter::TStatisticWriter(const std::string& host, std::string configHost,
                                   std::chrono::milliseconds tick)
    : m_strHost(host),
      m_strConfigHost(std::move(configHost)),
      m_Tick(tick),
      m_Thread("Kestro.TStatisticWriter", [this] { Execute(); }) {
  m_Thread.SetPriority(platform::Thread::Priority::BelowNormal);
  for (TChannel* channel : {&m_Statistics, &m_Performance}) channel->strBaseUrl = "https://" + host + "/";
  m_Statistics.strRoute = "stat2";
  m_Statistics.nInterval = 150;
  m_Statistics.bEnabled = !host.empty();
  m_Performance.strRoute = "perf2";
  m_Performance.nInterval = 60;
}

// Quit() ends the message loop, and Join() waits while Execute sends the rest. Those last sends
// lock g_Mutex, so the caller must not hold it here or both threads would wait forever.
TStatisticWriter::~TStatisticWriter() {
  m_Thread.Quit();
  m_Thread.Join();
  LogKestro("TStatisticWriter.Destroy ThreadID=" + std::to_string(m_Thread.Id()));
}

void TStatisticWriter::Execute() {
  LogError("TStatisticWriter.GetDefaultConfig");  // marks each start
  GetLumeranOffsetToLocalUTCReference();          // for the log alone: documents carry universal time
  m_Proxy = ReadProxySettings(m_strHost);
  if (!m_strConfigHost.empty()) GetRemoteConfig();
  if (m_Statistics.bEnabled) LogKestro("TStatisticWriter.CreateContext : OK");
  // A channel that is still off gets no address here; Post() makes up for it once the
  // configuration has enabled the channel.
  CreateClient(m_Statistics);
  CreateClient(m_Performance);
  {
    // The timer lives only as long as the loop, so it is gone before the final sends below.
    const TKestroTimer timer("TStatisticWriter.m_Timer", static_cast<uint32_t>(m_Tick.count()),
                             [this] { OnTimer(); });
    platform::RunMessageLoop();
  }
  LogKestro("TStatisticWriter.Execute Terminated ThreadID=" + std::to_string(m_Thread.Id()));
  // What is still on its way arrives without us; only the rest is left to send.
  for (TChannel* channel : {&m_Statistics, &m_Performance}) {
    // The flag has to be reset, or the sends below would return at once. The batch has to go with
    // it, or the service would get it twice.
    if (std::exchange(channel->bIsSending, false)) channel->strBatch.clear();
  }
  SendPerformance();
  SendStatistics();
}

void TStatisticWriter::GetRemoteConfig() {
  // The proxy is read for the configuration host, since m_Proxy was read for the statistics host.
  platform::StartHttps(
      {.url = "https://" + m_strConfigHost + "/produtos/bin/statistics.json",
       .proxy = ReadHttpProxySettings(m_strConfigHost)},
      [this](const platform::HttpsAnswer& answer) {
        CallReported(nullptr, "TStatisticWriter.GetRemoteConfigDone: ", [&] { GetRemoteConfigDone(answer); });
        // Runs after a failed request too, because only now is it settled what stays off. With no
        // statistics host and no usable configuration both channels are off, and the thread ends
        // here.
        EndWhatIsOff();
      });
}

// The first entry that this version is not too old for.
void TStatisticWriter::GetRemoteConfigDone(const platform::HttpsAnswer& answer) {
  // Any other status leaves the constructor's values in force.
  if (answer.status != 200) return;
  const auto config = nlohmann::json::parse(answer.body);
  for (const auto& entry : config.at("statistics")) {
    // The order of the entries matters. For version 5.4 and minimums of 6.0, 5.0 and 1.0 the first
    // is skipped, the second is taken and the third is not looked at, so newer entries have to
    // stand before older ones.
    if (StrToFileVersion(entry.at("minVersion").get<std::string>()) > StrToFileVersion(m_strFileVersion))
      continue;
    LogKestro("TStatisticWriter.GetRemoteConfig : OK");
    ReadChannel(entry.at("usage"), m_Statistics);
    ReadChannel(entry.at("performance"), m_Performance);
    entry.at("performance").at("collectInterval").get_to(m_nPerfCollectInterval);
    return;
  }
}

// Joins base and route into the address. For a channel that is off strUrl stays as it was, so an
// empty one makes Post() call this again.
void TStatisticWriter::CreateClient(TChannel& channel) {
  const std::string text = "TStatisticWriter.CreateClients : " + std::string(channel.strClient);
  if (!channel.bEnabled) return LogError(text + " : Failed");
  channel.strUrl = channel.strBaseUrl + channel.strRoute;
  LogKestro(text + " : OK");
}

void TStatisticWriter::OnTimer() {
  // Goes on at every second tick only, so with the default tick of 10 seconds the rest runs every
  // 20 seconds.
  if (++m_nCount < 2) return;
  m_nCount = 0;
  // Advances a counter and reports when it reaches the interval, then starts again at 0.
  const auto isDue = [](int32_t& count, int32_t step, int32_t interval) {
    count += step;
    if (count < interval) return false;
    count = 0;
    return true;
  };
  if (m_Performance.bEnabled && isDue(m_nPerfCollectCount, 1, m_nPerfCollectInterval)) CollectPerformance();
  // A step of 10 against the preset interval of 150 makes 15 runs, which is 300 seconds with the
  // default tick.
  if (m_Statistics.bEnabled && isDue(m_Statistics.nSendCount, 10, m_Statistics.nInterval)) SendStatistics();
  // An interval of 60 makes 60 runs, or 20 minutes with the default tick. As collecting comes
  // first, a sample taken in this run is still part of the document.
  if (m_Performance.bEnabled && isDue(m_Performance.nSendCount, 1, m_Performance.nInterval))
    SendPerformance();
}

void TStatisticWriter::CollectPerformance() {
  const TCpuUsages cpu = GetCpuUsages();
  const platform::MemoryStatus memory = platform::GetMemoryStatus();
  m_CPUKestro.Update(cpu.dOwn);
  m_CPUTotal.Update(cpu.dTotal);
  const auto available = static_cast<double>(memory.availablePhysical);
  // The share in use, in percent: 4 GB available of 16 GB gives 100 - 25 = 75. A total of 0 counts
  // as 1 to avoid a division by zero.
  m_MemoryTotal.Update(100 -
                       100 * available / static_cast<double>(std::max<int64_t>(memory.totalPhysical, 1)));
}

// While a batch is on its way, what is new waits: the answer speaks for the batch as it was sent.
void TStatisticWriter::SendStatistics() {
  // Returning before the swap leaves the records in the inbox for a later call.
  if (!m_Statistics.bEnabled || m_Statistics.bIsSending) return;
  std::vector<TStatisticRec> records;
  {
    // The lock must end before the lines are built, because StatisticLines() locks the same mutex
    // in AddSession().
    std::lock_guard lock(g_Mutex);
    std::swap(records, m_Inbox.lstStatistic);
  }
  // New lines go behind those of a batch that failed earlier, so a retry carries both.
  for (const TStatisticRec& record : records) m_Statistics.strBatch += StatisticLines(record);
  if (m_Statistics.strBatch.empty()) return;
  Post(m_Statistics);
  // The count covers the records taken in this call, not those still in the batch from before.
  LogKestro("TStatisticWriter.SendStatisticsData : Execute : OK Count=" + std::to_string(records.size()));
}

void TStatisticWriter::SendPerformance() {
  if (!m_Performance.bEnabled || m_Performance.bIsSending) return;
  // Without samples there is no mean to report, but a batch left from an earlier failure is still
  // posted below.
  if (m_CPUTotal.Count() > 0) {
    const auto number = [](const TBasicStatistics& samples) {
      return InvariantFloatToStrF(samples.Mean(), 2);
    };
    TDocument document;
    AddTime(document);
    AddSession(document);
    document.Add("TotalCPU", number(m_CPUTotal));
    document.Add("TotalMEM", number(m_MemoryTotal));
    document.Add("KestroCPU", number(m_CPUKestro));
    document.Add("KestroMEM", "0.00");  // this and the next two are of the host's window, which it lacks
    document.Add("KestroGDI", "0");
    document.Add("KestroOBJ", "0");
    document.AddText("AdapterType", GetConnectedNetworkAdaptersText());
    m_Performance.strBatch += document.Lines();
    // Starts the next period, so each document describes only the time since the one before.
    m_CPUTotal = m_MemoryTotal = m_CPUKestro = {};
  }
  if (!m_Performance.strBatch.empty()) Post(m_Performance);
}

std::string TStatisticWriter::StatisticLines(const TStatisticRec& record) const {
  const std::string_view type = StatisticTypeName(record.stType);
  TDocument document;
  document.AddFlag("x64", Is64BitBuild);
  AddTime(document);
  // A kind without a name is sent as its number.
  document.AddText("type",
                   type.empty() ? std::to_string(static_cast<int>(record.stType)) : std::string(type));
  document.AddText("message", record.strMessage);
  document.AddText("value", record.strValue);
  document.AddText("value2", record.strValue2);
  AddSession(document);
  document.AddAsNumber("messageAsNumber", record.strMessage);
  document.AddAsNumber("valueAsNumber", record.strValue);
  document.AddAsNumber("valueAsNumber2", record.strValue2);
  return document.Lines();
}

void TStatisticWriter::AddSession(TDocument& document) const {
  const TFileVersionRec version = StrToFileVersion(m_strFileVersion);
  document.AddText("version", m_strFileVersion);
  document.Add("versionAsNumber",
               std::to_string(version.Major * 1'000'000'000ull + version.Minor * 1'000'000ull +
                              version.Release * 1'000ull + version.Build));
  // Product and developer flag are read when the document is built, so records reported before the
  // login but sent after it carry them too.
  std::lock_guard lock(g_Mutex);
  document.AddText("product", m_Inbox.strProductName);
  document.AddFlag("developer", m_Inbox.bIsDeveloper);
}

void TStatisticWriter::Post(TChannel& channel) {
  if (channel.strUrl.empty()) CreateClient(channel);
  // Set before the request starts; set afterwards, it could overwrite the false of an answer
  // already handled and block the channel for good.
  channel.bIsSending = true;
  platform::StartHttps({.url = channel.strUrl, .body = channel.strBatch, .proxy = m_Proxy},
                       [this, &channel](const platform::HttpsAnswer& answer) {
                         channel.bIsSending = false;
                         OnAfterExecute(channel, answer);
                       });
}

// Decides what becomes of the posted batch: accepted, it is dropped and the failures are
// forgotten; refused, it is dropped and logged; otherwise it stays for another try.
void TStatisticWriter::OnAfterExecute(TChannel& channel, const platform::HttpsAnswer& answer) {
  constexpr int kAccepted = 200, kNotFound = 404;
  // With these the service rejects the batch itself, so sending it again would be no use. They
  // don't count as failures of the channel, whereas 404 is logged but tried again.
  constexpr int kRefused[] = {400, 403, 406, 409, 412, 417, 501};
  const std::string handler = "TStatisticWriter." + std::string(channel.strHandler) + " : ";
  const std::string status = std::to_string(answer.status);

  if (answer.status == kAccepted) {
    if (&channel == &m_Statistics)
      LogKestro(handler + "Sent : httpOK : After " + std::to_string(channel.nErrorCount) + " fails");
    channel.strBatch.clear();
    channel.nErrorCount = 0;
    return;
  }
  const bool isRefused = std::ranges::count(kRefused, answer.status) > 0;
  if (isRefused || answer.status == kNotFound) LogError(handler + status + " : " + answer.reason);
  if (isRefused) return LogError(std::exchange(channel.strBatch, {}));
  // A status of 0 comes with no HTTP reason, so the text of the error is taken instead.
  WaitAndRetry(channel, answer.status == 0 ? answer.error : status + " - " + answer.reason);
}

// Sends nothing itself: the batch stays in the channel and goes out when OnTimer finds it due
// again.
void TStatisticWriter::WaitAndRetry(TChannel& channel, const std::string& error) {
  m_strErrorMessage += (m_strErrorMessage.empty() ? "" : " || ") + error;
  // With a limit of 5 the first five failures keep the batch, and the sixth drops it and switches
  // the channel off.
  if (++channel.nErrorCount <= channel.nErrorLimit) return;
  channel.bEnabled = false;
  channel.strBatch.clear();
  EndWhatIsOff();
  if (!m_Statistics.bEnabled && !m_Performance.bEnabled)
    LogError("TStatisticWriter.WaitAndRetry : " + m_strErrorMessage);
}

// Once statistics are off the inbox is closed and emptied. The thread goes on while performance
// data is still wanted, and ends when both are off; the writer object itself stays until
// FinalizeStatisticWriter().
void TStatisticWriter::EndWhatIsOff() {
  if (m_Statistics.bEnabled) return;
  {
    std::lock_guard lock(g_Mutex);
    m_Inbox.bIsOpen = false;
    m_Inbox.lstStatistic.clear();
  }
  if (!m_Performance.bEnabled) m_Thread.Quit();
}

}  // namespace

void SendStatistic(TStatisticType type, std::string_view message, std::string_view value,
                   std::string_view value2) {
  std::lock_guard lock(g_Mutex);
  if (!*g_Writer) return;
  TInbox& inbox = (*g_Writer)->Inbox();
  // The index operator creates a count of 0 for a kind seen for the first time.
  if (!inbox.bIsOpen || inbox.dctSendCount[type] >= SendLimit(type)) return;
  ++inbox.dctSendCount[type];
  // The texts are copied, because the writer's thread reads them after the caller's views may have
  // ended.
  inbox.lstStatistic.push_back({type, std::string(message), std::string(value), std::string(value2)});
}

void SendDelayStatistic(TStatisticType type, std::string_view strWork, int64_t elapsed,
                        std::chrono::seconds longest) {
  // Longest first, so the search stops at the highest class that both the time and `longest`
  // allow. 12.4 seconds with a longest of 10 skips 60 and 30 and gives "10sec"; 0.3 seconds gives
  // "1sec". The entry of 0 guarantees a match as long as neither value is negative.
  constexpr struct {
    int nSeconds;
    std::string_view strName;
  } kClasses[] = {{60, "1min"}, {30, "30sec"}, {10, "10sec"}, {5, "5sec"}, {0, "1sec"}};
  const double seconds = static_cast<double>(elapsed) / 1e9;
  const auto& found = *std::ranges::find_if(kClasses, [&](const auto& entry) {
    return entry.nSeconds <= longest.count() && entry.nSeconds <= seconds;
  });
  const FormatArgument argument = seconds;
  SendStatistic(type, strWork, FormatArguments("%.2n", {&argument, 1}, FixedFormatSettings()), found.strName);
}

// Without a writer the values are dropped and not kept for a later one, so
// InitializeStatisticWriter() has to come first.
void ReportStatisticInfo(std::string_view product, bool bIsDeveloper) {
  std::lock_guard lock(g_Mutex);
  if (!*g_Writer) return;
  (*g_Writer)->Inbox().strProductName = product;
  (*g_Writer)->Inbox().bIsDeveloper = bIsDeveloper;
}

void InitializeStatisticWriter(std::chrono::milliseconds tick) {
  const std::string& settings = RegistryPaths().strPreferencesKey;
  const std::string host = RegReadStringPath(settings, "StatisticsHost", "");
  const std::string configHost = RegReadStringPath(settings, "StatisticsConfigHost", "");
  if (host.empty() && configHost.empty()) return;
  std::lock_guard lock(g_Mutex);
  // A second call leaves the running writer and its hosts as they are.
  if (*g_Writer) return;
  *g_Writer = std::make_unique<TStatisticWriter>(host, configHost, tick);
  (*g_Writer)->Start();
}

void FinalizeStatisticWriter() {
  std::unique_lock lock(g_Mutex);
  // Once the pointer is moved out, SendStatistic() finds no writer and drops its records. The
  // local is destroyed at the end of the function, and that is where the thread is joined.
  const std::unique_ptr<TStatisticWriter> writer = std::move(*g_Writer);
  lock.unlock();  // before its thread is waited for
}

void StartStatisticWriterU() { SetComponentStatisticWriter(SendStatistic); }
void StopStatisticWriterU() { SetComponentStatisticWriter(nullptr); }

}  // namespace kestro
