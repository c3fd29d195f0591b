#include <gtest/gtest.h>

#include <cmath>

#include "records/RiskRecords.h"

namespace kestro {
namespace {

constexpr TDateTime kMinute = 1.0 / (24 * 60);

TEST(ControlRisk, RaisesWhatIsTooSmallOrNoNumber) {
  TControlRisk risk;
  risk.dLossPosition = 0;
  risk.dGainPosition = std::nan("");
  risk.dBatchPos = -INFINITY;
  risk.nConsecutiveLosses = 0;
  risk.dtTimeLimit = 30 * kMinute;
  risk.dtTimeDelayed = std::nan("");
  risk.Validate();
  EXPECT_EQ(risk.dLossPosition, 0.01);
  EXPECT_EQ(risk.dGainPosition, 0.01);
  EXPECT_EQ(risk.dBatchPos, 0.01);
  EXPECT_EQ(risk.nConsecutiveLosses, 1);
  EXPECT_DOUBLE_EQ(risk.dtTimeLimit, 60 * kMinute);
  EXPECT_EQ(risk.dtTimeDelayed, kMinute);

  TControlRisk sound;
  sound.dtTimeLimit = 18.0 / 24;
  TControlRisk validated = sound;
  validated.Validate();
  EXPECT_EQ(validated, sound);
}

TEST(ControlRisk, EqualWhenTheSettingsAre) {
  const TControlRisk risk;
  TControlRisk other = risk;
  other.dtControlTime = 45000;
  other.wpWarnProximity.bDrawDown = true;
  other.dtTimeLimit += kMinute / 600'000;  // a tenth of a millisecond
  EXPECT_EQ(other, risk);
  other.dtTimeLimit += kMinute / 60;
  EXPECT_NE(other, risk);
}

TEST(KestroRisk, SummaryNamesStateAndReason) {
  TKestroRiskInnerSummary summary;
  EXPECT_EQ(summary.ToString(), " nBrokerID=-1 nMessageID=-1 nCount=0");
  TKestroRiskInnerSummaryItem& item = summary.lstItems.emplace_back();
  item.strAccount = "acc";
  item.BlockReason = TKestroRiskBlockReason::MaxGain;
  item.dtUntil = 45429.5;
  item.strMessage = "enough";
  EXPECT_EQ(item.ToString(),
            " AccountID=acc SubAccountID= WalletID=-1 State=Unknown BlockReason=MaxGain "
            "Until=17/05/2024 12:00:00 Message=\"enough\"");
}

}  // namespace
}  // namespace kestro
