#include <gtest/gtest.h>

#include "records/LoginRecords.h"

namespace kestro {
namespace {

TEST(LoginRec, TextTellsLengthsAndNoSecrets) {
  EXPECT_EQ(
      LoginRec().ToString(),
      " LoginType=Unknown UserLen=0 SSOTokenLen=0 TokenLen=0 Expiration=30/12/1899 2FALen=0 2FAResend=False"
      " Brevanti Len=0 Halvik Len=0");

  LoginRec login;
  login.bxtLoginType = LoginRec::GuessLoginType("joão@mail");
  login.strLogin = "joão@mail";
  login.strTokenSSO = "secret-1";
  login.strToken = "secret-two";
  login.strIdToken = "secret-3";
  login.str2FAPin = "123456";
  login.arPassword[1] = "secret";
  EXPECT_EQ(login.GetPassword(), "secret");
  EXPECT_EQ(login.ToString(),
            " LoginType=User Email UserLen=9 SSOTokenLen=8 TokenLen=10 Expiration=30/12/1899 2FALen=6 "
            "2FAResend=False"
            " Brevanti Len=0 Halvik Len=6");

  login.ClearPassword();
  EXPECT_FALSE(login.HasPassword());
}

}  // namespace
}  // namespace kestro
