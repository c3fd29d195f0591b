/*
 * Feeds hand-written frames to the decoder of one asset and checks the trades, offers and daily
 * values that come out. The decoder keeps state: a message in full sets the values, and later ones
 * may carry only differences to them, so the order of calls within a test matters. Bytes and
 * PayloadOf turn a hex frame into a field decoder placed behind the asset's number, while Field,
 * Fields and Raw build payloads directly. A full book comes together only from its sell half and
 * then its buy half.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "core/KestroDateUtils.h"
#include "marketdata/LumeranProtocolAssetU.h"
#include "standin/StandInMarketData.h"

namespace kestro {
namespace {

std::string Bytes(std::string_view hex) {
  std::string bytes;
  for (size_t i = 0; i + 1 < hex.size() + 1; i += 3)
    bytes.push_back(static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
  return bytes;
}

// The fields behind the asset's number.
TProtocolFieldDecoder PayloadOf(const std::string& frame) {
  // The header's size depends on the message type in the second byte, and the last byte is the
  // closing 03. The decoder is given a view of the frame, so callers keep the frame in a variable
  // for as long as they read.
  const size_t header = MarketDataHeaderSize(static_cast<uint8_t>(frame[1]));
  TProtocolFieldDecoder decoder(std::string_view(frame).substr(header, frame.size() - header - 1));
  // 87 is 7 with the high bit that ends a field. Each byte holds seven bits, lowest first, and the
  // last one also gives the sign: 0A 9E is 10 + 30 * 128 = 3850, and FF is -1.
  EXPECT_EQ(decoder.GetInt64FromBuffer(), 7);
  return decoder;
}

// Messages as fields behind the asset's number.
std::string Field(int64_t value) { return standin::StopBit(value); }
std::string Fields(std::initializer_list<int64_t> values) {
  std::string bytes;
  for (const int64_t value : values) bytes += Field(value);
  return bytes;
}
// Masks travel as four plain bytes and not as stop-bit fields.
std::string Raw(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
const int64_t kMoment = standin::DateNumber(standin::At(2024, 3, 15));

class ProtocolAsset : public testing::Test {
 protected:
  // The numbers are the asset's number 7, a factor of 1 for quantities and two decimals for
  // prices.
  TLumeranProtocolAsset m_Asset{{"PETR4", 'B', 0}, 7, 1, 2, {}};

  IntraSignal Trade(std::string_view hex) {
    const std::string frame = Bytes(hex);
    TProtocolFieldDecoder decoder = PayloadOf(frame);
    IntraSignal trade;
    EXPECT_NE(m_Asset.ProcessDataSerieTrade(decoder, trade), TLumeranProtocolAsset::TTradeResult::None);
    EXPECT_FALSE(decoder.Failed());
    return trade;
  }
};

// After the four zero bytes of the mask, 01 says that the values are in full. 0A 9E is 3850, for a
// price of 38.50, and 20 6D 2D 92 is 38'500'000 in ten-thousandths, for a volume of 3850.
constexpr std::string_view kTrade =
    "02 6C 00 1F 87 00 00 00 00 01 03 10 2B 47 3D 71 59 9A 81 0A 9E 20 6D 2D 92 64 80 88 83 01 03";
// The 00 after the mask makes this a difference. E0 has three bits set and three fields follow: 6D
// 86 adds 877 ms, 81 adds 1 to the trade's number and FF takes 1 from the price. What the mask
// leaves out, such as the quantity, stays as it was.
constexpr std::string_view kNextTrade = "02 6C 00 0F 87 E0 00 00 00 00 6D 86 81 FF 03";

TEST_F(ProtocolAsset, ReadsTradesInFullAndAsDifferences) {
  IntraSignal trade = Trade(kTrade);
  EXPECT_EQ(DateTimeToUnixMs(trade.dtDate), DateTimeToUnixMs(MakeDateTime(2024, 3, 15, 10, 30, 45, 123)));
  EXPECT_EQ(trade.nTradeNumber, 1u);
  EXPECT_EQ(double{trade.dPrice}, 38.50);
  EXPECT_EQ(double{trade.sVol}, 3850);
  EXPECT_EQ(int64_t{trade.nQtd}, 100);
  EXPECT_EQ(int{trade.nBuyAgent}, 8);
  EXPECT_EQ(int{trade.nSellAgent}, 3);
  EXPECT_EQ(trade.TradeType, TTradeType::CrossTrade);

  trade = Trade(kNextTrade);
  EXPECT_EQ(DateTimeToUnixMs(trade.dtDate), DateTimeToUnixMs(MakeDateTime(2024, 3, 15, 10, 30, 46)));
  EXPECT_EQ(trade.nTradeNumber, 2u);
  EXPECT_EQ(double{trade.dPrice}, 38.49);
  EXPECT_EQ(int64_t{trade.nQtd}, 100);
}

TEST_F(ProtocolAsset, RefusesADifferenceFromNothing) {
  // best is a difference because the flag behind its values is 00; the same bytes with 01 are
  // accepted in the next test.
  const std::string trade = Bytes(kNextTrade), best = Bytes("02 2E 0B 87 01 09 9E 64 80 00 03");
  IntraSignal signal;
  TProtocolFieldDecoder decoder = PayloadOf(trade);
  EXPECT_EQ(m_Asset.ProcessDataSerieTrade(decoder, signal), TLumeranProtocolAsset::TTradeResult::None);
  decoder = PayloadOf(best);
  EXPECT_FALSE(m_Asset.ProcessTinyBook(decoder));
}

TEST_F(ProtocolAsset, FollowsTheBestOffersOfEachSide) {
  const auto best = [&](std::string_view hex) {
    const std::string frame = Bytes(hex);
    TProtocolFieldDecoder decoder = PayloadOf(frame);
    return *m_Asset.ProcessTinyBook(decoder);
  };
  NewTinyBookSignal buy = best("02 2E 0B 87 01 09 9E 64 80 01 03");
  EXPECT_EQ(buy.Side, TBookSide::Buy);
  EXPECT_EQ(buy.dPrice, 38.49);
  EXPECT_EQ(buy.nQtd, 100);
  buy = best("02 2E 08 87 01 FF 81 03");  // without the flag: a difference
  EXPECT_EQ(buy.dPrice, 38.48);
  EXPECT_EQ(buy.nQtd, 101);
}

TEST_F(ProtocolAsset, PutsAnOfferBookTogetherAndAddsToIt) {
  // In a book frame the side comes first (00 sell, 01 buy), then whether this is the last part. 1F
  // announces five fields of an offer. 18 announces only price and quantity, so the second buy
  // offer is 3849 - 1 and 100 + 200 and keeps the nOfferID of the one before it.
  const std::string sell = Bytes("02 0F 00 18 87 00 00 1F 0B 9E 48 81 83 03 10 2B 47 3D 71 59 9A 69 87 03");
  const std::string buy =
      Bytes("02 0F 00 1C 87 01 01 1F 09 9E 64 80 88 03 10 2B 47 3D 71 59 9A 6A 87 18 FF 48 81 03");
  const std::string add = Bytes("02 25 17 87 7F 80 01 0A 9E 2C 82 88 03 10 2B 47 3D 71 59 9A 6B 87 03");
  m_Asset.OfferBook().Subscribe();
  TProtocolFieldDecoder decoder = PayloadOf(sell);
  EXPECT_FALSE(m_Asset.ProcessFullBook(decoder));  // more follows
  decoder = PayloadOf(buy);
  const auto book = m_Asset.ProcessFullBook(decoder);
  ASSERT_TRUE(book);
  ASSERT_EQ(book->lstSell.size(), 1u);
  EXPECT_EQ(book->lstSell[0].dPrice, 38.51);
  EXPECT_EQ(book->lstSell[0].nAgent, 3);
  ASSERT_EQ(book->lstBuy.size(), 2u);
  EXPECT_EQ(book->lstBuy[1].dPrice, 38.48);
  EXPECT_EQ(book->lstBuy[1].nQtd, 300);
  EXPECT_EQ(book->lstBuy[1].nOfferID, book->lstBuy[0].nOfferID);

  decoder = PayloadOf(add);
  const auto offer = m_Asset.ProcessBookAddOffer(decoder);
  ASSERT_TRUE(offer);
  EXPECT_EQ(offer->Side, TBookSide::Buy);
  EXPECT_EQ(offer->dPrice, 38.50);
  EXPECT_EQ(offer->nQtd, 300);
  EXPECT_TRUE(offer->bHasDate && offer->bHasOfferID);
  // -5 and -200 apply to the last offer added: 3850 - 5 gives 38.45, and 300 - 200 leaves 100.
  // Decoded again, the same bytes start from that 100, so the quantity ends at -100.
  const std::string next = "\x18" + Fields({1, -5, -200});
  decoder = TProtocolFieldDecoder(next);
  EXPECT_EQ(m_Asset.ProcessBookAddOffer(decoder)->dPrice, 38.45);
  decoder = TProtocolFieldDecoder(next);
  EXPECT_EQ(m_Asset.ProcessBookAddOffer(decoder)->nQtd, -100) << "it follows the one before, too";
}

TEST_F(ProtocolAsset, ABookBeginsWholeAndWithNothingOfTheOneBefore) {
  const std::string sell = Bytes("02 2C 00 0D 87 00 00 0B 9E 48 81 81 03");
  const std::string buy = Bytes("02 2C 00 11 87 01 01 09 9E 64 80 81 FF 48 81 81 03");
  const std::string remove(3, '\0');
  const auto receive = [&](const std::string& frame) {
    TProtocolFieldDecoder decoder = PayloadOf(frame);
    return m_Asset.ProcessFullPriceDepthBook(decoder);
  };
  const auto takesChange = [&] {
    TProtocolFieldDecoder decoder(remove);
    return m_Asset.ProcessPriceDepthBookDeleteGroup(decoder) != nullptr;
  };
  m_Asset.PriceBook().Subscribe();
  EXPECT_FALSE(takesChange());
  EXPECT_FALSE(receive(sell));
  // The end of the subscription has to drop the sell half, or the next buy half would be joined to
  // a book from before.
  m_Asset.PriceBook().Unsubscribe();
  m_Asset.PriceBook().Subscribe();
  EXPECT_FALSE(receive(buy));  // of which book?
  EXPECT_FALSE(takesChange());
  // A buy half without its sell half leaves the book in doubt. Once a whole book has come, changes
  // are taken and no doubt is left.
  EXPECT_TRUE(m_Asset.PriceBook().TakeDoubt());
  EXPECT_FALSE(receive(sell));
  const auto book = receive(buy);
  ASSERT_TRUE(book);
  EXPECT_EQ(book->lstSell.size(), 1u);
  EXPECT_TRUE(takesChange());
  EXPECT_FALSE(m_Asset.PriceBook().TakeDoubt());
}

TEST_F(ProtocolAsset, PutsAPriceBookTogether) {
  m_Asset.PriceBook().Subscribe();
  const std::string sell = Bytes("02 2C 00 0D 87 00 00 0B 9E 48 81 81 03");
  // Price groups have no mask. The second one is FF, 48 81, 81, which means 3849 - 1, 100 + 200
  // and 1 + 1.
  const std::string buy = Bytes("02 2C 00 11 87 01 01 09 9E 64 80 81 FF 48 81 81 03");
  TProtocolFieldDecoder decoder = PayloadOf(sell);
  EXPECT_FALSE(m_Asset.ProcessFullPriceDepthBook(decoder));
  decoder = PayloadOf(buy);
  const auto book = m_Asset.ProcessFullPriceDepthBook(decoder);
  ASSERT_TRUE(book);
  ASSERT_EQ(book->lstBuy.size(), 2u);
  EXPECT_EQ(book->lstSell[0].nQtd, 200);
  EXPECT_EQ(book->lstBuy[1].dPrice, 38.48);
  EXPECT_EQ(book->lstBuy[1].nQtd, 300);
  EXPECT_EQ(book->lstBuy[1].nCount, 2u);
}

TEST_F(ProtocolAsset, CountsInTheUnitsOfTheAsset) {
  TLumeranProtocolAsset lots({"LOTS", 'B', 0}, 7, 100, 2, {});
  const auto trade = [&](uint32_t mask, int64_t quantity, int64_t buyer) {
    const std::string bytes =
        Raw(mask) + "\1" + Fields({kMoment, 1, 3'850, 0, quantity, buyer, 3}) + std::string(1, '\1');
    TProtocolFieldDecoder decoder(bytes);
    IntraSignal signal;
    lots.ProcessDataSerieTrade(decoder, signal);
    return signal;
  };
  // 3 times the factor of 100; the mask bit 0x8000 in the next line turns the multiplication off.
  EXPECT_EQ(int64_t{trade(0, 3, 8).nQtd}, 300);
  EXPECT_EQ(int64_t{trade(0x8000, 3, 8).nQtd}, 3) << "told in units already";
  EXPECT_EQ(int{trade(0, 3, 1'000'000).nBuyAgent}, 1'000'000);
  // 1'000'000 is still taken as an agent, the next number becomes 0.
  EXPECT_EQ(int{trade(0, 3, 1'000'001).nBuyAgent}, 0);
  const auto best = [&] {
    const std::string bytes = "\1" + Fields({3'850, 3}) + "\1";
    TProtocolFieldDecoder decoder(bytes);
    return *lots.ProcessTinyBook(decoder);
  };
  EXPECT_EQ(best().nQtd, 300);
  // Values are scaled as they are decoded, so the same bytes now mean 3 * 10 and 3850 / 1000.
  lots.SetScaling(10, 3);  // the server may describe an asset again
  EXPECT_EQ(best().nQtd, 30);
  EXPECT_EQ(best().dPrice, 3.85);
}

// Days have two fields more than weeks, which shifts the others in a difference.
TEST_F(ProtocolAsset, ReadsDailyValuesOfEachPeriod) {
  const auto value = [&](uint32_t mask, char level, bool full, const std::string& fields) {
    const std::string bytes =
        Raw(mask) + level + Fields({1, 1}) + "\1" + std::string(1, static_cast<char>(full)) + fields;
    TProtocolFieldDecoder decoder(bytes);
    const auto read = m_Asset.ProcessDataSerieQuote(decoder);
    EXPECT_TRUE(read);
    // A byte left over would mean that the mask and the fields were matched wrongly.
    EXPECT_EQ(decoder.RemainingSize(), 0);
    return *read;
  };
  const std::string common =
      Fields({kMoment, 100, 400, 200, 300, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}) + "\2";
  // Mask bits count from the last field, the mark price at 0x1. For weeks the type is next, at
  // 0x2; the two day fields push it two places up to 0x8, and dOpen from 0x10000 to 0x40000.
  for (const auto& [level, dayFields, tradeType, mask] :
       {std::tuple('\2', Field(17) + std::string(1, '\0'), 0x8u, 0x40000u),
        std::tuple('\3', std::string(), 0x2u, 0x10000u)}) {
    const auto first = value(0, level, true, common + dayFields + Field(18));
    const auto& quote = std::get<QuoteUpdateRec>(first.Item);
    EXPECT_EQ(quote.dOpen, 1);
    EXPECT_EQ(quote.dMax, 4);
    EXPECT_EQ(quote.dMin, 2);
    EXPECT_EQ(quote.dClose, 3);
    EXPECT_EQ(quote.nAgrNegSell, 15u);
    EXPECT_EQ(quote.dMarkPrice, 0.18);
    // Both fields are differences: 100 - 50 gives 0.5, and type 2 + 1 gives 3.
    const auto next = value(mask | tradeType, level, false, Field(-50) + "\1");
    EXPECT_EQ(std::get<QuoteUpdateRec>(next.Item).dOpen, 0.5);
    EXPECT_EQ(static_cast<int>(std::get<QuoteUpdateRec>(next.Item).TradeType), 3);
    EXPECT_FALSE(next.bIsUpdate);
  }
  // Bit 0x2 is the second of the two day fields, which was zero in the full message. Unlike the
  // other values it does not carry over to a message that leaves it out.
  EXPECT_TRUE(value(2, '\2', false, "\1").bIsUpdate);
  EXPECT_FALSE(value(0, '\2', false, "").bIsUpdate) << "said of one message only";
}

TEST_F(ProtocolAsset, ReadsClosesAsFarAsTheyGo) {
  const auto read = [&](const std::string& bytes) {
    TProtocolFieldDecoder decoder(bytes);
    return m_Asset.ProcessAssetClose(decoder);
  };
  // The first close has two decimals and the sixth four: 12'345 is 123.45 and 1'234'567 is
  // 123.4567. With no date in the message, the current day is taken.
  const std::string closes = Fields({12'345, 2, 3, 4, 5, 1'234'567, 7, 8, 9, 10});
  const AssetCloseRec today = read(closes);
  EXPECT_EQ(today.dLastDayClose, 123.45);
  EXPECT_EQ(today.dAdjustedLastDayClose, 123.4567);
  EXPECT_EQ(today.dtToday, CurrentDate());
  const AssetCloseRec whole =
      read(closes + Fields({kMoment, 11, 12, 13, 14, 15, 16, 17, 18, 190'000, 200'000, kMoment}));
  EXPECT_EQ(whole.dtToday, MakeDateTime(2024, 3, 15));
  EXPECT_EQ(whole.dLast6MonthsClose, 0.14);
  EXPECT_EQ(whole.dLastClose, 19);
  EXPECT_EQ(whole.dtLastTrade, MakeDateTime(2024, 3, 15));
}

TEST_F(ProtocolAsset, KnowsBothWaysToSayThatThereIsNoPrice) {
  const auto theoretical = [&](std::string_view hex) {
    const std::string frame = Bytes(hex);
    TProtocolFieldDecoder decoder = PayloadOf(frame);
    return m_Asset.ProcessTheoreticalPrice(decoder);
  };
  EXPECT_EQ(theoretical("02 16 08 87 0A 9E E4 80 03").sTheoreticalPrice, 38.5);
  constexpr double kNone = -std::numeric_limits<double>::infinity();
  // 61 72 F9 is 97 + 114 * 128 - 7 * 16384 = -99'999.
  EXPECT_EQ(theoretical("02 16 0A 87 61 72 F9 E4 80 03").sTheoreticalPrice, kNone) << "-999.99";
  // Nine empty groups of seven bits put the FF at bit 63, which makes the lowest 64-bit number.
  EXPECT_EQ(theoretical("02 16 11 87 00 00 00 00 00 00 00 00 00 FF E4 80 03").sTheoreticalPrice, kNone);
}

// Whatever the server sends, nothing outside the frame is read (which the sanitizers watch), and no decoder
// runs for ever.
TEST_F(ProtocolAsset, BearsAnyBytes) {
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(1);
  m_Asset.OfferBook().Subscribe();
  m_Asset.PriceBook().Subscribe();
  // One asset takes all rounds, so later bytes also meet whatever state the earlier ones left.
  // Sizes run from 0 to 63 bytes, and each decoder gets at least 1'666 rounds.
  for (int round = 0; round < 20'000; ++round) {
    const std::unique_ptr<char[]> bytes(new char[64]);
    const size_t size = random() % 64;
    for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(random());
    TProtocolFieldDecoder decoder({bytes.get(), size});
    IntraSignal trade;
    try {
      switch (round % 12) {
        case 0:
          m_Asset.ProcessBookAddOffer(decoder);
          break;
        case 1:
          m_Asset.ProcessBookEditOffer(decoder);
          break;
        case 2:
          m_Asset.ProcessBookDeleteOffer(decoder);
          break;
        case 3:
          m_Asset.ProcessFullBook(decoder);
          break;
        case 4:
          m_Asset.ProcessPriceDepthBookAddGroup(decoder);
          break;
        case 5:
          m_Asset.ProcessFullPriceDepthBook(decoder);
          break;
        case 6:
          m_Asset.ProcessTinyBook(decoder);
          break;
        case 7:
          m_Asset.ProcessDataSerieQuote(decoder);
          break;
        case 8:
          m_Asset.ProcessDataSerieTrade(decoder, trade);
          break;
        case 9:
          m_Asset.ProcessAssetClose(decoder);
          break;
        case 10:
          m_Asset.ProcessQuoteDelete(decoder);
          break;
        default:
          m_Asset.ProcessTunnel(decoder);
      }
    } catch (const std::exception&) {  // no date
    }
  }
}

}  // namespace
}  // namespace kestro
