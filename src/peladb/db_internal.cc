/*
 * Keeps the registry of families, passes commits to the logs and writes the MANIFEST that records
 * families and tables. Changes are made in memory first and then made durable by
 * persist_manifest(), which lets callers that arrive together share one write. A new family stays
 * hidden from lookups until the MANIFEST lists it. A failed MANIFEST write poisons the shared
 * latch, and flush_family() reports that to its callers. `families_mutex_` must not be held during
 * persist_manifest(), since writing the MANIFEST takes it to list the families.
 */
#include "peladb/db_internal.h"

#include <algorithm>
#include <limits>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/clock.h"
#include "base/result.h"
#include "base/utf8.h"
#include "peladb/common/comparator.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/family/column_family.h"
#include "peladb/family/unified_wal.h"
#include "peladb/manifest.h"

namespace peladb {

namespace {

// Counts bytes, not characters: 128 ASCII letters fit, but only 64 characters of two bytes.
constexpr size_t FAMILY_NAME_BYTES_MAX = 128;

constexpr uint64_t COMMIT_BYTES_MAX = UINT32_MAX;
constexpr uint64_t RECORD_OVERHEAD_BYTES =
    64;  // more than the lengths and numbers of a record take

}  // namespace

// The members `options` and `shared` have to be declared before `unified_` and `recorded_layout_`,
// whose initializers read them; the parameters are moved from by then.
DbCore::DbCore(Options given, std::shared_ptr<DbShared> services, korvel::base::File lock_file)
    : options(std::move(given)),
      shared(std::move(services)),
      unified_(options.unified_memtable ? std::make_unique<UnifiedWal>(shared, options) : nullptr),
      recorded_layout_(requested_layout(options)),
      lock_file_(std::move(lock_file)) {}

DbCore::~DbCore() { KORVEL_ASSERT(workers_.empty(), "a database is closed before it goes"); }

Result<std::vector<ColumnFamilyRef>> DbCore::create_families(
    std::vector<std::pair<std::string, ColumnFamilyConfig>> requested) {
  // A read-only database goes on even with an empty request, so that begin_change() decides about
  // it.
  if (requested.empty() && !options.read_only) return std::vector<ColumnFamilyRef>();
  KORVEL_TRY(open, begin_change());
  // Runs parallel to `requested`: comparators[i] belongs to requested[i]. The whole request is
  // checked in this loop before any file is created.
  std::vector<std::shared_ptr<const Comparator>> comparators;
  for (size_t i = 0; i < requested.size(); ++i) {
    const auto& [name, config] = requested[i];
    if (name.empty() || name.size() > FAMILY_NAME_BYTES_MAX || !korvel::base::is_valid_utf8(name)) {
      return std::unexpected(DbError::invalid_args("invalid column family name"));
    }
    comparators.push_back(comparator_by_name(config.comparator));
    if (comparators.back() == nullptr) {
      return std::unexpected(
          DbError::invalid_args(fmt::format("unknown comparator {}", config.comparator)));
    }
    if (auto refusal = config.validate()) {
      return std::unexpected(DbError::invalid_args(std::move(*refusal)));
    }
    // Looks for the name among the earlier entries only. For "a", "b", "a" the third entry finds
    // the first and the request is refused.
    const auto repeated = [&](const auto& earlier) { return earlier.first == name; };
    if (std::any_of(requested.begin(), requested.begin() + static_cast<ptrdiff_t>(i), repeated)) {
      return std::unexpected(DbError::exists(name));
    }
  }

  std::vector<ColumnFamilyRef> created;
  {
    // Held while the files are created: two creations of one name would remove each other's logs.
    std::unique_lock lock(families_mutex_);
    for (const auto& [name, config] : requested) {
      // `families_` holds the unlisted families too, so a name that another thread is still
      // creating is refused here, though find_family() doesn't return it yet.
      if (families_.contains(name)) return std::unexpected(DbError::exists(name));
    }
    for (size_t i = 0; i < requested.size(); ++i) {
      auto& [name, config] = requested[i];
      KORVEL_TRY(family,
                 ColumnFamily::create(shared, name, fmt::format("{}/cf-{}", options.path, name),
                                      std::move(config), comparators[i], unified_log()));
      // Registered only once all of them exist: a failure halfway leaves `families_` as it was.
      created.push_back(std::move(family));
    }
    for (const ColumnFamilyRef& family : created) {
      add_family(family);
      // Hides the family from find_family() but not from all_families(), through which the
      // MANIFEST gets to list it.
      unlisted_families_.insert(family->name());
    }
  }
  // The lock has been released by the end of the block above; keeping it would deadlock in
  // all_families(). On failure the names stay unlisted, so nobody can look up a family that a
  // restart might not know.
  KORVEL_TRY_VOID(persist_manifest());
  std::unique_lock lock(families_mutex_);
  for (const ColumnFamilyRef& family : created) unlisted_families_.erase(family->name());
  return created;
}

std::shared_ptr<RotatingLog> DbCore::unified_log() const {
  return unified_ == nullptr ? nullptr : unified_->log();
}

// Takes no lock itself; create_families() calls it with `families_mutex_` held.
void DbCore::add_family(const ColumnFamilyRef& family) {
  families_.insert_or_assign(family->name(), family);
  if (unified_ != nullptr) unified_->add_family(family);
}

ColumnFamilyRef DbCore::find_family(std::string_view name) const {
  std::shared_lock lock(families_mutex_);
  const auto found = families_.find(name);
  if (found == families_.end() || unlisted_families_.contains(name)) return nullptr;
  return found->second;
}

// Returns copies of the references, so that callers work on the families without the lock.
// Families that aren't listed yet are included.
std::vector<ColumnFamilyRef> DbCore::all_families() const {
  std::shared_lock lock(families_mutex_);
  std::vector<ColumnFamilyRef> families;
  families.reserve(families_.size());
  for (const auto& [name, family] : families_) families.push_back(family);
  return families;
}

// The unified log takes the commit in one call, whatever families it spans. With separate logs
// every family gets its own batch, in the given order, up to the first error.
Status DbCore::write(std::span<const FamilyWrites> commit) {
  if (unified_ != nullptr) return unified_->write_batch(commit);
  for (const auto& [family, records] : commit) KORVEL_TRY_VOID(family->write_batch(records));
  return {};
}

Status DbCore::flush_family(ColumnFamily& family) {
  KORVEL_TRY_VOID(family.rotate_memtable());
  shared->flush_queue.wait_for_pushed();
  return shared->latch->check();  // where a failed flush or MANIFEST shows
}

Status DbCore::persist_manifest() {
  if (options.read_only) return {};
  std::unique_lock lock(manifest_mutex_);
  // Numbers the caller's request. It is met by a write that starts from now on, so a caller must
  // have made its change in memory before it calls.
  const uint64_t request = ++manifest_requests_;
  while (manifest_covered_ < request && !manifest_error_) {
    if (manifest_writing_) {
      manifest_written_.wait(lock);
      continue;
    }
    manifest_writing_ = true;
    // Read before the lock is released: requests that come during the write may bring changes that
    // it misses. Say request 1 is being written when 2 and 3 arrive. They wait, then one of them
    // writes with `covered` at 3, and both return after that single write.
    const uint64_t covered = manifest_requests_;
    lock.unlock();
    const Status written = write_manifest();
    lock.lock();
    manifest_writing_ = false;
    if (written) {
      manifest_covered_ = covered;
    } else {
      // Never cleared here, so after one failure all later requests fail without another attempt.
      manifest_error_ = written.error();
    }
    // Wakes everyone: those who are covered return, and one of the others becomes the next writer.
    manifest_written_.notify_all();
  }
  // Checked before the error, since a request that an earlier write covered has succeeded even if
  // a later write failed.
  if (manifest_covered_ >= request) return {};
  return std::unexpected(*manifest_error_);
}

// Running out of memory here ends the process: the callers that wait could never be answered.
Status DbCore::write_manifest() noexcept {
  DbManifest manifest;
  manifest.instance_nonce = shared->instance_nonce;
  manifest.wal_layout = recorded_layout_.load();  // before the lists: a migration flushes first
  {
    // Held over the loop as a whole and not family by family, so that no install comes between the
    // lists of two families.
    const std::lock_guard no_installs(install_mutex_);
    for (const ColumnFamilyRef& family : all_families()) {
      manifest.column_families.push_back(
          {family->name(), family->config().encode(), family->table_metas()});
    }
  }
  // After the lists, so that it is above every table in them.
  manifest.next_table_id = next_table_id.load();
  manifest.last_seq = sequences.visible();
  Status written = manifest::write(manifest, options.path + "/MANIFEST");
  if (!written) {
    shared->latch->poison(fmt::format("manifest persist failed: {}", written.error().to_string()));
  }
  return written;
}

WalLayout requested_layout(const Options& options) {
  return options.unified_memtable ? WalLayout::Unified : WalLayout::PerColumnFamily;
}

Status check_commit_size(uint64_t bytes, uint64_t writes) {
  // Every write is charged 64 bytes on top of its data: 100 bytes in 2 writes count as 228. A
  // single write can therefore have at most 4294967231 bytes of key and value.
  if (bytes + writes * RECORD_OVERHEAD_BYTES <= COMMIT_BYTES_MAX) return {};
  return std::unexpected(
      DbError::too_large(fmt::format("commit of {} bytes in {} writes", bytes, writes)));
}

int64_t expiry_after(Duration ttl) {
  // An expiry of 0 means never, so a zero lifetime must not become the current time.
  if (ttl.is_zero()) return 0;
  int64_t expiry;
  if (__builtin_add_overflow(korvel::base::wall_clock_ns(), ttl.to_nanos(), &expiry)) {
    // A lifetime too long for the clock is cut to the latest time there is; the wrapped sum would
    // be negative, and the entry would count as expired at once.
    return std::numeric_limits<int64_t>::max();
  }
  return expiry;
}

}  // namespace peladb
