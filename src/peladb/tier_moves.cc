/*
 * Walks the partitions of each family that has tier rules, picks the rule that fits the name best
 * and publishes the partition on that rule's tier once its newest entry is old enough. Tiers that
 * failed are remembered for the length of one pass and skipped in all later families. A closing
 * database or a poisoned latch ends the pass early.
 */
#include "peladb/tier_moves.h"

#include <algorithm>
#include <set>
#include <string_view>

#include "base/log.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/part_publication.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

// The rule with the longest prefix of the name, the last among equals; nullptr when none fits.
const TierRule* rule_for(const std::vector<TierRule>& rules, std::string_view partition) {
  const TierRule* best = nullptr;
  for (const TierRule& rule : rules) {
    if (!partition.starts_with(rule.prefix)) continue;
    // With the prefixes "" and "log", the partition "log-7" takes "log" in whichever order the two
    // are listed.
    if (best == nullptr || rule.prefix.size() >= best->prefix.size()) best = &rule;
  }
  return best;
}

// Nothing ever moves back into the database directory.
bool is_due(const PartitionSummary& partition, const TierRule& rule, int64_t now) {
  if (rule.tier == DIRECTORY_TIER || partition.tier == rule.tier || !partition.newest) return false;
  // The clamp keeps a huge unsigned time from turning negative in the cast, which would make the
  // partition look very old.
  const int64_t age = now - static_cast<int64_t>(std::min<uint64_t>(*partition.newest, INT64_MAX));
  return age > rule.age.to_nanos();
}

}  // namespace

void tier_move_pass(DbCore& db, int64_t now) {
  if (db.shared->latch->poisoned()) return;
  const std::vector<ColumnFamilyRef> families = db.all_families();
  std::set<std::string_view> failed_tiers;
  for (const ColumnFamilyRef& family : families) {
    const std::vector<TierRule>& rules = family->config().tier_rules;
    if (rules.empty()) continue;
    for (const PartitionSummary& partition : family->partitions()) {
      const TierRule* const rule = rule_for(rules, partition.partition);
      if (rule == nullptr || !is_due(partition, *rule, now)) continue;
      if (failed_tiers.contains(rule->tier)) continue;
      const Status moved = publish_part(db, *family, partition.partition, rule->tier);
      if (moved || moved.error().is_not_found()) continue;
      if (db.shared->closing.load()) return;
      korvel::base::log_warn("peladb", "moving partition {} of {} to tier {} failed: {}",
                             partition.partition, family->name(), rule->tier,
                             moved.error().to_string());
      if (db.shared->latch->poisoned()) return;
      // Corruption lies in the one partition, so others may still go to that tier.
      if (!moved.error().is(DbError::Kind::Corruption)) failed_tiers.insert(rule->tier);
    }
  }
}

}  // namespace peladb
