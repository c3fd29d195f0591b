/*
 * Talks to the assistant part of the community client from both ends. A question is posted as a
 * window message, its frame is checked, and the number found in it is used to build the answers.
 * Answers come in parts that the client gathers by that number and delivers as one record. Other
 * tests cover an answer that comes late, one that never ends, and the order in which the window
 * hears of login and service.
 */
#include <gtest/gtest.h>

#include "CommunitySession.h"
#include "OtherAnswers.h"
#include "community/KestroAIDataTypesU.h"
#include "net/LoginManagerU.h"

namespace kestro {
namespace {

using namespace test;

constexpr char kAssistant = 45;

struct TScene {
  TScene() { g_KestroAIWindowHandle = session.Window(); }
  ~TScene() { g_KestroAIWindowHandle = 0; }
  // Asks, and gives the number under which the question went out.
  int64_t Ask(size_t index) {
    TKestroAIInferenceRequest request;
    // The session id goes out with one byte for each letter, so "sé" is written with length 2 and
    // the byte E9, and the answer must give it back as "sé".
    request.SessionID = "sé";
    request.MessageID = 4;
    request.Input = "why?";
    session.Ask(WM_KESTRO_AI_SEND_INFERENCE_REQUEST, request);
    const std::string frame = session->Sent(kAssistant, index + 1).at(index);
    int64_t id;
    // The client chooses the number, so it is read from the frame, behind four bytes of head and
    // two of type. The comparison below then covers the whole frame with that number in it.
    std::memcpy(&id, &frame[6], sizeof id);
    EXPECT_EQ(frame, Frame(kAssistant, B(0) + B(1) + L(id) + I(4) + B(2) + "s\xE9" + B(3) + T("why?")));
    return id;
  }

  TCommunitySession session;
};

TEST(Assistant, AnswersInParts) {
  RunOnThread([] {
    TScene scene;
    const int64_t id = scene.Ask(0);
    // Three frames make one answer. The first two bring an action each and the last one two more
    // and the end, which gives four. The text of the first part does not stay in front: the output
    // is "out" alone.
    scene.session.Answer(
        Assistant(0, AnswerHead(id) + AnswerText("first") + B(0) + W(1) + Action(B(0) + L(7))) +
        Assistant(0, AnswerHead(id) + B(0) + B(0) + W(1) + Action(B(2) + B(1))) + AssistantAnswers(id)[0]);
    const auto answer = scene.session.NextRecord<TKestroAIInferenceResponse>(WM_KESTRO_AI_INFERENCE_RESPONSE);
    EXPECT_EQ(answer.Output, "out");
    EXPECT_EQ(answer.SessionID, "sé");
    EXPECT_FALSE(answer.Timeout);
    ASSERT_EQ(answer.Actions.size(), 4u);
    EXPECT_EQ(answer.Actions[0].nValue, 7);
    EXPECT_EQ(answer.Actions[3].ActionValue.ToString(), "{string_list}=[\"a\", \"b\"]");
    // Works on a copy with a format added, because the format gets a line of its own in the text.
    TAIAction shown = answer.Actions[1];
    shown.arFormat = {"1", "2"};
    EXPECT_EQ(shown.ToString(),
              "|   ActionName=change_ticker | ActionType=trade | ActionValue={boolean}=True | nValue=-1\r\n"
              "|   Format=[\"1\", \"2\"]");
    const std::vector<TAIActionParam>& params = answer.Actions[2].arParams;
    ASSERT_EQ(params.size(), 5u);
    EXPECT_EQ(params[0].ToString(), "Name=ticker Value={asset_id_list}=[P1_B_0, P2_B_0]");
    ASSERT_EQ(params[1].Value.ScreeningFilter.size(), 2u);
    EXPECT_EQ(params[1].Value.ScreeningFilter[0].arrJsonRHS, std::vector<std::string>{"[\"b\"]"});
    EXPECT_EQ(params[4].Value.arInterval[0].nOffset, 5);
  });
}

TEST(Assistant, KeepsNoAnswerWithoutAnEnd) {
  RunOnThread([] {
    TScene scene;
    const int64_t id = scene.Ask(0);
    const std::string part = Assistant(0, AnswerHead(id) + B(0) + B(0) + W(1) + Action(B(0) + L(7)));
    // These parts are never ended by themselves and must not pile up. The answer that comes in the
    // end has just the two actions of the last frame.
    for (int count = 0; count < 10'000; ++count) scene.session.Answer(part);
    scene.session.Answer(AssistantAnswers(id)[0]);
    const auto answer = scene.session.NextRecord<TKestroAIInferenceResponse>(WM_KESTRO_AI_INFERENCE_RESPONSE);
    EXPECT_EQ(answer.Actions.size(), 2u);
  });
}

// The window may ask as soon as it is told.
TEST(Assistant, IsThereOnceTheUserIsLoggedIn) {
  RunOnThread([] {
    TScene scene;
    std::vector<std::string> told;
    // Notes the login and the assistant's state and passes over the other connection states, so
    // the expected list stays short.
    const platform::Window window([&](platform::Message& message) {
      const auto state = message.Take<ConnectionStateRec>();
      if (state && state->csState == TConnectionState::csConnectedLogged) told.push_back("logged in");
      if (message.id == WM_KESTRO_AI_CONNECTION_STATE) told.push_back(message.wParam ? "there" : "away");
    });
    // One window receives both kinds of message, which makes their order visible in a single list.
    g_KestroAIWindowHandle = g_LoginManagerHandle = window.Id();
    scene.session->LoseConnection();
    EXPECT_TRUE(WaitFor([&] { return told.size() >= 3; }));
    EXPECT_EQ(told, (std::vector<std::string>{"away", "logged in", "there"}));
    // The scene clears only its own handle, so this one is reset here.
    g_LoginManagerHandle = 0;
  });
}

TEST(Assistant, GivesUpAndStillTakesTheLateAnswer) {
  g_nCommunitySecond = 20;
  RunOnThread([] {
    TScene scene;
    const int64_t id = scene.Ask(0);
    platform::Message message = scene.session.Next(WM_KESTRO_AI_INFERENCE_RESPONSE);
    // When the time is up the window gets a response with lParam 254. The late answer is still
    // delivered afterwards, marked with Timeout.
    EXPECT_EQ(message.lParam, 254);
    scene.session.Answer(AssistantAnswers(id)[0]);
    EXPECT_TRUE(
        scene.session.NextRecord<TKestroAIInferenceResponse>(WM_KESTRO_AI_INFERENCE_RESPONSE).Timeout);

    TKestroAIFeedbackRequest feedback;
    feedback.FeedbackType = TKestroAIFeedbackType::Message;
    feedback.Inference = "é";
    feedback.FeedbackMessage = "é";
    scene.session.Ask(WM_KESTRO_AI_SEND_FEEDBACK_REQUEST, feedback);
    const std::string sent = scene.session->Sent(kAssistant, 2).at(1);
    // The number is again taken from the frame itself. The two texts are written differently: the
    // inference with one byte for "é", the feedback message as UTF-8. A message id that was not
    // set goes out as -1.
    EXPECT_EQ(sent, Frame(kAssistant,
                          B(1) + B(1) + sent.substr(6, 8) + I(-1) + B(0) + B(3) + B(2) + T("\xE9") + T("é")));
    // The service leaves, and the window hears it as wParam 0. Feedback asked for after that gets
    // its answer from the client, with lParam 1.
    scene.session.Answer(Frame(17, B(21) + B(3)));
    EXPECT_EQ(scene.session.Next(WM_KESTRO_AI_CONNECTION_STATE).wParam, 0);
    scene.session.Ask(WM_KESTRO_AI_SEND_FEEDBACK_REQUEST, feedback);
    EXPECT_EQ(scene.session.Next(WM_KESTRO_AI_FEEDBACK_RESPONSE).lParam, 1) << "without the service";
  });
}

}  // namespace
}  // namespace kestro
