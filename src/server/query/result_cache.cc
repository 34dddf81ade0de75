/*
 * Keeps whole answers under a digest of the request and the view it ran on. result_cache_key feeds
 * the parameters in a fixed order to KeyHasher. insert weighs an answer with estimated_bytes,
 * stores a copy and shrinks the map to the budget; lookup hands out shared pointers to those
 * copies. The map is touched only while the lock is held.
 */
#include "server/query/result_cache.h"

#include <bit>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"

namespace korvel::server {
namespace {

// Every text comes with its length and every list with its count, so that no two requests are
// hashed as the same bytes.
class KeyHasher {
 public:
  // Always eight bytes, whatever the type of the number, so that its end needs no mark.
  void number(uint64_t value) {
    char bytes[sizeof(value)];
    base::store_be64(bytes, value);
    hasher_.update(std::string_view(bytes, sizeof(bytes)));
  }
  // Hashes the bits, so 0.0 and -0.0 give different keys. That costs at most a miss.
  void real(float value) { number(std::bit_cast<uint32_t>(value)); }
  // The length goes first: without it the terms "ab", "c" would give the same bytes as "a", "bc".
  void text(std::string_view value) {
    number(value.size());
    hasher_.update(value);
  }
  // The order of the items counts, so the same filters in another order make another key.
  template <typename Items, typename HashItem>
  void list(const Items& items, HashItem hash_item) {
    number(items.size());
    for (const auto& item : items) hash_item(item);
  }
  ResultCacheKey finish() { return hasher_.finish(); }

 private:
  base::Blake3 hasher_;
};

// What each part of an answer weighs beside its texts.
constexpr uint64_t OUTCOME_BYTES = 256;
constexpr uint64_t HIT_BYTES = 128;
constexpr uint64_t FIELD_BYTES = 48;
constexpr uint64_t PASSAGE_BYTES = 96;
constexpr uint64_t HIGHLIGHT_BYTES = 8;
constexpr uint64_t STRING_BYTES = 24;

uint64_t strings_bytes(const std::vector<std::string>& strings) {
  uint64_t bytes = 0;
  for (const std::string& text : strings) bytes += STRING_BYTES + text.size();
  return bytes;
}

}  // namespace

ResultCacheKey result_cache_key(const QueryParams& params, uint64_t view_number) {
  // Everything is taken apart, so that a new member doesn't compile before it has its place here.
  const auto& [namespace_name, terms, query, lucene, k, pff, selection, filters, ranges, vector,
               nprobe, fusion, sparse, sparse_terms, rerank_depth, omit_fields, id_order, explain,
               budget] = params;
  // They decide how an answer comes, not what is in it.
  static_cast<void>(id_order), static_cast<void>(explain), static_cast<void>(budget);

  KeyHasher key;
  key.number(view_number);
  key.text(namespace_name);
  key.list(terms, [&](const std::string& term) { key.text(term); });
  key.text(query);
  // Whether there are sparse terms is hashed apart from the terms, since a null pointer and an
  // empty list are different requests.
  for (const bool flag : {lucene, pff, omit_fields, sparse, sparse_terms != nullptr})
    key.number(flag);
  key.number(std::to_underlying(selection));
  key.number(k);
  key.list(filters, [&](const coordinator::FieldFilter& filter) {
    const auto& [field, value] = filter;
    key.text(field);
    key.text(value);
  });
  key.list(ranges, [&](const RangeFilter& range) {
    const auto& [field, lower, upper, lower_inclusive, upper_inclusive] = range;
    for (const std::string* text : {&field, &lower, &upper}) key.text(*text);
    key.number(lower_inclusive);
    key.number(upper_inclusive);
  });
  key.list(vector, [&](float value) { key.real(value); });
  key.number(static_cast<uint64_t>(fusion));
  key.number(nprobe);
  // Hashes the terms themselves and not the pointer, so that equal requests share a key.
  if (sparse_terms != nullptr) {
    key.list(*sparse_terms, [&](const index::SparseTerm& weighted) {
      const auto& [term, weight] = weighted;
      key.text(term);
      key.real(weight);
    });
  }
  key.number(rerank_depth);
  return key.finish();
}

// Adds up the lengths of the texts and a fixed weight for each part. Even an empty answer weighs
// OUTCOME_BYTES, so many small ones can't pile up for free.
uint64_t estimated_bytes(const QueryOutcome& outcome) {
  uint64_t bytes = OUTCOME_BYTES + strings_bytes(outcome.analyzed_terms);
  for (const MaterializedHit& hit : outcome.hits) {
    bytes += HIT_BYTES + hit.doc_id.size();
    for (const auto& [name, value] : hit.fields) bytes += FIELD_BYTES + name.size() + value.size();
    for (const Passage& passage : hit.passages) {
      bytes += PASSAGE_BYTES + passage.text.size() + HIGHLIGHT_BYTES * passage.highlights.size() +
               strings_bytes(passage.heading_path);
    }
  }
  return bytes;
}

// An error means that the lock failed, while a miss is a success that holds nullptr. A disabled
// cache doesn't take the lock at all.
Result<std::shared_ptr<const QueryOutcome>> ResultCache::lookup(const ResultCacheKey& key) {
  if (!is_enabled()) return nullptr;
  KORVEL_TRY(guard, lock_.lock());
  // Points into the map, so it is good only under the lock. The caller gets a copy of the shared
  // pointer, which keeps the answer alive even if it is evicted meanwhile.
  const auto* answer = answers_.find(key);
  return answer != nullptr ? *answer : nullptr;
}

Status ResultCache::insert(const ResultCacheKey& key, const QueryOutcome& outcome) {
  const uint64_t bytes = estimated_bytes(outcome);
  // Also the way out for a budget of 0, since no answer weighs less than OUTCOME_BYTES.
  if (bytes > budget_bytes_) return {};
  // Copied before the lock is taken, so that other threads don't wait for a large copy.
  auto answer = std::make_shared<const QueryOutcome>(outcome);
  KORVEL_TRY(guard, lock_.lock());
  answers_.insert(key, std::move(answer), bytes);
  // The map may exceed the budget between these two calls, but the lock hides that from other
  // threads.
  answers_.shrink_to(budget_bytes_);
  return {};
}

// Read under one lock, so that the count and the bytes belong to the same moment.
Result<ResultCacheStats> ResultCache::stats() const {
  KORVEL_TRY(guard, lock_.lock());
  return ResultCacheStats{answers_.size(), answers_.bytes(), budget_bytes_};
}

}  // namespace korvel::server
