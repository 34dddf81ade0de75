// How the engine's tables are cut: one partition holds the keys of one namespace and cluster key in
// every data family, so that it can be moved to another tier as a whole.
//
// Without state; the engine calls it from any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "peladb/common/options.h"

namespace korvel::storage {

// "docs-000000000000001f"; a namespace with other characters than A-Z a-z 0-9 . _ - is written as
// "=" and its bytes in hexadecimal.
std::string format_partition_name(std::string_view namespace_name, uint64_t cluster_key);

class KorvaPartitioner : public peladb::PartitionFn {
 public:
  std::string debug_string() const override { return "KorvaPartitioner"; }
  size_t prefix_len(std::string_view key) const override;
  std::optional<std::string> partition_name(std::string_view key) const override;
  std::optional<std::string> scheme_id() const override { return "korvel.q.v1"; }
};

}  // namespace korvel::storage
