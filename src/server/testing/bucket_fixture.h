// A bucket in memory that a test can watch and disturb, and nodes' bucket states on it.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

#include "base/testing/manual_clock.h"
#include "objstore/forwarding_store.h"
#include "server/bucket/cas_state.h"
#include "server/testing/must.h"

namespace korvel::server {

// Records its requests as "put KEY", "get KEY", "range KEY", "remove KEY" and "list PREFIX". A
// `pattern` is the beginning of such a text. Any thread may call.
class ScriptedStore final : public objstore::ForwardingStore {
 public:
  using ForwardingStore::ForwardingStore;

  // Each acts once, on the next request that matches.
  // `meanwhile` runs before the request is carried out, and may use the store.
  void before_next(std::string pattern, std::function<void()> meanwhile);
  // Or after that, while its answer is on the way.
  void before_next_answer(std::string pattern, std::function<void()> meanwhile);
  void fail_next(std::string pattern);
  // The request is carried out and reported as failed.
  void lose_next_answer(std::string pattern);

  // Since the last call.
  std::vector<std::string> take_requests();

  objstore::Result<std::string> put(std::string_view key, std::string_view bytes,
                                    const objstore::PutCondition& condition) override;
  objstore::Result<std::string> get(std::string_view key) override;
  objstore::Result<objstore::VersionedObject> get_with_version(std::string_view key) override;
  objstore::Result<std::string> get_range(std::string_view key, uint64_t offset,
                                          uint64_t len) override;
  objstore::Status remove(std::string_view key) override;
  objstore::Result<std::vector<objstore::ListedObject>> list(std::string_view prefix) override;

 private:
  struct Cue {
    std::string pattern;
    std::function<void()> meanwhile{};
    std::function<void()> before_answer{};
    bool carried_out = true;
    bool answered = true;
  };

  void add(Cue cue);
  template <typename Request>
  auto play(std::string_view verb, std::string_view key, const Request& request);

  std::mutex mutex_;
  std::vector<Cue> cues_;
  std::vector<std::string> requests_;
};

// The message of a failure, or "no failure".
template <typename T, typename Error>
std::string failure_of(const std::expected<T, Error>& result) {
  return result ? "no failure" : result.error().message();
}

// Of documents numbered `first` to `last`.
std::string sample_batch(uint64_t epoch, uint64_t first, uint64_t last);
// A record with a bundle that no store holds.
SealedSegment listed_segment(uint64_t cluster_key, uint64_t slot);

// Keys begin with "c/i/".
class BucketTest : public ::testing::Test {
 protected:
  // Leases have run out, grace included, after this long.
  static constexpr std::chrono::milliseconds PAST_THE_LEASE{12'001};

  BucketTest();

  // It makes one request at a time.
  std::unique_ptr<CasState> start_node(std::string holder, CasOptions options = {});
  // Takes the lease and publishes a first root. Returns the publication that would replace it.
  RootPublication create(CasState& node, const std::string& name, CommitMode mode = CommitMode::S3);

  void put(const std::string& key, std::string_view bytes);
  std::vector<std::string> keys_under(const std::string& prefix);

  base::ManualClock clock_;
  const std::shared_ptr<ScriptedStore> store_;
  const Bucket bucket_;
};

}  // namespace korvel::server
