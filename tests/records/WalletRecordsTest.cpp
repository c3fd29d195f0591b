#include <gmock/gmock.h>

#include "records/WalletRecords.h"

namespace kestro {
namespace {

using testing::HasSubstr;

TEST(WalletCodes, EachListHasItsOwnFallback) {
  EXPECT_EQ(WalletTypeToString(TWalletType{7}), "UnknownWallet");
  EXPECT_EQ(WalletTypeToString(TWalletType{10}), "FollowerMAM");
  EXPECT_EQ(WalletStatusToString(TWalletStatus{9}), "UnknownState");
  EXPECT_EQ(WalletStatusToString(TWalletStatus{255}), "Unknown");
  EXPECT_EQ(SignalStatusToString(TSignalStatus{6}), "6");
  EXPECT_EQ(SignalStatusToString(TSignalStatus{201}), "wssWaiting");
  EXPECT_EQ(CopyOrderStrategyToString(TCopyOrderStrategy{0}), "");
  EXPECT_EQ(CopyActionToString(TCopyAction::caDeleteWallet), "caDeleteWallet");
  EXPECT_EQ(CopyActionToString(TCopyAction::caTransfer), "");
  EXPECT_EQ(FollowTypeToString(TFollowType::CopyInvest), "Copy Invest");
}

TEST(StrategyInfoResultRec, ShowsTheFirst401Brokers) {
  StrategyInfoResultRec info;
  EXPECT_THAT(info.ToString(), HasSubstr("\n\r Brokers=\n\r ptPlanType=cptFree\n\r"));
  for (int32_t broker = 1; broker <= 500; ++broker) info.lstAllowedBrokers.push_back(TBrokerID{broker});
  EXPECT_THAT(info.ToString(), HasSubstr(" 400 401 \n\r ptPlanType="));
}

TEST(WalletRecords, ShowMoneyTimesAndAssetsInTheirForms) {
  TNewWallet wallet;
  wallet.pcCurrency = 16;
  wallet.dtStartOperation = 9.5 / 24;
  wallet.dMultiplier = 0.5;
  const std::string text = wallet.ToString();
  wallet.wtWallet = TWalletType::SignalMAM;
  EXPECT_THAT(wallet.ToString(), testing::EndsWith("\r\n strTitular= dctAssets.Count=0"));
  wallet.wtWallet = TWalletType::CreatedByUser;
  EXPECT_THAT(text, testing::StartsWith(
                        " nInstanceID=-1 nMessageID=-1 strWalletName= nWalletID=-1 "
                        "wtWallet=CreatedByUser nUserID=-1 AccountID= SubAccountID= wssStatus=wssNone "
                        "bFromThisLicense=True\r\n bDelete=False\r\n dOperationalLimit=0\r\n"));
  EXPECT_THAT(text, HasSubstr("\r\n dtStartOperation=09:30\r\n"));
  EXPECT_THAT(text, HasSubstr("\r\n pcCurrency=€\r\n"));
  EXPECT_THAT(text, HasSubstr("\r\n dMultiplier=0,5\r\n cosEntryStrategy=cosMarket\r\n"));
  EXPECT_THAT(text, testing::EndsWith("\r\n strTitular="));
  wallet.dctAssets[TAssetClassType::actFutures].push_back({'F', "WINFUT", TAssetClassType::actFutures});
  EXPECT_EQ(wallet.ToString(), text + " dctAssets.Count=1");
}

}  // namespace
}  // namespace kestro
