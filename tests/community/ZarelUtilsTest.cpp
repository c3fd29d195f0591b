/*
 * Checks how chat text becomes plain text with lists of markup spans and links, how a single word
 * is judged as an address, and how a message keeps its parsed form. Describe flattens a parsed
 * message to one string, so a table row states text, spans and links together.
 */
#include <gtest/gtest.h>

#include "community/ChannelMessageU.h"

namespace kestro {
namespace {

// Spans print as type:start-end, addresses as start-end:url, hyperlinks with = instead. Ends are
// inclusive, and positions count characters of the stripped text, not bytes: "é *b*" gives "é b"
// with b at 2.
std::string Describe(const TParsedMessage& message) {
  std::string text = message.strText;
  for (const TMarkupInfo& span : message.arMarkup) {
    text += " |" + std::to_string(static_cast<int>(span.mtType)) + ":" + std::to_string(span.nStartPosition) +
            "-" + std::to_string(span.nEndPosition);
  }
  for (const TMessageURL& url : message.arURL) {
    text += " |" + std::to_string(url.nStartPosition) + "-" + std::to_string(url.nEndPosition) +
            (url.bIsHyperlink ? "=" : ":") + url.strURL;
  }
  return text;
}

TEST(ChatText, LosesItsMarkupAndKeepsItsAddresses) {
  // Inner markup is listed before outer, and hyperlinks from last to first. Underscores inside an
  // address are no markup, and a closing bracket belongs to the address only if it was opened
  // inside it.
  constexpr std::pair<const char*, const char*> kCases[] = {
      {"", ""},
      {"*bold* text", "bold text |0:0-3"},
      {"_a_ ~b~ `c`", "a b c |1:0-0 |2:2-2 |3:4-4"},
      {"*_both_*", "both |1:0-3 |0:0-3"},
      {"a ** b", "a ** b"},
      {"*open", "*open"},
      {"\\*a*", "*a*"},
      {"`*a_b*`", "*a_b* |3:0-4"},
      {"see https://x.com/a_b_c", "see https://x.com/a_b_c |4-22:https://x.com/a_b_c"},
      {"*hi* https://x.com/a_b_c", "hi https://x.com/a_b_c |0:0-1 |3-21:https://x.com/a_b_c"},
      {"*h* https://x.com/a_b_c", "h https://x.com/a_b_c |0:0-0 |2-20:https://x.com/a_b_c"},
      {"\\*h https://x.com/a_b_c", "*h https://x.com/a_b_c |3-21:https://x.com/a_b_c"},
      {"(https://x.com/a_(b))", "(https://x.com/a_(b)) |1-19:https://x.com/a_(b)"},
      {"[here](https://x.com) and *there*", "here and there |0:9-13 |0-3=https://x.com"},
      {"[a](https://x.com) [b](https://y.com)", "a b |2-2=https://y.com |0-0=https://x.com"},
      {"[*a*](https://x.com)", "a |0:0-0 |0-0=https://x.com"},
      {"[John](kestro:user:42)", "John |0-3=kestro:user:42"},
      {"[John](kestro:user:x)!", "!"},
      {"call kestro:user:x now", "call  now"},
      {"example.com", "example.com |0-10:https://example.com"},
      {"me@example.com", "me@example.com |0-13:mailto:me@example.com"},
      {"exemplo.рф", "exemplo.рф |0-9:https://exemplo.рф"},
      {"exemplo.भारतम्", "exemplo.भारतम् |0-13:https://exemplo.भारतम्"},
      {"xy.com/हैं", "xy.com/हैं |0-9:https://xy.com/हैं"},
      {"no.address!", "no.address!"},
      {"é *b*", "é b |0:2-2"},
  };
  for (const auto& [text, expected] : kCases) {
    // A mention whose user is not a number is gone after both calls, while one with 42 stays a
    // hyperlink.
    TParsedMessage message = TZarelUtils::ParseMessageText(text);
    TZarelUtils::RemoveMentionLinks(message);
    EXPECT_EQ(Describe(message), expected) << text;
  }
}

TEST(ChatText, SaysWhyAWordIsNoAddress) {
  using enum TInvalidURLReason;
  // The scheme alone does not decide: kestro:user:12 is Valid, kestro:user:me is not. The last row
  // starts with an encoded surrogate half, which is not valid UTF-8 and must not upset the result.
  const std::pair<const char*, TInvalidURLReason> kCases[] = {
      {"http://x.com", Scheme},
      {"https://x.com", Valid},
      {"12:30", NoScheme},
      {"https://", Empty},
      {"word", Unknown},
      {"file:///etc", Blocked},
      {"https://10.0.0.1/a", Local},
      {"https://LOCALHOST", Local},
      {"mailto:a@b.com", Valid},
      {"kestro:user:12", Valid},
      {"kestro:user:me", Scheme},
      {"xy.com/a?b", Valid},
      {"xy.com❤️", Valid},
      {"xy.com\uFE0F", Valid},
      {"x.notadomain", Unknown},
      {"tallowmere:user:1", Valid},
      {"\xED\xA0\x80xy.com", Valid},
  };
  for (const auto& [word, reason] : kCases) EXPECT_EQ(TZarelUtils::ClassifyURL(word).Reason, reason) << word;
}

TEST(ChatMessage, ShowsFullNamesAndIsParsedOnce) {
  // Static so that the lambda can count without a capture, and set to 0 in case the test runs more
  // than once.
  static int asked;
  asked = 0;
  TChannelMessage::MentionsProvider = [](std::string_view) -> std::optional<TMentionedUsers> {
    ++asked;
    return TMentionedUsers{{42, "John Smith"}};
  };
  TChannelMessage message;
  message.SetText("hi [John](kestro:user:42)");
  EXPECT_EQ(Describe(message.Display()), "hi John Smith |3-12=kestro:user:42");
  message.Display();
  EXPECT_EQ(asked, 1);
  TChannelMessage copy = message.Clone();
  copy.SetText("*a*");
  EXPECT_EQ(copy.Display().strText, "a");
  EXPECT_EQ(message.Display().strText, "hi John Smith");
  // The provider is shared by the whole class, so it must not stay set for later tests.
  TChannelMessage::MentionsProvider = nullptr;
}

}  // namespace
}  // namespace kestro
