#include "peladb/memtable/mem_table_list.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <thread>
#include <utility>

namespace peladb {

namespace {

constexpr uint64_t EMPTY_ORDER = 0xEDCBA98765432100;

unsigned count_of(uint64_t order) { return order & 15; }
unsigned slot_at(uint64_t order, unsigned position) { return order >> (4 * position + 4) & 15; }

// The bits of the count and of everything before `position`.
uint64_t bits_before(unsigned position) {
  return position == 15 ? ~uint64_t{0} : (uint64_t{1} << (4 * position + 4)) - 1;
}

// Takes the first free slot for a new entry at `position`.
uint64_t with_entry_at(uint64_t order, unsigned position) {
  const unsigned count = count_of(order);
  const uint64_t before = order & bits_before(position);
  const uint64_t behind = order & bits_before(count) & ~bits_before(position);
  const uint64_t free_rest = order & ~bits_before(count + 1);
  return (before | uint64_t{slot_at(order, count)} << (4 * position + 4) | behind << 4 |
          free_rest) +
         1;
}

// Order of the first `bytes` bytes, which can be none at all.
int compare_beginnings(const char* a, const char* b, size_t bytes) {
  return bytes == 0 ? 0 : std::memcmp(a, b, bytes);
}

size_t common_bytes(std::string_view a, std::string_view b) {
  const size_t bytes = std::min(a.size(), b.size());
  return static_cast<size_t>(std::mismatch(a.begin(), a.begin() + bytes, b.begin()).first -
                             a.begin());
}

}  // namespace

// What a search passes through stands at the beginning: where the run starts, and the links. Those
// above the lowest levels of a tall run follow behind it.
struct alignas(64) MemTableList::Run {
  static constexpr unsigned OWN_LINKS = 4;
  static constexpr size_t COPIED_KEY_BYTES = 80;

  // `common` is how many bytes the keys of the run are likely to share, at most COPIED_KEY_BYTES.
  Run(const MemEntry* first, size_t common) : first(first), common(static_cast<uint16_t>(common)) {
    if (first == nullptr) return;
    const std::string_view key = first->key();
    first_prefix = key_prefix(key);
    std::copy_n(key.begin(), std::min(key.size(), COPIED_KEY_BYTES), first_key.begin());
  }

  std::atomic<Run*>& link(unsigned level) {
    return level < OWN_LINKS ? links[level]
                             : reinterpret_cast<std::atomic<Run*>*>(this + 1)[level - OWN_LINKS];
  }

  // Orders the keys of this run as far as 8 bytes can tell: they are taken from about where the
  // keys begin to differ. Keys without the common beginning sort before or after all others.
  uint64_t hint(std::string_view key) const {
    if (common == 0) return key_prefix(key);
    const int order =
        compare_beginnings(key.data(), first_key.data(), std::min<size_t>(key.size(), common));
    if (order > 0) return UINT64_MAX;
    if (order < 0 || key.size() < common) return 0;
    return key_prefix(key.substr(common));
  }

  // Needs the lock, or a run that nobody else can see.
  void insert_at(unsigned position, const MemEntry* entry) {
    const SlotOrder old_order = order.load(std::memory_order_relaxed);
    const unsigned slot = slot_at(old_order, count_of(old_order));
    // A reader can still be looking at what the slot held before.
    if (reuses_slots)
      version.store(version.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    hints[slot].store(hint(entry->key()), std::memory_order_release);
    entries[slot].store(entry, std::memory_order_release);
    order.store(with_entry_at(old_order, position), std::memory_order_release);
  }

  void lock() {
    while (locked.exchange(true, std::memory_order_acquire)) {
      for (int spins = 0; locked.load(std::memory_order_relaxed); ++spins) {
        if (spins >= 100) std::this_thread::yield();
      }
    }
  }
  void unlock() { locked.store(false, std::memory_order_release); }

  // Everything in the run is at or behind this entry, and before the `first` of the next run. It
  // never changes. Absent in the first run of the list.
  const MemEntry* const first;
  uint64_t first_prefix = 0;
  std::atomic<SlotOrder> order{EMPTY_ORDER};
  std::atomic<uint32_t> version{0};  // changes before a slot is used again
  const uint16_t common;
  std::atomic<bool> locked{false};
  bool reuses_slots = false;  // guarded by the lock
  std::array<std::atomic<Run*>, OWN_LINKS> links{};
  std::array<char, COPIED_KEY_BYTES> first_key{};  // the beginning of first->key()
  std::array<std::atomic<uint64_t>, RUN_ENTRIES> hints{};
  std::array<std::atomic<const MemEntry*>, RUN_ENTRIES> entries{};
};

MemTableList::MemTableList(const Comparator& comparator, MemTableArena& arena)
    : comparator_(comparator),
      bytewise_(comparator.is_bytewise()),
      arena_(arena),
      first_run_(new_run(nullptr, 0, HEIGHT_MAX)) {}

MemTableList::Run* MemTableList::new_run(const MemEntry* first, size_t common, unsigned height) {
  const size_t more_links = height > Run::OWN_LINKS ? height - Run::OWN_LINKS : 0;
  const size_t bytes = (sizeof(Run) + more_links * sizeof(std::atomic<Run*>) + 63) & ~size_t{63};
  auto* run = new (arena_.allocate(region_, bytes)) Run(first, common);
  for (unsigned level = Run::OWN_LINKS; level < height; ++level)
    new (&run->link(level)) std::atomic<Run*>(nullptr);
  return run;
}

// One run in four reaches a level higher than the rest.
unsigned MemTableList::next_height() {
  const uint64_t dice =
      (runs_.fetch_add(1, std::memory_order_relaxed) + 1) * uint64_t{0x9E3779B97F4A7C15};
  const uint64_t mixed = (dice ^ dice >> 32) * uint64_t{0xD6E8FEB86659FD93};
  return 1 + std::min<unsigned>(std::countl_zero(mixed | 1) / 2, HEIGHT_MAX - 1);
}

template <bool BYTEWISE>
int MemTableList::compare(const MemEntry* entry, const Place& place) const {
  const int keys = BYTEWISE ? KeyOrder::compare_bytes(entry->key(), place.key)
                            : comparator_.compare(entry->key(), place.key);
  if (keys != 0) return keys;
  return entry->sequence() > place.sequence ? -1 : entry->sequence() < place.sequence;
}

template <bool BYTEWISE>
bool MemTableList::starts_after(const Run& run, const Place& place) const {
  if (BYTEWISE) {
    if (run.first_prefix != place.prefix) return run.first_prefix > place.prefix;
    // What is behind the end of a short key is zero in both.
    const int order = compare_beginnings(run.first_key.data(), place.key.data(),
                                         std::min(place.key.size(), Run::COPIED_KEY_BYTES));
    if (order != 0) return order > 0;
  }
  return compare<BYTEWISE>(run.first, place) > 0;
}

// The last run that starts at or before the place.
template <bool BYTEWISE>
MemTableList::Run* MemTableList::find_run(const Place& place) const {
  Run* at = first_run_;
  const Run* known_after = nullptr;
  for (unsigned level = height_.load(std::memory_order_relaxed); level-- > 0;) {
    while (true) {
      Run* next = at->link(level).load(std::memory_order_acquire);
      if (next == nullptr || next == known_after) break;
      // Where the search goes on if it does not move forward here.
      if (level > 0) __builtin_prefetch(at->link(level - 1).load(std::memory_order_relaxed));
      if (starts_after<BYTEWISE>(*next, place)) {
        known_after = next;
        break;
      }
      at = next;
    }
  }
  return at;
}

// The position of the first entry at or after the place.
template <bool BYTEWISE>
unsigned MemTableList::find_position(const Run& run, SlotOrder order, const Place& place) const {
  unsigned low = 0;
  unsigned high = count_of(order);
  // Needed behind the hints.
  __builtin_prefetch(&run.entries[0]);
  __builtin_prefetch(&run.entries[8]);
  if (BYTEWISE) {
    const uint64_t sought = run.hint(place.key);
    unsigned below = 0;
    unsigned not_above = 0;
    for (unsigned position = 0; position < high; ++position) {
      const uint64_t hint = run.hints[slot_at(order, position)].load(std::memory_order_acquire);
      below += hint < sought;
      not_above += hint <= sought;
    }
    low = below;
    high = not_above;
  }
  // The entries themselves are elsewhere in memory: fetch them side by side.
  if (high - low > 1) {
    for (unsigned position = low; position < high; ++position) {
      __builtin_prefetch(run.entries[slot_at(order, position)].load(std::memory_order_relaxed));
    }
  }
  while (low < high) {
    const unsigned middle = (low + high) / 2;
    const MemEntry* entry = run.entries[slot_at(order, middle)].load(std::memory_order_acquire);
    if (compare<BYTEWISE>(entry, place) < 0) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

const MemEntry* MemTableList::lower_bound(std::string_view key, uint64_t sequence) const {
  const Place place = {key, key_prefix(key), sequence};
  return bytewise_ ? find<true>(place) : find<false>(place);
}

template <bool BYTEWISE>
const MemEntry* MemTableList::find(const Place& place) const {
  const Run* run = find_run<BYTEWISE>(place);
  while (run != nullptr) {
    const uint32_t version = run->version.load(std::memory_order_acquire);
    const SlotOrder order = run->order.load(std::memory_order_acquire);
    const unsigned position = find_position<BYTEWISE>(*run, order, place);
    const MemEntry* found =
        position < count_of(order)
            ? run->entries[slot_at(order, position)].load(std::memory_order_acquire)
            : nullptr;
    // Read after the order: a run that has given entries away is already linked to their new run.
    const Run* next = run->links[0].load(std::memory_order_acquire);
    if (run->version.load(std::memory_order_relaxed) != version) continue;
    if (found != nullptr) return found;
    run = next;
  }
  return nullptr;
}

void MemTableList::insert(const MemEntry* entry) {
  bytewise_ ? insert_in_order<true>(entry) : insert_in_order<false>(entry);
}

template <bool BYTEWISE>
void MemTableList::insert_in_order(const MemEntry* entry) {
  const Place place = place_of(entry);
  Run* run = find_run<BYTEWISE>(place);
  run->lock();
  // The place may have moved to a run that was split off in the meantime.
  for (Run* next = run->links[0].load(std::memory_order_acquire);
       next != nullptr && !starts_after<BYTEWISE>(*next, place);
       next = run->links[0].load(std::memory_order_acquire)) {
    run->unlock();
    run = next;
    run->lock();
  }

  const SlotOrder order = run->order.load(std::memory_order_relaxed);
  const unsigned position = find_position<BYTEWISE>(*run, order, place);
  if (position < count_of(order)) {
    const unsigned slot = slot_at(order, position);
    auto& present = run->entries[slot];
    const bool same_hint =
        !BYTEWISE || run->hints[slot].load(std::memory_order_relaxed) == run->hint(place.key);
    if (same_hint && compare<BYTEWISE>(present.load(std::memory_order_relaxed), place) == 0) {
      present.store(entry, std::memory_order_release);
      run->unlock();
      return;
    }
  }
  if (count_of(order) < RUN_ENTRIES) {
    run->insert_at(position, entry);
    run->unlock();
    return;
  }
  const unsigned height = next_height();
  Run* right = split(*run, position, entry, height);
  run->unlock();
  if (height > 1) link_run<BYTEWISE>(right, height);
}

// Moves the upper half of a full run into a new one behind it and puts the entry into its half. An
// entry behind all others starts a run of its own, so that ascending keys leave full runs.
MemTableList::Run* MemTableList::split(Run& run, unsigned position, const MemEntry* entry,
                                       unsigned height) {
  constexpr unsigned KEPT = (RUN_ENTRIES + 1) / 2;
  const SlotOrder order = run.order.load(std::memory_order_relaxed);
  const bool at_end = position == RUN_ENTRIES;
  const MemEntry* first =
      at_end ? entry : run.entries[slot_at(order, KEPT)].load(std::memory_order_relaxed);
  Run* next = run.links[0].load(std::memory_order_relaxed);
  Run* right = new_run(
      first, expected_common_bytes(first, next != nullptr ? next->first : run.first), height);
  if (!at_end) {
    for (unsigned moved = KEPT; moved < RUN_ENTRIES; ++moved)
      right->insert_at(moved - KEPT,
                       run.entries[slot_at(order, moved)].load(std::memory_order_relaxed));
  }
  if (position > KEPT) right->insert_at(at_end ? 0 : position - KEPT, entry);

  right->links[0].store(next, std::memory_order_relaxed);
  run.links[0].store(right, std::memory_order_release);
  if (!at_end) {
    run.order.store((order & ~uint64_t{15}) | KEPT, std::memory_order_release);
    run.reuses_slots = true;
  }
  if (position <= KEPT) run.insert_at(position, entry);
  return right;
}

// What the keys of a run between two others share is a guess when it is made, and may be somewhat
// less: a few bytes more in the hints cost nothing.
size_t MemTableList::expected_common_bytes(const MemEntry* first, const MemEntry* neighbour) {
  if (neighbour == nullptr) return 0;
  const size_t common = common_bytes(first->key(), neighbour->key());
  return std::min(common - std::min<size_t>(common, 2), Run::COPIED_KEY_BYTES);
}

// Links a run into the levels above the lowest, which only speed up searches. Nothing is ever
// unlinked, so losing a race only means looking a few runs further.
template <bool BYTEWISE>
void MemTableList::link_run(Run* run, unsigned height) {
  unsigned top = height_.load(std::memory_order_relaxed);
  while (height > top && !height_.compare_exchange_weak(top, height, std::memory_order_relaxed)) {
  }
  const Place place = place_of(run->first);
  Run* at = first_run_;
  std::array<Run*, HEIGHT_MAX> before;
  for (unsigned level = std::max(top, height); level-- > 1;) {
    for (Run* next = at->link(level).load(std::memory_order_acquire);
         next != nullptr && !starts_after<BYTEWISE>(*next, place);
         next = at->link(level).load(std::memory_order_acquire)) {
      at = next;
    }
    before[level] = at;
  }
  for (unsigned level = 1; level < height; ++level) {
    at = before[level];
    Run* next = at->link(level).load(std::memory_order_acquire);
    while (true) {
      if (next != nullptr && !starts_after<BYTEWISE>(*next, place)) {
        at = next;
        next = at->link(level).load(std::memory_order_acquire);
        continue;
      }
      run->link(level).store(next, std::memory_order_relaxed);
      if (at->link(level).compare_exchange_weak(next, run, std::memory_order_release,
                                                std::memory_order_acquire)) {
        break;
      }
    }
  }
}

void MemTableList::Cursor::seek_to_first() {
  const Run* run = list_->first_run_;
  do {
    load(*run, [](SlotOrder) { return 0U; });
    run = next_run_;
  } while (count_ == 0 && run != nullptr);
}

void MemTableList::Cursor::seek(std::string_view key, uint64_t sequence) {
  const Place place = {key, key_prefix(key), sequence};
  list_->bytewise_ ? seek_place<true>(place) : seek_place<false>(place);
}

template <bool BYTEWISE>
void MemTableList::Cursor::seek_place(const Place& place) {
  const Run* run = list_->find_run<BYTEWISE>(place);
  do {
    load(*run, [&](SlotOrder order) { return list_->find_position<BYTEWISE>(*run, order, place); });
    run = next_run_;
  } while (count_ == 0 && run != nullptr);
}

// Copies the run from the position on that `start` gives for its order.
template <typename Start>
void MemTableList::Cursor::load(const Run& run, const Start& start) {
  uint32_t version = 0;
  do {
    version = run.version.load(std::memory_order_acquire);
    const SlotOrder order = run.order.load(std::memory_order_acquire);
    at_ = 0;
    count_ = 0;
    for (unsigned position = start(order); position < count_of(order); ++position)
      entries_[count_++] = run.entries[slot_at(order, position)].load(std::memory_order_acquire);
    next_run_ = run.links[0].load(std::memory_order_acquire);
  } while (run.version.load(std::memory_order_relaxed) != version);
  for (unsigned i = 0; i < count_; ++i) __builtin_prefetch(entries_[i]);
}

void MemTableList::Cursor::enter_next_run() {
  const Place last = place_of(entries_[count_ - 1]);
  while (next_run_ != nullptr) {
    load(*next_run_, [](SlotOrder) { return 0U; });
    // A run that was split while it was copied has given entries to the next one twice.
    while (at_ < count_ && !list_->is_after(entries_[at_], last)) ++at_;
    if (at_ < count_) return;
  }
  at_ = count_ = 0;
}

bool MemTableList::is_after(const MemEntry* entry, const Place& place) const {
  return (bytewise_ ? compare<true>(entry, place) : compare<false>(entry, place)) > 0;
}

}  // namespace peladb
