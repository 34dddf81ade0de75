/*
 * Opens the engine's database with its column families and passes reads, writes, evictions and
 * compactions on to it. Opening goes step by step: the compression setting is parsed, the engine
 * starts, tables on undeclared tiers are refused, missing families are created, and the handles
 * are collected for the StorageDb that is returned. The first error ends it. The family settings
 * assembled here reach only families that are created now; those that exist keep their own.
 */
#include "storage/database/storage_db.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/result.h"
#include "base/saturating.h"
#include "peladb/part.h"
#include "storage/format/dedup_state.h"
#include "storage/format/segment_partitions.h"

namespace korvel::storage {
namespace {

// Families whose commits are acknowledged to users one by one.
constexpr std::string_view SYNCED_CFS[] = {"m_meta", "w_tail"};

// Larger values go to a table's value log, where merging does not copy them again and again.
constexpr uint64_t VALUE_LOG_THRESHOLD = 16384;

// No setting means no compression, whereas an unknown name is an error and not a silent fallback.
Result<peladb::Compression> data_compression(const StorageDbOptions& options) {
  if (!options.compression) return peladb::Compression::None;
  const auto compression = peladb::parse_compression(*options.compression);
  if (!compression) {
    return std::unexpected(
        StorageError::UnsupportedSetting{.setting = "storage.compression",
                                         .value = *options.compression,
                                         .expected = "none, lz4fast, lz4, snappy, zstd, flate"});
  }
  return *compression;
}

// Only warns, and open goes on: the sync mode of an existing family is not changed here.
void warn_unless_synced(std::string_view name, const peladb::ColumnFamilyConfig& config) {
  if (config.sync_mode == peladb::SyncMode::Full) return;
  fmt::print(stderr,
             "warning: column family {} was created with durability mode {}; this database "
             "predates the SyncMode::Full fix. Standalone use continues with its original "
             "durability; clustered (raft) startup will refuse it until the database is "
             "recreated.\n",
             name, to_string(config.sync_mode));
}

peladb::TierDef shared_tier_options(const SharedTierSetting& setting) {
  peladb::TierDef tier{.name = setting.name,
                       .prefix = setting.prefix,
                       .backend = peladb::LocalTier(),
                       .shared = setting.shared};
  // Without an object store the local backend stays, and the prefix is a directory.
  if (setting.object_store) tier.backend = *setting.object_store;
  return tier;
}

std::vector<peladb::TierRule> tier_rules(const SharedTierSetting& setting) {
  std::vector<peladb::TierRule> rules;
  // Each rule refers to the tier by the name under which shared_tier_options declares it, so both
  // must take it from the same setting.
  for (const PlacementRule& rule : setting.placement_rules)
    rules.push_back({rule.prefix, setting.name, rule.age});
  return rules;
}

// The engine would look for such tables in the data directory, and fail every read of them.
Status check_tiers_are_declared(const peladb::Db& engine, const StorageDbOptions& options) {
  for (const peladb::TieredTable& table : engine.tiered_tables()) {
    // The name decides, not the mere presence of a shared tier: if tables lie on tier "a" and the
    // node now declares "b", opening fails. A database without tiered tables passes with or
    // without a declaration.
    if (options.shared_tier && options.shared_tier->name == table.tier) continue;
    return std::unexpected(peladb::DbError::invalid_args(
        fmt::format("the database in {} has tables on tier {}, which is not declared: start the "
                    "node with --shared-tier",
                    options.directory, table.tier)));
  }
  return {};
}

}  // namespace

Result<std::shared_ptr<StorageDb>> StorageDb::open(const StorageDbOptions& options) {
  // Parsed before the engine opens, so that a bad name fails without touching the data directory.
  KORVEL_TRY(compression, data_compression(options));

  const auto partitioner = std::make_shared<const KorvaPartitioner>();
  peladb::Options engine_options(options.directory);
  engine_options.partition_fns = {partitioner};
  if (options.max_open_readers) engine_options.max_open_readers = *options.max_open_readers;
  if (options.max_open_reader_bytes) {
    engine_options.max_open_reader_bytes = *options.max_open_reader_bytes;
  }
  if (options.block_cache_mb) {
    // A setting of 0 counts as 1 MiB, and 64 gives 67108864 bytes. The product is capped at the
    // largest int64_t before the cast, as a greater one would turn into a negative size.
    engine_options.block_cache_bytes = static_cast<int64_t>(std::min<uint64_t>(
        base::saturating_multiply(std::max<uint64_t>(*options.block_cache_mb, 1), 1ULL << 20),
        std::numeric_limits<int64_t>::max()));
  }
  if (options.shared_tier) {
    engine_options.tiers = {shared_tier_options(*options.shared_tier)};
    engine_options.tier_move_interval = options.shared_tier->move_interval;
  }
  KORVEL_TRY(engine, peladb::Db::open(std::move(engine_options)));
  // Has to wait for the engine, which knows the tables, but comes before the creation of families,
  // so that a refused database gets none added.
  KORVEL_TRY_VOID(check_tiers_are_declared(*engine, options));

  peladb::ColumnFamilyConfig data_config;
  data_config.partition_fn = partitioner;
  data_config.value_log_threshold = VALUE_LOG_THRESHOLD;
  data_config.compression = compression;
  if (options.shared_tier) data_config.tier_rules = tier_rules(*options.shared_tier);
  if (options.data_block_kib) {
    // Given in KiB, with 0 taken as 1: a setting of 16 gives blocks of 16384 bytes.
    data_config.data_block_size =
        base::saturating_multiply(std::max<uint64_t>(*options.data_block_kib, 1), 1024);
  }
  peladb::ColumnFamilyConfig synced_config;
  synced_config.sync_mode = peladb::SyncMode::Full;

  // Collects what the engine lacks, so that a new database gets all its families in one call and a
  // complete one makes no call. Of the families already there, only the synced ones have a setting
  // checked.
  std::vector<std::pair<std::string, peladb::ColumnFamilyConfig>> missing;
  for (const std::string_view name : DATA_CFS) {
    if (engine->cf_handle(name) == nullptr) missing.emplace_back(name, data_config);
  }
  for (const std::string_view name : SYNCED_CFS) {
    if (const auto config = engine->cf_config(name)) {
      warn_unless_synced(name, *config);
    } else {
      missing.emplace_back(name, synced_config);
    }
  }
  if (!missing.empty()) KORVEL_TRY_VOID(engine->create_column_families(std::move(missing)));

  const auto handle = [&](std::string_view name) {
    peladb::ColumnFamilyRef family = engine->cf_handle(name);
    // Each name was either found or created above, so a null handle here is a programming error,
    // such as a name that is in neither list.
    KORVEL_ASSERT(family != nullptr, "column family present after creation");
    return family;
  };
  ColumnFamilies families{.d_doc = handle("d_doc"),
                          .t_post = handle("t_post"),
                          .t_pos = handle("t_pos"),
                          .t_stat = handle("t_stat"),
                          .s_struct = handle("s_struct"),
                          .v_vec = handle("v_vec"),
                          .v_code = handle("v_code"),
                          .t_imp = handle("t_imp"),
                          .f_bit = handle("f_bit"),
                          .s_pass = handle("s_pass"),
                          .m_meta = handle("m_meta"),
                          .w_tail = handle("w_tail")};
  return std::shared_ptr<StorageDb>(new StorageDb(std::move(engine), std::move(families)));
}

StorageDb::StorageDb(std::shared_ptr<peladb::Db> engine, ColumnFamilies families)
    : engine_(std::move(engine)),
      families_(std::move(families)),
      dedup_states_(std::make_unique<DedupStates>()) {}

// Defined here because deleting the DedupStates behind the unique_ptr needs the complete type.
StorageDb::~StorageDb() = default;

peladb::ColumnFamilyRef StorageDb::data_cf(std::string_view name) const {
  // A name outside DATA_CFS gives nullptr even if the engine has a family of that name.
  return std::ranges::find(DATA_CFS, name) == DATA_CFS.end() ? nullptr : engine_->cf_handle(name);
}

Result<std::optional<std::string>> StorageDb::read(const peladb::ColumnFamilyRef& family,
                                                   std::string_view key) const {
  // The string must exist before the call, which writes into it. The reset afterwards keeps an
  // absent key apart from a key with an empty value.
  std::optional<std::string> value(std::in_place);
  KORVEL_TRY(found, read(family, key, *value));
  if (!found) value.reset();
  return value;
}

// Returns false if the key is absent and an error only if the read failed. A caller with many
// reads can pass the same string each time.
Result<bool> StorageDb::read(const peladb::ColumnFamilyRef& family, std::string_view key,
                             std::string& value) const {
  return check_found(engine_->get(family, key, value));
}

Status StorageDb::write(const peladb::ColumnFamilyRef& family, std::string_view key,
                        std::string_view value) {
  KORVEL_TRY_VOID(engine_->put(family, key, value));
  return {};
}

Status StorageDb::remove(const peladb::ColumnFamilyRef& family, std::string_view key) {
  KORVEL_TRY_VOID(engine_->remove(family, key));
  return {};
}

void StorageDb::await_visible_commits() const { engine_->await_visible_commits(); }

// Callers commit their change before this; the wait then makes it visible before the caches are
// emptied.
void StorageDb::evict_segment(const SegmentRef& segment) {
  // Until then others still read the old state, and would cache it again.
  await_visible_commits();
  // In this order, so that no base stays in the cache with terms that have left theirs.
  lane_cache_.evict(segment);
  base_cache_.evict(segment);
}

Status StorageDb::compact_tail() { return flush_and_compact(families_.w_tail); }

Status StorageDb::flush_and_compact_data() {
  // Stops at the first family that fails; those before it stay compacted. No handle is null here,
  // as open has made sure of every name in DATA_CFS.
  for (const std::string_view name : DATA_CFS) KORVEL_TRY_VOID(flush_and_compact(data_cf(name)));
  return {};
}

Status StorageDb::flush_and_compact(const peladb::ColumnFamilyRef& family) {
  // Flushed first, so that what is still in memory lies in tables by the time the family is
  // compacted.
  KORVEL_TRY_VOID(engine_->flush_column_family(family));
  KORVEL_TRY_VOID(engine_->compact_column_family(family));
  return {};
}

DiskUsage StorageDb::disk_usage() const {
  const peladb::TableStats tables = engine_->table_stats();
  // Tables on the shared tier are left out: with 100 bytes of tables, 30 of them shared, this
  // gives 70.
  DiskUsage usage{.table_bytes = tables.table_bytes - tables.shared_table_bytes,
                  .compaction_debt_max = 0};
  for (const peladb::ColumnFamilyRef* family :
       {&families_.d_doc, &families_.t_post, &families_.t_pos, &families_.t_stat,
        &families_.s_struct, &families_.v_vec, &families_.v_code, &families_.t_imp,
        &families_.f_bit, &families_.w_tail}) {
    // Takes the worst family and not the sum: debts of 5, 0 and 8 bytes give 8. m_meta is not
    // among the families looked at.
    usage.compaction_debt_max = std::max(
        usage.compaction_debt_max, engine_->column_family_stats(*family).pending_compaction_bytes);
  }
  return usage;
}

}  // namespace korvel::storage
