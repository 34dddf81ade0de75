/*
 * Keeps last commits in a thread-local list keyed by open number, so looking one up or raising it
 * takes no lock. The constructor draws a number and enters it in a shared set, and the destructor
 * takes it out. Only the cleaning of a grown list asks that set, under its mutex, which numbers
 * are still in use.
 */
#include "peladb/thread_commits.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>
#include <vector>

namespace peladb {

namespace {

struct Commit {
  uint64_t open_number;
  uint64_t sequence;
};
// The database used last stands first.
thread_local std::vector<Commit> commits;

// Entries of closed databases are dropped whenever a thread's table has grown to this size.
constexpr size_t COMMITS_BEFORE_CLEANING = 8;

struct OpenDatabases {
  std::mutex mutex;
  std::set<uint64_t> numbers;
};
// Never destroyed: databases in static objects close after it would be.
OpenDatabases& open_databases() {
  static auto* const databases = new OpenDatabases;
  return *databases;
}

uint64_t next_open_number() {
  static std::atomic<uint64_t> next{1};
  return next.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace

OpenNumber::OpenNumber() : number_(next_open_number()) {
  OpenDatabases& databases = open_databases();
  std::lock_guard lock(databases.mutex);
  databases.numbers.insert(number_);
}

OpenNumber::~OpenNumber() {
  OpenDatabases& databases = open_databases();
  std::lock_guard lock(databases.mutex);
  databases.numbers.erase(number_);
}

uint64_t OpenNumber::last_commit() const {
  for (const Commit& commit : commits) {
    if (commit.open_number == number_) return commit.sequence;
  }
  return 0;
}

void OpenNumber::record_commit(uint64_t sequence) const {
  const auto found = std::ranges::find(commits, number_, &Commit::open_number);
  if (found != commits.end()) {
    // A lower sequence changes nothing: 7 after 9 leaves 9.
    found->sequence = std::max(found->sequence, sequence);
    // The next search for this database then ends at the first element.
    std::swap(*found, commits.front());
    return;
  }
  if (commits.size() >= COMMITS_BEFORE_CLEANING) {
    OpenDatabases& databases = open_databases();
    std::lock_guard lock(databases.mutex);
    // With eight databases still open nothing goes, the list grows to nine, and the next new one
    // cleans again.
    std::erase_if(commits, [&](const Commit& commit) {
      return !databases.numbers.contains(commit.open_number);
    });
  }
  commits.insert(commits.begin(), {number_, sequence});
}

}  // namespace peladb
