// The levels as compaction sees them: only tables that this database may rewrite and delete.
#include <algorithm>
#include <charconv>
#include <limits>

#include "peladb/column_family.h"

namespace peladb {

namespace {

// A table on a shared tier that another database published. Its object name ends in
// "<nonce of its database>-<table number>"; one that can't be read is nobody's we know.
bool is_foreign(const TableMeta& meta, const std::optional<uint64_t>& own_nonce) {
  if (!meta.object) return false;
  std::string_view name = *meta.object;
  if (const size_t slash = name.rfind('/'); slash != name.npos) name.remove_prefix(slash + 1);
  if (name.starts_with('+')) name.remove_prefix(1);
  uint64_t nonce = 0;
  const char* const end = name.data() + name.size();
  const auto [next, error] = std::from_chars(name.data(), end, nonce, 16);
  return error != std::errc() || next == end || *next != '-' || own_nonce != nonce;
}

uint64_t saturating_add(uint64_t a, uint64_t b) {
  uint64_t sum;
  return __builtin_add_overflow(a, b, &sum) ? std::numeric_limits<uint64_t>::max() : sum;
}

uint64_t saturating_multiply(uint64_t a, uint64_t b) {
  uint64_t product;
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

}  // namespace

TableList ColumnFamily::own_tables(uint32_t level) const {
  const CfStateRef current = state();
  TableList tables;
  if (level >= current->levels.size()) return tables;
  for (const TableRef& table : current->level(level)) {
    if (!is_foreign(table->meta(), shared_->instance_nonce)) tables.push_back(table);
  }
  return tables;
}

uint64_t ColumnFamily::level_bytes(uint32_t level) const {
  uint64_t bytes = 0;
  for (const TableRef& table : own_tables(level)) bytes += table->meta().size_bytes();
  return bytes;
}

void ColumnFamily::update_compaction_debt() {
  uint64_t debt = 0;
  // Families that only drop whole tables never merge, so they owe nothing.
  if (config_.compaction_style == CompactionStyle::Leveled) {
    if (own_tables(0).size() > std::max<uint32_t>(config_.l0_compaction_trigger, 1)) {
      debt = level_bytes(0);
    }
    uint64_t target = config_.l1_base_bytes;
    const auto levels = static_cast<uint32_t>(state()->levels.size());
    for (uint32_t level = 1; level < levels; ++level) {
      const uint64_t bytes = level_bytes(level);
      if (bytes > target) debt = saturating_add(debt, bytes - target);
      target = saturating_multiply(target, std::max<uint64_t>(config_.level_size_ratio, 2));
    }
  }
  pending_compaction_bytes_.store(debt, std::memory_order_relaxed);
  wake_waiters();
}

}  // namespace peladb
