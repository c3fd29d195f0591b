#include "background/RestRequestU.h"

#include "core/Format.h"
#include "core/ProxyUtilsU.h"
#include "core/Text.h"

namespace kestro {
namespace {

void AppendJsonText(std::string& json, std::string_view text) {
  constexpr std::string_view kEscaped = "\b\t\n\r\"/\\", kLetters = "btnr\"/\\";
  json += '"';
  for (const char character : Trim(text)) {
    if (const size_t index = kEscaped.find(character); index != kEscaped.npos) {
      json.append({'\\', kLetters[index]});
    } else if (static_cast<unsigned char>(character) < ' ') {
      json += Format("\\u%.4x", static_cast<int32_t>(character));
    } else {
      json += character;
    }
  }
  json += '"';
}

}  // namespace

platform::HttpsRequest RestRequest(std::string url) {
  platform::Proxy proxy = ReadHttpProxySettings(HostOfUrl(url));
  return {.url = std::move(url), .userAgent = "Brevanti/2024 (kestro/5)", .proxy = std::move(proxy)};
}

void SetRestBody(platform::HttpsRequest& request, const TRestItems& items) {
  size_t most = 2;
  for (const auto& [name, value] : items) most += name.size() + 6 * value.Reveal().size() + 6;
  std::string json;
  json.reserve(most);  // it never moves, and so leaves no copy behind
  json += '{';
  for (const auto& [name, value] : items) {
    if (json.size() > 1) json += ',';
    AppendJsonText(json, name);
    json += ':';
    AppendJsonText(json, value.Reveal());
  }
  json += '}';
  request.body = json;
  request.contentType = "application/json; charset=UTF-8";
  platform::Wipe(json);
}

}  // namespace kestro
