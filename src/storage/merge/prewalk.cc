/*
 * Merges the sorted dictionaries of all inputs through a heap that holds the next term of each.
 * One walk over the merged terms fills the dictionary, counts the posting frames and sets the cuts
 * between ranges. The filter comes last, as it is built from the finished dictionary.
 */
#include "storage/merge/prewalk.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "base/fork_join.h"
#include "base/result.h"
#include "base/saturating.h"
#include "storage/format/posting_frame.h"
#include "storage/lanes/base_lanes.h"
#include "storage/read/segment_walk.h"

namespace korvel::storage::merge_stream {
namespace {

constexpr size_t HASHES_PER_TASK = 1'024;
// What a term costs beside its postings, in postings.
constexpr uint64_t TERM_WEIGHT = 8;

// The terms of all inputs in byte order, each once, with the sum of its document frequencies.
class DictionaryMerge {
 public:
  using Term = DocumentFrequencyWalk::Term;

  Status open(MergeInputs inputs) {
    for (const auto& input : inputs) KORVEL_TRY_VOID(advance(walks_.emplace_back(*input)));
    return {};
  }

  // The term is valid until the next call.
  Result<std::optional<Term>> next() {
    if (heads_.empty()) return std::nullopt;
    // Copied, because the walks advance below while the term is still compared and then returned.
    // Two inputs with `a` in 3 and 2 documents give one `a` with 5.
    term_ = heads_.front().term.term;
    uint64_t frequency = 0;
    while (!heads_.empty() && heads_.front().term.term == term_) {
      std::ranges::pop_heap(heads_, comes_after);
      const Head head = heads_.back();
      heads_.pop_back();
      frequency = base::saturating_add(frequency, head.term.document_frequency);
      KORVEL_TRY_VOID(advance(*head.walk));
    }
    return Term{.term = term_, .document_frequency = frequency};
  }

 private:
  struct Head {
    Term term;
    DocumentFrequencyWalk* walk;
  };

  // Reversed, as the standard heap functions keep the largest element on top.
  static bool comes_after(const Head& a, const Head& b) { return a.term.term > b.term.term; }

  Status advance(DocumentFrequencyWalk& walk) {
    KORVEL_TRY(term, walk.next());
    if (!term) return {};
    heads_.push_back({.term = *term, .walk = &walk});
    std::ranges::push_heap(heads_, comes_after);
    return {};
  }

  // A deque, since the heads point into it and a growing vector would move the walks.
  std::deque<DocumentFrequencyWalk> walks_;
  std::vector<Head> heads_;  // of the walks that have not ended; a heap with the smallest on top
  std::string term_;
};

TermFilter term_filter_of(const LaneEntries& dictionary) {
  std::vector<FilterHash> hashes(dictionary.size());
  base::ForkJoinPool::shared().parallel_ranges(
      hashes.size(), HASHES_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
          hashes[i] = term_hash(dictionary[i].key_suffix.substr(1));
        }
      });
  return TermFilter::build(std::move(hashes));
}

}  // namespace

Result<Prewalk> prewalk(MergeInputs inputs, uint64_t postings_per_range) {
  DictionaryMerge terms;
  KORVEL_TRY_VOID(terms.open(inputs));
  Prewalk found;
  uint64_t in_range = 0;
  while (true) {
    KORVEL_TRY(next, terms.next());
    if (!next) break;
    const auto [term, frequency] = *next;
    // The cut is made at the next term, which the closed range excludes. At a limit of 20, terms
    // with frequencies 5 and 4 weigh 13 and 12; the third term finds 25 and becomes the end.
    if (in_range >= postings_per_range) {
      found.range_ends.emplace_back(term);
      in_range = 0;
    }
    in_range += TERM_WEIGHT + frequency;
    // Rounded up for each term, so a partly filled last frame counts as a whole one and no frame
    // is shared between terms.
    found.frame_count += (frequency + POSTINGS_PER_FRAME - 1) / POSTINGS_PER_FRAME;
    add_dictionary_entry(found.dictionary, term, static_cast<uint32_t>(found.term_count()));
  }
  found.term_filter = term_filter_of(found.dictionary);
  return found;
}

}  // namespace korvel::storage::merge_stream
