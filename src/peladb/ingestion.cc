/*
 * Writes a caller's ascending entries straight into tables and adds them to level 0 of the family,
 * without the log or the memtables. begin_ingestion() reserves one sequence for all entries, put()
 * fills one table after another, and finishing ends the last one, installs them, persists the
 * MANIFEST and then records the commit. Several ingestions of one database can be finished
 * together. One that fails or is dropped before its install discards its tables and gives the
 * sequence back.
 */
#include "peladb/ingestion.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "base/assert.h"
#include "base/clock.h"
#include "base/result.h"
#include "base/side_by_side.h"
#include "peladb/common/comparator.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/table_run.h"

namespace peladb {

namespace {

constexpr uint64_t TABLE_BYTES_MIN = 1 << 20;

// What the table writer is told to expect: few entries are shorter.
constexpr uint64_t ENTRY_BYTES_EXPECTED = 64;
constexpr uint64_t EXPECTED_ENTRIES_MIN = 1024;
constexpr uint64_t EXPECTED_ENTRIES_MAX = 4'194'304;

constexpr size_t FINISHED_AT_ONCE = 16;  // most of one is waiting for the disk

DbError database_closed() { return DbError::read_only("database is closed"); }

TableMeta created_now() {
  TableMeta meta;
  meta.created_at = static_cast<uint64_t>(korvel::base::wall_clock_ns());
  return meta;
}

}  // namespace

struct Ingestion::Run {
  Run(std::shared_ptr<DbCore> database, ColumnFamilyRef column_family);
  ~Run() { abandon(); }

  Status put(std::string_view key, std::string_view value, Duration ttl, bool tombstone);
  Status start_table();
  // Ends every table.
  Status finish_tables();
  // Makes the tables readable. They belong to the family from now on.
  void install();
  // Deletes the tables, unless they are installed.
  void abandon();
  void release_sequence();

  // Initialised in this order: `order` and `sequence` already use `family` and `db`.
  const std::shared_ptr<DbCore> db;
  const ColumnFamilyRef family;
  const KeyOrder order;
  const uint64_t sequence;  // of every entry
  const uint64_t table_bytes_max;

  TableRun output;
  TableList tables;  // once they are complete
  std::string last_key;
  uint64_t entry_count = 0;
  std::optional<DbError> error;  // a table was lost: the ingestion is incomplete for good
  bool is_finished = false;
  bool is_installed = false;
  bool holds_sequence = true;
};

Ingestion::Run::Run(std::shared_ptr<DbCore> database, ColumnFamilyRef column_family)
    : db(std::move(database)),
      family(std::move(column_family)),
      order(*family->comparator()),
      sequence(db->snapshots.acquire_ingestion(family.get())),
      table_bytes_max(std::max(family->config().write_buffer_size, TABLE_BYTES_MIN)),
      output(*db, *family, 0) {}

Status Ingestion::Run::put(std::string_view key, std::string_view value, Duration ttl,
                           bool tombstone) {
  if (is_finished) return std::unexpected(DbError::invalid_args("ingestion already finished"));
  if (error) return std::unexpected(*error);
  // The count, not an empty `last_key`, marks the first entry, so an empty first key is accepted.
  // A repeated key is refused, as both entries would have the same sequence. The refusal leaves
  // `error` unset, so a higher key can still follow.
  if (entry_count != 0 && !order.less(last_key, key)) {
    return std::unexpected(DbError::invalid_args("ingestion keys must be strictly ascending"));
  }
  if (tombstone) value = {};
  const auto add = [&]() -> Status {
    if (!output.has_open_table()) KORVEL_TRY_VOID(start_table());
    KORVEL_TRY_VOID(output.add({.key = key,
                                .value = value,
                                .sequence = sequence,
                                .expiry = expiry_after(ttl),
                                .tombstone = tombstone}));
    // Checked after the add, so a table can pass the limit by its last entry. The next one is
    // opened by the next put, which leaves no empty table at the end.
    return output.open_table_bytes() < table_bytes_max ? Status() : output.end_table(created_now());
  };
  if (Status added = add(); !added) {
    // Later puts and the finish return it too, so a run with a gap is never installed.
    error = added.error();
    return added;
  }
  last_key = key;
  ++entry_count;
  return {};
}

Status Ingestion::Run::start_table() {
  const auto open = db->stay_open();
  if (!open) return std::unexpected(database_closed());
  // A limit of 64 MiB expects 1,048,576 entries; from 256 MiB on the upper bound holds.
  KORVEL_TRY_VOID(output.start_table(std::clamp(table_bytes_max / ENTRY_BYTES_EXPECTED,
                                                EXPECTED_ENTRIES_MIN, EXPECTED_ENTRIES_MAX)));
  // Somebody waits for an ingestion, unlike for a compaction, and most of it is compression.
  output.compress_on_pool();
  return {};
}

Status Ingestion::Run::finish_tables() {
  if (error) return std::unexpected(*error);
  KORVEL_TRY_ASSIGN(tables, output.finish(created_now()));
  return {};
}

void Ingestion::Run::install() {
  family->install_level0(tables);
  is_installed = true;
  // Compactions find the entries in level 0 now, so nothing has to wait for them any longer.
  release_sequence();
}

void Ingestion::Run::abandon() {
  // A failed persist_manifest() leads here after the install; the family has the tables by then,
  // so they stay.
  if (is_installed) return;
  tables.clear();
  // After the database is closed the files are left to the next open, which sweeps them.
  if (const auto open = db->stay_open()) output.discard();
  release_sequence();
}

void Ingestion::Run::release_sequence() {
  // Both install() and abandon() come here, and the destructor can run abandon() again; the
  // exchange lets only the first call release.
  if (std::exchange(holds_sequence, false)) {
    db->snapshots.release_ingestion(family.get(), sequence);
  }
}

Ingestion::Ingestion(std::unique_ptr<Run> run) : run_(std::move(run)) {}
// Defaulted here, where Run is complete, as the unique_ptr needs its destructor. A moved-from
// ingestion has no run, so put() and finish() must not be called on it.
Ingestion::Ingestion(Ingestion&&) noexcept = default;
Ingestion& Ingestion::operator=(Ingestion&&) noexcept = default;
Ingestion::~Ingestion() = default;

Status Ingestion::put(std::string_view key, std::string_view value, Duration ttl, bool tombstone) {
  return run_->put(key, value, ttl, tombstone);
}

Result<uint64_t> Ingestion::finish() {
  KORVEL_TRY_VOID(finish_all({this, 1}));
  return run_->entry_count;
}

Status Ingestion::finish_all(std::span<Ingestion> ingestions) {
  // All are checked before any is touched, so a refused call leaves the others as they were.
  for (const Ingestion& ingestion : ingestions) {
    if (ingestion.run_->is_finished) {
      return std::unexpected(DbError::invalid_args("ingestion already finished"));
    }
  }
  const Status finished = install(ingestions);
  for (Ingestion& ingestion : ingestions) {
    Run& run = *ingestion.run_;
    run.is_finished = true;
    if (!finished) run.abandon();
  }
  return finished;
}

Status Ingestion::install(std::span<Ingestion> ingestions) {
  if (ingestions.empty()) return {};
  DbCore& db = *ingestions.front().run_->db;
  const auto open = db.stay_open();
  if (!open) return std::unexpected(database_closed());

  // A table that can't be finished fails the call here, before the first install, so none of the
  // ingestions becomes readable.
  KORVEL_TRY_VOID(korvel::base::run_side_by_side(
      "pela-ingest", ingestions.size(), FINISHED_AT_ONCE,
      [&](size_t i) { return ingestions[i].run_->finish_tables(); }));

  bool has_tables = false;
  uint64_t last_sequence = 0;
  {
    // Held over the whole loop, so that the MANIFEST gets these ingestions together, and given up
    // before persist_manifest().
    const auto together = db.hold_manifest();
    for (Ingestion& ingestion : ingestions) {
      Run& run = *ingestion.run_;
      KORVEL_ASSERT(run.db.get() == &db, "ingestions finished together are of one database");
      run.install();
      has_tables |= !run.tables.empty();
      last_sequence = std::max(last_sequence, run.sequence);
    }
  }
  if (has_tables) KORVEL_TRY_VOID(db.persist_manifest());
  for (Ingestion& ingestion : ingestions) db.update_compaction(ingestion.run_->family);
  // Not reached when the MANIFEST could not be persisted. The highest sequence stands for all:
  // with 7, 9 and 8 it is 9.
  db.open_number.record_commit(last_sequence);
  return {};
}

Result<Ingestion> Db::begin_ingestion(const ColumnFamilyRef& family) {
  if (core_->options.read_only) {
    return std::unexpected(DbError::read_only("database is read-only"));
  }
  KORVEL_TRY_VOID(core_->shared->latch->check());
  // Constructing the run reserves the sequence, so both checks come first.
  return Ingestion(std::make_unique<Ingestion::Run>(core_, family));
}

}  // namespace peladb
