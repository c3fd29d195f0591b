#include <gtest/gtest.h>

#include "records/RoteamentoConstantsU.h"

namespace kestro {
namespace {

TEST(BrokerAgents, LearnFromDefinitions) {
  EXPECT_EQ(GetBrokerAgent(TBrokerID{15003}), 15);
  EXPECT_EQ(GetBrokerAgent(TBrokerID{42}), std::nullopt);
  EXPECT_EQ(GetBrokerAgent(TBrokerID{0}), std::nullopt);
  EXPECT_EQ(GetAgentBrokers(39), (std::vector{TBrokerID{3901}, TBrokerID{39}}));
  EXPECT_TRUE(GetAgentBrokers(6).empty());

  EXPECT_FALSE(RegisterBrokerAgent(7, TBrokerID{7}));
  EXPECT_TRUE(RegisterBrokerAgent(7, TBrokerID{70001}));
  EXPECT_TRUE(RegisterBrokerAgent(6, TBrokerID{6001}));
  EXPECT_EQ(GetAgentBrokers(7), (std::vector{TBrokerID{7}, TBrokerID{70001}}));
  EXPECT_EQ(GetBrokerAgent(TBrokerID{6001}), 6);

  // What was learned counts before what was known, and the last word counts.
  EXPECT_TRUE(RegisterBrokerAgent(6, TBrokerID{15003}));
  EXPECT_EQ(GetBrokerAgent(TBrokerID{15003}), 6);
  EXPECT_FALSE(RegisterBrokerAgent(15, TBrokerID{15003}));
  EXPECT_EQ(GetBrokerAgent(TBrokerID{15003}), 15);
}

}  // namespace
}  // namespace kestro
