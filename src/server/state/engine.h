// The state of a node: its database, the views of its namespaces, its caches and, with a bucket,
// all that coordinates it with other nodes. Services and jobs reach the node only through here. An
// Engine has no lock and no rules of its own: it forwards to the collaborators of this folder.
//
// Threads: any number at once. Opening starts none; a test calls the one-pass functions itself.
// Lifetime: whoever uses an Engine from a thread joins that thread before the Engine goes.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/digest.h"
#include "base/request_budget.h"
#include "server/common/engine_options.h"
#include "server/common/server_error.h"
#include "server/state/write_request.h"
#include "server/view/document_fetch.h"
#include "server/view/namespace_view.h"

namespace korvel::objstore {
class ObjectStore;
}
namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

class CasState;
class Membership;
class Merges;
class ProberCache;
class Residency;
class ResultCache;
struct ServerMetrics;
class Units;

// What a node takes from the world around it.
struct EngineEnvironment {
  const base::Clock& clock = base::Clock::system();
  // In place of the store that the options' bucket URL names.
  std::shared_ptr<objstore::ObjectStore> store{};
};

class Engine {
 public:
  // Rebuilds every namespace's view from the directory and, with a bucket, from that.
  static Result<std::unique_ptr<Engine>> open(const std::string& data_dir, EngineOptions options,
                                              const EngineEnvironment& environment = {});
  // Lets running seals end and drops queued ones. Flushes nothing and releases no lease.
  ~Engine();
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  // Both once, before the node serves. With a bucket: the WAL flusher, the heartbeat, the refresh
  // of roots, the hydrator and, for a writer, the lease renewer. Without one there are none.
  Status start_jobs();
  // Without a sealer every seal that is due runs inside the write that makes it so.
  Status start_sealer(uint64_t workers, uint64_t depth);

  const EngineOptions& options() const;
  const base::Clock& clock() const;
  const std::string& node_id() const;
  storage::StorageDb& storage();
  ServerMetrics& metrics();
  ResultCache& result_cache();
  ProberCache& prober_cache();
  Units& units();
  Merges& merges();
  // nullptr without a bucket.
  CasState* cas();
  Membership* membership();
  Residency* residency();

  // The namespace's current view, discovered from the bucket when this node has none yet.
  Result<SharedView> view(std::string_view name);
  // nullptr in place of a discovery: it waits for no gate, no bucket and no peer.
  Result<SharedView> known_view(std::string_view name);
  // The views that this node has, ascending by name.
  Result<std::vector<SharedView>> list_namespaces();
  // The namespaces that this node writes: without a bucket all, else those whose lease it holds.
  Result<std::map<std::string, CommitMode>> namespace_names();
  // The segments of all views, and those that running seals and merges have begun to store.
  Result<std::vector<storage::SegmentRef>> live_segments();

  // Without a mode the node's default holds; an analyzer version of 0 is the default too.
  Status create_namespace(std::string_view name, std::optional<CommitMode> mode,
                          uint32_t analyzer_version);
  Status delete_namespace(std::string_view name, bool confirm);
  Status branch_namespace(std::string_view source, std::string_view target);
  // Returns the digest of the compiled schema.
  Result<base::ContentDigest> set_schema(std::string_view name, std::string_view proto_source);
  // None when the namespace has no schema.
  Result<std::optional<base::ContentDigest>> get_schema(std::string_view name);
  // Returns the number of time buckets dropped.
  Result<uint32_t> set_retention(std::string_view name, uint64_t ttl_ms, uint64_t drop_before_ms);

  Result<WriteAck> write(WriteRequest request);
  // Seals the oldest documents of the tail, or waits for the seal that is running.
  Status seal(std::string_view name);
  bool is_sealing(std::string_view name);

  Result<ExportPage> export_page(
      std::string_view name, std::string_view cursor, DocumentParts parts,
      const base::RequestBudget& budget = base::RequestBudget::unlimited());
  Result<FetchedDocuments> get_documents(
      std::string_view name, std::span<const std::string> doc_ids,
      std::span<const index::DocVersionId> versions, DocumentParts parts,
      base::RequestBudget& budget = base::RequestBudget::unlimited());
  // NamespaceUnserveable unless this node can read every segment of the view.
  Status namespace_stats(const NamespaceView& view);

  // The gauges by name; one that has no source, or has not been measured yet, is left out.
  Result<std::map<std::string, double>> stats_snapshot();
  Result<uint64_t> text_elided_segment_count();
  // Whether the node holds the segments that placement gives it; always without a bucket.
  bool serving_ready();

  // One pass each of the jobs of start_jobs(); nothing without a bucket.
  // Follows the roots that other nodes have published, and lets go of the shared tier's tables that
  // none of them lists any more. Returns the number of views replaced. It asks no peer.
  uint64_t refresh_roots();
  // Fetches what placement gives this node, and evicts what it gives to others. Silent peers can
  // hold it up for minutes.
  void hydrator_pass();
  void renew_leases();

 private:
  struct Parts;
  explicit Engine(std::unique_ptr<Parts> parts);

  const std::unique_ptr<Parts> parts_;
};

}  // namespace korvel::server
