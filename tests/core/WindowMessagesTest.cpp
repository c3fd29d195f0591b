#include <gtest/gtest.h>

#include "core/WindowMessages.h"

namespace kestro {
namespace {

TEST(WindowMessages, HaveNumbersAndNames) {
  EXPECT_EQ(WM_CLOCK, 1122u);
  const std::pair<int32_t, const char*> cases[] = {
      {-2, "-2"},
      {-1, "WM_IDLE"},
      {4, "4"},
      {18, "WM_QUIT"},
      {26, "WM_SETTINGCHANGE / WM_WININICHANGE"},
      {1024, "1024"},
      {1122, "WM_CLOCK"},
      {2019, "WM_EXCHANGE_RANKING_UPDATE "},  // the blank is part of the name
      {2129, "WM_UNKNOWN"},
      {2130, "2130"},
      {5120, "WM_TB2K_CLICKITEM"},
  };
  for (const auto& [number, name] : cases) EXPECT_EQ(GetWindowMessageName(number), name);
}

}  // namespace
}  // namespace kestro
