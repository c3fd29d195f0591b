/*
 * Pins down, word for word, how a copy request and an unset plan description are written as text,
 * with labels that differ from the fields: PlanID 3 appears as RiskGroupID=3.
 */
#include <gmock/gmock.h>

#include "wallets/CopySubAccountRecords.h"

namespace kestro {
namespace {

TEST(CopySubAccount, RequestShowsBothFlagsUnderOneLabel) {
  TCopySubAccountRequest request;
  request.FollowerAccountID = "follower";
  request.SignalBrokerID = TBrokerID{7};
  request.CopyWhenFollow = true;
  request.PlanID = 3;
  EXPECT_EQ(request.ToString(),
            " InstanceID=0 MessageID=0 Create=False Follower=(0, follower, ) Signal=(7, , ) "
            "Create=True RiskGroupID=3");
  EXPECT_THAT(TCopySubAccountPlanDescription().ToString(),
              testing::StartsWith("\r\n InstanceID=-1\r\n MessageID=-1\r\n PlanID=-1\r\n Name=\r\n"));
}

}  // namespace
}  // namespace kestro
