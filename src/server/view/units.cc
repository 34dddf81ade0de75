/*
 * Opens the units that a query reads from a view. Sealed segments are opened one by one, and one
 * that can't be used is put on the dropped list while the rest go on; the variants differ in which
 * segments they choose, whether they fetch absent ones first, and whether the tail is added at the
 * end. The tail is indexed run by run in cells that belong to the runs, so tails that share a run
 * share its index. The object's own changing state is the set of segments already reported as
 * absent, which has its own lock.
 */
#include "server/view/units.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/fork_join.h"
#include "base/log.h"
#include "base/result.h"
#include "server/bucket/bucket_text_source.h"
#include "server/common/engine_call.h"
#include "server/residency/residency.h"
#include "server/view/tail_cells.h"
#include "server/view/tail_vectors.h"
#include "storage/database/segment_markers.h"
#include "storage/read/segment_reader.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

// Passes an error through untouched. An empty tail gives no cell, and then no unit is added for
// it.
Result<OpenUnits> with_tail(Result<OpenUnits> open, const NamespaceView& view) {
  if (!open) return open;
  KORVEL_TRY(tail, Units::tail_segment_cell(view));
  if (tail) open->units.emplace_back(std::move(tail));
  return open;
}

// The keys are the debug texts that open_chosen_segments() puts into dropped units, so the two
// must be formed alike.
std::unordered_set<std::string> listed_among(const std::unordered_set<std::string>& segments,
                                             const NamespaceView& view) {
  std::unordered_set<std::string> listed;
  for (const SealedSegment& segment : view.sealed()) {
    std::string text = debug_text(segment.record.segment);
    if (segments.contains(text)) listed.insert(std::move(text));
  }
  return listed;
}

// Runs are small enough to be indexed on this thread alone, which the lock of the cell demands.
Result<index::SharedRun> index_of(const Tail::Run& run, uint32_t analyzer_version) {
  return run.cells.text.get([&]() -> Result<index::SharedRun> {
    // These pointers only borrow: the run holds the documents while the index is built.
    std::vector<const TailDoc*> docs;
    docs.reserve(run.docs.size());
    for (const Tail::Doc& doc : run.docs) docs.push_back(doc.get());
    return std::make_shared<const index::SegmentRun>(
        index::SegmentBuilder::build(docs, analyzer_version));
  });
}

}  // namespace

Result<OpenUnits> Units::open_units(const NamespaceView& view) {
  return with_tail(open_segments(view), view);
}

Result<OpenUnits> Units::open_hydrated_units(const NamespaceView& view,
                                             const base::RequestBudget& budget,
                                             std::optional<size_t> limit) {
  return with_tail(open_hydrated_segments(view, budget, limit), view);
}

// Opens twice at most. If the first attempt drops nothing, or there is nothing to fetch with, its
// result is final and no place is asked for. Otherwise it fetches and opens all segments anew, and
// whatever is still absent is listed as dropped again.
Result<OpenUnits> Units::open_hydrated_segments(const NamespaceView& view,
                                                const base::RequestBudget& budget,
                                                std::optional<size_t> limit, Place place) {
  {
    // Its readers end here: a damaged copy can't be replaced while it has one.
    KORVEL_TRY(open, open_segments(view));
    if (open.dropped.empty() || residency_ == nullptr) return open;
  }
  // Declared out here so that the place is held until the second opening is done, not just during
  // the fetch.
  std::optional<EngineCallPermit> permit;
  if (place == Place::Take) {
    KORVEL_TRY(taken, EngineCallPermit::take_for_fetch());
    permit.emplace(std::move(taken));
  }
  residency_->hydrate_for_use({view.name, view.sealed()}, limit, budget);
  return open_segments(view);
}

Result<OpenUnits> Units::open_segments(const NamespaceView& view) {
  return open_chosen_segments(view, [](const SealedSegment&) { return true; });
}

// Names that match no unit of this view are passed over without an error, so the caller may get
// fewer units than it named.
Result<OpenUnits> Units::open_named_units(const NamespaceView& view,
                                          std::span<const coordinator::UnitDigest> named) {
  using coordinator::UnitDigest;
  const std::set<UnitDigest> names(named.begin(), named.end());
  const auto is_named = [&](const SealedSegment& segment) {
    return names.contains(UnitDigest::sealed(segment.record.base_digest));
  };
  // Those who should have a segment are asked before the others, so it is still needed here.
  if (residency_ != nullptr && !residency_->queued_for_eviction().empty()) {
    for (const SealedSegment& segment : view.sealed())
      if (is_named(segment)) residency_->keep_for_use({&segment, 1});
  }
  Result<OpenUnits> open = open_chosen_segments(view, is_named);
  if (!names.contains(UnitDigest::tail())) return open;
  return with_tail(std::move(open), view);
}

Result<OpenUnits> Units::open_chosen_segments(
    const NamespaceView& view, base::FunctionRef<bool(const SealedSegment&)> is_chosen) {
  // Read once for the whole loop. The binary search below relies on this list being sorted by
  // segment.
  const std::vector<storage::SegmentRef> evicted_soon = residency_ != nullptr
                                                            ? residency_->queued_for_eviction()
                                                            : std::vector<storage::SegmentRef>();
  OpenUnits open;
  // One more than the segments, for the tail that with_tail() may add.
  open.units.reserve(view.sealed().size() + 1);
  for (const SealedSegment& segment : view.sealed()) {
    if (!is_chosen(segment)) continue;
    const storage::SegmentRef& ref = segment.record.segment;
    // Treated as dropped without trying to open it. It is not reported as absent, since nothing
    // has shown it to be unreadable.
    if (std::ranges::binary_search(evicted_soon, ref)) {
      open.dropped.push_back({debug_text(ref), "queued for placement eviction (QX-124)"});
    } else if (auto reader = open_segment(segment)) {
      open.units.emplace_back(std::move(*reader), segment.record);
    } else {
      open.dropped.push_back({debug_text(ref), reader.error().message()});
      // An unreadable segment does not fail the call, but failing to get the lock of the absent
      // set does.
      KORVEL_TRY_VOID(report_absent(view, open.dropped.back()));
    }
  }
  return open;
}

// A reader that opens is not enough: with a residency, the segment must also pass its check, or
// the reader is given up and the error returned.
storage::Result<std::unique_ptr<storage::SegmentReader>> Units::open_segment(
    const SealedSegment& segment, std::shared_ptr<storage::TextSource> texts) const {
  KORVEL_TRY(reader,
             storage::SegmentReader::open(storage_, segment.record.segment, std::move(texts)));
  // After the reader, which keeps a purge from undoing what is found here.
  if (residency_ != nullptr) KORVEL_TRY_VOID(residency_->check_resident(segment));
  return reader;
}

// Logs a segment the first time it is found absent in its namespace. The lock covers only the set
// and is released before anything is written out.
Status Units::report_absent(const NamespaceView& view, const DroppedUnit& unit) {
  {
    KORVEL_TRY(guard, absent_lock_.lock());
    // Kept to about twice the number of listed segments: with 10 listed, the 21st entry cuts it
    // down to those among the 10. The one just added came from this view, so it survives the cut.
    std::unordered_set<std::string>& reported = absent_[view.name];
    if (!reported.insert(unit.segment).second) return {};
    // Seals and merges bring new segments for ever, so those that are no longer listed must go.
    if (reported.size() > 2 * view.sealed().size()) reported = listed_among(reported, view);
  }
  base::log_event(base::LogLevel::Warn, "server",
                  "sealed segment is referenced but unreadable here; it is counted dropped in "
                  "receipts until hydration rebuilds it",
                  {{"namespace", view.name}, {"segment", unit.segment}, {"error", unit.reason}});
  fmt::print(stderr, "absent: {} segment {} unreadable: {}\n", view.name, unit.segment,
             unit.reason);
  return {};
}

std::shared_ptr<storage::TextSource> Units::bucket_text_source(const NamespaceView& view) const {
  // The same value as the default of open_segment(), which then opens without a source of texts.
  if (bucket_ == nullptr) return nullptr;
  return std::make_shared<BucketTextSource>(*bucket_, view.sealed());
}

Result<std::shared_ptr<const index::JoinedSegment>> Units::tail_segment_cell(
    const NamespaceView& view) {
  if (view.tail.empty()) return nullptr;
  // Two levels of cells: this one belongs to the whole tail, those in index_of() to single runs.
  // After a write the outer one is built anew, but full runs bring their index along.
  return view.tail.cells().text.get([&]() -> Result<std::shared_ptr<const index::JoinedSegment>> {
    const std::vector<Tail::Run> runs = view.tail.runs();
    // Sized beforehand, so each thread writes to its own element and needs no lock.
    std::vector<Result<index::SharedRun>> built(runs.size());
    base::parallel_for(runs.size(),
                       [&](size_t i) { built[i] = index_of(runs[i], view.analyzer_version); });
    std::vector<index::SharedRun> indexed;
    // Errors are looked at only here, after all threads are done, and the first in the order of
    // the runs is returned. That order is also kept for the joined segment.
    for (const Result<index::SharedRun>& result : built) {
      KORVEL_TRY(run, result);
      indexed.push_back(std::move(run));
    }
    return std::make_shared<const index::JoinedSegment>(std::move(indexed), view.tail.run_terms());
  });
}

Result<UnitCells> Units::unit_cells(const NamespaceView& view, bool vector_leg) const {
  using Index = vector::FlatVectorIndex;
  UnitCells cells;
  // No vectors are indexed if the query has no vector leg or the namespace no dimension.
  if (!vector_leg || !view.vector_dim) return cells;
  for (const Tail::Run& run : view.tail.runs()) {
    KORVEL_TRY(index, run.cells.vectors.get([&]() -> Result<std::shared_ptr<const Index>> {
      vector::VectorSet vectors = vectors_of(run.docs);
      // A run without vectors gets a null index, which is left out below, so there may be fewer
      // indexes than runs.
      if (vectors.size() == 0) return nullptr;
      auto built = Index::create(std::move(vectors), metric_);
      if (!built) return internal_failure("tail vector build: " + built.error().message());
      return std::make_shared<const Index>(std::move(*built));
    }));
    if (index) cells.tail_vectors.push_back(std::move(index));
  }
  return cells;
}

Status Units::check_serveable(const NamespaceView& view) {
  // Segments queued for eviction count as dropped here too, so they make the view unserveable.
  KORVEL_TRY(open, open_segments(view));
  return check_none_dropped(view, open);
}

uint64_t Units::text_elided_segment_count(const NamespaceView& view) const {
  // A marker that can't be read counts as not elided, so the number may be too low but the call
  // does not fail.
  return std::ranges::count_if(view.sealed(), [&](const SealedSegment& segment) {
    return storage::writer::read_text_elided_marker(storage_, segment.record.segment)
        .value_or(false);
  });
}

Status check_none_dropped(const NamespaceView& view, const OpenUnits& open) {
  if (open.dropped.empty()) return {};
  // The error carries the number of all dropped units, but the name and reason of the first alone.
  const DroppedUnit& first = open.dropped.front();
  return std::unexpected(ServerError::NamespaceUnserveable{view.name, open.dropped.size(),
                                                           first.segment, first.reason});
}

}  // namespace korvel::server
