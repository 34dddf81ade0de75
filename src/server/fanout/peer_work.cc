/*
 * Answers a coordinator's three requests from what this node holds. Each handler first gets the
 * namespace's view and answers with a refusal if there is none. It then decodes the named digests,
 * opens those units and looks them up again through a UnitIndex, so a unit that didn't open shows
 * as a null pointer and not as an error. One RequestBudget is passed down to the helpers that copy
 * documents and statistics into the response. Work runs through run_unit and is encoded
 * afterwards, in the order of the units asked for.
 */
#include "server/fanout/peer_work.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "coordinator/dispatch.h"
#include "server/bucket/cas_state.h"
#include "server/common/engine_call.h"
#include "server/fanout/unit_index.h"
#include "server/fanout/wire_plan.h"
#include "server/query/materialize.h"
#include "server/query/unit_execution.h"
#include "server/query/unit_statistics.h"
#include "server/state/engine.h"
#include "server/view/units.h"
#include "storage/read/segment_reader.h"

namespace korvel::server::exec_service {
namespace {

using coordinator::ChannelHit;
using coordinator::DispatchError;
using coordinator::UnitDigest;
template <typename Item>
using Repeated = google::protobuf::RepeatedPtrField<Item>;

template <typename Response>
Response refusal(int32_t reason) {
  Response response;
  response.set_refusal(reason);
  return response;
}

// The coordinator hears only that this node can't help, so the cause is told here.
Result<SharedView> view_for_peer(Engine& engine, const std::string& name) {
  Result<SharedView> view = engine.view(name);
  if (!view && !view.error().is<ServerError::NamespaceNotFound>())
    base::log_warn("server", "no view of {} for a peer: {}", name, view.error().message());
  return view;
}

// One digest of the wrong length, say 31 bytes, fails the whole list and with it the request.
Result<std::vector<UnitDigest>> sealed_digests(const Repeated<std::string>& units) {
  std::vector<UnitDigest> digests;
  for (const std::string& bytes : units) {
    const auto digest = base::ContentDigest::from_bytes(bytes);
    if (!digest) return invalid_request("sealed unit digest is not 32 bytes");
    digests.push_back(UnitDigest::sealed(*digest));
  }
  return digests;
}

// Reads the lease only when this node is not sure of holding it. One that can't be read says no.
bool another_node_writes(CasState* cas, const std::string& name) {
  if (cas == nullptr || cas->holds_lease(name)) return false;
  cas->holders().forget_holder(
      name);  // the coordinator has come here by a lease that may have been old
  // A failed read and a lease without a holder both end up as nullopt, so the answer is yes only
  // for a known holder with another name than this node's.
  const auto holder = cas->holders().writer_holder(name).value_or(std::nullopt);
  return holder && *holder != cas->options().holder;
}

// Fills in `doc_id`, `fields` and `text`, which hits and documents name alike.
template <typename Message>
Status fill_document(const QueryUnit& unit, uint32_t docno, bool omit_fields,
                     base::RequestBudget& budget, Message& message) {
  return unit.visit_document(docno, [&](const StoredFields& fields, auto text) {
    // Fields left out aren't charged: an id of 10 bytes, fields of 200 and a text of 1000 cost
    // 1210, or 1010 with omit_fields.
    const uint64_t bytes = fields.doc_id().size() + (omit_fields ? 0 : fields.bytes());
    // A refused charge leaves the message unfilled, and the status returned is that of the visit
    // alone.
    if (!budget.charge_answer(bytes + text.value_or("").size())) return;
    message.set_doc_id(std::string(fields.doc_id()));
    if (text) message.set_text(std::string(*text));
    if (omit_fields) return;
    for (const auto& [name, value] : fields.copy()) (*message.mutable_fields())[name] = value;
  });
}

// The tail has no digest by which its documents could be asked for later, so they go along at once.
void add_tail_document(const QueryUnit& tail, uint32_t docno, base::RequestBudget& budget,
                       wire::WireHit& message) {
  message.set_materialized(fill_document(tail, docno, false, budget, message).has_value());
}

// Empties the hit as it goes: the headings are moved into the message, so a hit can be encoded
// only once.
void encode_hit(const QueryUnit& unit, index::ScoredHit& hit, base::RequestBudget& budget,
                wire::WireHit& message) {
  wire::set_identity(message, hit.identity);
  message.set_score(hit.score);
  for (index::ScoredSection& section : hit.passages) {
    auto& passage = *message.add_passages();
    passage.set_ordinal(section.section);
    passage.set_span_start(section.first);
    passage.set_span_end(section.last);
    passage.set_score(section.score);
    for (std::string& heading : section.heading_path) passage.add_heading_path(std::move(heading));
  }
  if (unit.is_tail()) add_tail_document(unit, hit.docno, budget, message);
}

// A hit of the tail is written twice, as an entry of its leg and as a document with the same
// identity, by which the two can be matched. Both legs append to one list of documents, so one
// found by vector and by sparse search is in it twice.
void encode_channel(const QueryUnit& unit, std::span<const ChannelHit> hits,
                    base::RequestBudget& budget, Repeated<wire::WireChannelHit>& list,
                    Repeated<wire::WireHit>& documents) {
  const auto add = [](auto& messages, const ChannelHit& hit) {
    auto* message = messages.Add();
    wire::set_identity(*message, hit.id);
    message->set_score(hit.score);
    return message;
  };
  for (const ChannelHit& hit : hits) {
    add(list, hit);
    if (!unit.is_tail()) continue;
    // The legs name a hit by identity, while reading needs the unit's docno; without one the hit
    // goes out with no document.
    if (const auto docno = unit.docno_of_identity(hit.id))
      add_tail_document(unit, *docno, budget, *add(documents, hit));
  }
}

// `unit` is nullptr for an empty tail.
void encode_outcome(const QueryUnit* unit, coordinator::UnitOutcome& outcome,
                    base::RequestBudget& budget, wire::UnitOutcome& message) {
  message.set_omitted_bound(outcome.omitted_bound);
  message.set_scored(outcome.scored);
  message.set_skipped(outcome.skipped);
  message.set_frames_read(outcome.frames_read);
  message.set_frames_skipped(outcome.frames_skipped);
  message.set_skipped_bloom(outcome.skipped_bloom);
  if (unit == nullptr) return;
  message.set_unit(wire::unit_bytes(unit->digest()));
  for (index::ScoredHit& hit : outcome.hits) encode_hit(*unit, hit, budget, *message.add_hits());
  auto& documents = *message.mutable_channel_docs();
  encode_channel(*unit, outcome.vector_hits, budget, *message.mutable_vector_hits(), documents);
  encode_channel(*unit, outcome.sparse_hits, budget, *message.mutable_sparse_hits(), documents);
}

void encode_failure(const UnitDigest& unit, const DispatchError& error,
                    internal::v1::UnitFailure& message) {
  message.set_unit(wire::unit_bytes(unit));
  // The number is the place of the failure in its variant, counted from 1, so that 0, protobuf's
  // default, stands for none. Reordering the alternatives would change what peers read.
  message.set_kind(static_cast<int32_t>(error.failure().index()) + 1);
  message.set_detail(error.message());
}

coordinator::UnitResult run_unit(const query::UnitExecContext& context, const UnitIndex& held,
                                 const UnitDigest& digest, std::optional<double> floor,
                                 base::RequestBudget& budget) {
  const QueryUnit* unit = held.find(digest);
  // No tail among the opened units means an empty one, which has nothing to score and is a
  // success. A sealed unit that is missing may hold hits that were not looked for, so it becomes a
  // failure that the coordinator hears of.
  if (unit == nullptr && digest.is_tail()) return coordinator::UnitOutcome();
  if (unit == nullptr) {
    return std::unexpected(
        DispatchError::UnitUnavailable{digest, "this worker does not hold the unit"});
  }
  KORVEL_TRY(outcome, context.execute_unit(*unit, floor));
  // The coordinator may have no copy of the unit to look the headings up in.
  for (index::ScoredHit& hit : outcome.hits) {
    // Must come before encode_hit, which moves out whatever headings the passages have by then.
    // One hit that fails here fails the whole unit, so no partial outcome is sent.
    const Status filled = run::fill_heading_paths(*unit, hit.docno, hit.passages, budget);
    if (!filled)
      return std::unexpected(DispatchError::WorkerFailed{digest, filled.error().message()});
  }
  return outcome;
}

void add_stats_entry(const QueryUnit& unit, std::span<const std::string> terms,
                     base::RequestBudget& budget, wire::ResolveStatsResponse& response) {
  // The charge comes before the statistics are collected, so a refused one spares that work. For 5
  // terms the two amounts are 32 + 5 = 37 and 5 * 8 = 40.
  if (!budget.charge_answer(base::ContentDigest::SIZE + terms.size(),
                            terms.size() * sizeof(uint64_t)))
    return;
  const auto totals = query::collect_unit_stats(std::span(&unit, 1), terms);
  if (!totals) return;
  wire::SegmentStatsEntry& entry = *response.add_segments();
  entry.set_unit(wire::unit_bytes(unit.digest()));
  entry.set_doc_count(totals->doc_count);
  entry.set_total_len(totals->total_len);
  entry.set_passage_total(totals->passage_total);
  entry.set_passage_count(totals->passage_count);
  // The counts carry no term: the first belongs to the first term of the request, and so on. A
  // term must not be skipped, even with a count of zero, or those after it would shift.
  for (const std::string& term : terms) entry.add_dfs(totals->dfs.at(term));
}

// The error is the detail of the document's failure.
using DocumentResult = std::expected<wire::MaterializedDoc, std::string>;

DocumentResult materialize_one(const UnitIndex& held, storage::TextSource* texts, bool omit_fields,
                               const wire::DocRef& wanted, base::RequestBudget& budget) {
  // Asked for each document, so that once the request is over the remaining ones fail without
  // being read.
  if (budget.is_over()) return std::unexpected("the request is over");
  const auto digest = base::ContentDigest::from_bytes(wanted.unit());
  if (!digest) return std::unexpected("unit is not a 32-byte segment digest");
  const QueryUnit* unit = held.find(UnitDigest::sealed(*digest));
  if (unit == nullptr) return std::unexpected("segment not openable on this node");
  const auto docno = unit->docno_of_identity(wire::identity_of(wanted));
  if (!docno) return std::unexpected("segment does not hold that document version");

  const auto unreadable = [](const std::string& why) {
    return std::unexpected("doc text: " + why);
  };
  wire::MaterializedDoc document;
  document.set_unit(wanted.unit());
  wire::set_identity(document, wire::identity_of(wanted));
  const Status read = fill_document(*unit, *docno, omit_fields, budget, document);
  if (!read) return unreadable(read.error().message());
  // A segment that keeps its text is done here, so a node without a text source can still serve
  // it. Otherwise the visit has given the id and the fields, and the text is fetched below.
  if (!unit->segment()->text_elided()) return document;

  if (texts == nullptr) return unreadable("text is bucket-side and no object store is configured");
  auto text = texts->text(*unit->segment(), *docno);
  if (!text) return unreadable(text.error().message());
  // This text was read after the charge in fill_document, so it is charged on its own.
  if (budget.charge_answer(text->size())) document.set_text(*std::move(text));
  return document;
}

}  // namespace

// Runs the units first and encodes the results afterwards on the calling thread, so a single
// thread builds the response. The plan's budget is dereferenced here, so the caller must have set
// it.
Result<wire::ExecuteWorkResponse> run_work(Engine& engine, const NamespaceView& view,
                                           const OpenUnits& opened, const Work& work) {
  const UnitIndex held(opened);
  UnitCells cells;
  // Cells are asked for only when the tail is among the units; for sealed units alone they stay
  // empty.
  if (std::ranges::any_of(work.units, &UnitDigest::is_tail)) {
    KORVEL_TRY_ASSIGN(cells, engine.units().unit_cells(view, !work.plan.vector.empty()));
  }
  const query::UnitExecContext context(work.plan, work.stats, query::HitScope::Unit,
                                       std::move(cells), engine.prober_cache());
  // Starts from the floor that came with the work. If k hits elsewhere have reached 7.5, a hit of
  // 6 can't be among the best k, so the units here needn't start from nothing.
  std::vector<coordinator::UnitRun> runs = coordinator::execute_units(
      work.units.size(),
      [&](size_t i, std::optional<double> floor) {
        return run_unit(context, held, work.units[i], floor, *work.plan.budget);
      },
      {.k = work.plan.k, .first_floor = work.floor});

  wire::ExecuteWorkResponse response;
  for (size_t i = 0; i < runs.size(); ++i) {
    if (coordinator::UnitResult& result = runs[i].result) {
      // A null unit here can only be a missing tail, as run_unit has turned a missing segment into
      // a failure.
      encode_outcome(held.find(work.units[i]), *result, *work.plan.budget,
                     *response.add_outcomes());
    } else {
      encode_failure(work.units[i], result.error(), *response.add_failures());
    }
  }
  return response;
}

Result<wire::ExecuteWorkResponse> execute_work(Engine& engine, wire::SchemaCache& schemas,
                                               const wire::ExecuteWorkRequest& request,
                                               base::RequestBudget& budget) {
  const Result<SharedView> view = view_for_peer(engine, request.namespace_());
  if (!view) return refusal<wire::ExecuteWorkResponse>(wire::WORK_UNKNOWN_NAMESPACE);
  if (request.include_tail() && another_node_writes(engine.cas(), request.namespace_())) {
    return refusal<wire::ExecuteWorkResponse>(wire::WORK_NOT_WRITER_TAIL);
  }
  if (!request.has_plan()) return invalid_request("ExecuteWorkRequest without a plan");
  KORVEL_TRY(plan, wire::decode_plan(request.plan(), schemas));
  // run_work charges through the plan, so the pointer must be set before it is called. The budget
  // is the caller's and outlives the call.
  plan.budget = &budget;
  if (!request.has_stats()) return invalid_request("ExecuteWorkRequest without stats");
  KORVEL_TRY(stats, wire::decode_stats(request.stats()));
  KORVEL_TRY(units, sealed_digests(request.sealed_units()));
  if (request.include_tail()) units.push_back(UnitDigest::tail());

  KORVEL_TRY(opened, engine.units().open_named_units(**view, units));
  // An absent theta0 must stay apart from zero, which would be a floor of its own.
  const auto floor = request.has_theta0() ? std::optional(request.theta0()) : std::nullopt;
  return run_work(engine, **view, opened, {plan, stats, units, floor});
}

Result<wire::ResolveStatsResponse> resolve_stats(Engine& engine,
                                                 const wire::ResolveStatsRequest& request,
                                                 base::RequestBudget& budget) {
  const Result<SharedView> view = view_for_peer(engine, request.namespace_());
  if (!view) return refusal<wire::ResolveStatsResponse>(wire::PEER_UNKNOWN_NAMESPACE);
  KORVEL_TRY(units, sealed_digests(request.sealed_units()));
  KORVEL_TRY(opened, engine.units().open_named_units(**view, units));
  const UnitIndex held(opened);
  const std::vector<std::string> terms(request.terms().begin(), request.terms().end());
  wire::ResolveStatsResponse response;
  for (const UnitDigest& digest : units) {
    // Being over is an error of the whole call here, since a missing entry would otherwise read as
    // a segment that this node can't read.
    if (budget.is_over()) return request_over();
    if (const QueryUnit* unit = held.find(digest)) add_stats_entry(*unit, terms, budget, response);
  }
  return response;
}

Result<wire::MaterializeDocsResponse> materialize_docs(Engine& engine,
                                                       const wire::MaterializeDocsRequest& request,
                                                       base::RequestBudget& budget) {
  const Result<SharedView> view = view_for_peer(engine, request.namespace_());
  if (!view) return refusal<wire::MaterializeDocsResponse>(wire::PEER_UNKNOWN_NAMESPACE);
  const Repeated<wire::DocRef>& wanted = request.docs();
  std::vector<UnitDigest> units;
  for (const wire::DocRef& document : wanted) {
    // A bad digest is passed over and not refused: materialize_one meets it again and makes it
    // that document's failure.
    if (const auto digest = base::ContentDigest::from_bytes(document.unit()))
      units.push_back(UnitDigest::sealed(*digest));
  }
  KORVEL_TRY(opened, engine.units().open_named_units(**view, units));
  const UnitIndex held(opened);
  const auto texts = engine.units().bucket_text_source(**view);
  // Sized beforehand, so that each call writes only its own slot and the vector doesn't move under
  // them.
  std::vector<DocumentResult> documents(wanted.size());
  coordinator::for_each_unit(documents.size(), [&](size_t i) {
    documents[i] = materialize_one(held, texts.get(), request.omit_fields(),
                                   wanted[static_cast<int>(i)], budget);
  });

  wire::MaterializeDocsResponse response;
  for (int i = 0; i < wanted.size(); ++i) {
    if (documents[i]) {
      *response.add_docs() = *std::move(documents[i]);
    } else {
      auto& failure = *response.add_failures();
      *failure.mutable_doc() = wanted[i];
      failure.set_detail(documents[i].error());
    }
  }
  return response;
}

}  // namespace korvel::server::exec_service
