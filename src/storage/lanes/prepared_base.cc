/*
 * Builds all lanes of a segment in parallel, then derives the descriptor from them. Each job fills
 * its own members of one PreparedBase, so they share nothing that needs a lock. The roots wait
 * until all lanes are complete, and the digest comes last because it covers the roots. The derived
 * entries are carried along without entering either.
 */
#include "storage/lanes/prepared_base.h"

#include <utility>

#include "base/fork_join.h"
#include "base/result.h"
#include "storage/format/lane_root.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/pass_lane.h"

namespace korvel::storage {

Result<PreparedBase> prepare_base(const index::IndexSegment& segment,
                                  const FieldBitmaps& field_bitmaps) {
  PreparedBase prepared;
  const auto lane = [&](BaseLane id) -> LaneEntries& {
    return prepared.lanes[static_cast<size_t>(id)];
  };

  // Written by job 4 alone, and read only after parallel_for has joined the jobs.
  Status filters;
  const auto build = [&](size_t job) {
    switch (job) {
      case 0: {
        PostingsLanes postings = postings_lanes(segment);
        lane(BaseLane::Postings) = std::move(postings.postings);
        lane(BaseLane::Positions) = std::move(postings.positions);
        break;
      }
      case 1:
        lane(BaseLane::Documents) = document_lane(segment);
        break;
      case 2:
        lane(BaseLane::Structures) = structure_lane(segment);
        break;
      case 3:
        prepared.pass_entries = pass_lane(segment);
        break;
      case 4:
        if (auto entries = field_bitmap_lane(field_bitmaps)) {
          lane(BaseLane::FieldBitmaps) = std::move(*entries);
        } else {
          filters = std::unexpected(entries.error());
        }
        break;
      default:
        lane(BaseLane::Statistics) = statistics_lane(segment);
    }
  };
  // Must match the switch: jobs 0 to 4 and the default. A seventh would also reach the default and
  // write the statistics twice at once.
  base::parallel_for(6, build);
  KORVEL_TRY_VOID(filters);

  prepared.descriptor.analyzer_version = segment.analyzer_version;
  prepared.descriptor.doc_count = segment.docs.size();
  base::parallel_for(BASE_LANES, [&](size_t i) {
    prepared.descriptor.lane_roots[i] = lane_root(static_cast<BaseLane>(i), prepared.lanes[i]);
  });
  prepared.descriptor.digest = base_descriptor_digest(prepared.descriptor);
  return prepared;
}

}  // namespace korvel::storage
