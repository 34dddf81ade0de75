// Damage in the middle of a log file. Replay stops at the first frame that is not whole, which is
// normally the last one, torn by a crash. A whole frame behind it means that commits are lost which
// may have been acknowledged: the operator is told, and the file is kept for them.
//
// Plain functions, for the thread that opens the database.
#pragma once

#include <cstdint>
#include <string>

#include "base/file.h"
#include "peladb/common/db_error.h"

namespace peladb {

struct LogDamage {
  std::string path;
  uint64_t offset;  // of the frame at which replay stopped
};

// Whether a whole, valid frame begins anywhere behind `offset`; also true when that would take too
// long to find out.
Result<bool> has_wal_frame_behind(const korvel::base::File& file, uint64_t offset);

// Logs a warning and, unless `read_only`, gives the file a second name that no open replays or
// sweeps. The first name goes as that of any log does, once the frames before the damage are in a
// table.
Status report_log_damage(const LogDamage& damage, bool read_only);

}  // namespace peladb
