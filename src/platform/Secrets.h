#pragma once

#include <optional>
#include <string>
#include <string_view>

// Protection of small secrets that are stored in files: readable again only by the same user on this machine.
namespace kestro::platform {

// Different bytes on each call. Throws when the user's key cannot be read or made.
std::string ProtectSecret(std::string_view secret);
// Nothing when the bytes were altered or protected with another key.
std::optional<std::string> UnprotectSecret(std::string_view protectedBytes);

}  // namespace kestro::platform
