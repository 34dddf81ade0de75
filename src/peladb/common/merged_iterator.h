// Merges any number of sorted sources into one stream of all their entries, still in table order:
// keys ascending, the versions of a key from the newest to the oldest. DbIterator picks the visible
// versions out of it, compaction the ones worth keeping.
//
// Threads: one at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "peladb/common/comparator.h"
#include "peladb/common/db_error.h"
#include "peladb/common/internal_iterator.h"

namespace peladb {

class MergedIterator {
 public:
  using Sources = std::vector<std::unique_ptr<InternalIterator>>;

  // Between equal versions of a key the earlier source comes first. Not positioned.
  MergedIterator(std::shared_ptr<const Comparator> comparator, Sources sources);

  void seek_to_first();
  // As InternalIterator::seek().
  void seek(std::string_view key, uint64_t sequence);

  // Only while valid().
  void next() {
    Slot& top = heap_.front();
    top.source->next();
    if (!top.source->valid()) [[unlikely]] {
      drop_top();
      return;
    }
    top.key_prefix = top.source->entry().key_prefix;
    // Sources seldom take turns: most entries come from the same one as the entry before.
    if (runner_up_ != 0 && !comes_before(top, heap_[runner_up_])) restore_heap();
  }

  bool valid() const { return !heap_.empty(); }

  // Only while valid(). Its views survive exactly one further next(), and no seek.
  const InternalEntry& entry() const { return heap_.front().source->entry(); }
  Status append_value(std::string& out) const { return heap_.front().source->append_value(out); }

  // The error of the source that stopped the stream. A stream that failed once stays at its end.
  const std::optional<DbError>& status() const { return status_; }

  const KeyOrder& order() const { return order_; }

 private:
  struct Slot {
    uint64_t key_prefix;  // of the source's current entry
    InternalIterator* source;
    size_t rank;  // the source's place among the sources
  };

  bool comes_before(const Slot& a, const Slot& b) const {
    if (order_.bytewise() && a.key_prefix != b.key_prefix) return a.key_prefix < b.key_prefix;
    return comes_before_whole(a, b);
  }
  bool comes_before_whole(const Slot& a, const Slot& b) const;
  void build_heap();
  void sift_down(size_t at);
  // After the top has changed: sifts it down and finds the runner-up again.
  void restore_heap();
  // The top source has no more entries, or failed.
  void drop_top();
  void find_runner_up();

  std::shared_ptr<const Comparator> comparator_;
  KeyOrder order_;
  Sources sources_;
  std::vector<Slot> heap_;  // the sources that are on an entry; the children of i are 2i+1 and 2i+2
  size_t runner_up_ = 0;    // the slot that comes next after the top; 0 when the top is alone
  std::optional<DbError> status_;
};

}  // namespace peladb
