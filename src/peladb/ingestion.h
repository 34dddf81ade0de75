// Bulk ingestion: a stream of keys that arrives already sorted goes straight into new tables of one
// column family, past the log and the memtables. All entries carry one sequence, reserved when the
// ingestion began, and appear together when it is finished. A snapshot taken between the two sees
// them appear.
//
// Threads: one at a time. Commits to the same family may run beside it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "peladb/common/db_error.h"
#include "peladb/common/duration.h"

namespace peladb {

class ColumnFamily;
struct DbCore;

class Ingestion {
 public:
  Ingestion(Ingestion&&) noexcept;
  Ingestion& operator=(Ingestion&&) noexcept;
  // An ingestion that was not finished leaves nothing behind.
  ~Ingestion();

  // Keys come strictly ascending; one that doesn't is refused and changes nothing. After any other
  // error the ingestion can only be dropped.
  Status put(std::string_view key, std::string_view value, Duration ttl = {},
             bool tombstone = false);

  // Makes everything durable and readable; returns the number of entries. The last call.
  Result<uint64_t> finish();

  // The same for several ingestions of one database, which then share the cost of getting to disk.
  // A crash leaves all of them or none. After an error none of them can be used again.
  static Status finish_all(std::span<Ingestion> ingestions);

 private:
  friend class Db;
  struct Run;
  explicit Ingestion(std::unique_ptr<Run> run);
  static Status install(std::span<Ingestion> ingestions);

  std::unique_ptr<Run> run_;
};

}  // namespace peladb
