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

namespace kestro::platform {
namespace {

using Json = nlohmann::json;
using Values = std::map<std::string, RegistryValue, LessIgnoringCase>;
using Keys = std::map<std::string, Values, LessIgnoringCase>;  // by path; holds the parents of every key, too

constexpr std::chrono::seconds kLockLimit(10);

std::string StorePath() { return ModuleFolder() + "Registry.json"; }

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

Keys Parse(const std::string& text) {
  Keys keys;
  const Json document = Json::parse(text);
  for (const auto& [path, object] : document.get_ref<const Json::object_t&>()) {
    Values& values = keys[path];
    for (const auto& [name, value] : object.get_ref<const Json::object_t&>()) {
      if (value.is_string()) {
        values[name] = {RegistryValue::Kind::Text, value.get<std::string>()};
      } else {
        const auto bytes = value.get<std::vector<uint8_t>>();
        values[name] = {RegistryValue::Kind::Binary, std::string(bytes.begin(), bytes.end())};
      }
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
GenerationPointer Load() {
  {
    std::lock_guard lock(g_Mutex);
    if (Latest() && Latest()->file.IsAt(StorePath())) return Latest();
  }
  std::optional<File> file = OpenStore();
  if (!file) return nullptr;
  const std::string text = file->Read(static_cast<size_t>(file->Size()));
  try {
    return Publish({Parse(text), std::move(*file)});
  } catch (const Json::exception& error) {
    throw DamagedStore("The settings in " + StorePath() + " are damaged: " + error.what());
  }
}

// A store that no longer reads is kept beside the new one that takes its place.
Keys LoadForChange() {
  try {
    const GenerationPointer latest = Load();
    return latest ? latest->keys : Keys{};
  } catch (const DamagedStore&) {
    std::filesystem::rename(StorePath(), StorePath() + ".damaged");
    return {};
  }
}

// Changes the store alone among all threads and processes. `change` answers whether it did anything.
void ChangeStore(const std::function<bool(Keys&)>& change) {
  File lock(ModuleFolder() + "Registry.lock", File::Access::Append);
  lock.Lock(kLockLimit);
  Keys keys = LoadForChange();
  if (!change(keys)) return;
  WriteWholeFile(StorePath(), Serialize(keys), StorePath() + ".tmp");
  Publish({std::move(keys), File(StorePath(), File::Access::Read)});
}

// The values of a key; null when it does not exist.
const Values* FindValues(const GenerationPointer& store, const std::string& path) {
  if (!store) return nullptr;
  const auto key = store->keys.find(path);
  return key == store->keys.end() ? nullptr : &key->second;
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

}  // namespace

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
  const GenerationPointer store = Load();
  if (!store) return names;
  for (const auto& [path, values] : KeysBelow(store->keys, m_Path)) {
    const std::string name = path.substr(m_Path.size() + 1);
    if (name.find('\\') == std::string::npos) names.push_back(name);
  }
  return names;
}

std::vector<std::string> RegistryKey::ValueNames() const {
  const GenerationPointer store = Load();
  const Values* values = FindValues(store, m_Path);
  if (!values) return {};
  const auto names = std::views::keys(*values);
  return {names.begin(), names.end()};
}

std::optional<RegistryValue> RegistryKey::Read(std::string_view name) const {
  const GenerationPointer store = Load();
  const Values* values = FindValues(store, m_Path);
  if (!values) return std::nullopt;
  const auto value = values->find(name);
  if (value == values->end()) return std::nullopt;
  return value->second;
}

void RegistryKey::Create() const {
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

}  // namespace kestro::platform
