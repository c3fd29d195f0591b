#include "core/SecurityUtilsU.h"

#include <fmt/format.h>

#include <exception>

#include "core/BrevantiComponentsExceptionU.h"
#include "platform/Digest.h"

namespace kestro {

std::optional<std::string> ProtectText(std::string_view text) {
  if (text.empty()) return "";
  try {
    return platform::ProtectSecret(text);
  } catch (const std::exception& error) {
    ReportComponentException(nullptr, std::string("SecurityUtilsU.ProtectData: ") + error.what());
    return std::nullopt;
  }
}

std::optional<std::string> UnprotectText(std::string_view protectedBytes) {
  if (protectedBytes.empty()) return "";
  try {
    return platform::UnprotectSecret(protectedBytes);
  } catch (const std::exception& error) {
    ReportComponentException(nullptr, std::string("SecurityUtilsU.UnprotectData: ") + error.what());
    return std::nullopt;
  }
}

TSecretText HashPasswordSHA1Hex(std::string_view password) {
  platform::Digest sha1(platform::Digest::Kind::SHA1);
  sha1.Update(password);
  const auto digest = sha1.Final();
  return fmt::format("{:02X}", fmt::join(digest.begin(), digest.begin() + 20, ""));
}

}  // namespace kestro
