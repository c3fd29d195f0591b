#include "platform/Files.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <pwd.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <system_error>
#include <thread>

#include "platform/Case.h"

namespace kestro::platform {
namespace {

namespace fs = std::filesystem;

constexpr mode_t kFileMode = 0600;
constexpr mode_t kFolderMode = 0700;

[[noreturn]] void ThrowLastError(const std::string& what) {
  throw std::system_error(errno, std::generic_category(), what);
}

std::string WithSeparator(std::string folder) {
  if (!folder.ends_with('/')) folder += '/';
  return folder;
}

// A folder of the library in the one that the variable names, else in the given one of the user's home.
std::string UserFolder(const char* variable, const char* place) {
  if (const char* folder = getenv(variable); folder && *folder == '/')
    return WithSeparator(folder) + "KestroDLL/";
  std::string home;
  if (const char* value = getenv("HOME")) home = value;
  if (home.empty()) {
    char buffer[4096];
    passwd record{}, *user = nullptr;
    getpwuid_r(geteuid(), &record, buffer, sizeof buffer, &user);
    if (user) home = user->pw_dir;
  }
  return WithSeparator(home) + place + "/KestroDLL/";
}

std::optional<std::string> NamedHome() {
  const char* home = getenv("KESTRO_HOME");
  if (!home || !*home) return std::nullopt;
  return WithSeparator(fs::absolute(NativePath(home)).string());
}

std::string ChooseModuleFolder() {
  std::string folder = NamedHome().value_or(LibraryFolder());
  if (!NamedHome() && access(folder.c_str(), W_OK) != 0) folder = UserFolder("XDG_DATA_HOME", ".local/share");
  CreateFolders(folder);
  return folder;
}

// Both texts with their case folded.
bool FitsPattern(std::string_view name, std::string_view pattern) {
  if (pattern.empty()) return name.empty();
  if (pattern.front() == '*') {
    pattern.remove_prefix(1);
    for (size_t i = 0; i <= name.size(); ++i) {
      if (FitsPattern(name.substr(i), pattern)) return true;
    }
    return false;
  }
  if (name.empty() || (pattern.front() != '?' && pattern.front() != name.front())) return false;
  return FitsPattern(name.substr(1), pattern.substr(1));
}

int64_t Milliseconds(const statx_timestamp& time) { return time.tv_sec * 1000 + time.tv_nsec / 1'000'000; }

// What is written is never written through a symbolic link: in a folder that others can write to, it may lead
// anywhere.
int OpenFlags(File::Access access) {
  switch (access) {
    case File::Access::Read:
      return O_RDONLY;
    case File::Access::Write:
      return O_WRONLY | O_CREAT | O_NOFOLLOW;  // emptied only once the lock is held
    case File::Access::Append:
      return O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW;
    case File::Access::CreateNew:
      return O_WRONLY | O_CREAT | O_EXCL;
    case File::Access::Update:
      return O_RDWR | O_CREAT | O_NOFOLLOW;
  }
  return O_RDONLY;
}

}  // namespace

fs::path NativePath(std::string_view path) {
  std::string native(path);
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

const std::string& ModuleFolder() {
  static const std::string& folder = *new std::string(ChooseModuleFolder());  // outlives every thread
  return folder;
}

std::string LibraryFolder() {
  Dl_info info{};
  if (!dladdr(reinterpret_cast<const void*>(&LibraryFolder), &info) || !info.dli_fname)
    return HostExecutableFolder();
  std::error_code error;
  const fs::path file = fs::canonical(info.dli_fname, error);
  return error ? HostExecutableFolder() : WithSeparator(file.parent_path().string());
}

std::string HostExecutable() {
  std::error_code error;
  return fs::read_symlink("/proc/self/exe", error).string();
}

std::string HostExecutableFolder() {
  return WithSeparator(fs::path(HostExecutable()).parent_path().string());
}

std::string UserConfigFolder() { return NamedHome().value_or(UserFolder("XDG_CONFIG_HOME", ".config")); }

bool FileExists(std::string_view path) {
  std::error_code error;
  const fs::file_status status = fs::status(NativePath(path), error);
  return fs::exists(status) && !fs::is_directory(status);
}

bool FolderExists(std::string_view path) {
  std::error_code error;
  return fs::is_directory(NativePath(path), error);
}

bool CreateFolders(std::string_view path) {
  const std::string folder = WithSeparator(NativePath(path).string());
  for (size_t end = folder.find('/', 1); end != std::string::npos; end = folder.find('/', end + 1)) {
    mkdir(folder.substr(0, end).c_str(), kFolderMode);
  }
  return FolderExists(folder);
}

bool DeleteFile(std::string_view path) { return unlink(NativePath(path).c_str()) == 0; }

std::optional<int64_t> FileSize(std::string_view path) {
  std::error_code error;
  const auto size = fs::file_size(NativePath(path), error);
  if (error) return std::nullopt;
  return static_cast<int64_t>(size);
}

std::optional<FileTimes> GetFileTimes(std::string_view path) {
  struct statx status {};
  if (statx(AT_FDCWD, NativePath(path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
    return std::nullopt;
  // Not every file system keeps the creation time.
  const bool hasCreation = status.stx_mask & STATX_BTIME;
  return FileTimes{.creation = Milliseconds(hasCreation ? status.stx_btime : status.stx_mtime),
                   .access = Milliseconds(status.stx_atime),
                   .write = Milliseconds(status.stx_mtime)};
}

std::optional<int64_t> FreeDiskSpace(std::string_view path) {
  std::error_code error;
  const fs::space_info space = fs::space(NativePath(path), error);
  if (error) return std::nullopt;
  return static_cast<int64_t>(space.available);
}

std::vector<std::string> FindFiles(std::string_view folder, std::string_view pattern) {
  const std::string folded = pattern == "*.*" ? "*" : FoldCase(pattern);
  std::vector<std::string> names;
  std::error_code error;
  for (fs::directory_iterator entry(NativePath(folder), error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code ignored;
    std::string name = entry->path().filename().string();
    if (entry->is_regular_file(ignored) && FitsPattern(FoldCase(name), folded))
      names.push_back(std::move(name));
  }
  std::sort(names.begin(), names.end());
  return names;
}

std::string ReadWholeFile(std::string_view path) {
  File file(path, File::Access::Read);
  return file.Read(static_cast<size_t>(file.Size()));
}

void WriteWholeFile(std::string_view path, std::string_view bytes, std::string_view temporary) {
  static std::atomic<uint32_t> counter{0};
  const fs::path target = NativePath(path);
  const std::string unfinished = temporary.empty()
                                     ? fmt::format("{}.{}.{}.tmp", target.native(), getpid(), ++counter)
                                     : NativePath(temporary).string();
  try {
    unlink(unfinished.c_str());  // of a process that was killed
    File file(unfinished, File::Access::CreateNew);
    file.Write(bytes);
    file.Flush();
    fs::rename(unfinished, target);
  } catch (...) {
    unlink(unfinished.c_str());
    throw;
  }
}

void AppendToFile(std::string_view path, std::string_view bytes) {
  File file(path, File::Access::Append);
  file.Write(bytes);
}

File::File(std::string_view path, Access access, Sharing sharing) {
  const std::string native = NativePath(path).string();
  m_Descriptor = open(native.c_str(), OpenFlags(access) | O_CLOEXEC, kFileMode);
  if (m_Descriptor < 0) ThrowLastError("Cannot open " + native);
  const int lock = access == Access::Read ? LOCK_SH : LOCK_EX;
  if ((sharing == Sharing::ReadOnly && flock(m_Descriptor, lock | LOCK_NB) != 0) ||
      (access == Access::Write && ftruncate(m_Descriptor, 0) != 0)) {
    const int error = errno;
    close(m_Descriptor);
    errno = error;
    ThrowLastError("Cannot open " + native);
  }
}

File File::WithoutName(std::string_view folder) {
  std::string name = NativePath(folder).string() + "/.XXXXXX";
  const int descriptor = mkostemp(name.data(), O_CLOEXEC);
  if (descriptor < 0) ThrowLastError("Cannot make a file in " + std::string(folder));
  unlink(name.c_str());
  return File(descriptor);
}

File::~File() {
  if (m_Descriptor < 0) return;
  flock(m_Descriptor, LOCK_UN);  // a forked process has the file open, too, and would keep the lock
  close(m_Descriptor);
}

std::string File::Read(size_t count) {
  std::string bytes(count, '\0');
  size_t size = 0;
  while (size < count) {
    const ssize_t part = read(m_Descriptor, bytes.data() + size, count - size);
    if (part < 0 && errno == EINTR) continue;
    if (part < 0) ThrowLastError("Cannot read file");
    if (part == 0) break;
    size += static_cast<size_t>(part);
  }
  bytes.resize(size);
  return bytes;
}

void File::Write(std::string_view bytes) {
  if (TryWrite(bytes) != bytes.size()) ThrowLastError("Cannot write file");
}

size_t File::TryWrite(std::string_view bytes) noexcept {
  size_t size = 0;
  while (size < bytes.size()) {
    const ssize_t part = write(m_Descriptor, bytes.data() + size, bytes.size() - size);
    if (part < 0 && errno == EINTR) continue;
    if (part <= 0) break;
    size += static_cast<size_t>(part);
  }
  return size;
}

size_t File::ReadAt(int64_t position, std::span<std::byte> bytes) const {
  size_t size = 0;
  while (size < bytes.size()) {
    const ssize_t part =
        pread(m_Descriptor, bytes.data() + size, bytes.size() - size, position + static_cast<int64_t>(size));
    if (part < 0 && errno == EINTR) continue;
    if (part < 0) ThrowLastError("Cannot read file");
    if (part == 0) break;
    size += static_cast<size_t>(part);
  }
  return size;
}

void File::WriteAt(int64_t position, std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t part = pwrite(m_Descriptor, bytes.data(), bytes.size(), position);
    if (part < 0 && errno == EINTR) continue;
    if (part <= 0) ThrowLastError("Cannot write file");
    bytes = bytes.subspan(static_cast<size_t>(part));
    position += part;
  }
}

void File::DiscardAt(int64_t position, int64_t size) noexcept {
  fallocate(m_Descriptor, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, position, size);
}

void File::SetSize(int64_t size) {
  if (ftruncate(m_Descriptor, size) != 0) ThrowLastError("Cannot cut file");
}

int64_t File::Size() const {
  struct stat status {};
  if (fstat(m_Descriptor, &status) != 0) ThrowLastError("Cannot read the size of a file");
  return status.st_size;
}

void File::Lock(std::chrono::milliseconds limit) {
  constexpr std::chrono::milliseconds kPause(1);
  const auto end = std::chrono::steady_clock::now() + limit;
  while (flock(m_Descriptor, LOCK_EX | LOCK_NB) != 0) {
    if ((errno != EWOULDBLOCK && errno != EINTR) || std::chrono::steady_clock::now() >= end) {
      ThrowLastError("Cannot lock file");
    }
    std::this_thread::sleep_for(kPause);
  }
}

bool File::IsAt(std::string_view path) const {
  struct stat own {
  }, other{};
  return fstat(m_Descriptor, &own) == 0 && stat(NativePath(path).c_str(), &other) == 0 &&
         own.st_ino == other.st_ino && own.st_dev == other.st_dev;
}

void File::Flush() {
  if (fsync(m_Descriptor) != 0) ThrowLastError("Cannot flush file");
}

}  // namespace kestro::platform
