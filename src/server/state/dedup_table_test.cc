/*
 * Checks that both ways of dropping old ids, loading and trimming, go by epoch before number. With
 * a history of 2, number 70 of epoch 1 must give way to 8 and 9 of epoch 2.
 */
#include "server/state/dedup_table.h"

#include <gtest/gtest.h>

#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

TEST(DedupTable, KeepsTheIdsOfTheNewestTenure) {
  TestEngine node;
  WriteGate::Table gates;
  const WriteGate gate = must(WriteGate::enter(gates, "ns"));
  const auto is_known = [&](DedupTable& table, const char* id) {
    return must(table.find(gate, id)).has_value();
  };
  DedupTable table(node->storage(), 2);
  // The second tenure began below the numbers of the first.
  for (const auto& [id, epoch, number] :
       {std::tuple("old", 1, 70), std::tuple("new", 2, 8), std::tuple("newer", 2, 9)}) {
    const index::DocVersionId version(epoch, number);
    must(table.record(gate, {.mutation_id = id,
                             .doc_versions = {version},
                             .first_log_position = version.log_position}));
  }

  // Loaded before the trim, while the database still holds all three records, so that load has to
  // make its own choice.
  DedupTable reopened(node->storage(), 2);
  must(reopened.load(gate));
  table.trim_dedup("ns");
  for (DedupTable* known : {&reopened, &table})
    EXPECT_TRUE(!is_known(*known, "old") && is_known(*known, "new") && is_known(*known, "newer"));
}

}  // namespace
}  // namespace korvel::server
