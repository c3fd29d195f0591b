#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "standin/StandInMarketData.h"

namespace kestro::standin {

struct RoutingOrder;

// What an account holds of a ticker: the whole account, or one of its sub-accounts.
struct RoutingPosition {
  int32_t broker = 1000;
  std::string account = "ACC1", subAccount = {}, ticker = "PETR4";
  char exchange = 'B';
  int64_t bought = 0, sold = 0;
  double boughtFor = 0, soldFor = 0;  // money
  Moment updated = Now();
  int64_t event = -1;  // the last one that it contains; -1: not told

  int64_t Held() const { return bought - sold; }  // negative: short
};

// A position, and which fill led to it.
struct BookStep {
  RoutingPosition position;
  int64_t localId = -1, filled = 0;  // the order, and how much of it was filled by then
};

// What all accounts hold, as the exchange knows it, with each step that led there.
class PositionBook final {
 public:
  void Hold(RoutingPosition position);  // from earlier days
  // The order has traded so much more, for that money: the position of its account changes, and that of its
  // sub-account when it has one.
  void Count(const RoutingOrder& order, int64_t quantity, double money, int64_t event);

  const std::vector<BookStep>& Steps() const { return m_Steps; }
  std::vector<RoutingPosition> Of(int32_t broker, const std::string& account,
                                  const std::string& subAccount = {}) const;

 private:
  RoutingPosition& Find(const RoutingPosition& position);

  using TAccount = std::pair<int32_t, std::string>;
  using TAsset = std::tuple<std::string, std::string, char>;  // sub-account, ticker, exchange
  std::map<TAccount, std::map<TAsset, RoutingPosition>> m_Positions;
  std::vector<BookStep> m_Steps;
};

std::string PositionReport(const RoutingPosition& position, bool isInList = false);
std::string DayReport(const RoutingPosition& position, bool isInList = false);  // what was traded
std::string PositionsEnd(int32_t broker, const std::string& account, const std::string& subAccount = {});

}  // namespace kestro::standin
