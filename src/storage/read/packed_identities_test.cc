/*
 * Checks that each form of packing takes the expected heap memory and still gives back every
 * identity by docno.
 */
#include "storage/read/packed_identities.h"

#include <string_view>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::storage {
namespace {

TEST(PackedIdentities, TakeNoMoreMemoryThanTheirOrderNeeds) {
  constexpr uint64_t FAR = uint64_t{1} << 32;
  struct Case {
    std::string_view name;
    std::vector<index::DocVersionId> identities;
    uint64_t heap_bytes;
  };
  // An offset costs 4 bytes and a full identity 16. The gap case ends at a difference of 2^32 - 1,
  // the last that fits an offset; "far apart" is one more and falls back to full identities.
  const Case cases[] = {
      {"none", {}, 0},
      {"one run", {{3, FAR}, {3, FAR + 1}, {3, FAR + 2}}, 0},
      {"a run in another order", {{3, 7}, {3, 5}, {3, 6}}, 12},
      {"with a gap", {{3, 5}, {3, 6}, {3, FAR + 4}}, 12},
      {"twice the same", {{3, 5}, {3, 5}}, 8},
      {"far apart", {{3, 5}, {3, FAR + 5}}, 32},
      {"of two regions", {{3, 5}, {4, 6}}, 32},
  };
  for (const auto& [name, identities, heap_bytes] : cases) {
    SCOPED_TRACE(name);
    const PackedIdentities packed(identities);
    EXPECT_EQ(packed.heap_bytes(), heap_bytes);
    for (uint32_t docno = 0; docno < identities.size(); ++docno)
      EXPECT_EQ(packed[docno], identities[docno]);
  }
}

}  // namespace
}  // namespace korvel::storage
