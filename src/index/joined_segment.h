// Consecutive batches of documents, each indexed by itself, read as if they were one segment: what
// grows by a few documents at a time need not be indexed anew each time. The answers are those of a
// MemoryUnitReader over all of the documents.
//
// Threads: any number may read. What a run or a term needs is put together by the first who asks.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "index/index_segment.h"
#include "index/unit_reader.h"

namespace korvel::index {

// One batch with its index. It belongs to all joined segments that hold it.
struct SegmentRun {
  explicit SegmentRun(IndexSegment built) : segment(std::move(built)), reader(segment) {}
  SegmentRun(const SegmentRun&) = delete;
  SegmentRun& operator=(const SegmentRun&) = delete;

  const IndexSegment segment;
  const MemoryUnitReader reader;
};
using SharedRun = std::shared_ptr<const SegmentRun>;

// The terms of many runs in byte order, each once. Those who hold one and add a run now and then
// only pay for the new one.
class RunTerms {
 public:
  struct Term {
    uint64_t prefix;  // orders like the first bytes of the text, and settles most comparisons
    std::string_view text;

    friend auto operator<=>(const Term&, const Term&) = default;
  };
  struct Joined {
    std::vector<SharedRun> runs;
    std::vector<Term> terms;
  };

  std::shared_ptr<const Joined> of(std::span<const SharedRun> runs);

 private:
  std::mutex mutex_;  // not held while terms are joined
  std::shared_ptr<const Joined> latest_;
};

class JoinedSegment final : public UnitReader {
 public:
  // At least one run, their documents ascending by identity throughout. `terms` may be shared by
  // all who have their first runs in common.
  JoinedSegment(std::vector<SharedRun> runs, std::shared_ptr<RunTerms> terms);

  // The docno must be one of the segment's.
  const StoredDocument& document(uint32_t docno) const;
  std::optional<uint32_t> docno_of_identity(const DocVersionId& identity) const;

  uint32_t analyzer_version() const override { return runs_.front()->segment.analyzer_version; }
  uint32_t doc_count() const override { return static_cast<uint32_t>(lengths_.size()); }
  IndexSegmentStats stats() const override { return stats_; }
  DocumentLengths lengths() const override {
    return {.whole = lengths_, .shortest_section = shortest_sections_};
  }
  std::optional<DocVersionId> identity(uint32_t docno) const override;
  uint32_t doc_len(uint32_t docno) const override {
    return docno < doc_count() ? lengths_[docno] : 0;
  }
  uint32_t min_span_len(uint32_t docno) const override {
    return docno < doc_count() ? shortest_sections_[docno] : 0;
  }
  std::expected<uint64_t, IndexError> doc_freq(std::string_view term) const override {
    return postings(term).size();
  }
  std::expected<uint32_t, IndexError> freq(std::string_view term, uint32_t docno) const override;
  std::expected<std::vector<uint32_t>, IndexError> docnos(std::string_view term) const override;
  std::expected<std::unique_ptr<PostingsCursor>, IndexError> cursor(
      std::string_view term) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, IndexError> position_stream(
      std::string_view term) const override;
  std::expected<std::span<const uint32_t>, IndexError> positions(
      std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const override;
  std::expected<std::optional<std::vector<BoundBlock>>, IndexError> bound_blocks(
      std::string_view) const override {
    return std::nullopt;
  }
  std::expected<void, IndexError> visit_terms(
      std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const override;
  std::expected<std::span<const StructureSpan>, IndexError> spans_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const override;
  std::expected<std::span<const StructureSpan>, IndexError> sections_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError> structure_starts(
      uint16_t kind) const override;

  // Of all runs in one list, which lives as long as the segment.
  algebra::PostingList postings(std::string_view term) const;

 private:
  struct Place {
    const SegmentRun& run;
    uint32_t docno;  // in that run
  };
  Place locate(uint32_t docno) const;
  algebra::PostingListBuilder join_postings(std::string_view term) const;

  const std::vector<SharedRun> runs_;
  const std::shared_ptr<RunTerms> terms_;
  std::vector<uint32_t> begins_;  // the docno of each run's first document
  IndexSegmentStats stats_;
  std::vector<uint32_t> lengths_;
  std::vector<uint32_t> shortest_sections_;

  mutable std::mutex postings_mutex_;
  // Of the terms that were asked for and occur; an entry never changes.
  mutable std::map<std::string, algebra::PostingListBuilder, std::less<>> postings_;
};

}  // namespace korvel::index
