// The leaves of query evaluation over a stored segment. They read a document only when they are
// sent to it, so that a common word or a structure costs no more than the documents that the rest
// of the query leaves over.
//
// A stream can't report a failed read: it ends and leaves the error with the segment's reader, see
// SegmentReader::stream_status(). Threads: one at a time. Lifetime: the reader must outlive them.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "algebra/window_stream.h"
#include "index/postings_cursor.h"
#include "peladb/db.h"
#include "storage/read/docno_scan.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {

// One window a position of the term. Over postings that the lane cache keeps, a stream holds next
// to nothing of its own.
class StoredPositionStream final : public algebra::WindowStream {
 public:
  StoredPositionStream(const SegmentReader& segment,
                       std::unique_ptr<index::PostingsCursor> postings, uint64_t document_frequency)
      : WindowStream(document_frequency), segment_(segment), postings_(std::move(postings)) {}

  uint64_t held_bytes() const override { return postings_->held_bytes(); }

 protected:
  uint32_t find_doc(uint32_t target) override;
  algebra::WindowList load_windows() override;

 private:
  const SegmentReader& segment_;
  const std::unique_ptr<index::PostingsCursor> postings_;
  std::vector<uint32_t> distinct_;  // of a document whose positions are no windows as they stand
};

// One window at the start of each instance of a structure kind.
class StoredStructureStream final : public algebra::WindowStream {
 public:
  StoredStructureStream(const SegmentReader& segment, uint16_t kind);

 protected:
  uint32_t find_doc(uint32_t target) override;
  algebra::WindowList load_windows() override;

 private:
  Result<uint32_t> find_instances(uint32_t target);

  const SegmentReader& segment_;
  const uint16_t kind_;
  peladb::Txn txn_;
  DocnoScan documents_;
  std::vector<index::StructureSpan> spans_;
  std::vector<uint32_t> starts_;  // of the current document
};

}  // namespace korvel::storage
