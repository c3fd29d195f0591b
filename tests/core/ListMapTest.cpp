/*
 * Checks a map that keeps keys and values in parallel lists, reachable by key or by index.
 * Removing a pair moves the last one into its place, so order is not kept and indexes can change.
 */
#include <gmock/gmock.h>

#include <memory>
#include <string>

#include "core/ListMapU.h"

namespace kestro {
namespace {

using testing::ElementsAre;

TEST(ListMapTest, TheLastPairTakesTheRemovedPlace) {
  TListMap<std::string, int> map;
  // Each value is the character code of its key, so a key and value that drift apart are noticed.
  for (const char* key : {"A", "B", "C"}) map.Add(key, key[0]);
  EXPECT_THROW(map.Add("B", 0), std::invalid_argument);
  EXPECT_TRUE(map.Remove("A"));
  EXPECT_FALSE(map.Remove("A"));
  EXPECT_THAT(std::vector(map.Keys().begin(), map.Keys().end()), ElementsAre("C", "B"));
  EXPECT_THAT(std::vector(map.Values().begin(), map.Values().end()), ElementsAre('C', 'B'));
  // The moved pair must be found at its new index.
  EXPECT_EQ(*map.Find("C"), 'C');
  EXPECT_EQ(map.Find("A"), nullptr);
  EXPECT_THROW(map.GetValueByIndex(2), std::out_of_range);
  EXPECT_TRUE(map.Remove("B"));
  EXPECT_TRUE(map.Remove("C"));
  EXPECT_EQ(map.Count(), 0u);
}

TEST(ListMapTest, HoldsValuesThatCannotBeCopied) {
  TListMap<int, std::unique_ptr<int>> map;
  map.Add(1, std::make_unique<int>(10));
  map.Add(2, std::make_unique<int>(20));
  // Filling the gap has to move the pointer, since it cannot be copied.
  map.Remove(1);
  for (auto& value : map.Values()) ++*value;
  EXPECT_EQ(**map.Find(2), 21);
}

}  // namespace
}  // namespace kestro
