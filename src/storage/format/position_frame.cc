/*
 * Converts between the stored position lists of a term's postings and flat arrays: all positions
 * in a row, and offsets that say where each posting's begin. A stored value is a run of big-endian
 * 32-bit words: the number of postings, then for each its position count and its positions. Both
 * directions copy short lists in blocks of fixed size that may run past the list's end, so the
 * buffers written to have spare words there. PositionFrame keeps its buffers between calls to
 * decode().
 */
#include "storage/format/position_frame.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"
#include "storage/format/word_arrays.h"

namespace korvel::storage {
namespace {

// Most postings have few positions: they are copied this many words at once, whatever their number,
// and buffers are longer by that.
constexpr size_t WORDS_AT_ONCE = 4;

// Touches four words even for a count of 0, so both sides need that much room. The surplus written
// is overwritten by the next list or lies behind the end that counts.
void copy_words(const uint32_t* from, size_t count, char* to) {
  std::memcpy(to, from, WORDS_AT_ONCE * sizeof(uint32_t));
  if (count > WORDS_AT_ONCE) [[unlikely]]
    std::memcpy(to, from, count * sizeof(uint32_t));
}

}  // namespace

// The whole value is brought into the machine's byte order first. What remains is to follow the
// counts, each of which tells where the next one stands.
Status PositionFrame::decode(std::string_view value, const DecodeLimits& limits) {
  // Emptied before anything can fail, so that a failed decode() does not leave the previous
  // value's postings visible.
  offsets_.clear();
  position_count_ = 0;

  ValueReader reader(value, "t_pos");
  KORVEL_TRY(postings, reader.read_count("position lanes", limits.max_elements, sizeof(uint32_t)));
  // Rounds down; one to three odd bytes at the end are caught by the final comparison in bytes.
  const size_t word_count = reader.remaining() / sizeof(uint32_t);
  // The buffers grow but never shrink, so what lies behind position_count_ may be left over from
  // an earlier value.
  if (words_.size() < word_count + WORDS_AT_ONCE) {
    words_.resize(word_count + WORDS_AT_ONCE);
    positions_.resize(word_count + WORDS_AT_ONCE);
  }
  swap_words(reader.rest().data(), word_count, words_.data());

  const auto fail = [&](std::unexpected<StorageError> error) {
    offsets_.clear();
    return error;
  };
  // One more than the postings, so that each list ends where the next begins. Widened first, as
  // adding 1 in 32 bits could wrap to 0.
  offsets_.resize(size_t{postings} + 1);
  size_t at = 0;
  size_t copied = 0;
  // For three postings and the words 2 7 9 0 1 5, the positions become 7 9 5 and the offsets 0 2 2
  // 3.
  for (size_t posting = 0; posting < postings; ++posting) {
    if (at == word_count) return fail(reader.truncated());
    const uint32_t count = words_[at++];
    if (count > limits.max_elements)
      return fail(reader.over_limit("positions", limits.max_elements, count));
    if (count > word_count - at) return fail(reader.truncated());
    offsets_[posting] = static_cast<uint32_t>(copied);
    copy_words(&words_[at], count, reinterpret_cast<char*>(&positions_[copied]));
    at += count;
    copied += count;
  }
  if (at * sizeof(uint32_t) != reader.remaining()) return fail(reader.malformed("trailing bytes"));
  offsets_[postings] = static_cast<uint32_t>(copied);
  position_count_ = copied;
  return {};
}

void put_position_frame(std::string& out, std::span<const uint32_t> offsets,
                        std::span<const uint32_t> positions) {
  // Offsets must hold at least one entry, or this wraps. The first need not be 0: the size below
  // uses the difference between last and first.
  const size_t postings = offsets.size() - 1;
  const size_t words = 1 + postings + (offsets.back() - offsets.front());
  extend_by(out, (words + WORDS_AT_ONCE) * sizeof(uint32_t), [&](char* const begin) {
    // In the machine's byte order first, like decode().
    char* to = begin;
    const auto put_word = [&](size_t word) {
      const auto narrow = static_cast<uint32_t>(word);
      std::memcpy(to, &narrow, sizeof(narrow));
      to += sizeof(narrow);
    };
    put_word(postings);
    for (size_t posting = 0; posting < postings; ++posting) {
      const size_t first = offsets[posting];
      const size_t count = offsets[posting + 1] - first;
      put_word(count);
      // The caller's positions have no spare words, so the four-word copy is used only where four
      // can be read. Near the end the exact number is copied.
      if (first + WORDS_AT_ONCE <= positions.size()) {
        copy_words(&positions[first], count, to);
      } else if (count != 0) {
        std::memcpy(to, &positions[first], count * sizeof(uint32_t));
      }
      to += count * sizeof(uint32_t);
    }
    // Converts in place, and just the words that count; offsets 0 2 2 3 give 7 words, so 28 of the
    // 44 bytes requested are reported as used.
    swap_words(begin, words, begin);
    return words * sizeof(uint32_t);
  });
}

}  // namespace korvel::storage
