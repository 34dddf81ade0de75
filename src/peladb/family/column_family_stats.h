// Figures of one column family, for operators and tests.
#pragma once

#include <cstdint>

namespace peladb {

struct ColumnFamilyStats {
  uint64_t flushes = 0;
  uint64_t compactions = 0;
  uint64_t gets = 0;
  uint64_t bloom_negatives = 0;  // table lookups that the bloom filter saved
  uint64_t table_probes = 0;     // table lookups made
  uint64_t pending_compaction_bytes = 0;
};

}  // namespace peladb
