/*
 * Translates unit queries and pinned statistics to and from their wire messages. encode_plan() and
 * decode_plan() are built from helpers for the parts of a plan, mostly in pairs that must change
 * together. Decoding checks kinds, the query tree's digest, proximity distances and the schema,
 * and answers bad input with an invalid request. Schemas compiled on the way are kept in the
 * SchemaCache that the caller passes in.
 */
#include "server/fanout/wire_plan.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/result.h"
#include "canonical/canonical_value.h"
#include "server/query/parsed_query.h"

namespace korvel::server::wire {
namespace {

using coordinator::ScoreMode;
using coordinator::Selection;
using coordinator::SelectionKind;
using coordinator::UnitQuery;
using internal::v1::WirePff;

// Scoring compares each occurrence of a term with all others within the largest distance. Without a
// bound that is quadratic in the length of a section. Nodes send 40.
constexpr uint32_t PROXIMITY_DISTANCE_MAX = 1024;

// Zero is left for a sender that has set nothing.
uint32_t wire_number(auto kind) { return static_cast<uint32_t>(kind) + 1; }

// Undoes wire_number(). With a last kind of value 2, the numbers 1 to 3 are accepted and become 0
// to 2, while 0 and 4 are refused. This needs kinds numbered from zero without gaps and `last` to
// be the highest, so callers must name a kind that is added at the end.
template <typename Kind>
Result<Kind> kind_of(uint32_t number, Kind last, std::string_view what) {
  if (number == 0 || number > wire_number(last)) {
    // The cast shows large numbers as signed, 4294967295 as -1.
    return invalid_request(fmt::format("unknown wire {} {}", what, static_cast<int32_t>(number)));
  }
  return static_cast<Kind>(number - 1);
}

std::expected<void, canonical::CanonicalError> encode_tree(const dsl::QueryNode& tree,
                                                           WirePlan& message) {
  KORVEL_TRY_ASSIGN(*message.mutable_dsl_canonical(), canonical::encode(tree.to_canonical()));
  KORVEL_TRY(digest, tree.digest());
  message.set_dsl_digest(std::string(digest.view()));
  return {};
}

Result<dsl::QueryNode> decode_tree(const WirePlan& message) {
  const auto value = canonical::decode(message.dsl_canonical());
  if (!value) return invalid_request("wire DSL canonical bytes: " + value.error().message());
  auto tree = dsl::QueryNode::from_canonical(*value);
  if (!tree) return invalid_request("wire DSL decode: " + tree.error().message());
  // The digest is computed anew from the rebuilt tree, not from the bytes, so a node that reads
  // the same bytes as another tree refuses the query instead of answering a different one. A
  // digest that can't be computed is refused too.
  if (const auto digest = tree->digest(); !digest || digest->view() != message.dsl_digest()) {
    return invalid_request("wire DSL digest does not match the decoded tree");
  }
  return *std::move(tree);
}

void encode_pff(const index::PffParams& pff, WirePff& message) {
  message.set_k1(pff.bm25.k1);
  message.set_b(pff.bm25.b);
  message.set_ffbase(pff.ffbase);
  message.set_immediate(pff.immediate);
  message.set_close(pff.close);
  message.set_near(pff.near);
  message.set_w_immediate(pff.w_immediate);
  message.set_w_close(pff.w_close);
  message.set_w_near(pff.w_near);
  message.set_w_sentence(pff.w_sentence);
  message.set_w_title(pff.w_title);
  message.set_maxdf(pff.maxdf);
}

Result<index::PffParams> decode_pff(const WirePff& message) {
  // The largest of the three decides: 5, 10 and 2000 are refused, while exactly 1024 passes.
  const uint32_t distance = std::max({message.immediate(), message.close(), message.near()});
  if (distance > PROXIMITY_DISTANCE_MAX) {
    return invalid_request(
        fmt::format("wire proximity distance {} exceeds {}", distance, PROXIMITY_DISTANCE_MAX));
  }
  return index::PffParams{.bm25 = {.k1 = message.k1(), .b = message.b()},
                          .ffbase = message.ffbase(),
                          .w_immediate = message.w_immediate(),
                          .w_close = message.w_close(),
                          .w_near = message.w_near(),
                          .w_sentence = message.w_sentence(),
                          .w_title = message.w_title(),
                          .maxdf = message.maxdf(),
                          .immediate = message.immediate(),
                          .close = message.close(),
                          .near = message.near()};
}

Result<Selection> decode_selection(const internal::v1::WireSelection& message) {
  KORVEL_TRY(kind, kind_of(message.kind(), SelectionKind::SameSentence, "selection kind"));
  // Terms that come with Any are dropped.
  if (kind == SelectionKind::Any) return Selection();
  return Selection{.kind = kind, .terms = {message.terms().begin(), message.terms().end()}};
}

// The ranges come separately because plan.ranges holds them compiled; the receiver compiles the
// raw ones again.
void encode_filters(const UnitQuery& plan, std::span<const RangeFilter> ranges, WirePlan& message) {
  for (const auto& [field, value] : plan.filters) {
    auto& filter = *message.add_filters();
    filter.set_field(field);
    filter.set_value(value);
  }
  for (const RangeFilter& given : ranges) {
    auto& range = *message.add_ranges();
    range.set_field(given.field);
    range.set_lower(given.lower);
    range.set_upper(given.upper);
    range.set_lower_inclusive(given.lower_inclusive);
    range.set_upper_inclusive(given.upper_inclusive);
  }
  if (plan.schema != nullptr) message.set_schema_descriptor(plan.schema->descriptor);
}

Status decode_filters(const WirePlan& message, SchemaCache& schemas, UnitQuery& plan) {
  // The schema comes first, since the ranges are compiled against it. It is null when the message
  // has no descriptor.
  KORVEL_TRY_ASSIGN(plan.schema, schemas.compiled(message.schema_descriptor()));
  std::vector<RangeFilter> ranges;
  for (const auto& range : message.ranges()) {
    ranges.push_back({range.field(), range.lower(), range.upper(), range.lower_inclusive(),
                      range.upper_inclusive()});
  }
  KORVEL_TRY_ASSIGN(plan.ranges, run::compile_range_filter(ranges, plan.schema.get()));
  for (const auto& filter : message.filters())
    plan.filters.push_back({filter.field(), filter.value()});
  return {};
}

void encode_channel_legs(const UnitQuery& plan, WirePlan& message) {
  message.mutable_vector()->Assign(plan.vector.begin(), plan.vector.end());
  // Clamped before narrowing: 4294967296 would otherwise arrive as 0.
  message.set_nprobe(static_cast<uint32_t>(std::min<uint64_t>(plan.nprobe, UINT32_MAX)));
  message.set_sparse(plan.sparse);
  if (plan.sparse_terms == nullptr) return;
  for (const auto& [term, weight] : *plan.sparse_terms) {
    message.add_sparse_terms(term);
    message.add_sparse_weights(weight);
  }
}

void decode_channel_legs(const WirePlan& message, UnitQuery& plan) {
  plan.vector.assign(message.vector().begin(), message.vector().end());
  plan.nprobe = message.nprobe();
  plan.sparse = message.sparse();
  // A list that was sent empty looks like one that wasn't sent, and both leave the pointer null.
  if (message.sparse_terms().empty()) return;
  auto weighted = std::make_shared<std::vector<index::SparseTerm>>();
  // Stops at the shorter list, so three terms with two weights give two pairs and no index runs
  // past the end.
  for (int i = 0; i < std::min(message.sparse_terms_size(), message.sparse_weights_size()); ++i) {
    weighted->push_back({message.sparse_terms(i), message.sparse_weights(i)});
  }
  plan.sparse_terms = std::move(weighted);
}

}  // namespace

Result<std::shared_ptr<const schema::Schema>> SchemaCache::compiled(const std::string& descriptor) {
  if (descriptor.empty()) return nullptr;
  std::unique_lock lock(mutex_);
  // The shared pointer is copied under the lock, so the schema stays alive if another thread
  // evicts its entry.
  if (const auto* kept = schemas_.find(descriptor)) return *kept;
  // Compiling runs unlocked so that other callers needn't wait for it. Two threads may compile the
  // same descriptor; each returns its own result.
  lock.unlock();
  auto compiled = schema::Schema::from_stored_descriptor(descriptor);
  if (!compiled) return invalid_request("wire schema: " + compiled.error().message());
  auto shared = std::make_shared<const schema::Schema>(*std::move(compiled));
  lock.lock();
  // Reached only after a successful compile, so a bad descriptor is compiled again each time. An
  // entry weighs its descriptor's length, and `shared` keeps this schema alive for the caller even
  // if shrinking drops it.
  schemas_.insert(descriptor, shared, descriptor.size());
  schemas_.shrink_to(DESCRIPTOR_BYTES_MAX);
  return shared;
}

Result<WirePlan> encode_plan(const UnitQuery& plan, std::span<const RangeFilter> ranges) {
  WirePlan message;
  if (plan.query) {
    // A failure is internal here, since the tree doesn't come from a peer's message.
    if (const auto encoded = encode_tree(*plan.query, message); !encoded) {
      return internal_failure("canonical encode of a parsed query: " + encoded.error().message());
    }
  }
  for (const std::string& term : plan.terms) message.add_terms(term);
  if (plan.selection) {
    message.mutable_selection()->set_kind(wire_number(plan.selection->kind));
    for (const std::string& term : plan.selection->terms)
      message.mutable_selection()->add_terms(term);
  }
  message.set_mode(wire_number(plan.score_mode));
  message.set_k(plan.k);
  encode_pff(plan.pff, *message.mutable_pff());
  encode_filters(plan, ranges, message);
  encode_channel_legs(plan, message);
  return message;
}

Result<UnitQuery> decode_plan(const WirePlan& message, SchemaCache& schemas) {
  UnitQuery plan{.terms = {message.terms().begin(), message.terms().end()}, .k = message.k()};
  // No bytes mean a plan without a query tree, as encode_plan() writes them only if there is one.
  if (!message.dsl_canonical().empty()) {
    KORVEL_TRY_ASSIGN(plan.query, decode_tree(message));
  }
  KORVEL_TRY_VOID(decode_filters(message, schemas, plan));
  if (message.has_selection()) {
    KORVEL_TRY_ASSIGN(plan.selection, decode_selection(message.selection()));
  }
  // The mode is required: unset it is 0, which kind_of() refuses. A missing selection or pff
  // leaves the plan's default instead.
  KORVEL_TRY_ASSIGN(plan.score_mode, kind_of(message.mode(), ScoreMode::Bm25Pff, "score mode"));
  if (message.has_pff()) {
    KORVEL_TRY_ASSIGN(plan.pff, decode_pff(message.pff()));
  }
  decode_channel_legs(message, plan);
  return plan;
}

WireStats encode_stats(const index::PinnedStats& stats) {
  WireStats message;
  message.set_doc_count(stats.doc_count);
  message.set_avg_doc_len(stats.avg_doc_len);
  message.set_avg_passage_len(stats.avg_passage_len);
  for (const auto& [term, df] : stats.dfs) {
    message.add_terms(term);
    message.add_dfs(df);
  }
  return message;
}

Result<index::PinnedStats> decode_stats(const WireStats& message) {
  // Checked first because the loop below reads dfs with the indexes of terms.
  if (message.terms_size() != message.dfs_size()) {
    return invalid_request("wire stats: terms and dfs disagree in length");
  }
  index::PinnedStats stats{.doc_count = message.doc_count(),
                           .avg_doc_len = message.avg_doc_len(),
                           .avg_passage_len = message.avg_passage_len(),
                           .dfs = {}};
  // A repeated term keeps its last frequency.
  for (int i = 0; i < message.terms_size(); ++i) stats.dfs[message.terms(i)] = message.dfs(i);
  return stats;
}

}  // namespace korvel::server::wire
