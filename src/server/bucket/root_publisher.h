// Everything that changes a namespace's root. A root carries the epoch of its publisher, and every
// tenure begins by rewriting it, so that a swap which a former writer still has under way finds
// another version and fails. cas_state.h says what callers may rely on.
//
// Threads: any; the calls for one namespace come one at a time, under its write gate.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "server/bucket/resolved_root.h"
#include "server/bucket/tenures.h"

namespace korvel::server {

struct RootPublication {
  uint64_t epoch = 0;                     // of the tenure that the view was reconciled in
  std::optional<RootVersion> replaces{};  // the view's own; none for a namespace's first root
  std::span<const SealedSegment> segments{};
  uint64_t next_position = 0;
  PartBuckets buckets{};
  CommitMode commit_mode = CommitMode::Memory;
  uint64_t ttl_ms = 0;
  uint32_t analyzer_version = 0;
  StatsSnapshot stats{};
  std::optional<std::string_view> schema{};  // its stored descriptor
};

class RootPublisher {
 public:
  RootPublisher(const Bucket& bucket, Tenures& tenures, const base::Clock& clock)
      : bucket_(bucket), tenures_(tenures), clock_(clock) {}

  // Makes sure that the root carries `epoch`. Returns its version; none if there is no root.
  Result<std::optional<std::string>> claim_root(const std::string& name, uint64_t epoch);
  Result<RootVersion> publish_root(const std::string& name, const RootPublication& publication);
  Status branch(const std::string& source, const std::string& target, uint64_t target_epoch);
  Status publish_tombstone(const std::string& name, uint64_t epoch);

 private:
  // Clears away what a deleted namespace of this name has left.
  Status prepare_first_root(const std::string& name, uint64_t epoch);
  // Returns the new version.
  Result<std::string> swap_root(const std::string& name, const manifest::RootPointer& root,
                                const std::optional<std::string>& expected_version);
  Status remove_root(const std::string& name, uint64_t epoch);

  const Bucket& bucket_;
  Tenures& tenures_;
  const base::Clock& clock_;
};

}  // namespace korvel::server
