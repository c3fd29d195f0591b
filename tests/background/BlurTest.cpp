/*
 * Checks the fast blurs against a plain average over boxes, and the blurred copies of the screen
 * against a virtual X server. The blur test puts one random picture through both ways and wants
 * equal pixels, so the rounding counts too. The screen tests paint the root window in one colour
 * and wait until the copies show it; as one colour stays the same under averaging, exact bitmaps
 * can be expected. The server is found through DISPLAY, which belongs to the whole process and
 * must be set before anything under test connects.
 */
#include <gtest/gtest.h>
#include <xcb/randr.h>
#include <xcb/xcb.h>
#include <xcb/xcbext.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

#include "background/BlurredScreenU.h"
#include "background/GBlur2.h"
#include "support/Support.h"

namespace kestro {
namespace {

// One pass, as slow and plain as it is defined: each pixel becomes the average of those around it.
TBitmap32 Average(TBitmap32 bitmap, TBlurRect rect, bool alongRows, int32_t before, int32_t after) {
  // Reads come from bitmap and writes go to result, so a pixel already averaged does not flow into
  // its neighbours.
  TBitmap32 result = bitmap;
  for (int32_t y = rect.nTop; y <= rect.nBottom; ++y) {
    for (int32_t x = rect.nLeft; x <= rect.nRight; ++x) {
      for (size_t channel = 0; channel < 4; ++channel) {
        const int32_t at = alongRows ? x : y;
        // The box is cut at the edges of the rectangle, and the divisor shrinks with it: with 7
        // before and a rectangle from 10, x = 12 starts at 10 instead of 5.
        const int32_t first = std::max(at - before, alongRows ? rect.nLeft : rect.nTop);
        const int32_t last = std::min(at + after, alongRows ? rect.nRight : rect.nBottom);
        int32_t sum = 0;
        for (int32_t near = first; near <= last; ++near)
          sum += (alongRows ? bitmap.At(near, y) : bitmap.At(x, near))[channel];
        const int32_t count = last - first + 1;
        // Boxes of 64 pixels and symmetric ones drop the fraction, the others round to the
        // nearest. The count after cutting decides: with 63 before and 64 after in a width of 100,
        // x = 99 covers 36 to 99, which is 64, while x = 98 covers 65 and is rounded.
        const bool down = count == 64 || before == after;
        result.At(x, y)[channel] =
            static_cast<uint8_t>(down ? sum / count : std::lrint(static_cast<double>(sum) / count));
      }
    }
  }
  return result;
}

TEST(Blur, AveragesOverBoxesInsideItsRectangle) {
  TBitmap32 picture(100, 90);
  std::mt19937 random(1);
  for (TPixel& pixel : picture.pixels)
    pixel = {static_cast<uint8_t>(random()), static_cast<uint8_t>(random()), static_cast<uint8_t>(random()),
             255};
  const struct {
    TBlurRect rect;
    int k;  // 0: as for a copy
    int32_t before, after;
    int passes;
  } kCases[] = {
      {{10, 5, 80, 70}, 3, 7, 8, 4},  {{-5, -5, 500, 500}, 6, 63, 64, 4},
      {{0, 0, 63, 80}, 6, 33, 33, 4},                                  // too narrow
      {{1, 1, 90, 33}, 0, 31, 32, 3}, {{50, 50, 40, 60}, 3, 0, 0, 0},  // empty
  };
  for (const auto& [rect, k, before, after, passes] : kCases) {
    // Right and bottom name the last pixel inside, hence 99 and 89 for a picture of 100 by 90.
    const TBlurRect inside{std::max(rect.nLeft, 0), std::max(rect.nTop, 0), std::min(rect.nRight, 99),
                           std::min(rect.nBottom, 89)};
    TBitmap32 expected = picture, blurred = picture;
    // Passes alternate between rows and columns, rows first. The empty rectangle gets none, so its
    // picture must stay as it was.
    for (int pass = 0; pass < passes; ++pass)
      expected = Average(expected, inside, pass % 2 == 0, before, after);
    k == 0 ? FastBlurCopy(blurred, rect, true) : FastBlurParam(blurred, rect, k, true);
    EXPECT_EQ(blurred.pixels, expected.pixels) << rect.nLeft;
  }
}

// A screen that nobody sees. It ends with the last program that is connected to it.
class TVirtualScreen final {
 public:
  // The server writes its display number to the pipe, so reading it also waits for the server to
  // be up. The exec replaces the shell, which makes pclose() wait for the server itself.
  TVirtualScreen()
      : m_Server(popen("exec Xvfb -displayfd 1 -screen 0 640x480x24 -nolisten tcp -terminate", "r")) {
    int number = -1;
    if (!m_Server || std::fscanf(m_Server, "%d", &number) != 1) return;
    setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
    m_Display = xcb_connect(nullptr, nullptr);
  }
  // The order matters: the server ends when its last client leaves, and pclose() waits for that
  // end.
  ~TVirtualScreen() {
    if (m_Display) xcb_disconnect(m_Display);
    if (m_Server) pclose(m_Server);
    unsetenv("DISPLAY");
  }
  // xcb_connect() reports failure through the connection, not by a null pointer; null here means
  // that no server gave a number.
  bool IsThere() const { return m_Display && !xcb_connection_has_error(m_Display); }
  void AddMonitor(uint16_t width, uint16_t height) {
    const auto name = xcb_intern_atom_reply(m_Display, xcb_intern_atom(m_Display, 0, 6, "second"), nullptr);
    struct {
      xcb_randr_set_monitor_request_t Head;
      xcb_randr_monitor_info_t Monitor;
    } request{{.window = Root()}, {.name = name->atom, .width = width, .height = height}};
    std::free(name);
    // xcb_randr_set_monitor() gives a length that depends on what lies on the stack.
    std::array<iovec, 3> parts{};  // the first two are the library's
    // xcb_send_request() uses the two entries before the one it is given, so the request has to be
    // the third.
    parts.back() = {&request, sizeof request};
    const xcb_protocol_request_t protocol{1, &xcb_randr_id, XCB_RANDR_SET_MONITOR, 1};
    xcb_send_request(m_Display, 0, &parts.back(), &protocol);
    WaitUntilDone();
  }
  void Fill(uint32_t colour) {
    const xcb_window_t root = Root();
    const xcb_gcontext_t pen = xcb_generate_id(m_Display);
    xcb_create_gc(m_Display, pen, root, XCB_GC_FOREGROUND, &colour);
    const xcb_rectangle_t all{0, 0, 640, 480};
    xcb_poly_fill_rectangle(m_Display, root, pen, 1, &all);
    WaitUntilDone();
  }

 private:
  xcb_window_t Root() const { return xcb_setup_roots_iterator(xcb_get_setup(m_Display)).data->root; }
  // The server handles the requests of one connection in order, so the reply to this one shows
  // that those before it are done.
  void WaitUntilDone() const {
    std::free(xcb_get_input_focus_reply(m_Display, xcb_get_input_focus(m_Display), nullptr));
  }

  FILE* const m_Server;
  xcb_connection_t* m_Display = nullptr;
};

TEST(BlurredScreen, FollowsWhatTheScreenShows) {
  TVirtualScreen screen;
  ASSERT_TRUE(screen.IsThere());
  screen.Fill(0x102030);
  test::RunOnThread([&] {
    int changes = 0;
    TBlurredScreen blurred(true, [&] { ++changes; });
    blurred.PopulateMonitors();
    ASSERT_EQ(blurred.Monitors().size(), 1u);
    const TMonitorRec& monitor = blurred.Monitors()[0];
    EXPECT_EQ(monitor.Monitor.place, (platform::Area{0, 0, 640, 480}));
    EXPECT_EQ(monitor.bmpBlur, TBitmap32(640, 480, {0x33, 0x33, 0x33, 255}));
    blurred.RequestRefresh();
    blurred.Run();
    ASSERT_TRUE(test::WaitFor([&] { return changes == 2; }));
    // The bytes of a pixel start with blue: 0x102030 becomes 0x30, 0x20, 0x10.
    const TBitmap32 first(640, 480, {0x30, 0x20, 0x10, 255});
    EXPECT_EQ(monitor.bmpBlur, first);

    screen.Fill(0xFFFFFF);
    // In wait mode the new white screen goes to bmpWait, while bmpBlur keeps the earlier colour.
    blurred.SetWaitMode(true);
    blurred.Run();
    ASSERT_TRUE(test::WaitFor([&] { return blurred.IsWaitReady(); }));
    EXPECT_EQ(monitor.bmpWait, TBitmap32(640, 480, {255, 255, 255, 255}));
    EXPECT_EQ(monitor.bmpBlur, first) << "is shown on";

    blurred.SetWaitMode(false);
    screen.AddMonitor(320, 240);
    blurred.Run();
    ASSERT_TRUE(test::WaitFor([&] { return changes == 3; }));
    ASSERT_EQ(blurred.Monitors().size(), 2u);
    for (const TMonitorRec& each : blurred.Monitors()) {
      const platform::Area& place = each.Monitor.place;
      EXPECT_EQ(each.bmpBlur, TBitmap32(place.width, place.height, {255, 255, 255, 255})) << place.width;
    }
    EXPECT_TRUE(blurred.IsEnabled());
  });
}

TEST(BlurredScreen, HasNoMonitorsWithoutAScreen) {
  unsetenv("DISPLAY");
  test::RunOnThread([] {
    TBlurredScreen blurred(false, nullptr);
    blurred.PopulateMonitors();
    EXPECT_TRUE(blurred.Monitors().empty());
  });
}

}  // namespace
}  // namespace kestro
