#include "net/TokenUtilsU.h"

#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

#include "core/Text.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {
std::optional<std::string> Base64UrlDecode(std::string_view text) {
  while (text.ends_with('=')) text.remove_suffix(1);
  std::string bytes;
  uint32_t bits = 0;
  int count = 0;
  for (const char character : text) {
    constexpr std::string_view kAlphabet =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_+/";
    size_t value = kAlphabet.find(character);
    if (value == kAlphabet.npos) return std::nullopt;
    if (value >= 64) value -= 2;
    bits = bits << 6 | static_cast<uint32_t>(value);
    count += 6;
    if (count < 8) continue;
    count -= 8;
    bytes += static_cast<char>(bits >> count & 0xFF);
  }
  return bytes;
}

namespace {

nlohmann::json DecodeJWTPart(std::string_view token, size_t index) {
  const std::vector<std::string> parts = SplitText(token, '.');
  const auto text = index < parts.size() ? Base64UrlDecode(parts[index]) : std::nullopt;
  if (!text) return nullptr;
  nlohmann::json value = nlohmann::json::parse(*text, nullptr, false);
  // Not copied: a copy of what strangers nest without end would overflow the stack.
  return value.is_object() ? std::move(value) : nullptr;
}

}  // namespace

bool IsValidJWT(std::string_view token) {
  const nlohmann::json header = DecodeJWTPart(token, 0), payload = DecodeJWTPart(token, 1);
  if (header.is_null() || payload.is_null()) return false;
  const auto type = header.find("typ"), expiry = payload.find("exp");
  return type != header.end() && *type == "JWT" && expiry != payload.end() && expiry->is_number_integer() &&
         (expiry->is_number_unsigned() || expiry->get<int64_t>() >= 0);
}

void NotifyRotAuthSubscribers(TSender sender, TListSubscriber<IRotAuthNotifiable>& subscribers,
                              int32_t result, std::string_view password) {
  const auto report = [&](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        sender, "TRoteamentoManager.NotifyAuthResult : nIndex=" + std::to_string(failed.nIndex) +
                    " Class=" + std::string(failed.strName) + " ERROR=" + std::string(failed.strError));
  };
  subscribers.Notify({.strWhere = "TRoteamentoManager.NotifyAuthResult : ",
                      .Order = TNotifyOrder::FirstToLast,
                      .evFailed = report},
                     [&](IRotAuthNotifiable& subscriber) { subscriber.AuthResult(result, password); });
}

}  // namespace kestro
