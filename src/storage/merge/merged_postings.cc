#include "storage/merge/merged_postings.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "base/result.h"
#include "storage/format/try_in_parallel.h"

namespace korvel::storage {

MergedPostings::MergedPostings(MergeInputs inputs, const DocumentPlan& plan) {
  // In the order of their first documents: unless their identities interleave, the postings of a
  // term then need no sorting.
  std::vector<size_t> order(inputs.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](size_t input) {
    return plan.docno_maps[input].empty() ? 0 : plan.docno_maps[input].front();
  });
  for (const size_t input : order) inputs_.emplace_back(*inputs[input], plan.docno_maps[input]);
}

Result<index::PostingsMap> MergedPostings::read_until(std::optional<std::string_view> end) {
  std::vector<index::PostingsMap> parts(inputs_.size());
  KORVEL_TRY_VOID(try_in_parallel(inputs_.size(), [&](size_t i) -> Status {
    KORVEL_TRY_ASSIGN(parts[i], inputs_[i].read_until(end));
    return {};
  }));
  return index::PostingsMap::merge(std::move(parts));
}

Result<index::PostingsMap> MergedPostings::Input::read_until(std::optional<std::string_view> end) {
  index::PostingsMapBuilder part;
  std::vector<uint32_t> docnos;
  while (true) {
    if (!held_back_) {
      KORVEL_TRY_ASSIGN(held_back_, walk_.next());
    }
    if (!held_back_ || (end && held_back_->term >= *end)) return std::move(part).finish();

    // The walk has checked that the docnos are those of the segment.
    algebra::PostingList postings = held_back_->postings;
    docnos.resize(postings.size());
    std::ranges::transform(postings.docnos, docnos.begin(),
                           [&](uint32_t docno) { return docno_map_[docno]; });
    postings.docnos = docnos;
    part.append(held_back_->term, postings);
    held_back_.reset();
  }
}

}  // namespace korvel::storage
