// The documents that go into a segment and come out of one, and what identifies them.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "index/hybrid_clock.h"

namespace korvel::index {

// Identifies one version of a document and orders the documents of a segment.
struct DocVersionId {
  uint64_t region_id = 0;     // the epoch: see "Words" in docs/architecture.md
  uint64_t log_position = 0;  // the seq

  friend auto operator<=>(const DocVersionId&, const DocVersionId&) = default;
};

// A document's fields: names, each once, in byte order, with their values as text. The document's
// external id stands under DOC_ID_FIELD.
class FieldMap {
 public:
  using value_type = std::pair<std::string, std::string>;
  using const_iterator = std::vector<value_type>::const_iterator;

  size_t size() const { return entries_.size(); }
  bool empty() const { return entries_.empty(); }
  const_iterator begin() const { return entries_.begin(); }
  const_iterator end() const { return entries_.end(); }

  // The value of `name`, or nullptr.
  const std::string* find(std::string_view name) const {
    const size_t at = lower_bound(name);
    return holds(at, name) ? &entries_[at].second : nullptr;
  }

  // Adds the field or replaces its value.
  void set(std::string_view name, std::string value) {
    const size_t at = lower_bound(name);
    if (holds(at, name)) {
      entries_[at].second = std::move(value);
    } else {
      entries_.emplace(entries_.begin() + static_cast<ptrdiff_t>(at), std::string(name),
                       std::move(value));
    }
  }

  friend bool operator==(const FieldMap&, const FieldMap&) = default;

 private:
  size_t lower_bound(std::string_view name) const {
    const auto at = std::lower_bound(
        entries_.begin(), entries_.end(), name,
        [](const value_type& entry, std::string_view key) { return entry.first < key; });
    return static_cast<size_t>(at - entries_.begin());
  }
  bool holds(size_t at, std::string_view name) const {
    return at < entries_.size() && entries_[at].first == name;
  }

  std::vector<value_type> entries_;
};

inline constexpr std::string_view DOC_ID_FIELD = "doc_id";

// What the write path hands to the segment builder.
struct IndexDocument {
  std::optional<HlcTimestamp> hlc;
  std::string text;
  std::vector<float> vector;  // indexed elsewhere
  DocVersionId identity;
  FieldMap fields;
};

// A segment's record of one document. `length` is its number of tokens.
struct StoredDocument {
  std::optional<HlcTimestamp> hlc;
  std::string text;
  DocVersionId identity;
  FieldMap fields;
  uint32_t length = 0;

  friend bool operator==(const StoredDocument&, const StoredDocument&) = default;
};

}  // namespace korvel::index
