// A whole query over a list of opened units: parses it, pins the statistics, runs the units, fuses
// the legs and materializes the winners. It knows nothing of views or of the node.
//
// Threads: any number of runs at once, each over units of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "index/analyzer.h"
#include "server/common/server_error.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"
#include "server/view/query_unit.h"

namespace korvel::server {

class ProberCache;

// One namespace as a run sees it.
struct SearchTarget {
  const OpenUnits& opened;
  ProberCache& probers;
  uint64_t default_nprobe = 8;
  UnitCells cells{};
  storage::TextSource* texts = nullptr;  // for text-elided segments
  std::shared_ptr<const schema::Schema> schema{};
  std::optional<uint32_t> vector_dim{};
  uint32_t analyzer_version = index::ANALYZER_VERSION_DEFAULT;
  CommitMode commit_mode = CommitMode::Memory;
  // Not on a node with a bucket: its peers can't see the tail, and must come to the same scores.
  bool tail_in_statistics = true;
  // When the opening of the units began, for the phases of `explain`.
  std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();

  // Of a run in which every opened unit counts as searched.
  Receipt plain_receipt() const;
};

namespace run {

enum class HitDetail : uint8_t {
  Full,
  // No passages and no fields; in unit and docno order when the query's `id_order` asks for that.
  IdsOnly,
};

// The first unit that fails fails the run.
Result<QueryOutcome> run_on_units(const SearchTarget& target, const QueryParams& params,
                                  HitDetail detail = HitDetail::Full);

}  // namespace run
}  // namespace korvel::server
