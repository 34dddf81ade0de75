/*
 * Gives tests a store in memory whose requests can be watched and disturbed. ScriptedStore sends
 * its requests through play(), which logs them and looks for a waiting cue; a cue can run a
 * function before the request or before its answer, or turn the outcome into a failure. A test
 * adds cues first, runs nodes on the shared store, and can then take the log. BucketTest starts
 * those nodes and writes or lists objects through the same store.
 */
#include "server/testing/bucket_fixture.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/hash.h"
#include "objstore/mem_store.h"

namespace korvel::server {

void ScriptedStore::before_next(std::string pattern, std::function<void()> meanwhile) {
  add({.pattern = std::move(pattern), .meanwhile = std::move(meanwhile)});
}

void ScriptedStore::before_next_answer(std::string pattern, std::function<void()> meanwhile) {
  add({.pattern = std::move(pattern), .before_answer = std::move(meanwhile)});
}

// The store underneath never sees the request.
void ScriptedStore::fail_next(std::string pattern) {
  add({.pattern = std::move(pattern), .carried_out = false, .answered = false});
}

void ScriptedStore::lose_next_answer(std::string pattern) {
  add({.pattern = std::move(pattern), .answered = false});
}

void ScriptedStore::add(Cue cue) {
  const std::lock_guard lock(mutex_);
  cues_.push_back(std::move(cue));
}

std::vector<std::string> ScriptedStore::take_requests() {
  const std::lock_guard lock(mutex_);
  // Leaves the log empty, so the next call gets only what came after this one.
  return std::exchange(requests_, {});
}

template <typename Request>
auto ScriptedStore::play(std::string_view verb, std::string_view key, const Request& request) {
  Cue cue;
  {
    const std::lock_guard lock(mutex_);
    const std::string& text = requests_.emplace_back(fmt::format("{} {}", verb, key));
    // A pattern is the start of verb and key, such as "put docs/"; of several that fit, the one
    // added first is used.
    const auto found =
        std::ranges::find_if(cues_, [&](const Cue& one) { return text.starts_with(one.pattern); });
    if (found != cues_.end()) {
      cue = std::move(*found);
      // Spent before its functions run, so a request that they send can only meet another cue.
      cues_.erase(found);
    }
  }
  // Called without the lock, since it may itself use this store.
  if (cue.meanwhile) cue.meanwhile();
  if (cue.answered) {
    auto answer = request();
    if (cue.before_answer) cue.before_answer();
    return answer;
  }
  // If carried out, the store has changed although the caller gets a failure.
  if (cue.carried_out) std::ignore = request();
  return decltype(request())(objstore::other_failure("injected"));
}

objstore::Result<std::string> ScriptedStore::put(std::string_view key, std::string_view bytes,
                                                 const objstore::PutCondition& condition) {
  return play("put", key, [&] { return ForwardingStore::put(key, bytes, condition); });
}

objstore::Result<std::string> ScriptedStore::get(std::string_view key) {
  return play("get", key, [&] { return ForwardingStore::get(key); });
}

objstore::Result<objstore::VersionedObject> ScriptedStore::get_with_version(std::string_view key) {
  // Logged as get too, so a pattern can't tell the two kinds of read apart.
  return play("get", key, [&] { return ForwardingStore::get_with_version(key); });
}

objstore::Result<std::string> ScriptedStore::get_range(std::string_view key, uint64_t offset,
                                                       uint64_t len) {
  return play("range", key, [&] { return ForwardingStore::get_range(key, offset, len); });
}

objstore::Status ScriptedStore::remove(std::string_view key) {
  return play("remove", key, [&] { return ForwardingStore::remove(key); });
}

objstore::Result<std::vector<objstore::ListedObject>> ScriptedStore::list(std::string_view prefix) {
  return play("list", prefix, [&] { return ForwardingStore::list(prefix); });
}

std::string sample_batch(uint64_t epoch, uint64_t first, uint64_t last) {
  std::vector<TailDoc> docs;
  // Both ends count: 3 to 5 gives three documents.
  for (uint64_t seq = first; seq <= last; ++seq)
    docs.push_back({std::nullopt, fmt::format("text {}", seq), {}, {epoch, seq}, {}});
  return encode_tail_record("docs", docs);
}

SealedSegment listed_segment(uint64_t cluster_key, uint64_t slot) {
  const std::string name = fmt::format("{}/{}", cluster_key, slot);
  // The digests come from the name alone, so the same key and slot give the same segment: 7 and 2
  // hash "7/2" and "bundle 7/2".
  return {{.segment = {"docs", cluster_key, slot},
           .base_digest = base::blake3(name),
           .analyzer_version = 4,
           .doc_count = 10},
          base::blake3("bundle " + name)};
}

BucketTest::BucketTest()
    : store_(std::make_shared<ScriptedStore>(std::make_shared<objstore::MemStore>())),
      bucket_(store_, {"c", "i"}) {}

std::unique_ptr<CasState> BucketTest::start_node(std::string holder, CasOptions options) {
  // Set over what the caller passed, so the nodes started here share one bucket and differ by
  // holder.
  options.cluster = bucket_.root().cluster;
  options.instance = bucket_.root().instance;
  options.holder = std::move(holder);
  options.parallel_requests = 1;
  return must(CasState::open(std::move(options), clock_, store_));
}

RootPublication BucketTest::create(CasState& node, const std::string& name, CommitMode mode) {
  RootPublication publication{
      .epoch = must(node.ensure_writer(name, mode, 0)), .commit_mode = mode, .analyzer_version = 4};
  // Kept for the caller, whose next publication can then replace this one.
  publication.replaces = must(node.publish_root(name, publication));
  return publication;
}

void BucketTest::put(const std::string& key, std::string_view bytes) {
  // Without a condition, so an object already there is overwritten.
  must(store_->put(key, bytes, objstore::PutCondition::None{}));
}

std::vector<std::string> BucketTest::keys_under(const std::string& prefix) {
  std::vector<std::string> keys;
  for (objstore::ListedObject& object : must(store_->list(prefix)))
    keys.push_back(std::move(object.key));
  return keys;
}

}  // namespace korvel::server
