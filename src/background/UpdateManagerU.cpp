/*
 * Carries an update from the check through the download to the installation, one message at a
 * time. Dispatch starts a step, HTTPS callbacks and two timers carry it on, and the results are
 * posted to g_MainWindowHandle. A check fills m_lstFilesTemp, a download filters that into
 * m_lstFiles and moves its entries one by one to m_lstStaged, and an installation unpacks and
 * verifies what is staged. An installation is refused unless the last finished check offered a
 * version and m_bIsWhole is set. The steps share their state without a lock, so callbacks and
 * timers must run on the thread that handles the messages.
 */
#include "background/UpdateManagerU.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <utility>

#include "background/FileRecords.h"
#include "background/FilesThreadU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "logging/ZipArchive.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;

// The two limits count differently: kMaxChecks is the number of attempts, the first included,
// while kMaxRetriesDownload counts the repeats after the first one. So a check is made up to 5
// times and a file is requested up to 3 times.
constexpr int32_t kMaxChecks = 5, kMaxRetriesDownload = 2;
constexpr std::string_view kEmptyFileMD5 = "d41d8cd98f00b204e9800998ecf8427e";  // nothing to download

std::string UserText(std::string_view key) { return TTranslator::Translate("UpdateManagerU", key); }

std::string_view UpdateQueryResultToText(TUpdateQueryResult result) {
  // Indexed by the enum's value, so the names must keep the order of TUpdateQueryResult, and a new
  // enumerator needs its name here or the lookup reads past the end.
  constexpr std::string_view kNames[] = {"Necessary",    "Available", "Rollback",
                                         "NotAvailable", "Error",     "Unknown"};
  return kNames[static_cast<size_t>(result)];
}

// The record is taken by value and travels in a unique_ptr, so the message owns its own object.
// For the returns of a download or an installation, wParam is 1 on success and 0 on failure.
template <class T>
void TellWindow(uint32_t message, T record, int64_t wParam = 0) {
  SafePostMessage(g_MainWindowHandle, message, std::make_unique<T>(std::move(record)), wParam);
}

// Since the last of the connections to the servers was made; 0 without any.
std::string SecondsSinceLastConnection() {
  platform::BootTime latest =
      std::max(GetInfoConnection().ConnectedSince, GetKrellConnection().ConnectedSince);
  const std::vector<TServerConnection> marketData = GetLumeranConnections();
  if (!marketData.empty()) latest = std::max(latest, marketData[0].ConnectedSince);
  if (latest == platform::kNever) return "0";
  // Whole seconds, rounded down: 2.9 s gives "2".
  return std::to_string((platform::BootClock::now() - latest) / std::chrono::seconds(1));
}

// The time since the last connection goes along only with a failure, where it helps to tell a lost
// network from a trouble of the update server.
void CountConnection(std::string_view operation, bool success) {
  SendStatistic(TStatisticType::stUpdateConnection, operation, success ? "Success" : "Fail",
                success ? std::string() : SecondsSinceLastConnection());
}

// For a request to the address.
platform::Proxy UpdateProxy(const std::string& url) {
  platform::Proxy proxy = ReadProxySettings(HostOfUrl(url));
  if (proxy.kind != platform::ProxyKind::None) {
    LogComponents(RecordText("KestroUpdateReaderU.MakeRestClient: [Proxy] Host=", proxy.host,
                             " Username=", proxy.user, " ", TextLength(proxy.password.Reveal())));
  }
  return proxy;
}

void ReportOutcome(TSender sender, const std::string& text) {
  TExceptionObject::SilentException(sender, text, TExceptionReportKind::rkInformation);
}

bool HasDigest(const std::string& path, std::string_view md5) { return SameText(GetMD5FIle(path), md5); }

}  // namespace

// Both timers start disabled. The interval of 1 ms for the retry is a placeholder, as
// VersionFailed sets the real one before it enables the timer. m_strPath must keep its final
// slash, because file names are appended to it directly.
TNewUpdateManager::TNewUpdateManager(const std::string& strHost, int nWaitBase)
    : m_strBase("https://" + strHost),
      m_strPath(GetModuleFolder() + "update/"),
      m_nWaitBase(nWaitBase),
      m_tmrRetry(
          "TNewUpdateManager.m_tmrRetry", 1, [this] { WMVerifyUpdate(false); }, false),
      m_tmrProgress(
          "TNewUpdateManager.m_tmrProgress", 100, [this] { DownloadDocData(); }, false) {
  LogUpdater("TBaseUpdateManager.GetRunningVersionInfo : " + GetProgramVersion());
  LogUpdater("TNewUpdateManager.Create: KestroVersion=" + GetProgramVersion() +
             " UpdateType=" + std::string(KestroVersionTypeToText(m_putUpdateType)));
}

// The callbacks of both requests hold a bare this, so neither request may outlive the object.
TNewUpdateManager::~TNewUpdateManager() {
  LogUpdater("TNewUpdateManager.Destroy");
  platform::CancelHttps(m_Check);
  platform::CancelHttps(m_Download);
}

void TNewUpdateManager::ProcessMessage(const platform::Message& message) {
  HandleFilesMessage(this, "TNewUpdateManager.ProcessMessage", message.id, [&] { Dispatch(message); });
}

void TNewUpdateManager::Dispatch(const platform::Message& message) {
  // Only the low byte of lParam counts as the flag: 0x01 means true, 0x100 means false.
  const bool autoUpdate = (message.lParam & 0xFF) != 0;
  switch (message.id) {
    case WM_REFRESH_UPDATE_TYPE:
      m_putUpdateType = static_cast<TKestroVersionType>(message.wParam);
      LogUpdater("TNewUpdateManager.WMRefreshUpdateType: UpdateType=" +
                 std::string(KestroVersionTypeToText(m_putUpdateType)));
      return WMVerifyUpdate(autoUpdate);
    case WM_VERIFY_UPDATE:
      return WMVerifyUpdate(autoUpdate);
    case WM_REQUEST_UPDATE_NEWS:
      // Passed as a copy, so the list stays here for further requests. It is that of the last
      // version offered, since a later check without an offer doesn't clear it.
      return TellWindow(WM_REQUEST_UPDATE_NEWS_RETURN, m_lstFeatures);
    case WM_DOWNLOAD_UPDATE:
      return WMDownloadUpdate();
    case WM_INSTALL_UPDATE:
      return WMInstallUpdate();
    case WM_ABORT_UPDATE:
      return WMAbortUpdate();
    default:
      return;
  }
}

// Checks

void TNewUpdateManager::WMVerifyUpdate(bool bAutoUpdate) {
  // Stopping the timer makes each retry a single shot, and lets a new request take the place of a
  // retry that is still waiting.
  m_tmrRetry.SetEnabled(false);
  platform::CancelHttps(m_Check);
  // The count is 0 only at the start of a series, so the window hears of one check and not of its
  // retries.
  if (m_nRetriesVerify == 0) SafePostMessage(g_MainWindowHandle, WM_WILL_VERIFY_UPDATE, 4);
  LogUpdater(
      "TNewUpdateManager.WMVerifyUpdate UpdateType=" + std::string(KestroVersionTypeToText(m_putUpdateType)) +
      " AutoUpdate=" + BoolToText(bAutoUpdate) + " EarlyAccess=" + BoolToText(g_bEarlyAccessUser) +
      " Developer=" + BoolToText(IsDeveloper()));
  const std::string url =
      m_strBase + KestroVersionPath({.strEdition = RegistryPaths().strProductName,
                                     .strRunningVersion = GetProgramVersion(),
                                     .Running = g_RunningVersionType,
                                     .Wanted = m_putUpdateType,
                                     .bDevelopment = g_bEarlyAccessUser || IsDeveloper()});
  m_Check = platform::StartHttps(
      {.url = url, .proxy = UpdateProxy(url)},
      [=, this](const platform::HttpsAnswer& answer) { OnVersionDone(answer, url, bAutoUpdate); });
}

void TNewUpdateManager::OnVersionDone(const platform::HttpsAnswer& answer, const std::string& strUrl,
                                      bool bAutoUpdate) {
  const std::string address = " URL=\"" + strUrl + "\"", code = std::to_string(answer.errorCode);
  std::string error = answer.error;
  std::optional<TKestroVersion> version;
  if (answer.status == 200 && error.empty()) {
    // An answer that can't be parsed counts as a failed check: the exception's text lands in
    // error, version stays empty, and the branch below handles it like a network failure.
    platform::Guard([&] { version = ParseKestroVersion(answer.body); },
                    [&] { error = CurrentExceptionText(); });
  }
  if (!version) {
    SendStatistic(TStatisticType::stUpdateHttpFail, answer.isUntrusted ? "CertError" : "UnknownError", code);
    return VersionFailed(
        (error.empty() ? "StatusCode=" + std::to_string(answer.status) + " ResponseText=" + answer.reason
                       : "Exception=\"" + error + "\" LastErrorCode=" + code) +
        address);
  }
  LogUpdater("TNewUpdateManager.WMVerifyUpdate " + version->ToString() + address);
  CountConnection("WMVerifyUpdate", true);
  // The next check begins a new series, with all its attempts and its own announcement to the
  // window.
  m_nRetriesVerify = 0;
  // An automatic check treats the version like one that fixes a bug, which makes ProcessUpdateInfo
  // call it necessary unless the running program is a development version.
  version->bBugVersion = version->bBugVersion || bAutoUpdate;
  ProcessUpdateInfo(std::move(version));
}

// Plans the next attempt or gives up. With the base 10 the waits are 10, 100, 1000 and 10000 ms;
// the fifth failure resets the count and reports uqError to the window.
void TNewUpdateManager::VersionFailed(const std::string& strError) {
  LogError("TNewUpdateManager.WMVerifyUpdate : Conectado a " + SecondsSinceLastConnection() + " segundos. " +
           strError);
  CountConnection("WMVerifyUpdate", false);
  if (++m_nRetriesVerify == kMaxChecks) {
    m_nRetriesVerify = 0;
    LogError("TNewUpdateManager.WMVerifyUpdate : Limite de tentativas atingido. strError=" + strError);
    return ProcessUpdateInfo(std::nullopt);
  }
  // The result must fit in 32 bits at the fourth failure, which limits the base to 255: 256 to the
  // fourth power is already 2^32.
  const auto wait = static_cast<uint32_t>(std::pow(m_nWaitBase, m_nRetriesVerify));
  LogError(
      Format("TNewUpdateManager.WMVerifyUpdate: [Failed] | Attempt=%d MaxAttempts=%d Wait=%d Error=\"%s\"",
             m_nRetriesVerify, kMaxChecks, wait, strError));
  m_tmrRetry.SetInterval(wait);
  m_tmrRetry.SetEnabled(true);
}

// Turns the outcome of a check into m_UpdateResult and m_UpdateStatus and tells the window. No
// version means that the check failed for good.
void TNewUpdateManager::ProcessUpdateInfo(std::optional<TKestroVersion> version) {
  using enum TUpdateQueryResult;
  using enum TUpdateStatus;
  UpdateInfoRec info{.strNewVersion = GetProgramVersion()};
  // Cleared first, so that after a failed check, or one that found nothing newer, a request to
  // download meets an empty list and is refused.
  m_lstFilesTemp.clear();
  if (!version) {
    m_UpdateResult = uqError;
  } else if (version->bIsLatest) {
    m_UpdateResult = uqNotAvailable;
  } else {
    const bool isNecessary = version->bBugVersion && !IsDevelopmentVersion(GetProgramVersion());
    m_UpdateResult = isNecessary ? uqNecessary : uqAvailable;
    info.strNewVersion = version->Version.ToString();
    m_lstFeatures = std::move(version->lstChanges);
    if (m_lstFeatures.empty()) m_lstFeatures = {UserText("StandardMessage")};
    m_lstFilesTemp = std::move(version->lstFiles);
  }
  // Relies on the order of the status codes. During a download, after one that succeeded and after
  // an installation the status is at most usDownloading, and a check must not overwrite it; from
  // usAvailable on it may.
  if (m_UpdateStatus > usDownloading) {
    m_UpdateStatus = m_UpdateResult == uqAvailable   ? usAvailable
                     : m_UpdateResult == uqNecessary ? usVerifying
                                                     : usUnknown;
  }
  m_strNewVersion = info.strNewVersion;
  info.UpdateResult = m_UpdateResult;
  info.UpdateStatus = m_UpdateStatus;
  // The lists of version were moved out above, but this field is still intact.
  if (version) info.strLastVideo = version->strVideo;
  LogUpdater("TNewUpdateManager.WMProcessUpdateInfo : UpdateResult = " +
             std::string(UpdateQueryResultToText(m_UpdateResult)) +
             ". UpdateStatus = " + CodeToName(m_UpdateStatus));
  TellWindow(WM_VERIFY_UPDATE_RETURN, std::move(info));
}

// Relies on the order of the enum: uqNecessary, uqAvailable and uqRollback come before the results
// that offer nothing.
bool TNewUpdateManager::IsOffered() const { return m_UpdateResult <= TUpdateQueryResult::uqRollback; }

// Downloads

std::string TNewUpdateManager::ArchivePath(const TKestroVersionFile& file) const {
  // strFile may contain folders: "a/b.dll" is staged as update/a/b.dll.zip and later unpacked into
  // update/a/.
  return m_strPath + file.strFile + ".zip";
}

void TNewUpdateManager::WMDownloadUpdate() {
  // Cancelled before the folder is emptied, so that an earlier download doesn't go on writing into
  // it. m_bIsWhole stays false until the new set is complete, which bars an installation in
  // between.
  platform::CancelHttps(m_Download);
  MakeEmptyFolder(m_strPath);
  m_lstStaged.clear();
  m_bIsWhole = false;
  if (m_lstFilesTemp.empty()) {
    LogError("TNewUpdateManager.WMDownloadUpdate : Recebeu uma lista de arquivos vazia do servidor.");
    return TellWindow(WM_DOWNLOAD_UPDATE_RETURN, std::string("Erro no download."));
  }
  FilterDownloadList();
  if (m_nDownloadSize > kMostDownloaded) {
    LogError("TNewUpdateManager.WMDownloadUpdate : Size=" + std::to_string(m_nDownloadSize));
    return TellWindow(WM_DOWNLOAD_UPDATE_RETURN, std::string("Erro no download."));
  }
  // When the library's folder already holds each file with the right digest, there is nothing to
  // fetch. The download counts as complete at once, and an installation may follow.
  m_bIsWhole = m_lstFiles.empty();
  if (m_bIsWhole) return TellWindow(WM_DOWNLOAD_UPDATE_RETURN, std::string(), 1);
  LogUpdater("TNewUpdateManager.DownloadUpdate : UpdateResult=" +
             std::string(UpdateQueryResultToText(m_UpdateResult)));
  m_UpdateStatus = TUpdateStatus::usDownloading;
  m_nRetriesDownload = 0;
  SendStatistic(TStatisticType::stUpdateNewStart, GetProgramVersion(), m_strNewVersion);
  // Must come before DownloadNextFile, which can fail at once and call EndDownload; that disables
  // the timer, and enabling it afterwards would leave it running. WMAbortUpdate also takes the
  // enabled timer as the sign of a running download.
  m_tmrProgress.SetEnabled(true);
  DownloadNextFile();
}

void TNewUpdateManager::FilterDownloadList() {
  // Works on a copy, so the full list of the offered version remains and a second request can
  // filter it afresh.
  m_lstFiles = m_lstFilesTemp;
  std::erase_if(m_lstFiles, [](const TKestroVersionFile& file) {
    return file.bInstall || SameText(file.strMD5, kEmptyFileMD5) ||
           HasDigest(GetModuleFolder() + file.strFile, file.strMD5);
  });
  m_nTotalDownloaded = m_nDownloadSize = 0;
  // The sum of what is left after the filter. Of three files with 100, 200 and 300 bytes, where
  // the second is unchanged, 400 remain. WMDownloadUpdate holds it against the limit and
  // DownloadDocData divides by it.
  for (const TKestroVersionFile& file : m_lstFiles) m_nDownloadSize += file.nFileSize;
  LogUpdater(
      Format("TNewUpdateManager.FilterDownloadList : Updater will download %d files from the list "
             "(unfiltered = %d items)",
             m_lstFiles.size(), m_lstFilesTemp.size()));
}

// Requests the last entry of m_lstFiles, which must not be empty. The entry stays in the list
// until DownloadFileDone has accepted it, so calling this again repeats the same file.
void TNewUpdateManager::DownloadNextFile() {
  const TKestroVersionFile& file = m_lstFiles.back();
  const std::string url = m_strBase + "/files/" + file.strMD5, path = ArchivePath(file);
  const bool canWrite = platform::CreateFolders(fs::path(path).parent_path().string()) &&
                        platform::Guard([&] { platform::File(path, platform::File::Access::Write); }, [] {});
  if (!canWrite) {
    LogError("TNewUpdateManager.DownloadNextFile: Erro de permissão ao escrever arquivo=" + path);
    return EndDownload("Erro ao escrever arquivo. Acesso negado.");
  }
  m_Download =
      platform::StartHttps({.url = url, .file = path, .largest = file.nFileSize, .proxy = UpdateProxy(url)},
                           [this](const platform::HttpsAnswer& answer) { DownloadFileDone(answer); });
}

void TNewUpdateManager::DownloadFileDone(const platform::HttpsAnswer& answer) {
  const TKestroVersionFile file = m_lstFiles.back();
  // nFileSize is the size of the archive as transferred, whereas strMD5 belongs to the unpacked
  // file. Therefore just the length is compared here, and the digest waits for InstallUpdate.
  if (answer.Good() && answer.announced == file.nFileSize && answer.received == file.nFileSize) {
    LogUpdater("TNewUpdateManager.DownloadFileDone : Baixou o arquivo " + file.strFile +
               ". Md5=" + file.strMD5 + ". Filesize=" + std::to_string(file.nFileSize));
    SendStatistic(TStatisticType::stFileDownloadSuccess, file.strFile, file.strMD5,
                  std::to_string(file.nFileSize));
    // The retries are counted per file, so trouble with one doesn't use up those of the next.
    m_nRetriesDownload = 0;
    m_nTotalDownloaded += answer.received;
    m_lstStaged.push_back(file);
    m_lstFiles.pop_back();
    return m_lstFiles.empty() ? FinishDownload("") : DownloadNextFile();
  }
  LogUpdater(
      Format("TNewUpdateManager.DownloadFileDone : Falha ao baixar o arquivo Filename=\"%s\" MD5=%s "
             "Filesize=%d HttpStatusCode=%d HttpContentLen=%d HttpRcvdCount=%d",
             file.strFile, file.strMD5, file.nFileSize, answer.status, answer.announced, answer.received));
  // The remains must go before a retry, also because DownloadDocData counts the size of this
  // archive as progress.
  platform::DeleteFile(ArchivePath(file));
  SendStatistic(TStatisticType::stFileDownloadFail, file.strFile, file.strMD5, std::to_string(answer.status));
  CountConnection("DownloadFileDone", false);
  // The count is compared before it is raised: the first two failures, at 0 and 1, repeat the file
  // without a wait, and the third, at 2, ends the whole download.
  if (m_nRetriesDownload++ < kMaxRetriesDownload) return DownloadNextFile();
  FinishDownload(UserText("ConnError") + " Reason: " + std::to_string(answer.status) + " " + answer.reason);
}

// Nobody has given the download up: the next start tells whether the new version runs.
void TNewUpdateManager::FinishDownload(const std::string& strError) {
  const std::string& key = RegistryPaths().strBaseKey;
  // Written after a failed download as well as a complete one. An abort by the user and a folder
  // that can't be written go straight to EndDownload and leave both values as they were.
  RegWriteStringPath(key, "UpdateVersion", GetProgramVersion());
  RegWriteStringPath(key, "NewUpdateVersion", m_strNewVersion);
  if (!strError.empty()) ReportOutcome(this, "TNewUpdateManager.DownloadFileDone : " + strError);
  EndDownload(strError);
}

// The common end of a download, with an empty text for success. Success leaves the status at
// usDownloading until the installation sets it. Failure empties the staging folder, and with
// m_bIsWhole false the entries left in m_lstStaged can't be installed.
void TNewUpdateManager::EndDownload(const std::string& strError) {
  m_tmrProgress.SetEnabled(false);
  m_bIsWhole = strError.empty();
  if (strError.empty()) {
    LogUpdater("TNewUpdateManager.DownloadFileDone : Success");
  } else {
    m_UpdateStatus = TUpdateStatus::usError;
    MakeEmptyFolder(m_strPath);
    LogError("TNewUpdateManager.DownloadFileDone : " + strError);
  }
  TellWindow(WM_DOWNLOAD_UPDATE_RETURN, strError, strError.empty());
}

void TNewUpdateManager::DownloadDocData() const {
  if (m_lstFiles.empty()) return;
  // Avoids a division by zero when the server gave sizes of 0; the message then carries no
  // numbers.
  if (m_nDownloadSize == 0) return SafePostMessage(g_MainWindowHandle, WM_DOWNLOAD_PROGRESS_RETURN);
  constexpr double kShareOfDownload = 70;  // percent; the installation has the rest
  // Finished archives plus what the current one has on disk so far, or 0 while it doesn't exist.
  // With 300 bytes finished, 200 on disk and 1000 in total, the window gets 500 bytes and 35
  // percent.
  const int64_t bytes = m_nTotalDownloaded + platform::FileSize(ArchivePath(m_lstFiles.back())).value_or(0);
  const double progress =
      kShareOfDownload * static_cast<double>(bytes) / static_cast<double>(m_nDownloadSize);
  SafePostMessage(g_MainWindowHandle, WM_DOWNLOAD_PROGRESS_RETURN, bytes, std::llrint(progress));
}

void TNewUpdateManager::WMAbortUpdate() {
  LogUpdater("TNewUpdateManager.WMAbortUpdate : Update abortado pelo usuário");
  platform::CancelHttps(m_Download);
  const bool isDownloading = m_tmrProgress.Enabled();
  // Needed only while files are being fetched. After a complete download the staged files and
  // m_bIsWhole stay, so they can still be installed.
  if (isDownloading) EndDownload(UserText("UpdateCanceled"));
  m_nRetriesVerify = 0;
  // Has to follow EndDownload, which sets usError: an aborted update is still on offer.
  m_UpdateStatus = TUpdateStatus::usAvailable;
  SendStatistic(TStatisticType::stUpdateAborted, GetProgramVersion());
}

// Installation

void TNewUpdateManager::WMInstallUpdate() {
  // Assumes failure: the text is replaced only when InstallUpdate returns, so it stands both when
  // the conditions aren't met and when an exception ends the call early.
  std::string error = UserText("UpdateUnavailable");
  if (IsOffered() && m_bIsWhole)
    CallReported(this, "TNewUpdateManager.InstallUpdate : ", [&] { error = InstallUpdate(); });
  const bool success = error.empty();
  m_UpdateStatus = success ? TUpdateStatus::usInstalled : TUpdateStatus::usError;
  if (success) {
    LogUpdater("TNewUpdateManager.InstallUpdate");
  } else {
    MakeEmptyFolder(m_strPath);
    ReportOutcome(
        this, "TNewUpdateManager.InstallUpdate : " + std::string(UpdateQueryResultToText(m_UpdateResult)));
  }
  LogUpdater("TNewUpdateManager.InstallUpdate : Install finalizado. Result = " + BoolToText(success) +
             ". UpdateStatus = " + CodeToName(m_UpdateStatus) + " " + error);
  SendStatistic(TStatisticType::stUpdateNewEnd, GetProgramVersion(), m_strNewVersion, BoolToText(success));
  TellWindow(WM_INSTALL_UPDATE_RETURN, error, success);
}

// Unpacks what was downloaded. Every file has to be one that the server named, with the digest that it named.
std::string TNewUpdateManager::InstallUpdate() {
  const auto corrupted = [](const std::string& file) { return Format(UserText("FileCorrupted"), file); };
  // One budget for the unpacked bytes of all archives together. Each call gets what the earlier
  // ones left, so many small archives can't exceed the limit that holds for a single one.
  int64_t left = kMostDownloaded;
  for (const TKestroVersionFile& file : m_lstStaged) {
    const std::string archive = ArchivePath(file);
    if (!platform::FileExists(archive)) continue;  // it was unpacked before
    try {
      left -= ExtractFiles(archive, fs::path(archive).parent_path().string(), left);
    } catch (const TUnpackError& error) {
      LogError("TNewUpdateManager.UnzipFile: Exception=" + std::string(error.what()));
      const std::string details = RecordText(
          " Error=", std::string_view(error.what()), " FileIndex=", error.nIndex, " FileName=\"",
          error.strName, "\" FileSize=", platform::FileSize(m_strPath + error.strName).value_or(-1),
          " ZipFileName=\"", archive, "\" ZipFileSize=", platform::FileSize(archive).value_or(-1));
      LogError("TNewUpdateManager.InstallUpdate : " + details);
      ReportOutcome(this, "TNewUpdateManager.UnzipFile : " + details);
      return corrupted(file.strFile);
    }
    // Lets a repeated installation skip this archive, and keeps it from being taken below for a
    // file that the server didn't name.
    platform::DeleteFile(archive);
  }
  // A pass of its own after the unpacking, since a later archive could overwrite a file that came
  // from an earlier one.
  for (const TKestroVersionFile& file : m_lstStaged) {
    if (!HasDigest(m_strPath + file.strFile, file.strMD5)) return corrupted(file.strFile);
  }
  // The reverse check: an archive may have brought more than its own file. One extra file that
  // isn't in m_lstStaged stops the installation before InstallPatcher touches the library's
  // folder.
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(m_strPath)) {
    const std::string name = entry.path().lexically_relative(m_strPath).string();
    if (!entry.is_directory() && !std::ranges::count(m_lstStaged, name, &TKestroVersionFile::strFile))
      return corrupted(name);
  }
  InstallPatcher();
  return "";
}

// The programs that will put the staged files into their places. They are verified like all others.
void TNewUpdateManager::InstallPatcher() {
  constexpr std::string_view kUpdater = "FileUpd.exe", kPatcher = "patcher.exe";
  const auto isStaged = [this](std::string_view name) {
    // Compares the whole relative name, so a program of the same name in a subfolder doesn't
    // count.
    return std::ranges::count(m_lstStaged, name, &TKestroVersionFile::strFile) > 0;
  };
  const fs::path staging = m_strPath, library = GetModuleFolder();
  // A copy: the new one serves from where it is, until the next download empties that folder. It comes first,
  // since the disk can be full: then neither program is replaced.
  if (isStaged(kPatcher)) {
    platform::WriteWholeFile((library / kPatcher).string(),
                             platform::ReadWholeFile((staging / kPatcher).string()));
  }
  if (isStaged(kUpdater)) {
    fs::rename(staging / kUpdater, library / kUpdater);
    // The file has left the staging folder, so its entry must go too; otherwise a repeated
    // installation would miss it there and report it as corrupted.
    std::erase_if(m_lstStaged, [&](const TKestroVersionFile& file) { return file.strFile == kUpdater; });
  }
}

}  // namespace kestro
