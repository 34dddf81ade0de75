/*
 * Converts between stored posting frames, a count followed by eight bytes a posting, and two
 * parallel arrays of docnos and frequencies. Appending adds behind what is already gathered, so
 * one object can take several frames before it is cleared.
 */
#include "storage/posting_frame.h"

#include "base/assert.h"
#include "base/bytes.h"
#include "storage/value_reader.h"
#include "storage/value_writer.h"
#include "storage/word_arrays.h"

namespace korvel::storage {

constexpr size_t POSTING_BYTES = 8;

Status PostingFrame::append(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, "t_post/frame");
  const auto count = reader.read_count("frame postings", limits.max_elements, POSTING_BYTES);
  // The bytes left must be just what the count asks for: 3 postings need 24. On failure the
  // earlier frames are dropped too, so no partly filled list remains.
  if (!count || reader.remaining() != *count * POSTING_BYTES) {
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
