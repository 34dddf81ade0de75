// Moves forward through a range of keys that differ in the docno they hold, such as the posting
// frames of a term, from one wanted document to the next.
//
// Threads: one at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "peladb/db.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {

class DocnoScan {
 public:
  // Every key of the range is as long as its first one and has its docno at `docno_at`. Begins
  // before the first entry.
  DocnoScan(peladb::Txn& txn, const peladb::ColumnFamilyRef& family, keys::Range range,
            size_t docno_at)
      : scan_(txn.range(family, peladb::Bound::included(range.start),
                        peladb::Bound::excluded(range.end))),
        key_(std::move(range.start)),
        docno_at_(docno_at) {}

  // To the first entry at or after `docno`, which must lie behind the current entry. Looks at the
  // next one first, which costs far less than a search. Returns whether it was that.
  bool advance(uint32_t docno) {
    if (scan_.valid()) {
      scan_.next();
      if (!scan_.valid() || (key_is_whole() && this->docno() >= docno)) return true;
    }
    seek(docno);
    return false;
  }
  void seek(uint32_t docno) {
    base::store_be32(key_.data() + docno_at_, docno);
    scan_.seek(key_);
    scan_.settle();
  }

  bool valid() const { return scan_.valid(); }
  // For check_scan_complete() when it is not valid.
  const std::optional<peladb::DbError>& status() const { return scan_.status(); }

  // Only while valid(). Keys come from the disk: look whether they are whole before the docno.
  bool key_is_whole() const { return scan_.key().size() == key_.size(); }
  uint32_t docno() const { return base::load_be32(scan_.key().data() + docno_at_); }
  std::string_view value() const { return scan_.value(); }

 private:
  peladb::DbIterator scan_;
  std::string key_;  // to seek by
  size_t docno_at_;
};

}  // namespace korvel::storage
