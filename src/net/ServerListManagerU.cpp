#include "net/ServerListManagerU.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <stdexcept>

#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "core/Resources.h"
#include "core/Text.h"
#include "platform/Files.h"
#include "platform/HostArguments.h"
#include "records/LoginRecords.h"

namespace kestro {
namespace {

struct TConnectionBusinessRules {
  BrevantiServiceType service;
  std::string_view strResource;      // the built-in list
  std::string_view strOverrideFile;  // the list from the Info server
  int32_t nDefaultPort;
};

constexpr TConnectionBusinessRules kRules[] = {
    {BrevantiServiceType::Lumeran, "servers/KestroServerLumeran", "ServerAddr6.dat", 443},
    {BrevantiServiceType::Replay, "servers/KestroServerLumeranReplay", "ReplayServerAddr3.dat", 443},
    {BrevantiServiceType::Krell, "servers/KestroServerKrell", "KrellSSLServerAddr3.dat", 543},
    {BrevantiServiceType::Info, "servers/KestroServerInfo", "InfoSSLServerAddr3.dat", 9547},
};

TConnectionBusinessRules RulesOf(BrevantiServiceType service) {
  const auto found = std::ranges::find(kRules, service, &TConnectionBusinessRules::service);
  return found != std::end(kRules) ? *found : TConnectionBusinessRules{service, "", "", 0};
}

using TServerLists = std::map<BrevantiServiceType, std::shared_ptr<const TServerList>>;
constinit std::mutex g_ListsMutex;
constinit TServerLists* g_Lists = nullptr;  // never freed while clients may run

TServerLists& Lists() {  // with the lock held
  if (!g_Lists) g_Lists = new TServerLists;
  return *g_Lists;
}

std::string Quoted(std::string_view text) { return "\"" + std::string(text) + "\""; }

int32_t LocalOffsetMinutes() {
  return platform::LocalOffsetSeconds(platform::UnixMilliseconds() / 1000) / 60;
}

// priority:ip:host:port:window start (3):window end (3):zone (2):uptime:weight:exchanges, where the priority
// and all behind the host may be missing.
TServerEntry ParseServerEntry(std::string_view line, bool hasRegion, int32_t defaultPort) {
  std::vector<std::string> fields = SplitText(line, ':');
  TServerEntry entry;
  if (fields.size() > 3 && (hasRegion || fields[0].size() == 1)) {
    entry.nPriority = TextToInt32(fields[0]).value_or(0);
    fields.erase(fields.begin());
  }
  if (fields.size() < 3) throw std::invalid_argument("too few fields");

  const auto number = [&](size_t field, int32_t absent) {
    return field < fields.size() ? TextToInt32(fields[field]).value_or(absent) : absent;
  };
  const auto timeOfDay = [&](size_t field, int32_t hour, int32_t minute, int32_t second) {
    if (field + 2 < fields.size()) {
      hour = std::clamp(number(field, hour), 0, 23);
      minute = std::clamp(number(field + 1, minute), 0, 59);
      second = std::clamp(number(field + 2, second), 0, 59);
    }
    return ((hour * 60 + minute) * 60 + second) / 86'400.0;
  };
  entry.strIP = fields[0];
  entry.strAddress = fields[1];
  if (entry.strIP.empty() && entry.strAddress.empty()) throw std::invalid_argument("no address");
  entry.nPort = number(2, defaultPort);
  entry.dtStartTime = timeOfDay(3, 0, 0, 0);
  entry.dtEndTime = timeOfDay(6, 23, 59, 59);
  const int32_t local = LocalOffsetMinutes();
  entry.nTimeZoneOffset = local;
  if (fields.size() > 10) {
    constexpr int32_t kFarthest = 14;  // hours
    const int32_t minutes = std::clamp(number(10, std::abs(local) % 60), 0, 59);
    const int32_t hours = std::clamp(number(9, local / 60), -kFarthest, kFarthest);
    entry.nTimeZoneOffset = hours * 60 + (hours < 0 ? -minutes : minutes);
  }
  entry.nUptimeType = static_cast<uint8_t>(number(11, 1));
  entry.nWeight = std::max(number(12, 1), 1);
  if (fields.size() > 13 && !fields[13].empty()) {
    for (const std::string& item : SplitText(fields[13], ';')) {
      if (item.empty()) continue;
      entry.arExchanges.emplace_back().FromString(item);
    }
  }
  return entry;
}

// The first line is the version, unless that is given.
TServerList ParseServerList(std::span<const std::string> lines, std::string_view caller, int32_t defaultPort,
                            const TServerVersion* version = nullptr) {
  TServerList list;
  if (version) {
    list.svVersion = *version;
  } else if (!lines.empty()) {
    TServerVersion::TryParse(lines.front(), list.svVersion);
    lines = lines.subspan(1);
  }
  const bool hasRegion = !list.svVersion.strMultiRegionID.empty();
  bool servesAll = false;
  for (const std::string& line : lines) {
    if (Trim(line).empty()) continue;
    try {
      TServerEntry entry = ParseServerEntry(Trim(line), hasRegion, defaultPort);
      servesAll = servesAll || entry.arExchanges.empty();
      if (list.arExchanges.empty()) list.arExchanges = entry.arExchanges;
      AddServerExchanges(list.arExchanges, entry.arExchanges);
      list.lstServers.push_back(std::move(entry));
    } catch (const std::exception& error) {
      LogError("TServerListManager." + std::string(caller) + ": Line=" + Quoted(line) + " | " + error.what());
      list.svVersion = {};
    }
  }
  if (servesAll) list.arExchanges.clear();
  if (list.lstServers.empty()) list.svVersion = {};  // so that the Info server sends it again
  return list;
}

std::vector<std::string> Lines(std::string_view text) {
  return text.empty() ? std::vector<std::string>() : SplitText(text, '\n');
}

}  // namespace

std::string TServerListManager::GetServerFilePath(BrevantiServiceType service, TConnectionMode) {
  const std::string_view file = RulesOf(service).strOverrideFile;
  return file.empty() ? std::string() : GetModuleFolder() + std::string(file);
}

std::shared_ptr<const TServerList> TServerListManager::GetServerList(BrevantiServiceType service,
                                                                     TConnectionMode mode) {
  std::lock_guard lock(g_ListsMutex);
  std::shared_ptr<const TServerList>& list = Lists()[service];
  if (list) return list;
  const std::string path = GetServerFilePath(service, mode);
  const bool exists = platform::FileExists(path);
  list = std::make_shared<TServerList>(
      ParseServerList(Lines(exists ? DecryptStringFromFile(path) : std::string()), "ParseServerList ",
                      RulesOf(service).nDefaultPort));
  LogKestro("TServerListManager.GetServerList: Service=" + BrevantiServiceTypeToString(service) +
            " Mode=" + ConnectionModeToStr(mode) + " Count=" + std::to_string(list->lstServers.size()) +
            " Version=" + DateTimeToStr(list->svVersion.dtVersion) +
            " MultiRegionID=" + Quoted(list->svVersion.strMultiRegionID));
  return list;
}

bool TServerListManager::SetServerList(BrevantiServiceType service, std::span<const std::string> lines) {
  auto list = std::make_shared<TServerList>(
      ParseServerList(lines, "ParseServerList ", RulesOf(service).nDefaultPort));
  if (list->lstServers.empty()) return false;
  std::lock_guard lock(g_ListsMutex);
  Lists()[service] = std::move(list);
  return true;
}

void TServerListManager::ChangeConnectionType() {
  std::lock_guard lock(g_ListsMutex);
  Lists().clear();
  LogKestro("TServerListManager.ChangeConnectionType: Cleared List");
}

TServerListManager::TServerListManager(BrevantiServiceType service, TConnectionMode mode, int32_t clientIndex,
                                       TServerExchangeRec filterExchange)
    : m_nstServiceType(service),
      m_cmMode(mode),
      m_nClientIndex(clientIndex),
      m_seFilterExchange(filterExchange),
      m_bHostnameOnlyParam(std::ranges::count(platform::HostArguments(), "-hostnameonly") > 0) {
  LoadFromFile();
}

void TServerListManager::LoadFromFile() {
  const auto list = GetServerList(m_nstServiceType, m_cmMode);
  SetEntries(*list);
  m_svVersion = list->svVersion;
  LogConnection("TServerListManager.LoadFromFile: NoFile=" + BoolToText(list->lstServers.empty()),
                m_nstServiceType, m_nClientIndex);
  if (m_lstEntries.empty()) ResetToDefault();
}

void TServerListManager::ResetToDefault() {
  const TConnectionBusinessRules rules = RulesOf(m_nstServiceType);
  const TServerList list = ParseServerList(Lines(GetResource(rules.strResource)), "ResetToDefault",
                                           rules.nDefaultPort, &m_svVersion);
  if (!list.lstServers.empty()) SetEntries(list);
}

void TServerListManager::SetEntries(const TServerList& list) {
  m_lstEntries.clear();
  std::ranges::copy_if(list.lstServers, std::back_inserter(m_lstEntries), [&](const TServerEntry& entry) {
    return m_nstServiceType != BrevantiServiceType::Lumeran ||
           ContainsServerExchangeRec(entry.arExchanges, m_seFilterExchange);
  });
  std::ranges::stable_sort(
      m_lstEntries, {}, [](const TServerEntry& entry) { return std::pair(entry.nPriority, entry.nWeight); });
  int64_t total = 0;
  for (TServerEntry& entry : m_lstEntries) entry.nCumWeight = total += entry.nWeight;
  m_nCurrentPriority = m_lstEntries.empty() ? 0 : m_lstEntries.front().nPriority;
}

int32_t TServerListManager::Count() const {
  const auto end = std::ranges::upper_bound(m_lstEntries, m_nCurrentPriority, {}, &TServerEntry::nPriority);
  return static_cast<int32_t>(end - m_lstEntries.begin());
}

int64_t TServerListManager::SumWeight() const {
  const TServerEntry* const last = Entry(Count() - 1);
  return last ? last->nCumWeight : 0;
}

bool TServerListManager::IncreasePriority() {
  const auto next = static_cast<size_t>(Count());
  if (next >= m_lstEntries.size()) return false;
  m_nCurrentPriority = m_lstEntries[next].nPriority;
  LogConnection("TServerListManager.IncreasePriority: CurrentPriority=" + std::to_string(m_nCurrentPriority),
                m_nstServiceType, m_nClientIndex);
  return true;
}

const TServerEntry* TServerListManager::Entry(int32_t entryIndex) const {
  return entryIndex >= 0 && entryIndex < Count() ? &m_lstEntries[static_cast<size_t>(entryIndex)] : nullptr;
}

std::string TServerListManager::GetItemByIndex(int32_t addressIndex) const {
  if (addressIndex < 0) return {};
  const bool name = m_bHostnameOnlyParam || addressIndex % 2 == 0;
  return name ? GetServerAddressByIndex(addressIndex / 2) : GetServerIPByIndex(addressIndex / 2);
}

std::string TServerListManager::GetItemPortByIndex(int32_t addressIndex) const {
  const TServerEntry* const entry = addressIndex < 0 ? nullptr : Entry(addressIndex / 2);
  return std::to_string(entry ? entry->nPort : 0);
}

TServerExchanges TServerListManager::GetItemExchangesByIndex(int32_t addressIndex) const {
  const TServerEntry* const entry = addressIndex < 0 ? nullptr : Entry(addressIndex / 2);
  return entry ? entry->arExchanges : TServerExchanges();
}

std::string TServerListManager::GetServerAddressByIndex(int32_t entryIndex) const {
  const TServerEntry* const entry = Entry(entryIndex);
  return entry ? entry->strAddress : std::string();
}

std::string TServerListManager::GetServerIPByIndex(int32_t entryIndex) const {
  const TServerEntry* const entry = Entry(entryIndex);
  return entry ? entry->strIP : std::string();
}

bool TServerListManager::IsServerOnline(int32_t addressIndex, TDateTime time) const {
  const TServerEntry* const entry = addressIndex < 0 ? nullptr : Entry(addressIndex / 2);
  if (!entry) return false;
  if (time == 0) {
    const int64_t utc = platform::UnixMilliseconds();
    time = UnixSecondsToDateTime(utc / 1000 + entry->nTimeZoneOffset * 60, true);
  }
  constexpr int kSaturday = 6;
  if (entry->nUptimeType == 2 && ISODayOfWeek(time) >= kSaturday) return false;
  return CompareTimeOfDayMs(time, entry->dtStartTime) >= 0 && CompareTimeOfDayMs(time, entry->dtEndTime) <= 0;
}

int32_t TServerListManager::FindIndexByWeight(int64_t value, std::mt19937_64& random) const {
  const int32_t count = Count();
  if (count == 0) return -1;
  const auto end = m_lstEntries.begin() + count;
  const auto found =
      std::lower_bound(m_lstEntries.begin(), end, value,
                       [](const TServerEntry& entry, int64_t drawn) { return entry.nCumWeight < drawn; });
  const auto index = static_cast<int32_t>(std::min(found, end - 1) - m_lstEntries.begin());
  return 2 * index + static_cast<int32_t>(random() & 1);
}

}  // namespace kestro
