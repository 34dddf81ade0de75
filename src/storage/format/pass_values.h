// The records of s_pass that queries load once a segment instead of walking its base lanes:
// metadata of the documents, lengths of their sections, and the bounds of every term's posting
// blocks. All of it can be derived from the base lanes again.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "index/hybrid_clock.h"
#include "index/stored_document.h"
#include "index/structure_index.h"
#include "index/unit_reader.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// The small fields of all documents of a segment, one array a field, in docno order.
class DocMetas {
 public:
  void reserve(size_t documents);
  void append(const index::DocVersionId& identity, uint32_t length,
              const std::optional<index::HlcTimestamp>& hlc);

  size_t size() const { return identities_.size(); }
  std::span<const index::DocVersionId> identities() const { return identities_; }
  std::span<const uint32_t> lengths() const { return lengths_; }
  // When the document was written; none in segments of format version 1.
  std::optional<index::HlcTimestamp> hlc(uint32_t docno) const {
    return stamped_[docno] != 0 ? std::optional(stamps_[docno]) : std::nullopt;
  }

  std::vector<uint32_t> take_lengths() && { return std::move(lengths_); }

  bool operator==(const DocMetas&) const = default;

 private:
  friend Result<DocMetas> decode_doc_metas(std::string_view value, const DecodeLimits& limits);

  std::vector<index::DocVersionId> identities_;
  std::vector<uint32_t> lengths_;
  std::vector<index::HlcTimestamp> stamps_;
  std::vector<uint8_t> stamped_;
};

void put_doc_metas(std::string& out, const DocMetas& metas);
Result<DocMetas> decode_doc_metas(std::string_view value, const DecodeLimits& limits = {});

// Number and summed length of the sections of all documents.
void put_region_totals(std::string& out, const index::SectionStats& totals);
Result<index::SectionStats> decode_region_totals(std::string_view value);

// The length of each document's shortest section, 0 when it has none.
void put_min_regions(std::string& out, std::span<const uint32_t> min_regions);
Result<std::vector<uint32_t>> decode_min_regions(std::string_view value,
                                                 const DecodeLimits& limits = {});

// Of one term.
void put_bound_blocks(std::string& out, std::span<const index::BoundBlock> blocks);
Result<std::vector<index::BoundBlock>> decode_bound_blocks(std::string_view value,
                                                           const DecodeLimits& limits = {});

}  // namespace korvel::storage
