/*
 * Finds the documents of a unit that hold a phrase by moving one walk for each distinct word
 * through them together. The constructor groups equal words and puts the rarest first. For each
 * document that seek_shared finds on all walks, follow_one_another compares the positions. Walk i
 * belongs to words_[i], and the position check depends on that.
 */
#include "server/query/phrase_matcher.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace korvel::server::query {
namespace {

using index::NO_DOCUMENT;

// Moves all walks to the first document from `target` on that they share.
IndexResult<uint32_t> seek_shared(std::span<TermWalk> walks, uint32_t target) {
  // The first `agreeing` walks stand on `target`. One that lands further on raises it and the
  // count starts again. With documents {3, 9} and {5, 9}, the target goes from 3 to 5 to 9, where
  // both agree.
  size_t agreeing = 0;
  while (agreeing < walks.size()) {
    TermWalk& walk = walks[agreeing];
    KORVEL_TRY_VOID(walk.seek(target));
    if (walk.doc() == NO_DOCUMENT) return NO_DOCUMENT;
    agreeing = walk.doc() == target || agreeing == 0 ? agreeing + 1 : 0;
    target = walk.doc();
  }
  return target;
}

// Leaves the starts from which one of the positions is `place` ahead. Both ascend.
void keep_followed(std::vector<int64_t>& starts, std::span<const uint32_t> positions,
                   uint32_t place) {
  // Since both lists ascend, `at` never has to go back, and starts are overwritten only where they
  // have been read. Starts {1, 5} and positions {3, 6} at place 2 want 3 and 7, so only 1 stays.
  size_t at = 0;
  size_t kept = 0;
  for (const int64_t start : starts) {
    const int64_t wanted = start + place;
    while (at < positions.size() && positions[at] < wanted) ++at;
    if (at < positions.size() && positions[at] == wanted) starts[kept++] = start;
  }
  starts.resize(kept);
}

}  // namespace

PhraseMatcher::PhraseMatcher(std::span<const std::string> words, const index::PinnedStats& stats) {
  words_.reserve(words.size());
  for (uint32_t place = 0; place < words.size(); ++place) {
    const std::string& text = words[place];
    // A repeated word only gains a place: "to be or not to be" makes four words, with "to" at
    // places 0 and 4.
    auto word =
        std::ranges::find(words_, text, [](const Word& known) { return known.probe.term(); });
    if (word == words_.end()) {
      const auto doc_freq = stats.dfs.find(text);
      // A word that the statistics don't know counts as 0 and so sorts to the front.
      words_.push_back({TermProbe(text), doc_freq == stats.dfs.end() ? 0 : doc_freq->second});
      word = std::prev(words_.end());
    }
    word->places.push_back(place);
  }
  std::ranges::sort(words_, {}, &Word::doc_freq);
}

IndexResult<std::vector<uint32_t>> PhraseMatcher::docnos(const QueryUnit& unit,
                                                         const base::RequestBudget& budget) const {
  std::vector<uint32_t> docnos;
  if (!std::ranges::all_of(words_, [&](const Word& word) { return word.probe.may_be_in(unit); })) {
    return docnos;
  }
  std::vector<TermWalk> walks;
  walks.reserve(words_.size());
  for (const Word& word : words_) {
    KORVEL_TRY(walk, word.probe.open(unit));
    if (!walk) return docnos;
    walks.push_back(*std::move(walk));
  }
  std::vector<int64_t> starts;
  for (uint32_t target = 0;;) {
    KORVEL_TRY(docno, seek_shared(walks, target));
    if (docno == NO_DOCUMENT) return docnos;
    KORVEL_TRY_VOID(check_goes_on(budget));
    KORVEL_TRY(matches, follow_one_another(walks, starts));
    if (matches) docnos.push_back(docno);
    target = docno + 1;
  }
}

// In the document that all walks stand on. `starts` is room for where the phrase may begin.
IndexResult<bool> PhraseMatcher::follow_one_another(std::span<TermWalk> walks,
                                                    std::vector<int64_t>& starts) const {
  KORVEL_TRY(of_rarest, walks.front().positions());
  const std::span<const uint32_t> places = words_.front().places;
  starts.clear();
  for (const int64_t position : of_rarest) {
    // Only starts of 1 or more count. With the word at place 2, position 5 gives start 3, while
    // position 2 would give 0 and is left out.
    if (position > places.front()) starts.push_back(position - places.front());
  }
  for (const uint32_t place : places.subspan(1)) keep_followed(starts, of_rarest, place);
  // Ends once no start is left, which spares reading the positions of the more frequent words.
  for (size_t i = 1; i < walks.size() && !starts.empty(); ++i) {
    KORVEL_TRY(positions, walks[i].positions());
    for (const uint32_t place : words_[i].places) keep_followed(starts, positions, place);
  }
  return !starts.empty();
}

}  // namespace korvel::server::query
