// The nodes of the manifest tree, which lists a namespace's sealed segments in the bucket: one
// index names a leaf for each time bucket of segments. A node never changes and is addressed by the
// digest of its bytes, so that equal parts of successive states are the same objects.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/digest.h"
#include "manifest/tree_error.h"

namespace korvel::manifest {

struct LeafSegment {
  static constexpr size_t RECORD_BYTES_MAX = 1024 * 1024;

  uint64_t segment = 0;  // its slot
  uint64_t bucket = 0;   // its cluster key
  std::array<uint64_t, 3> reserved{};
  uint64_t publisher_value = 0;  // given by the publisher, the same in a whole publish
  uint64_t doc_count = 0;
  uint64_t writer_epoch = 0;                  // of the publisher's lease
  std::optional<base::ContentDigest> bundle;  // names the segment's bundle; older nodes have none
  std::string record;                         // the segment record in its standalone form

  // A namespace that has lost all its segments has one entry that stands for none. It only keeps
  // the publisher's value and epoch.
  bool only_keeps_floor() const { return doc_count == 0 && !bundle; }

  bool operator==(const LeafSegment&) const = default;
};

// Objects of the storage engine that are published with a leaf.
struct PartRecord {
  static constexpr size_t NAMES_MAX = 4096;
  static constexpr size_t NAME_BYTES_MAX = 4096;
  static constexpr size_t BLOB_BYTES_MAX = 1024 * 1024;

  std::vector<std::string> object_names;
  std::string blob;

  bool operator==(const PartRecord&) const = default;
};

struct ManifestNode {
  static constexpr size_t PARTS_MAX = 4096;

  struct Child {
    uint64_t bucket;
    base::ContentDigest child;

    bool operator==(const Child&) const = default;
  };
  struct Index {
    std::vector<Child> children;  // publishers write them by ascending bucket

    bool operator==(const Index&) const = default;
  };
  struct Leaf {
    std::vector<LeafSegment> segments;  // publishers write them by ascending segment
    std::vector<PartRecord> parts;

    bool operator==(const Leaf&) const = default;
  };

  std::variant<Index, Leaf> value;

  std::string encode() const;
  // Bytes that don't have the digest that named them are refused unread.
  static Result<ManifestNode> decode(std::string_view bytes, const base::ContentDigest& expected);

  bool operator==(const ManifestNode&) const = default;
};

}  // namespace korvel::manifest
