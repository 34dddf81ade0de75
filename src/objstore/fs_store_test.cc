/*
 * Runs FsStore on real temporary directories and checks both what its calls return and which files
 * lie on disk afterwards. Small helpers turn results, listings and directory trees into strings,
 * so that one comparison covers success and failure. Steps on the file system are watched, failed
 * or prepared through FsHooks, and some tests take step order and temporary file names from the
 * steps recorded there. The last test forks a writer, kills it after a random delay and compares
 * the objects with counters in shared memory.
 */
#include "objstore/fs_store.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <random>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/hash.h"
#include "base/testing/temp_dir.h"

namespace korvel::objstore {
namespace {

namespace fs = std::filesystem;
using base::TempDir;
using None = PutCondition::None;
using IfNotExists = PutCondition::IfNotExists;
using IfMatch = PutCondition::IfMatch;

// Writes behind the store's back, for files that must not come from a put. The stream creates no
// directories, so they are made first.
void write_file(const fs::path& path, std::string_view text) {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << text;
}

// A failed call yields its message, so a comparison with the expected text also shows why it
// failed.
std::string text_of(const Result<std::string>& result) {
  return result ? *result : result.error().message();
}

// A failed listing gives its message as the only key and so can't pass for an empty bucket. The
// order is the store's own.
std::vector<std::string> keys_of(ObjectStore& store, std::string_view prefix = "") {
  std::vector<std::string> keys;
  const auto listed = store.list(prefix);
  if (!listed) return {listed.error().message()};
  for (const ListedObject& object : *listed) keys.push_back(object.key);
  return keys;
}

// Every name below a directory, hidden ones included.
std::vector<std::string> files_below(const fs::path& directory) {
  std::vector<std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(directory))
    if (!entry.is_directory()) files.push_back(entry.path().lexically_relative(directory));
  // The iterator visits entries in no particular order.
  std::ranges::sort(files);
  return files;
}

TEST(FsStore, OpensItsRootOrSaysWhyNot) {
  const TempDir dir;
  // The store describes itself by its resolved path, so the expected texts need a home without
  // links.
  const std::string home = fs::canonical(dir.path());
  fs::create_directories(home + "/real/bucket");
  fs::create_directory_symlink(home + "/real", home + "/link");
  write_file(home + "/file", "text");
  const struct {
    std::string path, expected;  // the description, or the error
  } cases[] = {
      {home + "/a/b/c", "filesystem store file://" + home + "/a/b/c"},
      {home + "//a/./b/../b/c/", "filesystem store file://" + home + "/a/b/c"},
      {home + "/link/bucket", "filesystem store file://" + home + "/real/bucket"},
      {home + "/link/missing",
       "object-store error: filesystem store directory component is a symbolic link: " + home +
           "/link"},
      {home + "/link",
       "object-store error: filesystem store directory component is a symbolic link: " + home +
           "/link"},
      {home + "/file",
       "object-store error: filesystem store path component is not a directory: " + home + "/file"},
      {home + "/file/below", "object-store error: Not a directory (os error 20)"},
      {"/tmp/../../etc",
       "object-store error: filesystem store root escapes the filesystem root: /tmp/../../etc"},
      {home + std::string("/nul\0byte", 9), "object-store error: Invalid argument (os error 22)"},
  };
  // The cases share one tree and run in order: the first creates a/b/c, and the second reaches the
  // same directory by a path with dots and doubled slashes. A link is passed when the whole path
  // exists, as for link/bucket, but nothing is created through it, as link/missing shows.
  for (const auto& [path, expected] : cases) {
    const auto store = FsStore::open(path);
    EXPECT_EQ(store ? (*store)->describe() : store.error().message(), expected) << path;
  }
  EXPECT_TRUE(fs::is_directory(home + "/a/b/c"));
  // This is what a path cut off at its NUL byte would have created.
  EXPECT_FALSE(fs::exists(home + "/nul"));
}

TEST(FsStore, KeysStayWithinTheBucket) {
  const TempDir dir;
  const auto store = FsStore::open(dir.file("bucket")).value();
  const struct {
    std::string key, error;
  } refused[] = {
      {"", "object-store error: object key is empty"},
      {"//", "object-store error: object key is empty"},
      {"../x", "object-store error: object key contains forbidden path component: ../x"},
      {"a/./x", "object-store error: object key contains forbidden path component: a/./x"},
      {"a/..", "object-store error: object key contains forbidden path component: a/.."},
      {"a\\b/c", "object-store error: object key contains forbidden path component: a\\b/c"},
      {std::string("a\0b", 3), "object-store error: Invalid argument (os error 22)"},
  };
  for (const auto& [key, error] : refused) {
    EXPECT_EQ(text_of(store->put(key, "x", None{})), error);
    // A conditional put takes another way through the store, and must refuse the key before it
    // compares versions.
    EXPECT_EQ(text_of(store->put(key, "x", IfMatch{"x"})), error);
    EXPECT_EQ(text_of(store->get(key)), error);
    const Status removed = store->remove(key);
    EXPECT_EQ(removed ? "" : removed.error().message(), error);
  }
  // Looks above the bucket as well: a put to "../x" would show up here as "x".
  EXPECT_EQ(files_below(dir.path()), std::vector<std::string>{});

  ASSERT_TRUE(store->put("/a//b/", "text", None{}));
  EXPECT_EQ(text_of(store->get("a/b")), "text");
  EXPECT_EQ(keys_of(*store), std::vector<std::string>{"a/b"});
}

TEST(FsStore, LinksAreNeitherFollowedNorListed) {
  const TempDir dir;
  const auto store = FsStore::open(dir.file("bucket")).value();
  write_file(dir.file("outside/secret"), "secret");
  fs::create_symlink("../outside/secret", dir.file("bucket/file"));
  fs::create_directory_symlink("../outside", dir.file("bucket/dir"));
  ASSERT_EQ(::mkfifo(dir.file("bucket/pipe").c_str(), 0600), 0);

  // In turn a link to a file, a path through a linked directory, that link itself, and a pipe,
  // where a plain blocking open for reading would wait for a writer.
  for (const char* key : {"file", "dir/secret", "dir", "pipe"}) {
    const auto read = store->get(key);
    ASSERT_FALSE(read) << key;
    // Not NotFound, since something does occupy the name.
    EXPECT_TRUE(read.error().is<ObjectStoreError::Other>()) << key;
    EXPECT_FALSE(store->remove(key)) << key;
  }
  EXPECT_FALSE(store->put("dir/new", "x", None{}));
  EXPECT_FALSE(store->put("file", "x", IfNotExists{}));
  EXPECT_EQ(keys_of(*store), std::vector<std::string>{});
  // Had the put to "dir/new" followed the link, "new" would be here too.
  EXPECT_EQ(files_below(dir.file("outside")), std::vector<std::string>{"secret"});

  // An unconditional put takes the link's place.
  ASSERT_TRUE(store->put("file", "mine", None{}));
  EXPECT_EQ(text_of(store->get("file")), "mine");
  std::ifstream secret(dir.file("outside/secret"));
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(secret), {}), "secret");
}

TEST(FsStore, ListingsHideTemporaryFiles) {
  const TempDir dir;
  const auto store = FsStore::open(dir.file("bucket")).value();
  for (const char* name : {"a/.x.tmp-1-0", "a/x.tmp-", "a/x.tmp", "a/.tmp-x", "a.tmp-1/x"})
    write_file(dir.file("bucket/" + std::string(name)), "");
  // "x.tmp" lacks the dash, the only dot of ".tmp-x" begins the name instead of an extension, and
  // in "a.tmp-1/x" the directory carries the extension, not the object. "a.tmp-1/x" comes first
  // because "." sorts before "/".
  EXPECT_EQ(keys_of(*store), (std::vector<std::string>{"a.tmp-1/x", "a/.tmp-x", "a/x.tmp"}));
}

// Fails one step and keeps count of all.
class FailingHooks : public FsHooks {
 public:
  // The step is recorded before it is judged, so the failing one is counted too and size() - 1 is
  // its index, from 0.
  IoStatus before(const FsStep& step) override {
    steps.push_back(step);
    if (steps.size() - 1 != failing_step) return {};
    return std::unexpected(base::IoError{EIO});
  }

  std::vector<FsStep> steps;
  // An index that is never reached, so no step fails until a test sets another.
  size_t failing_step = SIZE_MAX;
};

TEST(FsStore, AFailedStepFailsThePutAndLeavesWholeObjects) {
  const struct {
    const char* what;
    PutCondition condition;
    const char* before;  // what the object holds already
  } puts[] = {
      {"replace", None{}, "old"},
      {"create", IfNotExists{}, nullptr},
      {"swap", IfMatch{base::blake3("old").to_hex()}, "old"},
  };
  for (const auto& [what, condition, before] : puts) {
    bool every_step_has_failed = false;
    // Fails the first step, then the second, and so on, until the put ends before the chosen one.
    // A put of five steps fails at 0 to 4, and the round with 5 runs through and ends the loop.
    for (size_t failing = 0; !every_step_has_failed; ++failing) {
      SCOPED_TRACE(fmt::format("{}, step {}", what, failing));
      const TempDir dir;
      const auto hooks = std::make_shared<FailingHooks>();
      const auto store = FsStore::open(dir.file("bucket"), hooks).value();
      // Without an earlier object "dir" is missing as well, so the create case also fails the
      // steps that make the directory.
      if (before != nullptr) {
        ASSERT_TRUE(store->put("dir/k", before, None{}));
      }

      // Drops the steps of opening and of the first put, so that index 0 is the first step of the
      // put under test.
      hooks->steps.clear();
      hooks->failing_step = failing;
      const auto put = store->put("dir/k", "new", condition);
      hooks->failing_step = SIZE_MAX;
      // With an index past the last recorded step, nothing was made to fail.
      every_step_has_failed = failing >= hooks->steps.size();
      // Failing to remove a temporary file doesn't fail the put: the object is already in place.
      // The first condition also keeps the index within the steps.
      const bool is_cleaning =
          !every_step_has_failed && hooks->steps[failing].kind == FsStep::Kind::RemoveTemp;
      EXPECT_EQ(text_of(put), every_step_has_failed || is_cleaning
                                  ? base::blake3("new").to_hex()
                                  : "object-store error: Input/output error (os error 5)");

      const auto stored = store->get("dir/k");
      if (stored) {
        // A put that reports an error may still have taken effect, so either body will do, but no
        // mixture.
        EXPECT_TRUE(*stored == "new" || (*stored == (before == nullptr ? "" : before)));
      } else {
        // The object may be absent only if there was none before.
        EXPECT_EQ(before, nullptr);
        EXPECT_TRUE(stored.error().is<ObjectStoreError::NotFound>());
      }
      // One file for the object if there is one, and a temporary file only where its removal was
      // the step that failed. A swap that fails there leaves 1 + 1 = 2.
      const size_t files = files_below(dir.file("bucket")).size();
      EXPECT_EQ(files, (stored ? 1 : 0) + (is_cleaning ? 1 : 0));
    }
  }
}

// A file system may give a new directory the inode of one that was removed. Here it is the same
// one, moved away and back again.
TEST(FsStore, SyncsTheEntryOfADirectoryThatWasMissing) {
  struct Hooks : FailingHooks {
    IoStatus before(const FsStep& step) override {
      // Runs before the step itself, so the directory is back, with its old inode, by the time the
      // store tries to create it. During the first put `moved` is still empty and nothing happens.
      if (step.kind == FsStep::Kind::CreateDir && fs::exists(moved)) fs::rename(moved, step.path);
      return FailingHooks::before(step);
    }
    fs::path moved;
  };
  const TempDir dir;
  const auto hooks = std::make_shared<Hooks>();
  const auto store = FsStore::open(dir.file("bucket"), hooks).value();
  ASSERT_TRUE(store->put("dir/k", "text", None{}));

  // The first put has made the store remember this directory as synced. If that memory outlived
  // its absence, the second put would skip the sync.
  hooks->moved = dir.file("moved");
  fs::rename(dir.file("bucket/dir"), hooks->moved);
  hooks->steps.clear();
  ASSERT_TRUE(store->put("dir/k", "text", None{}));
  ASSERT_GE(hooks->steps.size(), 2u);
  EXPECT_EQ(hooks->steps[0].kind, FsStep::Kind::CreateDir);
  EXPECT_EQ(hooks->steps[1].kind, FsStep::Kind::SyncDir);
  // The entry of "dir" lies in the bucket, so the bucket is what must be synced.
  EXPECT_EQ(hooks->steps[1].path, fs::canonical(dir.file("bucket")));
}

TEST(FsStore, LeavesTheTemporaryFilesOfOthersAlone) {
  const TempDir dir;
  const auto hooks = std::make_shared<FailingHooks>();
  const auto store = FsStore::open(dir.file("bucket"), hooks).value();
  ASSERT_TRUE(store->put("k", "old", None{}));
  const auto created = std::ranges::find(hooks->steps, FsStep::Kind::CreateTemp, &FsStep::kind);
  ASSERT_NE(created, hooks->steps.end());

  // An earlier process with the same id may have been killed during its puts.
  const size_t dash = created->path.rfind('-');
  // The temporary name ends in a dash and a counter. If the first put used 0, the files made here
  // take 1, 2 and 3, the names that the next put would try.
  const uint64_t number = std::stoull(created->path.substr(dash + 1));
  std::vector<std::string> others;
  for (uint64_t i = 1; i <= 3; ++i) {
    others.push_back(fmt::format("{}-{}", created->path.substr(0, dash), number + i));
    write_file(others.back(), "theirs");
  }
  EXPECT_TRUE(store->put("k", "new", None{}));
  EXPECT_EQ(text_of(store->get("k")), "new");
  // Six bytes are "theirs": the files are neither overwritten nor removed.
  for (const std::string& other : others) EXPECT_EQ(fs::file_size(other), 6) << other;
}

// The body of an object's n-th put: any mixture of two is visible.
std::string numbered_body(uint64_t n) {
  // Eight digits, 20,000 times over, make 160,000 bytes. For 7 the body repeats "00000007", so its
  // first eight bytes tell the number.
  std::string body;
  for (int i = 0; i < 20'000; ++i) body += fmt::format("{:08}", n);
  return body;
}

TEST(FsStore, AKilledProcessLeavesWholeObjectsAndAllThatItAcknowledged) {
  constexpr int KEYS = 3;
  const TempDir dir;
  // What the writing process has acknowledged, seen by both processes.
  void* shared = ::mmap(nullptr, sizeof(std::atomic<uint64_t>) * KEYS, PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  // An anonymous mapping starts out zeroed, so each counter begins at 0.
  auto* acknowledged = static_cast<std::atomic<uint64_t>*>(shared);

  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    const uint64_t before = acknowledged[KEYS - 1];
    const pid_t writer = ::fork();
    if (writer == 0) {
      const auto store = FsStore::open(dir.file("bucket")).value();
      // The killed writer may have stored one number beyond the acknowledged one, and key 0 is the
      // furthest ahead. With counters 7, 6, 6 an object may hold 8, so the next writer begins at 9
      // and no number is used twice.
      for (uint64_t n = acknowledged[0] + 2;; ++n) {
        for (int k = 0; k < KEYS; ++k) {
          // The object may hold a put that was never acknowledged.
          const auto now = store->get_with_version(fmt::format("dir/{}", k));
          const PutCondition condition = !now         ? PutCondition(IfNotExists{})
                                         : n % 2 == 0 ? PutCondition(None{})
                                                      : PutCondition(IfMatch{now->version});
          if (!store->put(fmt::format("dir/{}", k), numbered_body(n), condition)) ::_exit(1);
          // Set only after the put has returned, so a kill in between leaves the object one ahead
          // of its counter.
          acknowledged[k] = n;
        }
      }
    }
    ASSERT_GT(writer, 0);
    while (acknowledged[KEYS - 1] == before) ::usleep(100);
    ::usleep(random() % 5000);
    ASSERT_EQ(::kill(writer, SIGKILL), 0);
    int status = 0;
    ASSERT_EQ(::waitpid(writer, &status, 0), writer);
    // A writer whose put failed has exited by itself. The kill succeeds even then, as it isn't
    // reaped yet, so the failure shows here.
    ASSERT_TRUE(WIFSIGNALED(status));

    const auto store = FsStore::open(dir.file("bucket")).value();
    ASSERT_EQ(keys_of(*store), (std::vector<std::string>{"dir/0", "dir/1", "dir/2"}));
    for (int k = 0; k < KEYS; ++k) {
      const std::string body = store->get(fmt::format("dir/{}", k)).value();
      const uint64_t n = std::stoull(body.substr(0, 8));
      EXPECT_TRUE(body == numbered_body(n));
      // A smaller number would mean that an acknowledged put was lost. The wait for the last
      // counter ensures that each key was acknowledged in this round, without which a key could be
      // further ahead.
      EXPECT_TRUE(n == acknowledged[k] || n == acknowledged[k] + 1)
          << n << " after " << acknowledged[k];
    }
  }
  ::munmap(shared, sizeof(std::atomic<uint64_t>) * KEYS);
}

}  // namespace
}  // namespace korvel::objstore
