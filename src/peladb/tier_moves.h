// Moves partitions to other tiers as they age, by the tier rules of their families. The compaction
// worker runs a pass between two requests.
#pragma once

#include <cstdint>

namespace peladb {

struct DbCore;

// `now` is wall-clock nanoseconds since the Unix epoch. The first failure ends the pass; the next
// one tries again.
void tier_move_pass(DbCore& db, int64_t now);

}  // namespace peladb
