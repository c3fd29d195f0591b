#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The store of the user's settings: a tree of keys, each with named values, kept in one file of the module
// folder that all processes share. Each change is on the disk, complete, before the call returns; a reader
// always sees the latest one.
namespace kestro::platform {

struct RegistryValue {
  enum class Kind { Text, Binary };
  Kind kind = Kind::Text;
  std::string data;
  bool operator==(const RegistryValue&) const = default;
};

// While one lives, the changes that its thread makes gather in memory, where its own reads find them; at the
// end they go to the disk together. A first start makes dozens.
class GatheredChanges final {
 public:
  GatheredChanges();
  ~GatheredChanges();
  GatheredChanges(const GatheredChanges&) = delete;
  GatheredChanges& operator=(const GatheredChanges&) = delete;

  struct State;

 private:
  std::unique_ptr<State> m_State;  // none inside of another one
};

// One key, by its path. It need not exist: reads find nothing then, and writes make it. Case does not matter
// in key and value names, and neither do doubled backslashes or those at the ends of a path. When the store
// itself cannot be read or written, the calls throw a std::runtime_error.
class RegistryKey final {
 public:
  RegistryKey(std::string_view path);  // NOLINT(google-explicit-constructor): a path names a key
  RegistryKey(const char* path) : RegistryKey(std::string_view(path)) {}         // NOLINT
  RegistryKey(const std::string& path) : RegistryKey(std::string_view(path)) {}  // NOLINT
  RegistryKey Subkey(std::string_view path) const;
  const std::string& Path() const { return m_Path; }

  bool Exists() const;
  std::vector<std::string> Subkeys() const;     // names, sorted as text: 0, 1, 10, 2
  std::vector<std::string> ValueNames() const;  // sorted likewise
  std::optional<RegistryValue> Read(std::string_view name) const;

  void Create() const;
  void Write(std::string_view name, RegistryValue value) const;
  // Asks for the new value, given the present one or null, while no other process can change it. No answer
  // leaves the value as it is.
  using Change = std::function<std::optional<RegistryValue>(const RegistryValue* current)>;
  void Update(std::string_view name, const Change& change) const;
  void DeleteValue(std::string_view name) const;
  void Delete() const;  // with all keys below
  // Moves the key with its values and the keys below to a path where none exists; false when one does or this
  // one does not.
  bool MoveTo(const RegistryKey& target) const;

 private:
  std::string m_Path;
};

// Whether a store that no longer read was set aside once, with whatever the user had settled in it.
bool HasDamagedRegistry();

}  // namespace kestro::platform
