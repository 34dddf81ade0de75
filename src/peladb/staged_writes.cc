/*
 * Keeps a transaction's writes in the order they were staged and finds the newest one of each key.
 * stage() only appends to buffer_ and writes_; the index catches up when find(), distinct() or
 * iterate() asks for it. A lookup goes from a hash slot to distinct_, then to writes_, then to the
 * bytes in buffer_. by_family() reads distinct_ as it stands, so distinct() has to be called
 * between the last stage() and it.
 */
#include "peladb/staged_writes.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/hash.h"
#include "peladb/common/comparator.h"
#include "peladb/family/column_family.h"

namespace peladb {

namespace {

thread_local std::vector<std::unique_ptr<StagedWrites>> kept_writes;

// A sorted array: staged writes are few, and a scan walks them once.
class StagedIterator final : public InternalIterator {
 public:
  // order_ is built from the member because the parameter is already empty by then; comparator_
  // has to stay declared before it.
  StagedIterator(std::string bytes, std::vector<InternalEntry> entries,
                 std::shared_ptr<const Comparator> comparator)
      : bytes_(std::move(bytes)),
        entries_(std::move(entries)),
        comparator_(std::move(comparator)),
        order_(*comparator_) {}

  void seek_to_first() override { move_to(0); }

  // Versions of a key count from newest to oldest, so this stops at the newest one at or below
  // `sequence`. With entries at 9, seek(k, 9) stops at k and seek(k, 8) goes on to the next key.
  void seek(std::string_view key, uint64_t sequence) override {
    const auto found = std::ranges::partition_point(entries_, [&](const InternalEntry& entry) {
      const int order = order_.compare(entry.key, key);
      // 0 passes every version; entries staged on the snapshot of an empty database carry it too.
      return order < 0 || (order == 0 && (sequence == 0 || entry.sequence > sequence));
    });
    move_to(static_cast<size_t>(found - entries_.begin()));
  }

  void next() override { move_to(at_ + 1); }

 private:
  void move_to(size_t position) {
    at_ = position;
    valid_ = at_ < entries_.size();
    if (valid_) entry_ = entries_[at_];
  }

  const std::string bytes_;  // what the entries point into
  const std::vector<InternalEntry> entries_;
  const std::shared_ptr<const Comparator> comparator_;
  const KeyOrder order_;
  size_t at_ = 0;
};

}  // namespace

std::unique_ptr<StagedWrites> StagedWrites::take() {
  if (kept_writes.empty()) return std::make_unique<StagedWrites>();
  std::unique_ptr<StagedWrites> writes = std::move(kept_writes.back());
  kept_writes.pop_back();
  return writes;
}

void StagedWrites::recycle(std::unique_ptr<StagedWrites> writes) {
  if (!writes) return;
  // Lets go of the families, so that a waiting object keeps none alive, but leaves the capacities
  // that kept_bytes() measures.
  writes->clear();
  if (kept_writes.size() < KEPT_OBJECTS_MAX && writes->kept_bytes() <= KEPT_BYTES_MAX) {
    kept_writes.push_back(std::move(writes));
  }
}

// Both strings are copied, and appending may move buffer_ and writes_: views from key() and
// value() and pointers from find() hold only until the next call.
void StagedWrites::stage(const ColumnFamilyRef& family, std::string_view key,
                         std::string_view value, int64_t expiry, bool tombstone, bool spare) {
  uint32_t position = family_position(family.get());
  if (position == NO_FAMILY) {
    position = static_cast<uint32_t>(families_.size());
    families_.push_back(family);
  }
  const uint64_t offset = buffer_.size();
  buffer_.append(key);
  buffer_.append(value);
  writes_.push_back({offset, key.size(), value.size(), expiry, position, tombstone, spare});
}

// A known family has at least one write, so slots_ is not empty when slot_of() probes it. A
// deletion is found too, as a write with tombstone set.
const StagedWrites::Write* StagedWrites::find(const ColumnFamily* family, std::string_view key) {
  const uint32_t position = family_position(family);
  if (position == NO_FAMILY) return nullptr;
  index_new_writes();
  const uint32_t slot = slot_of(position, key);
  return slot == 0 ? nullptr : &writes_[distinct_[slot - 1]];
}

std::span<const uint32_t> StagedWrites::distinct() {
  // A single write needs no hash table. indexed_ is not advanced here, so index_new_writes()
  // starts distinct_ afresh if more follow.
  if (writes_.size() == 1) {
    distinct_.assign(1, 0);
  } else {
    index_new_writes();
  }
  return distinct_;
}

std::span<const FamilyWrites> StagedWrites::by_family(uint64_t first_sequence) {
  by_family_.clear();
  records_.clear();
  records_.reserve(distinct_.size());  // so that none of them moves
  for (uint32_t family = 0; family < families_.size(); ++family) {
    const size_t start = records_.size();
    append_records(family, first_sequence);
    by_family_.push_back({families_[family].get(), std::span(records_).subspan(start)});
  }
  return by_family_;
}

void StagedWrites::append_records(uint32_t family, uint64_t first_sequence) {
  for (size_t i = 0; i < distinct_.size(); ++i) {
    const Write& write = writes_[distinct_[i]];
    if (write.family != family) continue;
    // Sequences follow the place in distinct_, not the family: with keys first written to families
    // A, B, A and first_sequence 100, A gets 100 and 102 and B gets 101.
    records_.push_back({.key = key(write),
                        .value = value(write),
                        .sequence = first_sequence + i,
                        .expiry = write.expiry,
                        .tombstone = write.tombstone,
                        .spare = write.spare});
  }
}

std::unique_ptr<InternalIterator> StagedWrites::iterate(const ColumnFamily* family,
                                                        uint64_t sequence) {
  const uint32_t position = family_position(family);
  if (position == NO_FAMILY) return nullptr;
  index_new_writes();

  std::vector<uint32_t> chosen;
  size_t bytes = 0;
  for (const uint32_t newest : distinct_) {
    const Write& write = writes_[newest];
    if (write.family != position) continue;
    chosen.push_back(newest);
    bytes += write.key_bytes + write.value_bytes;
  }
  // Keys with different bytes can be the same to the comparator: the one written last counts.
  const KeyOrder order(*family->comparator());
  // Of equal keys the later position sorts first, and that is the one unique() keeps: if writes 3
  // and 7 compare equal, they stand as 7, 3 and 3 is dropped.
  std::ranges::sort(chosen, [&](uint32_t a, uint32_t b) {
    const int keys = order.compare(key(writes_[a]), key(writes_[b]));
    return keys != 0 ? keys < 0 : a > b;
  });
  const auto repeated = std::ranges::unique(chosen, [&](uint32_t a, uint32_t b) {
    return order.compare(key(writes_[a]), key(writes_[b])) == 0;
  });
  chosen.erase(repeated.begin(), repeated.end());

  // On the heap even when it is short: moving the string must not move its characters.
  std::string copy;
  // Reserving everything also keeps the appends below from moving the characters, which would
  // leave the views of earlier entries dangling. Keys dropped above can only make `bytes` too
  // large.
  copy.reserve(std::max<size_t>(bytes, sizeof(std::string)));
  std::vector<InternalEntry> entries;
  entries.reserve(chosen.size());
  for (const uint32_t index : chosen) {
    const Write& write = writes_[index];
    const char* const start = copy.data() + copy.size();
    copy.append(key(write));
    copy.append(value(write));
    const std::string_view copied_key(start, write.key_bytes);
    const auto flags = static_cast<uint8_t>((write.tombstone ? ENTRY_TOMBSTONE : 0) |
                                            (write.expiry != 0 ? ENTRY_EXPIRES : 0) |
                                            (write.spare ? ENTRY_SPARE : 0));
    entries.push_back({.key = copied_key,
                       .value = {start + write.key_bytes, write.value_bytes},
                       .key_prefix = key_prefix(copied_key),
                       .sequence = sequence,
                       .expiry = write.expiry,
                       .flags = flags});
  }
  return std::make_unique<StagedIterator>(std::move(copy), std::move(entries),
                                          family->comparator());
}

uint32_t StagedWrites::family_position(const ColumnFamily* family) const {
  for (size_t i = 0; i < families_.size(); ++i) {
    if (families_[i].get() == family) return static_cast<uint32_t>(i);
  }
  return NO_FAMILY;
}

void StagedWrites::index_new_writes() {
  if (indexed_ == writes_.size()) return;
  if (indexed_ == 0) distinct_.clear();
  // Two slots or more for each write keep the table at most half full, so a probe always meets an
  // empty one. Nine writes ask for 18 slots and get 32.
  if (slots_.size() < 2 * writes_.size()) rebuild_slots(2 * writes_.size());
  for (; indexed_ < writes_.size(); ++indexed_) {
    const Write& write = writes_[indexed_];
    uint32_t& slot = slot_of(write.family, key(write));
    // A new key gets the next place in distinct_; a repeated one keeps its place and only points
    // to the newer write. Staging a, b, a makes distinct_ {0}, then {0, 1}, then {2, 1}.
    if (slot == 0) {
      distinct_.push_back(0);
      slot = static_cast<uint32_t>(distinct_.size());
    }
    distinct_[slot - 1] = static_cast<uint32_t>(indexed_);
  }
}

void StagedWrites::rebuild_slots(size_t count) {
  // A power of two, since slot_of() wraps with a mask. A key's slot depends on the table's size,
  // so every distinct key is entered anew.
  slots_.assign(std::max<size_t>(16, std::bit_ceil(count)), 0);
  for (size_t i = 0; i < distinct_.size(); ++i) {
    const Write& write = writes_[distinct_[i]];
    slot_of(write.family, key(write)) = static_cast<uint32_t>(i + 1);
  }
}

uint32_t& StagedWrites::slot_of(uint32_t family, std::string_view key) {
  const size_t mask = slots_.size() - 1;
  size_t at = (korvel::base::xxh3_64(key) + family * 0x9E3779B97F4A7C15ULL) & mask;
  while (slots_[at] != 0) {
    const Write& write = writes_[distinct_[slots_[at] - 1]];
    // Different keys can meet in one slot, and two families can hold the same key, so both are
    // compared.
    if (write.family == family && this->key(write) == key) break;
    at = (at + 1) & mask;
  }
  return slots_[at];
}

void StagedWrites::clear() {
  buffer_.clear();
  writes_.clear();
  families_.clear();
  distinct_.clear();
  indexed_ = 0;
  slots_.clear();  // the next transaction makes as many as it needs
  records_.clear();
  by_family_.clear();
}

size_t StagedWrites::kept_bytes() const {
  return buffer_.capacity() + writes_.capacity() * sizeof(Write) +
         (distinct_.capacity() + slots_.capacity()) * sizeof(uint32_t) +
         records_.capacity() * sizeof(WriteRecord);
}

}  // namespace peladb
