// The postings of all inputs of a merge under their merged docnos, a range of terms at a time. The
// inputs are read side by side on the fork-join pool.
//
// Threads: one at a time. Lifetime: the inputs and the plan must outlive it.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string_view>

#include "index/postings_map.h"
#include "storage/format/storage_error.h"
#include "storage/merge/document_plan.h"
#include "storage/read/segment_walk.h"

namespace korvel::storage {

class MergedPostings {
 public:
  MergedPostings(MergeInputs inputs, const DocumentPlan& plan);

  // The terms that have not been read yet and sort before `end`; without an end, all of them. No
  // call may follow an error.
  Result<index::PostingsMap> read_until(std::optional<std::string_view> end);

 private:
  class Input {
   public:
    Input(const SegmentReader& segment, std::span<const uint32_t> docno_map)
        : walk_(segment), docno_map_(docno_map) {}

    Result<index::PostingsMap> read_until(std::optional<std::string_view> end);

   private:
    TermWalk walk_;
    const std::span<const uint32_t> docno_map_;
    std::optional<TermWalk::Term> held_back_;  // read, but beyond the last range
  };

  std::deque<Input> inputs_;
};

}  // namespace korvel::storage
