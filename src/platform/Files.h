#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Files and folders, for what std::filesystem leaves out: private modes, locks, whole-file operations. For
// the rest (exists, copy_file, rename, remove_all ...) use std::filesystem with NativePath().
//
// Paths are UTF-8, and "\" counts as "/" in them. New files get mode 0600, new folders 0700. What fails
// throws std::system_error unless said otherwise.
namespace kestro::platform {

std::filesystem::path NativePath(std::string_view path);

// The folder under which the library reads and writes everything: the one that KESTRO_HOME names; else the
// library's own where it is writable; else KestroDLL in the user's data folder. Made when missing, chosen
// once. Ends with "/", like the next three.
const std::string& ModuleFolder();
std::string LibraryFolder();         // holds the library's own file
std::string HostExecutableFolder();  // holds the program that loaded the library
// The user's own folder for what even those who share the module folder must not read: the one that
// KESTRO_HOME names, else KestroDLL in the configuration folder.
std::string UserConfigFolder();

std::string HostExecutable();  // the file of the program that loaded the library

struct FileTimes {  // milliseconds since 1970, universal time
  int64_t creation = 0;
  int64_t access = 0;
  int64_t write = 0;
};

// These never throw.
bool FileExists(std::string_view path);     // and is no folder
bool FolderExists(std::string_view path);   // and is no file
bool CreateFolders(std::string_view path);  // with all parents; true when the folder exists afterwards
bool DeleteFile(std::string_view path);     // true when there was a file and it is gone
std::optional<int64_t> FileSize(std::string_view path);
std::optional<FileTimes> GetFileTimes(std::string_view path);
std::optional<int64_t> FreeDiskSpace(std::string_view path);  // bytes that this user can still write there
// Names of the files in the folder that fit the pattern, sorted; none of folders, nor of pipes and the like,
// which may never end. "*" stands for any text, "?" for one character, case does not matter, and "*.*" also
// means names without a dot.
std::vector<std::string> FindFiles(std::string_view folder, std::string_view pattern);

std::string ReadWholeFile(std::string_view path);
// Replaces the whole content or leaves the file as it was, also when the machine stops in the middle. The new
// file grows under a name of its own, or under the given one where the caller sees to it that nobody else
// uses that.
void WriteWholeFile(std::string_view path, std::string_view bytes, std::string_view temporary = {});
// Makes the file when missing. What several threads or processes append does not mix.
void AppendToFile(std::string_view path, std::string_view bytes);

// An open file. The locks bind only those who ask for one.
class File final {
 public:
  enum class Access {
    Read,       // the file must exist
    Write,      // made or emptied
    Append,     // made when missing; positioned at the end
    CreateNew,  // the file must not exist
    Update,     // made when missing; to read and write at any position
  };
  enum class Sharing {
    Full,
    ReadOnly,  // others may read the file, not write it; opening fails while somebody else writes it
  };

  File(std::string_view path, Access access, Sharing sharing = Sharing::Full);
  // To read and write at any position. Nobody else can open it, and it goes with this object, even when the
  // process dies. The folder only says on which disk it lies.
  static File WithoutName(std::string_view folder);
  File(File&& other) noexcept : m_Descriptor(std::exchange(other.m_Descriptor, -1)) {}
  File& operator=(File&& other) noexcept {
    std::swap(m_Descriptor, other.m_Descriptor);
    return *this;
  }
  ~File();

  std::string Read(size_t count);  // up to `count` bytes; fewer only at the end of the file
  void Write(std::string_view bytes);
  // How many bytes were written: fewer than given when the disk is full or fails.
  size_t TryWrite(std::string_view bytes) noexcept;
  // At a position, from any thread.
  size_t ReadAt(int64_t position, std::span<std::byte> bytes) const;  // fewer only at the end of the file
  void WriteAt(int64_t position, std::span<const std::byte> bytes);
  void DiscardAt(int64_t position, int64_t size) noexcept;  // gives the disk its space back, where it can
  int64_t Size() const;
  void SetSize(int64_t size);
  void Flush();  // to the disk itself
  // Waits until the file is locked for this object alone; throws when that takes longer.
  void Lock(std::chrono::milliseconds limit);
  // Whether the path still names this very file, and no other that has replaced it.
  bool IsAt(std::string_view path) const;

 private:
  explicit File(int descriptor) : m_Descriptor(descriptor) {}

  int m_Descriptor;
};

}  // namespace kestro::platform
