#include <gtest/gtest.h>

#include "InfoSession.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/ShopProtocolDecoderU.h"
#include "records/AssetDataTypesU.h"
#include "records/NewsDataTypesU.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::RunOnThread;
using test::WaitFor;
using TTexts = std::vector<std::string>;

// A logged-in client, and a program that shows news.
struct TScene {
  TScene() { g_NewsManager = g_MainWindowHandle = window.Id(); }
  ~TScene() { g_NewsManager = g_MainWindowHandle = 0; }
  void Send(const std::string& frame) { session.Line().Send(frame); }

  std::vector<NewsHistoryResultRec> histories;
  std::vector<NewsBodyResultRec> bodies;
  std::vector<NewsAgenciesResultRec> agencies;
  std::vector<CommentResultRec> comments;
  std::vector<TShopResultLanguage> languages;
  platform::Window window{[this](platform::Message& message) {
    if (auto record = message.Take<NewsHistoryResultRec>()) histories.push_back(std::move(*record));
    if (auto record = message.Take<NewsBodyResultRec>()) bodies.push_back(std::move(*record));
    if (auto record = message.Take<NewsAgenciesResultRec>()) agencies.push_back(std::move(*record));
    if (auto record = message.Take<CommentResultRec>()) comments.push_back(std::move(*record));
    if (auto record = message.Take<TShopResultLanguage>()) languages.push_back(std::move(*record));
  }};
  test::TInfoSession session;
};

struct TItem {
  uint8_t agency = 1;
  uint8_t priority = 0;
  TTexts tickers;
  uint8_t feeling = 0;
};
std::string History(const std::vector<TItem>& items, bool last = true) {
  TFrameWriter frame(18);
  frame.Byte(1).Bytes(std::string(9, 'x')).Byte(42).Word(static_cast<uint16_t>(items.size()));
  for (const TItem& item : items) {
    frame.Byte(item.agency).Byte(2).Text8("by").Text8("id").Byte(item.priority).Byte(1);
    frame.Byte(1).Bytes("\x02\0\x48\0\x20\x20"s);  // the headline "H†" in UTF-16
    frame.Word(2).Text8("B").Text8("");
    frame.Word(static_cast<uint16_t>(item.tickers.size()));
    for (const std::string& ticker : item.tickers) frame.Text8(ticker);
    frame.Double(45'000).Double(45'001).Bool(true).Text8("link");
    frame.Byte(item.feeling).Bytes(std::string(7, 'x')).Bool(true);
  }
  return frame.Bool(last).Finish();
}

TEST(News, ListsItemsWithTheTickersInUse) {
  RunOnThread([] {
    TScene scene;
    const std::vector<TAssetIdentifier> inUse{
        {"ABCD4", 'B', 0}, {"WXYZ3", 'B', 0}, {"ABCD3", 'B', 0}, {"ABCD3", 'F', 0}};
    scene.session.Client().Request(WM_INFO_TICKERS, inUse);
    scene.session.Client().Request(WM_NEWS_SUBSCRIBE_AGENCY, NewsAgencySubscribeRec{true, 3});
    EXPECT_EQ(scene.session.Sent(19, 1), TTexts{"\x02\x13\x08\0\0\x03\x01\x03"s});

    scene.Send(History({{.agency = 3, .tickers = {"ABCD", "WXYZ3"}, .feeling = 255},
                        {.agency = 1, .tickers = {"WXYZ3", "ABCD"}, .feeling = 2}},
                       false));
    scene.Send(History({{.agency = 7, .priority = 2, .tickers = {}, .feeling = 1}}));
    scene.Send(History({}));
    ASSERT_TRUE(WaitFor([&] { return scene.histories.size() == 2; }));
    const NewsHistoryResultRec& history = scene.histories[0];
    EXPECT_EQ(history.nAgencyCode, 7);
    EXPECT_EQ(history.nReplyAgencyCode, 42);
    ASSERT_EQ(history.lstNews.size(), 3u);
    const NewsDesc& news = history.lstNews[0];
    EXPECT_EQ(news.strHeadline, "H†");
    EXPECT_EQ(news.lstBolsa, TTexts{"B"});
    EXPECT_EQ(news.strOriginalLink, "link");
    EXPECT_TRUE(news.bHasBody);
    const std::tuple<int, int, TTexts> expected[] = {
        {3, 255, {"ABCD", "ABCD3", "ABCD4", "WXYZ3"}}, {0, 0, {"WXYZ3", "ABCD"}}, {2, 1, {}}};
    for (size_t index = 0; index < 3; ++index) {
      const NewsDesc& item = history.lstNews[index];
      EXPECT_EQ(std::tuple(int{item.nPriority}, int{item.nfFeeling}, item.lstTicker), expected[index]);
    }
    EXPECT_EQ(scene.histories[1].nAgencyCode, 255);
    EXPECT_TRUE(scene.histories[1].lstNews.empty());
  });
}

std::string Body(std::string_view utf16, bool last, uint16_t comments = 2) {
  return TFrameWriter(18)
      .Byte(2)
      .Byte(0)
      .Int64(0)
      .Byte(1)
      .Byte(2)
      .Text8("post1")
      .Word(comments)
      .Byte(1)
      .Word(static_cast<uint16_t>(utf16.size() / 2))
      .Bytes(utf16)
      .Bool(last)
      .Byte(1)
      .Finish();
}
std::string Comment(int64_t series, std::string_view text, bool last) {
  return TFrameWriter(18)
      .Byte(3)
      .Byte(0)
      .Int64(series)
      .Byte(1)
      .Byte(2)
      .Text8("reply")
      .Text8("post1")
      .Byte(0)
      .Text8(text)
      .Double(0)
      .Double(0)
      .Bool(true)
      .Bool(last)
      .Finish();
}

TEST(News, JoinsBodiesAndCommentsAndAsksAgainForWhatALostConnectionCut) {
  RunOnThread([] {
    TScene scene;
    scene.session.Client().Request(WM_NEWS_BODY, NewsBodyRequestRec{1, 2, 9, 45'000, "post1"});
    const std::string request =
        TFrameWriter(18).Bytes("\x01\x02\0\x09\0\0\0\0\0\0\0\x01\x02\x05\0post1"s).Double(45'000).Finish();
    EXPECT_EQ(request.size(), 33u);
    EXPECT_EQ(scene.session.Sent(18, 1), TTexts{request});
    scene.session.LoseConnection();
    EXPECT_EQ(scene.session.Sent(18, 1), TTexts{request});

    // The first part comes twice, since the connection is lost behind it. A character lies across two parts.
    const std::string smile = "\x3D\xD8\0\xDE"s;
    scene.Send(Body("A\0"s + smile.substr(0, 2), false));
    scene.session.LoseConnection();
    scene.Send(Body("A\0"s + smile.substr(0, 2), false) + Body(smile.substr(2), false) + Body("Z\0"s, true));
    scene.Send(Comment(2, "one ", false) + Comment(2, "text", true) + Comment(2, "two", true));
    ASSERT_TRUE(WaitFor([&] { return !scene.comments.empty(); }));
    ASSERT_EQ(scene.bodies.size(), 1u);
    EXPECT_EQ(scene.bodies[0].strBodyText, "A😀Z");
    EXPECT_EQ(scene.bodies[0].nTotalComments, 2);
    ASSERT_EQ(scene.comments[0].lstComments.size(), 2u);
    EXPECT_EQ(scene.comments[0].lstComments[0].strText, "one text");
    EXPECT_EQ(scene.comments[0].strMsgRootID, "post1");
    EXPECT_TRUE(scene.session.Sent(18, 0).empty()) << "the body has been answered";
  });
}

TEST(News, KeepNoAnswerWithoutAnEnd) {
  RunOnThread([] {
    TScene scene;
    for (int part = 0; part < 10'000; ++part) scene.Send(Body("A\0"s, false));
    scene.Send(Body("Z\0"s, true, 1));
    for (int comment = 0; comment <= 10'000; ++comment) scene.Send(Comment(2, "more than announced", true));
    scene.Send(Body("Z\0"s, true, 1) + Comment(2, "text", true));
    ASSERT_TRUE(WaitFor([&] { return scene.comments.size() == 2; }));
    EXPECT_EQ(scene.bodies[0].strBodyText, "Z");
    EXPECT_EQ(scene.comments[1].lstComments.size(), 1u);
  });
}

TEST(News, AsksForHistoryAndAgencies) {
  RunOnThread([] {
    TScene scene;
    scene.session.Client().Request(WM_NEWS_HISTORY, NewsHistoryRequestRec{1, 2, 50, 45'000, 45'001, 9});
    scene.session.Client().Request(WM_NEWS_AGENCIES, NewsAgenciesRequestRec{7, 45'000});
    const TTexts sent = scene.session.Sent(18, 2);
    EXPECT_EQ(sent,
              (TTexts{TFrameWriter(18)
                          .Bytes("\x01\x01\0\x09\0\0\0\0\0\0\0\x01"s)
                          .Double(45'000)
                          .Double(45'001)
                          .Integer(50)
                          .Finish(),
                      TFrameWriter(18).Bytes("\xFA\0\x01\x07\0\0\0\0\0\0\0"s).Double(45'000).Finish()}));
    scene.Send(TFrameWriter(18).Byte(0).Byte(1).Int64(7).Text8("refused").Finish());
    scene.Send(TFrameWriter(18).Byte(0).Byte(0).Int64(7).Text8("file").Finish());
    ASSERT_TRUE(WaitFor([&] { return !scene.agencies.empty(); }));
    EXPECT_EQ(scene.agencies[0].strFile, "file");
  });
}

TEST(Shop, TellsWhetherTheLanguageHasChanged) {
  RunOnThread([] {
    TScene scene;
    const auto answer = [](uint8_t kind, uint8_t language, bool success) {
      return TFrameWriter(24).Byte(kind).Byte(9).Bool(success).Byte(language).Byte(9).Text8("não").Finish();
    };
    scene.Send(answer(1, 3, true) + answer(2, 1, true) + answer(1, 1, false));
    ASSERT_TRUE(WaitFor([&] { return !scene.languages.empty(); }));
    EXPECT_EQ(scene.languages[0].plLanguage, TKestroLanguage::EN_US);
    EXPECT_FALSE(scene.languages[0].bSuccess);
    EXPECT_EQ(scene.languages[0].strMessage, "não");
  });
}

}  // namespace
}  // namespace kestro
