/*
 * Tests the smaller parts of the background library: the image atlas, the mouse and contrast
 * notifications, the texts of the hint window and the names of form kinds. The notification tests
 * subscribe a TWatcher, which writes each call as a line of text into the list behind Calls(), and
 * then compare that list in order. The list, the translate handler and g_FormKindNames are shared
 * by the whole process, so what one test leaves there is seen by a later one in the same process.
 */
#include <gmock/gmock.h>

#include <stdexcept>

#include "background/CustomBrevantiComponentU.h"
#include "background/CustomHintWindowU.h"
#include "background/FormKindNamesU.h"
#include "background/ImageAtlasU.h"
#include "background/MouseManagerU.h"
#include "core/TranslatorU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::ElementsAre;
using TPlace = TImageAtlas::TPlace;

TEST(ImageAtlas, FillsPagesColumnByColumnAndCellsAgain) {
  const TBitmap32 image(8, 8, {0, 0, 255, 255});
  TImageAtlas atlas(28, 16, 2);
  // A page holds two by two cells of 28 by 16, filled downwards first. Item 1 therefore lies below
  // item 0, item 2 starts the second column and item 4 opens page 1.
  for (int32_t item = 0; item < 5; ++item) EXPECT_EQ(atlas.AddImage(image), item);
  EXPECT_EQ(atlas.PlaceOf(1), (TPlace{0, {0, 16, 28, 16}}));
  EXPECT_EQ(atlas.PlaceOf(2), (TPlace{0, {28, 0, 28, 16}}));
  EXPECT_EQ(atlas.PlaceOf(4), (TPlace{1, {0, 0, 28, 16}}));

  EXPECT_TRUE(atlas.AddUsers(2, 2));
  // Releasing an item that still has users does not free its cell, so the next image becomes item
  // 5 and not 2.
  atlas.Release(2);
  EXPECT_EQ(atlas.GetUsers(2), 2);
  EXPECT_EQ(atlas.AddImage(image, 40, 10), 5) << "the cell is still in use";
  EXPECT_EQ(atlas.PlaceOf(5), (TPlace{1, {0, 16, 28, 10}})) << "drawn smaller, never larger";
  TBitmap32 page = atlas.PageOf(5);
  // Item 5 covers the rows 16 to 25 of its page; row 26 is the first below it and stays
  // transparent.
  EXPECT_EQ(page.At(27, 25), image.pixels[0]);
  EXPECT_EQ(page.At(27, 26)[3], 0);
  // The count of users stops at 0 instead of going negative, and only then does Release() give the
  // cell back.
  EXPECT_TRUE(atlas.AddUsers(2, -9));
  EXPECT_EQ(atlas.GetUsers(2), 0);
  atlas.Release(2);
  EXPECT_EQ(atlas.AddImage(image, 1, 1), 2);
  // Two pages of four cells make items 0 to 7, so 8 is the first number past the end.
  for (const int32_t item : {-1, 8}) {
    EXPECT_FALSE(atlas.AddUsers(item, 1));
    EXPECT_EQ(atlas.GetUsers(item), -1);
    atlas.Release(item);
  }
}

// No test here empties the list when it ends; those that compare all of it count on starting with
// an empty one.
std::vector<std::string>& Calls() {
  static std::vector<std::string> calls;
  return calls;
}

class TWatcher final : public IMouseSubscriber, public ICustomBrevantiComponentNotifiable {
 public:
  explicit TWatcher(std::string name) : m_strName(std::move(name)) {}
  void OnMouseMove(TMousePoint point) override { Note("moves to", point.X); }
  void OnMouseUp(TMouseButton Button, TMousePoint) override { Note("releases", Button); }
  void OnMouseDown(TMouseButton Button, TMousePoint) override { Note("presses", Button); }
  void OnMousePressed(TMouseButton Button, TMousePoint) override { Note("holds", Button); }
  void OnHighContrastChange(bool a_Value) override { Note("contrast", a_Value); }

 private:
  template <class T>
  void Note(const std::string& what, T value) {
    // The call is noted before the watcher fails, so the list shows that "bad" was told as well.
    Calls().push_back(m_strName + " " + what + " " + std::to_string(static_cast<int>(value)));
    if (m_strName == "bad") throw std::runtime_error("failed");
  }
  const std::string m_strName;
};

TEST(MouseManager, TellsOfButtonsOnceAndOfHeldOnesAgainAndAgain) {
  using enum TMouseButton;
  test::RunOnThread([] {
    TMouseManager mouse;
    TWatcher first("a"), second("b");
    mouse.AddSubscriber(&first, true);
    mouse.AddSubscriber(&second, false);
    EXPECT_TRUE(mouse.RedirectNonClient());
    mouse.ProcessMouseMove({7, 8});
    // The subscriber added last is told first.
    EXPECT_THAT(Calls(), ElementsAre("b moves to 7", "a moves to 7"));
    mouse.RemoveSubscriber(&first);
    EXPECT_FALSE(mouse.RedirectNonClient());
    TWatcher bad("bad");
    mouse.AddSubscriber(&bad, true);
    mouse.ProcessMouseMove({});
    EXPECT_FALSE(mouse.RedirectNonClient()) << "one that fails is dropped";

    Calls().clear();
    mouse.SetMousePressedFrequency(1);
    // A release without a press is dropped, and so is the second press of a button already held:
    // four calls leave two lines.
    mouse.ProcessMouseUp(mbLeft, {});  // was never pressed here
    mouse.ProcessMouseDown(mbRight, {});
    mouse.ProcessMouseDown(mbLeft, {});
    mouse.ProcessMouseDown(mbLeft, {});
    EXPECT_THAT(Calls(), ElementsAre("b presses 1", "b presses 0"));
    EXPECT_TRUE(test::WaitFor([] { return Calls().size() >= 6; }));
    // More lines may have come by the time the wait ends. Held buttons are told in the order of
    // their numbers, not in that of their presses.
    Calls().resize(6);
    EXPECT_THAT(Calls(), ElementsAre("b presses 1", "b presses 0", "b holds 0", "b holds 1", "b holds 0",
                                     "b holds 1"));
    Calls().clear();
    mouse.ProcessMouseUp(mbLeft, {});
    EXPECT_TRUE(test::WaitFor([] { return Calls().size() >= 3; }));
    mouse.ProcessMouseUp(mbRight, {});
    Calls().resize(3);
    EXPECT_THAT(Calls(), ElementsAre("b releases 0", "b holds 1", "b holds 1"));
  });
}

TEST(MouseManager, KnowsTheMessagesOfWindows) {
  test::RunOnThread([] {
    TMouseManager mouse;
    TWatcher watcher("a");
    mouse.AddSubscriber(&watcher, false);
    // 515 presses like 513. 521 already presses button 2, so the 519 after it adds nothing. 160 to
    // 162 stay silent because the watcher was added with false.
    for (const uint32_t message : {512, 513, 514, 515, 514, 521, 519, 520, 160, 161, 162}) {
      mouse.MouseHookProc(message, {7, 8});
    }
    EXPECT_THAT(Calls(), ElementsAre("a moves to 7", "a presses 0", "a releases 0", "a presses 0",
                                     "a releases 0", "a presses 2", "a releases 2"));
    Calls().clear();
    mouse.RemoveSubscriber(&watcher);
    mouse.AddSubscriber(&watcher, true);
    for (const uint32_t message : {160, 164, 165, 163, 0}) mouse.MouseHookProc(message, {7, 8});
    EXPECT_THAT(Calls(), ElementsAre("a moves to 7", "a presses 1", "a releases 1"));
  });
}

TEST(HintWindow, HasItsTextsInTheUsersLanguage) {
  SetComponentsTranslateHandler(nullptr);
  EXPECT_EQ(THintWindowTexts().strClose, ": ") << "nobody translates yet";
  SetComponentsTranslateHandler(&TTranslator::Translate);
  EXPECT_EQ(THintWindowTexts().strClose, "Fechamento: ");
  EXPECT_EQ(THintWindowTexts().strPremiumAccess, "Acesso premium");
}

TEST(FormKindNames, AreNumbersWithoutAProgramThatNamesThem) {
  // The global keeps a pointer to the names, so they are static, and it is cleared again at the
  // end.
  static constexpr TFormKindNames kNames = {"", "Book", "Chart"};
  EXPECT_EQ(FormKindName(1), "1");
  g_FormKindNames = &kNames;
  for (const auto& [kind, name] : {std::pair(0, "None"), std::pair(2, "Chart"), std::pair(89, "89"),
                                   std::pair(120, "Unused"), std::pair(172, "172"), std::pair(500, "500")}) {
    EXPECT_EQ(FormKindName(static_cast<size_t>(kind)), name);
  }
  g_FormKindNames = nullptr;
}

TEST(ComponentManager, TellsOfAChangeOfContrastWhoeverFails) {
  TCustomBrevantiComponentManager components;
  TWatcher bad("bad"), good("good");
  components.AddSubscriber(&bad);
  components.AddSubscriber(&good);
  // Contrast starts as false, so the first and the third value change nothing. "bad" fails at the
  // first change and is missing from the second.
  for (const bool value : {false, true, true, false}) components.SetHighContrast(value);
  EXPECT_THAT(Calls(), ElementsAre("bad contrast 1", "good contrast 1", "good contrast 0"));
}

}  // namespace
}  // namespace kestro
