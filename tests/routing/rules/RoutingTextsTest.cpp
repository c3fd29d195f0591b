/*
 * Checks the texts shown to users for order codes, rejections and accounts. Expected texts mostly
 * come from RoutingText by key, so those checks hold for whatever wording the key has, while
 * literals mark texts that do not depend on it. The account test switches the global hiding
 * settings on and off again around its checks.
 */
#include <gtest/gtest.h>

#include "records/AccountDescription.h"
#include "routing/rules/AccountTexts.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro::test {
namespace {

TEST(RoutingTexts, NamesOfCodes) {
  // A code without a name falls back in two ways: validities and position kinds show their number,
  // execution types and broker access types show "Unknown".
  EXPECT_EQ(GetValidityText(TOrderValidity{8}), "8");
  EXPECT_EQ(GetValidityText(TOrderValidity::Unknown), "Unknown");
  EXPECT_EQ(GetOrderStatusText(TKrellExecType{32}), "Unknown");
  EXPECT_EQ(GetOrderStatusText(TKrellExecType{29}), "SheduledCancelCancel");
  EXPECT_EQ(GetOrderStatusText(TKrellExecType::Received), RoutingText("Received"));
  EXPECT_EQ(GetPositionKindText(TKrellTradeStrategy{1}), "1");
  EXPECT_EQ(GetPositionKindText(TKrellTradeStrategy::DayTrade), "DayTrade");
  EXPECT_EQ(GetBrokerAccessTypeText(TBrokerAccessType::batSimulator), "Simulador");
  EXPECT_EQ(GetBrokerAccessTypeText(TBrokerAccessType{9}), "Unknown");
  // The status changes the text: the day validity of a scheduled order has a key of its own.
  EXPECT_EQ(GetValidityDisplayText(TOrderValidity::Day, TKrellOrderStatus::ScheduledOrder),
            RoutingText("ScheduledDay"));
  EXPECT_EQ(GetOrderSideDisplayText(TKrellOrderSide::Sell), RoutingText("Sell"));
  EXPECT_EQ(GetOrderSideDisplayText(TKrellOrderSide::Cross), "Cross");
}

TEST(RoutingTexts, RejectionsThatUsersUnderstand) {
  // The side matters for a missing balance: the same message leads a buyer to ConversorClick and a
  // seller to the short text. The third row shows that a known phrase is also found inside a
  // longer message.
  const struct {
    const char* strText;
    TKrellOrderSide Side;
    const char *strTitleKey, *strTextKey;
  } cases[] = {
      {"Saldo disponível de BTC insuficiente", TKrellOrderSide::Buy, "InsufficientBalanceTitle",
       "ConversorClick"},
      {"Saldo disponível de BTC insuficiente", TKrellOrderSide::Sell, "InsufficientBalanceTitle",
       "InsufficientBalanceTextShort"},
      {"Your balance is Not Enough: Balance is not enough", TKrellOrderSide::Sell, "InsufficientBalanceTitle",
       "InsufficientBalanceTextShort"},
      {"Not enough margin", TKrellOrderSide::Buy, "InsufficientMarginTitle", "TransferClick"},
      {"Leverage exceeded", TKrellOrderSide::Buy, "InsufficientMarginTitle", "TransferClick"},
      {"Chave apenas leitura", TKrellOrderSide::Buy, "ApiKeyErrorTitle", "ApiKeyErrorText"},
  };
  for (const auto& row : cases) {
    const TRejectionText text = AdjustInsufficientBalanceMessage(row.strText, row.Side);
    EXPECT_EQ(text.strCustomErrorTitle, RoutingText(row.strTitleKey)) << row.strText;
    EXPECT_EQ(text.strCustomMessage, RoutingText(row.strTextKey)) << row.strText;
  }
  // Messages that match no rule, the empty one included, get no custom text.
  for (const char* const text : {"INSUFFICIENT FUNDS", "Preço inválido", ""})
    EXPECT_EQ(AdjustInsufficientBalanceMessage(text, TKrellOrderSide::Buy).strCustomMessage, "") << text;

  // Both arguments are read back after the call. A known text is replaced and gets a link. An
  // unknown one stays, but its link is emptied, so one from an earlier rejection cannot remain
  // beside it.
  std::string text = RoutingText("SymbolCannotBeHistoricalSeriesUseCurrent"), link = "old";
  GetRejectionHelpLink(text, link);
  EXPECT_EQ(text, RoutingText("PopupCannotBeHistoricalSeries"));
  EXPECT_NE(link.find("360047164712"), std::string::npos);
  text = "Anything";
  GetRejectionHelpLink(text, link);
  EXPECT_EQ(text, "Anything");
  EXPECT_EQ(link, "");
}

TEST(AccountTexts, HideWhatTheUserWantsHidden) {
  TAccountDescription account = TAccountDescription::Create(TBrokerID{15}, "123456");
  // Three letters but four bytes in UTF-8, and the hidden form below has three stars.
  account.strTitular = "Éva";
  EXPECT_EQ(GetAccountIDText(account), "123456");
  g_RoutingSettings.HideAccountNumber = g_RoutingSettings.HideAccountTitular = true;
  // The last four digits stay readable. A number as short as "1" shows none of its digits, just
  // the two stars.
  EXPECT_EQ(GetAccountIDText(account), "**3456");
  EXPECT_EQ(GetAccountHolderText(account), "***");
  account.strAccountID = "1";
  EXPECT_EQ(GetAccountIDText(account), "**");
  g_RoutingSettings.HideAccountNumber = g_RoutingSettings.HideAccountTitular = false;

  account.strSubTitular = "Sub";
  account.strSubAccountID = "7";
  EXPECT_EQ(GetAccountIDText(account), "1 | 7");
  EXPECT_EQ(GetAccountHolderText(account), "Éva | Sub");
  EXPECT_EQ(GetAccDescText(TAccountDescription::Create(TBrokerID{15}, "All Accounts")), "All Accounts");
  EXPECT_EQ(GetAccDescText(account), "") << "of an unknown broker";
  // The literal is split because a hex escape takes all hex digits that follow: "\x1D15" would be
  // read as one escape, not as the separator and "15".
  EXPECT_EQ(BuildAccountKey(TBrokerID{15}, "A1", 0),
            "A1\x1D"
            "15\x1D"
            "0");
  // A class without an index gives -1, so a caller must check the result before using it as a
  // position.
  EXPECT_EQ(AssetRiskKindToIndex(TAssetClass::acOptions), 2);
  EXPECT_EQ(AssetRiskKindToIndex(TAssetClass{4}), -1);
}

}  // namespace
}  // namespace kestro::test
