// The entries of one lane of a segment while it is written: an ordered list of key suffixes with
// their values. The stored key is the segment's prefix followed by the suffix; only the suffix and
// the value are hashed into the lane's root.
//
// A segment has millions of them, so they lie end to end in chunks of memory that are never copied,
// neither while the list grows nor when lists are joined.
#pragma once

#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "base/assert.h"

namespace korvel::storage {

// Points into the list that handed it out, until that list changes.
struct LaneEntry {
  std::string_view key_suffix;
  std::string_view value;
};

// Whoever fills the list adds the entries in ascending byte order of their suffixes, none twice.
//
// Threads: one at a time while it is filled; any number may read it afterwards.
class LaneEntries {
 public:
  class Iterator;

  LaneEntries() : chunks_(1) {}

  // Before the first entry: room for about so many, with `bytes` of suffixes and values together.
  void reserve(size_t entries, size_t bytes);

  void add(std::string_view key_suffix, std::string_view value) {
    buffer().append(key_suffix);
    end_key();
    buffer().append(value);
    end_value();
  }

  // An entry written in place: append the suffix to buffer(), call end_key(), append the value,
  // call end_value(). The buffer is another one after that.
  std::string& buffer() { return chunks_.back(); }
  void end_key() { key_end_ = buffer().size(); }
  void end_value() {
    const size_t end = buffer().size();
    KORVEL_DEBUG_ASSERT(key_end_ >= entry_start_ && end >= key_end_, "unfinished lane entry");
    KORVEL_ASSERT(end - entry_start_ <= UINT32_MAX, "lane entry of 4 GiB or more");
    spans_.push_back({.chunk = static_cast<uint32_t>(chunks_.size() - 1),
                      .start = static_cast<uint32_t>(entry_start_),
                      .key_bytes = static_cast<uint32_t>(key_end_ - entry_start_),
                      .value_bytes = static_cast<uint32_t>(end - key_end_)});
    byte_size_ += end - entry_start_;
    entry_start_ = end;
    if (end >= CHUNK_BYTES) [[unlikely]]
      begin_chunk();
  }

  // Puts the entries of a later piece behind these.
  void append(LaneEntries piece);
  static LaneEntries concatenate(std::vector<LaneEntries> pieces);

  size_t size() const { return spans_.size(); }
  bool empty() const { return spans_.empty(); }
  // Suffixes and values together.
  size_t byte_size() const { return byte_size_; }

  LaneEntry operator[](size_t index) const {
    const Span& span = spans_[index];
    const char* start = chunks_[span.chunk].data() + span.start;
    return {.key_suffix = {start, span.key_bytes},
            .value = {start + span.key_bytes, span.value_bytes}};
  }

  Iterator begin() const;
  Iterator end() const;

 private:
  // A chunk that has grown to this size gets no further entry, so all begin within it.
  static constexpr size_t CHUNK_BYTES = 1 << 20;
  // With room for the entry that fills it.
  static constexpr size_t CHUNK_CAPACITY = CHUNK_BYTES + CHUNK_BYTES / 16;

  struct Span {
    uint32_t chunk;
    uint32_t start;
    uint32_t key_bytes;
    uint32_t value_bytes;
  };

  void begin_chunk();

  std::vector<std::string> chunks_;  // the last one is being filled
  std::vector<Span> spans_;
  size_t entry_start_ = 0;  // in the last chunk, like the next
  size_t key_end_ = 0;
  size_t byte_size_ = 0;
};

class LaneEntries::Iterator {
 public:
  using iterator_category = std::input_iterator_tag;
  using value_type = LaneEntry;
  using difference_type = ptrdiff_t;
  using pointer = void;
  using reference = LaneEntry;

  Iterator(const LaneEntries* entries, size_t index) : entries_(entries), index_(index) {}

  LaneEntry operator*() const { return (*entries_)[index_]; }
  Iterator& operator++() {
    ++index_;
    return *this;
  }
  bool operator==(const Iterator&) const = default;

 private:
  const LaneEntries* entries_;
  size_t index_;
};

inline LaneEntries::Iterator LaneEntries::begin() const { return {this, 0}; }
inline LaneEntries::Iterator LaneEntries::end() const { return {this, size()}; }

}  // namespace korvel::storage
