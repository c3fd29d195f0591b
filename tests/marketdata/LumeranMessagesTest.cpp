/*
 * Builds request frames and compares them byte for byte with frames written out in hex. A frame
 * begins with 02 and the byte of its type and ends with 03; where a length stands between, it
 * counts the whole frame. Hex makes the frames readable, so a failed comparison shows which byte
 * differs. The later tests cover texts that are too long and the two forms of a login.
 */
#include <gtest/gtest.h>

#include "marketdata/LumeranMessagesU.h"

namespace kestro::lumeran {
namespace {

std::string Hex(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) {
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    // char may be signed: without the cast a byte such as C0 would be negative, and the shift
    // would index outside the digits. 4F gives 4, then F.
    const auto value = static_cast<uint8_t>(byte);
    if (!text.empty()) text += ' ';
    text += kDigits[value >> 4];
    text += kDigits[value & 15];
  }
  return text;
}

// kNameless has no exchange letter and is in lower case. It shows which messages fill in a space
// (20) and capitals, as UnsubscribeTinyBook does, and which send 00 and the letters as they are,
// as SubscribeTinyBook does.
const TAssetIdentifier kNameless{"abc", 0, 0}, kPetr{"PETR4", 'B', 0};

TEST(LumeranMessages, HaveTheirBytes) {
  // Byte order differs between messages: 300 goes as 01 2C in SubscribePlayer but as 2C 01 in
  // UnsubscribePlayer. Lengths differ too: 00 13 for the 19 bytes of SubscribeTinyBook, 07 00 for
  // the 7 of ExchangeRanking, a single byte in Book and none in ImAlive.
  const struct {
    std::string strFrame;
    std::string_view strExpected;
  } messages[] = {
      {Book(TBookRequest::Subscribe, {"petra", 0, 0}), "02 30 0B 20 05 50 45 54 52 41 03"},
      {Book(TBookRequest::UnsubscribeMini, kPetr), "02 35 0B 42 05 50 45 54 52 34 03"},
      {SubscribeTinyBook(258, kNameless), "02 4F 00 13 00 03 00 61 62 63 02 01 00 00 00 00 00 00 03"},
      {UnsubscribeTinyBook(kNameless), "02 50 00 0B 20 03 00 41 42 43 03"},
      {TickerInfo(1, kPetr), "02 54 13 01 00 00 00 00 00 00 00 42 05 50 45 54 52 34 03"},
      {DataSerie(true, 2, TDataSerieIdentifier::CreateTrade(kPetr), kPetr),
       "02 4D 00 21 01 42 05 00 50 45 54 52 34 00 01 00 00 00 01 00 00 00 00 02 00 00 00 00 00 00 00 01 03"},
      {SerieHistory({.DataSerieID = TDataSerieIdentifier::CreateTrade(kNameless),
                     .qidBegin = {2, 1},
                     .qidEnd = {0, 3},
                     .nCandles = 4,
                     .ThreadID = 5},
                    kNameless),
       "02 4C 00 35 20 03 00 41 42 43 00 01 00 00 00 01 00 00 00 00 00 00 00 00 00 00 40 01 00 00 00 "
       "00 00 00 00 00 00 00 00 03 00 00 00 04 00 00 00 00 00 00 00 01 03"},
      {SerieChecksum({.DataSerieID = {kNameless, TDataSerieLevel::Day, 1, 1}, .dtStart = -5}, kNameless),
       "02 4A 00 1C 00 03 00 61 62 63 00 00 00 00 00 5D E1 C0 02 01 00 00 00 01 00 00 00 03"},
      {IVRankHistory(1, {.AssetID = kNameless, .dtStart = 2, .dtEnd = 2}),
       "02 5C 00 25 01 00 00 00 00 00 00 00 03 00 41 42 43 20 01 00 00 00 00 00 00 00 00 40 00 00 00 00 00 "
       "00 "
       "00 40 03"},
      {Tunnel(true, kPetr), "02 64 00 0E 05 00 50 45 54 52 34 42 01 03"},
      {IVRank({.AssetID = kPetr, .bSubscribe = true}), "02 5B 00 0F 00 01 05 00 50 45 54 52 34 42 03"},
      {Adjusts({"PETR4", 0, 0}, 2, true), "02 28 14 05 50 45 54 52 34 20 00 00 00 00 00 00 00 40 01 03"},
      {SubscribePlayer('F', 300, 2, 2), "02 18 46 01 2C 00 00 00 00 00 00 00 40 00 00 00 00 00 00 00 40 03"},
      {UnsubscribePlayer('F', 300), "02 19 46 2C 01 03"},
      {SubscribeAgentSummary('B', 2, 2), "02 1A 42 00 00 00 00 00 00 00 40 00 00 00 00 00 00 00 40 03"},
      {SecurityList(258, {"AB", 'B', TSecurityListType::slRR, TBrevantiType::ntFutures}),
       "02 53 00 15 02 01 00 00 04 00 42 02 00 41 42 04 00 00 00 00 03"},
      {ReplayDays(kNameless, 2, TDaysRequestInterval::driYear),
       "02 4E 00 14 00 03 00 61 62 63 00 00 00 00 00 00 00 40 01 03"},
      {MomentPrice({"AB", 'B', 2}), "02 58 00 12 02 00 41 42 42 00 00 00 00 00 00 00 40 03"},
      {ExchangeRankingTypes(), "02 5E 05 00 03"},
      {ExchangeRanking(true, 258), "02 5F 07 00 02 01 03"},
      {ExchangeRanking(false, 258), "02 60 07 00 02 01 03"},
      {CloseReason(8, "ab"), "02 3B 00 0A 08 00 02 61 62 03"},
      {AckRequest(2), "02 3A 0C 00 00 00 00 00 00 00 40 03"},
      {ImAlive(2), "02 1F 00 00 00 00 00 00 00 40 03"},
      {TickerList({.strWord = "pe", .strBolsa = "66,x", .strCountry = "BR"}),
       "02 12 11 02 70 65 01 00 00 00 00 42 00 01 42 01 03"},
  };
  for (const auto& [frame, expected] : messages) EXPECT_EQ(Hex(frame), expected);
}

TEST(LumeranMessages, FitTheirLengthsOrAreNotMade) {
  // 300 letters exceed the 255 that a text length of one byte can say, so the result is an empty
  // string and not a cut ticker.
  const TAssetIdentifier endless{std::string(300, 'A'), 'B', 0};
  EXPECT_EQ(Book(TBookRequest::Subscribe, endless), "");
  EXPECT_EQ(TickerInfo(1, endless), "");
  EXPECT_EQ(Adjusts(endless, 0, false), "");
  EXPECT_EQ(SubscribeTinyBook(1, {std::string(5'000, 'A'), 'B', 0}), "");
  // A search is shortened instead of refused: its 60 letters alone would be more than the 43 bytes
  // of the finished frame.
  const std::string cut =
      TickerList({.strWord = std::string(60, 'w'), .strBolsa = "66,70,66,70,66,70,66,70,66"});
  EXPECT_EQ(cut.size(), 43u);
}

TEST(LumeranMessages, TheLoginCarriesTokenOrDigest) {
  LoginRec login;
  login.strLogin = "u";
  login.arPassword[0] = "AB";
  login.strToken = "T";
  TLoginMessage message{.arVersion = {1, 2, 3, 4}, .strComputer = "pc", .strAdapter = "m", .nLanguage = 1};
  // 20 00 counts all 32 bytes of the frame, and 12 00 the 18 from the login type to the closing
  // 03. The type's byte is taken from the record, so the test holds for whatever default it has.
  EXPECT_EQ(Hex(Login(message, login)), "02 42 20 00 01 02 03 04 02 70 63 01 12 00 " +
                                            Hex(std::string(1, static_cast<char>(login.bxtLoginType))) +
                                            " 01 00 75 02 00 41 42 01 6D 00 FF 00 00 00 00 00 03");
  message.bUseToken = true;
  const std::string frame = Login(message, login);
  EXPECT_EQ(frame.find("AB"), frame.npos);
  // The size is given because the text holds a zero byte, at which a plain literal would end.
  EXPECT_TRUE(frame.ends_with(std::string("\x01\x00T\x03", 4)));
}

}  // namespace
}  // namespace kestro::lumeran
