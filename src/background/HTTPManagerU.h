#pragma once

#include <memory>

#include "background/FileRecords.h"
#include "platform/Https.h"
#include "platform/Thread.h"

namespace kestro {

// Downloads files, one at a time, and tells g_MainWindowHandle of it. Lives on the files thread.
//
// WM_DOWNLOAD_HTTP_PROGRESS comes at the start with 0 and at the end with 100, and then
// WM_DOWNLOAD_HTTP_FILE_RETURN with 1, or with 0 for a failure, after which there is no file. Each brings the
// request. What is asked for during a download fails at once.
class THTTPManager final {
 public:
  THTTPManager() = default;
  ~THTTPManager();
  THTTPManager(const THTTPManager&) = delete;
  THTTPManager& operator=(const THTTPManager&) = delete;

  void ProcessMessage(platform::Message& message);  // WM_DOWNLOAD_HTTP_FILE
  void DownloadHTTPFile(TFileDownloadRequest request);

 private:
  void OnRequestDone(const TFileDownloadRequest& request, const platform::HttpsAnswer& answer);

  platform::RequestId m_Running = 0;
};

}  // namespace kestro
