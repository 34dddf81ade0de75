/*
 * Collects pairs of field and value while documents are added, then groups their docnos by pair in
 * key order, and looks up single stored bitmaps. Each pair gets a number on first sight through a
 * hash table over keys that lie end to end in one string; a document only logs that number with
 * its docno. The ascending order of the documents carries through to the docnos of each pair,
 * which therefore need no sorting.
 */
#include "storage/lanes/field_bitmaps.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "base/assert.h"
#include "base/hash.h"
#include "base/result.h"
#include "peladb/common/comparator.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

constexpr size_t FIRST_TABLE_SLOTS = 64;

}  // namespace

void FieldBitmaps::add_document(uint32_t docno, const index::FieldMap& fields) {
  KORVEL_DEBUG_ASSERT(postings_.empty() || docno > postings_.back().docno,
                      "documents come in ascending order");
  for (const auto& [name, value] : fields) {
    if (name == index::DOC_ID_FIELD) continue;
    if (name.find('\0') != std::string::npos) {
      // Adding cannot fail, so the name is only remembered here and visit() refuses the whole lane
      // later.
      zero_byte_in_name_ = true;
      continue;
    }
    const uint32_t pair = find_or_add(name, value);
    ++pairs_[pair].doc_count;
    postings_.push_back({.pair = pair, .docno = docno});
  }
}

uint32_t FieldBitmaps::find_or_add(std::string_view field, std::string_view value) {
  // Keeps the table at most half full, so that probing always meets an empty slot. The first call
  // finds an empty table and makes 64 slots; the 33rd pair doubles them. Sizes stay powers of two,
  // which the masks below rely on.
  if (pairs_.size() >= table_.size() / 2) grow_table();
  // The key is written where it would stay, and taken back when it is known.
  const size_t begin = keys_.size();
  keys_.append(field).push_back('\0');
  keys_.append(value);
  const std::string_view key = std::string_view(keys_).substr(begin);
  const uint64_t hash = base::xxh3_64(key);

  size_t slot = hash & (table_.size() - 1);
  for (; table_[slot] != 0; slot = (slot + 1) & (table_.size() - 1)) {
    const uint32_t pair = table_[slot] - 1;
    // The hash only spares comparisons; equal hashes of different keys are told apart by the
    // bytes.
    if (pairs_[pair].hash == hash && key_of(pairs_[pair]) == key) {
      keys_.resize(begin);
      return pair;
    }
  }
  pairs_.push_back({.hash = hash,
                    .key_begin = begin,
                    .key_bytes = static_cast<uint32_t>(key.size()),
                    .field_bytes = static_cast<uint32_t>(field.size()),
                    .doc_count = 0});
  table_[slot] = static_cast<uint32_t>(pairs_.size());
  return table_[slot] - 1;
}

void FieldBitmaps::grow_table() {
  table_.assign(std::max(FIRST_TABLE_SLOTS, table_.size() * 2), 0);
  for (uint32_t pair = 0; pair < pairs_.size(); ++pair) {
    // The pairs are known to be distinct, so the stored hash is enough to place them and no key is
    // read.
    size_t slot = pairs_[pair].hash & (table_.size() - 1);
    while (table_[slot] != 0) slot = (slot + 1) & (table_.size() - 1);
    table_[slot] = pair + 1;
  }
}

// Pairs are compared by numbers first: the rank of the field and the first bytes of the value. That
// settles most comparisons without a look at the keys, which lie all over the memory.
std::vector<uint32_t> FieldBitmaps::pairs_in_key_order() const {
  std::unordered_map<std::string_view, uint32_t> ranks;
  for (const Pair& pair : pairs_) ranks.try_emplace(field_of(pair));
  std::vector<std::string_view> fields;
  fields.reserve(ranks.size());
  for (const auto& [field, rank] : ranks) fields.push_back(field);
  std::ranges::sort(fields);
  // Ranks replace comparing names. They agree with the order of whole keys because the separator
  // is the lowest byte and no name contains it: "a" sorts before "ab" both alone and with the
  // value behind it.
  for (uint32_t rank = 0; rank < fields.size(); ++rank) ranks[fields[rank]] = rank;

  struct Order {
    uint64_t head;
    uint32_t rank;
    uint32_t pair;
  };
  std::vector<Order> order(pairs_.size());
  for (uint32_t i = 0; i < pairs_.size(); ++i) {
    const std::string_view field = field_of(pairs_[i]);
    const std::string_view value = key_of(pairs_[i]).substr(field.size() + 1);
    order[i] = {.head = peladb::key_prefix(value), .rank = ranks.find(field)->second, .pair = i};
  }
  std::ranges::sort(order, [&](const Order& a, const Order& b) {
    if (a.rank != b.rank) return a.rank < b.rank;
    if (a.head != b.head) return a.head < b.head;
    return key_of(pairs_[a.pair]) < key_of(pairs_[b.pair]);
  });

  std::vector<uint32_t> sorted(order.size());
  std::ranges::transform(order, sorted.begin(), &Order::pair);
  return sorted;
}

Status FieldBitmaps::visit(
    base::FunctionRef<void(std::string_view key_suffix, std::span<const uint32_t> docnos)> visit)
    const {
  if (zero_byte_in_name_) {
    return std::unexpected(
        StorageError::ValueDecode{.cf = "f_bit", .what = "a field name contains a zero byte"});
  }
  // Gathers the docnos of each pair; they stay in the order in which documents came.
  std::vector<uint64_t> ends(pairs_.size());
  uint64_t total = 0;
  for (size_t pair = 0; pair < pairs_.size(); ++pair) {
    ends[pair] = total;
    total += pairs_[pair].doc_count;
  }
  std::vector<uint32_t> docnos(total);
  // `ends` still holds where each group starts, and every docno written moves its entry on. Counts
  // of 2, 1 and 3 give starts 0, 2 and 3, which finish as the ends 2, 3 and 6; the last group is
  // then found at 6 - 3 = 3.
  for (const Posting& posting : postings_) docnos[ends[posting.pair]++] = posting.docno;

  for (const uint32_t pair : pairs_in_key_order()) {
    const uint32_t count = pairs_[pair].doc_count;
    visit(key_of(pairs_[pair]), std::span(docnos).subspan(ends[pair] - count, count));
  }
  return {};
}

Result<std::optional<Roaring>> read_field_bitmap(const StorageDb& db, const SegmentRef& segment,
                                                 std::string_view field, std::string_view value) {
  // Such a name would run into the value: the key is that of another pair.
  if (field.find('\0') != std::string_view::npos) return std::nullopt;
  KORVEL_TRY(stored, db.read(db.cf().f_bit, keys::field_bitmap_key(segment, field, value)));
  // A missing key is an ordinary answer, whereas a stored bitmap that cannot be decoded comes back
  // as an error.
  if (!stored) return std::nullopt;
  KORVEL_TRY(bitmap, decode_docno_bitmap(*stored));
  return bitmap;
}

}  // namespace korvel::storage
