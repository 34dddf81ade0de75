// The root pointer: the one small object of a namespace that changes. It names the immutable
// objects that make up the published state, and is replaced by compare-and-swap only.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "manifest/tree_error.h"

namespace korvel::manifest {

struct RootPointer {
  uint64_t incarnation = 0;           // the epoch of its publisher
  uint8_t commit_mode = 0;            // 1 memory, 2 S3
  uint64_t retention_ttl_ms = 0;      // 0 when none is set
  base::ContentDigest stats;          // snapshot of the statistics; all zero when there is none
  base::ContentDigest schema;         // snapshot of the schema, likewise
  base::ContentDigest ancestry;       // where a branch comes from, likewise
  base::ContentDigest segments_root;  // the tree's index
  uint32_t analyzer_version = 0;      // 0 when the stored root has none

  std::string encode() const;
  static Result<RootPointer> decode(std::string_view bytes);

  // Of the encoded form, whatever form the root was stored in.
  base::ContentDigest digest() const;

  struct ObjectRef {
    // The values are stored in quarantine records.
    enum class Kind : uint8_t { Stats = 0, Schema = 1, Ancestry = 2 };
    Kind kind;
    base::ContentDigest digest;

    bool operator==(const ObjectRef&) const = default;
  };
  // The objects that the root names beside its tree.
  std::vector<ObjectRef> object_refs() const;

  bool operator==(const RootPointer&) const = default;
};

}  // namespace korvel::manifest
