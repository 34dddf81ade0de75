#include "peladb/compaction.h"

namespace peladb::compaction {

Result<Outcome> run(DbCore&, const std::shared_ptr<ColumnFamily>&) { return Outcome::Done; }

}  // namespace peladb::compaction
