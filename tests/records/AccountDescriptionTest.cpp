#include <gtest/gtest.h>

#include "records/AccountDescription.h"

namespace kestro {
namespace {

TAccountDescription WithCurrency(TAccountDescription description, uint8_t currency, const char* code) {
  description.pcCurrency = currency;
  description.strCurrency = code;
  return description;
}

TEST(AccountDescription, ComesBackFromItsKey) {
  const struct {
    TAccountDescription Description;
    const char* strKey;
  } cases[] = {
      {WithCurrency(TAccountDescription::Create(TBrokerID{12}, "123"), 1, "BRL"), "12_123__0_1"},
      {WithCurrency(TAccountDescription::Create(TBrokerID{32009}, "A-1", "sub", 9'876'543'210), 2, "USD"),
       "32009_A-1_sub_9876543210_2"},
      {TAccountDescription::Create(TBrokerID::All, "my_group"), "-2_my_group__0_0"},
      {TAccountDescription::Create(TBrokerID::All, "_my__group_7_"), "-2__my__group_7___0_0"},
      {TAccountDescription::Create(TBrokerID::All, "group"), "-2_group__0_0"},
      {TAccountDescription::Empty(), "-1___0_0"},
  };
  for (const auto& [description, key] : cases) {
    EXPECT_EQ(description.ToKey(), key);
    const TAccountDescription read = TAccountDescription::CreateFromKey(key);
    EXPECT_EQ(read, description) << key;
    EXPECT_EQ(read.strCurrency, description.strCurrency) << key;
  }
}

TEST(AccountDescription, ReadsAnyKey) {
  EXPECT_EQ(TAccountDescription::CreateFromKey("abc"), TAccountDescription::Create(TBrokerID::None, ""));
  EXPECT_EQ(TAccountDescription::CreateFromKey(""), TAccountDescription::Create(TBrokerID::None, ""));
  const TAccountDescription read = TAccountDescription::CreateFromKey("7_acc_sub_many_x_group");
  EXPECT_EQ(read, TAccountDescription::Create(TBrokerID{7}, "acc", "sub", 0, "group"));
}

// Three questions that a change of one field answers differently.
TEST(AccountDescription, EqualitiesDiffer) {
  const TAccountDescription account = TAccountDescription::Create(TBrokerID{7}, "acc", "sub", 5, "group");
  const TAccountDescComparer comparer;
  const struct {
    void (*Change)(TAccountDescription&);
    bool bEqual, bEqualHolder, bSameKey;
  } cases[] = {
      {[](TAccountDescription& d) { d.strTitular = "other"; }, true, false, true},
      {[](TAccountDescription& d) { d.strGroupID = "other"; }, false, true, true},
      {[](TAccountDescription& d) { d.nWalletID = 6; }, false, false, true},
      {[](TAccountDescription& d) { d.strSubAccountID = "SUB"; }, false, false, false},
      {[](TAccountDescription& d) { d.nAgentID = 3; }, true, true, true},
  };
  for (const auto& test : cases) {
    TAccountDescription other = account;
    test.Change(other);
    EXPECT_EQ(other == account, test.bEqual);
    EXPECT_EQ(other.EqualHolder(account), test.bEqualHolder);
    EXPECT_EQ(comparer(other, account), test.bSameKey);
    EXPECT_TRUE(!test.bSameKey || comparer(other) == comparer(account));
  }
  EXPECT_FALSE(TAccountDescription{}.IsEmpty()) << "a fresh record is not the empty description";
  EXPECT_TRUE(TAccountDescription::Empty().IsEmpty());
}

TEST(AccountDescription, LogTextHoldsEveryLabelInOrder) {
  EXPECT_EQ(
      WithCurrency(TAccountDescription::Create(TBrokerID{7}, "acc", "sub", 5, "group"), 2, "USD").ToString(),
      "BrokerID=7 Conta=acc SubConta=sub WalletID=5 ftFeedID=0 Titular= SubTitular= BrokerIsTest=True "
      "BrokerIsNewTest=False IsRerize=False Currency=USD GroupID=group Currency=2 UserType=0 Visible=True "
      "AgentID=-1 DayTrade=False");
}

}  // namespace
}  // namespace kestro
