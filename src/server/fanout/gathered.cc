/*
 * Merges the answers of many nodes into one result of the k best hits. Each answer is checked
 * against the units that were asked for, decoded, added to the running result and cut to k again,
 * so that floor() can be read between answers. The sources record where each accepted outcome came
 * from, and the documents that a tail ships along are kept by identity. Units without an outcome
 * are handed back to the caller.
 */
#include "server/fanout/gathered.h"

#include <algorithm>
#include <set>
#include <utility>

namespace korvel::server::fanout {
namespace {

using coordinator::ChannelHit;
using coordinator::UnitDigest;

index::ScoredHit decode_hit(const wire::WireHit& message) {
  index::ScoredHit hit{
      .passages = {}, .identity = wire::identity_of(message), .score = message.score()};
  for (const auto& passage : message.passages()) {
    hit.passages.push_back(
        {.heading_path = {passage.heading_path().begin(), passage.heading_path().end()},
         .score = passage.score(),
         .section = passage.ordinal(),
         .first = passage.span_start(),
         .last = passage.span_end()});
  }
  return hit;
}

std::vector<ChannelHit> decode_channel(const auto& messages) {
  std::vector<ChannelHit> hits;
  for (const wire::WireChannelHit& hit : messages)
    hits.push_back({wire::identity_of(hit), hit.score()});
  return hits;
}

coordinator::UnitOutcome decode_outcome(const wire::UnitOutcome& message) {
  coordinator::UnitOutcome outcome{.vector_hits = decode_channel(message.vector_hits()),
                                   .sparse_hits = decode_channel(message.sparse_hits()),
                                   .omitted_bound = message.omitted_bound(),
                                   .scored = message.scored(),
                                   .skipped = message.skipped(),
                                   .frames_read = message.frames_read(),
                                   .frames_skipped = message.frames_skipped(),
                                   .skipped_bloom = message.skipped_bloom()};
  for (const wire::WireHit& hit : message.hits()) outcome.hits.push_back(decode_hit(hit));
  return outcome;
}

template <typename Hit>
void keep_first_distinct(std::vector<Hit>& sorted, index::DocVersionId Hit::*identity, uint64_t k) {
  // Equal identities must stand side by side, as unique() compares neighbours only. Repeats go
  // before the cut: with k = 2, A A B gives A B, where cutting first would leave A alone.
  sorted.erase(std::ranges::unique(sorted, {}, identity).begin(), sorted.end());
  if (sorted.size() > k) sorted.resize(k);
}

}  // namespace

std::vector<UnitDigest> Gathered::absorb_work_outcome(std::span<const UnitDigest> asked,
                                                      std::optional<Member> member,
                                                      wire::ExecuteWorkResponse response) {
  std::multiset<UnitDigest> open(asked.begin(), asked.end());
  for (wire::UnitOutcome& outcome : *response.mutable_outcomes()) {
    const UnitDigest unit{base::ContentDigest::from_bytes(outcome.unit())};
    // A unit that isn't a valid digest would pass for the tail, which only an empty one means.
    const bool is_malformed = unit.is_tail() && !outcome.unit().empty();
    // Taking the unit off the open list makes a second outcome for it, or one that wasn't asked
    // for, be ignored.
    if (!is_malformed && open.extract(unit)) add({unit, member}, outcome);
  }
  keep_best();
  return {open.begin(), open.end()};
}

std::optional<double> Gathered::floor() const {
  // With fewer than k hits, a hit of any score can still get in. With k = 3 and scores 9, 7 and 4,
  // the floor is 4.
  if (merged_.hits.size() < k_) return std::nullopt;
  return merged_.hits.back().score;
}

bool Gathered::has_tail() const {
  return std::ranges::any_of(sources_, &UnitDigest::is_tail, &HitSource::unit);
}

void Gathered::add(HitSource source, wire::UnitOutcome& outcome) {
  // The number passed on is the place that the source takes on the next line, so the order of the
  // two matters.
  merged_.add(decode_outcome(outcome), static_cast<uint32_t>(sources_.size()));
  sources_.push_back(source);
  if (!source.unit.is_tail()) return;
  for (auto* hits : {outcome.mutable_hits(), outcome.mutable_channel_docs()}) {
    for (wire::WireHit& hit : *hits) {
      // If a document is shipped twice, the first copy stays.
      if (hit.materialized())
        documents_.try_emplace(wire::identity_of(hit), ShippedDocument::from(hit));
    }
  }
}

// A document can come twice, with the same score: the writer publishes a segment a moment before
// its documents leave the tail.
void Gathered::keep_best() {
  // No limit yet, as a cut at k_ would count the repeats that the lines below remove.
  merged_.keep_best(UINT64_MAX);
  keep_first_distinct(merged_.hits, &index::ScoredHit::identity, k_);
  keep_first_distinct(merged_.vector_hits, &ChannelHit::id, k_);
  keep_first_distinct(merged_.sparse_hits, &ChannelHit::id, k_);
}

}  // namespace korvel::server::fanout
