/*
 * Turns the markup of a chat message into plain text with ranges, and judges which words are
 * addresses. ParseMessageText works in a fixed order: links with a title shrink to that title, the
 * words of the result are classified, and TMarkupReader then takes out delimiters and escapes. A
 * step that changes the text also moves the positions gathered so far in the shared
 * TParsedMessage. RemoveMentionLinks does the same to a message already parsed. Positions count
 * UTF-16 units, so text is converted on its way in and out.
 */
#include "community/ZarelUtilsU.h"

// Has to stand before the include, which by it maps names such as pcre2_match to the functions for
// 16-bit units.
#define PCRE2_CODE_UNIT_WIDTH 16
#include <pcre2.h>

#include <algorithm>
#include <optional>
#include <ranges>

#include "core/Resources.h"
#include "core/Text.h"

namespace kestro {
namespace {

using std::u16string_view;

struct TMatch {
  struct TGroup {
    size_t nStart = 0, nLength = 0;
  };
  std::vector<TGroup> arGroups;  // the first is the whole match

  size_t Start() const { return arGroups[0].nStart; }
  size_t Length() const { return arGroups[0].nLength; }
  // A group that took no part in the match has start and length 0 and gives an empty view.
  u16string_view Group(u16string_view text, size_t group) const {
    return text.substr(arGroups[group].nStart, arGroups[group].nLength);
  }
};

// A pattern over UTF-16 text, which may hold lone surrogates.
class TPattern {
 public:
  explicit TPattern(u16string_view pattern, uint32_t options = 0) {
    int error = 0;
    PCRE2_SIZE position = 0;
    m_Code =
        pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern.data()), pattern.size(),
                      options | PCRE2_UTF | PCRE2_UCP | PCRE2_MATCH_INVALID_UTF, &error, &position, nullptr);
  }
  TPattern(const TPattern&) = delete;
  TPattern& operator=(const TPattern&) = delete;

  std::optional<TMatch> Find(u16string_view text, size_t from = 0) const {
    pcre2_match_data* const data = pcre2_match_data_create_from_pattern(m_Code, nullptr);
    const int count =
        pcre2_match(m_Code, reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), from, 0, data, nullptr);
    std::optional<TMatch> match;
    if (count > 0) {
      // Sized for all groups of the pattern, because count ends at the last group that matched and
      // a higher index must still be valid.
      match.emplace().arGroups.resize(pcre2_get_ovector_count(data));
      const PCRE2_SIZE* const ends = pcre2_get_ovector_pointer(data);
      for (size_t group = 0; group < static_cast<size_t>(count); ++group) {
        if (ends[group * 2] == PCRE2_UNSET) continue;
        match->arGroups[group] = {ends[group * 2], ends[group * 2 + 1] - ends[group * 2]};
      }
    }
    pcre2_match_data_free(data);
    return match;
  }
  bool Matches(u16string_view text) const { return Find(text).has_value(); }
  std::vector<TMatch> FindAll(u16string_view text) const {
    std::vector<TMatch> matches;
    std::optional<TMatch> match = Find(text);
    while (match) {
      // An empty match still moves on by one, or the loop would find it forever.
      const size_t end = match->Start() + std::max<size_t>(match->Length(), 1);
      matches.push_back(std::move(*match));
      match = end <= text.size() ? Find(text, end) : std::nullopt;
    }
    return matches;
  }

 private:
  pcre2_code* m_Code;  // lives as long as the library
};

// Its brackets capture, so it takes a group number wherever it is used: in NamedMention 1 is the
// name, 2 the address, 3 the scheme and 4 the user id.
#define USER_SCHEMES u"(tallowmere|kestro|tarnvel|algo|mention)"

// Made at the first use and never freed.
struct TPatterns {
  TPattern NamedMention{u"\\[(?<!\\\\)([^[\\]]*?)\\]\\((" USER_SCHEMES u":user:(\\d+))\\)"};
  TPattern Hyperlink{u"\\[([^\\]]+)\\]\\(([^\\\\\\)]+)(?<!\\\\)\\)"};
  TPattern Digit{u"^\\d"};
  TPattern IPAddress{u"\\d{1,3}\\.\\d{1,3}\\.\\d{1,3}\\.\\d{1,3}"};
  TPattern File{u"^file:[^ ]+$", PCRE2_CASELESS};
  // For PCRE2 a combining mark, in which labels of several scripts end, is no part of a word. Those of emojis
  // end no address.
  TPattern Domain{
      u"\\b([^\\/]+[^.]\\.([^\\/?]+))(.+)?(?:\\b|(?<=[^\\P{M}\\x{20E3}\\x{FE0E}\\x{FE0F}])(?!\\w))"};
  TPattern EscapedLink{u"\\\\\\[[^\\]]+\\]\\\\\\([^)]+\\)"};
  TPattern UserScheme{u"^" USER_SCHEMES u"$"};
  TPattern Mention{USER_SCHEMES u":user"};
  TPattern GoodMention{u"(?<!:)" USER_SCHEMES u":user\\b:\\d+"};
  TPattern MentionLink{u"(\\[(?<!\\\\)([^[\\]]*?)\\])?\\(" USER_SCHEMES u":user:.*?\\)"};
  TPattern BareMention{USER_SCHEMES u":user:[^ ]*"};
};
const TPatterns& Patterns() {
  static const TPatterns* const patterns = new TPatterns;
  return *patterns;
}

std::string Text(u16string_view text) { return TextFromUtf16(text); }

struct TUrlParts {
  std::u16string strScheme, strHost, strPath;
};

// "scheme://host/path" or "scheme:path"; nothing without a scheme.
std::optional<TUrlParts> SplitURL(u16string_view word) {
  const size_t colon = word.find(u':');
  // A colon behind one of these belongs to a path or query, so "example.com/a:b" has no scheme.
  if (colon == word.npos || word.substr(0, colon).find_first_of(u"/?#") != word.npos) return std::nullopt;
  TUrlParts parts{.strScheme = std::u16string(word.substr(0, colon))};
  u16string_view rest = word.substr(colon + 1);
  if (rest.starts_with(u"//")) {
    rest.remove_prefix(2);
    u16string_view host = rest.substr(0, rest.find_first_of(u"/?#"));
    rest.remove_prefix(host.size());
    // Without an @, rfind gives npos, and adding 1 wraps to 0: nothing is removed.
    host.remove_prefix(host.rfind(u'@') + 1);  // the user
    // An IPv6 host has colons of its own, so the port is sought behind its bracket: "[::1]:80"
    // gives "[::1]".
    const size_t port = host.starts_with(u'[') ? host.find(u':', host.find(u']')) : host.find(u':');
    parts.strHost = host.substr(0, port);
  }
  parts.strPath = rest;
  const bool fits =
      parts.strScheme.size() <= 32 && parts.strHost.size() <= 256 && parts.strPath.size() <= 2048;
  return fits ? std::optional(std::move(parts)) : std::nullopt;
}

// The first reason that applies wins, so the order counts: "10:30" is NoScheme before its scheme
// is compared, and file is Blocked where the next test would call it Scheme.
TInvalidURLReason JudgeURL(u16string_view word, const TUrlParts& parts) {
  using enum TInvalidURLReason;
  const TPatterns& patterns = Patterns();
  const u16string_view scheme = parts.strScheme;
  if (scheme.empty() || patterns.Digit.Matches(scheme)) return NoScheme;
  if (parts.strHost.empty() && Trim(Text(parts.strPath)).empty()) return Empty;
  if (scheme == u"file") return Blocked;
  if (scheme != u"https" && scheme != u"mailto" && !patterns.UserScheme.Matches(scheme)) return Scheme;
  // Searches the whole word, whatever its scheme: "kestro:user:42" passes, "kestro:user:ab" does
  // not.
  if (patterns.Mention.Matches(word) && !patterns.GoodMention.Matches(word)) return Scheme;
  const bool isLocal =
      patterns.IPAddress.Matches(parts.strHost) || LowerCase(Text(parts.strHost)).starts_with("localhost");
  return isLocal ? Local : Valid;
}

bool IsTopLevelDomain(std::string_view label) {
  // The newlines make it match a whole entry, so "co" is not found in "com". Each entry needs one
  // on both sides, and lower case, since Classify lowers the label.
  return GetResource("domains/TopLevelDomains").find("\n" + std::string(label) + "\n") !=
         std::string_view::npos;
}

TZarelUtils::TClassifiedURL Classify(u16string_view word) {
  using enum TInvalidURLReason;
  const TPatterns& patterns = Patterns();
  if (const auto parts = SplitURL(word)) {
    // A refused word gets its scheme, host and address too; only Reason tells whether it is valid.
    return {JudgeURL(word, *parts), std::string(Trim(Text(parts->strScheme))),
            std::string(Trim(Text(parts->strHost))), Text(word)};
  }
  // A word with "file:" gets here only when it is too long for SplitURL.
  if (patterns.File.Matches(word)) return {Blocked, {}, {}, {}};
  // The match has to end at the edge of a word: in "example.com/a." it is "example.com/a", with
  // "example.com" as group 1 and "com" as group 2.
  const auto domain = patterns.Domain.Find(word);
  if (!domain || patterns.EscapedLink.Matches(word) ||
      !IsTopLevelDomain(LowerCase(Text(domain->Group(word, 2))))) {
    return {};
  }
  const std::string host = Text(domain->Group(word, 1)), all = Text(domain->Group(word, 0));
  // Only an @ before the path makes it mail; "example.com/@me" stays https.
  if (host.find('@') != host.npos) return {Valid, "mailto", all, "mailto:" + all};
  return {Valid, "https", host, "https://" + all};
}

uint32_t Position(size_t position) { return static_cast<uint32_t>(position); }

// What goes moves whatever lies behind it.
void ShiftLeft(uint32_t& position, size_t count) { position -= std::min(position, Position(count)); }

void DetectURLs(u16string_view text, TParsedMessage& message) {
  size_t offset = 0;
  while (offset <= text.size()) {
    const size_t end = std::min(text.find_first_of(u" \u00A0\r\n", offset), text.size());
    u16string_view word = text.substr(offset, end - offset);
    const size_t start = std::min(word.find_first_not_of(u"*_~()"), word.size());
    word.remove_prefix(start);
    // Of the brackets at its end, as many belong to it as are opened in it.
    const size_t length = word.find_last_not_of(u')') + 1;
    // "x.com/a_(b))" has 10 units before its closing brackets and one opening bracket, so 11 are
    // kept: "x.com/a_(b)".
    word = word.substr(0, length + static_cast<size_t>(std::ranges::count(word.substr(0, length), u'(')));

    TZarelUtils::TClassifiedURL url = Classify(word);
    if (url.Reason == TInvalidURLReason::Valid) {
      const size_t first = offset + start;
      message.arURL.push_back({std::move(url.strURL), Position(first), Position(first + word.size() - 1),
                               std::move(url.strScheme), std::move(url.strHost), false});
    } else {
      // Ordinary words count as well: "hello" adds Unknown, and so does the empty word between two
      // blanks.
      message.iurReasons.insert(url.Reason);
    }
    offset = end + 1;
  }
}

// Takes the delimiters of markup and the backslashes of escapes out of a text.
class TMarkupReader {
 public:
  explicit TMarkupReader(TParsedMessage& message) : m_Message(message) {}

  // The ranges in m_Message count in m_Output followed by the unread rest, so a position in
  // m_Output can be compared with them directly. A delimiter that is never closed stays in the
  // text. The output is moved out at the end, so a reader serves one call.
  std::u16string Read(u16string_view text) {
    bool escaped = false;
    for (const char16_t character : text) {
      m_Output += character;
      const size_t position = m_Output.size() - 1;
      if (IsInsidePlainURL(position)) continue;
      const char16_t before = position > 0 ? m_Output[position - 1] : u'\0';
      // The flag keeps a backslash that was itself escaped from escaping again: of two backslashes
      // and a star, one backslash stays and the star is a delimiter.
      if (before == u'\\' && !escaped) {
        Erase(position - 1);
        escaped = true;
        continue;
      }
      escaped = false;
      const size_t type = kDelimiters.find(character);
      // The second of two equal delimiters is text: "**a*" gives "*a" in one range. This also
      // leaves at least one character between the two that Delimit takes out.
      if (type == kDelimiters.npos || before == character) continue;
      // Between backquotes the other delimiters are plain text.
      if (type == kBackquote || !m_arOpen[kBackquote]) Delimit(type, position);
    }
    return std::move(m_Output);
  }

 private:
  // The order is that of TMarkupType, to which the index is cast; it also indexes m_arOpen.
  static constexpr u16string_view kDelimiters = u"*_~`";
  static constexpr size_t kBackquote = 3;

  bool IsInsidePlainURL(size_t position) const {
    return std::ranges::any_of(m_Message.arURL, [&](const TMessageURL& url) {
      return !url.bIsHyperlink && url.nStartPosition <= position && position <= url.nEndPosition;
    });
  }

  void Delimit(size_t type, size_t position) {
    std::optional<size_t>& open = m_arOpen[type];
    if (!open) {
      open = position;
      return;
    }
    const size_t start = *open;
    open.reset();
    // The closing delimiter goes first, so that start still holds. For "*b*" start is 0 and
    // position 2, which gives the range 0 to 0. It is added last, or Erase would move it too.
    Erase(position);
    Erase(start);
    m_Message.arMarkup.push_back({Position(start), Position(position - 2), static_cast<TMarkupType>(type)});
  }

  // A range that begins with the character goes on with the next one; one that ends with it ends before.
  void Erase(size_t position) {
    // A range from 4 to 8 becomes 4 to 7 whether 4, 6 or 8 goes, and 3 to 7 when 2 goes.
    m_Output.erase(position, 1);
    const auto move = [position](auto& range) {
      if (range.nStartPosition > position) --range.nStartPosition;
      if (range.nEndPosition >= position) ShiftLeft(range.nEndPosition, 1);
    };
    std::ranges::for_each(m_Message.arURL, move);
    std::ranges::for_each(m_Message.arMarkup, move);
    for (std::optional<size_t>& open : m_arOpen) {
      if (open && *open > position) --*open;
    }
  }

  TParsedMessage& m_Message;
  std::u16string m_Output;
  std::optional<size_t> m_arOpen[4];
};

// The reference says how far behind the start of a match its address begins; ranges that start
// there are dropped. With 1, "(kestro:user:42) x.com" loses 16 units and the range of its mention,
// and "x.com" moves from 17 to 1.
void DeleteMatchesAndShift(const TPattern& pattern, size_t reference, TParsedMessage& message) {
  std::u16string text = Utf16FromText(message.strText);
  for (const TMatch& match : pattern.FindAll(text) | std::views::reverse) {
    const size_t position = match.Start() + reference;
    text.erase(match.Start(), match.Length());
    const auto shift = [&](auto& ranges) {
      std::erase_if(ranges, [&](const auto& range) { return range.nStartPosition == position; });
      for (auto& range : ranges) {
        if (range.nStartPosition < position) continue;
        ShiftLeft(range.nStartPosition, match.Length());
        ShiftLeft(range.nEndPosition, match.Length());
      }
    };
    shift(message.arMarkup);
    shift(message.arURL);
  }
  message.strText = Text(text);
}

}  // namespace

std::string TZarelUtils::AddFullNameToMention(std::string_view text, const TMentionedUsers& names) {
  std::u16string result = Utf16FromText(text);
  // Goes from the last match to the first, since a new name of another length would displace the
  // matches behind it.
  for (const TMatch& match : Patterns().NamedMention.FindAll(result) | std::views::reverse) {
    const auto id = TextToInt64(Text(match.Group(result, 4)));
    const auto name = id ? names.find(*id) : names.end();
    // An unknown user or unreadable number leaves the link as it was written.
    if (name == names.end()) continue;
    result.replace(match.arGroups[1].nStart, match.arGroups[1].nLength, Utf16FromText(name->second));
  }
  return Text(result);
}

TParsedMessage TZarelUtils::ParseMessageText(std::string_view text) {
  TParsedMessage message;
  std::u16string plain = Utf16FromText(text);
  for (const TMatch& match : Patterns().Hyperlink.FindAll(plain) | std::views::reverse) {
    TClassifiedURL url = Classify(match.Group(plain, 2));
    if (url.Reason != TInvalidURLReason::Valid) continue;
    // A copy, because the view points into the text that is replaced below.
    const std::u16string title(match.Group(plain, 1));
    for (TMessageURL& other : message.arURL) {
      ShiftLeft(other.nStartPosition, match.Length() - title.size());
      ShiftLeft(other.nEndPosition, match.Length() - title.size());
    }
    message.arURL.push_back({std::move(url.strURL), Position(match.Start()),
                             Position(match.Start() + title.size() - 1), std::move(url.strScheme),
                             std::move(url.strHost), true});
    plain.replace(match.Start(), match.Length(), title);
  }
  // Needs the titles in place, and has to precede the reader, which leaves delimiters inside the
  // plain addresses found here alone.
  DetectURLs(plain, message);
  message.strText = Text(TMarkupReader(message).Read(plain));
  return message;
}

void TZarelUtils::RemoveMentionLinks(TParsedMessage& message) {
  // Mentions in brackets go first: the second pattern would take the closing bracket and leave the
  // opening one.
  DeleteMatchesAndShift(Patterns().MentionLink, 1, message);
  DeleteMatchesAndShift(Patterns().BareMention, 0, message);
}

TZarelUtils::TClassifiedURL TZarelUtils::ClassifyURL(std::string_view word) {
  return Classify(Utf16FromText(word));
}

}  // namespace kestro
