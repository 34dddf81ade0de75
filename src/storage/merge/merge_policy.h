// Chooses the segments that are merged next: the smallest ones of a cluster key, for as long as
// each is no larger than those before it together. A document is so rewritten only a logarithmic
// number of times.
//
// A function without state; any thread may call it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "storage/format/segment_ref.h"
#include "storage/lanes/segment_capacity.h"
#include "storage/merge/merge_order.h"

namespace korvel::storage {

struct MergePlan {
  MergeOrder order;
  std::string namespace_name;
  std::vector<SegmentRef> inputs;  // at least two, the smallest first
  uint64_t cluster_key = 0;
  uint64_t doc_count = 0;  // of all inputs; at most MERGED_DOCS_MAX
};

namespace merge_policy {

inline constexpr size_t INPUTS_MAX = 64;

struct Candidate {
  SegmentRef segment;
  uint64_t doc_count = 0;
  uint32_t analyzer_version = 0;
  SegmentLoad load{};  // as far as it is known
};

struct NamespaceSegments {
  std::string name;
  std::vector<Candidate> candidates;         // all its sealed segments
  std::vector<uint64_t> hot_cluster_keys{};  // ascending; still being written to, so left alone
};

// The settings merge.* of these names.
struct Settings {
  uint64_t target_docs = 0;
  uint64_t max_segments = 0;
  uint64_t bp_min_docs = 0;
  uint64_t bp_ceiling_docs = 0;
  SegmentLoad load_max = SegmentCapacity().load;  // of a merged segment
};

// Of the groups of one cluster key and analyzer version, the first of those with most segments.
std::optional<MergePlan> plan(std::span<const NamespaceSegments> namespaces,
                              const Settings& settings);

}  // namespace merge_policy

}  // namespace korvel::storage
