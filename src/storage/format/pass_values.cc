/*
 * Writes and reads the per-segment values of s_pass, all big-endian. Except for the region totals,
 * which are two bare integers, a value is a 32-bit count followed by entries of one fixed size.
 * The decoders have read_exact_count() compare the count with the bytes left before they allocate,
 * and then convert the entries without further length checks. Lists made of 32-bit words go
 * through swap_words() in one call, while document metadata, with its mixed field widths, is
 * handled field by field.
 */
#include "storage/format/pass_values.h"

#include <type_traits>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"
#include "storage/format/word_arrays.h"

namespace korvel::storage {
namespace {

constexpr std::string_view LANE = "s_pass";

// Region id 8, log position 8, length 4, stamp flag 1, wall time 8 and logical clock 4, at offsets
// 0, 8, 16, 20, 21 and 29.
constexpr size_t DOC_META_BYTES = 33;

// Reads the count of a value that consists of it and that many entries of one size, and leaves the
// reader at the first of them.
Result<uint32_t> read_exact_count(ValueReader& reader, std::string_view field, uint64_t limit,
                                  uint64_t entry_bytes) {
  KORVEL_TRY(count, reader.read_count(field, limit, entry_bytes));
  // Equality is what lets callers index the entries freely: a count of 2 with 33-byte entries
  // needs exactly 66 bytes. The product is computed in 64 bits, as entry_bytes is that wide.
  if (reader.remaining() != count * entry_bytes) return reader.malformed("trailing bytes");
  return count;
}

}  // namespace

void DocMetas::reserve(size_t documents) {
  identities_.reserve(documents);
  lengths_.reserve(documents);
  stamps_.reserve(documents);
  stamped_.reserve(documents);
}

void DocMetas::append(const index::DocVersionId& identity, uint32_t length,
                      const std::optional<index::HlcTimestamp>& hlc) {
  identities_.push_back(identity);
  lengths_.push_back(length);
  // A document without a stamp still takes a slot, which keeps the four arrays parallel. The slot
  // holds a default stamp because the defaulted operator== compares it too.
  stamps_.push_back(hlc.value_or(index::HlcTimestamp{}));
  stamped_.push_back(hlc ? 1 : 0);
}

void put_doc_metas(std::string& out, const DocMetas& metas) {
  base::put_be32(out, static_cast<uint32_t>(metas.size()));
  // The space for all entries is added at once, so nothing may be appended to out while at points
  // into it.
  char* at = extend(out, metas.size() * DOC_META_BYTES);
  for (uint32_t docno = 0; docno < metas.size(); ++docno, at += DOC_META_BYTES) {
    const index::DocVersionId& identity = metas.identities()[docno];
    const std::optional<index::HlcTimestamp> hlc = metas.hlc(docno);
    base::store_be64(at, identity.region_id);
    base::store_be64(at + 8, identity.log_position);
    base::store_be32(at + 16, metas.lengths()[docno]);
    // The flag tells a missing stamp from one that is really zero, as both store zeros in the
    // stamp's bytes.
    at[20] = hlc ? 1 : 0;
    base::store_be64(at + 21, hlc ? hlc->wall_ms : 0);
    base::store_be32(at + 29, hlc ? hlc->logical : 0);
  }
}

Result<DocMetas> decode_doc_metas(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  KORVEL_TRY(count, read_exact_count(reader, "doc metas", limits.max_elements, DOC_META_BYTES));
  DocMetas metas;
  // resize() also gives each stamp its default value, which documents with flag 0 keep, so they
  // compare equal to ones added through append().
  metas.identities_.resize(count);
  metas.lengths_.resize(count);
  metas.stamps_.resize(count);
  metas.stamped_.resize(count);
  const char* at = reader.rest().data();
  for (uint32_t docno = 0; docno < count; ++docno, at += DOC_META_BYTES) {
    metas.identities_[docno] = {.region_id = base::load_be64(at),
                                .log_position = base::load_be64(at + 8)};
    metas.lengths_[docno] = base::load_be32(at + 16);
    // Made unsigned before the test: where char is signed, a byte of 0xFF would be -1 and pass as
    // not greater than 1.
    const auto flag = static_cast<uint8_t>(at[20]);
    if (flag > 1) return reader.malformed("doc-meta HLC flag is neither 0 nor 1");
    metas.stamped_[docno] = flag;
    if (flag == 1) {
      metas.stamps_[docno] = {.wall_ms = base::load_be64(at + 21),
                              .logical = base::load_be32(at + 29)};
    }
  }
  return metas;
}

void put_region_totals(std::string& out, const index::SectionStats& totals) {
  base::put_be64(out, totals.length_sum);
  base::put_be64(out, totals.count);
}

Result<index::SectionStats> decode_region_totals(std::string_view value) {
  ValueReader reader(value, LANE);
  index::SectionStats totals;
  // The sum is stored before the count, and || reads them in that order.
  if (!reader.read_be64(totals.length_sum) || !reader.read_be64(totals.count))
    return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  return totals;
}

void put_min_regions(std::string& out, std::span<const uint32_t> min_regions) {
  base::put_be32(out, static_cast<uint32_t>(min_regions.size()));
  // swap_words() counts words and extend() bytes: three documents give 3 and 12, for a value of 16
  // bytes with its count.
  swap_words(min_regions.data(), min_regions.size(), extend(out, min_regions.size_bytes()));
}

Result<std::vector<uint32_t>> decode_min_regions(std::string_view value,
                                                 const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  KORVEL_TRY(count, read_exact_count(reader, "min regions", limits.max_elements, sizeof(uint32_t)));
  std::vector<uint32_t> min_regions(count);
  swap_words(reader.rest().data(), count, min_regions.data());
  return min_regions;
}

// A block is stored as its five words in order, so whole lists are converted at once.
constexpr size_t BOUND_BLOCK_WORDS = 5;
// The words are copied straight from and into the structs, so a block must be 20 bytes without
// padding. Reordering its fields would pass this check but change the stored format.
static_assert(sizeof(index::BoundBlock) == BOUND_BLOCK_WORDS * sizeof(uint32_t) &&
              std::is_trivially_copyable_v<index::BoundBlock>);

void put_bound_blocks(std::string& out, std::span<const index::BoundBlock> blocks) {
  base::put_be32(out, static_cast<uint32_t>(blocks.size()));
  swap_words(blocks.data(), blocks.size() * BOUND_BLOCK_WORDS, extend(out, blocks.size_bytes()));
}

Result<std::vector<index::BoundBlock>> decode_bound_blocks(std::string_view value,
                                                           const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  // The limit applies to blocks, not to their words; two blocks are 44 bytes with the count.
  KORVEL_TRY(count, read_exact_count(reader, "bound blocks", limits.max_elements,
                                     sizeof(index::BoundBlock)));
  std::vector<index::BoundBlock> blocks(count);
  swap_words(reader.rest().data(), count * BOUND_BLOCK_WORDS, blocks.data());
  return blocks;
}

}  // namespace korvel::storage
