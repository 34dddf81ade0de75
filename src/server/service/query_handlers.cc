/*
 * Answers the searches of DataService: one query, a stream of hits or of ids, several variants
 * fused into one ranking, and a batch of separate queries. A handler checks the request and the
 * node's role, turns the request into QueryParams, has it run, and converts the outcome to its
 * wire form. Single queries, streamed hits and variants go through service::run_query with the
 * coordinator, while a batch runs on local views inside one engine call, and a stream of ids runs
 * as a task that sends pairs as they come. The caller's budget goes along through each of these
 * paths.
 */
#include "server/service/query_handlers.h"

#include <map>
#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "proto/server/id_score_frames.h"
#include "server/common/engine_call.h"
#include "server/query/local_run.h"
#include "server/query/rank_fusion.h"
#include "server/service/answer_size.h"
#include "server/service/query_conversion.h"
#include "server/service/query_core.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

// Inclusive: 16 variants are accepted and 17 are refused.
constexpr int VARIANTS_MAX = 16;

// The answers to the variants of a MultiQuery.
class VariantHits {
 public:
  // Called once for each variant, in request order. It keeps the ranking as ids and scores, and
  // the hit itself only once for each document. If variant 1 finds X and Y, and variant 2 finds Y
  // and Z, there are two rankings of two entries but three stored hits.
  void add(std::vector<MaterializedHit> hits) {
    fusion::RankedList& ranking = rankings_.emplace_back();
    for (MaterializedHit& hit : hits) {
      // Copies the identity and the score before the hit is moved away below.
      ranking.push_back({hit.identity, hit.score});
      const auto [first, is_new] = first_hits_.try_emplace(hit.identity);
      if (is_new) {
        first->second = std::move(hit);
      } else if (first->second.fields.empty()) {
        // The first variant may have found the document without fields; the first later one that
        // has some supplies them, while the rest of the stored hit stays as it was.
        first->second.fields = std::move(hit.fields);
      }
    }
  }

  // Each document as the first variant that found it shows it, with its fused score.
  void fuse_into(v1::MultiQueryResponse& response, fusion::FusionMode mode, uint64_t k) && {
    for (const fusion::RankedDocument& fused : fusion::fuse(rankings_, mode, {}, k)) {
      // add() stores a hit for each id that it ranks, so at() finds the ids that come out of the
      // fusion.
      MaterializedHit& hit = first_hits_.at(fused.id);
      hit.score = fused.score;
      service::fill_hit(std::move(hit), *response.add_hits());
    }
  }

 private:
  std::vector<fusion::RankedList> rankings_;
  std::map<index::DocVersionId, MaterializedHit> first_hits_;
};

// Runs the queries of one batch. Those on one namespace all see the same view.
class BatchRun {
 public:
  BatchRun(Engine& engine, base::RequestBudget& budget) : engine_(engine), budget_(budget) {}

  // An error here belongs to this query alone: fill_batch_result() puts it in the query's place
  // and the batch goes on.
  Result<QueryOutcome> run(const v1::QueryRequest& query) {
    if (query.ids_only()) return invalid_request("ids_only is a QueryStream mode");
    // The first query on a namespace creates an empty entry and fills it; later ones reuse that
    // view, even if writes came in between. If the view can't be had, the entry stays null and the
    // next query on the namespace asks again.
    SharedView& view = views_[query.namespace_()];
    if (view == nullptr) {
      KORVEL_TRY_ASSIGN(view, engine_.view(query.namespace_()));
    }
    return run::run_local(service::run_context(engine_), *view,
                          service::to_query_params(query, budget_));
  }

 private:
  Engine& engine_;
  base::RequestBudget& budget_;
  std::map<std::string, SharedView> views_;
};

// Charges what the run has not: the result itself, and an error's text. False once the budget is
// over.
bool fill_batch_result(Result<QueryOutcome> outcome, base::RequestBudget& budget,
                       v1::BatchQueryResult& result) {
  if (outcome) {
    *result.mutable_response() = service::to_query_response(std::move(*outcome));
  } else {
    const grpc::Status status = into_status(outcome.error());
    result.mutable_error()->set_code(status.error_code());
    result.mutable_error()->set_message(status.error_message());
  }
  // Without an error, error() is protobuf's empty default message and adds 0 bytes. The sizes of
  // the two nested messages are added because sizeof(result) covers only the pointers to them.
  return budget.charge_answer(ITEM_FRAME_BYTES + result.error().message().size(),
                              sizeof(result) + sizeof(v1::QueryResponse) + sizeof(v1::Receipt));
}

// Takes the pairs by value so that the document ids can be moved rather than copied.
std::vector<proto::IdScore> to_wire_pairs(std::vector<IdScore> pairs) {
  std::vector<proto::IdScore> wire;
  wire.reserve(pairs.size());
  for (IdScore& pair : pairs) wire.push_back({std::move(pair.doc_id), pair.score});
  return wire;
}

}  // namespace

CallResult<void> QueryHandlers::query(const v1::QueryRequest& request, v1::QueryResponse& response,
                                      base::RequestBudget& budget) {
  // Checked before the role, so such a request gets this answer whatever the node's roles are.
  if (request.ids_only()) {
    return invalid_argument(
        "ids_only is a QueryStream mode (QX-021); unary Query materializes hits");
  }
  KORVEL_TRY_VOID(service::require_query_role(engine_));
  KORVEL_TRY(outcome, run_with_models(request, budget));
  response = service::to_query_response(std::move(outcome));
  return {};
}

CallResult<void> QueryHandlers::query_stream(const v1::QueryStreamRequest& request, Frames& frames,
                                             base::RequestBudget& budget) {
  if (!request.has_query()) return invalid_argument("QueryStreamRequest without query");
  KORVEL_TRY_VOID(service::require_query_role(engine_));
  // Opened only after the checks above, so a request refused by them ends without an opened
  // stream.
  frames.open();
  const v1::QueryRequest& query = request.query();
  return query.ids_only() ? stream_ids(query, frames, budget) : stream_hits(query, frames, budget);
}

CallResult<void> QueryHandlers::multi_query(const v1::MultiQueryRequest& request,
                                            v1::MultiQueryResponse& response,
                                            base::RequestBudget& budget) {
  KORVEL_TRY_VOID(service::require_query_role(engine_));
  if (request.variants().empty()) return invalid_argument("no variants");
  if (request.variants_size() > VARIANTS_MAX)
    return invalid_argument(fmt::format("more than {} variants", VARIANTS_MAX));

  // Collects the hits outside the response, which is written only when all variants have
  // succeeded. An early return leaves it untouched.
  VariantHits hits;
  for (const v1::QueryVariant& variant : request.variants()) {
    KORVEL_TRY(outcome, service::run_query(engine_, models_, coordinator_,
                                           service::to_query_params(request, variant, budget)));
    hits.add(std::move(outcome.hits));
  }
  std::move(hits).fuse_into(response, fusion::fusion_mode_of(request.fusion()),
                            effective_k(request.k()));
  return {};
}

CallResult<void> QueryHandlers::batch_query(const v1::BatchQueryRequest& request,
                                            v1::BatchQueryResponse& response,
                                            base::RequestBudget& budget) {
  KORVEL_TRY_VOID(service::require_query_role(engine_));
  // The task itself returns success whatever its queries do, for their errors sit in the results.
  // What can fail here is the engine call around it, as when no permit is free.
  const auto done = engine_call([&]() -> Status {
    BatchRun batch(engine_, budget);
    uint32_t index = 0;
    for (const v1::QueryRequest& query : request.queries()) {
      v1::BatchQueryResult& result = *response.add_results();
      // Counts from 0 in request order, so a client can match a result with its query.
      result.set_index(index++);
      // Ends the loop but not yet the call with an error; the checks after the task decide what
      // the client gets.
      if (!fill_batch_result(batch.run(query), budget, result)) break;
    }
    return {};
  });
  // Comes before the general check of the budget, so that an answer that grew too large is
  // reported with what it was made of.
  if (budget.end() == base::RequestBudget::End::AnswerTooLarge)
    return std::unexpected(answer_too_large("queries"));
  return within(budget, done);
}

// The path shared by query() and stream_hits(). The model legs are put into the parameters first,
// since run_query() takes these over and works from them.
CallResult<QueryOutcome> QueryHandlers::run_with_models(const v1::QueryRequest& request,
                                                        base::RequestBudget& budget) {
  QueryParams params = service::to_query_params(request, budget);
  KORVEL_TRY_VOID(service::apply_model_legs(models_, params, request.vector_text()));
  return service::run_query(engine_, models_, coordinator_, std::move(params));
}

// The query has finished before its first hit is sent, so a query that fails sends no hits. One
// frame object serves all hits and is cleared before each.
CallResult<void> QueryHandlers::stream_hits(const v1::QueryRequest& request, Frames& frames,
                                            base::RequestBudget& budget) {
  KORVEL_TRY(outcome, run_with_models(request, budget));
  v1::QueryStreamResponse frame;
  for (MaterializedHit& hit : outcome.hits) {
    frame.Clear();
    service::fill_hit(std::move(hit), *frame.mutable_hit());
    // A send that fails ends the stream quietly: the handler stops and reports no error of its
    // own.
    if (!frames.send(frame)) return {};
  }
  *frame.mutable_terminal()->mutable_receipt() = service::to_wire_receipt(outcome.receipt);
  // Only reached when each hit was sent. The hits have been moved from by now, but the vector
  // still has its size.
  frame.mutable_terminal()->set_total_streamed(outcome.hits.size());
  std::ignore = frames.send(frame);
  return {};
}

// It takes no permit, for it waits on its client as long as that likes.
CallResult<void> QueryHandlers::stream_ids(const v1::QueryRequest& request, Frames& frames,
                                           base::RequestBudget& budget) {
  const QueryParams params = service::to_query_params(request, budget);
  proto::IdScoreFrames ids(frames);
  // The header goes first because it states the order of the pairs that follow. That order comes
  // from the parameters alone, so it is known before the query runs.
  if (!ids.send_header(service::to_wire_order(run::stream_order(params)))) return {};
  // Returns whether the pairs were sent, so the running query learns of a failed send.
  const auto send = [&](std::vector<IdScore> pairs) {
    return ids.send_pairs(to_wire_pairs(std::move(pairs)));
  };
  KORVEL_TRY(outcome, within(budget, run_task(ENGINE_TASK, [&] {
                               return service::stream_query(engine_, params, send);
                             })));
  // Sent only after a run that succeeded. If the run fails, the header and some pairs may be out
  // already, and the error ends the stream without a terminal.
  ids.send_terminal(service::to_wire_receipt(outcome.receipt));
  return {};
}

}  // namespace korvel::server
