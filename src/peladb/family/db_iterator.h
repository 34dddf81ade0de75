// A scan over one column family: every live key once, in order, with its newest version at or below
// the scan's read sequence.
//
//   DbIterator scan = txn.range(family, Bound::included(from), Bound::excluded(to));
//   for (scan.seek_to_first(); scan.valid(); scan.next()) use(scan.key(), scan.value());
//   if (scan.status()) return *scan.status();
//
// Threads: one at a time. The iterator keeps the memtables and tables it reads alive, also after
// the database dropped them; hold it no longer than the scan takes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"

namespace peladb {

class Comparator;
class InternalIterator;

// One end of a range. A view: whoever takes a bound copies the key it keeps.
struct Bound {
  enum class Kind : uint8_t { Unbounded, Included, Excluded };

  static Bound unbounded() { return {}; }
  static Bound included(std::string_view key) { return {Kind::Included, key}; }
  static Bound excluded(std::string_view key) { return {Kind::Excluded, key}; }

  Kind kind = Kind::Unbounded;
  std::string_view key;
};

class DbIterator {
 public:
  // What a column family hands over to be merged. Between equal sequences of a key the earlier
  // source wins.
  struct Sources {
    std::shared_ptr<const Comparator> comparator;
    std::vector<std::unique_ptr<InternalIterator>> iterators;
    std::shared_ptr<const void> owner;  // keeps what the iterators read alive
  };

  // `now` is wall-clock nanoseconds since the Unix epoch. The iterator is not positioned.
  static DbIterator from_sources(Sources sources, uint64_t read_seq, int64_t now, Bound lower,
                                 Bound upper);

  DbIterator(DbIterator&&) noexcept;
  DbIterator& operator=(DbIterator&&) noexcept;
  ~DbIterator();

  // To the start of the range.
  void seek_to_first();

  // Places the sources at (key, sequence); settle() then finds the first visible entry from there.
  // UINT64_MAX starts at the key itself, 0 behind all its versions.
  void seek(std::string_view key, uint64_t sequence = UINT64_MAX);
  void settle();

  // Only while valid().
  void next();

  bool valid() const { return valid_; }

  // Only while valid(); until the next move.
  std::string_view key() const { return key_; }
  std::string_view value() const { return value_; }

  // The error that ended the scan; none when it ran to the end of its range.
  const std::optional<DbError>& status() const { return status_; }

 private:
  struct Merge;

  DbIterator();

  bool valid_ = false;
  std::string_view key_;
  std::string_view value_;
  std::unique_ptr<Merge> merge_;
  std::optional<DbError> status_;
};

}  // namespace peladb
