// Computes what the postings of each block can contribute at most to a score, while a term's
// postings go by.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "algebra/posting_list.h"
#include "index/unit_reader.h"

namespace korvel::storage {

// For one term at a time; belongs to one thread.
class BoundBlockBuilder {
 public:
  // By docno; both must outlive the builder. A docno past their end has length 0 and no section.
  BoundBlockBuilder(std::span<const uint32_t> doc_lengths, std::span<const uint32_t> min_regions)
      : doc_lengths_(doc_lengths), min_regions_(min_regions) {}

  // Postings come in docno order.
  void add(uint32_t docno, uint32_t frequency);

  // Of the postings since the last clear().
  const std::vector<index::BoundBlock>& blocks() const { return blocks_; }
  void clear() {
    blocks_.clear();
    in_block_ = 0;
  }

  // The same for a whole term at once.
  const std::vector<index::BoundBlock>& build(const algebra::PostingList& postings);

 private:
  std::span<const uint32_t> doc_lengths_;
  std::span<const uint32_t> min_regions_;
  std::vector<index::BoundBlock> blocks_;
  uint32_t in_block_ = 0;  // postings of the last of blocks_; 0 when it is full
};

}  // namespace korvel::storage
