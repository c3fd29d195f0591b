#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "KestroDLL.h"
#include "calc/CalcDaemonU.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "platform/HostArguments.h"
#include "platform/Machine.h"
#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "support/Support.h"

namespace kestro::test {

// What the callbacks were told, and by which thread.
class MarketHost {
 public:
  // Remembers the thread that the library names as its own; Hear() marks lines that come from any
  // other.
  static void KCALL OnInitialized(uint32_t thread) { s_nThread = thread; }
  static void KCALL OnState(int32_t, int32_t) {}
  static void KCALL OnTrade(TAssetIDRec asset, const char16_t* date, uint32_t number, double price,
                            double volume, int32_t quantity, int32_t buyer, int32_t seller, int32_t type,
                            char16_t edit) {
    Hear("trade", asset, TextFromHost(date), number, price, volume, quantity, buyer, seller, type, int{edit});
  }
  // Gets only a handle. HearHandle() reads the trade through it while the callback still runs.
  static void KCALL OnTradeV2(TConnectorAssetIdentifier asset, void* handle, uint32_t flags) {
    HearHandle("handle", asset, handle, flags);
  }
  static void KCALL OnHistory(TAssetIDRec asset, const char16_t* date, uint32_t number, double price,
                              double volume, int32_t quantity, int32_t buyer, int32_t seller, int32_t type) {
    Hear("history", asset, TextFromHost(date), number, price, volume, quantity, buyer, seller, type);
  }
  static void KCALL OnHistoryV2(TConnectorAssetIdentifier asset, void* handle, uint32_t flags) {
    HearHandle("old", asset, handle, flags);
  }
  static void KCALL OnProgress(TAssetIDRec asset, int32_t progress) { Hear("progress", asset, progress); }
  static void KCALL OnDaily(TAssetIDRec asset, const char16_t* date, double open, double high, double low,
                            double close, double volume, double adjustment, double highest, double lowest,
                            double volumeBuyer, double volumeSeller, int32_t quantity, int32_t trades,
                            int32_t openContracts, int32_t quantityBuyer, int32_t quantitySeller,
                            int32_t tradesBuyer, int32_t tradesSeller) {
    Hear("daily", asset, TextFromHost(date), open, high, low, close, volume, adjustment, highest, lowest,
         volumeBuyer, volumeSeller, quantity, trades, openContracts, quantityBuyer, quantitySeller,
         tradesBuyer, tradesSeller);
  }
  static void KCALL OnChange(TAssetIDRec asset, const char16_t* date, uint32_t number, double price) {
    Hear("price", asset, TextFromHost(date), number, price);
  }
  static void KCALL OnInfo(TAssetIDRec asset, const char16_t* name, const char16_t* text, int32_t least,
                           int32_t most, int32_t lot, int32_t type, int32_t subType, double increment,
                           double multiplier, const char16_t* date, const char16_t* isin,
                           const char16_t* sector, const char16_t* subSector, const char16_t* segment) {
    Hear("info", asset, TextFromHost(name), TextFromHost(text), least, most, lot, type, subType, increment,
         multiplier, TextFromHost(date), TextFromHost(isin), TextFromHost(sector), TextFromHost(subSector),
         TextFromHost(segment));
  }
  static void KCALL OnTinyBook(TAssetIDRec asset, double price, int32_t quantity, int32_t side) {
    Hear("best", asset, price, quantity, side);
  }
  static void KCALL OnTheoretical(TAssetIDRec asset, double price, int64_t quantity) {
    Hear("theoretical", asset, price, quantity);
  }
  static void KCALL OnTickerState(TAssetIDRec asset, const char16_t* date, int32_t state) {
    Hear("state", asset, TextFromHost(date), state);
  }
  // This callback has another asset type, so it is repacked for Hear(), giving "invalid PETR4:B".
  static void KCALL OnInvalid(TConnectorAssetIdentifier asset) {
    Hear("invalid", TAssetIDRec{asset.Ticker, asset.Exchange, 0});
  }
  static void KCALL OnAdjust(TAssetIDRec asset, double value, const char16_t* type, const char16_t* text,
                             const char16_t* date, const char16_t* decided, const char16_t* paid,
                             uint32_t flags, double multiplier) {
    Hear("adjust", asset, value, TextFromHost(type), TextFromHost(text), TextFromHost(date),
         TextFromHost(decided), TextFromHost(paid), flags, multiplier);
  }
  static void KCALL OnPriceBook(TAssetIDRec asset, int32_t action, int32_t position, int32_t side,
                                int64_t quantity, int64_t count, double price, void* sell, void* buy) {
    // The arrays appear only as true or false, since their addresses differ from run to run.
    Hear("prices", asset, action, position, side, quantity, count, price, sell != nullptr, buy != nullptr);
    for (void* const array : {sell, buy}) {
      int32_t size = 0;
      // The host has to give the arrays back, and FreePointer() wants their size, a 32-bit number
      // 4 bytes into the array. A side without an array is null and is skipped.
      if (array) std::memcpy(&size, static_cast<char*>(array) + 4, 4);
      if (array) FreePointer(array, size);
    }
  }

  // Waits for a line, and says what came in its place.
  static testing::AssertionResult Heard(const std::string& line) {
    // Looks at everything since the last Forget(), so a line that came earlier counts as well.
    // Call Forget() first when the same line is expected again.
    const auto hasCome = [&] {
      std::lock_guard lock(s_Mutex);
      return std::ranges::count(s_Heard, line) > 0;
    };
    if (WaitFor(hasCome)) return testing::AssertionSuccess();
    // Shows the lines with the same first word: for "best PETR4:B 38.4 100 0" those that begin
    // with "best". Lines() takes the mutex itself, so it must not be held here.
    const std::vector<std::string> lines = Lines(line.substr(0, line.find(' ')));
    return testing::AssertionFailure()
           << "not heard: " << line << "\n  but: " << fmt::format("{}", fmt::join(lines, "\n       "));
  }
  static void Forget() {
    std::lock_guard lock(s_Mutex);
    s_Heard.clear();
  }
  // Returns a copy, which stays valid while callbacks add more. The kind is a mere prefix: "trade
  // PETR4" would also match a ticker PETR4F, and an empty one matches every line.
  static std::vector<std::string> Lines(std::string_view kind = "") {
    std::lock_guard lock(s_Mutex);
    std::vector<std::string> lines;
    std::ranges::copy_if(s_Heard, std::back_inserter(lines),
                         [&](const std::string& line) { return line.starts_with(kind); });
    return lines;
  }

 private:
  static void HearHandle(const char* what, const TConnectorAssetIdentifier& asset, void* handle,
                         uint32_t flags) {
    TConnectorTrade trade{};
    // Also checks that the handle can be translated at the time of the callback.
    EXPECT_EQ(TranslateTrade(handle, &trade), BX_OK);
    const SYSTEMTIME& date = trade.TradeDate;
    Hear(what, TAssetIDRec{asset.Ticker, asset.Exchange, asset.FeedType},
         fmt::format("{:02}/{:02}/{} {:02}:{:02}:{:02}.{:03}", date.wDay, date.wMonth, date.wYear, date.wHour,
                     date.wMinute, date.wSecond, date.wMilliseconds),
         trade.TradeNumber, double{trade.Price}, int64_t{trade.Quantity}, double{trade.Volume},
         trade.BuyAgent, trade.SellAgent, trade.TradeType, flags);
  }
  // Builds the line from left to right: "best", PETR4 of B, 38.49, 100 and 0 become "best PETR4:B
  // 38.49 100 0". Tests compare whole lines, so a change in the order or format of the values
  // breaks them.
  template <class... Values>
  static void Hear(std::string line, const TAssetIDRec& asset, const Values&... values) {
    line += " " + TextFromHost(asset.pchTicker) + ":" + TextFromHost(asset.pchBolsa);
    ((line += fmt::format(" {}", values)), ...);
    // The added word makes an exact comparison fail, so a callback on the wrong thread is noticed
    // without a check of its own.
    if (platform::OwnThreadId() != s_nThread) line += " elsewhere";
    std::lock_guard lock(s_Mutex);
    s_Heard.push_back(line);
  }

  static inline constinit std::mutex s_Mutex;
  static inline constinit std::atomic<uint32_t> s_nThread{0};
  // Touch it only with s_Mutex held: callbacks append while the test reads.
  static inline std::vector<std::string> s_Heard;
};

// A session that is logged in, with a market-data server and with every callback of the market set.
class MarketSession : public testing::Test {
 protected:
  // The lines of the previous test go first, as they are static. The login server has to exist
  // before Start(), which passes its port on.
  MarketSession() {
    MarketHost::Forget();
    standin::TrustTestAuthority();
    m_Login.emplace(standin::InfoServer(standin::LoginAccepted()));
    Start();
  }
  // The servers are members and are destroyed after this body, so the library shuts down while
  // they still exist.
  ~MarketSession() override { DLLFinalize(); }

  // Can be called again after DLLFinalize(): the servers and their ports stay the same, only the
  // library starts anew.
  void Start() {
    // Without this, a second start would take the readiness of the first for its own.
    s_bReady = false;
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(m_Login->Port()),
                                                        "-m", "127.0.0.1", std::to_string(m_Market.Port())});
    // Set before the library starts, so that the thread is known before any line is heard.
    SetInitializedCallback(MarketHost::OnInitialized);
    DLLInitializeMarketLogin(u"a@b.c", u"secret", MarketHost::OnState, nullptr, nullptr, nullptr, nullptr,
                             nullptr, nullptr, nullptr);
    SetInitializedAfterLoginCallback([]() KCALL { s_bReady = true; });
    // The remaining callbacks are set once the login is complete and before the test subscribes to
    // anything, so they miss nothing of it.
    EXPECT_TRUE(WaitFor([] { return s_bReady.load(); }));
    SetTradeCallback(MarketHost::OnTrade);
    SetTradeCallbackV2(MarketHost::OnTradeV2);
    SetChangeCotationCallback(MarketHost::OnChange);
    SetAssetListInfoCallbackV2(MarketHost::OnInfo);
    SetHistoryTradeCallback(MarketHost::OnHistory);
    SetHistoryTradeCallbackV2(MarketHost::OnHistoryV2);
    SetSerieProgressCallback(MarketHost::OnProgress);
    SetDailyCallback(MarketHost::OnDaily);
    SetTinyBookCallback(MarketHost::OnTinyBook);
    SetTheoreticalPriceCallback(MarketHost::OnTheoretical);
    SetChangeStateTickerCallback(MarketHost::OnTickerState);
    SetInvalidTickerCallback(MarketHost::OnInvalid);
    SetAdjustHistoryCallbackV2(MarketHost::OnAdjust);
    SetPriceBookCallbackV2(MarketHost::OnPriceBook);
  }

  // Static because the callback is a plain function pointer, and a lambda that captured the
  // session could not become one.
  static inline std::atomic<bool> s_bReady{false};
  std::optional<standin::Server> m_Login;
  standin::MarketDataServer m_Market;
};

// Has the server stop sending soon what nobody watches. A base before the session, which reads it.
struct TShortGrace {
  // Half a second in place of two minutes, so a test can wait for the subscriptions to end. The
  // destructor puts the two minutes back for later tests.
  TShortGrace() { TCalcDaemon::TTimes::Unwatched = std::chrono::milliseconds(500); }
  ~TShortGrace() { TCalcDaemon::TTimes::Unwatched = std::chrono::minutes(2); }
};

inline std::string DateText(standin::Moment time) {
  // A Moment counts milliseconds, FormatDateTime() takes days: 43'200'000 becomes 0.5, which is
  // noon.
  return FormatDateTime("dd/mm/yyyy hh:nn:ss.zzz", static_cast<double>(time) / 86'400'000);
}

using standin::Closes;

}  // namespace kestro::test
