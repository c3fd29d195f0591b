#include <gtest/gtest.h>

#include <string>

#include "records/ConnectorRecords.h"
#include "records/DLLDataTypesU.h"
#include "records/KestroAPIMarketDataTypesU.h"
#include "records/ResultCodesU.h"

namespace kestro {
namespace {

TEST(HostRecord, ResultCodesHaveNames) {
  struct Case {
    int64_t code;
    std::string_view name;
  };
  const Case cases[] = {
      {0, "BX_OK"},
      {-2147483616, "BX_NOT_MASTER_ACCOUNT"},
      {1234, "1234"},
      {-2147483615, "-2147483615"},    // not assigned
      {0x7'0000'0000, "30064771072"},  // local order ids whose lower half is a code
      {0x7'8000'0001, "32212254721"},
  };
  for (const Case& test : cases) EXPECT_EQ(GetResultCodeName(test.code), test.name);
}

TEST(HostRecord, AssetsAreReadAsHostsWriteThem) {
  const TConnectorAssetIdentifier asset{0, u" petr4 ", u"B", 9};
  EXPECT_EQ(ConnectorAssetToAssetIdentifier(asset), (TAssetIdentifier{"PETR4", 'B', 0}));
  EXPECT_EQ(ConnectorAssetToAssetIdentifier({}), (TAssetIdentifier{"", '0', 0}));
}

TEST(HostRecord, TextsFillBuffersWithoutOverrunningThem) {
  std::u16string buffer = u"XXXXXX";
  EXPECT_EQ(CopyStringToBuffer("ABCDEF", buffer.data(), 5), 6);
  EXPECT_EQ(buffer, u"XXXXXX");
  EXPECT_EQ(CopyStringToBuffer("ABCDEF", buffer.data(), 6), 6);
  EXPECT_EQ(buffer, u"ABCDEF");
  EXPECT_EQ(CopyStringToBuffer("ABC", nullptr, 6), 3);

  buffer = u"XXXXX";
  CopyStringOverBuffer("ABC", buffer.data());
  EXPECT_EQ(buffer, u"ABCXX");
  CopyStringOverBuffer("ABCDEFG", buffer.data());
  EXPECT_EQ(buffer, u"ABCDE");
  CopyStringOverBuffer("ABC", nullptr);

  TAssetIdentifierIn record;
  ToAssetIdentifierIn({std::string(60, 'A'), 'B', 0}, record);
  EXPECT_EQ(record.TickerLength, 50);
  ToAssetIdentifierIn({"PETR4", 'B', 0}, record);
  EXPECT_EQ(record.TickerLength, 5);
  EXPECT_EQ(std::u16string(record.Ticker.begin(), 6), u"PETR4A");
}

TEST(HostRecord, BookEntriesOfOtherVersionsStayAsTheyAre) {
  const BookOffer offer{45'000.5, 30.5, 100, 3, 77};  // a Wednesday
  TMarketDepthEntry entry;
  ASSERT_TRUE(TryBookOfferToMarketDepthEntry(offer, entry));
  EXPECT_EQ(entry.OfferDate.wDayOfWeek, 3);
  EXPECT_EQ(entry.OfferDate.wHour, 12);
  EXPECT_EQ(entry.OfferID, 77);

  entry.Version = 1;
  EXPECT_FALSE(TryBookOfferToMarketDepthEntry({}, entry));
  EXPECT_EQ(entry.OfferID, 77);
}

}  // namespace
}  // namespace kestro
