/*
 * Sweeps once through the tables outside a compaction job while keys come in ascending order. The
 * constructor sorts them by first key; may_exist() moves them from `ahead_` to `spanning_` as keys
 * reach them and drops them once passed, so a smaller key later would miss some. The plain
 * pointers stay valid because `state_` is held.
 */
#include "peladb/family/older_versions.h"

#include <algorithm>
#include <utility>

#include "peladb/memtable/mem_table.h"
#include "peladb/table/bloom.h"
#include "peladb/table/table_reader.h"

namespace peladb {

OlderVersions::OlderVersions(CfStateRef state, const std::set<uint64_t>& inputs,
                             const Comparator& comparator, std::string_view low,
                             std::string_view high)
    : state_(std::move(state)), order_(comparator) {
  // One that is empty now can only gain later writes, which are newer than what the job drops.
  const auto add_memtable = [&](const MemTable& memtable) {
    if (!memtable.empty()) memtables_.push_back(&memtable);
  };
  add_memtable(*state_->active);
  for (const auto& immutable : state_->immutables) add_memtable(*immutable->memtable);
  for (const auto& level : state_->levels) {
    for (const TableRef& table : *level) {
      if (inputs.contains(table->id()) || order_.less(table->meta().largest, low) ||
          order_.less(high, table->meta().smallest)) {
        continue;
      }
      ahead_.push_back(table.get());
    }
  }
  std::ranges::sort(ahead_, [&](const Table* a, const Table* b) {
    return order_.less(b->meta().smallest, a->meta().smallest);
  });
}

OlderVersions::~OlderVersions() = default;

bool OlderVersions::may_contain(Candidate& candidate, std::string_view key, uint64_t hash) {
  if (candidate.reader == nullptr) {
    auto reader = candidate.table->reader();
    if (!reader) return true;  // a table that can't be opened may hold anything
    candidate.reader = std::move(*reader);
  }
  return candidate.reader->may_contain(key, hash);
}

bool OlderVersions::may_exist(std::string_view key, uint64_t sequence) {
  // Nothing lies below 0, and `sequence - 1` would wrap.
  if (sequence == 0) return false;
  // A hit returns before the sweep below; the next key catches up, as both loops compare with the
  // key alone.
  for (const MemTable* const memtable : memtables_) {
    if (memtable->find(key, sequence - 1) != nullptr) return true;
  }
  std::erase_if(spanning_, [&](const Candidate& candidate) {
    return order_.less(candidate.table->meta().largest, key);
  });
  while (!ahead_.empty() && !order_.less(key, ahead_.back()->meta().smallest)) {
    // A table can lie between two keys: with b and then f asked for, one from c to d is dropped
    // unopened.
    if (!order_.less(ahead_.back()->meta().largest, key)) {
      spanning_.push_back({ahead_.back(), nullptr});
    }
    ahead_.pop_back();
  }
  if (spanning_.empty()) return false;
  const uint64_t hash = bloom_hash(key);
  return std::ranges::any_of(
      spanning_, [&](Candidate& candidate) { return may_contain(candidate, key, hash); });
}

}  // namespace peladb
