// Which documents of a segment carry which field value. Equality filters of queries are answered
// from it. The field "doc_id" is left out: primary keys have a map of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "index/stored_document.h"
#include "storage/database/storage_db.h"
#include "storage/format/docno_bitmap.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// Collects the field values of a segment that is being written.
//
// Most pairs of field and value have one document, so there is no set for each of them: postings
// are logged in the order they come and sorted out when the lane is written.
//
// Threads: one at a time while documents are added; any number may read afterwards.
class FieldBitmaps {
 public:
  // Documents come in ascending order, each once.
  void add_document(uint32_t docno, const index::FieldMap& fields);

  size_t size() const { return pairs_.size(); }
  size_t memory_bytes() const {
    return keys_.size() + pairs_.size() * sizeof(Pair) + postings_.size() * sizeof(Posting) +
           table_.size() * sizeof(uint32_t);
  }

  // Calls `visit` with the key suffix (field ‖ 00 ‖ value) and the ascending docnos of every pair,
  // in byte order. Refuses field names that hold a zero byte, as their keys would be ambiguous.
  Status visit(
      base::FunctionRef<void(std::string_view key_suffix, std::span<const uint32_t> docnos)> visit)
      const;

 private:
  struct Pair {
    uint64_t hash;
    uint64_t key_begin;  // in keys_
    uint32_t key_bytes;
    uint32_t field_bytes;
    uint32_t doc_count;
  };
  struct Posting {
    uint32_t pair;
    uint32_t docno;
  };

  std::string_view key_of(const Pair& pair) const {
    return std::string_view(keys_).substr(pair.key_begin, pair.key_bytes);
  }
  std::string_view field_of(const Pair& pair) const {
    return std::string_view(keys_).substr(pair.key_begin, pair.field_bytes);
  }
  uint32_t find_or_add(std::string_view field, std::string_view value);
  void grow_table();
  std::vector<uint32_t> pairs_in_key_order() const;

  std::string keys_;
  std::vector<Pair> pairs_;
  std::vector<Posting> postings_;
  std::vector<uint32_t> table_;  // open addressing: pair + 1, or 0
  bool zero_byte_in_name_ = false;
};

// None: no document of the segment has that value.
Result<std::optional<Roaring>> read_field_bitmap(const StorageDb& db, const SegmentRef& segment,
                                                 std::string_view field, std::string_view value);

}  // namespace korvel::storage
