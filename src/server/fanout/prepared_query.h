// All that a distributed query takes from the state of its coordinator, settled before any peer is
// asked. It keeps one view and its units to the end, so that a seal or a merge meanwhile hides no
// document.
//
// Threads: one query's own.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "coordinator/unit_query.h"
#include "server/fanout/members.h"
#include "server/query/query_params.h"
#include "server/query/unit_statistics.h"
#include "server/view/namespace_view.h"
#include "server/view/query_unit.h"

namespace korvel::server {
class Engine;
}

namespace korvel::server::fanout {

// Who has the unsealed documents.
struct WriterHint {
  std::optional<std::string> address{};  // none: they are read on this node
  // The writer is dead or can't be told, and may have had more than this node knows of.
  bool out_of_reach = false;
};

struct PreparedQuery {
  const QueryParams& params;
  SharedView view;
  OpenUnits local_units;  // with the tail if that is read here
  coordinator::UnitQuery plan;
  query::UnitTotals local_parts;  // of the sealed units among them
  std::vector<base::ContentDigest> sealed_segments;
  std::vector<base::ContentDigest> missing_segments;  // those that are not among the local units
  Members members;
  WriterHint writer_hint;
};

// Whether a query has anybody to fan out to.
bool has_live_peers(Engine& engine);

// On a node with a bucket. Refuses a query that would fail on every unit. `params` must outlive the
// result.
Result<PreparedQuery> prepare_query(Engine& engine, SharedView view, const QueryParams& params);

}  // namespace korvel::server::fanout
