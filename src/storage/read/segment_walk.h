// Reads the whole inverted index of a stored segment in the order of its terms, for merges. The
// lanes are read side by side, and what must hold between them is checked on the way: a merge never
// takes a damaged segment for a smaller one.
//
// Threads: one at a time. A walk ends with its first error; after that, and after the last term,
// next() gives none. Lifetime: the segment's reader must outlive it.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

#include "algebra/posting_list.h"
#include "index/large_array.h"
#include "peladb/db.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/storage_error.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {

// The dictionary in t_post. Terms have the ids 0, 1, 2 … in the order of their bytes.
class DictionaryScan {
 public:
  struct Entry {
    std::string_view term;  // until the next call
    uint32_t term_id;
  };

  // `name` tells the operator which scan failed.
  DictionaryScan(const SegmentReader& segment, peladb::Txn& txn, std::string_view name);
  Result<std::optional<Entry>> next();

 private:
  const SegmentReader& segment_;
  const std::string_view name_;
  peladb::DbIterator terms_;
  uint32_t next_id_ = 0;
  bool started_ = false;
};

// Every term with all its postings.
class TermWalk {
 public:
  // Views that stay valid until the next call.
  struct Term {
    std::string_view term;
    algebra::PostingList postings;
  };

  explicit TermWalk(const SegmentReader& segment);
  Result<std::optional<Term>> next();

 private:
  Result<std::optional<Term>> read_term();
  // `address` is the term id and docno in the frame's key.
  Status append_frame(std::string_view address);
  // The frame whose postings begin at `begin`, with its positions. Merges use docnos as indexes.
  Status check_frame(size_t begin, uint32_t key_docno) const;
  std::unexpected<StorageError> positions_ended() const;
  Status check_end();

  const SegmentReader& segment_;
  peladb::Txn txn_;
  DictionaryScan dictionary_;
  peladb::DbIterator frames_;
  peladb::DbIterator position_frames_;
  bool finished_ = false;

  // Of the current term.
  PostingFrame postings_;
  index::LargeArray offsets_;
  index::LargeArray positions_;
  PositionFrame frame_positions_;
};

// Every term with the number of documents that contain it.
class DocumentFrequencyWalk {
 public:
  struct Term {
    std::string_view term;  // until the next call
    uint64_t document_frequency;
  };

  explicit DocumentFrequencyWalk(const SegmentReader& segment);
  Result<std::optional<Term>> next();

 private:
  Result<std::optional<Term>> read_term();

  const SegmentReader& segment_;
  peladb::Txn txn_;
  DictionaryScan dictionary_;
  peladb::DbIterator frequencies_;
  bool finished_ = false;
};

}  // namespace korvel::storage
