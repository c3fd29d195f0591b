#include <gtest/gtest.h>

#include "records/RoteamentoConstantsU.h"

namespace kestro {
namespace {

TEST(BrokerAgents, LearnFromDefinitions) {
  EXPECT_EQ(GetBrokerAgent(15003), 15);
  EXPECT_EQ(GetBrokerAgent(42), std::nullopt);
  EXPECT_EQ(GetBrokerAgent(0), std::nullopt);
  EXPECT_EQ(GetAgentBrokers(39), (std::vector<int32_t>{3901, 39}));
  EXPECT_TRUE(GetAgentBrokers(6).empty());

  EXPECT_FALSE(RegisterBrokerAgent(7, 7));
  EXPECT_TRUE(RegisterBrokerAgent(7, 70001));
  EXPECT_TRUE(RegisterBrokerAgent(6, 6001));
  EXPECT_EQ(GetAgentBrokers(7), (std::vector<int32_t>{7, 70001}));
  EXPECT_EQ(GetBrokerAgent(6001), 6);

  // What was learned counts before what was known, and the last word counts.
  EXPECT_TRUE(RegisterBrokerAgent(6, 15003));
  EXPECT_EQ(GetBrokerAgent(15003), 6);
  EXPECT_FALSE(RegisterBrokerAgent(15, 15003));
  EXPECT_EQ(GetBrokerAgent(15003), 15);
}

}  // namespace
}  // namespace kestro
