#include "background/KestroUpdateReaderU.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/FileUtilsU.h"
#include "core/TranslatorU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"

namespace kestro {

std::string_view KestroVersionTypeToText(TKestroVersionType type, bool bCapitalised) {
  constexpr std::string_view kNames[][2] = {{"stable", "Stable"}, {"beta", "Beta"}, {"alpha", "Alpha"}};
  return kNames[std::min<size_t>(static_cast<size_t>(type), std::size(kNames) - 1)][bCapitalised];
}

std::string TKestroVersion::ToString() const {
  return RecordText(Version.ToString(), ". Video=", strVideo, " Header= Footer= strType=", strType,
                    " BugVersion=", bBugVersion, " IsLatest=", bIsLatest);
}

std::string KestroVersionPath(const TKestroVersionQuery& query) {
  const std::string_view running = KestroVersionTypeToText(query.Running);
  const std::string_view wanted = KestroVersionTypeToText(query.Wanted);
  const TKestroLanguage language = TTranslator::CurrentLanguage();
  const auto files = LanguageToCode(language == TKestroLanguage::PT_BR ? language : TKestroLanguage::EN_US);
  const std::string way = query.bMandatory    ? "/" + query.strRunningVersion + "/to/mandatory/"
                          : running == wanted ? "/" + query.strRunningVersion + "/to/latest/"
                                              : "/to/" + std::string(wanted) + "/";
  return "/version/" + query.strEdition + "/" + std::string(running) + way + std::string(files) +
         (query.bDevelopment ? "_dev" : "") + (Is64BitBuild ? "_x64" : "");
}

TKestroVersion ParseKestroVersion(std::string_view text) {
  const auto json = nlohmann::json::parse(text);
  const auto number = [&](const char* name) { return json.at(name).get<uint32_t>(); };
  TKestroVersion version{
      .Version = {number("major"), number("minor"), number("release"), number("build")},
      .strVideo = json.at("video").get<std::string>(),
      .strType = json.at("version_type").get<std::string>(),
      .bBugVersion = json.at("bugged").get<bool>(),
      .bIsLatest = json.at("is_latest").get<bool>(),
  };
  const auto& changes = json.at("changes");
  if (std::ranges::all_of(changes, [](const auto& change) { return change.is_string(); }))
    changes.get_to(version.lstChanges);
  for (const auto& file : json.at("files")) {
    const auto install = file.find("install");
    version.lstFiles.push_back({.strFile = file.at("file").get<std::string>(),
                                .strMD5 = file.at("md5").get<std::string>(),
                                .nFileSize = file.at("size").get<uint32_t>(),
                                .bInstall = install != file.end() && install->is_boolean() && *install});
    TKestroVersionFile& added = version.lstFiles.back();
    std::ranges::replace(added.strFile, '\\', '/');
    if (!IsPathBelow(added.strFile) || !IsPlainFileName(added.strMD5))
      throw std::runtime_error("A file that is no part of the library");
  }
  return version;
}

}  // namespace kestro
