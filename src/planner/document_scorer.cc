/*
 * Computes BM25 scores from state that is set up once for all documents. Entry i of idfs_,
 * cursors_ and tfs_ belongs to term i, so score() fills tfs_ from the cursors and sums over the
 * parallel arrays.
 */
#include "planner/document_scorer.h"

#include <utility>

#include "base/result.h"

namespace korvel::planner {

using index::IndexError;

std::expected<DocumentScorer, IndexError> DocumentScorer::create(const index::UnitReader& unit,
                                                                 std::span<const std::string> terms,
                                                                 const index::PinnedStats& stats,
                                                                 const index::Bm25Params& params) {
  DocumentScorer scorer(unit, params, index::score::average_length(stats.avg_doc_len));
  KORVEL_TRY_ASSIGN(scorer.idfs_, index::score::resolve_idfs(terms, stats));
  for (const std::string& term : terms) {
    KORVEL_TRY(cursor, unit.cursor(term));
    scorer.cursors_.push_back(std::move(cursor));
  }
  // Sized once, so that score() only overwrites entries. A failed read leaves some of them from an
  // earlier document, which does no harm because the next call starts again from the first.
  scorer.tfs_.resize(terms.size());
  return scorer;
}

std::expected<double, IndexError> DocumentScorer::score(uint32_t docno) {
  for (size_t i = 0; i < cursors_.size(); ++i) {
    KORVEL_TRY_ASSIGN(tfs_[i], cursors_[i]->freq_at(docno));
  }
  const double norm = index::score::length_norm(unit_->doc_len(docno), average_length_, params_);
  return index::score::bm25_sum(tfs_, idfs_, norm, params_);
}

}  // namespace korvel::planner
