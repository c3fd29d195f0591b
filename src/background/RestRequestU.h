#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/SecurityUtilsU.h"
#include "platform/Https.h"

// What requests to the services for accounts have in common.
namespace kestro {

// With the program's name and the user's proxy.
platform::HttpsRequest RestRequest(std::string url);

// A JSON object of texts, in this order and without blanks at their ends.
using TRestItems = std::vector<std::pair<std::string_view, TSecretText>>;
void SetRestBody(platform::HttpsRequest& request, const TRestItems& items);

}  // namespace kestro
