#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "background/KestroUpdateReaderU.h"
#include "core/KestroTimerU.h"
#include "platform/Https.h"
#include "platform/Thread.h"
#include "records/CodeTable.h"

namespace kestro {

enum class TUpdateQueryResult : uint8_t {
  uqNecessary,
  uqAvailable,
  uqRollback,
  uqNotAvailable,
  uqError,
  uqUnknown
};
KESTRO_CODES(TUpdateStatus, usInstalled, usInstalling, usDownloading, usAvailable, usVerifying, usError,
             usUnknown);

// What came of a check (WM_VERIFY_UPDATE_RETURN).
struct UpdateInfoRec {
  TUpdateQueryResult UpdateResult = TUpdateQueryResult::uqUnknown;
  TUpdateStatus UpdateStatus = TUpdateStatus::usUnknown;
  std::string strNewVersion;  // the running one when there is no other
  std::string strLastVideo;
  int32_t nDownloadSize = std::numeric_limits<int32_t>::max();  // known only once a download begins
};

// Asks the update server for a newer version and, when the program around the library wants it, fetches the
// changed files into the folder update/ and checks them. Of the library's own folder it replaces only the
// programs that put those files into their places; it starts none. The rest is for whoever installed the
// library.
//
// Lives on the files thread, which hands it the requests. The answers go to g_MainWindowHandle.
class TNewUpdateManager final {
 public:
  // After the n-th failure in a row it waits for the n-th power of the base, in ms, and asks again.
  explicit TNewUpdateManager(const std::string& strHost, int nWaitBase = 10);
  ~TNewUpdateManager();
  TNewUpdateManager(const TNewUpdateManager&) = delete;
  TNewUpdateManager& operator=(const TNewUpdateManager&) = delete;

  void ProcessMessage(const platform::Message& message);

 private:
  void Dispatch(const platform::Message& message);

  void WMVerifyUpdate(bool bAutoUpdate);
  void OnVersionDone(const platform::HttpsAnswer& answer, const std::string& strUrl, bool bAutoUpdate);
  void VersionFailed(const std::string& strError);
  void ProcessUpdateInfo(std::optional<TKestroVersion> version);

  void WMDownloadUpdate();
  void FilterDownloadList();
  void DownloadNextFile();
  void DownloadFileDone(const platform::HttpsAnswer& answer);
  void DownloadDocData() const;
  void FinishDownload(const std::string& strError);
  void EndDownload(const std::string& strError);
  void WMAbortUpdate();

  void WMInstallUpdate();
  std::string InstallUpdate();  // what went wrong; empty: nothing
  void InstallPatcher();
  bool IsOffered() const;
  std::string ArchivePath(const TKestroVersionFile& file) const;

  const std::string m_strBase;  // address of the server
  const std::string m_strPath;  // where files are staged
  const int m_nWaitBase;
  TKestroVersionType m_putUpdateType = TKestroVersionType::putBeta;
  TUpdateQueryResult m_UpdateResult = TUpdateQueryResult::uqUnknown;
  TUpdateStatus m_UpdateStatus = TUpdateStatus::usUnknown;
  std::string m_strNewVersion;
  std::vector<std::string> m_lstFeatures;
  std::vector<TKestroVersionFile> m_lstFilesTemp;  // of the offered version
  std::vector<TKestroVersionFile> m_lstFiles;      // of them, those to download; the last comes first
  std::vector<TKestroVersionFile> m_lstStaged;     // and those that are there
  bool m_bIsWhole = false;                         // which is all that the version needs
  int64_t m_nDownloadSize = 0, m_nTotalDownloaded = 0;
  int32_t m_nRetriesVerify = 0, m_nRetriesDownload = 0;
  platform::RequestId m_Check = 0, m_Download = 0;
  TKestroTimer m_tmrRetry, m_tmrProgress;
};

}  // namespace kestro
