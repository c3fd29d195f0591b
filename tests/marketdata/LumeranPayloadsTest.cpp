/*
 * Packs history records into bytes, lets the readers take them apart and compares the results, so
 * a change in the order or width of a field shows here. Pack writes its values one behind the
 * other; ExpectItem checks the value, that nothing is left over and that a shortened copy is
 * refused. The summary of agents is decoded apart, with announced counts that do not match its
 * bytes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "marketdata/LumeranPayloadsU.h"

namespace kestro {
namespace {

// Items whose bytes all differ: a field that is read from the wrong place, or twice, shows.
template <class... Values>
std::string Pack(Values... values) {
  // The type of each argument fixes its width: 2U takes four bytes, int64_t{4} eight, uint8_t{3}
  // one.
  TBinaryWriter writer;
  (writer.Write(values), ...);
  return writer.TakeBytes();
}

template <class Item>
void ExpectItem(const std::string& bytes, Item (*read)(TBinaryReader&), const Item& expected) {
  TBinaryReader reader(bytes);
  EXPECT_TRUE(read(reader) == expected);
  EXPECT_EQ(reader.Remaining(), 0);
  // One byte less than an item has to throw, or a half-filled record would pass for history.
  TBinaryReader tooShort(std::string_view(bytes).substr(1));
  EXPECT_THROW(read(tooShort), EStreamError);
}

TEST(HistoryItem, IsReadFromItsPackedForm) {
  IntraSignal trade;
  trade.dtDate = 45000.25;
  trade.nTradeNumber = 2;
  trade.dPrice = 3.5;
  trade.nQtd = 4;
  trade.sVol = 5.5;
  // The packed buyer is 2'000'000, which is outside the range of agents and read as 0, while the
  // seller's -1'000'000 is kept.
  trade.nBuyAgent = 0;
  trade.nSellAgent = -1'000'000;
  trade.TradeType = static_cast<TTradeType>(3);
  ExpectItem(Pack(45000.25, 2U, 3.5, int64_t{4}, 5.5, 2'000'000, -1'000'000, uint8_t{3}),
             ReadTradeHistoryItem, trade);

  QuoteMarkRec quote;
  quote.dtDate = 45000.25;
  quote.nQuoteNumber = 2;
  quote.dOpen = 3;
  quote.dMax = 4;
  quote.dMin = 5;
  quote.dClose = 6;
  quote.sVolume = 7;
  quote.nQtd = 8;
  quote.nNegocios = 9;
  quote.sAgrVolBuy = 10;
  quote.sAgrVolSell = 11;
  quote.nAgrQtdBuy = 12;
  quote.nAgrQtdSell = 13;
  quote.nAgrNegBuy = 14;
  quote.nAgrNegSell = 15;
  ExpectItem(Pack(45000.25, 2U, 3.0, 4.0, 5.0, 6.0, 7.0, int64_t{8}, 9U, 10.0, 11.0, int64_t{12}, int64_t{13},
                  14U, 15U),
             ReadQuoteHistoryItem, quote);

  QuoteMarkRec daily = quote;
  // A daily item carries no number; sAjuste and nContOpen come before sAgrVolBuy, and dMarkPrice
  // comes last.
  daily.nQuoteNumber = 0;
  daily.sAjuste = 16;
  daily.nContOpen = 17;
  daily.dMarkPrice = 18;
  ExpectItem(Pack(45000.25, 3.0, 4.0, 5.0, 6.0, 7.0, int64_t{8}, 9U, 16.0, int64_t{17}, 10.0, 11.0,
                  int64_t{12}, int64_t{13}, 14U, 15U, 18.0),
             ReadDailyHistoryItem, daily);

  PriceActionRec action;
  action.dtDate = 45000.25;
  action.nQuoteNumber = 2;
  action.dPrice = 3;
  action.sVolume = 4;
  action.nQtd = 5;
  action.nNegocios = 6;
  action.sAgrVolBuy = 7;
  action.sAgrVolSell = 8;
  action.nAgrQtdBuy = 9;
  action.nAgrQtdSell = 10;
  action.nAgrNegBuy = 11;
  action.nAgrNegSell = 12;
  ExpectItem(Pack(45000.25, 2U, 3.0, 4.0, int64_t{5}, uint16_t{6}, 7.0, 8.0, int64_t{9}, int64_t{10},
                  uint16_t{11}, uint16_t{12}),
             ReadPriceActionHistoryItem, action);

  const std::string bytes = Pack(1U, 2.0, int64_t{3}, int64_t{4}, 5U, int64_t{6}, int64_t{7}, 8U, int64_t{9},
                                 int64_t{10}, 11U, 12.0, 13.0, 14.0, 15.0, 16, 17);
  ASSERT_EQ(bytes.size(), 112);
  TBinaryReader reader(bytes);
  const VolumeQuoteRec volume = ReadVolumeQuoteHistoryItem(reader);
  // Each group packs two values of 64 bits and one of 32, so the third group is 9, 10, 11 and its
  // nSecond is 10.
  EXPECT_EQ(volume.dPrice, 2);
  EXPECT_EQ(volume.arGroups[2].nSecond, 10);
  EXPECT_EQ(volume.arCounts[1], 17);
}

TEST(AgentsSummary, HoldsNoMoreThanThePayload) {
  // 20'000 and -5'000 are ten-thousandths and come out as 2 and -0.5. An item takes 36 bytes.
  const std::string item = Pack(85, int64_t{20'000}, int64_t{3}, int64_t{-5'000}, int64_t{4});
  const auto decode = [&](int32_t announced, const std::string& items) {
    return DecodeAgentsSummary(Pack(announced, uint8_t{'B'}, int64_t{7}) + items);
  };
  const AgentsSummaryRec summary = decode(2, item + item);
  EXPECT_EQ(summary.nBolsa, 'B');
  ASSERT_EQ(summary.lstItems.size(), 2);
  EXPECT_EQ(summary.lstItems[1], (AgentsSummaryItemRec{85, 2, 3, -0.5, 4}));
  // Though INT32_MAX items are announced, one whole item and 35 bytes of a second give one. A
  // negative count gives none.
  EXPECT_EQ(decode(INT32_MAX, item + item.substr(1)).lstItems.size(), 1);
  EXPECT_TRUE(decode(-1, item).lstItems.empty());
  // Five bytes do not fill the 13 of the header, which gives an empty summary and no exception.
  EXPECT_TRUE(DecodeAgentsSummary("short").lstItems.empty());
}

}  // namespace
}  // namespace kestro
