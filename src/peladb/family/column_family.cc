/*
 * Holds one column family: its memtables, its levels of tables and the log in front of them, which
 * is either its own or one shared with other families. What readers need sits in an immutable
 * CfState; a change copies it, edits the copy and publishes that in one step, so a reader keeps a
 * consistent view for as long as it holds its reference. Writes go through the log, which applies
 * them to the active memtable by a callback. A family comes from open(), which rebuilds levels and
 * replays its own log, or from create(), which starts empty; both publish the first usable state
 * last.
 */
#include "peladb/family/column_family.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/hash.h"
#include "base/result.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/family/rotating_log.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/sorted_run.h"
#include "peladb/table/table_reader.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

// Far beyond what compaction creates; a larger number in the MANIFEST is damage.
constexpr uint32_t LEVELS_MAX = 64;

// Stored tables and logs of the unified layout find a family by the hash of its name: it never
// changes.
constexpr uint64_t NAME_HASH_BASIS = 0x14650fb0739d0383;

// Each level above 0 becomes a single run and so has to be sorted by smallest key already. An
// empty level takes the first branch too, so no run is made here from an empty list.
std::vector<SortedRun> runs_of(const TableList& tables, size_t level,
                               const Comparator& comparator) {
  if (level == 0 || tables.empty()) return SortedRun::stack(tables, comparator);
  return {SortedRun(tables, comparator)};
}

}  // namespace

// A null unified_log means that the family gets a log of its own. make_own_log() reads shared_,
// dir_ and config_ and passes on *this, so these members must be initialized before log_. The
// state starts without memtable or levels; open() or create() fills it in.
ColumnFamily::ColumnFamily(std::shared_ptr<DbShared> shared, std::string name, std::string dir,
                           ColumnFamilyConfig config, std::shared_ptr<const Comparator> comparator,
                           std::shared_ptr<RotatingLog> unified_log)
    : shared_(std::move(shared)),
      name_(std::move(name)),
      dir_(std::move(dir)),
      config_(std::move(config)),
      comparator_(std::move(comparator)),
      range_lock_(KeyRangeLock::create(comparator_)),
      name_hash_(korvel::base::fnv1a_64(name_, NAME_HASH_BASIS)),
      has_own_log_(unified_log == nullptr),
      log_(has_own_log_ ? make_own_log() : std::move(unified_log)),
      active_(std::make_shared<MemTable>(comparator_)),
      state_(std::make_shared<const CfState>()) {}

ColumnFamily::~ColumnFamily() = default;

Result<ColumnFamily::Opened> ColumnFamily::open(std::shared_ptr<DbShared> shared, std::string name,
                                                std::string dir, ColumnFamilyConfig config,
                                                std::shared_ptr<const Comparator> comparator,
                                                std::vector<TableMeta> tables,
                                                std::shared_ptr<RotatingLog> unified_log) {
  std::shared_ptr<ColumnFamily> family(
      new ColumnFamily(std::move(shared), std::move(name), std::move(dir), std::move(config),
                       std::move(comparator), std::move(unified_log)));
  KORVEL_TRY(levels, family->build_levels(std::move(tables)));
  // Stays 0 with the unified log, since nothing is replayed here.
  uint64_t max_seq = 0;
  if (family->has_own_log_) {
    KORVEL_TRY_ASSIGN(max_seq, family->replay_own_log());
  } else if (!family->shared_->read_only) {
    // What a migration left. All of it was in tables before the layout changed, and a replay could
    // bring back what has been deleted since.
    (void)family->own_log_files().remove_all();
  }
  // Only now do the replayed memtable and the levels become visible, together. An error before
  // this drops the family without anyone having seen it half built.
  family->edit_state([&](CfState& state) {
    state.active = family->active_;
    state.levels = std::move(levels);
  });
  return Opened{std::move(family), max_seq};
}

Result<std::shared_ptr<ColumnFamily>> ColumnFamily::create(
    std::shared_ptr<DbShared> shared, std::string name, std::string dir, ColumnFamilyConfig config,
    std::shared_ptr<const Comparator> comparator, std::shared_ptr<RotatingLog> unified_log) {
  std::shared_ptr<ColumnFamily> family(
      new ColumnFamily(std::move(shared), std::move(name), std::move(dir), std::move(config),
                       std::move(comparator), std::move(unified_log)));
  // The directory has to exist before the log starts, as the family's own log files belong to it.
  KORVEL_TRY_VOID(family->shared_->tiers->default_storage()->create_dir_all(family->dir_));
  if (family->has_own_log_ && !family->shared_->read_only) {
    // Logs of a creation that was cut short, or of a family that the MANIFEST has lost. The next
    // open would replay them over what is written from now on.
    KORVEL_TRY_VOID(family->own_log_files().remove_all());
    KORVEL_TRY_VOID(family->log_->start());
  }
  family->edit_state([&](CfState& state) {
    state.active = family->active_;
    // Level 0 must exist even when empty: edit_level() throws on a level that is not there.
    state.levels = {std::make_shared<const TableList>()};
  });
  return family;
}

Result<Levels> ColumnFamily::build_levels(std::vector<TableMeta> tables) const {
  // Starts with one list, so that level 0 is there even without tables. Tables in levels 0 and 3
  // only give four lists, with 1 and 2 empty.
  std::vector<TableList> lists(1);
  for (TableMeta& meta : tables) {
    // Checked before the resize below, so that a damaged number cannot ask for a huge vector.
    // Level 63 is the last one accepted.
    if (meta.level >= LEVELS_MAX) {
      return std::unexpected(DbError::corruption(
          fmt::format("column family {}: table {} is in level {}", name_, meta.id, meta.level)));
    }
    if (meta.level >= lists.size()) lists.resize(meta.level + 1);
    // Taken after the resize, which may move the lists, and before meta is moved from.
    TableList& list = lists[meta.level];
    list.push_back(make_table(std::move(meta)));
  }
  Levels levels;
  for (size_t i = 0; i < lists.size(); ++i) {
    // Level 0 keeps the order in which its tables were given.
    if (i > 0) sort_by_smallest(lists[i]);
    levels.push_back(std::make_shared<const TableList>(std::move(lists[i])));
  }
  return levels;
}

// Also used by families on the unified log, to find the files that an earlier layout left in their
// directory.
LogFiles ColumnFamily::own_log_files() const {
  return LogFiles::of_family(*shared_->tiers->default_storage(), dir_);
}

// Runs inside the constructor, so the log is given a family whose construction is not finished;
// add_family() must not count on its memtable or state.
std::shared_ptr<RotatingLog> ColumnFamily::make_own_log() {
  auto log = std::make_shared<RotatingLog>(
      shared_, RotatingLog::Settings{.files = own_log_files(),
                                     .sync_mode = config_.sync_mode,
                                     .sync_interval = config_.sync_interval,
                                     .rotation_bytes = config_.write_buffer_size,
                                     // With 0 nobody could ever write.
                                     .frozen_max = std::max(config_.max_immutable_memtables, 1U)});
  log->add_family(*this);
  return log;
}

// Records go straight into active_ and not through write_batch(), which would log them a second
// time. No reader can see the memtable yet, as open() publishes it afterwards. The log is started
// only once the replay has succeeded.
Result<uint64_t> ColumnFamily::replay_own_log() {
  KORVEL_TRY(max_seq, log_->replay([&](const WriteRecord& record) { active_->put(record); }));
  KORVEL_TRY_VOID(log_->start());
  return max_seq;
}

void ColumnFamily::close() {
  // With the unified log this is the shared one, closed once for each family and again by
  // DbCore::close(), so closing it must bear repetition.
  log_->close();
  const CfStateRef state = state_.load();
  for (const auto& level : state->levels) {
    for (const TableRef& table : *level) table->evict_reader();
  }
}

// Each counter is read on its own without ordering, so the numbers need not belong to the same
// moment.
ColumnFamilyStats ColumnFamily::stats() const {
  return {.flushes = flush_count_.load(std::memory_order_relaxed),
          .compactions = compaction_.completed.load(std::memory_order_relaxed),
          .gets = get_count_.sum(),
          .bloom_negatives = bloom_negative_count_.sum(),
          .table_probes = table_probe_count_.sum(),
          .pending_compaction_bytes = pending_compaction_bytes_.load(std::memory_order_relaxed)};
}

// Publishing

void ColumnFamily::edit_state(korvel::base::FunctionRef<void(CfState&)> edit) {
  CfStateRef old;  // outlives the lock: the last references to tables and memtables can go with it
  std::lock_guard lock(state_mutex_);
  old = state_.load();
  // A shallow copy: levels, runs and memtables are shared with the old state. The edit must
  // therefore put a new list in place of a level and not change the old one, which readers may be
  // using.
  auto next = std::make_shared<CfState>(*old);
  edit(*next);
  next->runs.resize(next->levels.size());
  for (size_t i = 0; i < next->levels.size(); ++i) {
    // The same list pointer means the same tables, so the copied runs still fit. A flush that
    // replaces only level 0 rebuilds only runs[0], and freezing a memtable rebuilds none.
    if (i < old->levels.size() && old->levels[i] == next->levels[i]) continue;
    next->runs[i] =
        std::make_shared<const std::vector<SortedRun>>(runs_of(next->level(i), i, *comparator_));
  }
  state_.store(std::move(next));
}

// Works on a copy of the level and throws std::out_of_range if the level does not exist. Nothing
// is sorted here: for a level above 0 the edit itself must leave the tables in the order of
// sort_by_smallest().
void ColumnFamily::edit_level(uint32_t level, korvel::base::FunctionRef<void(TableList&)> edit) {
  edit_state([&](CfState& state) {
    TableList tables = *state.levels.at(level);
    edit(tables);
    state.levels[level] = std::make_shared<const TableList>(std::move(tables));
  });
}

void ColumnFamily::sort_by_smallest(TableList& tables) const {
  // Keys are compared by the family's comparator, whose order need not be that of the bytes.
  // Tables with the same smallest key keep their relative order.
  std::stable_sort(tables.begin(), tables.end(), [&](const TableRef& a, const TableRef& b) {
    return comparator_->compare(a->meta().smallest, b->meta().smallest) < 0;
  });
}

// Writing

std::chrono::microseconds write_pause(uint64_t debt, uint64_t soft, uint64_t hard) {
  // The pause grows in a straight line from 0 at the soft limit to 1000 microseconds at the hard
  // one, and no further. With soft 100 and hard 300, a debt of 200 gives 500 microseconds. A soft
  // limit of 0 turns pauses off.
  if (soft == 0 || debt <= soft) return {};
  // No range to scale over, which includes a hard limit of 0. The subtraction below would wrap or
  // give a zero divisor.
  if (hard <= soft) return std::chrono::microseconds(100);
  const double share = static_cast<double>(debt - soft) / static_cast<double>(hard - soft);
  return std::chrono::microseconds(static_cast<int64_t>(std::min(share, 1.0) * 1000));
}

Status ColumnFamily::wait_for_room() {
  KORVEL_TRY_VOID(log_->wait_for_room());
  // With the unified log the debt of this one family does not hold the writer up here.
  return has_own_log_ ? wait_for_compaction() : Status();
}

Status ColumnFamily::wait_for_compaction() {
  const auto debt = [&] { return pending_compaction_bytes_.load(std::memory_order_relaxed); };
  const uint64_t hard = config_.hard_pending_compaction_bytes;
  const auto pause = write_pause(debt(), config_.soft_pending_compaction_bytes, hard);
  if (pause.count() != 0 && !shared_->closing.load(std::memory_order_relaxed)) [[unlikely]] {
    std::this_thread::sleep_for(pause);
  }
  // The debt is read afresh, since compaction may have caught up during the pause. A hard limit of
  // 0 means that writers are slowed but not stopped.
  if (hard == 0 || debt() < hard) [[likely]]
    return {};
  return log_->stall_until([&] { return debt() < hard; });
}

Status ColumnFamily::write_batch(std::span<const WriteRecord> records) {
  KORVEL_ASSERT(has_own_log_, "keys in the unified log name their family");
  // The memtable is changed only in this callback, so the log decides when, and whether, the
  // records are applied.
  return log_->write(records, [&] { active_->apply_batch(records); });
}

Status ColumnFamily::rotate_memtable() {
  // A rotation that is under way may not have queued its job yet: the log waits for that.
  const CfStateRef current = state();
  // An empty active memtable is not enough to return: with one immutable left the log is still
  // asked.
  if (current->active->empty() && current->immutables.empty()) return {};
  return log_->rotate(true);
}

// No write may reach the old memtable once its max_seq() has been read, or the frozen number would
// be too low. Nothing here keeps writers out, so the caller has to.
std::shared_ptr<const ImmutableMemtable> ColumnFamily::freeze_memtable() {
  const auto frozen = std::make_shared<const ImmutableMemtable>(active_, active_->max_seq());
  active_ = std::make_shared<MemTable>(comparator_);
  // Both changes go out in one state, so a reader finds the frozen records in one place or the
  // other and never misses them. New ones go to the back, which keeps the oldest first.
  edit_state([&](CfState& state) {
    state.active = active_;
    state.immutables.push_back(frozen);
  });
  return frozen;
}

// Tables

TableOpenRequest ColumnFamily::open_request(const TableMeta& meta) const {
  // Not the table's own number, which it keeps when it moves: a reader is tied to one place.
  return {.id = shared_->next_cache_id.fetch_add(1, std::memory_order_relaxed),
          .klog_path = table_path(meta),
          .storage = shared_->tiers->resolve(meta.tier).storage,
          .comparator = comparator_,
          .block_cache = shared_->block_cache};
}

TableRef ColumnFamily::make_table(TableMeta meta) const {
  // Built before the call below, because meta is moved from there and the order in which arguments
  // are evaluated is not fixed.
  TableOpenRequest request = open_request(meta);
  return std::make_shared<const Table>(std::move(meta), std::move(request), shared_->table_cache);
}

// Table 7 of family "users" is 7.klog in the family's directory when it has no tier. In a tier it
// is cf-users/7.klog under the tier's prefix, unless it has an object name, which then replaces
// both the folder and the number.
std::string ColumnFamily::table_path(const TableMeta& meta) const {
  if (!meta.tier) return local_table_path(meta.id);
  const std::string& root = shared_->tiers->resolve(meta.tier).prefix;
  if (meta.object) return fmt::format("{}/{}.klog", root, *meta.object);
  return fmt::format("{}/cf-{}/{}.klog", root, name_, meta.id);
}

std::string ColumnFamily::local_table_path(uint64_t table_id) const {
  return fmt::format("{}/{}.klog", dir_, table_id);
}

std::vector<TableMeta> ColumnFamily::table_metas() const {
  const CfStateRef current = state();
  std::vector<TableMeta> metas;
  for (uint32_t level = 0; level < current->levels.size(); ++level) {
    for (const TableRef& table : current->level(level)) {
      // The level comes from where the table stands in this state and overwrites the one in the
      // copied meta.
      metas.emplace_back(table->meta()).level = level;
    }
  }
  return metas;
}

// The result holds references of its own, so the tables stay alive even if a later state drops
// them. By then the list may be out of date.
TableList ColumnFamily::tables_where(TableFilter is_wanted) const {
  const CfStateRef current = state();
  TableList tables;
  for (const auto& level : current->levels) {
    for (const TableRef& table : *level) {
      if (is_wanted(table->meta())) tables.push_back(table);
    }
  }
  return tables;
}

Result<PartitionScheme> ColumnFamily::partition_scheme() const {
  // A string here is only the name of a scheme, with no function to run, so falling through to the
  // rules would partition keys differently from what the configuration says.
  if (const auto* scheme_id = std::get_if<std::string>(&config_.partition_fn)) {
    return std::unexpected(DbError::invalid_args(fmt::format(
        "column family {} uses derived partition scheme {}, which was not registered in "
        "Options::partition_fns",
        name_, *scheme_id)));
  }
  if (const auto* derived =
          std::get_if<std::shared_ptr<const PartitionFn>>(&config_.partition_fn)) {
    return PartitionScheme(*derived);
  }
  return PartitionScheme(config_.partition_rules);
}

}  // namespace peladb
