#include "standin/PositionBook.h"

#include <cstdlib>

#include "standin/RoutingFields.h"
#include "standin/StandInRouting.h"

namespace kestro::standin {
namespace {

std::string Head(const RoutingPosition& position, bool isInList) {
  return Text(position.account) + Text(position.subAccount) + Byte(isInList) + Text(position.ticker) +
         Byte(position.exchange);
}
double Average(double money, int64_t quantity) {
  return quantity == 0 ? 0 : money / static_cast<double>(quantity);
}

}  // namespace

RoutingPosition& PositionBook::Find(const RoutingPosition& position) {
  auto& account = m_Positions[{position.broker, position.account}];
  return account.try_emplace({position.subAccount, position.ticker, position.exchange}, position)
      .first->second;
}

void PositionBook::Hold(RoutingPosition position) { Find(position) = position; }

void PositionBook::Count(const RoutingOrder& order, int64_t quantity, double money, int64_t event) {
  if (quantity == 0) return;
  const auto count = [&](const std::string& subAccount) {
    RoutingPosition& position = Find({.broker = order.broker,
                                      .account = order.account,
                                      .subAccount = subAccount,
                                      .ticker = order.ticker,
                                      .exchange = order.exchange});
    const bool isBuy = order.side == 1;
    (isBuy ? position.bought : position.sold) += quantity;
    (isBuy ? position.boughtFor : position.soldFor) += money;
    position.updated = order.updated;
    position.event = event;
    m_Steps.push_back({position, order.localId, order.filled});
  };
  count("");
  if (!order.subAccount.empty()) count(order.subAccount);
}

std::vector<RoutingPosition> PositionBook::Of(int32_t broker, const std::string& account,
                                              const std::string& subAccount) const {
  std::vector<RoutingPosition> positions;
  const auto found = m_Positions.find({broker, account});
  if (found == m_Positions.end()) return positions;
  for (const auto& [asset, position] : found->second) {
    if (position.subAccount == subAccount) positions.push_back(position);
  }
  return positions;
}

std::string PositionReport(const RoutingPosition& position, bool isInList) {
  const int64_t held = position.Held();
  const double average = held == 0  ? 0
                         : held > 0 ? Average(position.boughtFor, position.bought)
                                    : Average(position.soldFor, position.sold);
  const std::string open = Byte(held < 0 ? 2 : 1) + Raw(std::abs(held)) + Raw(average);
  return BrokerMessage(position.broker, 24,
                       Head(position, isInList) + Byte(1) + Byte(1) + Byte(0) + Byte(1) + Byte(1) + open +
                           open + Date(position.updated) + Raw(int64_t{0}) + Raw(int64_t{0}) + Byte(0) +
                           std::string(4, '\0') + Raw(position.event));
}

std::string DayReport(const RoutingPosition& position, bool isInList) {
  const std::string traded = Raw(position.bought) + Raw(position.sold) +
                             Raw(Average(position.boughtFor, position.bought)) +
                             Raw(Average(position.soldFor, position.sold));
  return BrokerMessage(position.broker, 25, Head(position, isInList) + traded + Byte(1) + Byte(1) + traded);
}

std::string PositionsEnd(int32_t broker, const std::string& account, const std::string& subAccount) {
  constexpr uint8_t kPositions = 4;
  return BrokerMessage(broker, 10, Text(account) + Byte(kPositions) + Text(subAccount) + Raw(int64_t{0}));
}

}  // namespace kestro::standin
