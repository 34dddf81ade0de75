// Moves partitions to other tiers as they age, by the tier rules of their families. The compaction
// worker runs a pass between two requests.
#pragma once

#include <cstdint>

namespace peladb {

struct DbCore;

// `now` is wall-clock nanoseconds since the Unix epoch. A partition with a damaged table stays
// where it is. Any other failure ends the moves to that tier, which may be out of reach:
// compactions wait for the pass. The next one tries everything again.
void tier_move_pass(DbCore& db, int64_t now);

}  // namespace peladb
