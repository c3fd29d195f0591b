// Trading where a session begins or ends in an unusual way.
#include <filesystem>

#include "api/TradingScene.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;
using test::TradingHost;

// As after a start by another user, who then owns the file.
struct TUnreadableSettings {
  TUnreadableSettings() {
    fs::remove(File);
    fs::create_symlink(File, File);
  }
  ~TUnreadableSettings() {
    EXPECT_TRUE(fs::is_symlink(File)) << "nobody knows what it holds";
    fs::remove(File);
  }
  const fs::path File = test::HomeFolder() + "/Registry.json";
};

class TradingWithoutSettings : TUnreadableSettings, public test::TradingSession {};

TEST_F(TradingWithoutSettings, GoesByTheDefaults) { EXPECT_TRUE(TradingHost::Heard(Buy(100, 38.51), Filled)); }

}  // namespace
}  // namespace kestro
