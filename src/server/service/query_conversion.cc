/*
 * Translates query requests into QueryParams and query outcomes into response messages, field by
 * field. Requests of both kinds pass through one template for the shared part, and each overload
 * then adds what is its own. On the way out, outcomes and hits are taken by value so that their
 * strings can be moved into the message instead of copied. Optional parts of a receipt are written
 * only when there is something to tell.
 */
#include "server/service/query_conversion.h"

#include <utility>

#include "proto/codec/message_codec.h"

namespace korvel::server::service {
namespace {

// These two are compared by equality, so any other number falls to the opposite side: not Lucene,
// and not BM25.
constexpr int32_t DIALECT_LUCENE = 2;
constexpr int32_t SCORE_MODE_BM25 = 1;

// Only 2, 3 and 4 select something special; 0, 1 and unknown numbers all mean Any.
coordinator::SelectionKind to_selection(int32_t wire) {
  switch (wire) {
    case 2:
      return coordinator::SelectionKind::Phrase;
    case 3:
      return coordinator::SelectionKind::SameSection;
    case 4:
      return coordinator::SelectionKind::SameSentence;
    default:
      return coordinator::SelectionKind::Any;
  }
}

IdOrder to_id_order(v1::IdOrder wire) {
  switch (wire) {
    case v1::ID_ORDER_SCORE_DESC:
      return IdOrder::ScoreDescending;
    case v1::ID_ORDER_DOCNO_ASC:
      return IdOrder::DocnoAscending;
    default:
      return IdOrder::Unspecified;
  }
}

// A QueryRequest is both `scope` and `text`; a MultiQuery has them in two messages.
template <typename Scope, typename Text>
QueryParams text_query(const Scope& scope, const Text& text, base::RequestBudget& budget) {
  // The params keep a pointer to the budget, so the budget must outlive them and all their copies.
  // An unset score_mode reads as 0, which differs from SCORE_MODE_BM25, so pff is on unless the
  // client sends exactly 1. k is taken over raw, zero included.
  QueryParams params{.namespace_name = scope.namespace_(),
                     .terms = {text.terms().begin(), text.terms().end()},
                     .query = text.query(),
                     .lucene = text.dialect() == DIALECT_LUCENE,
                     .k = scope.k(),
                     .pff = text.score_mode() != SCORE_MODE_BM25,
                     .selection = to_selection(text.selection()),
                     .omit_fields = scope.omit_fields(),
                     .budget = &budget};
  for (const v1::FieldFilter& filter : scope.filters())
    params.filters.push_back({filter.field(), filter.value()});
  for (const v1::RangeFilter& range : scope.ranges()) {
    params.ranges.push_back({range.field(), range.lower(), range.upper(), range.lower_inclusive(),
                             range.upper_inclusive()});
  }
  return params;
}

// The passage is not const because its headings and text are moved out; it must not be read
// afterwards.
void fill_passage(Passage& passage, v1::Passage& wire) {
  wire.set_ordinal(passage.ordinal);
  wire.set_span_start(passage.span_start);
  wire.set_span_end(passage.span_end);
  for (std::string& heading : passage.heading_path) wire.add_heading_path(std::move(heading));
  wire.set_score(proto::unsigned_zero(passage.score));
  wire.set_text(std::move(passage.text));
  for (const HighlightSpan& span : passage.highlights) {
    v1::HighlightSpan& highlight = *wire.add_highlights();
    highlight.set_byte_start(span.byte_start);
    highlight.set_byte_end(span.byte_end);
  }
}

void fill_explain(const Explain& explain, v1::ExplainReceipt& wire) {
  for (const UnitExplain& unit : explain.units) {
    v1::SegmentExplain& segment = *wire.add_segments();
    segment.set_segment(unit.segment);
    segment.set_outcome(unit.outcome);
    segment.set_duration_us(unit.duration_us);
    segment.set_frames_read(static_cast<uint32_t>(unit.frames_read));
    segment.set_frames_skipped(static_cast<uint32_t>(unit.frames_skipped));
  }
  // Indexing a protobuf map creates the entry, so each phase that was recorded appears even with a
  // value of zero.
  for (const auto& [phase, microseconds] : explain.phase_us)
    (*wire.mutable_phase_us())[phase] = microseconds;
  for (const auto& [cache, hits] : explain.cache_hits)
    (*wire.mutable_cache_hits())[cache] = static_cast<uint32_t>(hits);
  wire.set_object_bytes(explain.object_bytes);
  wire.set_object_gets(explain.object_gets);
}

}  // namespace

QueryParams to_query_params(const v1::QueryRequest& request, base::RequestBudget& budget) {
  // The request serves as both scope and text here, as it has the fields of each.
  QueryParams params = text_query(request, request, budget);
  params.vector.assign(request.vector().begin(), request.vector().end());
  params.fusion = request.fusion();
  params.sparse = request.sparse();
  params.rerank_depth = request.rerank_depth();
  params.id_order = to_id_order(request.id_order());
  params.explain = request.explain();
  return params;
}

QueryParams to_query_params(const v1::MultiQueryRequest& request, const v1::QueryVariant& variant,
                            base::RequestBudget& budget) {
  // Only the shared part is filled: vector, fusion, sparse, rerank depth, id order and explain
  // keep the defaults of QueryParams for a variant.
  QueryParams params = text_query(request, variant, budget);
  // The default for k is settled here for a variant. A single query keeps its k as sent, since
  // zero has a meaning of its own for an ids-only stream: no bound.
  params.k = effective_k(params.k);
  return params;
}

// The names differ on the two sides: region_id travels as epoch and log_position as position.
void fill_version(const index::DocVersionId& version, v1::DocVersionId& wire) {
  wire.set_epoch(version.region_id);
  wire.set_position(version.log_position);
}

void fill_hit(MaterializedHit hit, v1::Hit& wire) {
  fill_version(hit.identity, *wire.mutable_doc_version());
  wire.set_doc_id(std::move(hit.doc_id));
  wire.set_score(proto::unsigned_zero(hit.score));
  for (Passage& passage : hit.passages) fill_passage(passage, *wire.add_passages());
  // Names and values are copied, since the loop binds them as const; the other strings of the hit
  // are moved.
  for (const auto& [name, value] : hit.fields) (*wire.mutable_fields())[name] = value;
}

// Expects the order that a run has settled on. Unspecified would go out as docno order.
v1::IdOrder to_wire_order(IdOrder order) {
  return order == IdOrder::ScoreDescending ? v1::ID_ORDER_SCORE_DESC : v1::ID_ORDER_DOCNO_ASC;
}

v1::Receipt to_wire_receipt(const Receipt& receipt) {
  v1::Receipt wire;
  wire.set_segments_total(receipt.segments_total);
  wire.set_segments_searched(receipt.segments_searched);
  wire.set_segments_skipped_bloom(receipt.segments_skipped_bloom);
  wire.set_segments_dropped(receipt.segments_dropped);
  // The field stays unset when nothing was left out, so the NOTHING_OMITTED marker never reaches a
  // client as if it were a score.
  if (receipt.omitted_bound != coordinator::NOTHING_OMITTED)
    wire.set_omitted_bound(proto::unsigned_zero(receipt.omitted_bound));
  wire.set_candidates_examined(receipt.candidates_examined);
  wire.set_frames_read(receipt.frames_read);
  wire.set_frames_skipped(receipt.frames_skipped);
  wire.set_served_from_cache(receipt.served_from_cache);
  wire.set_commit_mode(commit_mode_tag(receipt.commit_mode));
  wire.set_hits_unmaterialized(receipt.hits_unmaterialized);
  // mutable_explain() would create an empty message, so it is called only when the run has
  // recorded one.
  if (receipt.explain) fill_explain(*receipt.explain, *wire.mutable_explain());
  return wire;
}

v1::QueryResponse to_query_response(QueryOutcome outcome) {
  v1::QueryResponse response;
  // Each hit is moved out of the outcome. The receipt and the analyzed terms are separate members
  // and are still whole when the next lines read them.
  for (MaterializedHit& hit : outcome.hits) fill_hit(std::move(hit), *response.add_hits());
  *response.mutable_receipt() = to_wire_receipt(outcome.receipt);
  for (std::string& term : outcome.analyzed_terms) response.add_analyzed_terms(std::move(term));
  return response;
}

}  // namespace korvel::server::service
