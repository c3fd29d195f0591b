#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/BrevantiComponentsExceptionU.h"
#include "logging/ListSubscriberU.h"
#include "net/NetInterfaces.h"

namespace kestro {

// Reads Base64 in either alphabet, with or without "=" at the end. Nothing for any other text.
std::optional<std::string> Base64UrlDecode(std::string_view text);

// Whether the text has the form of a JSON Web Token. An expired one has.
bool IsValidJWT(std::string_view token);

// Tells every subscriber that a routing password was checked; one that throws is dropped.
void NotifyRotAuthSubscribers(TSender sender, TListSubscriber<IRotAuthNotifiable>& subscribers,
                              int32_t result, std::string_view password);

}  // namespace kestro
