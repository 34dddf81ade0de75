// Turns a directory into an open database: takes its lock, reads the MANIFEST, reopens every family
// with its logs, settles where the counters go on, and removes what a crash left behind. A
// migration to the unified layout comes before all that.

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <filesystem>
#include <set>

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/hash.h"
#include "base/result.h"
#include "base/text.h"
#include "base/utf8.h"
#include "peladb/common/comparator.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/family/unified_wal.h"
#include "peladb/log/log_files.h"
#include "peladb/manifest.h"
#include "peladb/table/block_cache.h"
#include "peladb/table/table_cache.h"
#include "peladb/tier/local_tier.h"
#include "peladb/tier/s3_tier.h"

namespace peladb {

namespace {

namespace fs = std::filesystem;
using korvel::base::File;

// Held until the file is closed. The lock belongs to this open of the file, so a second open in the
// same process is refused like one in another.
Result<File> take_directory_lock(const Options& options) {
  KORVEL_TRY(file, File::open(options.path + "/LOCK", O_RDWR | O_CREAT, 0666));
  int locked;
  do {
    locked = flock(file.fd(), (options.read_only ? LOCK_SH : LOCK_EX) | LOCK_NB);
  } while (locked != 0 && errno == EINTR);
  if (locked == 0) return file;
  if (errno != EWOULDBLOCK) return std::unexpected(DbError::os(errno));
  return std::unexpected(DbError::locked(
      fmt::format("database at {} is locked by another process or handle", options.path)));
}

Status check_options(const Options& options) {
  if (options.path.empty()) return std::unexpected(DbError::invalid_args("empty path"));
  if (options.migrate_to_unified) {
    if (!options.unified_memtable) {
      return std::unexpected(DbError::invalid_args("migrate_to_unified requires unified_memtable"));
    }
    if (options.read_only) {
      return std::unexpected(DbError::invalid_args("cannot migrate WAL layout in read-only mode"));
    }
  }
  return {};
}

std::string canonical_path(const std::string& path) {
  std::error_code error;
  fs::path canonical = fs::weakly_canonical(fs::absolute(path, error), error);
  if (error) canonical = fs::path(path);
  canonical = canonical.lexically_normal();
  return canonical.has_filename() ? canonical.string() : canonical.parent_path().string();
}

// Tables are numbered for the whole database, and the sweep deletes what a tier should not hold:
// two tiers in one place would delete each other's tables, and so would a tier whose name does not
// come back from the MANIFEST as it was.
Status check_tiers(const Options& options) {
  struct Place {
    std::string path;
    const TierDef* tier;
  };
  const std::string directory = canonical_path(options.path);
  std::vector<Place> places;
  for (const TierDef& tier : options.tiers) {
    if (tier.name == DIRECTORY_TIER) continue;
    if (!korvel::base::is_valid_utf8(tier.name)) {
      return std::unexpected(DbError::invalid_args(
          fmt::format("tier name {} is not UTF-8", korvel::base::quoted(tier.name))));
    }
    const bool local = std::holds_alternative<LocalTier>(tier.backend);
    Place place{local ? canonical_path(tier.prefix) : tier.prefix, &tier};
    if (local && place.path == directory) {
      return std::unexpected(DbError::invalid_args(
          fmt::format("tier {}: prefix {} is the database directory",
                      korvel::base::quoted(tier.name), korvel::base::quoted(tier.prefix))));
    }
    const auto other = std::ranges::find(places, place.path, &Place::path);
    if (other != places.end()) {
      return std::unexpected(DbError::invalid_args(fmt::format(
          "duplicate tier prefix {} (tiers {} and {})", korvel::base::quoted(tier.prefix),
          korvel::base::quoted(other->tier->name), korvel::base::quoted(tier.name))));
    }
    places.push_back(std::move(place));
  }
  return {};
}

Result<std::shared_ptr<TierRegistry>> open_tiers(const Options& options) {
  KORVEL_TRY_VOID(check_tiers(options));
  const auto files = std::make_shared<OpenFileCache>(options.max_open_files);
  std::vector<Tier> tiers;
  for (const TierDef& tier : options.tiers) {
    if (tier.name == DIRECTORY_TIER) continue;
    std::shared_ptr<TierStorage> storage;
    if (const auto* given = std::get_if<std::shared_ptr<TierStorage>>(&tier.backend)) {
      storage = *given;
    } else if (const auto* settings = std::get_if<S3TierSettings>(&tier.backend)) {
      KORVEL_TRY_ASSIGN(storage, open_s3_storage(*settings));
    } else {
      storage = std::make_shared<LocalStorage>(files, tier.mmap);
    }
    tiers.push_back({tier.name, tier.prefix, std::move(storage), tier.shared});
  }
  KORVEL_TRY(registry, TierRegistry::create(options.path, std::move(tiers),
                                            std::make_shared<LocalStorage>(files, true)));
  return std::make_shared<TierRegistry>(std::move(registry));
}

// The derived scheme that a stored family names, among those that this process has.
Status resolve_partition_fn(const Options& options, const std::string& family,
                            ColumnFamilyConfig& config) {
  const auto* const scheme = std::get_if<std::string>(&config.partition_fn);
  if (scheme == nullptr) return {};
  for (const auto& candidate : options.partition_fns) {
    if (candidate->scheme_id() == *scheme) {
      config.partition_fn = candidate;
      return {};
    }
  }
  return std::unexpected(DbError::invalid_args(
      fmt::format("column family {} was written with derived partition scheme {}, which is not "
                  "registered in Options::partition_fns",
                  family, *scheme)));
}

// Distinguishes this database from every other one on a shared tier.
uint64_t mint_instance_nonce(const std::string& directory) {
  std::string seed = directory;
  korvel::base::put_be64(seed, 0);  // the upper half of a 128-bit time
  korvel::base::put_be64(seed, static_cast<uint64_t>(korvel::base::wall_clock_ns()));
  korvel::base::put_be32(seed, static_cast<uint32_t>(getpid()));
  return korvel::base::load_be64(korvel::base::sha256(seed).data());
}

// The number of the table that a file belongs to; none for other files.
std::optional<uint64_t> table_of_file(std::string_view name) {
  if (!name.ends_with(".klog") && !name.ends_with(".vlog")) return std::nullopt;
  name.remove_suffix(5);
  if (name.starts_with('+')) name.remove_prefix(1);
  uint64_t number = 0;
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number);
  if (name.empty() || error != std::errc() || end != name.data() + name.size()) return std::nullopt;
  return number;
}

// Other databases read the files of a shared tier.
bool is_swept(const TierDef& tier) { return !tier.shared && tier.name != DIRECTORY_TIER; }

// Deletes the table files that no MANIFEST names: outputs of a flush or compaction that a crash cut
// short, and inputs of one that it kept from being deleted.
void sweep_orphans(const Options& options, const TierRegistry& tiers, const DbManifest& manifest) {
  std::vector<std::optional<std::string>> candidates{std::nullopt};
  for (const TierDef& tier : options.tiers) {
    if (is_swept(tier)) candidates.emplace_back(tier.name);
  }
  for (const CfManifest& family : manifest.column_families) {
    for (const auto& candidate : candidates) {
      std::set<uint64_t> listed;
      for (const TableMeta& table : family.tables) {
        // A tier that is no longer declared reads from the database directory.
        const auto tier =
            table.tier && tiers.find(*table.tier) != nullptr ? table.tier : std::nullopt;
        if (tier == candidate) listed.insert(table.id);
      }
      const Tier& tier = tiers.resolve(candidate);
      const std::string directory = fmt::format("{}/cf-{}", tier.prefix, family.name);
      const auto names = tier.storage->list(directory);
      if (!names) continue;
      for (const std::string& name : *names) {
        const auto table = table_of_file(name);
        if (!table || listed.contains(*table)) continue;
        (void)tier.storage->remove(fmt::format("{}/{}", directory, name));
      }
    }
  }
}

// A family's log that holds commits. One that is empty is left of a creation that was cut short,
// and the damaged ones that an open keeps are no longer the database's.
bool is_written_log(const fs::directory_entry& file) {
  const std::string name = file.path().filename().string();
  std::error_code error;
  const uintmax_t bytes = file.file_size(error);
  return !error && bytes != 0 && name.starts_with("wal-") && !name.contains(".damaged");
}

// The first family's folder under `root` that holds a table or commits.
std::optional<std::string> find_folder_with_data(const std::string& root) {
  std::error_code error;
  const fs::directory_iterator end;
  for (fs::directory_iterator folder(root, error); folder != end; folder.increment(error)) {
    if (!folder->path().filename().string().starts_with("cf-")) continue;
    for (fs::directory_iterator file(folder->path(), error); file != end; file.increment(error)) {
      if (table_of_file(file->path().filename().string()) || is_written_log(*file)) {
        return folder->path().string();
      }
    }
  }
  return std::nullopt;
}

// Nothing is written to a family before the first MANIFEST. Opened as a new database, this one
// would get its families again, without their logs, and the next open would sweep their tables.
Status check_manifest_is_not_lost(const Options& options) {
  std::error_code error;
  if (fs::exists(options.path + "/MANIFEST", error) || error) return {};
  std::vector<std::string> roots{options.path};
  for (const TierDef& tier : options.tiers) {
    if (is_swept(tier) && std::holds_alternative<LocalTier>(tier.backend)) {
      roots.push_back(tier.prefix);
    }
  }
  for (const std::string& root : roots) {
    if (const auto folder = find_folder_with_data(root)) {
      return std::unexpected(DbError::corruption(
          fmt::format("{} holds data, but there is no MANIFEST in {}", *folder, options.path)));
    }
  }
  return {};
}

// Whoever made the directory may have left it to the system when its name reaches the disk. A user
// who can't open its parent has not made it.
Status sync_entry_of(const std::string& directory) {
  const std::string parent = korvel::base::parent_directory(canonical_path(directory));
  const auto synced = korvel::base::sync_directory(parent);
  if (!synced && synced.error().code != EACCES) return std::unexpected(synced.error());
  return {};
}

std::shared_ptr<DbShared> make_services(const Options& options,
                                        std::shared_ptr<TierRegistry> tiers) {
  auto shared = std::make_shared<DbShared>();
  shared->tiers = std::move(tiers);
  shared->block_cache = std::make_shared<BlockCache>(options.block_cache_bytes);
  shared->table_cache =
      std::make_shared<TableCache>(options.max_open_readers, options.max_open_reader_bytes);
  shared->latch = std::make_shared<FailStopLatch>();
  shared->wal_sync_count = std::make_shared<std::atomic<uint64_t>>(0);
  shared->read_only = options.read_only;
  return shared;
}

}  // namespace

Result<std::shared_ptr<DbCore>> DbCore::open(Options options) {
  KORVEL_TRY_VOID(check_options(options));
  if (options.migrate_to_unified) KORVEL_TRY_VOID(migrate_to_unified(options));
  return recover(std::move(options));
}

Status DbCore::migrate_to_unified(Options options) {
  KORVEL_TRY(manifest, manifest::read(options.path + "/MANIFEST"));
  if (manifest.column_families.empty() || manifest.wal_layout == WalLayout::Unified) return {};
  options.unified_memtable = options.migrate_to_unified = false;
  KORVEL_TRY(core, recover(std::move(options)));
  const Status recorded = core->record_unified_layout();
  core->close();
  return recorded;
}

// One MANIFEST changes the layout, when the families' logs hold nothing that is not in its tables.
// A crash before it leaves a database as any other with separate logs.
Status DbCore::record_unified_layout() {
  for (const ColumnFamilyRef& family : all_families()) KORVEL_TRY_VOID(flush_family(*family));
  // Any that lie here are of an earlier database in this directory.
  KORVEL_TRY_VOID(LogFiles::unified(*shared->tiers->default_storage(), options.path).remove_all());
  recorded_layout_ = WalLayout::Unified;
  return persist_manifest();
}

Result<std::shared_ptr<DbCore>> DbCore::recover(Options options) {
  KORVEL_TRY_VOID(create_directories_durably(options.path));
  KORVEL_TRY(lock_file, take_directory_lock(options));
  KORVEL_TRY_VOID(check_manifest_is_not_lost(options));
  KORVEL_TRY(tiers, open_tiers(options));
  KORVEL_TRY(manifest, manifest::read(options.path + "/MANIFEST"));
  if (!manifest.column_families.empty() && manifest.wal_layout != requested_layout(options)) {
    return std::unexpected(DbError::invalid_args(
        fmt::format("WAL layout mismatch: database is {}, requested {}",
                    to_string(manifest.wal_layout), to_string(requested_layout(options)))));
  }

  const std::shared_ptr<DbShared> shared = make_services(options, tiers);
  shared->instance_nonce = manifest.instance_nonce;
  const bool mints_nonce = !options.read_only && !manifest.instance_nonce &&
                           std::ranges::any_of(options.tiers, &TierDef::shared);
  if (mints_nonce) shared->instance_nonce = mint_instance_nonce(options.path);

  auto core = std::make_shared<DbCore>(std::move(options), shared, std::move(lock_file));

  KORVEL_TRY_VOID(core->open_families(manifest));
  if (core->options.read_only) return core;

  if (mints_nonce) KORVEL_TRY_VOID(core->persist_manifest());
  KORVEL_TRY_VOID(sync_entry_of(core->options.path));
  // A process killed right after it renamed the MANIFEST left it to the system when the name
  // reaches the disk. Until it has, a power cut can bring back the old one, which needs its tables.
  KORVEL_TRY_VOID(korvel::base::sync_directory(core->options.path));
  sweep_orphans(core->options, *tiers, manifest);
  core->start_workers();
  // What the last close interrupted goes on.
  for (const ColumnFamilyRef& family : core->all_families()) core->update_compaction(family);
  return core;
}

Status DbCore::open_families(const DbManifest& manifest) {
  // The MANIFEST stores the visible sequence, which can lag behind tables that were written
  // already, and a table number counter that a crash can leave behind as well.
  uint64_t last_sequence = manifest.last_seq;
  uint64_t next_table = std::max<uint64_t>(manifest.next_table_id, 1);
  for (const CfManifest& stored : manifest.column_families) {
    for (const TableMeta& table : stored.tables) {
      last_sequence = std::max(last_sequence, table.max_seq);
      next_table = std::max(next_table, table.id + 1);
    }
  }
  next_table_id = next_table;

  for (const CfManifest& stored : manifest.column_families) {
    ColumnFamilyConfig config = ColumnFamilyConfig::decode(stored.options);
    auto comparator = comparator_by_name(config.comparator);
    if (comparator == nullptr) {
      return std::unexpected(
          DbError::invalid_args(fmt::format("unknown comparator {}", config.comparator)));
    }
    KORVEL_TRY_VOID(resolve_partition_fn(options, stored.name, config));
    KORVEL_TRY(opened, ColumnFamily::open(
                           shared, stored.name, fmt::format("{}/cf-{}", options.path, stored.name),
                           std::move(config), std::move(comparator), stored.tables, unified_log()));
    last_sequence = std::max(last_sequence, opened.max_seq);
    add_family(opened.family);
  }
  if (unified_ != nullptr) {
    KORVEL_TRY(max_seq, unified_->open());
    last_sequence = std::max(last_sequence, max_seq);
  }
  sequences.advance(last_sequence);
  return {};
}

}  // namespace peladb
