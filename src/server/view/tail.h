// The documents of a namespace that are in no segment yet, ascending by identity. A Tail never
// changes: a write or a seal makes a new one, which shares the documents and their list with the
// old, so that its cost does not grow with the length of the tail.
//
// Threads: any number at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "server/common/tail_record.h"

namespace korvel::index {
class RunTerms;
}

namespace korvel::server {

class RunCells;
class TailCells;

class Tail {
 public:
  using Doc = std::shared_ptr<const TailDoc>;

  // Valid as long as this tail.
  std::span<const Doc> docs() const { return docs_; }
  size_t size() const { return docs_.size(); }
  bool empty() const { return docs_.empty(); }
  uint64_t text_bytes() const { return text_bytes_; }
  // What the documents take in memory, about.
  uint64_t memory_bytes() const { return memory_bytes_; }

  [[nodiscard]] Tail followed_by(std::vector<TailDoc> docs) const;
  [[nodiscard]] Tail without_first(size_t count) const;

  // The least number of documents from the front, `count` or more, such that all others have a
  // higher seq than any of them. It is more than `count` only after a takeover, where the identity
  // (3, 110) can stand before (4, 100).
  size_t closed_prefix(size_t count) const;
  // One past the highest seq among the first `count` documents; 0 for none.
  uint64_t seq_end(size_t count) const;

  // Consecutive documents that are indexed together.
  struct Run {
    std::span<const Doc> docs;
    RunCells& cells;  // the tail's own
  };
  // All of the documents. Most runs are shared with the tails before and after this one.
  std::vector<Run> runs() const;
  // Shared along with them. The tail is not empty.
  const std::shared_ptr<index::RunTerms>& run_terms() const;

  // What queries have built over these documents. The tail is not empty.
  TailCells& cells() const { return *cells_; }

 private:
  struct Slots;
  struct FullRuns;

  size_t end_slot() const;
  void move_to_new_slots(size_t capacity);
  void close_full_runs();

  std::shared_ptr<Slots> slots_;
  std::span<const Doc> docs_;  // a window on slots_
  uint64_t text_bytes_ = 0;
  uint64_t memory_bytes_ = 0;
  std::shared_ptr<const FullRuns> full_runs_;  // from the front; what is behind them still grows
  std::shared_ptr<TailCells> cells_;
};

}  // namespace korvel::server
