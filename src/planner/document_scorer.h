// Scores the documents that a query found in one unit. The same scores as score::bm25, but the
// terms' statistics and postings are looked up once, and a document costs no allocation.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "index/score.h"
#include "index/unit_reader.h"

namespace korvel::planner {

class DocumentScorer {
 public:
  // The unit must outlive the scorer.
  static std::expected<DocumentScorer, index::IndexError> create(const index::UnitReader& unit,
                                                                 std::span<const std::string> terms,
                                                                 const index::PinnedStats& stats,
                                                                 const index::Bm25Params& params);

  // Documents must come in ascending order.
  std::expected<double, index::IndexError> score(uint32_t docno);

 private:
  DocumentScorer(const index::UnitReader& unit, const index::Bm25Params& params,
                 double average_length)
      : unit_(&unit), params_(params), average_length_(average_length) {}

  const index::UnitReader* unit_;
  index::Bm25Params params_;
  double average_length_;
  std::vector<double> idfs_;
  std::vector<std::unique_ptr<index::PostingsCursor>> cursors_;
  std::vector<uint32_t> tfs_;
};

}  // namespace korvel::planner
