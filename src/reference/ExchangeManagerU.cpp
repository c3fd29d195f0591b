#include "reference/ExchangeManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "core/BufferUtilsU.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

// The groups of each exchange code.
constexpr auto kGroups = [] {
  using enum TExchangeGroup;
  std::array<uint32_t, 256> groups{};
  const auto add = [&](std::string_view exchanges, auto... group) {
    for (const char exchange : exchanges)
      groups[static_cast<uint8_t>(exchange)] |= (static_cast<uint32_t>(group) | ...);
  };
  add("B", Bovespa);
  add("F", BMF);
  add("#", BMFSynthetic);
  add("W", Saxo);
  add("c", Bee4);
  add("R\\`", Marrowick);
  add("d", Brightlane);
  add("f", Qentra);
  add("e", Solvint);
  add("i", Ruvane);
  add("b", Nullmarch);
  add("\x10", TarnvelCrypto, KestroUltra);
  add("NYXMO", KestroUltra);
  add(kCryptoExchanges, Rerize, MustNotify, HasNewInfoData);
  add("OE", MustNotify);
  add(kForexExchanges, HasNewInfoData, Tallowmere);
  add("MNXY[", Tallowmere);
  add("\x0C+6789T", BlockFills);
  add("135QU", Binance);
  add("\x0C\x0E;3U", RerizeFutures);
  return groups;
}();

bool SameInfo(const ExchangeInfoRec& a, const ExchangeInfoRec& b) {  // but for bNew
  return std::tie(a.strName, a.nReplayOriginalExchange, a.bIsRerize, a.bIsDeferred, a.nDeferringSeconds) ==
         std::tie(b.strName, b.nReplayOriginalExchange, b.bIsRerize, b.bIsDeferred, b.nDeferringSeconds);
}

std::string DataFile(std::string_view name) { return GetModuleFolder() + std::string(name); }

// A line of an exchange file. Version 1 writes the original exchange of a replay as a character.
ExchangeInfoRec ParseInfo(TTokenizer& fields, int nVersion) {
  const auto number = [&] {
    const std::string text = fields.GetNextElement();
    const std::optional<int32_t> value = TextToInt32(Trim(text));
    if (!value) throw EConvertError("'" + text + "' is not a valid integer value");
    return *value;
  };
  const auto boolean = [&] {
    const std::string text = fields.GetNextElement();
    const std::optional<bool> value = TryTextToBool(Trim(text));
    if (!value) throw EConvertError("'" + text + "' is not a valid boolean value");
    return *value;
  };
  ExchangeInfoRec info;
  info.strName = Trim(fields.GetNextElement());
  info.nExchange = StrToExchange(Trim(fields.GetNextElement()));
  info.bReplay = boolean();
  info.nReplayOriginalExchange =
      nVersion == 1 ? StrToExchange(fields.GetNextElement()) : static_cast<uint8_t>(number());
  if (fields.GetItemCount() < 7) return info;
  info.bIsRerize = boolean();
  info.bIsDeferred = boolean();
  info.nDeferringSeconds = number();
  return info;
}

}  // namespace

TExchangeManager::TExchangeManager(TSubscriberCollectionLogger& a_sclLogger) : m_sclLogger(a_sclLogger) {}
TExchangeManager::~TExchangeManager() = default;

// ---- Questions

bool TExchangeManager::IsThisExchange(uint8_t nExchange, TExchangeGroup group) const {
  return ((kGroups[nExchange] | kGroups[GetReplayOrigExchange(nExchange)]) & static_cast<uint32_t>(group)) !=
         0;
}

uint8_t TExchangeManager::GetReplayOrigExchange(uint8_t nExchange) const {
  const int16_t original = m_arStates[nExchange].nOriginal;
  return original >= 0 ? static_cast<uint8_t>(original) : nExchange;
}

// One that a server has told of in this run is better than what was left of the last.
uint8_t TExchangeManager::GetReplayExchange(uint8_t nExchange) const {
  std::lock_guard lock(m_Lock);
  uint8_t replay = nExchange;
  for (const auto& [code, info] : m_dicReplayExchange) {
    if (info.nReplayOriginalExchange != nExchange) continue;
    replay = code;
    if (info.bNew) break;
  }
  return replay;
}

std::optional<ExchangeInfoRec> TExchangeManager::GetExchangeInfo(uint8_t nExchange) const {
  std::lock_guard lock(m_Lock);
  const auto found = m_dicExchange.find(nExchange);
  return found != m_dicExchange.end() ? std::optional(found->second) : std::nullopt;
}

std::optional<ExchangeInfoRec> TExchangeManager::GetReplayInfo(uint8_t nExchange) const {
  std::lock_guard lock(m_Lock);
  const auto found = m_dicReplayExchange.find(nExchange);
  return found != m_dicReplayExchange.end() ? std::optional(found->second) : std::nullopt;
}

std::vector<uint8_t> TExchangeManager::GetExchanges() const {
  std::lock_guard lock(m_Lock);
  std::vector<uint8_t> exchanges;
  for (const auto& [code, info] : m_dicExchange) exchanges.push_back(code);
  return exchanges;
}

// ---- Records

bool TExchangeManager::AddExchangeInfo(std::unique_ptr<ExchangeInfoRec> Info) {
  if (!Info || Info->nExchange == 0) return false;
  bool isNew = false;
  CallReported(this, "TExchangeManager.AddExchangeInfo : Error=", [&] {
    const TChange change = Store(*Info);
    isNew = change == TChange::Added;
    const std::string exchange = Info->strName + " " + ExchangeToStr(Info->nExchange);
    if (!isNew) {
      LogKestro("TExchangeManager.AddExchangeInfo: Replace Deferred=" + BoolToText(Info->bIsDeferred) +
                " IsReplay=" + BoolToText(Info->bReplay) + " Changed=" + BoolToText(change != TChange::None) +
                " Bolsa=" + exchange);
    } else if (!Info->bReplay) {
      LogKestro("TExchangeManager.AddExchangeInfo: Add     Deferred=" + BoolToText(Info->bIsDeferred) +
                " IsReplay=False Bolsa=" + exchange);
    }
    if (change != TChange::None) NotifyInfoSubscribers(*Info);
  });
  return isNew;
}

TExchangeManager::TChange TExchangeManager::Store(const ExchangeInfoRec& Info) {
  std::lock_guard lock(m_Lock);
  const auto [entry, isNew] =
      (Info.bReplay ? m_dicReplayExchange : m_dicExchange).try_emplace(Info.nExchange, Info);
  const bool isChanged = !isNew && !SameInfo(entry->second, Info);
  entry->second = Info;
  UpdateState(Info.nExchange);
  return isNew ? TChange::Added : isChanged ? TChange::Changed : TChange::None;
}

// With the lock held.
void TExchangeManager::UpdateState(uint8_t nExchange) {
  TState& state = m_arStates[nExchange];
  const auto known = m_dicExchange.find(nExchange);
  const auto replay = m_dicReplayExchange.find(nExchange);
  state.bKnown = known != m_dicExchange.end();
  state.nDeferringSeconds = state.bKnown ? known->second.nDeferringSeconds : 0;
  state.nOriginal =
      replay != m_dicReplayExchange.end() ? replay->second.nReplayOriginalExchange : int16_t{-1};
}

void TExchangeManager::Remove(uint8_t nExchange) {
  std::lock_guard lock(m_Lock);
  if (nExchange == 0) {
    m_dicExchange.clear();
    m_dicReplayExchange.clear();
    for (size_t code = 0; code < m_arStates.size(); ++code) UpdateState(static_cast<uint8_t>(code));
  } else {
    if (m_dicReplayExchange.erase(nExchange) == 0) m_dicExchange.erase(nExchange);
    UpdateState(nExchange);
  }
}

// ---- Subscribers

void TExchangeManager::AddInfoSubscriber(uint8_t a_nExchange, IExchangeInfoNotifiable* a_Notifiable,
                                         bool a_bPriority) {
  CallReported(this, "TExchangeManager.AddInfoSubscriber: ", [&] {
    auto lists = m_dicSubscribers.find(a_nExchange);
    if (lists == m_dicSubscribers.end()) {
      lists = m_dicSubscribers.try_emplace(a_nExchange, a_nExchange, m_sclLogger).first;
    }
    (a_bPriority ? lists->second.lstHighPriority : lists->second.lstLowPriority).Add(a_Notifiable);
  });
}

void TExchangeManager::RemoveInfoSubscriber(uint8_t a_nExchange, IExchangeInfoNotifiable* a_Notifiable) {
  const auto lists = m_dicSubscribers.find(a_nExchange);
  if (lists == m_dicSubscribers.end()) return;
  if (!lists->second.lstHighPriority.Remove(a_Notifiable)) lists->second.lstLowPriority.Remove(a_Notifiable);
  if (lists->second.Empty()) m_dicSubscribers.erase(lists);
}

void TExchangeManager::RemoveInfoSubscriberAll(IExchangeInfoNotifiable* a_Notifiable) {
  for (auto lists = m_dicSubscribers.begin(); lists != m_dicSubscribers.end();) {
    RemoveInfoSubscriber((lists++)->first, a_Notifiable);
  }
}

void TExchangeManager::NotifyInfoSubscribers(const ExchangeInfoRec& Info) {
  const auto lists = m_dicSubscribers.find(Info.nExchange);
  if (lists == m_dicSubscribers.end()) return;
  const TNotification notification{
      .strWhere = "TExchangeManager.NotifyInfoSubscribers: ",
      .evFailed = [&](const TFailedSubscriber& failed) {
        SilentExceptionText(
            fmt::format("TExchangeManager.NotifyInfoSubscribers: Class={} Exchange={} Exception=\"{}\"",
                        failed.strName, Info.nExchange, failed.strError));
      }};
  const auto tell = [&](IExchangeInfoNotifiable& subscriber) { subscriber.UpdateExchangeInfo(Info); };
  lists->second.lstHighPriority.Notify(notification, tell);
  lists->second.lstLowPriority.Notify(notification, tell);
  if (lists->second.Empty()) m_dicSubscribers.erase(lists);
}

// ---- The file

void TExchangeManager::LoadFromFile() {
  const std::string current = DataFile("exchangeinfo2.dat"), older = DataFile("exchangeinfo.dat");
  if (platform::FileExists(current)) {
    LoadFromFileExchange(current, 2);
  } else if (platform::FileExists(older)) {
    LoadFromFileExchange(older, 1);
  }
}

void TExchangeManager::LoadFromFileExchange(std::string_view strFile, int nVersion) {
  const std::string text = ReadDataFile(strFile);
  Remove(0);
  for (const std::string_view line : SplitDataLines(text)) {
    if (!HoldsData(line)) continue;
    TTokenizer fields(line, ':');
    if (fields.GetItemCount() < 4) continue;
    try {
      AddExchangeInfo(std::make_unique<ExchangeInfoRec>(ParseInfo(fields, nVersion)));
    } catch (const std::exception& error) {
      LogError(fmt::format("TExchangeManager.LoadFromFileExchange : nVersion={} Error={}", nVersion,
                           error.what()));
    }
  }
  LogKestro("TExchangeManager.LoadFromFileExchange : nVersion=" + std::to_string(nVersion));
}

// Once the servers have told of any exchange, those of earlier runs are out of date.
void TExchangeManager::SaveToFile() const {
  std::string text;
  {
    std::lock_guard lock(m_Lock);
    const auto isNew = [](const auto& entry) { return entry.second.bNew; };
    const bool onlyNew =
        std::ranges::any_of(m_dicExchange, isNew) || std::ranges::any_of(m_dicReplayExchange, isNew);
    for (const TRecords* records : {&m_dicExchange, &m_dicReplayExchange}) {
      for (const auto& [code, info] : *records) {
        if (onlyNew && !info.bNew) continue;
        std::string name = info.strName;
        std::ranges::replace_if(
            name, [](char c) { return c == ':' || c == '\r' || c == '\n'; }, ' ');
        text += fmt::format("{}:{}:{}:{}:{}:{}:{}\r\n", name, ExchangeToStr(code), BoolToText(info.bReplay),
                            info.nReplayOriginalExchange, BoolToText(info.bIsRerize),
                            BoolToText(info.bIsDeferred), info.nDeferringSeconds);
      }
    }
  }
  platform::WriteWholeFile(DataFile("exchangeinfo2.dat"), AnsiFromText(text));
}

// ---- The program's manager

void CreateExchangeManager() {
  if (g_ExchangeManager) return;
  static NoDestroy<TSubscriberCollectionLogger> logger("g_ExchangeManager.m_sclLogger",
                                                       PerformanceLogType::pltKestro);
  g_ExchangeManager = new TExchangeManager(*logger);
  CallReported(nullptr, "CreateExchangeManager LoadFromFile Failed | ",
               [] { g_ExchangeManager.load()->LoadFromFile(); });
}

void DestroyExchangeManager() {
  const std::unique_ptr<TExchangeManager> manager(g_ExchangeManager.exchange(nullptr));
  if (manager) manager->SaveToFile();
}

void StartExchangeManagerU() {
  g_CreateExchangeManager =
      +[]() -> std::unique_ptr<IExchangeManager> { return std::make_unique<TExchangeManager>(); };
}

}  // namespace kestro
