// Finds the documents in which some words follow one another, as `sequence_imm` over their streams
// would.
//
// Threads: constant; any number may match at once. Lifetime: the words must outlive it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "index/score.h"
#include "server/query/term_probe.h"

namespace korvel::server::query {

class PhraseMatcher {
 public:
  // Up to as many words as an operator takes, and at least one. The statistics only decide which of
  // them is looked for first.
  PhraseMatcher(std::span<const std::string> words, const index::PinnedStats& stats);

  // Ascending. Fails when the request is over.
  IndexResult<std::vector<uint32_t>> docnos(const QueryUnit& unit,
                                            const base::RequestBudget& budget) const;

 private:
  // Each word once: a walk holds all positions of the document that it stands on.
  struct Word {
    TermProbe probe;
    uint64_t doc_freq;
    std::vector<uint32_t> places{};  // in the phrase
  };

  IndexResult<bool> follow_one_another(std::span<TermWalk> walks,
                                       std::vector<int64_t>& starts) const;

  std::vector<Word> words_;  // the rarest first
};

}  // namespace korvel::server::query
