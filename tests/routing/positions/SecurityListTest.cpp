/*
 * Tests how stored security lists are read back and how one manager serves many requests for them.
 * The helpers build a list file byte by byte, so that damaged entries can stand between whole ones
 * under a chosen date. The request test puts a counting feed behind g_DataFeeder, takes one list
 * from disk and the others from posted messages, and clears the pointer at the end because the
 * feed is a local variable.
 */
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"
#include "routing/positions/RoteamentoAccountOCOPreviewU.h"
#include "routing/positions/SecurityListManagerU.h"
#include "support/RecordingFeed.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

template <class T>
std::string Bytes(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The length counts the whole entry with both marks and itself: 12 fixed bytes and the two texts,
// so 26 for PETR4 and Petrobras. lengthError falsifies that number only, not the bytes.
std::string Entry(const std::string& ticker, const std::string& name, int32_t lengthError = 0) {
  const auto length = static_cast<int32_t>(12 + ticker.size() + name.size()) + lengthError;
  return "\2" + Bytes(length) + Bytes(static_cast<uint16_t>(ticker.size())) + ticker + std::string("\0B", 2) +
         Bytes(static_cast<uint16_t>(name.size())) + name + "\3";
}

void Store(const std::string& name, TDateTime stored, const std::string& entries) {
  platform::CreateFolders(GetModuleFolder() + "SecurityLists");
  platform::WriteWholeFile(GetModuleFolder() + "SecurityLists/" + name + ".dat",
                           "\1" + Bytes(stored) + entries);
}

TEST(SecurityLists, AreReadAsFarAsTheyAreWhole) {
  const std::string good = Entry("PETR4", "Petrobras") + Entry("VALE3", "");
  // A length that is one too long, negative (17 - 300 = -283) or past the end of the file costs
  // only its own entry. Reading goes on at the next whole one, so PETR4, VALE3 and B remain, and
  // the lone start mark at the end adds nothing.
  Store("slslExchangeTickers66_ntSpot", CurrentDate(),
        Entry("BAD1", "x", 1) + Entry("BAD2", "x", -300) + good + Entry("BAD3", "x", 20'000) +
            Entry("B", "") + "\2");
  const auto list = LoadSecurityList(TSecurityListType::slslExchangeTickers, "66_ntSpot");
  ASSERT_TRUE(list);
  ASSERT_EQ(list->size(), 3);
  EXPECT_EQ((*list)[0].AssetID, (TAssetIdentifier{"PETR4", 'B', 0}));
  EXPECT_EQ((*list)[0].NiceName, "Petrobras");
  // 0.05 of a day is 72 minutes, which already makes a ticker list too old. A search list still
  // counts after six days but not after seven.
  Store("slslExchangeTickers66_ntSpot", CurrentDate() - 0.05, good);
  EXPECT_FALSE(LoadSecurityList(TSecurityListType::slslExchangeTickers, "66_ntSpot"));
  Store("slSearchx", CurrentDate() - 6, good);
  EXPECT_TRUE(LoadSecurityList(TSecurityListType::slSearch, "x"));
  Store("slSearchx", CurrentDate() - 7, good);
  EXPECT_FALSE(LoadSecurityList(TSecurityListType::slSearch, "x"));
}

TEST(SecurityLists, AreAskedForOnce) {
  struct TAsker final : ISecurityListNotifiable {
    void OnSecurityList(const TSecurityAssetIDList& list, const SecurityList&) override {
      nCount += list.size();
    }
    size_t nCount = 0;
  } asker;
  struct TFeed final : TRecordingFeed {
    void RequestFromLumeran(const TServerRequest&, TLumeranCall) override { ++nAsked; }
    int nAsked = 0;
  } feed;
  g_DataFeeder = &feed;
  Store("slslExchangeTickers66_ntSpot", CurrentDate(), Entry("PETR4", ""));
  RunOnThread([&] {
    TSecurityListManager manager;
    manager.RequestSecurityList(&asker,
                                {"", 66, TSecurityListType::slslExchangeTickers, TBrevantiType::ntSpot});
    EXPECT_EQ(asker.nCount, 1);
    for (int i = 0; i < 2; ++i)
      manager.RequestSecurityList(&asker, {"PETR4", 66, TSecurityListType::slOptionBuy});
    // Two equal questions make one request, and the ticker list made none because the stored file
    // answered it.
    EXPECT_EQ(feed.nAsked, 1);
    manager.RequestSecurityList(&asker, {"PETR4", 66, TSecurityListType::slOptionBuyAndSell});
    manager.RequestSecurityList(&asker, {"PETR4", 66, TSecurityListType::slOptionSell});  // is on its way
    EXPECT_EQ(feed.nAsked, 2);

    // Whoever wants both waits for both.
    const auto answerTo = [](const SecurityList& request, const char* ticker) {
      auto result = std::make_unique<TResultSecurityList>();
      result->Security = request;
      result->AssetList = TSecurityAssetIDList{{.AssetID = {ticker, request.nBolsa, 0}}};
      // The answer travels through the message queue, which is emptied here before anyone looks at
      // the count.
      SafePostMessage(g_hSecurityListWnd, WM_ASSET_SECURITY_LIST, std::move(result));
      platform::Message message;
      while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    };
    const auto answer = [&](TSecurityListType type, const char* ticker) {
      answerTo({"PETR4", 66, type}, ticker);
    };
    asker.nCount = 0;
    answer(TSecurityListType::slOptionSell, "PETRO385");
    EXPECT_EQ(asker.nCount, 1);
    answer(TSecurityListType::slOptionBuy, "PETRC385");
    // Both requests for buy options get one asset each and the one for both kinds gets two, so the
    // count goes from 1 to 5.
    EXPECT_EQ(asker.nCount, 1 + 2 * 1 + 2);

    // Some exchanges are one market.
    asker.nCount = 0;
    for (const uint8_t exchange : {'R', '`'}) {
      const SecurityList tickers{.nBolsa = exchange,
                                 .slType = TSecurityListType::slslExchangeTickers,
                                 .ntType = TBrevantiType::ntUnknown};
      manager.RequestSecurityList(&asker, tickers);
      answerTo(tickers, "EURUSD");
    }
    // Two answers of one asset each count as 3, because what came for the first exchange counts
    // again for the second.
    EXPECT_EQ(asker.nCount, 1 + 2);
  });
  g_DataFeeder = nullptr;
}

TEST(OCOPreview, EndsWithTheAnswerToItsRequest) {
  TRoteamentoAccountOCOPreview preview;
  preview.SetPreview(TMessageID{5}, {{.dPrice = 10}});
  preview.OnOCOStrategyResult({.nMessageID = TMessageID{4}});
  EXPECT_EQ(preview.List().size(), 1);
  preview.OnOCOStrategyResult({.nMessageID = TMessageID{5}});
  EXPECT_EQ(preview.List().size(), 0);
}

}  // namespace
}  // namespace kestro::test
