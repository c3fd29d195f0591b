/*
 * Logs a few order records in parts, lets the script put the texts together again, and expects
 * just what ToString gave, in the same order.
 */
#include <gmock/gmock.h>

#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/FmtBlock.h"
#include "logging/LogFiles.h"
#include "logging/LogStartU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {
namespace {

// Records have one format for both logs: what the structured one keeps in parts reads as their text.
TEST(RecordLog, StructuredEntriesReadAsTheTextsOfTheirRecords) {
  std::vector<std::string> expected;
  InitializeLogs();
  for (const int64_t amount : {0, 1, -12'345'678, 100'000'000}) {
    KrellOrderRec order;
    // The percent sign comes in as an argument and must not be taken for a placeholder.
    order.strAccountID = "100% conta nº " + std::to_string(amount);
    order.AssetID = {"PETR4", 'B', 0};
    order.curBrokerage = {amount};
    // A third of 1 or of 100'000'000 has endless decimals, so both ways must round alike.
    order.dPrice = static_cast<double>(amount) / 3;
    order.dtCreationDate = 45429.4375;
    expected.push_back(order.ToString());
    LogStructured(order.ToFmtBlock());
  }
  FinalizeLogs();

  std::vector<std::string> read;
  for (const std::string& line : test::CheckLogs(GetModuleFolder() + "Logs")) {
    const std::string text = SplitText(line, '\t').back();
    // Passes over entries that the log writes on its own.
    if (text.starts_with("BrokerID=")) read.push_back(text);
  }
  EXPECT_THAT(read, testing::ElementsAreArray(expected));
}

}  // namespace
}  // namespace kestro
