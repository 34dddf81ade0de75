/*
 * Folds a term's postings into one bound per POSTINGS_PER_BLOCK of them, widening the last block
 * until it is full.
 */
#include "storage/format/bound_blocks.h"

#include <algorithm>

#include "index/postings_cursor.h"

namespace korvel::storage {

void BoundBlockBuilder::add(uint32_t docno, uint32_t frequency) {
  const uint32_t length = docno < doc_lengths_.size() ? doc_lengths_[docno] : 0;
  const uint32_t region = docno < min_regions_.size() ? min_regions_[docno] : 0;
  if (in_block_ == 0) {
    blocks_.push_back({.first_docno = docno,
                       .last_docno = docno,
                       .max_tf = frequency,
                       .min_doc_length = length,
                       .min_region = region});
  } else {
    index::BoundBlock& block = blocks_.back();
    block.last_docno = docno;
    block.max_tf = std::max(block.max_tf, frequency);
    block.min_doc_length = std::min(block.min_doc_length, length);
    // Region 0 means no section and must not win the minimum: 0, 5, 3 leave 3, and 0 stays only if
    // no posting has a section.
    if (region != 0 && (block.min_region == 0 || region < block.min_region))
      block.min_region = region;
  }
  in_block_ = (in_block_ + 1) % index::POSTINGS_PER_BLOCK;
}

// The result refers to the builder's own vector, so the next add(), clear() or build() changes it.
const std::vector<index::BoundBlock>& BoundBlockBuilder::build(
    const algebra::PostingList& postings) {
  clear();
  for (size_t i = 0; i < postings.size(); ++i) add(postings.docnos[i], postings.freq(i));
  return blocks_;
}

}  // namespace korvel::storage
