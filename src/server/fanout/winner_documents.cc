/*
 * Turns the merged winners into full hits. First fetch_winner_documents() works out which winners
 * lie in units not open here and asks peers for them in rounds, one candidate node per document
 * and round, filling the map of shipped documents. Then materialize_winners() takes each document
 * out of that map, or reads it from the local units when it isn't there. A document that nobody
 * supplies costs the hit its content, not the query its answer.
 */
#include "server/fanout/winner_documents.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "base/result.h"
#include "server/common/engine_call.h"
#include "server/fanout/peers.h"
#include "server/fanout/unit_index.h"
#include "server/query/materialize.h"

namespace korvel::server::fanout {
namespace {

using base::LogLevel;
using index::DocVersionId;

struct Wanted {
  DocVersionId identity;
  coordinator::UnitDigest unit;
  std::vector<Member> candidates;  // all peers, one a round
};

std::string identity_text(const DocVersionId& identity) {
  return fmt::format("{}:{}", identity.region_id, identity.log_position);
}

std::vector<Wanted> held_elsewhere(PreparedQuery& query, std::span<const index::ScoredHit> winners,
                                   const Gathered& gathered) {
  const UnitIndex held(query.local_units);
  std::vector<Wanted> wanted;
  for (const index::ScoredHit& winner : winners) {
    const HitSource& source = gathered.source(winner.unit);
    // A winner in an open unit is read here by materialize_winners(); one in a tail is passed over
    // before unit.segment is dereferenced.
    if (source.unit.is_tail() || held.find(source.unit) != nullptr) continue;
    std::vector<Member> candidates = query.members.peer_holders(*source.unit.segment);
    // The node that found the hit goes first and the rest keep their order: holders B, C, D with
    // finder C become C, B, D. If the finder isn't among them, nothing moves.
    std::ranges::stable_partition(candidates,
                                  [&](Member member) { return member == source.member; });
    wanted.push_back({winner.identity, source.unit, std::move(candidates)});
  }
  return wanted;
}

void absorb(const std::string& address, const wire::MaterializeDocsRequest& request,
            PeerResult<wire::MaterializeDocsResponse> response, ShippedDocuments& documents) {
  // A refusal becomes the same kind of error as a failed call, so both are logged below and add no
  // documents. Their winners stay wanted for the next round.
  if (response && response->refusal() == wire::PEER_UNKNOWN_NAMESPACE) {
    response = std::unexpected(address + ": UnknownNamespace");
  }
  if (!response) {
    return base::log_event(LogLevel::Warn, "server", "phase-2 materialization group failed",
                           {{"detail", response.error()}});
  }
  for (const auto& failure : response->failures()) {
    base::log_event(LogLevel::Debug, "server", "phase-2 materialization refused one document",
                    {{"endpoint", address},
                     {"doc", identity_text(wire::identity_of(failure.doc()))},
                     {"detail", failure.detail()}});
  }
  // Only identities from the request are accepted, so a reply can't put other documents in the
  // map. Of two with the same identity the first is kept.
  std::set<DocVersionId> asked;
  for (const wire::DocRef& document : request.docs()) asked.insert(wire::identity_of(document));
  for (wire::MaterializedDoc& document : *response->mutable_docs()) {
    const DocVersionId identity = wire::identity_of(document);
    if (asked.contains(identity)) documents.try_emplace(identity, ShippedDocument::from(document));
  }
}

void fetch_round(const PreparedQuery& query, std::span<const Wanted> wanted, size_t round,
                 Peers& peers, ShippedDocuments& documents) {
  std::map<Member, wire::MaterializeDocsRequest> requests;
  for (const Wanted& document : wanted) {
    // What an earlier round brought is not asked for again; what failed goes to its next
    // candidate. A member without a wanted document gets no request.
    if (documents.contains(document.identity)) continue;
    wire::DocRef& reference = *requests[document.candidates[round]].add_docs();
    reference.set_unit(wire::unit_bytes(document.unit));
    wire::set_identity(reference, document.identity);
  }
  // Every member is asked before the first reply is collected.
  std::map<Member, Reply<wire::MaterializeDocsResponse>> replies;
  for (auto& [member, request] : requests) {
    request.set_namespace_(query.view->name);
    request.set_omit_fields(query.params.omit_fields);
    replies.emplace(member, peers.materialize_docs(query.members.address(member), request));
  }
  for (auto& [member, reply] : replies)
    absorb(query.members.address(member), requests.at(member), reply(*query.plan.budget),
           documents);
}

Result<MaterializedHit> hit_from_document(const PreparedQuery& query, index::ScoredHit winner,
                                          ShippedDocument document,
                                          run::PassageRenderer& renderer) {
  MaterializedHit hit{
      .doc_id = std::move(document.doc_id), .identity = winner.identity, .score = winner.score};
  if (!winner.passages.empty()) {
    KORVEL_TRY_ASSIGN(hit.passages, renderer.render(document.text, query.view->analyzer_version,
                                                    std::move(winner.passages)));
  }
  if (!query.params.omit_fields) hit.fields = std::move(document.fields);
  return hit;
}

}  // namespace

void fetch_winner_documents(PreparedQuery& query, std::span<const index::ScoredHit> winners,
                            Peers& peers, Gathered& gathered) {
  const std::vector<Wanted> wanted = held_elsewhere(query, winners, gathered);
  // With three members there are at most two rounds, which keeps `round` within the candidates,
  // one for each peer. When the budget is over, the documents still wanted are left to
  // materialize_winners().
  for (size_t round = 0; round < query.members.size() - 1 && !query.plan.budget->is_over();
       ++round) {
    fetch_round(query, wanted, round, peers, gathered.documents());
  }
}

Result<std::vector<MaterializedHit>> materialize_winners(const PreparedQuery& query,
                                                         std::vector<index::ScoredHit> winners,
                                                         ShippedDocuments& shipped,
                                                         storage::TextSource* texts,
                                                         Receipt& receipt) {
  run::PassageRenderer renderer(query.plan.terms, *query.plan.budget);
  std::vector<MaterializedHit> hits;
  hits.reserve(winners.size());
  for (index::ScoredHit& winner : winners) {
    // The document is moved out of the map, so each shipped one serves a single winner.
    if (auto document = shipped.extract(winner.identity)) {
      KORVEL_TRY(
          hit, hit_from_document(query, std::move(winner), std::move(document.mapped()), renderer));
      hits.push_back(std::move(hit));
      continue;
    }
    // `winner` is not moved here, because the fallback below still needs its identity, score and
    // passages.
    auto local = run::materialize_hit(query.local_units.units, winner, query.params.omit_fields,
                                      texts, renderer);
    if (!local) {
      // Running out of budget is told apart from an unreadable document: it fails the whole call,
      // and no hit is counted.
      if (query.plan.budget->is_over()) return request_over();
      base::log_event(LogLevel::Warn, "server",
                      "no node could materialize a merged winner; shipping it without text or "
                      "fields (receipt: hits_unmaterialized)",
                      {{"namespace", query.view->name},
                       {"doc", identity_text(winner.identity)},
                       {"detail", local.error().message()}});
      ++receipt.hits_unmaterialized;
      // Puts a hit in `local` in place of the error, so the dereference below holds on both paths.
      KORVEL_TRY_ASSIGN(local, hit_from_document(query, std::move(winner), {}, renderer));
    }
    hits.push_back(*std::move(local));
  }
  return hits;
}

}  // namespace korvel::server::fanout
