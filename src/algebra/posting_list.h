// Postings in flat arrays: PostingList looks at the postings of one term, PostingListBuilder owns
// some. Both index modules and streams work on the view, so a posting costs no allocation and its
// positions lie next to those of its neighbours.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace korvel::algebra {

inline bool strictly_ascending(std::span<const uint32_t> values) {
  return std::adjacent_find(values.begin(), values.end(), std::greater_equal<>()) == values.end();
}

// One document of a term; `positions` are the term's token positions there, counted from 1.
struct Posting {
  uint32_t docno;
  std::span<const uint32_t> positions;
};

// A view; whoever hands it out says how long it stays valid.
//
// docnos ascend strictly. The positions of posting i are positions[offsets[i]] up to (excluding)
// positions[offsets[i + 1]]; offsets holds one entry more than docnos and is empty without
// postings.
struct PostingList {
  std::span<const uint32_t> docnos;
  std::span<const uint32_t> offsets;
  std::span<const uint32_t> positions;

  size_t size() const { return docnos.size(); }
  bool empty() const { return docnos.empty(); }

  uint32_t freq(size_t index) const { return offsets[index + 1] - offsets[index]; }
  std::span<const uint32_t> positions_of(size_t index) const {
    return positions.subspan(offsets[index], freq(index));
  }
  Posting operator[](size_t index) const { return {docnos[index], positions_of(index)}; }

  // Index of the posting of `docno`, or size() when there is none.
  size_t find(uint32_t docno) const {
    const auto at = std::lower_bound(docnos.begin(), docnos.end(), docno);
    return at != docnos.end() && *at == docno ? static_cast<size_t>(at - docnos.begin()) : size();
  }
};

// Collects postings. They may arrive in any order of documents; normalize() brings them into the
// form that PostingList promises.
class PostingListBuilder {
 public:
  void append(uint32_t docno, std::span<const uint32_t> positions);
  void reserve(size_t postings, size_t positions);

  // Within a document drops positions equal to 0, sorts the rest and removes duplicates; drops
  // postings left empty; orders them by docno and keeps the first of each document. Does nothing to
  // lists that are in order already. Returns the number of postings left.
  size_t normalize();

  size_t size() const { return docnos_.size(); }
  PostingList view() const { return {docnos_, offsets_, positions_}; }

 private:
  std::vector<uint32_t> docnos_;
  std::vector<uint32_t> offsets_;
  std::vector<uint32_t> positions_;
};

}  // namespace korvel::algebra
