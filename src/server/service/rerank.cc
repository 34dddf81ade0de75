/*
 * Reorders the head of a result list by the scores of a reranker. rerank_outcome() picks one text
 * for each candidate, passes them with the query terms to the scorer, and lets reorder() permute
 * the hits in place before the list is cut. The texts are views into the hits, so the scoring has
 * to be over before a hit moves.
 */
#include "server/service/rerank.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/assert.h"
#include "base/result.h"
#include "base/utf8.h"

namespace korvel::server::service {
namespace {

// What a hit without a passage is judged by: so many characters of the field of this name.
constexpr std::string_view TEXT_FIELD = "text";
// Counts characters, not bytes: 512 characters of two bytes each make a text of 1024 bytes.
constexpr size_t TEXT_FIELD_CHARS_MAX = 512;

// Cuts at the first byte of character count + 1, so a character is not split. With "aéb" and a
// count of 2, the bytes at 0 and 1 start characters, the one at 2 continues, and the one at 3
// starts the third: the result is the 3 bytes of "aé".
std::string_view first_chars(std::string_view text, size_t count) {
  for (size_t at = 0; at < text.size(); ++at) {
    const bool starts_char = !base::is_utf8_continuation(text[at]);
    if (starts_char && count-- == 0) return text.substr(0, at);
  }
  return text;
}

// Only the first passage counts; if its text is empty, later passages are not tried. With no field
// either, the text is empty, but the hit still has its place among the candidates.
std::string_view candidate_text(const MaterializedHit& hit) {
  if (!hit.passages.empty() && !hit.passages.front().text.empty()) return hit.passages.front().text;
  const std::string* field = hit.fields.find(TEXT_FIELD);
  return field != nullptr ? first_chars(*field, TEXT_FIELD_CHARS_MAX) : std::string_view();
}

// Sorts the scored hits among their own places. For A to D with scores 1, NaN, 3, 2 the places are
// 0, 2, 3 and the best first are 2, 3, 0, which gives C B D A.
void reorder(std::span<MaterializedHit> hits, std::span<const float> scores) {
  std::vector<size_t> places;
  for (size_t place = 0; place < hits.size(); ++place) {
    // NaN has to stay out of the sort, as it compares false with everything and would break the
    // ordering that the sort relies on.
    if (!std::isnan(scores[place])) places.push_back(place);
  }
  std::vector<size_t> best_first = places;
  std::ranges::stable_sort(best_first, [&](size_t a, size_t b) { return scores[a] > scores[b]; });
  std::vector<MaterializedHit> sorted;
  sorted.reserve(places.size());
  // Goes through a second vector, because writing straight into the places would overwrite hits
  // not yet moved.
  for (const size_t place : best_first) sorted.push_back(std::move(hits[place]));
  for (size_t i = 0; i < places.size(); ++i) hits[places[i]] = std::move(sorted[i]);
}

}  // namespace

Status rerank_outcome(RerankScorer scorer, uint64_t depth, uint64_t k, QueryOutcome& outcome) {
  // A depth beyond the list means the whole list. A depth of 0 still calls the scorer, with no
  // documents.
  const auto candidates = std::span(outcome.hits).first(std::min(depth, outcome.hits.size()));
  std::vector<std::string_view> texts;
  texts.reserve(candidates.size());
  for (const MaterializedHit& hit : candidates) texts.push_back(candidate_text(hit));
  // If the scorer fails, the call returns here with the hits neither reordered nor cut.
  KORVEL_TRY(scores, scorer(fmt::to_string(fmt::join(outcome.analyzed_terms, " ")), texts));
  // reorder() reads a score for each candidate, so a shorter list would be read past its end.
  KORVEL_ASSERT(scores.size() == candidates.size(), "the reranker scores every candidate");
  reorder(candidates, scores);
  // Cut only after the reordering, so a hit from below k can still rise into the answer.
  if (outcome.hits.size() > k) outcome.hits.resize(k);
  return {};
}

}  // namespace korvel::server::service
