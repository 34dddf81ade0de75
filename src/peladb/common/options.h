// The two records that configure the engine: Options, given to Db::open for the whole database, and
// ColumnFamilyConfig, given when a column family is created and stored with it from then on.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "peladb/common/duration.h"

namespace peladb {

class TierStorage;

// The block codecs; the numbers stand in every block frame.
enum class Compression : uint8_t {
  None = 0,
  Snappy = 1,
  Lz4 = 2,
  Zstd = 3,
  Lz4Fast = 4,
  Deflate = 5,
  Last = Deflate,  // the highest number that stored files may name a codec by
};

// The codec of that name, whatever the case of its letters; none for an unknown one.
std::optional<Compression> parse_compression(std::string_view name);

// When a log's records reach the disk.
enum class SyncMode : uint8_t {
  None = 0,      // when the log is closed
  Full = 1,      // before the commit returns
  Interval = 2,  // once every sync interval
};
std::string_view to_string(SyncMode mode);

enum class CompactionStyle : uint8_t {
  Leveled = 0,
  Fifo = 1,  // tables are never merged, only dropped whole by age and total size
};

enum class WalLayout : uint8_t {
  PerColumnFamily = 0,
  Unified = 1,  // one log and one memtable for all families
};
std::string_view to_string(WalLayout layout);

// Cuts a family's keys into partitions in code instead of by prefix rules. Implemented by the
// embedding program and registered in Options::partition_fns. Called from any thread, also during
// compaction: answers depend on the key alone and never change.
class PartitionFn {
 public:
  virtual ~PartitionFn() = default;

  virtual std::string debug_string() const = 0;
  // How many leading bytes of the key identify its partition; may exceed the key's length.
  virtual size_t prefix_len(std::string_view key) const = 0;
  // None when the key belongs to no partition, as a malformed one.
  virtual std::optional<std::string> partition_name(std::string_view key) const = 0;
  // What the database records to find the same scheme again; none when the scheme can't be stored.
  virtual std::optional<std::string> scheme_id() const = 0;
};

struct PartitionRule {
  std::string prefix;
  std::string name;
  friend bool operator==(const PartitionRule&, const PartitionRule&) = default;
};

// Partitions whose name starts with `prefix` move to `tier` once they are older than `age`.
struct TierRule {
  std::string prefix;
  std::string tier;
  Duration age;
  friend bool operator==(const TierRule&, const TierRule&) = default;
};

struct PrefixCompression {
  std::string prefix;
  Compression compression = Compression::None;
  friend bool operator==(const PrefixCompression&, const PrefixCompression&) = default;
};

// None: the partition rules apply. A text: a stored scheme id that no registered PartitionFn
// matched.
using PartitionFnRef =
    std::variant<std::monostate, std::string, std::shared_ptr<const PartitionFn>>;

struct ColumnFamilyConfig {
  std::string comparator = "memcmp";
  Compression compression = Compression::None;
  uint64_t write_buffer_size = 64ULL << 20;  // memtable size that triggers a rotation
  uint64_t level_size_ratio = 10;            // below 2 acts as 2
  uint64_t value_log_threshold = 512;        // values this long go to the table's value log
  bool bloom_filter = true;
  double bloom_fpr = 0.01;
  uint32_t l0_compaction_trigger = 4;
  uint32_t max_immutable_memtables = 20;  // unflushed ones that make writers wait; 0 acts as 1
  bool btree_index = false;
  SyncMode sync_mode = SyncMode::None;
  Duration sync_interval = std::chrono::milliseconds(128);
  std::vector<Compression>
      level_compression;  // by output level, the last one for all deeper levels
  CompactionStyle compaction_style = CompactionStyle::Leveled;
  uint64_t fifo_max_bytes = 0;  // 0 = no limit
  Duration fifo_max_age;        // 0 = no limit
  std::vector<PrefixCompression> prefix_compression;
  std::vector<PartitionRule> partition_rules;
  std::vector<TierRule> tier_rules;
  PartitionFnRef partition_fn;
  uint64_t target_file_size = 16ULL << 20;
  uint64_t l1_base_bytes = 256ULL << 20;
  uint64_t soft_pending_compaction_bytes = 2ULL << 30;  // debt that slows writers; 0 = off
  uint64_t hard_pending_compaction_bytes = 8ULL << 30;  // debt that stops writers; 0 = off
  uint64_t data_block_size = 4096;

  // Why this configuration can't be used; none when it can.
  std::optional<std::string> validate() const;

  // The codec of new blocks at that level, where no prefix rule matches a key.
  Compression compression_at(uint32_t level) const;

  // The form that the MANIFEST stores. Reading it never fails: what cannot be read keeps its
  // default. A stored partition scheme comes back as its unresolved id.
  std::string encode() const;
  static ColumnFamilyConfig decode(std::string_view bytes);
};

// A family's partitions as lookups see them: either its rules or its registered scheme.
class PartitionScheme {
 public:
  explicit PartitionScheme(std::vector<PartitionRule> rules) : scheme_(std::move(rules)) {}
  explicit PartitionScheme(std::shared_ptr<const PartitionFn> derived)
      : scheme_(std::move(derived)) {}

  std::optional<std::string> partition_name(std::string_view key) const;
  // The leading part of `key` that identifies its partition. Keys with equal prefixes share a
  // partition.
  std::optional<std::string_view> partition_prefix(std::string_view key) const;

 private:
  std::variant<std::vector<PartitionRule>, std::shared_ptr<const PartitionFn>> scheme_;
};

// How an object-store tier is reached.
struct S3TierSettings {
  std::string bucket;
  std::string region;
  std::string endpoint;
  std::string access_key;
  std::string secret_key;
  bool path_style = false;
};

struct LocalTier {};

struct TierDef {
  std::string name;    // "ssd" is the database directory itself; such a declaration is ignored
  std::string prefix;  // a directory, or a key prefix of an object store
  std::variant<LocalTier, S3TierSettings, std::shared_ptr<TierStorage>> backend;
  bool mmap = false;    // a local tier's tables may be memory-mapped
  bool shared = false;  // other databases read its tables too
};

struct Options {
  explicit Options(std::string directory) : path(std::move(directory)) {}

  std::string path;
  std::vector<TierDef> tiers;
  std::vector<std::shared_ptr<const PartitionFn>> partition_fns;
  Duration unified_sync_interval = std::chrono::milliseconds(128);
  Duration tier_move_interval = std::chrono::seconds(30);  // 0 = no moves
  uint64_t flush_threads = 4;                              // 0 acts as 1
  int64_t block_cache_bytes = 64LL << 20;                  // 0 or less = no block cache
  uint64_t max_open_readers = 512;                         // 0 acts as 1
  uint64_t max_open_reader_bytes = 1ULL << 30;             // 0 = no limit
  uint64_t max_open_files = 256;                           // 0 acts as 1
  uint64_t unified_write_buffer_size = 64ULL << 20;
  bool read_only = false;
  bool compact_after_stop = false;
  bool unified_memtable = false;
  bool migrate_to_unified = false;
  SyncMode unified_sync_mode = SyncMode::None;
};

}  // namespace peladb
