#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "records/PositionRecords.h"

namespace kestro {
namespace {

OperationPerformance Closed(uint64_t id, TDateTime time) {
  OperationPerformance operation;
  operation.nOperationID = id;
  operation.dtClose = time;
  return operation;
}

std::vector<uint64_t> Ids(const TOperationList& operations) {
  std::vector<uint64_t> ids;
  for (const OperationPerformance& operation : operations) ids.push_back(operation.nOperationID);
  return ids;
}

TEST(OperationList, EndsInOrderHoweverItBegan) {
  TOperationList operations;
  for (uint64_t id = 1; id <= 40; ++id)
    operations.push_back(Closed(id, id % 4 == 0 ? 0 : 45000 + id / 100.0));
  std::mt19937 random(7);
  std::ranges::shuffle(operations, random);
  // As reports do it: each operation takes its place among those that are already there.
  TOperationList ordered;
  for (OperationPerformance& operation : operations) {
    ordered.insert(ordered.begin(), std::move(operation));
    RepositionOperationPerformance(ordered, 0);
  }
  EXPECT_TRUE(std::ranges::is_sorted(ordered, {}, [](const OperationPerformance& operation) {
    return operation.dtClose == 0 ? 1e6 : operation.dtClose;
  }));

  ordered.back().dtClose = 40000;  // the last open one closed before all others
  const uint64_t id = ordered.back().nOperationID;
  RepositionOperationPerformance(ordered, ordered.size() - 1);
  EXPECT_EQ(ordered.front().nOperationID, id);
}

TEST(OperationList, FindsTheFirstOfTheLastClosedAndTheLastOfEqualIds) {
  constexpr TDateTime kMillisecond = 1.0 / 86'400'000;
  EXPECT_EQ(GetLastClosedOperationID({Closed(1, 0), Closed(2, 0)}), 0u);
  const TOperationList operations = {Closed(5, 45000), Closed(6, 45000.5),
                                     Closed(7, 45000.5 + kMillisecond / 5), Closed(6, 0)};
  EXPECT_EQ(GetLastClosedOperationID(operations), 6u);
  EXPECT_EQ(FindOperationPerformance(operations, 6), 3);
  EXPECT_EQ(FindOperationPerformance(operations, 5), 0);
  EXPECT_EQ(FindOperationPerformance(operations, 8), -1);
}

TEST(OperationList, KeepsOnlyConfirmedPricesWhenAsked) {
  const auto priced = [](uint64_t id, std::vector<TPriceOrigem> origins) {
    OperationPerformance operation = Closed(id, 45000);
    for (const TPriceOrigem origin : origins) operation.lstTrades.emplace_back().poPriceOrigem = origin;
    return operation;
  };
  const TOperationList operations = {priced(1, {TPriceOrigem::poCient, TPriceOrigem::poServer}),
                                     priced(2, {}),  // the server may send an operation without trades
                                     priced(3, {TPriceOrigem::poServer, TPriceOrigem::poCient}),
                                     priced(4, {TPriceOrigem::poServer})};
  TOperationList kept = operations;
  ClearReportPerformance(kept, true);
  EXPECT_EQ(Ids(kept), (std::vector<uint64_t>{1, 4}));
  TOperationList none = operations;
  ClearReportPerformance(none, false);
  EXPECT_TRUE(none.empty());
}

}  // namespace
}  // namespace kestro
