#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/Secrets.h"

namespace kestro {

using TSecretText = platform::SecretText;

// For secrets kept in the settings, such as the proxy's password: bytes that only this user can turn back
// into the text. An empty text gives no bytes and the other way round. Nothing on failure; never throws.
std::optional<std::string> ProtectText(std::string_view text);
std::optional<std::string> UnprotectText(std::string_view protectedBytes);

// The servers take this digest in place of the password: it is as secret as the password itself.
TSecretText HashPasswordSHA1Hex(std::string_view password);

}  // namespace kestro
