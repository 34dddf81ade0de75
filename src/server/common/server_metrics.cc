/*
 * Turns the live counters of a node into a map from name to number, for reporting. A structured
 * binding takes the struct apart and each counter is then loaded once into the map, so the code
 * holds no lock and changes no counter.
 */
#include "server/common/server_metrics.h"

namespace korvel::server {

// The bindings are references, as a Counter holds an atomic and can't be copied. They follow the
// order of declaration in ServerMetrics, not the names: if two fields trade places there, they
// must trade places here too, or each is reported under the other's name without an error from the
// compiler.
std::map<std::string, uint64_t> ServerMetrics::snapshot() const {
  // A new counter doesn't compile before it is reported.
  const auto& [queries_total, queries_cached_total, writes_total, documents_written_total,
               seals_total, writes_shed_total, hydrations_total, hydrations_peer_total,
               hydrations_s3_total, hydration_peer_bytes_total, hydration_s3_bytes_total,
               hydrations_peer_rejected_total, hydration_backoff_skips_total, bundle_serves_total,
               bundle_serve_bytes_total, bundle_serves_shed_total, exec_work_total,
               exec_work_response_bytes_total, materialize_docs_total,
               materialize_docs_documents_total, hits_unmaterialized_total, exec_stats_total,
               evictions_total, merges_total, merge_documents_rewritten_total, local_gc_swept_total,
               local_gc_orphans] = *this;
  // The keys are typed by hand and must differ: the map keeps one entry per key, so a repeated one
  // would hide a counter. The map also sorts them, so bundle_serve_bytes_total comes first
  // whatever the order here.
  return {
      {"queries_total", queries_total.value()},
      {"queries_cached_total", queries_cached_total.value()},
      {"writes_total", writes_total.value()},
      {"documents_written_total", documents_written_total.value()},
      {"seals_total", seals_total.value()},
      {"writes_shed_total", writes_shed_total.value()},
      {"hydrations_total", hydrations_total.value()},
      {"hydrations_peer_total", hydrations_peer_total.value()},
      {"hydrations_s3_total", hydrations_s3_total.value()},
      {"hydration_peer_bytes_total", hydration_peer_bytes_total.value()},
      {"hydration_s3_bytes_total", hydration_s3_bytes_total.value()},
      {"hydrations_peer_rejected_total", hydrations_peer_rejected_total.value()},
      {"hydration_backoff_skips_total", hydration_backoff_skips_total.value()},
      {"bundle_serves_total", bundle_serves_total.value()},
      {"bundle_serve_bytes_total", bundle_serve_bytes_total.value()},
      {"bundle_serves_shed_total", bundle_serves_shed_total.value()},
      {"exec_work_total", exec_work_total.value()},
      {"exec_work_response_bytes_total", exec_work_response_bytes_total.value()},
      {"materialize_docs_total", materialize_docs_total.value()},
      {"materialize_docs_documents_total", materialize_docs_documents_total.value()},
      {"hits_unmaterialized_total", hits_unmaterialized_total.value()},
      {"exec_stats_total", exec_stats_total.value()},
      {"evictions_total", evictions_total.value()},
      {"merges_total", merges_total.value()},
      {"merge_documents_rewritten_total", merge_documents_rewritten_total.value()},
      {"local_gc_swept_total", local_gc_swept_total.value()},
      {"local_gc_orphans", local_gc_orphans.value()},
  };
}

}  // namespace korvel::server
