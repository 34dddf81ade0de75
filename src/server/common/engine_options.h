// The settings that a node runs with. `serve` fills them once; they never change afterwards, so any
// thread may read them. docs/ and the catalog say what each setting means.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/limits.h"
#include "server/common/cas_options.h"
#include "server/common/roles.h"
#include "storage/lanes/segment_capacity.h"
#include "vector/space/vector_metric.h"

namespace korvel::config {
class Settings;
}

namespace korvel::server {

// A quarter of the processors, at least 2 and at most 8.
uint64_t default_seal_concurrency();

struct EngineOptions {
  // Everything that has a setting. What comes from flags of `serve` keeps its default.
  static EngineOptions from_settings(const config::Settings& settings);

  // From flags.
  Roles roles{};
  std::optional<CasOptions> bucket{};
  bool shared_tier = false;

  // Found out when the node opens: its data belong to a bucket, and it runs without one. It only
  // reads then, for what it stored would be gone once it has its bucket again.
  bool lacks_its_bucket = false;

  base::Limits limits{};

  // The storage database; without a value its own default holds.
  std::optional<uint64_t> max_open_readers{};
  std::optional<uint64_t> max_open_reader_bytes{};
  std::optional<uint64_t> block_cache_mb{};
  std::optional<uint64_t> segment_base_cache_mb{};
  std::optional<uint64_t> lane_cache_mb{};
  std::optional<uint64_t> data_block_kib{};
  std::optional<std::string> compression{};

  // Writes and seals.
  uint64_t seal_threshold = 256;
  uint64_t seal_bytes = 16 << 20;  // 0: the size of its texts never makes a tail due
  uint64_t seal_concurrency = default_seal_concurrency();
  std::chrono::milliseconds seal_wait{5'000};
  uint64_t max_tail_docs = 0;  // 0: the ceiling follows from the drain window
  std::chrono::milliseconds tail_drain_window{0};
  uint64_t dedup_history = 4096;
  bool default_commit_s3 = false;
  uint64_t bucket_width_ms = 86'400'000;  // of the time buckets that segments are cut into

  storage::SegmentCapacity segment_capacity{};  // what tests make smaller

  // What a segment holds beside its text index.
  bool impacts = true;
  vector::VectorMetric vector_metric = vector::VectorMetric::Cosine;
  uint64_t ivf_min_vectors = 4096;

  // Queries.
  uint64_t ivf_nprobe = 8;
  uint64_t prober_cache_bytes = 64 << 20;
  uint64_t result_cache_bytes = 16 << 20;

  // Merges.
  std::chrono::milliseconds merge_quiet_window{300'000};
  uint64_t merge_target_docs = 65'536;
  uint64_t merge_max_segments = 16;
  uint64_t merge_bp_min_docs = 65'536;
  uint64_t merge_bp_ceiling_docs = 0;
  uint64_t merge_stream_min_docs = 16'384;
  uint64_t merge_stream_chunk_docs = 8192;

  // Which segments of a bucket this node keeps, and how it gets them.
  std::chrono::milliseconds heartbeat_interval{5'000};
  uint64_t replication_factor = 2;
  uint64_t cache_capacity_bytes = 0;  // 0: unbounded
  std::chrono::milliseconds eviction_grace{30'000};
  bool text_locality_bucket = false;
  bool p2p_hydration = false;
  std::chrono::milliseconds p2p_first_sign_wait{2'000};  // see FetchLimits
  std::chrono::milliseconds seed_stagger{30'000};
  uint64_t p2p_serve_concurrency = 2;
  uint64_t p2p_serve_mbps = 0;  // 0: unlimited
};

}  // namespace korvel::server
