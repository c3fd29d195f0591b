#pragma once

#include <list>
#include <string>

#include "background/IconRequest.h"
#include "core/GlobalTimeUtilsU.h"
#include "platform/Thread.h"

namespace kestro {

// Keeps the icons that the Info server hands out as files below database/asseticon/, asks for what is missing
// or a day old, and passes each on to the icon manager. Lives on the files thread.
class TFileIconManager final {
 public:
  TFileIconManager();
  ~TFileIconManager();  // writes down which files belong to which icons
  TFileIconManager(const TFileIconManager&) = delete;
  TFileIconManager& operator=(const TFileIconManager&) = delete;

  void HandleRequestIconToServer(const TIconRequest& request);
  void ProcessMessage(platform::Message& message);             // brings one of the server's answers
  void HandleIconInfoData(const TServerIconFileData& answer);  // which file it has
  void HandleIconFileData(const TServerIconProcessData& part);
  void HandleIconError(const TServerIconFileData& answer);

 private:
  struct TLogoInfo {
    TServerIconFileData File;
    TDateTime dtLastUpdate = 0;  // when the file came, or was confirmed
    std::string strResource;     // a picture of the program's own that may stand for the icon
    bool bTestLocal = false;     // and that the next answer is to be compared with
  };

  void LoadIconInfos();
  void WriteOnInfoFile();
  TLogoInfo* FindLogoInfo(const TIconKey& key);
  TLogoInfo* FindLogoInfo(const TIconKey& key, const std::string& strResource);
  bool NeedsDownload(const TServerIconFileData& answer);
  void RequestIcon(const TIconRequest& request);
  void FinishDownload(TServerIconFileData icon, const std::string& temporary);

  std::list<TLogoInfo> m_lstLogoInfos;  // one for each icon
};

}  // namespace kestro
