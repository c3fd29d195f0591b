#include "platform/Network.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include "platform/Https.h"
#include "platform/Resolver.h"

namespace kestro::platform {

void StartNetwork() {
  // The TLS library must not clean up at the process's exit: a host may exit while our threads still use it.
  // That takes effect only in the very first call, so it comes before anything else here does one.
  OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
  curl_global_init(CURL_GLOBAL_DEFAULT);
}

void StopNetwork() {
  StopHttps(std::chrono::seconds(2));
  WaitForLookups(std::chrono::seconds(1));
}

}  // namespace kestro::platform
