// Merges the small segments of a node's namespaces in the background, also of those that nobody
// writes: their lease is borrowed for the time. A claim in the bucket keeps other nodes from doing
// the same merge, so a node without a bucket never merges.
//
// Threads: one pass at a time.
#pragma once

#include <chrono>

#include "server/common/job_handle.h"
#include "server/common/server_error.h"

namespace korvel::server {

class Engine;

// Whether a thread renews the claim while its merge runs. Without, a pass starts no thread of its
// own, and the claim of a long merge expires.
enum class ClaimRenewal { InBackground, None };

// Gives each namespace a turn of a few merges, and begins none after a request to stop. A merge
// that fails is reported and backed off; only a bucket that fails to store a claim ends the pass.
Status merge_pass(Engine& engine, ClaimRenewal renewal, const StopFlag& stop = {});

Result<JobHandle> start_merge_sweep(Engine& engine, std::chrono::milliseconds interval);

}  // namespace korvel::server
