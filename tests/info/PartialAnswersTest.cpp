#include "info/PartialAnswersU.h"

#include <gtest/gtest.h>

namespace kestro {
namespace {

TEST(PartialAnswers, ForgetThoseThatNeverEnd) {
  TPartialAnswers<int, std::string> answers;
  answers.Add<std::string>({1}, false, {"begun"});
  for (int64_t id = 1; id <= 15'000; ++id) answers.Add<int>({id}, false, {1});
  EXPECT_FALSE(answers.HasBegun<std::string>({1}));
  EXPECT_FALSE(answers.HasBegun<int>({1}));
  EXPECT_TRUE(answers.HasBegun<int>({15'000}));

  // One that goes on meanwhile loses nothing, however long it is.
  for (int part = 0; part < 8'000; ++part) answers.Add<int>({0}, false, {part});
  EXPECT_EQ(answers.Add<int>({0}, true, {})->size(), 8'000u);
  for (int part = 0; part < 25'000; ++part) answers.Add<int>({0}, false, {part});
  EXPECT_LE(answers.Take<int>({0}).size(), 10'000u);
}

}  // namespace
}  // namespace kestro
