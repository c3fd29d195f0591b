/*
 * Checks that an exception's message reaches both the registered callback and the stored last
 * error, and that a callback's own exception goes no further.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "api/ApiErrorU.h"
#include "records/KestroAPIPersistent.h"

namespace kestro {
namespace {

// At namespace scope because the callback lambda captures nothing.
std::u16string g_Received;

TEST(ApiError, HostReceivesTheMessageOfAFailedExport) {
  const std::runtime_error error("Preço inválido");
  HandleApiException("ConnectorLibraryU.SendOrder", error);  // nobody listens yet

  g_ErrorCallback = [](const char16_t* message) KCALL { g_Received = message; };
  HandleApiException("ConnectorLibraryU.SendOrder", error);
  // In UTF-8 "ç" takes two bytes, here one char16_t, so widening byte by byte would fail.
  EXPECT_EQ(g_Received, u"Preço inválido");
  EXPECT_EQ(TKestroAPIPersistent::LastError(), "Preço inválido");
  EXPECT_EQ(TKestroAPIPersistent::LastRoutingError(), "");
}

TEST(ApiError, KeepsTheExceptionOfACallbackInside) {
  g_ErrorCallback = [](const char16_t*) KCALL { throw std::runtime_error("host"); };
  EXPECT_NO_THROW(InvokeErrorCallback("failed"));
}

}  // namespace
}  // namespace kestro
