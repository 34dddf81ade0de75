// A plan and its statistics on their way to a peer. The query tree travels in its canonical form
// with its digest, and the schema as its stored descriptor, so that the peer provably runs the same
// query under the same types. What is decoded is outside input.
//
// Threads: any.
#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "coordinator/unit_query.h"
#include "server/common/server_error.h"
#include "server/fanout/peer_messages.h"
#include "server/query/lru_map.h"
#include "server/query/query_params.h"

namespace korvel::server::wire {

// The schemas of recent plans: compiling one takes much longer than most queries.
class SchemaCache {
 public:
  // nullptr for an empty descriptor.
  Result<std::shared_ptr<const schema::Schema>> compiled(const std::string& descriptor);

 private:
  static constexpr uint64_t DESCRIPTOR_BYTES_MAX = 16 << 20;  // of all together

  std::mutex mutex_;
  LruMap<std::string, std::shared_ptr<const schema::Schema>> schemas_;  // guarded by mutex_
};

// `ranges` are those of the plan as the client wrote them: the peer compiles them anew.
Result<WirePlan> encode_plan(const coordinator::UnitQuery& plan,
                             std::span<const RangeFilter> ranges);
Result<coordinator::UnitQuery> decode_plan(const WirePlan& message, SchemaCache& schemas);

WireStats encode_stats(const index::PinnedStats& stats);
// Of a term that is named twice, the later frequency holds.
Result<index::PinnedStats> decode_stats(const WireStats& message);

}  // namespace korvel::server::wire
