/*
 * Drives the client's strategy store through a test session and checks the frames and records it
 * produces. A test hands over a request with Ask, reads the frame that went out with Sent, plays
 * the server with Answer, and takes the record that the store gives back. Requests are numbered
 * from 1 within a session and answers name that number, so the ids in a test depend on the
 * requests before them. The last test uses a callback as the server and carries a whole file both
 * ways.
 */
#include <gtest/gtest.h>

#include <random>

#include "CommunitySession.h"
#include "OtherAnswers.h"
#include "community/StrategyStoreDataTypesU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using namespace test;

constexpr char kStore = 33;

struct TScene {
  explicit TScene(const TInfoSession::TAnswer& answer = nullptr) : session(answer) {
    g_MainWindowHandle = session.Window();
  }
  // Runs before the session member is destroyed, so the global handle does not outlive the window
  // it names.
  ~TScene() { g_MainWindowHandle = 0; }
  // Gives "nothing" when fewer than index + 1 frames are there, so a comparison fails with a
  // readable value instead of reading beyond the vector.
  std::string Sent(size_t index) {
    const std::vector<std::string> frames = session->Sent(kStore, index + 1);
    return frames.size() > index ? frames[index] : "nothing";
  }

  TCommunitySession session;
};

// Behind the 4 bytes that Frame puts in front, the type lies at offset 4, the version at 5, the id
// at 6 to 13 and the first field at 14. Tests that cut or index frames rely on this.
std::string Request(int type, int version, int64_t id, const std::string& fields) {
  return Frame(kStore, B(type) + B(version) + L(id) + fields);
}

TPlanDescription Plan() {
  TPlanDescription plan;
  plan.siStrategy.strPlanName = "plan";
  plan.siStrategy.scCategory.bAlarm = true;
  plan.siStrategy.dPriceMonthly = 1.5;
  plan.arModules = {4, 5};
  return plan;
}

TEST(StrategyStore, WritesItsRequestsFieldByField) {
  RunOnThread([] {
    TScene scene;
    TStrategySearchQuery query{.strKey = "é", .nStartPos = 1, .nItemCount = 2, .bAscending = true};
    query.ctCodeType = store::TCodeType::Available;
    for (int times = 0; times < 2; ++times) {  // an equal one that waits is enough
      scene.session.Ask(WM_SS_REQUEST_CREATE_PLAN, Plan());
      scene.session.Ask(WM_SS_REQUEST_SEARCH_STRATEGY, query);
    }
    scene.session.Ask(WM_SS_REQUEST_PLAN_ACTION, TPlanActionRequest{42, TPlanAction::paEnable});
    scene.session.Ask(WM_SS_REQUEST_DELETE_MEDIA, TDeleteMediaReq{42, "f"});
    scene.session.Ask(WM_SS_REQUEST_NAME_CHECK, TNameCheckRequest{TNameType::ntPlan, "n"});
    scene.session.Ask(WM_SS_REQUEST_CONTRACT_SIGN, int64_t{42});
    scene.session.Ask(WM_SS_REQUEST_CONTRACT, int64_t{42});
    scene.session.Ask(WM_SS_REQUEST_GALLERY_MEDIA, int64_t{42});
    scene.session.Ask(WM_SS_REQUEST_MEDIA_FILE, int64_t{42});
    const std::string flags = B(0) + B(0) + B(1) + B(0) + B(0) + B(0), none(6, '\0');
    // The ids run from 1 to 9 without a gap although the first two requests were asked twice: the
    // repeats took neither a frame nor an id.
    const std::vector<std::string> expected = {
        Request(3, 1, 1,
                L(-1) + T("") + T("plan") + T("") + T("") + L(-1) + flags + B(0) + B(0) + B(0) + D(1.5) +
                    D(0) + D(0) + T("") + W(2) + I(4) + I(5) + W(0) + B(0)),
        Request(7, 2, 2, T("é") + none + I(1) + I(2) + B(0) + B(1) + B(0) + B(0) + B(0) + B(1)),
        Request(5, 0, 3, L(42) + B(3)),
        Request(6, 0, 4, L(42) + T("f")),
        Request(8, 1, 5, B(1) + T("n")),
        Request(9, 0, 6, L(42) + B(1)),
        Request(10, 0, 7, L(42)),
        Request(11, 0, 8, L(42)),
        Request(2, 1, 9, L(42) + L(0))};
    EXPECT_EQ(scene.session->Sent(kStore, expected.size()), expected);

    // Half a description is not published.
    TPlanDescription plan = Plan();
    plan.siStrategy.strDescriptionLong = std::string(4'000, 'x');
    // No server answer is given here, so the failed record comes from the client itself.
    scene.session.Ask(WM_SS_REQUEST_CREATE_PLAN, plan);
    EXPECT_FALSE(scene.session.NextRecord<TEditCreateResultRec>(WM_STRATEGY_STORE_NOTIFY_EDIT_OR_CREATE_PLAN)
                     .bSuccess);
  });
}

TEST(StrategyStore, AnswersEveryRequest) {
  RunOnThread([] {
    TScene scene;
    scene.session.Answer(Frame(17, B(12) + B(5)));
    // The store's own first request takes id 1, so the plan created below is request 2.
    EXPECT_EQ(scene.Sent(0), Request(1, 0, 1, ""));
    scene.session.Ask(WM_SS_REQUEST_CREATE_PLAN, Plan());
    scene.Sent(1);
    // The answer names request 2, reports success and gives the new strategy the number 42, which
    // the store then uses to ask for the contract unprompted.
    scene.session.Answer(Store(3, B(0) + L(2) + B(1) + L(42) + T("") + B(0)));
    EXPECT_EQ(scene.session.NextRecord<TEditCreateResultRec>(WM_STRATEGY_STORE_NOTIFY_EDIT_OR_CREATE_PLAN)
                  .nStrategyID,
              42);
    EXPECT_EQ(scene.Sent(2), Request(10, 0, 3, L(42))) << "the contract of the new strategy";
    // The last byte of each part tells whether it ends the text: 0 keeps "con" waiting, 1 joins
    // "tract" to it and lets the record go out.
    scene.session.Answer(Store(7, B(0) + L(3) + L(42) + T("con") + B(0)) +
                         Store(7, B(0) + L(3) + L(42) + T("tract") + B(1)));
    EXPECT_EQ(scene.session.NextRecord<TContractResultRec>(WM_STRATEGY_STORE_NOTIFY_CONTRACT).strContract,
              "contract");

    scene.session.Ask(WM_SS_REQUEST_SEARCH_STRATEGY, TStrategySearchQuery{});
    scene.Sent(3);
    // Results also come in parts, with the end mark behind the request id. The first entry lacks
    // the optional fields and gets nChatID -1; the second has them, and bytes behind them that
    // must do no harm.
    scene.session.Answer(
        Store(6, B(0) + L(4) + B(0) + W(1) + SearchEntry(1)) +
        Store(6, B(0) + L(4) + B(1) + W(1) + SearchEntry(2, L(9) + T("url") + B(1) + "newer")));
    const auto plans =
        scene.session.NextRecord<std::vector<TStrategyInfo>>(WM_STRATEGY_STORE_NOTIFY_SEARCHED_PLANS);
    ASSERT_EQ(plans.size(), 2u);
    EXPECT_EQ(plans[0].nChatID, -1);
    EXPECT_EQ(plans[1].strCoverURL, "url");
    EXPECT_EQ(StrategyCategoryToStr(plans[1].scCategory), "EST");

    // An answer of another kind than its request harms nothing.
    scene.session.Ask(WM_SS_REQUEST_PLAN_ACTION, TPlanActionRequest{42, TPlanAction::paList});
    scene.Sent(4);
    // The answer of kind n is at index n - 1. The gallery exchange that follows shows that the
    // store still works after these four.
    for (const int answer : {4, 6, 7, 8})
      scene.session.Answer(StoreAnswers(5)[static_cast<size_t>(answer - 1)]);
    scene.session.Ask(WM_SS_REQUEST_GALLERY_MEDIA, int64_t{42});
    scene.Sent(5);
    scene.session.Answer(StoreAnswers(6)[7]);
    EXPECT_EQ(
        scene.session.NextRecord<TGalleryMediaRec>(WM_STRATEGY_STORE_NOTIFY_GALLERY_MEDIA).lstMedia.size(),
        1u);
  });
}

TEST(StrategyStore, SendsEverythingAgainWhenTheServerWantsIt) {
  RunOnThread([] {
    TScene scene;
    scene.session.Ask(WM_SS_REQUEST_PLAN_ACTION, TPlanActionRequest{42, TPlanAction::paList});
    scene.session.Ask(WM_SS_REQUEST_GALLERY_MEDIA, int64_t{42});
    scene.Sent(1);
    scene.session.Answer(Store(5, B(0) + L(-1) + B(0) + B(1) + W(0)) +
                         Store(5, B(0) + L(-1) + B(1) + B(1) + W(0)));
    EXPECT_EQ(scene.session.Next(WM_STRATEGY_STORE_NOTIFY_CREATED_PLANS).lParam, 1);
    // The whole frame is equal, id included, so the answer to request 1 below still finds its
    // request.
    EXPECT_EQ(scene.Sent(2), scene.Sent(0));
    scene.session.Answer(Store(1, B(0) + L(1) + B(1) + T("no") + B(0)));
    EXPECT_EQ(scene.session.NextRecord<TPlanActionResultRec>(WM_STRATEGY_STORE_NOTIFY_PLAN_ACTION)
                  .Result.strMessage,
              "no");
  });
}

TEST(StrategyStore, BeginsAContractAnewWhenItIsSentAgain) {
  RunOnThread([] {
    TScene scene;
    scene.session.Ask(WM_SS_REQUEST_CONTRACT, int64_t{42});
    scene.Sent(0);
    const auto part = [](const std::string& text, bool last) {
      return Store(7, B(0) + L(1) + L(42) + T(text) + B(last));
    };
    // After the first half, the list with id -1 makes the store repeat its request. The server
    // then starts from the top, so a kept half would give "concontract".
    scene.session.Answer(part("con", false) + Store(5, B(0) + L(-1) + B(1) + B(1) + W(0)));
    scene.Sent(1);
    scene.session.Answer(part("con", false) + part("tract", true));
    EXPECT_EQ(scene.session.NextRecord<TContractResultRec>(WM_STRATEGY_STORE_NOTIFY_CONTRACT).strContract,
              "contract");
  });
}

TEST(StrategyStore, ChangesEveryPlanThatItIsAskedTo) {
  RunOnThread([] {
    TScene scene;
    for (const int64_t strategy : {42, 43}) {
      TPlanDescription plan = Plan();
      plan.siStrategy.nStrategyID = strategy;
      scene.session.Ask(WM_SS_REQUEST_CREATE_PLAN, plan);
    }
    // The two plans differ in their strategy number alone, the field at offset 14. That is enough
    // for both to be sent.
    EXPECT_EQ(scene.Sent(1).substr(14, 8), L(43));
  });
}

TEST(StrategyStore, KeepsAFileThatTheServerRefusesAndSendsTheNext) {
  RunOnThread([] {
    TScene scene;
    const std::string path = GetModuleFolder() + "cover.png";
    platform::WriteWholeFile(path, "here");
    for (const int64_t strategy : {42, 43}) {
      scene.session.Ask(WM_SS_REQUEST_UPLOAD_MEDIA, TUploadMediaReq{.nStrategyID = strategy,
                                                                    .mtType = TMediaType::mtCoverImage,
                                                                    .strFileName = "cover.png",
                                                                    .strFilePath = path,
                                                                    .arFile = "bytes"});
    }
    EXPECT_EQ(scene.Sent(0).substr(14, 8), L(42));
    // The 1 behind the id marks a refusal; the callback in the next test sends 0 there for
    // success.
    scene.session.Answer(Store(1, B(0) + L(1) + B(1) + T("no") + B(0)));
    EXPECT_EQ(scene.Sent(1).substr(14, 8), L(43));
    EXPECT_TRUE(platform::FileExists(path));
  });
}

TEST(StrategyStore, CarriesFilesUpAndDown) {
  RunOnThread([] {
    std::string file(1 << 20, '\0');
    std::mt19937 random(5);
    for (char& byte : file) byte = static_cast<char>(random());
    std::mutex mutex;
    std::string received;
    std::atomic<int> asked = 0;
    TScene scene([&](standin::Line& line, const std::string& frame) {
      if (frame[1] != kStore) return;
      const std::string id = frame.substr(6, 8);
      if (frame[4] == 4) {
        // The file name's length is at 34 and its text starts at 36, so the data's length word
        // follows at 36 + 9 = 45 for "cover.png".
        const size_t data = 36 + static_cast<uint8_t>(frame[34]);
        const size_t size = static_cast<uint8_t>(frame[data]) + 256u * static_cast<uint8_t>(frame[data + 1]);
        std::lock_guard lock(mutex);
        // A set byte 23 empties the buffer, so a file sent from the beginning again is not
        // appended to an earlier try.
        if (frame[23] != 0) received.clear();
        received.append(frame, data + 2, size);
        if (frame[24] != 0) line.Send(Store(1, B(0) + id + B(0) + T("") + B(0)));
        if (frame[25] != 0) line.Send(Store(14, B(0) + id));
      } else if (frame[4] == 2) {
        int64_t position;
        std::memcpy(&position, &frame[22], sizeof position);
        // One request brings at most three parts of 3,000 bytes. The 1,048,576 bytes need at least
        // 117 requests, so the cut at the 50th falls in the middle of the file.
        for (int part = 1; part <= 3 && position < std::ssize(file); ++part) {
          const std::string data = file.substr(static_cast<size_t>(position), 3'000);
          position += std::ssize(data);
          line.Send(Media(frame[6], 1, part == 3, std::ssize(file), "../cover.png", data,
                          position == std::ssize(file)));
        }
        if (++asked == 50) line.Reset();
      }
    });
    const std::string path = GetModuleFolder() + "cover.png";
    platform::WriteWholeFile(path, "here");
    scene.session.Ask(WM_SS_REQUEST_UPLOAD_MEDIA, TUploadMediaReq{.nStrategyID = 42,
                                                                  .mtType = TMediaType::mtCoverImage,
                                                                  .strFileName = "cover.png",
                                                                  .strFilePath = path,
                                                                  .arFile = file});
    EXPECT_TRUE(WaitFor([&] { return !platform::FileExists(path); })) << "it was only kept for the upload";
    {
      std::lock_guard lock(mutex);
      EXPECT_TRUE(received == file);
    }
    scene.session.Ask(WM_SS_REQUEST_MEDIA_FILE, int64_t{42});
    ASSERT_TRUE(scene.session->LogsInAgain());
    scene.session.Answer(Store(5, B(0) + L(-1) + B(1) + B(1) + W(0)));
    const auto saved = scene.session.NextRecord<TMediaDownloadRec>(WM_STRATEGY_STORE_DOWNLOAD_FILE);
    // The server sent "../cover.png"; the folder part is dropped and the file lands in the
    // strategy's own folder.
    EXPECT_EQ(saved.strFileName, GetModuleFolder() + "database/strategy/42/cover.png");
    EXPECT_TRUE(platform::ReadWholeFile(saved.strFileName) == file);
  });
}

}  // namespace
}  // namespace kestro
