// The entries of one lane of a segment while it is written: an ordered list of key suffixes with
// their values. The stored key is the segment's prefix followed by the suffix; only the suffix and
// the value are hashed into the lane's root.
//
// A segment has millions of them, so they lie end to end in one buffer.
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

  void reserve(size_t entries, size_t bytes) {
    spans_.reserve(entries);
    bytes_.reserve(bytes);
  }

  void add(std::string_view key_suffix, std::string_view value) {
    bytes_.append(key_suffix);
    end_key();
    bytes_.append(value);
    end_value();
  }

  // An entry written in place: append the suffix to buffer(), call end_key(), append the value,
  // call end_value().
  std::string& buffer() { return bytes_; }
  void end_key() { key_end_ = bytes_.size(); }
  void end_value() {
    const uint64_t start = bytes_end();
    KORVEL_DEBUG_ASSERT(key_end_ >= start && bytes_.size() >= key_end_, "unfinished lane entry");
    KORVEL_ASSERT(bytes_.size() - start <= UINT32_MAX, "lane entry of 4 GiB or more");
    spans_.push_back({.start = start,
                      .key_bytes = static_cast<uint32_t>(key_end_ - start),
                      .value_bytes = static_cast<uint32_t>(bytes_.size() - key_end_)});
  }

  // Puts the entries of a later piece behind these.
  void append(const LaneEntries& piece);

  // The entries of all pieces in their order. Copies them on the fork-join pool.
  static LaneEntries concatenate(const std::vector<LaneEntries>& pieces);

  size_t size() const { return spans_.size(); }
  bool empty() const { return spans_.empty(); }
  // Suffixes and values together.
  size_t byte_size() const { return bytes_.size(); }

  LaneEntry operator[](size_t index) const {
    const Span& span = spans_[index];
    const char* start = bytes_.data() + span.start;
    return {.key_suffix = {start, span.key_bytes},
            .value = {start + span.key_bytes, span.value_bytes}};
  }

  Iterator begin() const;
  Iterator end() const;

 private:
  struct Span {
    uint64_t start;
    uint32_t key_bytes;
    uint32_t value_bytes;
  };

  uint64_t bytes_end() const {
    return spans_.empty()
               ? 0
               : spans_.back().start + spans_.back().key_bytes + spans_.back().value_bytes;
  }

  std::string bytes_;
  std::vector<Span> spans_;
  uint64_t key_end_ = 0;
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
