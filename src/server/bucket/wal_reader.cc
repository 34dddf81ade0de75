/*
 * Downloads a namespace's log, turns it into documents for recovery, and deletes objects that a
 * seal has made superfluous. fetch_wal() supplies the objects that replay_wal() decodes and
 * filters. Replay and note_object() record each object's highest document in `known_`, which
 * truncate_wal() takes out, uses in place of downloads, and refills with what is still there. The
 * mutex guards only that map, and is held just for the moment of taking or merging an entry.
 */
#include "server/bucket/wal_reader.h"

#include <algorithm>
#include <cstdio>

#include <fmt/core.h>

#include "base/result.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

template <typename Batches>
std::optional<uint64_t> highest_seq_in(const Batches& batches) {
  // Stays empty when there are no documents, which differs from a highest document numbered 0.
  std::optional<uint64_t> highest;
  for (const std::string_view batch : batches) {
    const Result<TailRecordSummary> summary = summarize_tail_record(batch);
    if (summary && summary->doc_count > 0)
      highest = std::max(highest.value_or(0), summary->seq_max);
  }
  return highest;
}

// Gathers the documents of one namespace's log.
class Replay {
 public:
  Replay(const std::string& name, uint64_t floor) : name_(name), floor_(floor) {}

  // Returns the object's highest document.
  Result<std::optional<uint64_t>> add(const FetchedWalObject& fetched) {
    KORVEL_TRY(object, decode_wal_object(fetched.bytes));
    std::optional<uint64_t> highest;
    for (const std::string_view batch : object.batches) {
      KORVEL_TRY(record, decode_tail_record(batch));
      if (record.docs.empty()) continue;
      const uint64_t seq_max = seq_of(*std::ranges::max_element(record.docs, {}, seq_of));
      // Counted before the filters below, because truncation needs the highest document of the
      // whole object. With floor 100, an object that ends at 80 adds no documents to the replay
      // but is still remembered with 80.
      highest = std::max(highest.value_or(0), seq_max);
      // The floor is tested first, so a batch that lies wholly below it is neither counted nor
      // reported as relabelled.
      if (seq_max < floor_ || is_relabelled(record, fetched.name.key, object.epoch)) continue;
      for (TailDoc& doc : record.docs)
        if (seq_of(doc) >= floor_) docs_.push_back(std::move(doc));
    }
    return highest;
  }

  std::vector<TailDoc> finish() {
    if (relabelled_ > 0) {
      fmt::print(stderr,
                 "korvel: {} relabelled WAL batch(es) refused in {} (QX-093); the namespace "
                 "recovers to its authoritative tail without them\n",
                 relabelled_, name_);
    }
    order_by_identity(docs_);
    return std::move(docs_);
  }

 private:
  bool is_relabelled(const TailRecord& record, const std::string& key, uint64_t epoch) {
    // One document of another epoch is enough to refuse the whole batch.
    const auto stranger = std::ranges::find_if(
        record.docs, [&](const TailDoc& doc) { return epoch_of(doc) != epoch; });
    if (stranger == record.docs.end()) return false;
    ++relabelled_;
    fmt::print(stderr,
               "korvel: refusing a relabelled WAL batch in {}: object {} is framed under epoch {} "
               "but its documents were minted under {}. A buffer was carried across a tenure "
               "transition by an older binary; those writes were superseded at the handoff and are "
               "not authoritative.\n",
               name_, key, epoch, epoch_of(*stranger));
    return true;
  }

  const std::string& name_;
  const uint64_t floor_;
  std::vector<TailDoc> docs_;
  uint64_t relabelled_ = 0;
};

}  // namespace

Result<std::vector<FetchedWalObject>> fetch_wal(const Bucket& bucket, const std::string& name,
                                                const std::optional<Fence>& fence) {
  KORVEL_TRY(keys, list_wal(bucket, name, "listing WAL"));
  std::erase_if(keys, [&](const WalKey& key) { return fence && came_late(key, *fence); });
  // Each parallel task fills only its own slot, so no lock is needed and the order of the listing
  // survives.
  std::vector<std::optional<std::string>> bodies(keys.size());
  KORVEL_TRY_VOID(bucket.in_parallel(keys.size(), [&](size_t i) -> Status {
    KORVEL_TRY_ASSIGN(bodies[i], bucket.get_if_present(keys[i].key, "reading WAL object"));
    return {};
  }));
  std::vector<FetchedWalObject> objects;
  for (size_t i = 0; i < keys.size(); ++i)
    if (bodies[i]) objects.push_back({std::move(keys[i]), std::move(*bodies[i])});
  return objects;
}

Result<std::vector<TailDoc>> WalReader::replay_wal(const std::string& name,
                                                   std::vector<FetchedWalObject> objects,
                                                   uint64_t floor) {
  Replay replay(name, floor);
  HighestSeqs seen;
  for (FetchedWalObject& waiting : objects) {
    const FetchedWalObject object = std::move(waiting);  // freed as soon as it is decoded
    KORVEL_TRY_ASSIGN(seen[object.name.key], from_object(object.name.key, replay.add(object)));
  }
  // Reached only when every object has decoded, so a failed replay leaves the earlier knowledge in
  // place. It must precede remember(), which merges and would keep the old entries.
  forget(name);  // objects that others have truncated
  remember(name, std::move(seen));
  return replay.finish();
}

Status WalReader::truncate_wal(const std::string& name, uint64_t epoch, uint64_t watermark) {
  KORVEL_TRY(keys, list_wal(bucket_, name, "listing WAL for truncate"));
  std::erase_if(keys, [&](const WalKey& key) { return key.epoch > epoch; });
  if (keys.empty()) return {};
  // Taken out for the whole run. What note_object() adds meanwhile goes into a new entry, with
  // which the rest is merged at the end.
  const HighestSeqs known = take_known(name);

  std::mutex kept_mutex;
  // Known keys behind the last listed one are carried over unexamined, those of later epochs among
  // them. A known key before it that wasn't listed is gone from the bucket and is dropped here.
  HighestSeqs kept(known.upper_bound(keys.back().key), known.end());  // put since the listing
  const Status truncated = bucket_.in_parallel(keys.size(), [&](size_t i) -> Status {
    const std::string& key = keys[i].key;
    std::optional<uint64_t> highest;
    if (const auto found = known.find(key); found != known.end()) {
      highest = found->second;
    } else {
      // Like a removal that fails, an object that can't be fetched is left to the next seal.
      const auto bytes = bucket_.store().get(key);
      if (!bytes) return {};
      KORVEL_TRY(object, from_object(key, decode_wal_object(*bytes)));
      highest = highest_seq_in(object.batches);
    }
    // With watermark 50, an object whose highest document is 49 is removed and one with 50 stays.
    // An object without a highest document, or whose removal fails, stays as well and is
    // remembered, so the next truncation needn't fetch it.
    if (highest && *highest < watermark && bucket_.store().remove(key)) return {};
    const std::lock_guard lock(kept_mutex);
    kept.emplace(key, highest);
    return {};
  });
  // Done before the status is returned, so that one damaged object doesn't cost the knowledge of
  // the others.
  remember(name, std::move(kept));
  return truncated;
}

void WalReader::note_object(const std::string& name, std::string key,
                            std::span<const std::string> batches) {
  remember(name, {{std::move(key), highest_seq_in(batches)}});
}

void WalReader::forget(const std::string& name) { take_known(name); }

WalReader::HighestSeqs WalReader::take_known(const std::string& name) {
  const std::lock_guard lock(mutex_);
  auto node = known_.extract(name);
  return node ? std::move(node.mapped()) : HighestSeqs{};
}

void WalReader::remember(const std::string& name, HighestSeqs objects) {
  // Keeps namespaces without known objects from leaving empty entries in the map.
  if (objects.empty()) return;
  const std::lock_guard lock(mutex_);
  // For a key that is already there, merge() keeps the present value.
  known_[name].merge(objects);
}

}  // namespace korvel::server
