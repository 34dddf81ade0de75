/*
 * Takes a query from its converted parameters to an answer. The caller first has the model legs
 * fill in the vector and the sparse terms, then run_query looks in the result cache and, on a
 * miss, runs the query here or through the coordinator, reranks it and stores it. The view that
 * the cache key was made from is carried through to the run, so that key and answer belong
 * together. The ids-only stream goes past the cache, the reranking and the permit.
 */
#include "server/service/query_core.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/result.h"
#include "base/text.h"
#include "server/bucket/membership.h"
#include "server/common/engine_call.h"
#include "server/common/server_metrics.h"
#include "server/fanout/prepared_query.h"
#include "server/fanout/query_coordinator.h"
#include "server/query/result_cache.h"
#include "server/service/model_host.h"
#include "server/service/rerank.h"
#include "server/state/engine.h"

namespace korvel::server::service {
namespace {

std::vector<std::string> live_query_addresses(Engine& engine) {
  std::vector<std::string> addresses;
  // A node may have no membership at all; it then knows of no query nodes.
  if (engine.membership() == nullptr) return addresses;
  for (NodeRecord& node : engine.membership()->live_nodes()) {
    if (Roles{node.roles}.has(Roles::QUERY)) addresses.push_back(std::move(node.addr));
  }
  return addresses;
}

CallResult<void> embed_leg(const ModelHost& models, QueryParams& params, std::string_view text) {
  // Tested before the model runs, so a contradictory request costs no embedding.
  if (!params.vector.empty())
    return invalid_argument("vector and vector_text are mutually exclusive");
  KORVEL_TRY_ASSIGN(params.vector, run_task("embed task", [&] { return models.embed(text); }));
  return {};
}

CallResult<void> expansion_leg(const ModelHost& models, QueryParams& params) {
  // The query string wins over the terms. Without one the terms are joined by spaces: {"red",
  // "pump"} expands as "red pump".
  const std::string text =
      !params.query.empty() ? params.query : fmt::to_string(fmt::join(params.terms, " "));
  KORVEL_TRY(expansion, run_task("expand task", [&] { return models.expand(text); }));
  std::vector<index::SparseTerm> weighted;
  for (auto& [term, weight] : expansion) {
    // The term is copied here and moved only on the next line, so the two steps can't be swapped.
    // With terms {"grease"} and an expansion to grease and oil, only oil is appended, while both
    // get a weight.
    if (std::ranges::find(params.terms, term) == params.terms.end()) params.terms.push_back(term);
    weighted.push_back({std::move(term), weight});
  }
  // Shared and immutable, so copies of the params all point to one list.
  params.sparse_terms = std::make_shared<const std::vector<index::SparseTerm>>(std::move(weighted));
  return {};
}

// Where the answer to a query is kept. The query must then run on this very view.
struct CachePlace {
  SharedView view;
  ResultCacheKey key;
};

// None when the answer is not to be cached. Why a view can't be had, the run finds out again.
Result<std::optional<CachePlace>> cache_place(Engine& engine, const QueryParams& params) {
  // An explained query has to be run, as its receipt tells about the run itself.
  if (params.explain || !engine.result_cache().is_enabled()) return std::nullopt;
  Result<SharedView> view = engine.view(params.namespace_name);
  if (!view) return std::nullopt;
  // The view's number is part of the key, so answers made on an earlier view are no longer found
  // once the number changes.
  return CachePlace{*view, result_cache_key(params, (*view)->number)};
}

// `cached_for` is the view that the answer will be cached for, if any.
Result<SharedView> view_to_run_on(Engine& engine, const SharedView& cached_for,
                                  const QueryParams& params) {
  // Taking a fresh view here could store an answer from a newer state under the key of the older
  // one.
  if (cached_for != nullptr) return cached_for;
  return engine.view(params.namespace_name);
}

Result<QueryOutcome> run_checked(Engine& engine, const SharedView& cached_for,
                                 const QueryParams& params) {
  // The limit comes before the view: a query with k = 10001 on an unknown namespace is told about
  // k, not about the namespace.
  KORVEL_TRY_VOID(run::check_top_k(params, engine.options().limits));
  KORVEL_TRY(view, view_to_run_on(engine, cached_for, params));
  return run::run_local(run_context(engine), *view, params);
}

CallResult<QueryOutcome> route(Engine& engine, fanout::QueryCoordinator& coordinator,
                               const SharedView& cached_for, const QueryParams& params) {
  // Alone, the node runs the query inside engine_call, which is refused when the permits are used
  // up. With peers the task starts without engine_call.
  if (!fanout::has_live_peers(engine)) {
    return within(*params.budget,
                  engine_call([&] { return run_checked(engine, cached_for, params); }));
  }
  return within(*params.budget, run_task(ENGINE_TASK, [&]() -> Result<QueryOutcome> {
    KORVEL_TRY(view, view_to_run_on(engine, cached_for, params));
    KORVEL_TRY(prepared, fanout::prepare_query(engine, std::move(view), params));
    return coordinator.run_distributed(std::move(prepared));
  }));
}

CallResult<QueryOutcome> run_and_rerank(Engine& engine, const ModelHost& models,
                                        fanout::QueryCoordinator& coordinator,
                                        const SharedView& cached_for, QueryParams params) {
  const uint64_t wanted_k = effective_k(params.k);
  // The run must bring enough candidates for the reranker: k = 1 with depth 20 runs with 20, while
  // k = 5 with depth 2 stays at 5. wanted_k keeps what the client is to get.
  if (params.rerank_depth != 0) params.k = std::max(wanted_k, params.rerank_depth);
  KORVEL_TRY(outcome, route(engine, coordinator, cached_for, params));
  if (params.rerank_depth == 0) return outcome;
  const auto score = [&](std::string_view query, std::span<const std::string_view> documents) {
    return models.rerank(query, documents);
  };
  // Works on the outcome in place and gets wanted_k to bring the deeper run back to the size asked
  // for.
  KORVEL_TRY_VOID(run_task("rerank task", [&] {
    return rerank_outcome(score, params.rerank_depth, wanted_k, outcome);
  }));
  return outcome;
}

}  // namespace

CallResult<void> require_query_role(Engine& engine) {
  const Roles& roles = engine.options().roles;
  if (roles.has(Roles::QUERY)) return {};
  const std::vector<std::string> addresses = live_query_addresses(engine);
  return std::unexpected(grpc::Status(
      grpc::StatusCode::FAILED_PRECONDITION,
      fmt::format("this node does not serve queries (roles: {}); query nodes: {}",
                  base::quoted_list(roles.names),
                  addresses.empty() ? "none live" : fmt::to_string(fmt::join(addresses, ", ")))));
}

CallResult<void> apply_model_legs(const ModelHost& models, QueryParams& params,
                                  std::string_view vector_text) {
  if (!vector_text.empty()) KORVEL_TRY_VOID(embed_leg(models, params, vector_text));
  // Without an expander a sparse query goes on with its own terms; this is no error.
  if (params.sparse && models.sparse_expander() != nullptr) return expansion_leg(models, params);
  return {};
}

CallResult<QueryOutcome> run_query(Engine& engine, const ModelHost& models,
                                   fanout::QueryCoordinator& coordinator, QueryParams params) {
  // Refused before the counter and the cache, so such a query is neither counted nor run in vain.
  if (params.rerank_depth != 0 && models.reranker() == nullptr) {
    return std::unexpected(grpc::Status(
        grpc::StatusCode::FAILED_PRECONDITION,
        "rerank_depth needs a rerank slot (model.rerank.artifact_dir on a --roles model node)"));
  }
  engine.metrics().queries_total.add();

  KORVEL_TRY(place, run_task(ENGINE_TASK, [&] { return cache_place(engine, params); }));
  if (!place) return run_and_rerank(engine, models, coordinator, nullptr, std::move(params));

  ResultCache& cache = engine.result_cache();
  // The lookup takes no engine_call permit, so cached answers are still served while runs are
  // being turned away.
  KORVEL_TRY(cached, run_task(ENGINE_TASK, [&] { return cache.lookup(place->key); }));
  if (cached != nullptr) {
    engine.metrics().queries_cached_total.add();
    // Charged before the copy below is made, at twice the estimate: an entry of 1000 bytes costs
    // 2000. If the budget refuses, the status tells how it ended.
    if (!params.budget->charge(2 * estimated_bytes(*cached)))
      return std::unexpected(proto::status_of(params.budget->end()));
    // A copy, so that the flag is set for this caller and not on the entry in the cache.
    QueryOutcome outcome = *cached;
    outcome.receipt.served_from_cache = true;
    return outcome;
  }
  KORVEL_TRY(outcome, run_and_rerank(engine, models, coordinator, place->view, std::move(params)));
  // A segment or a peer may come back without the view changing.
  if (outcome.receipt.is_complete()) {
    // The key dates from before the rerank step raised k, so the same request will find this entry
    // again.
    KORVEL_TRY_VOID(run_task(ENGINE_TASK, [&] { return cache.insert(place->key, outcome); }));
  }
  return outcome;
}

RunContext run_context(Engine& engine) {
  return {.units = engine.units(),
          .probers = engine.prober_cache(),
          .limits = engine.options().limits,
          .default_nprobe = engine.options().ivf_nprobe,
          .storage = engine.storage(),
          .results = engine.result_cache()};
}

// The parameters are checked before the view is taken, so a bad request is refused as such even
// for an unknown namespace. No engine_call is made here, so a full gate doesn't hold the stream
// back.
Result<StreamOutcome> stream_query(Engine& engine, const QueryParams& params, IdScoreSink sink) {
  KORVEL_TRY_VOID(run::check_stream_params(params, engine.options().limits));
  KORVEL_TRY(view, engine.view(params.namespace_name));
  return run::stream_query(run_context(engine), *view, params, sink);
}

}  // namespace korvel::server::service
