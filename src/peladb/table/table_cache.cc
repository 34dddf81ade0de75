/*
 * Keeps open table readers in shards chosen by table id and closes some when a budget is exceeded.
 * A read first tries the slot in its request, which needs no shard lock, then the shard's map, and
 * opens the table only if both fail. A shard's entry owns the cached reference and lists the slots
 * that mirror it, so taking an entry out must also clear those slots. The totals are atomics
 * shared by all shards and are changed along with the entries.
 */
#include "peladb/table/table_cache.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/result.h"

namespace peladb {

namespace {

// One call closes at most this many tables; the next one goes on.
constexpr int EVICTIONS_MAX = 4097;

}  // namespace

// The holder is made once and then kept, even while it holds nullptr, because load() may be using
// it without a lock. The release store pairs with the acquire in load(), so a reader that sees the
// pointer sees a complete holder.
void TableSlot::store(std::shared_ptr<const TableReader> table) {
  if (storage_ != nullptr) {
    storage_->store(std::move(table));
  } else if (table != nullptr) {
    storage_ = std::make_unique<StripedRef<TableReader>>(std::move(table));
    table_.store(storage_.get(), std::memory_order_release);
  }
}

TableCache::TableCache(uint64_t max_open, uint64_t max_bytes)
    : max_open_(std::max<uint64_t>(max_open, 1)), max_bytes_(max_bytes) {}

std::shared_ptr<const TableReader> TableCache::find(const TableOpenRequest& request) {
  if (request.slot != nullptr) {
    if (auto table = request.slot->load()) return table;
  }
  Shard& shard = shards_[request.id % SHARDS];
  if (request.slot == nullptr) {
    const std::shared_lock guard(shard.lock);
    const auto found = shard.entries.find(request.id);
    return found == shard.entries.end() ? nullptr : found->second.table;
  }
  // Attaching changes the entry's list of slots, so this path needs the exclusive lock where a
  // plain lookup gets by with a shared one.
  const std::unique_lock guard(shard.lock);
  const auto found = shard.entries.find(request.id);
  if (found == shard.entries.end()) return nullptr;
  attach(found->second, request.slot);
  return found->second.table;
}

void TableCache::attach(Entry& entry, const std::shared_ptr<TableSlot>& slot) {
  if (slot == nullptr || std::ranges::find(entry.slots, slot) != entry.slots.end()) return;
  slot->store(entry.table);
  entry.slots.push_back(slot);
}

Result<std::shared_ptr<const TableReader>> TableCache::get_or_open(
    const TableOpenRequest& request) {
  if (auto cached = find(request)) {
    cached->mark_used();
    hits_.add();
    return cached;
  }
  KORVEL_TRY(table, TableReader::open(request));
  misses_.add();
  const size_t shard_number = request.id % SHARDS;
  {
    Shard& shard = shards_[shard_number];
    const std::unique_lock guard(shard.lock);
    // The lock was not held during the opening, so another thread may have inserted the same table
    // by now. Its entry then wins, the totals stay as they are, and our own reader closes after
    // the lock is released, since `table` lives outside this block.
    const auto [inserted, is_new] = shard.entries.try_emplace(request.id);
    Entry& entry = inserted->second;
    if (is_new) {
      entry.table = table;
      entry.bytes = table->resident_bytes();
      open_.fetch_add(1, std::memory_order_relaxed);
      bytes_.fetch_add(entry.bytes, std::memory_order_relaxed);
    }
    attach(entry, request.slot);
    entry.table->mark_used();
    if (!is_new) return entry.table;  // another thread was faster
  }
  // This may take out the very table just added, for instance when it is alone in its shard. The
  // local reference keeps it usable for the caller.
  evict(shard_number);
  return table;
}

std::shared_ptr<const TableReader> TableCache::take_out(Shard& shard, Entries::iterator entry) {
  std::shared_ptr<const TableReader> table = std::move(entry->second.table);
  // Without this, reads would go on finding the table through their slots, and it would stay open
  // outside the budgets.
  for (const auto& slot : entry->second.slots) slot->store(nullptr);
  bytes_.fetch_sub(entry->second.bytes, std::memory_order_relaxed);
  open_.fetch_sub(1, std::memory_order_relaxed);
  shard.entries.erase(entry);
  return table;
}

std::shared_ptr<const TableReader> TableCache::remove(uint64_t table_id) {
  Shard& shard = shards_[table_id % SHARDS];
  const std::unique_lock guard(shard.lock);
  const auto found = shard.entries.find(table_id);
  return found == shard.entries.end() ? nullptr : take_out(shard, found);
}

void TableCache::set_max_bytes(uint64_t max_bytes) {
  max_bytes_.store(max_bytes, std::memory_order_relaxed);
  evict(0);
}

bool TableCache::is_over_budget() const {
  const uint64_t open = open_.load(std::memory_order_relaxed);
  if (open > max_open_) return true;
  const uint64_t max_bytes = max_bytes_.load(std::memory_order_relaxed);
  // One table stays open however large it is.
  return open >= 2 && max_bytes != 0 && bytes_.load(std::memory_order_relaxed) > max_bytes;
}

void TableCache::evict(size_t start) {
  for (int i = 0; i < EVICTIONS_MAX && is_over_budget(); ++i) {
    if (!evict_one(start)) return;
  }
}

bool TableCache::evict_one(size_t start) {
  for (size_t i = 0; i < SHARDS; ++i) {
    Shard& shard = shards_[(start + i) % SHARDS];
    // Declared before the guard and so destroyed after it: if this is the last reference, the
    // table closes without the shard's lock.
    std::shared_ptr<const TableReader> closing;
    const std::unique_lock guard(shard.lock);
    if (shard.entries.empty()) continue;
    auto victim = std::ranges::find_if(
        shard.entries, [](const auto& item) { return !item.second.table->take_used_mark(); });
    // Tables with a used mark are passed over. If all of them have one, the first goes anyway, so
    // a shard with entries always yields a table.
    if (victim == shard.entries.end()) victim = shard.entries.begin();
    closing = take_out(shard, victim);
    evictions_.fetch_add(1, std::memory_order_relaxed);
    return true;
  }
  return false;
}

}  // namespace peladb
