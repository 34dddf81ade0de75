/*
 * Checks the lookup by name and the sign of each order over a table of key pairs. Each pair is
 * also compared the other way round, and its first key with itself.
 */
#include "peladb/common/comparator.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace peladb {
namespace {

using namespace std::string_literals;

TEST(ComparatorTest, IsFoundByItsExactName) {
  EXPECT_EQ(comparator_by_name("")->name(), "memcmp");
  for (const char* name :
       {"memcmp", "lexicographic", "int64", "uint64", "case_insensitive", "reverse"}) {
    ASSERT_NE(comparator_by_name(name), nullptr) << name;
    EXPECT_EQ(comparator_by_name(name)->name(), name);
  }
  EXPECT_EQ(comparator_by_name("MEMCMP"), nullptr);
  EXPECT_EQ(comparator_by_name("memcmp "), nullptr);
}

TEST(ComparatorTest, OrdersKeys) {
  const std::string minus_one(8, '\xFF');
  const std::string zero(8, '\0');
  // Eight 0xFF bytes are -1 to int64 and 2^64 - 1 to uint64, so the same pair gives -1 and 1.
  // Against the seven bytes of zero.substr(1), int64 falls back to comparing bytes, and minus_one
  // sorts last. The s suffix keeps the NUL bytes at which a C string would end.
  const struct {
    const char* comparator;
    std::string a, b;
    int order;
  } cases[] = {
      {"memcmp", "a", "ab", -1},
      {"memcmp", "a", "a\0"s, -1},
      {"memcmp", "\x7F", "\x80", -1},
      {"memcmp", minus_one, zero, 1},
      {"lexicographic", "b", "ab", 1},
      {"int64", minus_one, zero, -1},
      {"int64", zero, "\0\0\0\0\0\0\0\1"s, -1},
      {"int64", minus_one, zero.substr(1), 1},
      {"uint64", minus_one, zero, 1},
      {"case_insensitive", "ABC", "abc", 0},
      {"case_insensitive", "a", "B", -1},
      {"case_insensitive", "[", "A", -1},
      {"case_insensitive", "\xC4", "\xE4", -1},
      {"case_insensitive", "AB", "abc", -1},
      {"reverse", "b", "a", -1},
      {"reverse", "ab", "a", -1},
  };
  // Only the sign of compare() is promised; memcmp may return any magnitude.
  const auto sign = [](int order) { return (order > 0) - (order < 0); };
  for (const auto& [name, a, b, order] : cases) {
    const auto comparator = comparator_by_name(name);
    EXPECT_EQ(sign(comparator->compare(a, b)), order) << name << " " << a << " " << b;
    EXPECT_EQ(sign(comparator->compare(b, a)), -order) << name << " " << a << " " << b;
    EXPECT_EQ(comparator->compare(a, a), 0) << name;
    EXPECT_EQ(comparator->compare("", ""), 0) << name;
    // KeyOrder takes its own inlined path here, which has to agree with the virtual one.
    if (comparator->is_bytewise()) {
      EXPECT_EQ(sign(KeyOrder(*comparator).compare(a, b)), order);
    }
  }
}

}  // namespace
}  // namespace peladb
