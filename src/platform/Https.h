#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/Proxy.h"

// Requests over HTTPS (and plain HTTP, when the address says so), made in the background.
namespace kestro::platform {

using RequestId = uint64_t;  // never reused; 0 is none

struct HttpsRequest {
  std::string url;
  std::string method = {};              // empty: POST with a body, else GET
  std::optional<SecretText> body = {};  // may hold a password
  std::string contentType = "application/x-www-form-urlencoded";
  std::vector<SecretText> headers = {};  // more lines, such as "Authorization: Bearer ..."
  std::string userAgent = {};            // empty: the library's name and version
  // Not empty: the body of the answer is written there, over what the file held. Without a whole answer of
  // status 200 to 299 no file stays behind.
  std::string file = {};
  int64_t largest = 64 << 20;  // bytes that the body may have, wherever it goes: more end the request
  Proxy proxy = {};
  // For the connection, and then for each silence of the server.
  std::chrono::seconds patience{30};
};

struct HttpsAnswer {
  int status = 0;                    // 0: there was no answer
  std::string reason;                // the words after the status
  std::vector<std::string> headers;  // lines of the answer, "Date: Sun, 06 Nov 1994 08:49:37 GMT"
  std::string body;                  // empty when it went to a file
  int64_t received = 0;              // bytes of the body
  int64_t announced = -1;            // what the server said it would send; -1: it did not say
  std::string error;                 // why there was no answer, or not a whole one; else empty
  int errorCode = 0;                 // libcurl's number of it
  bool isUntrusted = false;          // the server could not prove its name

  bool Good() const { return error.empty() && status >= 200 && status < 300; }
  // What the header says, in whatever case its name is written; nothing when there is none.
  std::optional<std::string_view> Header(std::string_view name) const;
};

// For a part of an address, or a value in one: all but letters, digits and "-._~" as "%E3".
std::string PercentEncode(std::string_view text);
// A date as headers write it, in seconds since 1 January 1970 UTC.
std::optional<int64_t> SecondsOfHttpDate(const std::string& date);

// `done` runs on the calling thread's loop (for a host thread: on the home thread's), or never when that
// thread is gone; the request is made all the same. The server has to prove its name as with every
// connection.
RequestId StartHttps(HttpsRequest request, std::function<void(const HttpsAnswer&)> done);
// Gives the request up. After this call, on the thread that asked, `done` does not run any more.
void CancelHttps(RequestId request);

// Gives the running requests so much time, then ends them and the thread behind them.
void StopHttps(std::chrono::milliseconds limit);

}  // namespace kestro::platform
