/*
 * Answers the vector and the sparse part of a query on one unit and turns what is found into
 * identities with scores. For vectors, the tail's runs are searched one by one and merged, while a
 * segment gets its searcher from ProberCache: a partitioned index that is probed leaf by leaf, or
 * a flat one that is searched directly. For sparse terms, tail and segment differ only in where
 * postings and identities come from, and share the scoring. A failure becomes a text that begins
 * with the stage it happened in.
 */
#include "server/query/channel_legs.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/stored_ivf.h"
#include "storage/read/stored_vectors.h"
#include "vector/space/flat_index.h"

namespace korvel::server::query {
namespace {

namespace channels = storage::channels;
using IdentityFilter = std::optional<vector::FlatVectorIndex::Filter>;

// A template because the layers below fail with different error types; all it needs of them is
// message(). A failed probe reads "ivf probe: " and then that message.
template <typename Error>
std::unexpected<std::string> failed_at(std::string_view stage, const Error& error) {
  return std::unexpected(fmt::format("{}: {}", stage, error.message()));
}

// Keeps the order of the candidates, so they must come in ranked best first.
ChannelHits hits_of(std::span<const vector::VectorCandidate> candidates) {
  std::vector<coordinator::ChannelHit> hits;
  hits.reserve(candidates.size());
  for (const auto& [key, score] : candidates) hits.push_back({key.identity, score});
  return hits;
}

// What the search of a unit's vectors asks for, however they are kept.
struct VectorRequest {
  std::span<const float> query;
  uint64_t k;
  uint64_t nprobe;
  IdentityFilter filter;
  // May be null; only probe() makes use of it.
  SharedThreshold* threshold;
};

ChannelHits search_exactly(const vector::FlatVectorIndex& index, const VectorRequest& request,
                           std::string_view stage) {
  const auto found =
      index.search(request.query, request.k, vector::ScopeSelector::Any, request.filter);
  return found ? hits_of(*found) : failed_at(stage, found.error());
}

// Each run of the tail's documents has an index of its own.
ChannelHits search_tail(const UnitCells& cells, const VectorRequest& request) {
  // Takes up to k hits from each run, since all of the k best may lie in a single one. With k = 10
  // and three runs, up to 30 are gathered, sorted and cut to 10.
  std::vector<vector::VectorCandidate> best;
  for (const auto& run : cells.tail_vectors) {
    const auto found =
        run->search(request.query, request.k, vector::ScopeSelector::Any, request.filter);
    if (!found) return failed_at("tail vector search", found.error());
    best.insert(best.end(), found->begin(), found->end());
  }
  // Stable, so that candidates that rank equal stay in the order of the runs.
  std::ranges::stable_sort(best, vector::ranks_before);
  if (best.size() > request.k) best.resize(request.k);
  return hits_of(best);
}

// `stage` is left at what was being read.
Result<VectorSearcher> load_searcher(const storage::SegmentReader& segment,
                                     const storage::ChannelRef& generation,
                                     std::string_view& stage) {
  // The centroid model decides the kind of index: if there is one, the generation is partitioned,
  // and the flat records are not looked for.
  KORVEL_TRY(model, channels::load_centroid_model(segment, generation));
  if (model) {
    return VectorSearcher{.prober = std::make_shared<vector::IvfProber>(*std::move(model))};
  }
  // Moved on only after the model was read, so an error above is still reported under the caller's
  // stage, "vector meta".
  stage = "vector records";
  KORVEL_TRY(exact,
             storage::load_vector_segment(segment.db(), segment.segment(), generation.digest));
  if (exact) {
    return VectorSearcher{.exact = std::make_shared<vector::FlatVectorIndex>(*std::move(exact))};
  }
  // Having neither form is fine for a generation that counts no vectors: both pointers stay null,
  // and search_generation() gives no hits.
  if (generation.count == 0) return VectorSearcher{};
  // The caches would keep an answer without these vectors even after the segment is repaired.
  return storage::corrupt_segment(segment.segment(), "v_vec",
                                  "the generation's vectors are absent");
}

ChannelHits probe(const storage::SegmentReader& segment, const storage::ChannelRef& generation,
                  const vector::IvfProber& prober, const VectorRequest& request,
                  ProberCache& probers) {
  // Gets a leaf through the cache and translates errors on the way: the cache works with
  // ServerError, the probe expects a StorageError. A storage cause is handed on as it is; anything
  // else becomes Corrupt with its message.
  const auto kept_leaf = [&](uint32_t id) -> storage::Result<channels::SharedLeaf> {
    auto leaf = probers.leaf(generation.digest, id, [&]() -> Result<ProberCache::Leaf> {
      return channels::load_ivf_leaf(segment, generation, id, prober.model().dim);
    });
    if (leaf) return *std::move(leaf);
    if (const auto* read = leaf.error().as<ServerError::Storage>()) {
      return std::unexpected(read->cause);
    }
    return std::unexpected<storage::StorageError>(
        storage::StorageError::Corrupt{leaf.error().message()});
  };
  // Offers the scores found so far to the threshold that units share, and returns its current
  // value to the probe. NaN is held back, because SharedThreshold::offer() requires a number: NaN
  // would pass its first comparison and upset the heap.
  const auto share_scores = [&](std::span<const double> scores) {
    for (const double score : scores) {
      if (!std::isnan(score)) request.threshold->offer(score);
    }
    return request.threshold->value();
  };
  vector::IvfSearchParams params{.nprobe = request.nprobe};
  // Set only with a threshold at hand, as the lambda dereferences it unchecked.
  if (request.threshold != nullptr) params.share_scores = share_scores;
  const auto found = channels::probe_stored_ivf(segment, generation, prober,
                                                {.query = request.query,
                                                 .k = request.k,
                                                 .selector = vector::ScopeSelector::Any,
                                                 .filter = request.filter,
                                                 .params = params},
                                                kept_leaf);
  return found ? hits_of(found->hits) : failed_at("ivf probe", found.error());
}

ChannelHits search_generation(const storage::SegmentReader& segment,
                              const storage::ChannelRef& generation, const VectorRequest& request,
                              ProberCache& probers) {
  // Passed by reference to load_searcher(), which changes it as it proceeds, so that after a
  // failure it names the step that was reached.
  std::string_view stage = "vector meta";
  const auto searcher = probers.searcher(generation.digest,
                                         [&] { return load_searcher(segment, generation, stage); });
  if (!searcher) return failed_at(stage, searcher.error());
  const auto& [prober, exact] = **searcher;
  if (prober != nullptr) return probe(segment, generation, *prober, request, probers);
  if (exact != nullptr) return search_exactly(*exact, request, "exact vector search");
  return {};
}

ChannelHits score_impacts(const ChannelSearch& search, const index::ImpactPostings& postings,
                          index::impact::IdentityOf identity_of,
                          std::span<const index::SparseTerm> terms) {
  // Dereferences `admitted`, so it is passed on below only if there is a filter; without one the
  // scorer gets nullopt.
  const auto admits = [&](uint32_t docno) { return search.admitted->contains(docno); };
  const auto found = index::impact::score_sparse(
      postings, identity_of, terms, search.k,
      search.admitted != nullptr ? std::optional<index::impact::DocnoFilter>(admits)
                                 : std::nullopt);
  if (!found) return failed_at("sparse search", found.error());
  std::vector<coordinator::ChannelHit> hits;
  hits.reserve(found->size());
  for (const index::SparseHit& hit : *found) hits.push_back({hit.identity, hit.score});
  return hits;
}

}  // namespace

ChannelHits search_vectors(const ChannelSearch& search, std::span<const float> query,
                           uint64_t nprobe, ProberCache& probers) {
  // A filter that admits nothing is settled here, before any vector is read. This differs from
  // nullptr, which admits all documents.
  if (search.admitted != nullptr && search.admitted->empty()) return {};
  const QueryUnit& unit = search.unit;
  // Vectors are keyed by identity but the filter holds docnos, so each identity is looked up in
  // the unit first. One that has no docno here is not admitted.
  const auto admits = [&](const index::DocVersionId& identity) {
    const auto docno = unit.docno_of_identity(identity);
    return docno && search.admitted->contains(*docno);
  };
  const VectorRequest request{
      .query = query,
      .k = search.k,
      .nprobe = nprobe,
      .filter = search.admitted != nullptr ? IdentityFilter(admits) : std::nullopt,
      .threshold = search.vector_threshold};
  if (unit.is_tail()) return search_tail(search.cells, request);
  if (!unit.record()->vector) return {};
  return search_generation(*unit.segment(), *unit.record()->vector, request, probers);
}

ChannelHits search_impacts(const ChannelSearch& search, std::span<const index::SparseTerm> terms) {
  const QueryUnit& unit = search.unit;
  if (unit.is_tail()) {
    // Scoring works on docnos, which mean something only within their unit; this gives the
    // identity for the hit. The tail looks it up in its document, a segment in its array of
    // identities.
    const auto identity_of = [&](uint32_t docno) { return unit.tail()->document(docno).identity; };
    return score_impacts(search, index::impact::postings_of(*unit.tail(), terms), identity_of,
                         terms);
  }
  if (!unit.record()->impact) return {};
  const auto postings = channels::load_impact_terms(*unit.segment(), *unit.record()->impact, terms);
  if (!postings) return failed_at("impact lane", postings.error());
  const auto identity_of = [&](uint32_t docno) { return unit.segment()->base().identities[docno]; };
  return score_impacts(search, *postings, identity_of, terms);
}

}  // namespace korvel::server::query
