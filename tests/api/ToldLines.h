/*
 * Turns what the library tells of orders and accounts into lines of text, so that a test can
 * compare a whole call with one string. The callbacks run on the library's threads and pass their
 * values, directly or through Tell, to Add, which appends to one static list under a mutex. The
 * test's thread looks at copies of that list, mostly by waiting in Heard. The list outlives a
 * single test, so Forget has to be called where old lines could be taken for new ones.
 */
#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "KestroDLL.h"
#include "core/Text.h"
#include "support/Support.h"

namespace kestro::test {

// Each callback and each function that tells of an order, as one line.
class ToldLines {
 public:
  static void KCALL OnChange(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                             int32_t leaves, int32_t side, double price, double stopPrice, double average,
                             int64_t id, const char16_t* type, const char16_t* account,
                             const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                             const char16_t* date, const char16_t* text) {
    Tell("change", asset, broker, quantity, traded, leaves, side, price, stopPrice, average, id, type,
         account, holder, clOrdId, status, date, text);
  }
  // Has the validity after the side, and three more dates between the first date and the text. An
  // expected line must have them at the same places.
  static void KCALL OnChangeV2(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                               int32_t leaves, int32_t side, int32_t validity, double price, double stopPrice,
                               double average, int64_t id, const char16_t* type, const char16_t* account,
                               const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                               const char16_t* date, const char16_t* updated, const char16_t* closed,
                               const char16_t* valid, const char16_t* text) {
    Tell("change V2", asset, broker, quantity, traded, leaves, side, validity, price, stopPrice, average, id,
         type, account, holder, clOrdId, status, date, updated, closed, valid, text);
  }
  // Like the line of OnChange, but it ends with the date, as no text is given.
  static void KCALL OnHistory(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                              int32_t leaves, int32_t side, double price, double stopPrice, double average,
                              int64_t id, const char16_t* type, const char16_t* account,
                              const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                              const char16_t* date) {
    Tell("history", asset, broker, quantity, traded, leaves, side, price, stopPrice, average, id, type,
         account, holder, clOrdId, status, date);
  }
  static void KCALL OnAccount(int32_t broker, const char16_t* name, const char16_t* account,
                              const char16_t* holder) {
    Add(fmt::format("account {} {} {} {}", broker, TextFromHost(name), TextFromHost(account),
                    TextFromHost(holder)));
  }
  // Ticker and exchange are joined by a colon, and so are account and sub-account; an empty
  // sub-account leaves the colon at the end. Of the closing date only the year is in the line.
  static int32_t KCALL OnListed(PConnectorOrder order, intptr_t) {
    Add(fmt::format("listed {}:{} {} {}:{} {} {} {} {} {} {} {} {} {} {} {} {} {}",
                    TextFromHost(order->AssetID.Ticker), TextFromHost(order->AssetID.Exchange),
                    order->AccountID.BrokerID, TextFromHost(order->AccountID.AccountID),
                    TextFromHost(order->AccountID.SubAccountID), int64_t{order->OrderID.LocalOrderID},
                    TextFromHost(order->OrderID.ClOrderID), int64_t{order->Quantity},
                    int64_t{order->TradedQuantity}, int64_t{order->LeavesQuantity}, double{order->Price},
                    double{order->StopPrice}, double{order->AveragePrice}, order->OrderSide, order->OrderType,
                    order->OrderStatus, order->ValidityType, order->CloseDate.wYear));
    return 1;
  }
  // Waits for a line, and says what came in its place.
  static testing::AssertionResult Heard(const std::string& line) {
    // The whole line has to match, and it may have come before the call or more than once.
    if (WaitFor([&] { return std::ranges::count(Lines(), line) > 0; })) return testing::AssertionSuccess();
    testing::AssertionResult failure = testing::AssertionFailure();
    failure << "not heard: " << line << ", but";
    // Read anew after the wait, so a line that came too late can still show up here.
    for (const std::string& other : Lines()) failure << "\n  " << other;
    return failure;
  }
  // A copy, so that the caller can go through it without the lock while callbacks add more.
  static std::vector<std::string> Lines() {
    std::lock_guard lock(s_Mutex);
    return s_Lines;
  }
  static void Forget() {
    std::lock_guard lock(s_Mutex);
    s_Lines.clear();
  }
  static void Add(std::string line) {
    std::lock_guard lock(s_Mutex);
    s_Lines.push_back(std::move(line));
  }

 private:
  // Builds the label, the asset and then the values, each after one space: "change" for PETR4 at B
  // with 5 and 100 becomes "change PETR4:B 5 100". An empty text leaves two spaces in a row.
  template <class... Values>
  static void Tell(std::string line, const TAssetIDRec& asset, Values... values) {
    line += " " + TextFromHost(asset.pchTicker) + ":" + TextFromHost(asset.pchBolsa);
    const auto add = [&](auto value) {
      // Decided at compile time, because fmt would not compile with a pointer to char16_t. The
      // fold below calls this from left to right, which keeps the values in the order of the
      // parameters.
      if constexpr (std::is_same_v<decltype(value), const char16_t*>) {
        line += " " + TextFromHost(value);
      } else {
        line += fmt::format(" {}", value);
      }
    };
    (add(values), ...);
    Add(std::move(line));
  }
  // Inline, so that all sources that include this header share one mutex and one list.
  static inline std::mutex s_Mutex;
  static inline std::vector<std::string> s_Lines;
};

}  // namespace kestro::test
