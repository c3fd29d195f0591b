#include "api/EmbeddedDllsU.h"

#include <openssl/ssl.h>

#include "logging/StatisticWriterU.h"

namespace kestro {

bool ExtractEmbeddedDlls() {
  // A host may exit while our threads still use TLS, so nothing of it is cleaned up at exit. Only the first
  // call of OpenSSL in a process can say so; the others do nothing.
  if (OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr) != 1) return false;
  InitializeStatisticWriter();
  return true;
}

}  // namespace kestro
