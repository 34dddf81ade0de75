/*
 * Turns the resolved settings into the EngineOptions of a node. Each reader fills its own group of
 * fields, and no two write the same field, so their order doesn't matter. A missing setting mostly
 * leaves the initialiser of the struct in force, but a few fields take a fallback given here
 * instead. Numbers out of bounds are raised or saturated rather than reported as errors.
 */
#include "server/common/engine_options.h"

#include <algorithm>
#include <string_view>

#include "base/process_limits.h"
#include "base/saturating.h"
#include "base/thread.h"
#include "config/settings.h"

namespace korvel::server {
namespace {

using config::Settings;
using std::chrono::milliseconds;

constexpr uint64_t MIB = uint64_t{1} << 20;
constexpr uint64_t GIB = uint64_t{1} << 30;

// A setting without a value leaves the field as it is.
void read(const Settings& settings, std::string_view key, uint64_t& field, uint64_t least = 0) {
  // The lower bound holds for the fallback as well as for a configured value: with `least` 1, a
  // configured 0 becomes 1.
  field = std::max(settings.get_u64(key).value_or(field), least);
}

void read(const Settings& settings, std::string_view key, milliseconds& field) {
  // A count beyond the signed range of milliseconds turns negative here; JobHandle::start takes a
  // negative interval for its longest one.
  if (const auto value = settings.get_u64(key)) field = milliseconds(*value);
}

void read_size(const Settings& settings, std::string_view key, uint64_t unit, uint64_t& bytes) {
  // Saturating matters because 0 can have a meaning of its own: a product that wrapped round to 0
  // would make cache_capacity_bytes unbounded.
  if (const auto value = settings.get_u64(key)) bytes = base::saturating_multiply(*value, unit);
}

void read_limits(const Settings& settings, base::Limits& limits) {
  read(settings, "limits.max_document_bytes", limits.max_document_bytes);
  read(settings, "limits.max_regex_expansion", limits.max_regex_expansion);
  read(settings, "limits.max_operator_cardinality", limits.max_operator_cardinality);
  read(settings, "limits.max_query_captures", limits.max_query_captures);
  read(settings, "limits.max_top_k", limits.max_top_k);
}

// The defaults suit a machine of 4 GiB and more. On a smaller one two caches would fill most of the
// memory, so each gets an eighth of it there, unless somebody has set more.
std::optional<uint64_t> cache_mib(const Settings& settings, std::string_view key) {
  const std::optional<uint64_t> mib = settings.get_u64(key);
  // The test for a value comes first, since at() needs the key to be there. A value from any
  // source but Default is returned uncapped, however small the machine.
  if (!mib || settings.iter().at(key).source != config::SettingSource::Default) return mib;
  // With 2 GiB of usable memory the cap is 2048 / 8 = 256 MiB; a default below that stays as it
  // is.
  return std::min(*mib, base::usable_memory() / 8 / MIB);
}

void read_database(const Settings& settings, EngineOptions& options) {
  // These optionals are assigned even when the setting is missing, and then stay empty, which
  // leaves the choice to the storage database.
  options.max_open_readers = settings.get_u64("storage.max_open_readers");
  options.max_open_reader_bytes = settings.get_u64("storage.max_open_reader_bytes");
  options.block_cache_mb = cache_mib(settings, "storage.block_cache_mb");
  options.segment_base_cache_mb = cache_mib(settings, "storage.segment_base_cache_mb");
  options.lane_cache_mb = settings.get_u64("storage.lane_cache_mb");
  options.data_block_kib = settings.get_u64("storage.data_block_kib");
  if (const auto name = settings.get_str("storage.compression")) options.compression = *name;
}

void read_writes(const Settings& settings, EngineOptions& options) {
  read(settings, "write.seal_threshold", options.seal_threshold);
  // Without the setting this becomes 0, not the 16 MiB of the struct's initialiser, so the size of
  // the texts makes no tail due.
  options.seal_bytes = settings.get_u64("write.seal_bytes").value_or(0);
  // 0 counts as not set and keeps default_seal_concurrency().
  if (const uint64_t seals = settings.get_u64("write.seal_concurrency").value_or(0); seals != 0)
    options.seal_concurrency = seals;
  read(settings, "write.seal_wait_ms", options.seal_wait);
  read(settings, "write.max_tail_docs", options.max_tail_docs);
  // The fallback of one minute replaces the initialiser, which is 0.
  options.tail_drain_window =
      milliseconds(settings.get_u64("write.tail_drain_window_ms").value_or(60'000));
  read(settings, "write.dedup_history", options.dedup_history, 1);
}

void read_search(const Settings& settings, EngineOptions& options) {
  // Only the exact text "off" disables impacts; a missing setting or another word leaves them on.
  options.impacts = settings.get_str("index.impacts") != "off";
  // A metric that doesn't parse falls back to Cosine without an error.
  options.vector_metric = vector::parse_metric(settings.get_str("vector.metric").value_or(""))
                              .value_or(vector::VectorMetric::Cosine);
  read(settings, "vector.ivf.min_vectors", options.ivf_min_vectors);
  read(settings, "vector.ivf.nprobe", options.ivf_nprobe);
  read_size(settings, "vector.prober_cache_mb", MIB, options.prober_cache_bytes);
  read_size(settings, "query.result_cache_mb", MIB, options.result_cache_bytes);
}

void read_merges(const Settings& settings, EngineOptions& options) {
  read(settings, "merge.quiet_window_ms", options.merge_quiet_window);
  read(settings, "merge.target_docs", options.merge_target_docs);
  read(settings, "merge.max_segments", options.merge_max_segments, 2);
  read(settings, "merge.bp_min_docs", options.merge_bp_min_docs);
  read(settings, "merge.bp_ceiling_docs", options.merge_bp_ceiling_docs);
  read(settings, "merge.stream_min_docs", options.merge_stream_min_docs);
  read(settings, "merge.stream_chunk_docs", options.merge_stream_chunk_docs, 1);
}

void read_residency(const Settings& settings, EngineOptions& options) {
  read(settings, "node.heartbeat_interval_ms", options.heartbeat_interval);
  read(settings, "storage.replication_factor", options.replication_factor);
  read_size(settings, "storage.cache_capacity_gb", GIB, options.cache_capacity_bytes);
  options.text_locality_bucket = settings.get_str("storage.text_locality") == "bucket";
  options.p2p_hydration = settings.get_bool("storage.p2p.hydration").value_or(false);
  read(settings, "storage.p2p.serve_concurrency", options.p2p_serve_concurrency, 1);
  read(settings, "storage.p2p.serve_mbps", options.p2p_serve_mbps);
}

}  // namespace

uint64_t default_seal_concurrency() {
  // 4 processors give 1, raised to 2; 16 give 4; 64 give 16, lowered to 8.
  return std::clamp<uint64_t>(base::available_cpus() / 4, 2, 8);
}

EngineOptions EngineOptions::from_settings(const Settings& settings) {
  EngineOptions options;
  read_limits(settings, options.limits);
  read_database(settings, options);
  read_writes(settings, options);
  read_search(settings, options);
  read_merges(settings, options);
  read_residency(settings, options);
  return options;
}

}  // namespace korvel::server
