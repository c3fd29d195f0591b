#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// What a chat window shows of a message: its text without markup, and what lies on which characters of it.
// Positions count UTF-16 units; the last one is included.
namespace kestro {

enum class TMarkupType : uint8_t { Star, Underscore, Tilde, Backquote };  // by the delimiter

struct TMarkupInfo {
  uint32_t nStartPosition = 0, nEndPosition = 0;
  TMarkupType mtType{};

  bool operator==(const TMarkupInfo&) const = default;
};

struct TMessageURL {
  std::string strURL;  // to open
  uint32_t nStartPosition = 0, nEndPosition = 0;
  std::string strScheme, strDomain;
  bool bIsHyperlink = false;  // written as a title with the address behind it
};

// Why a word is no address.
enum class TInvalidURLReason : uint8_t {
  Scheme = 1,    // is not accepted, or the word is a malformed mention
  NoScheme = 2,  // or one that begins with a digit
  Empty = 4,
  Unknown = 8,
  Blocked = 32,
  Local = 64,  // an IP address or this computer
  Valid = 128,
};
using TInvalidURLReasons = std::set<TInvalidURLReason>;

struct TParsedMessage {
  std::string strText;
  std::vector<TMarkupInfo> arMarkup;
  std::vector<TMessageURL> arURL;
  TInvalidURLReasons iurReasons;
};

// Full names by user id.
using TMentionedUsers = std::unordered_map<int64_t, std::string>;

struct TZarelUtils {
  // Writes the full names of users into links such as "[name](kestro:user:42)".
  static std::string AddFullNameToMention(std::string_view text, const TMentionedUsers& names);
  static TParsedMessage ParseMessageText(std::string_view text);
  // Takes out the mentions that are no links.
  static void RemoveMentionLinks(TParsedMessage& message);

  struct TClassifiedURL {
    TInvalidURLReason Reason = TInvalidURLReason::Unknown;
    std::string strScheme, strHost, strURL;
  };
  static TClassifiedURL ClassifyURL(std::string_view word);
};

}  // namespace kestro
