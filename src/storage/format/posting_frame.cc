/*
 * Converts posting frames between their stored form, a 32-bit count and then 8-byte pairs, and two
 * parallel arrays of docnos and frequencies. Decoding checks only that count and length agree.
 * What the numbers say is left to broken_frame_rule, which needs bounds that the value does not
 * carry, so a caller runs it on the decoded arrays before relying on them.
 */
#include "storage/format/posting_frame.h"

#include "base/assert.h"
#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"
#include "storage/format/word_arrays.h"

namespace korvel::storage {

namespace {

constexpr size_t POSTING_BYTES = 8;

// Without a branch a value, so that the compiler can test several at once.
bool ascends_strictly(std::span<const uint32_t> values) {
  uint32_t descents = 0;
  // Equality counts as a descent, so a repeated docno fails too; no values or a single one pass.
  for (size_t i = 1; i < values.size(); ++i) descents |= values[i] <= values[i - 1];
  return descents == 0;
}
bool contains_zero(std::span<const uint32_t> values) {
  uint32_t zeros = 0;
  for (const uint32_t value : values) zeros |= value == 0;
  return zeros != 0;
}

}  // namespace

Status PostingFrame::append(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, "t_post/frame");
  const auto count = reader.read_count("frame postings", limits.max_elements, POSTING_BYTES);
  // The pairs must fill the rest exactly: a count of 2 needs 16 more bytes.
  if (!count || reader.remaining() != *count * POSTING_BYTES) {
    // This drops the frames appended earlier as well, not just the one that failed.
    clear();
    return count ? reader.malformed("trailing bytes") : std::unexpected(count.error());
  }
  const size_t before = size();
  docnos_.resize(before + *count);
  frequencies_.resize(before + *count);
  split_pairs(reader.rest().data(), *count, docnos_.data() + before, frequencies_.data() + before);
  return {};
}

void PostingFrame::clear() {
  docnos_.clear();
  frequencies_.clear();
}

std::string_view broken_frame_rule(std::span<const uint32_t> docnos,
                                   std::span<const uint32_t> frequencies,
                                   const FrameBounds& bounds) {
  // Comes first because front() and back() below need an entry.
  if (docnos.empty()) return "empty posting frame";
  if (!ascends_strictly(docnos)) return "frame docnos are not strictly ascending";
  // With the order already checked, the last docno is the largest, so this one comparison bounds
  // them all.
  if (docnos.back() >= bounds.doc_count) return "frame docno beyond the document count";
  if (contains_zero(frequencies)) return "frame term frequency is zero";
  if (docnos.back() != bounds.key_docno) return "frame key docno differs from its last entry";
  if (docnos.front() < bounds.docno_min) return "frames of one term overlap";
  return {};
}

void put_posting_frame(std::string& out, std::span<const uint32_t> docnos,
                       std::span<const uint32_t> frequencies) {
  KORVEL_ASSERT(docnos.size() == frequencies.size(), "a posting has a docno and a frequency");
  base::put_be32(out, static_cast<uint32_t>(docnos.size()));
  const size_t bytes = docnos.size() * POSTING_BYTES;
  extend_by(out, bytes, [&](char* to) {
    join_pairs(docnos.data(), frequencies.data(), docnos.size(), to);
    return bytes;
  });
}

}  // namespace korvel::storage
