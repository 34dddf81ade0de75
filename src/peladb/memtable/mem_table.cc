/*
 * Stores versions of keys in an ordered list whose entries live in an arena, with a bit filter in
 * front. A write sets the key's filter bits, copies the record into the arena and links the entry
 * into the list; the counters follow once the whole batch is in. A lookup searches the list only
 * if the filter has all the key's bits. The iterator moves a list cursor and unpacks the entry
 * under it.
 */
#include "peladb/memtable/mem_table.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>
#include <utility>

#include "base/assert.h"
#include "base/hash.h"

namespace peladb {

namespace {

// Bits 24 to 39, which filter_bits() leaves alone. The mask must match FILTER_WORDS.
size_t filter_word(uint64_t hash) { return (hash >> 24) & 0xFFFF; }

// Four groups of 6 bits from the low 24 choose one bit each. They can coincide: a hash of 0 sets
// bit 0 alone.
uint64_t filter_bits(uint64_t hash) {
  return uint64_t{1} << (hash & 63) | uint64_t{1} << (hash >> 6 & 63) |
         uint64_t{1} << (hash >> 12 & 63) | uint64_t{1} << (hash >> 18 & 63);
}

}  // namespace

// The list allocates its first run while it is constructed, so the arena must be declared before
// it.
MemTable::MemTable(std::shared_ptr<const Comparator> comparator)
    : comparator_(std::move(comparator)), list_(*comparator_, arena_) {}

MemTable::~MemTable() { std::free(filter_.load(std::memory_order_relaxed)); }

// Where keys that are equal to the comparator can differ in their bytes, all keys share the same
// bits of the filter.
uint64_t MemTable::hash(std::string_view key) const {
  return comparator_->equal_means_identical() ? korvel::base::xxh3_64(key) : 0;
}

uint64_t MemTable::entries() const {
  uint64_t sum = 0;
  for (const Stripe& stripe : stripes_) sum += stripe.entries.load(std::memory_order_relaxed);
  return sum;
}

uint64_t MemTable::max_seq() const {
  uint64_t highest = 0;
  for (const Stripe& stripe : stripes_)
    highest = std::max(highest, stripe.max_seq.load(std::memory_order_relaxed));
  return highest;
}

std::atomic<uint64_t>* MemTable::filter_for_insert() {
  std::atomic<uint64_t>* filter = filter_.load(std::memory_order_acquire);
  if (filter != nullptr) [[likely]]
    return filter;
  // From calloc the words cost memory only where keys fall.
  auto* fresh = static_cast<std::atomic<uint64_t>*>(std::calloc(FILTER_WORDS, sizeof(uint64_t)));
  if (fresh == nullptr) throw std::bad_alloc();
  // If another thread was first, the failed exchange leaves its pointer in `filter`, and this copy
  // is dropped.
  if (filter_.compare_exchange_strong(filter, fresh, std::memory_order_acq_rel)) return fresh;
  std::free(fresh);
  return filter;
}

void MemTable::put(const WriteRecord& record) { apply_batch({&record, 1}); }

void MemTable::apply_batch(std::span<const WriteRecord> records) noexcept {
  if (records.empty()) return;
  Stripe& stripe = stripes_[thread_stripe()];
  uint64_t bytes = 0;
  uint64_t highest = 0;
  for (const WriteRecord& record : records) {
    insert(record, stripe.region);
    // The fixed 64 also makes empty() false after a record without key or value bytes.
    bytes += record.key.size() + record.value.size() + 64;
    highest = std::max(highest, record.sequence);
  }
  stripe.entries.fetch_add(records.size(), std::memory_order_relaxed);
  uint64_t known = stripe.max_seq.load(std::memory_order_relaxed);
  // Only ever raises the maximum: with 7 known and 9 to store, a failed exchange that finds 12
  // ends the loop.
  while (known < highest &&
         !stripe.max_seq.compare_exchange_weak(known, highest, std::memory_order_relaxed)) {
  }
  approx_bytes_.fetch_add(bytes, std::memory_order_relaxed);
}

void MemTable::insert(const WriteRecord& record, MemTableArena::Region& region) {
  KORVEL_ASSERT(record.key.size() <= std::numeric_limits<uint32_t>::max() &&
                    record.value.size() <= std::numeric_limits<uint32_t>::max(),
                "a write is checked for its size before it reaches the memtable");
  const uint64_t hashed = hash(record.key);
  std::atomic<uint64_t>& word = filter_for_insert()[filter_word(hashed)];
  const uint64_t bits = filter_bits(hashed);
  // Set before the entry is linked, because find() gives up on a key whose bits are missing. The
  // load spares a write to a shared word that already has them.
  if ((word.load(std::memory_order_relaxed) & bits) != bits)
    word.fetch_or(bits, std::memory_order_relaxed);
  list_.insert(MemEntry::create(arena_.allocate(region, MemEntry::bytes_for(record)), record));
}

const MemEntry* MemTable::find(std::string_view key, uint64_t read_sequence) const {
  const std::atomic<uint64_t>* filter = filter_.load(std::memory_order_acquire);
  if (filter == nullptr) return nullptr;
  const uint64_t hashed = hash(key);
  const uint64_t bits = filter_bits(hashed);
  if ((filter[filter_word(hashed)].load(std::memory_order_relaxed) & bits) != bits) return nullptr;

  // Versions of a key stand newest first: with 9, 5 and 2 stored, a read at 7 lands on 5. A read
  // at 1 lands on the next key, if there is one, hence the comparison below.
  const MemEntry* entry = list_.lower_bound(key, read_sequence);
  if (entry == nullptr) return nullptr;
  const bool same_key = comparator_->equal_means_identical()
                            ? entry->key() == key
                            : comparator_->compare(entry->key(), key) == 0;
  return same_key ? entry : nullptr;
}

MemLookup MemTable::get(std::string_view key, uint64_t read_sequence, int64_t now) const {
  const MemEntry* entry = find(key, read_sequence);
  if (entry == nullptr) return {};
  // A deleted key still counts as found, which tells it from one the table has never seen.
  const bool deleted = entry->tombstone() || is_expired(entry->expiry(), now);
  return {true, deleted, entry->sequence(), deleted ? std::string_view() : entry->value()};
}

void MemTableIter::seek_to_first() {
  cursor_.seek_to_first();
  take_entry();
}

void MemTableIter::seek(std::string_view key, uint64_t sequence) {
  cursor_.seek(key, sequence);
  take_entry();
}

void MemTableIter::next() {
  cursor_.next();
  take_entry();
}

void MemTableIter::take_entry() {
  const MemEntry* entry = cursor_.entry();
  valid_ = entry != nullptr;
  // At the end `entry_` keeps its previous contents, so `valid_` has to be checked first.
  if (!valid_) return;
  const std::string_view key = entry->key();
  entry_ = {key,           entry->value(), key_prefix(key), entry->sequence(), entry->expiry(),
            entry->flags()};
}

}  // namespace peladb
