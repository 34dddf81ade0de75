/*
 * Holds two store backends, one in memory and one in a temporary directory, to the same behaviour
 * through the ObjectStore interface. SetUp opens a store and builds a key prefix, the tests write
 * below it, and TearDown lists that prefix and removes what is left. The race test also needs
 * writers outside this process: StoreWorker starts this executable again with a store spec in its
 * environment and talks to it over two pipes, and run_store_worker is the other end of that talk,
 * with one answer line for one order line.
 */
#include "objstore/testing/store_contract.h"

#include <array>
#include <barrier>
#include <cstdio>
#include <iostream>
#include <optional>
#include <sstream>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/testing/temp_dir.h"
#include "objstore/capability_probe.h"
#include "objstore/fs_store.h"
#include "objstore/mem_store.h"
#include "objstore/store_spec.h"

namespace korvel::objstore {
namespace {

using None = PutCondition::None;
using IfNotExists = PutCondition::IfNotExists;
using IfMatch = PutCondition::IfMatch;

// Folds value and error into one string, so a table can expect either in the same column.
std::string text_of(const Result<std::string>& result) {
  return result ? *result : result.error().message();
}

// The answer of one put in a race: won, lost, or what went wrong.
std::string race_outcome(const Result<std::string>& put) {
  if (put) return "won";
  // A failure that isn't a lost race keeps its message, so the race test reports it instead of
  // taking it for a loser.
  return put.error().is_lost_race() ? "lost" : put.error().message();
}

// The empty string marks a race to create the object; anything else is the version that the racers
// try to replace.
PutCondition race_condition(const std::string& version) {
  if (version.empty()) return IfNotExists{};
  return IfMatch{version};
}

// A process of its own with its own handle on the store. It takes orders line by line.
class StoreWorker {
 public:
  explicit StoreWorker(const std::string& spec) {
    int orders[2], answers[2];
    // A stray copy of a pipe's write end in a worker started later would keep this one from seeing
    // the end of its input. The flag closes the ends on exec; the copies that dup2 makes in the
    // child don't carry it, so its stdin and stdout stay open.
    EXPECT_EQ(::pipe2(orders, O_CLOEXEC), 0);
    EXPECT_EQ(::pipe2(answers, O_CLOEXEC), 0);
    std::string worker = fmt::format("{}={}", STORE_WORKER_VARIABLE, spec);
    // The spec goes first, so a lookup from the front finds it before an inherited variable of the
    // same name. The vector only borrows the text, so `worker` has to live until the spawn.
    std::vector<char*> environment = {worker.data()};
    for (char** variable = environ; *variable != nullptr; ++variable)
      environment.push_back(*variable);
    environment.push_back(nullptr);
    std::string name = "store worker";
    char* arguments[] = {name.data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, orders[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, answers[1], STDOUT_FILENO);
    // File actions run in the order they were added: the pipe ends must be duplicated to 0 and 1
    // before everything from 3 up is closed.
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    EXPECT_EQ(
        ::posix_spawn(&pid_, "/proc/self/exe", &actions, nullptr, arguments, environment.data()),
        0);
    posix_spawn_file_actions_destroy(&actions);
    ::close(orders[0]);
    ::close(answers[1]);
    // The child's ends are closed in this process by now. Had it kept answers[1], reading from a
    // worker that died would block instead of reaching end of file.
    orders_ = ::fdopen(orders[1], "w");
    answers_ = ::fdopen(answers[0], "r");
  }
  // A copy would close the same streams and wait for the same child a second time.
  StoreWorker(const StoreWorker&) = delete;
  // The order matters: the worker sits in getline until its input ends, so waiting for it before
  // orders_ is closed would hang.
  ~StoreWorker() {
    std::fclose(orders_);  // at the end of its input it ends itself
    std::fclose(answers_);
    ::waitpid(pid_, nullptr, 0);
  }

  void order(const std::string& line) {
    std::fputs((line + "\n").c_str(), orders_);
    // Output to a pipe is buffered, so without the flush the worker could wait for an order while
    // the test waits for its answer.
    std::fflush(orders_);
  }
  // Blocks until the worker has written a line. End of file gives "no answer", which the callers'
  // comparisons then report.
  std::string answer() {
    char line[1024] = "";
    return std::fgets(line, sizeof(line), answers_) == nullptr
               ? "no answer"
               : std::string(line, std::strcspn(line, "\n"));
  }

 private:
  pid_t pid_ = 0;
  std::FILE* orders_;
  std::FILE* answers_;
};

}  // namespace

int run_store_worker(const char* spec) {
  const auto store = capability::open_spec(spec);
  // The parent reads this line before it sends orders, so endl has to flush it. If the store
  // didn't open, the reason takes the place of "ready" and the loop below never starts.
  std::cout << (store ? "ready" : store.error().message()) << std::endl;
  // "KEY BODY" puts a new object, "KEY BODY VERSION" replaces that version.
  for (std::string line; store && std::getline(std::cin, line);) {
    // Words are split at whitespace, so keys, bodies and versions in an order must hold none. With
    // two words, `version` stays empty and the put becomes a create.
    std::istringstream words(line);
    std::string key, body, version;
    words >> key >> body >> version;
    std::cout << race_outcome((*store)->put(key, body, race_condition(version))) << std::endl;
  }
  return 0;
}

void StoreContract::SetUp() {
  store_ = GetParam().open();
  ASSERT_NE(store_, nullptr);
  prefix_ = "contract-" + capability::run_id() + "/";
}

void StoreContract::TearDown() {
  // TearDown runs even when the assertion in SetUp failed, and then there is no store to tidy.
  if (store_ == nullptr) return;
  const auto left = store_->list(prefix_);
  ASSERT_TRUE(left) << left.error().message();
  for (const ListedObject& object : *left) EXPECT_TRUE(store_->remove(object.key));
}

TEST_P(StoreContract, KeepsWhatWasPutUnderItsKey) {
  std::string every_byte;
  for (int i = 0; i < 256; ++i) every_byte += static_cast<char>(i);
  std::string large;
  // i * 31 stays below 31 million, so it fits an int. The byte value moves on about every fourth
  // step (i = 4 gives 0, i = 5 gives 1), which makes misplaced pieces of the body likely to show.
  for (int i = 0; i < 1'000'000; ++i) large += static_cast<char>(i * 31 >> 7);
  const std::pair<std::string, std::string> objects[] = {
      {"plain", "text"},
      {"empty", ""},
      {"deep/er/and/deeper", every_byte},
      {"large", large},
      {"we ird/%2F+&=?#;:@~!$'()*,[]\"<>|^`{}", "punctuation"},
      {"größe/文字/🙂", "beyond ASCII"},
      {"..double/dot..", "dots"},
  };
  for (const auto& [name, bytes] : objects) {
    const auto version = store_->put(key(name), bytes, None{});
    ASSERT_TRUE(version) << name << ": " << version.error().message();
    EXPECT_FALSE(version->empty());
    const auto stored = store_->get_with_version(key(name));
    ASSERT_TRUE(stored) << name << ": " << stored.error().message();
    // Compared inside EXPECT_TRUE so that a mismatch prints the name and not a megabyte of bytes.
    EXPECT_TRUE(stored->bytes == bytes) << name;
    EXPECT_EQ(stored->version, *version);
  }
  // A full key used as prefix must find just that object. This holds because no name in the table
  // is the beginning of another.
  for (const auto& [name, bytes] : objects) {
    const auto listed = store_->list(key(name));
    ASSERT_TRUE(listed) << name << ": " << listed.error().message();
    EXPECT_EQ(*listed, (std::vector<ListedObject>{{key(name), bytes.size()}}));
  }
  // A replacement is whole, also by something shorter.
  ASSERT_TRUE(store_->put(key("large"), "small", None{}));
  EXPECT_EQ(text_of(store_->get(key("large"))), "small");
}

TEST_P(StoreContract, ConditionsDecideWhetherAPutWrites) {
  const std::string k = key("k");
  // Some stores can't tell a missing object from another version.
  const auto missing = store_->put(k, "early", IfMatch{"no such version"});
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().is<ObjectStoreError::NotFound>() ||
              missing.error().is<ObjectStoreError::PreconditionFailed>());

  const auto first = store_->put(k, "one", IfNotExists{});
  ASSERT_TRUE(first) << first.error().message();
  const auto second = store_->put(k, "two", IfMatch{*first});
  ASSERT_TRUE(second) << second.error().message();

  // Each row meets the object with body "two" at version *second and must leave both as they are,
  // which the loop reads back after each refusal. Half a version catches a comparison by prefix,
  // and the empty one must not pass for "no condition".
  const struct {
    const char* what;
    PutCondition condition;
  } refused[] = {
      {"create over an object", IfNotExists{}},
      {"a version that was replaced", IfMatch{*first}},
      {"half a version", IfMatch{second->substr(0, second->size() / 2)}},
      {"no version", IfMatch{""}},
  };
  for (const auto& [what, condition] : refused) {
    const auto put = store_->put(k, "refused", condition);
    ASSERT_FALSE(put) << what;
    ASSERT_TRUE(put.error().is<ObjectStoreError::PreconditionFailed>())
        << what << ": " << put.error().message();
    EXPECT_EQ(put.error().message(), "object-store precondition failed for key " + k);
    const auto stored = store_->get_with_version(k);
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->bytes, "two") << what;
    EXPECT_EQ(stored->version, *second) << what;
  }
  EXPECT_TRUE(store_->put(k, "three", IfMatch{*second}));

  ASSERT_TRUE(store_->remove(k));
  // After a removal the key counts as absent again, so a create-only put succeeds.
  EXPECT_TRUE(store_->put(k, "again", IfNotExists{}));
  EXPECT_EQ(text_of(store_->get(k)), "again");
}

TEST_P(StoreContract, RangesAreExactOrRefused) {
  const std::string k = key("k");
  ASSERT_TRUE(store_->put(k, "0123456789ab", None{}));
  // Sums with this value wrap: 1 + max is 0 and max + 2 is 1, both within 12 bytes. A bounds check
  // on offset + len alone would let those two rows through. An empty range is fine at the end
  // (12+0) but not behind it (13+0).
  const uint64_t max = UINT64_MAX;
  const struct {
    uint64_t offset, len;
    std::string expected;
  } cases[] = {
      {0, 12, "0123456789ab"},
      {3, 4, "3456"},
      {11, 1, "b"},
      {0, 0, ""},
      {12, 0, ""},
      {10, 5, "range 10+5 out of bounds for object " + k + " (12 bytes)"},
      {12, 1, "range 12+1 out of bounds for object " + k + " (12 bytes)"},
      {13, 0, "range 13+0 out of bounds for object " + k + " (12 bytes)"},
      {1, max, fmt::format("range 1+{} out of bounds for object {} (12 bytes)", max, k)},
      {max, 2, fmt::format("range {}+2 out of bounds for object {} (12 bytes)", max, k)},
  };
  for (const auto& [offset, len, expected] : cases)
    EXPECT_EQ(text_of(store_->get_range(k, offset, len)), expected) << offset << "+" << len;

  ASSERT_TRUE(store_->put(k, "", None{}));
  EXPECT_EQ(text_of(store_->get_range(k, 0, 0)), "");
  EXPECT_EQ(text_of(store_->get_range(k, 0, 1)),
            "range 0+1 out of bounds for object " + k + " (0 bytes)");

  // Of this length, a string that grows takes room for more.
  ASSERT_TRUE(store_->put(k, std::string(20, 'a') + std::string(20, 'b'), None{}));
  EXPECT_EQ(text_of(store_->get_range(k, 0, 20)), std::string(20, 'a'));
}

TEST_P(StoreContract, MissingObjectsAreNotFoundAndCanBeRemoved) {
  ASSERT_TRUE(store_->put(key("gone/object"), "text", None{}));
  ASSERT_TRUE(store_->remove(key("gone/object")));
  // A removed key and one that never existed must look the same, and removing either succeeds, so
  // a repeated removal does no harm.
  for (const char* name : {"gone/object", "never/there"}) {
    const std::string expected = "object not found: " + key(name);
    EXPECT_EQ(text_of(store_->get(key(name))), expected);
    EXPECT_EQ(text_of(store_->get_range(key(name), 0, 1)), expected);
    const auto stored = store_->get_with_version(key(name));
    ASSERT_FALSE(stored);
    EXPECT_TRUE(stored.error().is<ObjectStoreError::NotFound>());
    EXPECT_TRUE(store_->remove(key(name)));
  }
}

TEST_P(StoreContract, ListsByPrefixInByteOrder) {
  for (const char* name : {"b/c/d", "a/x", "ab", "a.b", "B", "a/b/y", "ä"})
    ASSERT_TRUE(store_->put(key(name), name, None{}));
  // Order goes by the bytes of the whole key: "B" (0x42) precedes "a" (0x61), "." (0x2E) precedes
  // "/" (0x2F), and "ä" starts with 0xC3 and comes last. A directory walk that sorts level by
  // level would put a/b/y before a.b. Prefixes are plain text too, so "a" also finds "ab".
  const struct {
    const char* prefix;
    std::vector<std::string> names;
  } cases[] = {
      {"", {"B", "a.b", "a/b/y", "a/x", "ab", "b/c/d", "ä"}},
      {"a", {"a.b", "a/b/y", "a/x", "ab"}},
      {"a/", {"a/b/y", "a/x"}},
      {"a/b", {"a/b/y"}},
      {"b/c/d", {"b/c/d"}},
      {"b/c/d/", {}},
      {"c", {}},
  };
  for (const auto& [prefix, names] : cases) {
    std::vector<ListedObject> expected;
    // The puts above used the name as body, so its length in bytes is the expected size.
    for (const std::string& name : names) expected.push_back({key(name), name.size()});
    const auto listed = store_->list(key(prefix));
    ASSERT_TRUE(listed) << listed.error().message();
    EXPECT_EQ(*listed, expected) << prefix;
  }
}

TEST_P(StoreContract, EveryRaceHasOneWinner) {
  constexpr size_t THREADS = 16;
  constexpr int ROUNDS = 100;
  const std::optional<std::string> spec = store_->reopen_spec();

  std::vector<std::unique_ptr<StoreWorker>> processes;
  // Without a spec there are no worker processes, and the threads all race on the shared handle.
  for (int i = 0; i < 4 && spec; ++i) processes.push_back(std::make_unique<StoreWorker>(*spec));
  for (const auto& process : processes) ASSERT_EQ(process->answer(), "ready");

  // Every second thread has a handle of its own, the others share one.
  std::string race_key, version;  // of the current round; written while the threads wait
  std::array<std::string, THREADS> outcomes;
  // The extra place is for the main thread. Passing `start` hands the key and version to the
  // threads, passing `finish` hands their outcomes back, so neither needs a lock.
  std::barrier start(THREADS + 1), finish(THREADS + 1);
  // Declared after what the threads use, so they are joined before it is destroyed. Leaving the
  // round loop early would strand them at a barrier and hang that join, hence no ASSERT in there.
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < THREADS; ++i) {
    threads.emplace_back([&, i] {
      std::shared_ptr<ObjectStore> store = store_;
      // A thread that got no handle still takes part in the rounds and reports "no store"; if it
      // quit, the barriers would wait forever.
      if (spec && i % 2 == 0) store = capability::open_spec(*spec).value_or(nullptr);
      for (int round = 0; round < ROUNDS; ++round) {
        start.arrive_and_wait();
        outcomes[i] = store == nullptr
                          ? "no store"
                          : race_outcome(store->put(race_key, fmt::format("thread{}", i),
                                                    race_condition(version)));
        finish.arrive_and_wait();
      }
    });
  }

  for (int round = 0; round < ROUNDS; ++round) {
    race_key = key(fmt::format("race/{}", round));
    // Even rounds race to create the key, odd ones to replace the version that this put returns.
    version = round % 2 == 0 ? "" : text_of(store_->put(race_key, "start", IfNotExists{}));
    // Workers can't wait at the barrier, so they get their orders just before the threads are let
    // go.
    for (size_t i = 0; i < processes.size(); ++i)
      processes[i]->order(fmt::format("{} process{} {}", race_key, i, version));
    start.arrive_and_wait();
    finish.arrive_and_wait();

    std::vector<std::string> winners;
    const auto count = [&](const std::string& outcome, std::string name) {
      if (outcome == "won")
        winners.push_back(std::move(name));
      else
        EXPECT_EQ(outcome, "lost") << name;
    };
    for (size_t i = 0; i < THREADS; ++i) count(outcomes[i], fmt::format("thread{}", i));
    // One answer has to be read for each order, or the rest would be taken for the next round's.
    for (size_t i = 0; i < processes.size(); ++i)
      count(processes[i]->answer(), fmt::format("process{}", i));
    // Compares two things at once: there is exactly one winner, and the stored body is its name.
    // No winner, two winners or a loser's bytes all fail.
    EXPECT_EQ(winners, std::vector<std::string>{text_of(store_->get(race_key))})
        << "round " << round;
  }
}

TEST_P(StoreContract, PassesTheCapabilityProbe) {
  const auto single = store_->probe(WriterMode::SingleWriter);
  ASSERT_TRUE(single) << single.error().message();
  // The last field stays false because a single-writer probe doesn't test it.
  EXPECT_EQ(*single, (StoreCapabilities{true, true, false}));

  const auto multi = store_->probe(WriterMode::MultiWriter);
  if (store_->reopen_spec()) {
    ASSERT_TRUE(multi) << multi.error().message();
    EXPECT_EQ(*multi, (StoreCapabilities{true, true, true}));
  } else {
    ASSERT_FALSE(multi);
    // The prefix appears twice because the probe's error quotes the refusal, which is an
    // ObjectStoreError with a prefix of its own.
    EXPECT_EQ(multi.error().message(),
              "object-store error: capability probe against " + store_->describe() +
                  ": object-store error: object store cannot be reopened in another process, so "
                  "multi-writer CAS cannot be proven by contention (D-187); it is never assumed");
  }
}

namespace {

std::shared_ptr<ObjectStore> open_memory() { return std::make_shared<MemStore>(); }

std::shared_ptr<ObjectStore> open_directory() {
  struct Bucket {
    // Members are destroyed in reverse order, so the store goes before the directory it lives in.
    base::TempDir dir;
    std::shared_ptr<ObjectStore> store = FsStore::open(dir.file("bucket")).value();
  };
  auto bucket = std::make_shared<Bucket>();
  // Taken before the move below empties `bucket`. The returned pointer points at the store but
  // shares ownership of the whole Bucket, which keeps the directory alive as long as the store is
  // in use.
  ObjectStore* store = bucket->store.get();
  return {std::move(bucket), store};
}

}  // namespace

// SetUp calls the open function for each test, so no test sees another's objects.
INSTANTIATE_TEST_SUITE_P(Memory, StoreContract, testing::Values(Backend{open_memory}));
INSTANTIATE_TEST_SUITE_P(Directory, StoreContract, testing::Values(Backend{open_directory}));

}  // namespace korvel::objstore
