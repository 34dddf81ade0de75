// Collects a node's garbage in the background: that of the bucket, then that of the local store.
// Both collectors keep their state in their store, and both only log what they did or failed to do.
//
// Threads: one pass at a time, beside seals, merges and queries.
#pragma once

#include <chrono>

#include "server/common/job_handle.h"
#include "server/common/server_error.h"

namespace korvel::server {

class Engine;

struct GcOptions {
  std::chrono::milliseconds grace{0};  // between finding garbage and deleting it
  bool apply = false;                  // otherwise nothing is written or deleted
};

// Nothing without a bucket.
void bucket_gc_pass(Engine& engine, const GcOptions& options);
// Spares what a view lists, what a running seal or merge has stored, and what has a reader.
void local_gc_pass(Engine& engine, const GcOptions& options);

Result<JobHandle> start_gc_sweep(Engine& engine, std::chrono::milliseconds interval,
                                 const GcOptions& options);

}  // namespace korvel::server
