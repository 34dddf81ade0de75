/*
 * Finds the documents that hold at least one token and gives each the positions 1 up to its
 * length. find_doc leaves the length in length_ for load_windows to use.
 */
#include "planner/any_stream.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace korvel::planner {

std::span<const uint32_t> PositionRun::first(uint32_t count) {
  // A longer run joins the old ones instead of replacing them, so spans handed out earlier keep
  // their storage: asking for 1500 after 1024 adds a run of 2048.
  if (runs_.empty() || runs_.back().size() < count) {
    const size_t doubled = runs_.empty() ? 1024 : 2 * runs_.back().size();
    auto& run = runs_.emplace_back(std::max<size_t>(count, doubled));
    std::iota(run.begin(), run.end(), 1);
  }
  return std::span(runs_.back()).first(count);
}

AnyStream::AnyStream(const index::UnitReader& unit, std::shared_ptr<PositionRun> positions)
    : WindowStream(unit.doc_count()), unit_(unit), positions_(std::move(positions)) {}

uint32_t AnyStream::find_doc(uint32_t target) {
  for (const uint32_t end = unit_.doc_count(); target < end; ++target) {
    length_ = unit_.doc_len(target);
    if (length_ > 0) return target;
  }
  return algebra::NO_DOCUMENT;
}

algebra::WindowList AnyStream::load_windows() { return {.starts = positions_->first(length_)}; }

}  // namespace korvel::planner
