/*
 * Answers what configuration data means in use: which codec a name or a level stands for, why a
 * family's settings can't be used, and which partition a key falls into. A partition lookup takes
 * one of two paths, by what the scheme holds: a PartitionFn decides by itself, or matching_rule()
 * scans the prefix rules. The lookups of name and prefix share that scan, so both follow the same
 * rule for a key.
 */
#include "peladb/common/options.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "base/unicode.h"

namespace peladb {

namespace {

// The rule whose prefix is the longest that `key` starts with; among equally long ones the last.
const PartitionRule* matching_rule(const std::vector<PartitionRule>& rules, std::string_view key) {
  const PartitionRule* best = nullptr;
  for (const PartitionRule& rule : rules) {
    // An empty prefix matches every key but gives way to any longer match, so it acts as a
    // fallback. With the rules "a" and "ab", the key "abc" ends at "ab" whichever of them comes
    // first.
    if (key.starts_with(rule.prefix) &&
        (best == nullptr || rule.prefix.size() >= best->prefix.size())) {
      best = &rule;
    }
  }
  return best;
}

// The message for the first two rules with one prefix, `name_of` telling what each stands for.
template <typename Rule>
std::optional<std::string> duplicate_prefix(const std::vector<Rule>& rules, std::string Rule::*name,
                                            std::string_view what, std::string_view names) {
  // Visits each pair once; the earliest rule that has a twin is reported, together with the
  // nearest twin behind it.
  for (size_t i = 0; i < rules.size(); ++i) {
    for (size_t j = i + 1; j < rules.size(); ++j) {
      if (rules[i].prefix != rules[j].prefix) continue;
      return fmt::format(
          "duplicate {} prefix {} ({} {} and {})", what, korvel::base::quoted(rules[i].prefix),
          names, korvel::base::quoted(rules[i].*name), korvel::base::quoted(rules[j].*name));
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<Compression> parse_compression(std::string_view name) {
  const std::string lower = korvel::base::to_ascii_lower_case(name);
  if (lower == "none") return Compression::None;
  if (lower == "snappy") return Compression::Snappy;
  if (lower == "lz4") return Compression::Lz4;
  if (lower == "zstd") return Compression::Zstd;
  if (lower == "lz4fast" || lower == "lz4_fast") return Compression::Lz4Fast;
  if (lower == "deflate" || lower == "flate") return Compression::Deflate;
  return std::nullopt;
}

std::string_view to_string(SyncMode mode) {
  switch (mode) {
    case SyncMode::None:
      return "None";
    case SyncMode::Full:
      return "Full";
    case SyncMode::Interval:
      return "Interval";
  }
  // Reached only by a value that is none of the enumerators.
  return "?";
}

std::string_view to_string(WalLayout layout) {
  return layout == WalLayout::Unified ? "Unified" : "PerColumnFamily";
}

// The checks run one after the other and only the first problem is reported.
std::optional<std::string> ColumnFamilyConfig::validate() const {
  if (auto message =
          duplicate_prefix(partition_rules, &PartitionRule::name, "partition", "rules")) {
    return message;
  }
  if (auto message = duplicate_prefix(tier_rules, &TierRule::tier, "tier", "tiers")) return message;
  if (target_file_size == 0) return "target_file_size must be non-zero";
  if (data_block_size == 0) return "data_block_size must be non-zero";
  if (l1_base_bytes == 0) return "l1_base_bytes must be non-zero";
  // Zero switches a limit off, so the two are compared only when both are set. Equal limits pass.
  if (soft_pending_compaction_bytes != 0 && hard_pending_compaction_bytes != 0 &&
      hard_pending_compaction_bytes < soft_pending_compaction_bytes) {
    return fmt::format(
        "soft_pending_compaction_bytes ({}) exceeds hard_pending_compaction_bytes ({})",
        soft_pending_compaction_bytes, hard_pending_compaction_bytes);
  }
  return std::nullopt;
}

Compression ColumnFamilyConfig::compression_at(uint32_t level) const {
  // This return also keeps size() - 1 below from wrapping around on an empty list.
  if (level_compression.empty()) return compression;
  // With three codecs listed, level 9 takes the one at index 2.
  return level_compression[std::min<size_t>(level, level_compression.size() - 1)];
}

std::optional<std::string> PartitionScheme::partition_name(std::string_view key) const {
  if (const auto* derived = std::get_if<std::shared_ptr<const PartitionFn>>(&scheme_)) {
    return (*derived)->partition_name(key);
  }
  const PartitionRule* rule = matching_rule(std::get<std::vector<PartitionRule>>(scheme_), key);
  if (rule == nullptr) return std::nullopt;
  return rule->name;
}

// The result is a view into `key` and is valid only as long as the key's bytes are.
std::optional<std::string_view> PartitionScheme::partition_prefix(std::string_view key) const {
  if (const auto* derived = std::get_if<std::shared_ptr<const PartitionFn>>(&scheme_)) {
    // substr() stops at the end of the key, so a prefix_len() of 4 gives just "ab" for the key
    // "ab".
    return key.substr(0, (*derived)->prefix_len(key));
  }
  const PartitionRule* rule = matching_rule(std::get<std::vector<PartitionRule>>(scheme_), key);
  if (rule == nullptr) return std::nullopt;
  return key.substr(0, rule->prefix.size());
}

}  // namespace peladb
