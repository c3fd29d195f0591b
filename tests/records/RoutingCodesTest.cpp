#include <gtest/gtest.h>

#include "records/RoutingCodes.h"

namespace kestro {
namespace {

template <class Code>
std::string NameOf(std::string (*name)(Code), int code) {
  return name(static_cast<Code>(code));
}

// Where a list of codes has gaps and what each one calls the codes that it lacks.
TEST(RoutingCodes, KeepTheirNumbersAndTheirOwnFallbacks) {
  EXPECT_EQ(NameOf(KrellOrderStatusToString, 18), "bstPartiallyFilledRejected");
  EXPECT_EQ(NameOf(KrellOrderStatusToString, 19), "19");
  EXPECT_EQ(NameOf(KrellOrderStatusToString, 207), "ScheduledOrder");
  EXPECT_EQ(NameOf(KrellOrderSideToString, 0), "0");
  EXPECT_EQ(NameOf(KrellOrderSideToString, 16), "Borrow");
  EXPECT_EQ(NameOf(KrellOrderSideToString, 200), "Unknown");
  EXPECT_EQ(NameOf(KrellOrderTypeToString, 0), "Unknown");
  EXPECT_EQ(NameOf(KrellOrderTypeToString, 25), "WalletTransfer");
  EXPECT_EQ(NameOf(KrellOrderTypeToString, 26), "Unknown");
  EXPECT_EQ(NameOf(OrderEventStatusToString, 24), "BlockedByRisk");
  EXPECT_EQ(NameOf(OrderEventStatusToString, 56), "SubAccountGroupInsertion");
  EXPECT_EQ(NameOf(OrderEventStatusToString, 63), "ResetPasswordResult");
  EXPECT_EQ(NameOf(OrderEventStatusToString, 80), "SubAccountAssetsUpdateError");
  EXPECT_EQ(NameOf(ReportEndTypeToString, 7), "7");
  EXPECT_EQ(NameOf(ReportEndTypeToString, 15), "OrderHistoryEndAll");
  EXPECT_EQ(NameOf(StrategyRequestStatusToString, 9), "srWarning");
  EXPECT_EQ(NameOf(VellundSourceTypeToString, 6), "");
  EXPECT_EQ(NameOf(PriceStatusToString, 8), "ConvertedNaoOficial");
  EXPECT_EQ(NameOf(PriceStatusToString, 9), "ConvertedNaoOficial");
  EXPECT_EQ(NameOf(CustodyPositionTypeToString, 4), "Undefined");
  EXPECT_EQ(NameOf(BrokerPermissionGroupToString, 2), "bpgOthers");
  EXPECT_EQ(NameOf(BrokerPermissionGroupToString, 3), "Unknown");
  EXPECT_EQ(NameOf(PasswordResultToString, 12), "prBlockPassword");
  EXPECT_EQ(NameOf(RoutingLoginResultToString, 6), "");
  EXPECT_EQ(NameOf(RequestResultToString, 3), "UnknownError:3");
  EXPECT_EQ(NameOf(RequestResultToString, 255), "None");
  EXPECT_EQ(NameOf(KestroRiskBlockReasonToString, 7), "Undefined");
  EXPECT_EQ(NameOf(KestroRiskBlockReasonToString, 255), "Unknown");
}

TEST(RoutingCodes, SomeNamesAreInTheUsersLanguage) {
  EXPECT_EQ(NameOf(OrderSourceTypeToString, 203), "Corretora");
  EXPECT_EQ(NameOf(OrderSourceTypeToString, 204), "B3");
  EXPECT_EQ(NameOf(OrderSourceTypeToString, 31), "31");
  EXPECT_EQ(NameOf(KrellOrderTypeToDisplayString, 4), "Stop Limite");
  EXPECT_EQ(NameOf(KrellOrderTypeToDisplayString, 26), "Desconhecido");
  EXPECT_EQ(NameOf(KrellClosingTypeToDisplayString, 9), "Desconhecido");
}

// Codes after a gap that no name function shows.
TEST(RoutingCodes, NumbersWithoutNames) {
  EXPECT_EQ(static_cast<int>(TKrellExecType::ScheduledOrderReplace), 31);
  EXPECT_EQ(static_cast<int>(TKrellExecType::CounterpartLiquidation), 210);
  EXPECT_EQ(static_cast<int>(TOrderValidity::GoodForAuction), 201);
  EXPECT_EQ(static_cast<int>(TOrderSourceType::ostKestroAI), 34);
  EXPECT_EQ(static_cast<int>(TOrderSourceType::MobileConverter), 111);
  EXPECT_EQ(static_cast<int>(TOrderSourceType::ostOMSRisk), 210);
}

}  // namespace
}  // namespace kestro
