// The walk over the inputs' dictionaries that a streaming merge begins with. A lane's root starts
// with its number of entries, so that must be known before the first of them is made.
//
// A function without state; any thread may call it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/format/lane_entry.h"
#include "storage/format/storage_error.h"
#include "storage/format/term_filter.h"
#include "storage/merge/document_plan.h"

namespace korvel::storage::merge_stream {

struct Prewalk {
  LaneEntries dictionary;    // the merged one, as t_post has it
  uint64_t frame_count = 0;  // of postings
  TermFilter term_filter;
  // Ascending terms that cut the dictionary into ranges whose postings are merged at once.
  std::vector<std::string> range_ends;

  uint64_t term_count() const { return dictionary.size(); }
};

// A range ends with the term that brings it to `postings_per_range`.
Result<Prewalk> prewalk(MergeInputs inputs, uint64_t postings_per_range);

}  // namespace korvel::storage::merge_stream
