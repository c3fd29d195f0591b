#include "platform/Registry.h"

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <ranges>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "platform/Case.h"
#include "platform/Files.h"
#include "platform/Guard.h"
#include "platform/SteadySettings.h"
#include "platform/Thread.h"

namespace kestro::platform {
namespace {

using Json = nlohmann::json;
using Values = std::map<std::string, RegistryValue, LessIgnoringCase>;
using Keys = std::map<std::string, Values, LessIgnoringCase>;  // by path; holds the parents of every key, too

constexpr std::chrono::seconds kLockLimit(10);

std::string StorePath() { return ModuleFolder() + "Registry.json"; }
std::string DamagedPath() { return StorePath() + ".damaged"; }

// The file is an object of keys, a line each, whose values are texts or arrays of bytes.
std::string Serialize(const Keys& keys) {
  std::string text = "{";
  for (const auto& [path, values] : keys) {
    Json object = Json::object();
    for (const auto& [name, value] : values) {
      if (value.kind == RegistryValue::Kind::Text) {
        object[name] = value.data;
      } else {
        object[name] = std::vector<uint8_t>(value.data.begin(), value.data.end());
      }
    }
    const auto dump = [](const Json& json) {
      return json.dump(-1, ' ', false, Json::error_handler_t::replace);
    };
    text += (text.size() > 1 ? ",\n" : "\n") + dump(path) + ": " + dump(object);
  }
  return text + "\n}\n";
}

// The store is a file that users edit, too: numbers and truth values in it count as texts.
std::optional<RegistryValue> ValueFrom(const Json& value) {
  using Kind = RegistryValue::Kind;
  if (value.is_string()) return RegistryValue{Kind::Text, value.get<std::string>()};
  if (value.is_number()) return RegistryValue{Kind::Text, value.dump()};
  if (value.is_boolean()) return RegistryValue{Kind::Text, value.get<bool>() ? "1" : "0"};
  if (!value.is_array()) return std::nullopt;
  std::string bytes;
  for (const Json& byte : value) {
    if (!byte.is_number_unsigned() || byte.get<uint64_t>() > 0xFF) return std::nullopt;
    bytes += static_cast<char>(byte.get<uint8_t>());
  }
  return RegistryValue{Kind::Binary, std::move(bytes)};
}

// Nothing when the text is no store. What is of no use in one is passed over.
std::optional<Keys> Parse(const std::string& text) {
  const Json document = Json::parse(text, nullptr, false);
  if (!document.is_object()) return std::nullopt;
  Keys keys;
  for (const auto& [path, object] : document.items()) {
    if (!object.is_object()) continue;
    Values& values = keys[path];
    for (const auto& [name, value] : object.items()) {
      if (auto known = ValueFrom(value)) values[name] = std::move(*known);
    }
  }
  return keys;
}

// What one generation of the file holds. The file stays open so that no later one can get the same identity.
struct Generation {
  Keys keys;
  File file;
};
using GenerationPointer = std::shared_ptr<const Generation>;

using KeysPointer = std::shared_ptr<const Keys>;
KeysPointer KeysOf(const GenerationPointer& generation) { return {generation, &generation->keys}; }

constinit std::mutex g_Mutex;

GenerationPointer& Latest() {
  static auto& latest = *new GenerationPointer;
  return latest;
}

GenerationPointer Publish(Generation generation) {
  auto latest = std::make_shared<const Generation>(std::move(generation));
  std::lock_guard lock(g_Mutex);
  return Latest() = std::move(latest);
}

class DamagedStore : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

}  // namespace

struct GatheredChanges::State {
  Keys before;
  std::shared_ptr<Keys> now;  // null until the first change
};

namespace {

constinit thread_local GatheredChanges::State* t_Gathering = nullptr;

// What SteadySettings hold for their thread; a store that is missing counts, too.
struct SteadyKeys {
  bool isHeld = false;
  KeysPointer keys;
};
SteadyKeys& Steady() {
  static thread_local SteadyKeys steady;
  return steady;
}

// Nothing only when there is no store: one that cannot be opened must not be taken for a missing one, which
// the next change would replace.
std::optional<File> OpenStore() {
  try {
    return File(StorePath(), File::Access::Read);
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::no_such_file_or_directory) throw;
    return std::nullopt;
  }
}

// Null while there is no store.
KeysPointer LoadLatest() {
  {
    std::lock_guard lock(g_Mutex);
    if (Latest() && Latest()->file.IsAt(StorePath())) return KeysOf(Latest());
  }
  std::optional<File> file = OpenStore();
  if (!file) return nullptr;
  std::optional<Keys> keys = Parse(file->Read(static_cast<size_t>(file->Size())));
  if (!keys) throw DamagedStore("The settings in " + StorePath() + " are damaged");  // and may hold secrets
  return KeysOf(Publish({std::move(*keys), std::move(*file)}));
}

KeysPointer Load() {
  if (t_Gathering && t_Gathering->now) return t_Gathering->now;
  return Steady().isHeld ? Steady().keys : LoadLatest();
}

// A thread that changes settings sees what others have changed meanwhile, too: its own change may be none.
void Refresh() {
  if (Steady().isHeld) Steady().keys = LoadLatest();
}

// A store that no longer reads is kept beside the new one that takes its place.
Keys LoadForChange() {
  try {
    const KeysPointer latest = LoadLatest();
    return latest ? *latest : Keys{};
  } catch (const DamagedStore&) {
    std::filesystem::rename(StorePath(), DamagedPath());
    ReportUncaught("settings");
    return {};
  }
}

// Changes what the thread gathers, if it does. A damaged store is for the ordinary way, which sets it aside.
bool Gather(const std::function<bool(Keys&)>& change) {
  if (!t_Gathering) return false;
  if (!t_Gathering->now) {
    try {
      if (const KeysPointer latest = LoadLatest()) t_Gathering->before = *latest;
    } catch (const DamagedStore&) {
      return false;
    }
    t_Gathering->now = std::make_shared<Keys>(t_Gathering->before);
  }
  change(*t_Gathering->now);
  return true;
}

// Changes the store alone among all threads and processes. `change` answers whether it did anything.
void ChangeStore(const std::function<bool(Keys&)>& change) {
  if (Gather(change)) return;
  File lock(ModuleFolder() + "Registry.lock", File::Access::Append);
  lock.Lock(kLockLimit);
  Keys keys = LoadForChange();
  if (change(keys)) {
    WriteWholeFile(StorePath(), Serialize(keys), StorePath() + ".tmp");
    Publish({std::move(keys), File(StorePath(), File::Access::Read)});
  }
  Refresh();
}

// The values of a key; null when it does not exist.
const Values* FindValues(const KeysPointer& store, const std::string& path) {
  if (!store) return nullptr;
  const auto key = store->find(path);
  return key == store->end() ? nullptr : &key->second;
}

// Makes the key and its parents. True when one was missing.
bool CreateKey(Keys& keys, const std::string& path) {
  bool isNew = false;
  for (size_t end = path.find('\\'); end != std::string::npos; end = path.find('\\', end + 1)) {
    isNew |= keys.try_emplace(path.substr(0, end)).second;
  }
  return keys.try_emplace(path).second || isNew;
}

// The keys below one, at any depth: a range of the map.
template <class Map>
auto KeysBelow(Map& keys, const std::string& path) {
  const std::string prefix = FoldCase(path + "\\");
  const auto first = keys.lower_bound(prefix);
  auto last = first;
  while (last != keys.end() && FoldCase(last->first).starts_with(prefix)) ++last;
  return std::ranges::subrange(first, last);
}

bool DeleteKey(Keys& keys, const std::string& path) {
  const auto below = KeysBelow(keys, path);
  keys.erase(below.begin(), below.end());
  return keys.erase(path) > 0;
}

// Makes the changes that lead from one state to another, and leaves alone what others have changed meanwhile.
void Merge(Keys& keys, const Keys& before, const Keys& now) {
  for (const auto& [path, values] : before) {
    const auto kept = now.find(path);
    if (kept == now.end()) {
      keys.erase(path);
      continue;
    }
    for (const auto& [name, value] : values) {
      if (!kept->second.contains(name)) keys[path].erase(name);
    }
  }
  for (const auto& [path, values] : now) {
    const auto old = before.find(path);
    const Values& was = old == before.end() ? Values() : old->second;
    if (old == before.end()) CreateKey(keys, path);
    for (const auto& [name, value] : values) {
      const auto same = was.find(name);
      if (same == was.end() || same->second != value) keys[path].insert_or_assign(name, value);
    }
  }
}

}  // namespace

GatheredChanges::GatheredChanges() {
  if (t_Gathering) return;
  m_State = std::make_unique<State>();
  t_Gathering = m_State.get();
}

GatheredChanges::~GatheredChanges() {
  if (!m_State) return;
  t_Gathering = nullptr;
  if (!m_State->now || *m_State->now == m_State->before) return;
  const auto write = [this] {
    ChangeStore([&](Keys& keys) {
      Merge(keys, m_State->before, *m_State->now);
      return true;
    });
  };
  Guard(write, [] { ReportUncaught("settings"); });
}

// Without a store that can be read, each read tells so.
SteadySettings::SteadySettings() : m_IsOutermost(!Steady().isHeld) {
  if (!m_IsOutermost) return;
  try {
    Steady() = {true, LoadLatest()};
  } catch (const std::exception&) {
    m_IsOutermost = false;
  }
}

SteadySettings::~SteadySettings() {
  if (m_IsOutermost) Steady() = {};
}

RegistryKey::RegistryKey(std::string_view path) {
  for (const auto part : std::views::split(path, '\\')) {
    if (part.empty()) continue;
    if (!m_Path.empty()) m_Path += '\\';
    m_Path.append(part.begin(), part.end());
  }
}

RegistryKey RegistryKey::Subkey(std::string_view path) const {
  return RegistryKey(m_Path + "\\" + std::string(path));
}

bool RegistryKey::Exists() const { return FindValues(Load(), m_Path) != nullptr; }

std::vector<std::string> RegistryKey::Subkeys() const {
  std::vector<std::string> names;
  const KeysPointer store = Load();
  if (!store) return names;
  for (const auto& [path, values] : KeysBelow(*store, m_Path)) {
    const std::string name = path.substr(m_Path.size() + 1);
    if (name.find('\\') == std::string::npos) names.push_back(name);
  }
  return names;
}

std::vector<std::string> RegistryKey::ValueNames() const {
  const KeysPointer store = Load();
  const Values* values = FindValues(store, m_Path);
  if (!values) return {};
  const auto names = std::views::keys(*values);
  return {names.begin(), names.end()};
}

std::optional<RegistryValue> RegistryKey::Read(std::string_view name) const {
  const KeysPointer store = Load();
  const Values* values = FindValues(store, m_Path);
  if (!values) return std::nullopt;
  const auto value = values->find(name);
  if (value == values->end()) return std::nullopt;
  return value->second;
}

void RegistryKey::Create() const {
  Refresh();
  if (Exists()) return;
  ChangeStore([&](Keys& keys) { return CreateKey(keys, m_Path); });
}

void RegistryKey::Write(std::string_view name, RegistryValue value) const {
  Update(name, [&](const RegistryValue*) { return std::move(value); });
}

void RegistryKey::Update(std::string_view name, const Change& change) const {
  ChangeStore([&](Keys& keys) {
    CreateKey(keys, m_Path);
    Values& values = keys.at(m_Path);
    const auto current = values.find(name);
    const bool exists = current != values.end();
    std::optional<RegistryValue> value = change(exists ? &current->second : nullptr);
    if (!value || (exists && current->second == *value)) return false;
    values.insert_or_assign(std::string(name), std::move(*value));
    return true;
  });
}

void RegistryKey::DeleteValue(std::string_view name) const {
  Refresh();
  if (!Read(name)) return;
  ChangeStore([&](Keys& keys) {
    const auto key = keys.find(m_Path);
    return key != keys.end() && key->second.erase(std::string(name)) > 0;
  });
}

void RegistryKey::Delete() const {
  ChangeStore([&](Keys& keys) { return DeleteKey(keys, m_Path); });
}

bool RegistryKey::MoveTo(const RegistryKey& target) const {
  bool moved = false;
  ChangeStore([&](Keys& keys) {
    const auto source = keys.find(m_Path);
    if (source == keys.end() || keys.contains(target.m_Path)) return false;
    Keys copies{{target.m_Path, source->second}};
    for (const auto& [path, values] : KeysBelow(keys, m_Path)) {
      copies[target.m_Path + path.substr(m_Path.size())] = values;
    }
    DeleteKey(keys, m_Path);
    CreateKey(keys, target.m_Path);
    for (auto& [path, values] : copies) keys[path] = std::move(values);
    return moved = true;
  });
  return moved;
}

bool HasDamagedRegistry() { return FileExists(DamagedPath()); }

}  // namespace kestro::platform
