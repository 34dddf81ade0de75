// The documents of one write call as bytes: a value of the local journal, and a batch of the
// bucket's write-ahead log. Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "index/stored_document.h"
#include "server/common/server_error.h"

namespace korvel::server {

// A document that is in no segment yet.
using TailDoc = index::IndexDocument;

// The two halves of a document's identity: the writer epoch under which it was accepted, and its
// number in its namespace.
inline uint64_t epoch_of(const TailDoc& doc) { return doc.identity.region_id; }
inline uint64_t seq_of(const TailDoc& doc) { return doc.identity.log_position; }

struct TailRecord {
  // The decoder refuses more than this, so the write path must not accept it.
  static constexpr uint32_t DOCS_MAX = 1 << 20;
  static constexpr uint32_t FIELDS_MAX = 1 << 16;
  static constexpr uint32_t DIMENSION_MAX = 1 << 16;
  static constexpr uint32_t STRING_BYTES_MAX = 64 << 20;

  std::string namespace_name;
  std::vector<TailDoc> docs;
};

std::string encode_tail_record(std::string_view namespace_name, std::span<const TailDoc> docs);

// Every document comes back with a clock stamp, zeros if it had none. Bytes behind the last
// document are not looked at.
Result<TailRecord> decode_tail_record(std::string_view bytes);

struct TailRecordSummary {
  uint32_t doc_count = 0;
  uint64_t seq_max = 0;
};

// Checks the record as decode_tail_record() does, but copies nothing.
Result<TailRecordSummary> summarize_tail_record(std::string_view bytes);

// Puts documents that were gathered from several records in order of identity, each identity once.
void order_by_identity(std::vector<TailDoc>& docs);

}  // namespace korvel::server
