// Names a plan together with the statistics that it is scored with: all that decides which
// documents its text leg matches and how they score. The digest never leaves the node.
//
// Functions without state; any thread may call them.
#pragma once

#include <string>

#include "base/digest.h"
#include "coordinator/unit_query.h"
#include "index/score.h"

namespace korvel::coordinator {

// The plan's query, if it has one, must have a digest, as everything parsed or decoded has.
base::ContentDigest plan_digest(const UnitQuery& plan, const index::PinnedStats& stats);

// The texts by which these parts of a plan enter its digest.
std::string debug_text(const Selection& selection);
std::string debug_text(ScoreMode mode);
std::string debug_text(const index::PffParams& params);
std::string debug_text(const schema::TypedRange& range);

}  // namespace korvel::coordinator
