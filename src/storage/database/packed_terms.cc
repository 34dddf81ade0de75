/*
 * A cache from terms to their entries that holds many small ones in few allocations. slots_ is a
 * hash table whose slots point into records_, one buffer with each term and its packed entry;
 * entries too big to pack sit in large_, and their records hold an index. put() appends and leaves
 * replaced bytes behind, forget() drops terms that were not used lately, and rebuild() copies what
 * is left into new storage. Several threads may run find() at once, but the other calls change or
 * move what it reads and need the cache to themselves.
 */
#include "storage/database/packed_terms.h"

#include <array>
#include <atomic>
#include <functional>
#include <string>
#include <utility>

#include "base/assert.h"
#include "base/bytes.h"
#include "storage/database/kept_postings.h"

namespace korvel::storage {
namespace {

// What an entry may hold of them to be packed: else it is large, and all queries share its lists
// instead of unpacking their own.
constexpr size_t NUMBERS_MAX = 64;

// A record with LARGE has no other flag; the rest is then read from the entry in large_.
enum Flag : uint8_t { ABSENT = 1, LARGE = 2, BOUNDS_READ = 4, POSTINGS = 8, POSITIONS = 16 };

// Takes the upper half of the hash, and slot_of() in turn goes by the high bits of that.
uint32_t hash_of(std::string_view term) {
  return static_cast<uint32_t>(std::hash<std::string_view>{}(term) >> 32);
}

// Counts five numbers for each block, a docno gap and a frequency for each posting, and the
// positions. 12 blocks make 60 and are packed; with two postings of one position each it is 66,
// which is large. unpack_postings() sizes its arrays by this limit.
bool is_large(const TermEntry& entry) {
  size_t numbers = 0;
  if (entry.bound_blocks != nullptr) numbers += 5 * entry.bound_blocks->size();
  if (entry.postings != nullptr) {
    const algebra::PostingList list = entry.postings->view();
    numbers += 2 * list.size() + list.offsets.back();
  }
  return numbers > NUMBERS_MAX;
}

uint64_t heap_bytes(const TermEntry& entry) {
  uint64_t bytes = sizeof(entry);
  if (entry.bound_blocks != nullptr) {
    bytes += entry.bound_blocks->size() * sizeof(index::BoundBlock);
  }
  if (entry.postings != nullptr) bytes += entry.postings->size_bytes();
  return bytes;
}

void pack_bounds(std::string& out, const std::vector<index::BoundBlock>* blocks) {
  // Shifted by one, so that 0 can stand for no list: an empty list is 1, three blocks are 4.
  base::put_varint(out, blocks == nullptr ? 0 : blocks->size() + 1);
  if (blocks == nullptr) return;
  for (const index::BoundBlock& block : *blocks) {
    base::put_varint(out, block.first_docno);
    base::put_varint(out, block.last_docno);
    base::put_varint(out, block.max_tf);
    base::put_varint(out, block.min_doc_length);
    base::put_varint(out, block.min_region);
  }
}

void pack_postings(std::string& out, const KeptPostings& postings) {
  const algebra::PostingList list = postings.view();
  uint32_t docno = 0;
  for (size_t i = 0; i < list.size(); ++i) {
    // Gaps are smaller than the docnos and make shorter varints: 5, 9, 12 become 5, 4, 3.
    // std::exchange returns the docno before and keeps this one for the next round.
    base::put_varint(out, list.docnos[i] - std::exchange(docno, list.docnos[i]));
    base::put_varint(out, list.freq(i));
  }
  if (!postings.has_positions()) return;
  // A second pass, because the reader needs the frequencies to tell which positions belong to
  // which document. The gaps start from 0 again in each document.
  for (size_t i = 0; i < list.size(); ++i) {
    uint32_t before = 0;
    for (const uint32_t position : list.positions_of(i)) {
      base::put_varint(out, position - std::exchange(before, position));
    }
  }
}

std::string pack(const TermEntry& entry) {
  const bool has_postings = entry.postings != nullptr;
  const bool has_positions = has_postings && entry.postings->has_positions();
  // The number of postings is not written: find() passes the document frequency to
  // unpack_postings() as their count.
  KORVEL_ASSERT(!has_postings || entry.postings->view().size() == entry.document_frequency,
                "a term has as many postings as its frequency says");
  std::string out;
  base::put_u8(out, static_cast<uint8_t>(
                        (entry.absent ? ABSENT : 0) | (entry.bound_blocks_read ? BOUNDS_READ : 0) |
                        (has_postings ? POSTINGS : 0) | (has_positions ? POSITIONS : 0)));
  base::put_varint(out, entry.term_id);
  base::put_varint(out, entry.document_frequency);
  // Bounds that were read but have no list are written as a 0, which keeps them apart from bounds
  // that were not read.
  if (entry.bound_blocks_read) pack_bounds(out, entry.bound_blocks.get());
  if (has_postings) pack_postings(out, *entry.postings);
  return out;
}

// Reads what was packed above, so nothing can be missing.
class Numbers {
 public:
  explicit Numbers(std::string_view packed) : at_(packed.data()), end_(at_ + packed.size()) {}

  uint64_t next() {
    uint64_t value = 0;
    at_ = base::load_varint(at_, end_, value);
    KORVEL_DEBUG_ASSERT(at_ != nullptr, "a packed entry is whole");
    return value;
  }
  uint32_t next32() { return static_cast<uint32_t>(next()); }

 private:
  const char* at_;
  const char* end_;
};

std::shared_ptr<const std::vector<index::BoundBlock>> unpack_bounds(Numbers& numbers,
                                                                    bool is_wanted) {
  const uint64_t count = numbers.next();
  if (count == 0) return nullptr;
  // Varints have no fixed width, so each number of an unwanted block is decoded just to reach the
  // postings behind it.
  if (!is_wanted) {
    for (uint64_t skipped = 0; skipped < 5 * (count - 1); ++skipped) numbers.next();
    return nullptr;
  }
  std::vector<index::BoundBlock> blocks(count - 1);
  for (index::BoundBlock& block : blocks) {
    block.first_docno = numbers.next32();
    block.last_docno = numbers.next32();
    block.max_tf = numbers.next32();
    block.min_doc_length = numbers.next32();
    block.min_region = numbers.next32();
  }
  return std::make_shared<const std::vector<index::BoundBlock>>(std::move(blocks));
}

std::shared_ptr<const KeptPostings> unpack_postings(Numbers& numbers, size_t count,
                                                    bool has_positions) {
  // Not initialized, so only the filled part is handed on. An entry has at most 64 numbers, two
  // for each posting and one for each position, so these arrays and the one for positions are
  // large enough.
  std::array<uint32_t, NUMBERS_MAX> docnos;
  std::array<uint32_t, NUMBERS_MAX + 1> offsets;
  uint32_t docno = 0;
  offsets[0] = 0;
  for (size_t i = 0; i < count; ++i) {
    docnos[i] = docno += numbers.next32();
    // Sums the frequencies: 2 and 1 give the offsets 0, 2, 3, so the first document has positions
    // 0 and 1 of the array.
    offsets[i + 1] = offsets[i] + numbers.next32();
  }
  const size_t position_count = offsets[count];
  auto postings = std::make_shared<KeptPostings>(
      std::span(docnos).first(count), std::span(offsets).first(count + 1), position_count);
  if (!has_positions) return postings;

  std::array<uint32_t, NUMBERS_MAX> positions;
  for (size_t i = 0; i < count; ++i) {
    uint32_t position = 0;
    for (size_t at = offsets[i]; at < offsets[i + 1]; ++at) {
      positions[at] = position += numbers.next32();
    }
  }
  postings->begin_with_positions(std::span(positions).first(position_count));
  return postings;
}

}  // namespace

// A byte that says whether the term was used, two lengths, the term, and its packed entry: of a
// large one, LARGE and its place in large_.
struct PackedTerms::Record {
  char* begin;
  std::string_view term;
  std::string_view entry;

  // The entry comes last, so its end is the end of the record. A term of 3 bytes with an entry of
  // 5 takes 1 + 1 + 1 + 3 + 5 = 11.
  size_t size() const { return static_cast<size_t>(entry.data() + entry.size() - begin); }
  uint8_t flags() const { return static_cast<uint8_t>(entry[0]); }
  uint32_t place() const { return base::load_le32(entry.data() + 1); }

  // Readers write it at the same time.
  std::atomic_ref<char> used() const { return std::atomic_ref(*begin); }
};

// The views point into records_ and hold until it is rebuilt.
PackedTerms::Record PackedTerms::record_of(const Slot& slot) {
  char* const begin = records_.data() + slot.record;
  const char* const end = records_.data() + records_.size();
  uint64_t term_bytes = 0;
  uint64_t entry_bytes = 0;
  const char* at = base::load_varint(begin + 1, end, term_bytes);
  at = base::load_varint(at, end, entry_bytes);
  return {.begin = begin, .term = {at, term_bytes}, .entry = {at + term_bytes, entry_bytes}};
}

// Returns the slot of the term, or the free one where it belongs. The hash is scaled to the table,
// so 0x80000000 starts at slot 5 of 10, and the search goes on from there and wraps at the end. It
// stops because put() leaves at least a fifth of the slots free. The table must have slots.
PackedTerms::Slot& PackedTerms::slot_of(uint32_t hash, std::string_view term) {
  size_t at = (uint64_t{hash} * slots_.size()) >> 32;
  while (slots_[at].record != Slot::FREE &&
         (slots_[at].hash != hash || record_of(slots_[at]).term != term)) {
    if (++at == slots_.size()) at = 0;
  }
  return slots_[at];
}

std::optional<TermEntry> PackedTerms::find(std::string_view term, TermPart wanted) {
  // slots_ may be empty when no term is held, and slot_of() would then read past it.
  if (term_count_ == 0) return std::nullopt;
  const Slot& slot = slot_of(hash_of(term), term);
  if (slot.record == Slot::FREE) return std::nullopt;
  const Record record = record_of(slot);
  // Looks before it writes, so that threads finding the same term do not keep taking its cache
  // line from each other. Relaxed is enough, because no other data depends on the byte.
  if (record.used().load(std::memory_order_relaxed) == 0) {
    record.used().store(1, std::memory_order_relaxed);
  }

  const bool wants_bounds = wanted == TermPart::BoundBlocks || wanted == TermPart::All;
  const bool wants_postings = wanted == TermPart::Postings || wanted == TermPart::All;
  if ((record.flags() & LARGE) != 0) {
    // Copies the pointers and not the lists, so a query can go on with them after the entry is
    // replaced or forgotten.
    const TermEntry& large = large_[record.place()];
    return TermEntry{.absent = large.absent,
                     .bound_blocks_read = large.bound_blocks_read,
                     .term_id = large.term_id,
                     .document_frequency = large.document_frequency,
                     .bound_blocks = wants_bounds ? large.bound_blocks : nullptr,
                     .postings = wants_postings ? large.postings : nullptr};
  }
  Numbers numbers(record.entry.substr(1));
  // A braced list is evaluated from left to right, so term_id and document_frequency are read in
  // the order in which pack() wrote them.
  TermEntry entry{.absent = (record.flags() & ABSENT) != 0,
                  .bound_blocks_read = (record.flags() & BOUNDS_READ) != 0,
                  .term_id = numbers.next32(),
                  .document_frequency = numbers.next(),
                  .bound_blocks = nullptr,
                  .postings = nullptr};
  if (wanted == TermPart::None) return entry;
  if (entry.bound_blocks_read) entry.bound_blocks = unpack_bounds(numbers, wants_bounds);
  if (wants_postings && (record.flags() & POSTINGS) != 0) {
    entry.postings =
        unpack_postings(numbers, entry.document_frequency, (record.flags() & POSITIONS) != 0);
  }
  return entry;
}

void PackedTerms::put(std::string_view term, const TermEntry& entry) {
  const uint32_t hash = hash_of(term);
  if (term_count_ != 0) {
    const Slot& known = slot_of(hash, term);
    // A large term keeps its place and stays large even if the new entry is small, so large_ has
    // one item for each large record. The difference of the sizes may wrap, but the unsigned sum
    // comes out right: 100 in place of 300 lowers it by 200.
    if (known.record != Slot::FREE && (record_of(known).flags() & LARGE) != 0) {
      TermEntry& large = large_[record_of(known).place()];
      large_bytes_ += heap_bytes(entry) - heap_bytes(large);
      large = entry;
      return;
    }
  }

  std::string packed;
  const bool large = is_large(entry);
  if (large) {
    base::put_u8(packed, LARGE);
    // The index that push_back() will give further down. A rebuild in between does not shift it,
    // because forget() leaves no dropped items in large_.
    base::put_le32(packed, static_cast<uint32_t>(large_.size()));
  } else {
    packed = pack(entry);
  }
  std::string record(1, '\0');
  base::put_varint(record, term.size());
  base::put_varint(record, packed.size());
  record += term;
  record += packed;

  // At most four fifths of the slots are used, and the buffer does not grow by itself: rebuild()
  // makes room for this record.
  if ((term_count_ + 1) * 5 > slots_.size() * 4 ||
      records_.size() + record.size() > records_.capacity()) {
    rebuild(record.size());
  }
  // Offsets have to stay below FREE. Beyond that the entry is not taken, and an older one of the
  // term stays.
  if (records_.size() + record.size() >= Slot::FREE) return;
  Slot& slot = slot_of(hash, term);
  if (slot.record == Slot::FREE) {
    ++term_count_;
  } else {
    // The old bytes remain in records_ until the next rebuild, while record_bytes_ counts the live
    // ones. The size is read before the slot is overwritten.
    record_bytes_ -= record_of(slot).size();
  }
  slot = {.hash = hash, .record = static_cast<uint32_t>(records_.size())};
  records_.insert(records_.end(), record.begin(), record.end());
  record_bytes_ += record.size();
  if (large) {
    large_.push_back(entry);
    large_bytes_ += heap_bytes(entry);
  }
}

uint64_t PackedTerms::forget(uint64_t bytes) {
  // The size to get down to: forgetting 300 of 1000 bytes stops at 700 or less.
  const uint64_t wanted_bytes = bytes < size_bytes() ? size_bytes() - bytes : 0;
  const uint64_t count_before = term_count_;
  uint64_t spared_bytes = 0;
  // hand_ is a fraction of the table in 32 bits, so it keeps its place when the number of slots
  // changes: slot 5 of 10 corresponds to slot 8 of 16.
  size_t at = (uint64_t{hand_} * slots_.size()) >> 32;
  for (size_t passed = 0; passed < slots_.size() && size_bytes() > wanted_bytes; ++passed) {
    Slot& slot = slots_[at];
    if (++at == slots_.size()) at = 0;
    if (slot.record == Slot::FREE) continue;
    const Record record = record_of(slot);
    const uint64_t large_bytes =
        (record.flags() & LARGE) != 0 ? heap_bytes(large_[record.place()]) : 0;
    // A used term loses its mark and is spared, and goes in a later call unless it is found again
    // by then. Each slot is passed at most once, so a call may free less than asked; the result
    // says how much it spared.
    if (record.used().exchange(0, std::memory_order_relaxed) != 0) {
      spared_bytes += TERM_BYTES + record.size() + large_bytes;
      continue;
    }
    large_bytes_ -= large_bytes;
    record_bytes_ -= record.size();
    --term_count_;
    // A freed slot can cut the search path to terms behind it, so slot_of() must not run before
    // the rebuild below has placed them anew.
    slot.record = Slot::FREE;
  }
  if (!slots_.empty()) hand_ = static_cast<uint32_t>((uint64_t{at} << 32) / slots_.size());
  if (term_count_ != count_before) rebuild(0);
  return spared_bytes;
}

void PackedTerms::rebuild(size_t new_record_bytes) {
  // Leaves this object empty. The counters are taken over as they are, because they count live
  // data, and that is what gets copied.
  PackedTerms old = std::exchange(*this, {});
  term_count_ = old.term_count_;
  record_bytes_ = old.record_bytes_;
  large_bytes_ = old.large_bytes_;
  hand_ = old.hand_;
  if (term_count_ == 0 && new_record_bytes == 0) return;
  // Half as many slots again, and an eighth more bytes, so that not every new term causes a
  // rebuild.
  slots_.resize(term_count_ + term_count_ / 2 + 2);
  records_.reserve(record_bytes_ + record_bytes_ / 8 + new_record_bytes);
  for (const Slot& slot : old.slots_) {
    if (slot.record == Slot::FREE) continue;
    const Record record = old.record_of(slot);
    slot_of(slot.hash, record.term) = {.hash = slot.hash,
                                       .record = static_cast<uint32_t>(records_.size())};
    // The used byte is copied too, so a term keeps its mark.
    records_.insert(records_.end(), record.begin, record.begin + record.size());
    if ((record.flags() & LARGE) == 0) continue;
    // large_ is filled anew, so the index at the end of the copied record has to change. `record`
    // still points to the old bytes, so place() gives the old index for the move.
    base::store_le32(records_.data() + records_.size() - sizeof(uint32_t),
                     static_cast<uint32_t>(large_.size()));
    large_.push_back(std::move(old.large_[record.place()]));
  }
}

}  // namespace korvel::storage
