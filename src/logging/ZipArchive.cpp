#include "logging/ZipArchive.h"

#include <zip.h>

#include <memory>
#include <stdexcept>

#include "platform/Files.h"

namespace kestro {
namespace {

using Archive = std::unique_ptr<zip_t, void (*)(zip_t*)>;

Archive MakeArchive(const std::string& path) {
  platform::WriteWholeFile(path, "");  // the archive takes over the mode of this file
  int code = 0;
  Archive archive(zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, &code), zip_discard);
  if (archive) return archive;
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  const std::string text = zip_error_strerror(&error);
  zip_error_fini(&error);
  throw std::runtime_error(text);
}

void Add(zip_t* archive, const TZipEntry& file) {
  const platform::File readable(file.path,
                                platform::File::Access::Read);  // else the whole archive fails later
  zip_source_t* source = zip_source_file(archive, file.path.c_str(), 0, -1);
  if (source && zip_file_add(archive, file.name.c_str(), source, ZIP_FL_ENC_UTF_8) >= 0) return;
  zip_source_free(source);
  throw std::runtime_error(zip_strerror(archive));
}

}  // namespace

void PackFiles(const std::string& path, const std::vector<TZipEntry>& files,
               const std::function<bool()>& isWanted,
               const std::function<void(const TZipEntry&, const std::string& reason)>& skip) {
  Archive archive = MakeArchive(path);
  for (const TZipEntry& file : files) {
    try {
      Add(archive.get(), file);
    } catch (const std::exception& error) {
      skip(file, error.what());
    }
  }
  // Reading and packing happen in zip_close().
  const auto isCancelled = [](zip_t*, void* state) -> int {
    return !(*static_cast<const std::function<bool()>*>(state))();
  };
  zip_register_cancel_callback_with_state(archive.get(), isCancelled, nullptr,
                                          const_cast<std::function<bool()>*>(&isWanted));
  if (zip_close(archive.get()) != 0) throw std::runtime_error(zip_strerror(archive.get()));
  archive.release();
}

}  // namespace kestro
