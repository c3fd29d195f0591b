/*
 * Brings TLS up before libcurl; at the end it gives HTTPS two seconds, then the look-ups one.
 */
#include "platform/Network.h"

#include <curl/curl.h>

#include "platform/Https.h"
#include "platform/Resolver.h"
#include "platform/Tls.h"

namespace kestro::platform {

void StartNetwork() {
  StartTls();
  curl_global_init(CURL_GLOBAL_DEFAULT);
}

void StopNetwork() {
  StopHttps(std::chrono::seconds(2));
  WaitForLookups(std::chrono::seconds(1));
}

}  // namespace kestro::platform
