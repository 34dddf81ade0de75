#include "peladb/family/column_family.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <thread>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/log/damaged_log.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/sorted_run.h"
#include "peladb/table/table_reader.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

constexpr uint64_t GATE_SHUT = 1ULL << 63;

// How often a stalled writer looks whether the database is closing or has failed.
constexpr std::chrono::milliseconds STALL_CHECK_INTERVAL{10};

// How many times its size a memtable may reach while no new log can be created.
constexpr uint64_t OVERFULL_MAX = 4;

// Far beyond what compaction creates; a larger number in the MANIFEST is damage.
constexpr uint32_t LEVELS_MAX = 64;

// Stored tables and logs of the unified layout find a family by the hash of its name: it never
// changes.
constexpr uint64_t NAME_HASH_BASIS = 0x14650fb0739d0383;

// The log files in a family's directory.
struct LogFiles {
  std::set<uint64_t> numbers;                    // of the logs
  std::vector<std::string> stripes_without_log;  // of logs whose removal was cut short
  uint64_t next_number = 0;                      // behind all of them
};

struct LogFileName {
  uint64_t number;
  bool is_stripe;
};

// "wal-7.log", or "wal-7.log.s2" for a further stripe.
std::optional<LogFileName> parse_log_name(std::string_view name) {
  if (!name.starts_with("wal-")) return std::nullopt;
  name.remove_prefix(4);
  if (name.starts_with('+')) name.remove_prefix(1);
  LogFileName parsed{};
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), parsed.number);
  if (error != std::errc()) return std::nullopt;
  name.remove_prefix(static_cast<size_t>(end - name.data()));
  parsed.is_stripe =
      name.size() == 7 && name.starts_with(".log.s") && name[6] >= '1' && name[6] <= '3';
  if (!parsed.is_stripe && name != ".log") return std::nullopt;
  return parsed;
}

Result<LogFiles> list_logs(TierStorage& storage, const std::string& dir) {
  KORVEL_TRY(names, storage.list(dir));
  LogFiles files;
  std::vector<std::pair<uint64_t, std::string>> stripes;
  for (const std::string& name : names) {
    const auto parsed = parse_log_name(name);
    if (!parsed) continue;
    files.next_number = std::max(files.next_number, parsed->number + 1);
    if (parsed->is_stripe) {
      stripes.emplace_back(parsed->number, fmt::format("{}/{}", dir, name));
    } else {
      files.numbers.insert(parsed->number);
    }
  }
  for (auto& [number, path] : stripes) {
    if (!files.numbers.contains(number)) files.stripes_without_log.push_back(std::move(path));
  }
  return files;
}

std::vector<SortedRun> runs_of(const TableList& tables, size_t level,
                               const Comparator& comparator) {
  if (level == 0 || tables.empty()) return SortedRun::stack(tables, comparator);
  return {SortedRun(tables, comparator)};
}

}  // namespace

ImmutableMemtable::ImmutableMemtable() = default;
ImmutableMemtable::~ImmutableMemtable() = default;

ColumnFamily::ColumnFamily(std::shared_ptr<DbShared> shared, std::string name, std::string dir,
                           ColumnFamilyConfig config, std::shared_ptr<const Comparator> comparator)
    : shared_(std::move(shared)),
      name_(std::move(name)),
      dir_(std::move(dir)),
      config_(std::move(config)),
      comparator_(std::move(comparator)),
      range_lock_(KeyRangeLock::create(comparator_)),
      name_hash_(korvel::base::fnv1a_64(name_, NAME_HASH_BASIS)),
      state_(std::make_shared<const CfState>()),
      active_(std::make_shared<MemTable>(comparator_)) {}

ColumnFamily::~ColumnFamily() = default;

Result<ColumnFamily::Opened> ColumnFamily::open(std::shared_ptr<DbShared> shared, std::string name,
                                                std::string dir, ColumnFamilyConfig config,
                                                std::shared_ptr<const Comparator> comparator,
                                                std::vector<TableMeta> tables) {
  std::shared_ptr<ColumnFamily> family(new ColumnFamily(std::move(shared), std::move(name),
                                                        std::move(dir), std::move(config),
                                                        std::move(comparator)));
  KORVEL_TRY(levels, family->build_levels(std::move(tables)));
  KORVEL_TRY(max_seq, family->replay_logs());
  family->edit_state([&](CfState& state) {
    state.active = family->active_;
    state.levels = std::move(levels);
  });
  return Opened{std::move(family), max_seq};
}

Result<std::shared_ptr<ColumnFamily>> ColumnFamily::create(
    std::shared_ptr<DbShared> shared, std::string name, std::string dir, ColumnFamilyConfig config,
    std::shared_ptr<const Comparator> comparator) {
  std::shared_ptr<ColumnFamily> family(new ColumnFamily(std::move(shared), std::move(name),
                                                        std::move(dir), std::move(config),
                                                        std::move(comparator)));
  TierStorage& storage = *family->shared_->tiers->default_storage();
  KORVEL_TRY_VOID(storage.create_dir_all(family->dir_));
  if (!family->shared_->read_only) {
    // Logs of a creation that was cut short, or of a family that the MANIFEST has lost. The next
    // open would replay them over what is written from now on.
    KORVEL_TRY(found, list_logs(storage, family->dir_));
    for (const uint64_t number : found.numbers) {
      KORVEL_TRY_VOID(remove_wal_files(family->log_path(number)));
    }
    for (const std::string& path : found.stripes_without_log) KORVEL_TRY_VOID(storage.remove(path));
    KORVEL_TRY_VOID(family->open_first_log());
  }
  family->edit_state([&](CfState& state) {
    state.active = family->active_;
    state.levels = {std::make_shared<const TableList>()};
  });
  return family;
}

Result<Levels> ColumnFamily::build_levels(std::vector<TableMeta> tables) const {
  std::vector<TableList> lists(1);
  for (TableMeta& meta : tables) {
    if (meta.level >= LEVELS_MAX) {
      return std::unexpected(DbError::corruption(
          fmt::format("column family {}: table {} is in level {}", name_, meta.id, meta.level)));
    }
    if (meta.level >= lists.size()) lists.resize(meta.level + 1);
    TableList& list = lists[meta.level];
    list.push_back(make_table(std::move(meta)));
  }
  Levels levels;
  for (size_t i = 0; i < lists.size(); ++i) {
    if (i > 0) sort_by_smallest(lists[i]);
    levels.push_back(std::make_shared<const TableList>(std::move(lists[i])));
  }
  return levels;
}

Result<uint64_t> ColumnFamily::replay_logs() {
  KORVEL_TRY(found, list_logs(*shared_->tiers->default_storage(), dir_));
  if (!shared_->read_only) {
    for (const std::string& path : found.stripes_without_log) {
      (void)shared_->tiers->default_storage()->remove(path);
    }
  }
  uint64_t max_seq = 0;
  for (const uint64_t number : found.numbers) {
    std::string path = log_path(number);
    std::vector<LogDamage> damages;
    KORVEL_TRY(highest, replay_wal(path, *active_, &damages));
    for (const LogDamage& damage : damages) {
      KORVEL_TRY_VOID(report_log_damage(damage, shared_->read_only));
    }
    if (highest == 0 && !shared_->read_only) {
      // An idle family would otherwise gather one more empty log with every restart.
      (void)remove_wal_files(path);
      continue;
    }
    if (config_.sync_mode != SyncMode::None && !shared_->read_only) {
      KORVEL_TRY_VOID(sync_wal_files(path));
    }
    max_seq = std::max(max_seq, highest);
    wal_paths_.push_back(std::move(path));
  }
  wal_number_ = found.next_number;
  if (!shared_->read_only) KORVEL_TRY_VOID(open_first_log());
  return max_seq;
}

Status ColumnFamily::open_first_log() {
  KORVEL_TRY(log, create_log(wal_number_));
  wal_ = std::move(log);
  wal_paths_.push_back(log_path(wal_number_));
  return {};
}

void ColumnFamily::close() {
  std::unique_ptr<WalHandle> log;
  {
    std::lock_guard rotation(rotation_mutex_);
    shut_gate();
    log = std::move(wal_);
    open_gate();
  }
  // What a log that can't be synced has promised was kept when it was promised.
  if (log != nullptr) (void)log->close();
  const CfStateRef state = state_.load();
  for (const auto& memtable : state->immutables) {
    if (memtable->wal != nullptr) (void)memtable->wal->close();
  }
  for (const auto& level : state->levels) {
    for (const TableRef& table : *level) table->evict_reader();
  }
}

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
  auto next = std::make_shared<CfState>(*old);
  edit(*next);
  next->runs.resize(next->levels.size());
  for (size_t i = 0; i < next->levels.size(); ++i) {
    if (i < old->levels.size() && old->levels[i] == next->levels[i]) continue;
    next->runs[i] =
        std::make_shared<const std::vector<SortedRun>>(runs_of(next->level(i), i, *comparator_));
  }
  immutable_count_.store(next->immutables.size(), std::memory_order_relaxed);
  state_.store(std::move(next));
}

void ColumnFamily::edit_level(uint32_t level, korvel::base::FunctionRef<void(TableList&)> edit) {
  edit_state([&](CfState& state) {
    TableList tables = *state.levels.at(level);
    edit(tables);
    state.levels[level] = std::make_shared<const TableList>(std::move(tables));
  });
}

void ColumnFamily::sort_by_smallest(TableList& tables) const {
  std::stable_sort(tables.begin(), tables.end(), [&](const TableRef& a, const TableRef& b) {
    return comparator_->compare(a->meta().smallest, b->meta().smallest) < 0;
  });
}

// Writing

class ColumnFamily::GateEntry {
 public:
  explicit GateEntry(ColumnFamily& family) : family_(family) { family_.enter_gate(); }
  ~GateEntry() { family_.leave_gate(); }
  GateEntry(const GateEntry&) = delete;
  GateEntry& operator=(const GateEntry&) = delete;

 private:
  ColumnFamily& family_;
};

bool ColumnFamily::has_room() const {
  const uint64_t hard = config_.hard_pending_compaction_bytes;
  return immutable_count_.load(std::memory_order_relaxed) < config_.max_immutable_memtables &&
         (hard == 0 || pending_compaction_bytes_.load(std::memory_order_relaxed) < hard);
}

bool ColumnFamily::is_overfull() const {
  return is_rotation_overdue_.load(std::memory_order_relaxed) &&
         state()->active->approx_bytes() / OVERFULL_MAX >= config_.write_buffer_size;
}

std::chrono::microseconds write_pause(uint64_t debt, uint64_t soft, uint64_t hard) {
  if (soft == 0 || debt <= soft) return {};
  if (hard <= soft) return std::chrono::microseconds(100);
  const double share = static_cast<double>(debt - soft) / static_cast<double>(hard - soft);
  return std::chrono::microseconds(static_cast<int64_t>(std::min(share, 1.0) * 1000));
}

Status ColumnFamily::wait_for_room() {
  KORVEL_TRY_VOID(shared_->latch->check());
  // Too many open files, say: all that is written stays in memory until there are fewer.
  if (is_overfull()) [[unlikely]] {
    const std::lock_guard rotation(rotation_mutex_);
    // Another writer may have rotated it meanwhile, and the new one is not worth a log yet.
    if (is_overfull()) KORVEL_TRY_VOID(replace_memtable());
  }
  const auto pause =
      write_pause(pending_compaction_bytes_.load(std::memory_order_relaxed),
                  config_.soft_pending_compaction_bytes, config_.hard_pending_compaction_bytes);
  if (pause.count() != 0 && !shared_->closing.load(std::memory_order_relaxed)) [[unlikely]] {
    std::this_thread::sleep_for(pause);
  }
  if (has_room()) [[likely]]
    return {};
  std::unique_lock lock(gate_mutex_);
  while (!has_room() && !shared_->closing.load(std::memory_order_relaxed)) {
    KORVEL_TRY_VOID(shared_->latch->check());
    gate_changed_.wait_for(lock, STALL_CHECK_INTERVAL);
  }
  return {};
}

void ColumnFamily::enter_gate() {
  while ((gate_.fetch_add(1, std::memory_order_acquire) & GATE_SHUT) != 0) {
    leave_gate();
    std::unique_lock lock(gate_mutex_);
    gate_changed_.wait(lock,
                       [&] { return (gate_.load(std::memory_order_relaxed) & GATE_SHUT) == 0; });
  }
}

void ColumnFamily::leave_gate() {
  if (gate_.fetch_sub(1, std::memory_order_release) == (GATE_SHUT | 1)) [[unlikely]]
    wake_waiters();
}

void ColumnFamily::shut_gate() {
  gate_.fetch_or(GATE_SHUT, std::memory_order_acquire);
  std::unique_lock lock(gate_mutex_);
  gate_changed_.wait(lock, [&] { return gate_.load(std::memory_order_acquire) == GATE_SHUT; });
}

void ColumnFamily::open_gate() {
  gate_.fetch_and(~GATE_SHUT, std::memory_order_release);
  wake_waiters();
}

void ColumnFamily::wake_waiters() {
  // Whoever has just looked at the old state is waiting once the mutex is free.
  { std::lock_guard lock(gate_mutex_); }
  gate_changed_.notify_all();
}

Status ColumnFamily::write_batch(std::span<const WriteRecord> records) {
  KORVEL_TRY_VOID(shared_->latch->check());
  const auto write = [&]() -> Result<bool> {
    const GateEntry entry(*this);
    if (wal_ == nullptr) [[unlikely]]
      return std::unexpected(DbError::read_only("wal unavailable"));
    KORVEL_TRY_VOID(wal_->wal()->append(records));
    active_->apply_batch(records);
    return active_->approx_bytes() >= config_.write_buffer_size;
  };
  KORVEL_TRY(is_full, write());
  // The records are where they belong, whether or not the next ones find a fresh memtable.
  if (is_full) (void)rotate_memtable(false);
  return {};
}

std::string ColumnFamily::log_path(uint64_t number) const {
  return fmt::format("{}/wal-{}.log", dir_, number);
}

Result<std::unique_ptr<WalHandle>> ColumnFamily::create_log(uint64_t number) const {
  return Wal::open(log_path(number), config_.sync_mode, config_.sync_interval, shared_->latch,
                   shared_->wal_sync_count);
}

Status ColumnFamily::rotate_memtable(bool force) noexcept {
  std::unique_lock rotation(rotation_mutex_, std::defer_lock);
  if (force) {
    rotation.lock();
  } else if (!rotation.try_lock()) {
    return {};
  }
  if (!force && active_->approx_bytes() < config_.write_buffer_size) return {};
  return replace_memtable();
}

Status ColumnFamily::replace_memtable() noexcept {
  // Only rotations and close() change these, so they hold still here.
  if (wal_ == nullptr || active_->empty()) return {};
  auto created = create_log(wal_number_ + 1);
  is_rotation_overdue_.store(!created, std::memory_order_relaxed);
  KORVEL_TRY(log, std::move(created));
  auto full = std::make_shared<ImmutableMemtable>();
  auto empty = std::make_shared<MemTable>(comparator_);
  shut_gate();
  full->memtable = std::exchange(active_, std::move(empty));
  full->max_seq = full->memtable->max_seq();
  full->wal = std::exchange(wal_, std::move(log));
  ++wal_number_;
  full->wal_paths = std::exchange(wal_paths_, {log_path(wal_number_)});
  edit_state([&](CfState& state) {
    state.active = active_;
    state.immutables.push_back(full);
  });
  // Before anybody can rotate or write again, so that whoever waits for the flushes waits for it.
  shared_->flush_queue.push({shared_from_this(), full});
  open_gate();
  return {};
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
  TableOpenRequest request = open_request(meta);
  return std::make_shared<const Table>(std::move(meta), std::move(request), shared_->table_cache);
}

Result<std::shared_ptr<const TableReader>> ColumnFamily::open_table_reader(
    const TableMeta& meta) const {
  return TableReader::open(open_request(meta));
}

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
      metas.emplace_back(table->meta()).level = level;
    }
  }
  return metas;
}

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
