// The corpus statistics that a root pins, and their form in the bucket.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace korvel::server {

// Over the documents that a publication accounts for; lengths are in tokens.
struct StatsSums {
  uint64_t doc_count = 0;
  uint64_t total_len = 0;
  uint64_t passage_count = 0;
  uint64_t passage_total = 0;
};

// As it stands, that of an empty namespace.
struct StatsSnapshot {
  bool flag = false;  // stored, but set by no writer
  uint64_t doc_count = 0;
  double avg_doc_len = 1.0;
  double avg_passage_len = 1.0;
  uint64_t segment_count = 0;  // of the root; 0 in the older form

  static StatsSnapshot of(const StatsSums& sums, uint64_t segment_count);

  bool operator==(const StatsSnapshot&) const = default;
};

std::string encode_stats_snapshot(const StatsSnapshot& snapshot);
// None for bytes of no known form, which means that no statistics are pinned.
std::optional<StatsSnapshot> parse_stats_snapshot(std::string_view bytes);

}  // namespace korvel::server
