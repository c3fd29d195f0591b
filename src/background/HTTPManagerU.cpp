#include "background/HTTPManagerU.h"

#include "core/MessageUtilsU.h"
#include "core/ProxyUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

void Tell(uint32_t message, const TFileDownloadRequest& request, int64_t wParam) {
  SafePostMessage(g_MainWindowHandle, message, std::make_unique<TFileDownloadRequest>(request), wParam);
}

}  // namespace

THTTPManager::~THTTPManager() {
  if (m_Running != 0) platform::CancelHttps(m_Running);
}

void THTTPManager::ProcessMessage(platform::Message& message) {
  constexpr int64_t kSlow = 30'000'000;  // ns
  CallTimed([&] { return "THTTPManager.ProcessMessage(" + std::to_string(message.id) + "): "; }, kSlow,
            PerformanceLogType::pltKestro,
            [&] {
              if (const auto request = message.Take<TFileDownloadRequest>()) DownloadHTTPFile(*request);
            });
}

void THTTPManager::DownloadHTTPFile(TFileDownloadRequest request) {
  if (m_Running != 0) return Tell(WM_DOWNLOAD_HTTP_FILE_RETURN, request, 0);
  Tell(WM_DOWNLOAD_HTTP_PROGRESS, request, 0);
  m_Running = platform::StartHttps(
      {.url = request.strLink,
       .file = request.strFile,
       .largest = kMostDownloaded,
       .proxy = ReadHttpProxySettings(HostOfUrl(request.strLink))},
      [this, request](const platform::HttpsAnswer& answer) { OnRequestDone(request, answer); });
}

void THTTPManager::OnRequestDone(const TFileDownloadRequest& request, const platform::HttpsAnswer& answer) {
  m_Running = 0;
  // Without an announced size nobody knows whether the file is whole.
  const bool success = answer.Good() && answer.received == answer.announced;
  if (!answer.error.empty()) LogError("THTTPManager.DownloadFile :" + answer.error);
  if (!success) platform::DeleteFile(request.strFile);
  Tell(WM_DOWNLOAD_HTTP_PROGRESS, request, 100);
  Tell(WM_DOWNLOAD_HTTP_FILE_RETURN, request, success);
}

}  // namespace kestro
