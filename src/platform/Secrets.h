#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace kestro::platform {

// A password, its digest or a token. Copies share one text, which is wiped when the last of them goes.
// Nothing that logs or formats texts takes it.
class SecretText final {
 public:
  SecretText() = default;
  template <class Text>
  requires std::convertible_to<const Text&, std::string_view> SecretText(const Text& secret)
      : SecretText(std::string_view(secret), 0) {}  // NOLINT

  // For who sends or checks it.
  std::string_view Reveal() const { return m_pText ? std::string_view(*m_pText) : std::string_view(); }
  bool empty() const { return Reveal().empty(); }
  void clear() { m_pText.reset(); }
  friend bool operator==(const SecretText& a, const SecretText& b) { return a.Reveal() == b.Reveal(); }

 private:
  SecretText(std::string_view secret, int);

  std::shared_ptr<const std::string> m_pText;
};

// Overwrites the text, and leaves it empty.
void Wipe(std::string& text);

// Protection of small secrets that are stored in files: readable again only by the same user on this machine.

// Different bytes on each call. Throws when the user's key cannot be read or made.
std::string ProtectSecret(std::string_view secret);
// Nothing when the bytes were altered or protected with another key.
std::optional<std::string> UnprotectSecret(std::string_view protectedBytes);

}  // namespace kestro::platform
