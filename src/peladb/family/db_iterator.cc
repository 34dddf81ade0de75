#include "peladb/family/db_iterator.h"

#include <string>
#include <utility>

#include "peladb/common/merged_iterator.h"

namespace peladb {

namespace {

// A bound with its key.
class OwnedBound {
 public:
  explicit OwnedBound(const Bound& bound)
      : kind_(bound.kind), key_(bound.key), key_prefix_(key_prefix(key_)) {}

  Bound::Kind kind() const { return kind_; }
  const std::string& key() const { return key_; }

  // Whether `entry` lies behind this upper bound.
  bool is_passed_by(const InternalEntry& entry, const KeyOrder& order) const {
    if (kind_ == Bound::Kind::Unbounded) return false;
    if (order.bytewise() && entry.key_prefix < key_prefix_) return false;
    const int difference = order.compare(entry.key, key_);
    return difference > 0 || (difference == 0 && kind_ == Bound::Kind::Excluded);
  }

 private:
  Bound::Kind kind_;
  std::string key_;
  uint64_t key_prefix_;
};

}  // namespace

struct DbIterator::Merge {
  // The entries of these may be views into what `owner` keeps alive: it goes last.
  std::shared_ptr<const void> owner;
  MergedIterator entries;
  uint64_t read_seq;
  int64_t now;
  OwnedBound lower;
  OwnedBound upper;
  std::string value;   // of a separated value
  std::string target;  // of the last seek

  // Moves past every version of the key that `entries` is on.
  void skip_key() {
    std::string_view key = entries.entry().key;
    uint64_t prefix = entries.entry().key_prefix;
    const KeyOrder& order = entries.order();
    while (true) {
      entries.next();
      if (!entries.valid()) return;
      const InternalEntry& entry = entries.entry();
      if (order.bytewise() && entry.key_prefix != prefix) return;
      if (order.compare(entry.key, key) != 0) return;
      // The older view would not survive another step.
      key = entry.key;
      prefix = entry.key_prefix;
    }
  }
};

DbIterator::DbIterator() = default;
DbIterator::DbIterator(DbIterator&&) noexcept = default;
DbIterator& DbIterator::operator=(DbIterator&&) noexcept = default;
DbIterator::~DbIterator() = default;

DbIterator DbIterator::from_sources(Sources sources, uint64_t read_seq, int64_t now, Bound lower,
                                    Bound upper) {
  DbIterator iterator;
  iterator.merge_.reset(new Merge{
      std::move(sources.owner),
      MergedIterator(std::move(sources.comparator), std::move(sources.iterators)),
      read_seq,
      now,
      OwnedBound(lower),
      OwnedBound(upper),
      {},
      {},
  });
  return iterator;
}

void DbIterator::seek_to_first() {
  const OwnedBound& lower = merge_->lower;
  if (lower.kind() == Bound::Kind::Unbounded) {
    valid_ = false;
    merge_->entries.seek_to_first();
  } else {
    seek(lower.key(), lower.kind() == Bound::Kind::Included ? UINT64_MAX : 0);
  }
  settle();
}

void DbIterator::seek(std::string_view key, uint64_t sequence) {
  valid_ = false;
  // `key` may be the current key, which the first source to move would take away.
  merge_->target = key;
  merge_->entries.seek(merge_->target, sequence);
}

void DbIterator::next() { settle(); }

void DbIterator::settle() {
  if (status_) return;
  Merge& merge = *merge_;
  MergedIterator& entries = merge.entries;
  // The entry that was handed out is still the current one: its views had to stay valid.
  if (std::exchange(valid_, false)) merge.skip_key();
  while (entries.valid()) {
    const InternalEntry& entry = entries.entry();
    // Before anything else: behind the range there may lie any number of deleted keys.
    if (merge.upper.is_passed_by(entry, entries.order())) return;
    if (entry.sequence > merge.read_seq) {
      entries.next();
      continue;
    }
    if (entry.tombstone() || is_expired(entry.expiry, merge.now)) {
      merge.skip_key();
      continue;
    }
    key_ = entry.key;
    value_ = entry.value;
    if (entry.separated()) [[unlikely]] {
      merge.value.clear();
      if (auto read = entries.append_value(merge.value); !read) {
        status_ = std::move(read).error();
        return;
      }
      value_ = merge.value;
    }
    valid_ = true;
    return;
  }
  status_ = entries.status();
}

}  // namespace peladb
