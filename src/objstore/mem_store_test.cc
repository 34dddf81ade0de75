/*
 * Takes one store through puts that succeed and puts that are refused, and checks that only the
 * successes use up a number.
 */
#include "objstore/mem_store.h"

#include <gtest/gtest.h>

namespace korvel::objstore {
namespace {

TEST(MemStore, NumbersItsSuccessfulPuts) {
  MemStore store;
  EXPECT_EQ(store.put("a", "x", PutCondition::None{}).value(), "1");
  // The empty key draws from the same counter as "a".
  EXPECT_EQ(store.put("", "x", PutCondition::None{}).value(), "2");
  EXPECT_FALSE(store.put("a", "x", PutCondition::IfNotExists{}));
  EXPECT_FALSE(store.put("a", "x", PutCondition::IfMatch{"01"}));
  EXPECT_EQ(store.put("a", "x", PutCondition::IfMatch{"1"}).value(), "3");
  ASSERT_TRUE(store.remove("a"));
  const auto missing = store.put("a", "x", PutCondition::IfMatch{"3"});
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().is<ObjectStoreError::NotFound>());
  // Removing "a" did not start its numbers afresh.
  EXPECT_EQ(store.put("a", "x", PutCondition::IfNotExists{}).value(), "4");
}

}  // namespace
}  // namespace korvel::objstore
