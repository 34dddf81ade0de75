// The answer to a query: its hits as a client gets them, and the receipt of what was searched.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "coordinator/unit_outcome.h"
#include "index/stored_document.h"
#include "server/common/commit_mode.h"

namespace korvel::server {

// Bytes of the passage's text; the end is not included.
struct HighlightSpan {
  uint32_t byte_start = 0;
  uint32_t byte_end = 0;

  friend bool operator==(const HighlightSpan&, const HighlightSpan&) = default;
};

struct Passage {
  std::vector<std::string> heading_path{};  // outermost first
  std::string text{};
  std::vector<HighlightSpan> highlights{};
  double score = 0;
  uint32_t ordinal = 0;     // of its section among the document's structures
  uint32_t span_start = 0;  // token positions, both included
  uint32_t span_end = 0;

  friend bool operator==(const Passage&, const Passage&) = default;
};

struct MaterializedHit {
  std::string doc_id{};
  std::vector<Passage> passages{};  // best first
  index::DocVersionId identity{};
  double score = 0;
  index::FieldMap fields{};

  friend bool operator==(const MaterializedHit&, const MaterializedHit&) = default;
};

struct UnitExplain {
  std::string segment;
  std::string outcome;
  uint64_t duration_us = 0;
  uint64_t frames_read = 0;
  uint64_t frames_skipped = 0;
};

struct Explain {
  using Figures = std::vector<std::pair<std::string, uint64_t>>;

  std::vector<UnitExplain> units{};
  Figures phase_us{};
  Figures cache_hits{};
  uint64_t object_bytes = 0;
  uint32_t object_gets = 0;
};

struct Receipt {
  // Units, the tail among them: total = searched + skipped + dropped.
  uint32_t segments_total = 0;
  uint32_t segments_searched = 0;
  uint32_t segments_skipped_bloom = 0;
  uint32_t segments_dropped = 0;
  uint32_t hits_unmaterialized = 0;
  uint64_t candidates_examined = 0;
  uint64_t frames_read = 0;
  uint64_t frames_skipped = 0;
  double omitted_bound = coordinator::NOTHING_OMITTED;
  bool served_from_cache = false;
  CommitMode commit_mode = CommitMode::Memory;
  std::optional<Explain> explain{};

  // What the units that answered have done.
  void enter_work(const coordinator::MergedHits& merged) {
    segments_searched = merged.units_searched;
    segments_skipped_bloom = merged.units_skipped_bloom;
    candidates_examined = merged.scored;
    frames_read = merged.frames_read;
    frames_skipped = merged.frames_skipped;
    omitted_bound = merged.omitted_bound;
  }

  // Nothing is missing from the answer that a later run might have.
  bool is_complete() const { return segments_dropped == 0 && hits_unmaterialized == 0; }
};

struct QueryOutcome {
  std::vector<MaterializedHit> hits{};  // best first
  std::vector<std::string> analyzed_terms{};
  Receipt receipt{};
};

}  // namespace korvel::server
