/*
 * Shows whether conditional puts stay exclusive between processes. The parent starts copies of its
 * own executable, hands each its task in environment variables, and waits until they report ready
 * through files. One more file releases them all, each tries a single put, and its exit code tells
 * how that went. Races for creating and for swapping are repeated on new keys, and each must end
 * with exactly one winner.
 */
#include "objstore/contender_race.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/env_text.h"
#include "base/file.h"
#include "base/result.h"
#include "objstore/capability_probe.h"
#include "objstore/store_spec.h"

namespace korvel::objstore::capability {
namespace {

using std::chrono::steady_clock;

// Each trial holds one race to create and one to swap, so a store that passes has gone through at
// least 8 races.
constexpr int TRIALS = 4;
constexpr int ATTEMPTS_MAX = 4;
constexpr std::chrono::milliseconds FIRST_RETRY_PAUSE{500};
// Bounds both waits: the parent's for the contenders and a contender's for the start signal. The
// parent's error message spells out the 30 seconds.
constexpr std::chrono::seconds START_WAIT_MAX{30};
constexpr std::chrono::milliseconds READY_POLL_PAUSE{2};

// The parent passes one of these as the value of CONTENDER_VARIABLE; the worker fails on any other
// kind.
constexpr std::string_view CREATE_ONLY = "if-none-match";
constexpr std::string_view VERSION_MATCH = "if-match";

// All of a contender's variables begin with it, also CONTENDER_VARIABLE.
constexpr std::string_view TASK_PREFIX = "KORVEL_CAS_";

std::string error_text(int code) { return base::IoError{code}.message(); }

std::expected<void, base::IoError> write_file(const std::string& path, std::string_view text) {
  // Opening already creates the file. Those who wait test only that it exists, so the text carries
  // no meaning.
  KORVEL_TRY(file, base::File::open(path, O_WRONLY | O_CREAT | O_TRUNC));
  return file.write(text);
}

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

// Where the contenders of one race report and see the start signal; removed with everything in it.
class ScratchDirectory {
 public:
  ScratchDirectory() {
    const char* parent = std::getenv("TMPDIR");
    // An empty TMPDIR counts as unset; otherwise the path would begin at the root directory.
    const bool has_parent = parent != nullptr && *parent != '\0';
    path_ = fmt::format("{}/korvel-cas-{}", has_parent ? parent : "/tmp", run_id());
  }
  ScratchDirectory(const ScratchDirectory&) = delete;
  ScratchDirectory& operator=(const ScratchDirectory&) = delete;
  ~ScratchDirectory() {
    std::error_code ignored;
    // The overload with an error code reports failures there instead of throwing, which a
    // destructor must not do.
    std::filesystem::remove_all(path_, ignored);
  }

  Status create() const {
    std::error_code error;
    std::filesystem::create_directories(path_, error);
    if (!error) return {};
    return other_failure(fmt::format(
        "cannot create contender scratch directory {}: {} — the multi-writer probe spawns "
        "contender PROCESSES and needs a writable temp directory; FROM-scratch/read-only "
        "containers must mount one (emptyDir at /tmp) or set TMPDIR. A LOCAL precondition of the "
        "probe, not a store failure",
        path_, error_text(error.value())));
  }

  std::string ready_path(size_t index) const { return fmt::format("{}/ready.{}", path_, index); }
  std::string go_path() const { return path_ + "/go"; }

 private:
  std::string path_;
};

// One contender process. It is killed and reaped at the latest at the end of its scope.
class Contender {
 public:
  Contender() = default;
  Contender(const Contender&) = delete;
  Contender& operator=(const Contender&) = delete;
  ~Contender() {
    // Needed before the kill: a pid of 0 would signal the whole process group of this process.
    if (pid_ <= 0) return;
    ::kill(pid_, SIGKILL);
    (void)wait();
  }

  // `task` are its variables, which replace all that this process may have been given itself.
  Status start(const std::string& executable, std::vector<std::string> task) {
    std::vector<char*> environment;
    // An inherited KORVEL_CAS_VERSION, for one, would otherwise reach a contender that was meant
    // to have none.
    for (char** variable = environ; *variable != nullptr; ++variable) {
      if (!std::string_view(*variable).starts_with(TASK_PREFIX)) environment.push_back(*variable);
    }
    // The list holds bare pointers into `task`, which therefore must stay unchanged until the
    // spawn is done.
    for (std::string& variable : task) environment.push_back(variable.data());
    environment.push_back(nullptr);

    // Contenders read no arguments; these name them in a list of processes.
    std::string words[] = {executable, "--exact", "cas_contender_worker", "--nocapture"};
    char* arguments[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(),
                         nullptr};

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    // Closes everything from descriptor 3 up, so contenders don't hold on to files or sockets of
    // this process.
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    // The link and not the path behind it: that may hold a newer version by now.
    const int error =
        ::posix_spawn(&pid_, "/proc/self/exe", &actions, nullptr, arguments, environment.data());
    posix_spawn_file_actions_destroy(&actions);
    // posix_spawn returns its error number and doesn't report it through errno.
    if (error == 0) return {};
    // After a failed spawn the pid is unspecified, and the destructor must not signal a process
    // that isn't ours.
    pid_ = 0;
    return other_failure(
        fmt::format("cannot spawn a CAS contender process: {}. A LOCAL precondition of the probe, "
                    "not a store failure",
                    error_text(error)));
  }

  // Whether it has ended; doesn't wait.
  Result<bool> has_ended() {
    // With WNOHANG a contender that still runs gives 0 from waitpid, which leaves pid_ as it is.
    if (pid_ > 0) KORVEL_TRY_VOID(reap(WNOHANG));
    return pid_ <= 0;
  }

  // Waits for its end and returns its exit code; an end by a signal counts as failed.
  Result<int> wait() {
    while (pid_ > 0) KORVEL_TRY_VOID(reap(0));
    return exit_code_;
  }

 private:
  Status reap(int options) {
    int status = 0;
    const pid_t ended = ::waitpid(pid_, &status, options);
    // An interrupted wait counts as success with pid_ still set, so wait() simply tries again.
    if (ended < 0 && errno != EINTR) {
      pid_ = 0;  // no longer a child of this process
      return other_failure("await CAS contender: " + error_text(errno));
    }
    if (ended > 0) {
      pid_ = 0;
      // The code outlives the process, so wait() can still return it after has_ended() did the
      // reaping.
      exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : CONTENDER_FAILED;
    }
    return {};
  }

  pid_t pid_ = 0;  // 0 before the start and after the end
  int exit_code_ = CONTENDER_FAILED;
};

using Contenders = std::array<Contender, CONTENDERS>;

// Waits until every contender is at the start. One that has ended already won't hold up the others.
Status await_ready(Contenders& contenders, const ScratchDirectory& scratch) {
  // One deadline for all together, not one for each.
  const auto deadline = steady_clock::now() + START_WAIT_MAX;
  for (size_t index = 0; index < CONTENDERS; ++index) {
    while (!exists(scratch.ready_path(index))) {
      KORVEL_TRY(ended, contenders[index].has_ended());
      // Leaves only the inner loop. The race goes on, and the exit code already stored is counted
      // with the others.
      if (ended) break;
      if (steady_clock::now() >= deadline)
        return other_failure("CAS contenders did not become ready within 30s");
      std::this_thread::sleep_for(READY_POLL_PAUSE);
    }
  }
  return {};
}

enum class Verdict { OneWinner, SeveralWinners, NoWinner };

Verdict judge(const std::array<int, CONTENDERS>& exit_codes) {
  // Refusals and failures count alike here: 10, 12, 12, 12 is one winner, while 11, 11, 11, 11 is
  // none.
  const auto winners = std::ranges::count(exit_codes, CONTENDER_WON);
  if (winners == 0) return Verdict::NoWinner;
  return winners == 1 ? Verdict::OneWinner : Verdict::SeveralWinners;
}

// Repeats a race that nobody won, each time on a new key: trouble at a start says nothing about the
// store. `race` gets the number of the attempt.
template <typename Race>
Result<bool> has_one_winner(const Race& race) {
  for (int attempt = 0; attempt < ATTEMPTS_MAX; ++attempt) {
    // The pauses double: 500, 1000 and 2000 ms before the second, third and fourth attempt.
    if (attempt > 0) std::this_thread::sleep_for(FIRST_RETRY_PAUSE * (1 << (attempt - 1)));
    const Result<std::array<int, CONTENDERS>> exit_codes = race(attempt);
    // An error in running the race itself is passed on at once and not retried.
    if (!exit_codes) return std::unexpected(exit_codes.error());
    const Verdict verdict = judge(*exit_codes);
    // Several winners settle the matter at once: a repetition could not take back a broken
    // exclusion.
    if (verdict != Verdict::NoWinner) return verdict == Verdict::OneWinner;
  }
  // Four attempts without a winner leave the capability unproven, which counts as lacking.
  return false;
}

}  // namespace

Result<std::array<int, CONTENDERS>> run_contenders(const std::string& spec, const std::string& key,
                                                   std::string_view kind,
                                                   const std::optional<std::string>& version) {
  std::error_code error;
  // Serves as the name in the argument list; the spawn itself goes through the link.
  const std::string executable = std::filesystem::read_symlink("/proc/self/exe", error).string();
  if (error) {
    return other_failure(fmt::format(
        "cannot locate the current executable to re-exec contender processes: {}. A LOCAL "
        "precondition of the probe, not a store failure",
        error_text(error.value())));
  }
  // Before the contenders: it must outlive them.
  const ScratchDirectory scratch;
  KORVEL_TRY_VOID(scratch.create());

  Contenders contenders;
  // An early return from here on destroys the contenders first, which kills and reaps them, and
  // then the scratch directory.
  for (size_t index = 0; index < CONTENDERS; ++index) {
    std::vector<std::string> task = {
        fmt::format("{}={}", CONTENDER_VARIABLE, kind),
        "KORVEL_CAS_SPEC=" + spec,
        "KORVEL_CAS_KEY=" + key,
        "KORVEL_CAS_INDEX=" + std::to_string(index),
        "KORVEL_CAS_READY=" + scratch.ready_path(index),
        "KORVEL_CAS_GO=" + scratch.go_path(),
    };
    if (version) task.push_back("KORVEL_CAS_VERSION=" + *version);
    KORVEL_TRY_VOID(contenders[index].start(executable, std::move(task)));
  }

  // Waiting for all first keeps differences in start-up time out of the race.
  KORVEL_TRY_VOID(await_ready(contenders, scratch));
  if (const auto released = write_file(scratch.go_path(), "go"); !released)
    return other_failure("release CAS contenders: " + released.error().message());

  std::array<int, CONTENDERS> exit_codes;
  // The order of waiting has no effect on the result, as every exit code is needed.
  for (size_t index = 0; index < CONTENDERS; ++index) {
    KORVEL_TRY_ASSIGN(exit_codes[index], contenders[index].wait());
  }
  return exit_codes;
}

Result<bool> prove_multi_writer_cas(ObjectStore& store, const std::string& spec,
                                    const std::string& prefix) {
  for (int trial = 0; trial < TRIALS; ++trial) {
    KORVEL_TRY(create_is_exclusive, has_one_winner([&](int attempt) {
                 // The key holds trial and attempt, so a retry never meets an object that an
                 // earlier attempt left behind.
                 const std::string key =
                     fmt::format("{}/race.create.{}.{}", prefix, trial, attempt);
                 return run_contenders(spec, key, CREATE_ONLY, std::nullopt);
               }));
    if (!create_is_exclusive) return false;

    KORVEL_TRY(swap_is_exclusive,
               has_one_winner([&](int attempt) -> Result<std::array<int, CONTENDERS>> {
                 const std::string key = fmt::format("{}/race.swap.{}.{}", prefix, trial, attempt);
                 // All contenders get the version of this "v0". The first swap makes it stale, so
                 // the rest must be refused.
                 KORVEL_TRY(version, store.put(key, "v0", PutCondition::IfNotExists{}));
                 return run_contenders(spec, key, VERSION_MATCH, version);
               }));
    if (!swap_is_exclusive) return false;
  }
  return true;
}

int cas_contender_worker(std::string_view kind) {
  const auto spec = base::env_text("KORVEL_CAS_SPEC");
  const auto key = base::env_text("KORVEL_CAS_KEY");
  if (!spec || !key) return CONTENDER_FAILED;
  // Opened before reporting ready, so that this work doesn't fall into the race.
  const auto store = open_spec(*spec);
  if (!store) return CONTENDER_FAILED;

  // Both paths are optional: without them the worker reports nothing and goes straight to its put.
  if (const char* ready = std::getenv("KORVEL_CAS_READY");
      ready != nullptr && !write_file(ready, "ready"))
    return CONTENDER_FAILED;
  if (const char* go = std::getenv("KORVEL_CAS_GO")) {
    const auto deadline = steady_clock::now() + START_WAIT_MAX;
    while (!exists(go)) {
      // Ends a contender whose parent never gives the signal.
      if (steady_clock::now() >= deadline) return CONTENDER_FAILED;
      std::this_thread::yield();  // no sleep: all contenders must start within moments
    }
  }

  PutCondition condition = PutCondition::IfNotExists{};
  if (kind == VERSION_MATCH) {
    auto version = base::env_text("KORVEL_CAS_VERSION");
    if (!version) return CONTENDER_FAILED;
    condition = PutCondition::IfMatch{std::move(*version)};
  } else if (kind != CREATE_ONLY) {
    return CONTENDER_FAILED;
  }
  // The index in the body makes the stored object show who won.
  const std::string body = "contender-" + base::env_text("KORVEL_CAS_INDEX").value_or("");
  const auto put = (*store)->put(*key, body, condition);
  if (put) return CONTENDER_WON;
  // Only a lost race is a refusal. Any other error says nothing about exclusion and is kept apart
  // by its own code.
  return put.error().is_lost_race() ? CONTENDER_REFUSED : CONTENDER_FAILED;
}

}  // namespace korvel::objstore::capability
