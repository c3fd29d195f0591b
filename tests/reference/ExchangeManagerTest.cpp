/*
 * Checks the registry of exchanges: replays that stand for another exchange, notices to
 * subscribers, the saved files, and the names and contract sizes derived from a code. Most tests
 * fill a manager of their own through Add and then ask it. The names and icons come from free
 * functions that look at g_ExchangeManager, so that test creates the global manager first and
 * destroys it at the end.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "reference/ExchangeManagerU.h"
#include "reference/ExchangeNamesU.h"

namespace kestro {
namespace {

// Moves the record to the heap and gives the manager ownership of it, so tests can write records
// in place.
void Add(TExchangeManager& exchanges, ExchangeInfoRec info) {
  exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(std::move(info)));
}

std::string DataFile(std::string_view name) { return GetModuleFolder() + std::string(name); }

TEST(ExchangeManager, TreatsAReplayAsTheExchangeThatItReplays) {
  TExchangeManager exchanges;
  EXPECT_TRUE(exchanges.IsBovespa('B'));
  EXPECT_FALSE(exchanges.IsBovespa('b'));
  // A code that is no replay, or has none, is answered with itself.
  EXPECT_EQ(exchanges.GetReplayOrigExchange('b'), 'b');
  EXPECT_EQ(exchanges.GetReplayExchange('`'), '`');

  // Both replay the same exchange, but only 7 is marked new, so it is preferred as the replay of
  // '`'. Once 7 is removed, the answer falls back to 255.
  Add(exchanges, {.nExchange = 7, .bReplay = true, .nReplayOriginalExchange = '`', .bNew = true});
  Add(exchanges, {.nExchange = 255, .bReplay = true, .nReplayOriginalExchange = '`'});
  EXPECT_TRUE(exchanges.IsReplay(7));
  // Replays are known through IsReplay and do not count as exchanges of their own.
  EXPECT_FALSE(exchanges.HasExchange(7));
  EXPECT_TRUE(exchanges.IsThisExchange(7, TExchangeGroup::Marrowick));
  EXPECT_TRUE(exchanges.IsTallowmere(7));
  EXPECT_FALSE(exchanges.IsRerize(7));
  EXPECT_TRUE(exchanges.IsRerize(255)) << "its own code counts, too";
  EXPECT_EQ(exchanges.GetReplayExchange('`'), 7) << "the one that was told of in this run";

  exchanges.Remove(7);
  EXPECT_FALSE(exchanges.IsReplay(7));
  EXPECT_EQ(exchanges.GetReplayExchange('`'), 255);
}

struct TListener final : IExchangeInfoNotifiable {
  TListener(std::string name, std::string& diary) : m_Name(std::move(name)), m_Diary(diary) {}
  void UpdateExchangeInfo(const ExchangeInfoRec& info) override {
    // Written before the throw, so the diary also shows the call that failed.
    m_Diary += m_Name + std::to_string(info.nDeferringSeconds) + " ";
    if (m_Throws) throw std::runtime_error("no");
  }
  std::string m_Name;
  std::string& m_Diary;
  bool m_Throws = false;
};

TEST(ExchangeManager, TellsOfChangesThoseWithPriorityFirst) {
  TExchangeManager exchanges;
  std::string diary;
  TListener low("low", diary), high("high", diary), other("other", diary), faulty("faulty", diary);
  faulty.m_Throws = true;
  // The faulty listener comes first among those with priority, which shows that its exception does
  // not keep the others from being told.
  exchanges.AddInfoSubscriber('B', &low, false);
  exchanges.AddInfoSubscriber('B', &faulty, true);
  exchanges.AddInfoSubscriber('B', &high, true);
  exchanges.AddInfoSubscriber('F', &other, true);

  Add(exchanges, {.nExchange = 'B'});
  Add(exchanges, {.nExchange = 'B', .bNew = true});  // no change that matters
  // The delay goes from 0 to 900, which is a change that matters. The faulty listener threw at the
  // first notice and is not told again, and the one for 'F' hears nothing about 'B'.
  Add(exchanges, {.nExchange = 'B', .nDeferringSeconds = 900});
  EXPECT_EQ(diary, "faulty0 high0 low0 high900 low900 ");
  EXPECT_EQ(exchanges.GetDeferringSeconds('B'), 900);

  exchanges.RemoveInfoSubscriberAll(&high);
  exchanges.RemoveInfoSubscriber('B', &low);
  // The delay drops back to 0, which would be told if anyone were still subscribed.
  Add(exchanges, {.nExchange = 'B'});
  EXPECT_EQ(diary, "faulty0 high0 low0 high900 low900 ");
}

TEST(ExchangeManager, KeepsWhatTheServersToldInThisRun) {
  {
    TExchangeManager exchanges;
    Add(exchanges, {.strName = "Old", .nExchange = 'X'});
    // The colon and the line break would split the record, so both are saved as spaces: "Câmbio:
    // a" gets two in a row. The code ':' is no problem, as it is written as the number 58.
    Add(exchanges, {.strName = "Câmbio: a\nb",
                    .nExchange = ':',
                    .bNew = true,
                    .bIsDeferred = true,
                    .nDeferringSeconds = 900});
    Add(exchanges, {.nExchange = 253, .bReplay = true, .nReplayOriginalExchange = 'F', .bNew = true});
    exchanges.SaveToFile();
  }
  // "Old" is missing because it was not marked new. The replay of 'F' names its original as 70.
  EXPECT_EQ(platform::ReadWholeFile(DataFile("exchangeinfo2.dat")),
            "C\xE2mbio  a b:58:False:0:False:True:900\r\n:253:True:70:False:False:0\r\n");
  TExchangeManager exchanges;
  exchanges.LoadFromFile();
  EXPECT_EQ(exchanges.GetExchanges(), std::vector<uint8_t>{':'});
  EXPECT_EQ(exchanges.GetExchangeInfo(':')->strName, "Câmbio  a b");
  EXPECT_TRUE(exchanges.IsBMF(253));
  exchanges.SaveToFile();  // nothing new: all of it again
  exchanges.LoadFromFile();
  EXPECT_EQ(exchanges.GetExchanges().size(), 1u);
}

TEST(ExchangeManager, ReadsOldFilesAndPassesOverDamagedLines) {
  // In this older format, codes are letters. Spaces around fields are trimmed and a bare line feed
  // ends a line too. The line with three fields and the one with "maybe" are passed over.
  platform::WriteWholeFile(
      DataFile("exchangeinfo.dat"),
      "/ a comment\r\n\r\nshort:B:False\r\n Bovespa : B :False:0\nReplay:r:true:F:0:1:5\r\n"
      "bad:C:maybe:0\r\n");
  TExchangeManager exchanges;
  exchanges.LoadFromFile();
  EXPECT_EQ(exchanges.GetExchanges(), std::vector<uint8_t>{'B'});
  EXPECT_EQ(exchanges.GetExchangeInfo('B')->strName, "Bovespa");
  EXPECT_EQ(exchanges.GetReplayOrigExchange('r'), 'F');
  // Read as format 2, the 'F' is no number, so the line fails and the replay known from the first
  // load is gone as well.
  exchanges.LoadFromFileExchange(DataFile("exchangeinfo.dat"), 2);
  EXPECT_FALSE(exchanges.IsReplay('r')) << "there the original is a number";
}

TEST(ExchangeManager, NamesExchanges) {
  CreateExchangeManager();
  TExchangeManager& exchanges = *g_ExchangeManager;
  // Replay 1 has no name and takes that of its original, 2 keeps its own, and 3 ends up as plain
  // "Replay".
  Add(exchanges, {.nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'W'});
  Add(exchanges,
      {.strName = "CME of last week", .nExchange = 2, .bReplay = true, .nReplayOriginalExchange = 'M'});
  Add(exchanges, {.nExchange = 3, .bReplay = true, .nReplayOriginalExchange = 'N'});
  Add(exchanges, {.strName = "Binance", .nExchange = 'Q'});
  Add(exchanges, {.strName = "Told", .nExchange = 'd'});
  const std::pair<int, std::string> names[] = {
      {1, "Saxo"},      {2, "CME of last week"}, {3, "Replay"}, {'#', "BMF"},    {'B', "Bovespa"},
      {'Q', "Binance"}, {16, "Tarnvel Crypto"},  {'d', "Told"}, {'e', "Solvint"}};
  for (const auto& [code, name] : names) EXPECT_EQ(GetExchangeName(static_cast<uint8_t>(code), false), name);
  // The ampersand is doubled because a single one marks the shortcut letter in Windows captions.
  EXPECT_EQ(GetExchangeName('F', true), "BM&&F");

  const std::pair<int, std::string_view> icons[] = {
      {1, "PngStockSaxo"}, {253, "AppIconImageList_21"}, {'+', "PngExchangeBlockFills"}, {'z', ""}};
  for (const auto& [code, icon] : icons)
    EXPECT_EQ(GetExchangeIconName(static_cast<uint8_t>(code)), icon) << code;

  EXPECT_EQ(exchanges.GetlstExchangesPrior(), std::vector<uint8_t>{'Q'});
  const std::vector<uint8_t> references = exchanges.AllPriorityReferenceLst();
  EXPECT_EQ(references.front(), 'Q');
  EXPECT_EQ(references.size(), kCryptoExchanges.size() - 9);
  DestroyExchangeManager();
}

TEST(ExchangeManager, KnowsTheContractsOfFutures) {
  const TExchangeManager exchanges;
  // The multiplier depends on ticker and exchange together: DOLZ24 gives 50 on 'F' but 1 on 'B',
  // and DOL without a contract month gives 1 even on 'F'.
  const std::tuple<std::string, char, double> cases[] = {{"DOLPRO", 'F', 10},  {"DOLZ24", 'F', 50},
                                                         {"WINZ24", '#', 0.2}, {"INDZ24", 'F', 1},
                                                         {"DOL", 'F', 1},      {"DOLZ24", 'B', 1}};
  for (const auto& [ticker, exchange, multiplier] : cases) {
    EXPECT_EQ(exchanges.GetDefaultContractMultiplier({ticker, static_cast<uint8_t>(exchange)}), multiplier)
        << ticker;
  }
  EXPECT_EQ(exchanges.GetDefaultQtdIncrement({"BTCUSD", 'Q'}), 1e-8);
}

}  // namespace
}  // namespace kestro
