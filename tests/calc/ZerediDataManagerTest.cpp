/*
 * Feeds a data manager with posted answers, errors and service states, and checks what its
 * subscriber hears and what it asks of the data feed. The subscriber writes a diary and the feed
 * keeps the ids of its requests, so each side is compared as one ordered record. A small second
 * test checks the texts for the axes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "calc/ZerediDataManagerU.h"
#include "calc/ZerediUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro {
namespace {

struct TFeed final : test::TIdleDataFeed {
  void TellInfo(platform::Message request) override { Requests.push_back(request.id); }
  std::vector<uint32_t> Requests;
};

struct TSubscriber final : IZerediSubscriber {
  void OnARRGData(const std::string& ticker, const TARRGDataResponse* data, TZerediErrorCode code) override {
    // An entry is the ticker, the quality of the first quarter or "none", and the code directly
    // behind it. Quality 1 with code 0 becomes "PETR4 1.0000000 ".
    Diary += ticker + (data ? " " + std::to_string(data->lstQuarters.front().dCompanyQuality) : " none") +
             std::to_string(static_cast<int>(code)) + " ";
  }
  // An exception ends the subscription: the second PETR4 answer, posted after this one, leaves no
  // entry in the diary.
  void OnATVData(const std::string&, const TZerediATVSubscriber*, TZerediErrorCode) override {
    throw std::runtime_error("leaves");
  }
  void OnATVHistoryData(const std::string&, const TZerediATVHistoryDataResponse*, TZerediErrorCode) override {
  }
  std::string Diary;
};

TEST(ZerediDataManager, KeepsAnswersAndAsksAgainWhenTheServiceIsBack) {
  test::RunOnThread([] {
    TFeed feed;
    g_DataFeeder = &feed;
    TSubscriber subscriber;
    TZerediDataManager manager(g_ZerediDataManagerHandle);
    manager.Subscribe(&subscriber);
    const auto post = [](uint32_t message, auto record, int64_t lParam = 0) {
      SafePostMessage(g_ZerediDataManagerHandle, message,
                      std::make_unique<decltype(record)>(std::move(record)), 0, lParam);
    };
    TARRGDataResponse answer{.strTicker = "PETR4"};
    // Quality 2 comes first here but the diary expects 1, so the quarters reach the subscriber in
    // another order than they arrived.
    answer.lstQuarters = {{.dCompanyQuality = 2}, {.dCompanyQuality = 1}};
    post(WM_ZEREDI_ARRG_DATA, answer);
    post(WM_ZEREDI_ARRG_DATA_ERROR, std::string("PETR4"), 2);
    post(WM_ZEREDI_ATV_DATA, TZerediATVSubscriber{.strTicker = "VALE3"});
    post(WM_ZEREDI_ARRG_DATA, answer);  // the subscriber has left by throwing
    // Only a change to 5 leads to requests. The first 5 asks for both kinds of data, the repeated
    // 5 asks nothing, and the 5 after 0 asks for both again, which makes four.
    for (const int state : {5, 5, 0, 5})
      SafePostMessage(g_ZerediDataManagerHandle, WM_SERVICE_STATE, 0, state);
    platform::Message message;
    while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    EXPECT_EQ(subscriber.Diary, "PETR4 1.0000000 PETR4 none2 ");
    EXPECT_THAT(feed.Requests,
                testing::ElementsAre(WM_REQUEST_ZEREDI_ARRG_DATA, WM_REQUEST_ZEREDI_ATV_SUBSCRIBER,
                                     WM_REQUEST_ZEREDI_ARRG_DATA, WM_REQUEST_ZEREDI_ATV_SUBSCRIBER));
    // The feed is a local object, so the global pointer must not outlive it.
    g_DataFeeder = nullptr;
  });
}

TEST(ZerediTexts, NameTheAxes) {
  // The legend shows the letter in brackets, while the hint uses the name of the axis without it.
  EXPECT_EQ(ZerediLegend('X'), "Direção(X)");
  EXPECT_EQ(ZerediHint("LegendX", "LegendX"), "#Direção##Direção");
}

}  // namespace
}  // namespace kestro
