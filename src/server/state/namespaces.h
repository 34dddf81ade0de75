// Creating, deleting and branching namespaces, and setting their schema and retention.
//
// Threads: any. Each change holds the namespace's write gate from its first look to its end.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "server/state/seals.h"

namespace korvel::server {

class Namespaces {
 public:
  // `cas` is nullptr without a bucket.
  Namespaces(const EngineOptions& options, CasState* cas, ViewTable& views, Publisher& publisher,
             Reconciler& reconciler, Seals& seals)
      : options_(options),
        cas_(cas),
        views_(views),
        publisher_(publisher),
        reconciler_(reconciler),
        seals_(seals) {}

  // engine.h says what they take and return.
  Status create_namespace(std::string_view name, std::optional<CommitMode> mode,
                          uint32_t analyzer_version);
  Status delete_namespace(std::string_view name, bool confirm);
  Status branch_namespace(const std::string& source, const std::string& target);
  Result<base::ContentDigest> set_schema(std::string_view name, std::string_view proto_source);
  Result<std::optional<base::ContentDigest>> get_schema(std::string_view name);
  Result<uint32_t> set_retention(std::string_view name, uint64_t ttl_ms, uint64_t drop_before_ms);

 private:
  Result<CommitMode> resolve_commit_mode(std::optional<CommitMode> asked) const;
  Status check_no_branches(const NamespaceView& view) const;
  // Seals until what the tail holds now is in segments. The caller holds no gate.
  Status seal_present_tail(const std::string& name);
  Result<SharedView> writable_view(const std::string& name);
  Status publish_branch(const WriteGate& source, const WriteGate& target);

  const EngineOptions& options_;
  CasState* const cas_;
  ViewTable& views_;
  Publisher& publisher_;
  Reconciler& reconciler_;
  Seals& seals_;
};

}  // namespace korvel::server
