#include "core/PictureU.h"

#include <map>
#include <mutex>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/BufferUtilsU.h"
#include "core/Format.h"

namespace kestro {
namespace {

class TPictureCache final {
 public:
  // `strFailure` leads to the error in the line about a file that can't be read.
  TPictureCache(std::string strFunction, std::string strFailure)
      : m_strWhere("BrevantiComponentsImageUtilsU." + std::move(strFunction) + ": "),
        m_strFailure(std::move(strFailure)) {}

  TPicture Load(const std::string& name) {
    const auto [found, isNew] = m_dctPictures.try_emplace(name);
    if (!isNew) return found->second;
    const auto file = LoadResource(name);
    CallReported(nullptr, m_strWhere + name + m_strFailure, [&] {
      if (file) found->second = LoadPicture(*file);
    });
    if (const TPicture& picture = found->second) {
      LogComponents(m_strWhere + Format("Name=%s Width=%d Height=%d Size=%d Checksum=$%x", name,
                                        picture->width, picture->height, file->size(), BufferByteSum(*file)));
    } else {
      LogComponents(m_strWhere + "Name=" + name + " nil");
    }
    return found->second;
  }

 private:
  const std::string m_strWhere, m_strFailure;
  std::map<std::string, TPicture> m_dctPictures;  // null: there is none
};

}  // namespace

std::shared_ptr<const std::string> LoadResource(std::string_view strResource) {
  const TResourceSource source = g_ResourceSource;
  return source && !strResource.empty() ? source(strResource) : nullptr;
}

TPicture LoadPicture(std::string_view file) {
  if (platform::HasPictures()) {
    return std::make_shared<const TBitmap32>(platform::DecodePicture(
        file, [](std::string_view text) { LogComponents("LoadPicture: " + std::string(text)); }));
  }
  static std::once_flag told;
  std::call_once(told, LogComponents, "LoadPicture: there is no GdkPixbuf, and so no picture");
  return nullptr;
}

TPicture LoadResourceIntoImage(const std::string& strResource) {
  static TPictureCache& cache = *new TPictureCache("LoadResourceIntoImage", " Exception E=");
  return cache.Load(strResource);
}

TPicture LoadResourceIntoGDIPImage(const std::string& strResource) {
  static TPictureCache& cache = *new TPictureCache("LoadResourceIntoGDIPImage",
                                                   " - Exception E=TGPBitmap.Create(streamAdapter) - E : ");
  return cache.Load(strResource);
}

}  // namespace kestro
