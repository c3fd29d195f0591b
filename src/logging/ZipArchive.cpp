/*
 * Packs files into a zip archive and unpacks one below a folder, leaving the format to libzip and
 * turning its error codes into exceptions. Packing registers the files first and does the real
 * work on closing. Unpacking checks all names before it writes the first file, and reports a
 * failure together with the entry it was at.
 */
#include "logging/ZipArchive.h"

#include <zip.h>

#include <memory>
#include <stdexcept>
#include <string_view>

#include "core/FileUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using Archive = std::unique_ptr<zip_t, void (*)(zip_t*)>;

// The deleter discards instead of closing, so an exception on the way leaves no changes written by
// libzip.
Archive OpenArchive(const std::string& path, int flags) {
  int code = 0;
  Archive archive(zip_open(path.c_str(), flags, &code), zip_discard);
  if (archive) return archive;
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  // Copied first, because zip_error_fini() frees the text.
  const std::string text = zip_error_strerror(&error);
  zip_error_fini(&error);
  throw std::runtime_error(text);
}

// `most` is what the entries before this one have left of the limit.
int64_t Extract(zip_t* archive, zip_uint64_t index, const std::string& path, int64_t most) {
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> member(zip_fopen_index(archive, index, 0),
                                                                 zip_fclose);
  if (!member) throw std::runtime_error(zip_strerror(archive));
  platform::CreateFolders(platform::NativePath(path).parent_path().string());
  platform::File file(path, platform::File::Access::Write);
  char block[64 * 1024];
  int64_t written = 0;
  zip_int64_t size = 0;
  while ((size = zip_fread(member.get(), block, sizeof block)) > 0) {
    written += size;
    // Checked before the block is written, so the file doesn't grow beyond the limit.
    if (written > most) throw std::runtime_error("The archive is too large");  // whatever it says of its size
    file.Write({block, static_cast<size_t>(size)});
  }
  if (size < 0) throw std::runtime_error(zip_file_strerror(member.get()));  // its checksum is wrong, too
  return written;
}

void Add(zip_t* archive, const TZipEntry& file) {
  const platform::File readable(file.path,
                                platform::File::Access::Read);  // else the whole archive fails later
  zip_source_t* source = zip_source_file(archive, file.path.c_str(), 0, -1);
  // On success the archive owns the source; on failure it is still ours and has to be freed.
  if (source && zip_file_add(archive, file.name.c_str(), source, ZIP_FL_ENC_UTF_8) >= 0) return;
  zip_source_free(source);
  throw std::runtime_error(zip_strerror(archive));
}

}  // namespace

void PackFiles(const std::string& path, const std::vector<TZipEntry>& files,
               const std::function<bool()>& isWanted,
               const std::function<void(const TZipEntry&, const std::string& reason)>& skip) {
  platform::WriteWholeFile(path, "");  // the archive takes over the mode of this file
  Archive archive = OpenArchive(path, ZIP_CREATE | ZIP_TRUNCATE);
  for (const TZipEntry& file : files) {
    try {
      Add(archive.get(), file);
    } catch (const std::exception& error) {
      // A file that can't be added costs only itself; the others are still packed.
      skip(file, error.what());
    }
  }
  // Reading and packing happen in zip_close().
  const auto isCancelled = [](zip_t*, void* state) -> int {
    // libzip stops on a value other than 0, hence the negation.
    return !(*static_cast<const std::function<bool()>*>(state))();
  };
  zip_register_cancel_callback_with_state(archive.get(), isCancelled, nullptr,
                                          const_cast<std::function<bool()>*>(&isWanted));
  // A successful close frees the handle, so it must be released to keep the deleter off it. After
  // a failure the handle is still valid and the deleter discards it.
  if (zip_close(archive.get()) != 0) throw std::runtime_error(zip_strerror(archive.get()));
  archive.release();
}

int64_t ExtractFiles(const std::string& path, const std::string& folder, int64_t most) {
  std::vector<std::string> names;
  int64_t written = 0;
  // Declared outside the try block so that the handler knows which entry failed.
  size_t index = 0;
  try {
    const Archive archive = OpenArchive(path, ZIP_RDONLY);
    names.resize(static_cast<size_t>(zip_get_num_entries(archive.get(), 0)));
    for (index = 0; index < names.size(); ++index) {
      const char* const name = zip_get_name(archive.get(), index, ZIP_FL_ENC_GUESS);
      // The converted name is stored, so the one checked here is the one used for writing below.
      names[index] = platform::NativePath(name ? name : "").string();
      const std::string_view file = names[index];
      const bool isFolder = file.ends_with('/');
      // Folder names are checked without their slash: "a/b/" as "a/b".
      if (!IsPathBelow(file.substr(0, file.size() - isFolder)))
        throw std::runtime_error("The archive has a name that leads elsewhere");
    }
    for (index = 0; index < names.size(); ++index) {
      // Folders are not created for themselves, only as parents of files. With a limit of 100 and
      // 60 bytes written, the next file may have 40.
      if (!names[index].ends_with('/'))
        written += Extract(archive.get(), index, folder + "/" + names[index], most - written);
    }
  } catch (const std::exception& error) {
    throw TUnpackError(error.what(), index, index < names.size() ? names[index] : "");
  }
  return written;
}

}  // namespace kestro
