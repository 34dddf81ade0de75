// What a node has done since it started, as ServerStats reports it. The counters live in memory
// only, and nothing reads one to decide anything.
//
// Threads: any thread may count and take snapshots, without a lock. A snapshot is not one moment:
// of two counters that move together it may show one moved and the other not yet.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>

namespace korvel::server {

class Counter {
 public:
  void add(uint64_t amount = 1) { value_.fetch_add(amount, std::memory_order_relaxed); }
  void set(uint64_t value) { value_.store(value, std::memory_order_relaxed); }
  uint64_t value() const { return value_.load(std::memory_order_relaxed); }

 private:
  std::atomic<uint64_t> value_{0};
};

struct ServerMetrics {
  // Runs of the query core: a Query, a variant of a MultiQuery, a QueryStream of full results.
  Counter queries_total;
  Counter queries_cached_total;

  Counter writes_total;  // completed batches
  Counter documents_written_total;
  Counter seals_total;        // segments materialized into local storage
  Counter writes_shed_total;  // at the tail's ceiling

  Counter hydrations_total;  // segments installed, from either source
  Counter hydrations_peer_total;
  Counter hydrations_s3_total;
  Counter hydration_peer_bytes_total;  // fetched, whether installed or not
  Counter hydration_s3_bytes_total;
  Counter hydrations_peer_rejected_total;  // bundles of peers that were refused at install
  Counter hydration_backoff_skips_total;   // segments passed over because they failed lately

  Counter bundle_serves_total;  // begun
  Counter bundle_serve_bytes_total;
  Counter bundle_serves_shed_total;

  Counter exec_work_total;
  Counter exec_work_response_bytes_total;
  Counter materialize_docs_total;
  Counter materialize_docs_documents_total;  // asked for
  Counter hits_unmaterialized_total;         // winners sent without text or fields
  Counter exec_stats_total;

  Counter evictions_total;
  Counter merges_total;  // outputs installed
  Counter merge_documents_rewritten_total;
  Counter local_gc_swept_total;
  Counter local_gc_orphans;  // set, not added to: what the latest pass found

  // Every counter under its field's name, those at zero too.
  std::map<std::string, uint64_t> snapshot() const;
};

}  // namespace korvel::server
