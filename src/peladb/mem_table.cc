/*
 * Stores key versions in sharded lock-free skip lists and reads them back by key or as one sorted
 * walk. A write sets its filter bits, copies the record into the arena and links it by
 * compare-and-swap. A lookup asks the filter, searches the one shard its hash selects and checks
 * the key it landed on. The iterator keeps a cursor in each shard and finds the smallest by a
 * tournament. All of this relies on entries staying where they are, and on the release that links
 * an entry pairing with the acquire that follows the link.
 */
#include "peladb/mem_table.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>
#include <new>
#include <utility>

#include "base/assert.h"
#include "base/hash.h"

namespace peladb {

namespace {

// Order of two keys whose 8-byte prefixes are equal.
int compare_behind_prefix(std::string_view a, std::string_view b) {
  const size_t common = std::min(a.size(), b.size());
  if (common > 8) {
    if (const int order = std::memcmp(a.data() + 8, b.data() + 8, common - 8)) return order;
  }
  // Equal prefixes of keys shorter than 8 bytes can differ in how many zeros are padding.
  return a.size() < b.size() ? -1 : a.size() > b.size();
}

}  // namespace

struct MemTable::BytewiseOrder {
  int compare(uint64_t a_prefix, std::string_view a, uint64_t b_prefix, std::string_view b) const {
    // Prefixes are big-endian, so comparing them as numbers gives byte order, and the keys
    // themselves are read only on a tie.
    if (a_prefix != b_prefix) return a_prefix < b_prefix ? -1 : 1;
    return compare_behind_prefix(a, b);
  }
};

struct MemTable::ComparatorOrder {
  // The prefixes go unused, since a custom order need not agree with the order of the leading
  // bytes.
  int compare(uint64_t, std::string_view a, uint64_t, std::string_view b) const {
    return comparator.compare(a, b);
  }
  const Comparator& comparator;
};

MemTable::MemTable(std::shared_ptr<const Comparator> comparator)
    : comparator_(std::move(comparator)),
      bytewise_(comparator_->is_bytewise()),
      hashes_keys_(comparator_->equal_means_identical()) {}

MemTable::~MemTable() { std::free(filter_.load(std::memory_order_relaxed)); }

// Keys that are equal to the comparator have to meet in one shard and one filter word. Where such
// keys can differ in their bytes, the whole table is one shard.
uint64_t MemTable::hash(std::string_view key) const {
  // With the constant 0 all keys share shard 0 and bit 0 of filter word 0, so after the first
  // insert the filter turns no lookup away.
  return hashes_keys_ ? korvel::base::xxh3_64(key) : 0;
}

uint64_t MemTable::entries() const {
  uint64_t sum = 0;
  for (const Shard& shard : shards_) sum += shard.entries.load(std::memory_order_relaxed);
  return sum;
}

uint64_t MemTable::max_seq() const {
  uint64_t highest = 0;
  for (const Shard& shard : shards_)
    highest = std::max(highest, shard.max_seq.load(std::memory_order_relaxed));
  return highest;
}

std::atomic<uint64_t>* MemTable::filter_for_insert() {
  std::atomic<uint64_t>* filter = filter_.load(std::memory_order_acquire);
  if (filter != nullptr) [[likely]]
    return filter;
  // From calloc the words cost memory only where keys fall.
  auto* fresh = static_cast<std::atomic<uint64_t>*>(std::calloc(FILTER_WORDS, sizeof(uint64_t)));
  if (fresh == nullptr) throw std::bad_alloc();
  // When several first inserts race, one publishes its array. A loser frees its own and takes the
  // winner's, which the failed exchange has left in `filter`; bits set in a second array would be
  // missed by lookups.
  if (filter_.compare_exchange_strong(filter, fresh, std::memory_order_acq_rel)) return fresh;
  std::free(fresh);
  return filter;
}

namespace {

// Bits 24 to 39 pick the word and bits 0 to 23 the positions inside it, so the two choices do not
// overlap. The mask is FILTER_WORDS - 1 and has to change with it.
size_t filter_word(uint64_t hash) { return (hash >> 24) & 0xFFFF; }

uint64_t filter_bits(uint64_t hash) {
  // Each 6-bit group names one position, and groups may coincide: hash 0x41 has the groups 1, 1,
  // 0, 0 and sets only bits 0 and 1.
  return uint64_t{1} << (hash & 63) | uint64_t{1} << (hash >> 6 & 63) |
         uint64_t{1} << (hash >> 12 & 63) | uint64_t{1} << (hash >> 18 & 63);
}

}  // namespace

void MemTable::put(const WriteRecord& record) {
  insert(record);
  // A 10-byte key with a 100-byte value counts 174. The 64 is added even for an empty key and
  // value, so that empty() turns false with the first write.
  approx_bytes_.fetch_add(record.key.size() + record.value.size() + 64, std::memory_order_release);
}

void MemTable::apply_batch(std::span<const WriteRecord> records) {
  uint64_t bytes = 0;
  // Records are linked one at a time, so a concurrent reader can meet the start of a batch without
  // its end.
  for (const WriteRecord& record : records) {
    insert(record);
    bytes += record.key.size() + record.value.size() + 64;
  }
  if (bytes != 0) approx_bytes_.fetch_add(bytes, std::memory_order_release);
}

void MemTable::insert(const WriteRecord& record) {
  KORVEL_ASSERT(record.key.size() <= std::numeric_limits<uint32_t>::max() &&
                    record.value.size() <= std::numeric_limits<uint32_t>::max(),
                "a write is checked for its size before it reaches the memtable");
  const uint64_t hashed = hash(record.key);
  // The bits are set before the entry is linked and are never cleared. A bit too many costs a
  // search, while a missing one would hide the key. Testing first avoids writing to a shared word
  // that already has them.
  std::atomic<uint64_t>& word = filter_for_insert()[filter_word(hashed)];
  const uint64_t bits = filter_bits(hashed);
  if ((word.load(std::memory_order_relaxed) & bits) != bits)
    word.fetch_or(bits, std::memory_order_relaxed);

  // One entry in four is a level higher than the rest. Taken from the hash and the sequence, so
  // that the versions of one key differ.
  const uint64_t dice = (hashed ^ record.sequence) * 0x9E3779B97F4A7C15;
  // Two leading zero bits buy one more level: five zeros give 5 / 2 = 2 and so height 3. The cap
  // keeps the height within HEIGHT_MAX.
  const int height = 1 + std::min(std::countl_zero(dice | 1) / 2, HEIGHT_MAX - 1);

  Shard& shard = shards_[shard_of(hashed)];
  // The links lie below the entry and the bytes above it in one piece. Height 2, a 3-byte key, a
  // 5-byte value and no expiry take 16 + 24 + 1 + 3 + 5 = 49 bytes, with the entry at offset 16.
  const size_t link_bytes = sizeof(Link) * static_cast<size_t>(height);
  const size_t expiry_bytes = record.expiry != 0 ? sizeof(int64_t) : 0;
  char* piece =
      arena_.allocate(shard.region, link_bytes + sizeof(MemEntry) + 1 + record.key.size() +
                                        record.value.size() + expiry_bytes);
  auto* entry = new (piece + link_bytes) MemEntry;
  entry->key_prefix_ = key_prefix(record.key);
  entry->sequence_ = record.sequence;
  entry->key_bytes_ = static_cast<uint32_t>(record.key.size());
  entry->value_bytes_ = static_cast<uint32_t>(record.value.size());
  char* tail = piece + link_bytes + sizeof(MemEntry);
  *tail++ = static_cast<char>(record.flags());
  // An empty view may hold a null pointer, which memcpy must not be given even for zero bytes.
  if (!record.key.empty()) std::memcpy(tail, record.key.data(), record.key.size());
  tail += record.key.size();
  if (!record.value.empty()) std::memcpy(tail, record.value.data(), record.value.size());
  tail += record.value.size();
  // MemEntry::expiry() goes by the flag, not by the size, so record.flags() has to agree with this
  // test.
  if (record.expiry != 0) korvel::base::store_le64(tail, static_cast<uint64_t>(record.expiry));

  if (bytewise_) {
    insert_sorted(BytewiseOrder{}, shard, entry, height);
  } else {
    insert_sorted(ComparatorOrder{*comparator_}, shard, entry, height);
  }

  shard.entries.fetch_add(1, std::memory_order_relaxed);
  uint64_t highest = shard.max_seq.load(std::memory_order_relaxed);
  // A failed exchange reloads `highest`, so the loop ends as soon as this or another thread has
  // stored a sequence at least as high.
  while (highest < record.sequence && !shard.max_seq.compare_exchange_weak(
                                          highest, record.sequence, std::memory_order_relaxed)) {
  }
}

// Links the entry in front of the first one that is not before it, lowest level first. Nothing is
// ever unlinked, so losing a race only means looking a few entries further.
template <typename Order>
void MemTable::insert_sorted(const Order& order, Shard& shard, MemEntry* entry, int height) {
  const std::string_view key = entry->key();
  // Keys ascend and the versions of one key descend by sequence. An equal key and sequence is not
  // before the new entry, which therefore lands in front of the old one and is found first.
  const auto is_before = [&](const MemEntry* other) {
    const int keys = order.compare(other->key_prefix_, other->key(), entry->key_prefix_, key);
    return keys < 0 || (keys == 0 && other->sequence_ > entry->sequence_);
  };

  // Raising the height before linking is harmless: an unused head link is null and the search
  // drops a level. A searcher that still reads the old height starts lower and only walks further.
  int top = shard.height.load(std::memory_order_relaxed);
  while (height > top &&
         !shard.height.compare_exchange_weak(top, height, std::memory_order_relaxed)) {
  }
  top = std::max(top, height);

  Link* before[HEIGHT_MAX];
  MemEntry* after[HEIGHT_MAX];
  Link* at = shard.links();
  // The entry that stopped the search one level up often stops it here too; recognising its
  // pointer saves a key comparison.
  const MemEntry* known_after = nullptr;
  for (int level = top - 1; level >= 0; --level) {
    MemEntry* next = link(at, level).load(std::memory_order_acquire);
    while (next != nullptr && next != known_after && is_before(next)) {
      at = links_of(next);
      next = link(at, level).load(std::memory_order_acquire);
    }
    known_after = next;
    before[level] = at;
    after[level] = next;
  }

  // Bottom level first: whoever meets the entry on an upper level goes down through its lower
  // links, which must be in place by then. Level 0 alone makes the entry findable; the others are
  // shortcuts.
  for (int level = 0; level < height; ++level) {
    for (;;) {
      new (&link(links_of(entry), level)) Link(after[level]);
      if (link(before[level], level)
              .compare_exchange_strong(after[level], entry, std::memory_order_release,
                                       std::memory_order_acquire)) {
        break;
      }
      // The failed exchange has put the newcomer into after[level]. When "m" goes between "c" and
      // "t" and another thread links "f" first, the walk moves on to "f" and "t" and tries again
      // there; had it linked "p", only the successor would change.
      while (after[level] != nullptr && is_before(after[level])) {
        before[level] = links_of(after[level]);
        after[level] = link(before[level], level).load(std::memory_order_acquire);
      }
    }
  }
}

// Finds the first entry with a greater key, or with the same key and a sequence at or below the
// given one; nullptr if the shard has none. With versions 9, 5 and 2 of a key, a read at 6 lands
// on 5.
template <typename Order>
const MemEntry* MemTable::lower_bound(const Order& order, const Shard& shard, std::string_view key,
                                      uint64_t sequence) const {
  const uint64_t prefix = key_prefix(key);
  const Link* at = shard.head.data() + HEIGHT_MAX;
  const MemEntry* known_after = nullptr;
  for (int level = shard.height.load(std::memory_order_relaxed) - 1; level >= 0; --level) {
    for (;;) {
      const MemEntry* next = at[-1 - level].load(std::memory_order_acquire);
      if (next == nullptr || next == known_after) break;
      const int keys = order.compare(next->key_prefix_, next->key(), prefix, key);
      if (keys > 0 || (keys == 0 && next->sequence_ <= sequence)) {
        known_after = next;
        break;
      }
      at = links_of(next);
    }
  }
  return known_after;
}

const MemEntry* MemTable::find(std::string_view key, uint64_t read_sequence) const {
  const std::atomic<uint64_t>* filter = filter_.load(std::memory_order_acquire);
  if (filter == nullptr) return nullptr;
  const uint64_t hashed = hash(key);
  const uint64_t bits = filter_bits(hashed);
  if ((filter[filter_word(hashed)].load(std::memory_order_relaxed) & bits) != bits) return nullptr;

  const Shard& shard = shards_[shard_of(hashed)];
  if (bytewise_) {
    const MemEntry* entry = lower_bound(BytewiseOrder{}, shard, key, read_sequence);
    // The search may have stopped at the following key, so the key is checked. Below, the
    // comparator decides instead, because keys it calls equal can differ in their bytes.
    return entry != nullptr && entry->key() == key ? entry : nullptr;
  }
  const MemEntry* entry = lower_bound(ComparatorOrder{*comparator_}, shard, key, read_sequence);
  return entry != nullptr && comparator_->compare(entry->key(), key) == 0 ? entry : nullptr;
}

MemLookup MemTable::get(std::string_view key, uint64_t read_sequence, int64_t now) const {
  const MemEntry* entry = find(key, read_sequence);
  if (entry == nullptr) return {};
  // A deletion is still reported as found, which tells it apart from a key this table knows
  // nothing about.
  const bool deleted = entry->tombstone() || is_expired(entry->expiry(), now);
  return {true, deleted, entry->sequence(), deleted ? std::string_view() : entry->value()};
}

MemTableIter::MemTableIter(const MemTable& table) : table_(&table) {}

void MemTableIter::seek_to_first() {
  for (unsigned shard = 0; shard < MemTable::SHARDS; ++shard)
    place(shard, table_->shards_[shard].first());
  rebuild();
}

void MemTableIter::seek(std::string_view key, uint64_t sequence) {
  for (unsigned shard = 0; shard < MemTable::SHARDS; ++shard) {
    const MemTable::Shard& list = table_->shards_[shard];
    place(shard, table_->bytewise_
                     ? table_->lower_bound(MemTable::BytewiseOrder{}, list, key, sequence)
                     : table_->lower_bound(MemTable::ComparatorOrder{*table_->comparator_}, list,
                                           key, sequence));
  }
  rebuild();
}

// Needs a valid position, since the current entry is dereferenced. With k@5, an older k@5 and k@3
// in the list, it goes from the first straight to k@3: replaced entries are skipped, older
// versions are not.
void MemTableIter::next() {
  const unsigned shard = tree_[0];
  const MemEntry* current = cursors_[shard].entry;
  const MemEntry* entry = current;
  // A replaced entry stands right behind the one that replaced it.
  do {
    entry = MemTable::link(MemTable::links_of(entry), 0).load(std::memory_order_acquire);
  } while (entry != nullptr && entry->sequence() == current->sequence() &&
           (table_->bytewise_ ? entry->key() == current->key()
                              : table_->comparator_->compare(entry->key(), current->key()) == 0));
  place(shard, entry);
  if (table_->bytewise_) {
    replay(MemTable::BytewiseOrder{}, shard);
  } else {
    replay(MemTable::ComparatorOrder{*table_->comparator_}, shard);
  }
  load();
}

template <typename Order>
bool MemTableIter::comes_first(const Order& order, unsigned a, unsigned b) const {
  const Cursor& left = cursors_[a];
  const Cursor& right = cursors_[b];
  // An exhausted shard loses to any other, so it wins overall only when all are exhausted.
  if (left.entry == nullptr || right.entry == nullptr) return left.entry != nullptr;
  // Versions of one key are all in one shard, so that two cursors never show the same key.
  return order.compare(left.key_prefix, left.entry->key(), right.key_prefix, right.entry->key()) <
         0;
}

void MemTableIter::rebuild() {
  if (table_->bytewise_) {
    play_all(MemTable::BytewiseOrder{});
  } else {
    play_all(MemTable::ComparatorOrder{*table_->comparator_});
  }
  load();
}

template <typename Order>
void MemTableIter::play_all(const Order& order) {
  std::array<uint8_t, 2 * MemTable::SHARDS> winners;
  for (unsigned shard = 0; shard < MemTable::SHARDS; ++shard)
    winners[MemTable::SHARDS + shard] = static_cast<uint8_t>(shard);
  // Shards are the leaves 16 to 31, and match m is played between the winners at 2m and 2m + 1;
  // match 15 is shard 14 against 15. Counting down settles both before they are needed.
  for (unsigned match = MemTable::SHARDS - 1; match > 0; --match) {
    const uint8_t a = winners[2 * match];
    const uint8_t b = winners[2 * match + 1];
    const bool a_wins = comes_first(order, a, b);
    winners[match] = a_wins ? a : b;
    tree_[match] = a_wins ? b : a;
  }
  tree_[0] = winners[1];
}

// Repeats only the matches on the shard's way up: 10, 5, 2, 1 for shard 5. Valid only for the last
// overall winner, because then each loser stored on that path is the best of the opposite branch.
template <typename Order>
void MemTableIter::replay(const Order& order, unsigned shard) {
  unsigned winner = shard;
  for (unsigned match = (shard + MemTable::SHARDS) / 2; match > 0; match /= 2) {
    const unsigned rival = tree_[match];
    if (comes_first(order, rival, winner)) {
      tree_[match] = static_cast<uint8_t>(winner);
      winner = rival;
    }
  }
  tree_[0] = static_cast<uint8_t>(winner);
}

void MemTableIter::place(unsigned shard, const MemEntry* entry) {
  cursors_[shard] = {entry != nullptr ? entry->key_prefix() : 0, entry};
  // The turn of this shard's next entry comes after some steps in the others.
  if (entry != nullptr)
    __builtin_prefetch(
        MemTable::link(MemTable::links_of(entry), 0).load(std::memory_order_relaxed));
}

void MemTableIter::load() {
  const MemEntry* entry = cursors_[tree_[0]].entry;
  valid_ = entry != nullptr;
  if (!valid_) return;
  entry_ = {entry->key(),      entry->value(),  entry->key_prefix(),
            entry->sequence(), entry->expiry(), entry->flags()};
}

}  // namespace peladb
