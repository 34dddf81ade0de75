/*
 * Collects postings in three parallel arrays and rebuilds them when they break the order that the
 * view promises. Appending does not check the order, so normalize() has to run before unordered
 * input is searched.
 */
#include "algebra/posting_list.h"

#include <limits>
#include <numeric>

#include "base/assert.h"

namespace korvel::algebra {

namespace {

bool is_normal(const PostingList& list) {
  if (!strictly_ascending(list.docnos)) return false;
  for (size_t i = 0; i < list.size(); ++i) {
    const auto positions = list.positions_of(i);
    if (positions.empty() || positions.front() == 0 || !strictly_ascending(positions)) return false;
  }
  return true;
}

}  // namespace

void PostingListBuilder::append(uint32_t docno, std::span<const uint32_t> positions) {
  KORVEL_ASSERT(positions.size() <= std::numeric_limits<uint32_t>::max() - positions_.size(),
                "the positions of one term fit in 32-bit offsets");
  // The leading 0 lets each posting find its beginning in the entry before its end: lists of 3 and
  // 2 positions give 0, 3, 5.
  if (offsets_.empty()) offsets_.push_back(0);
  docnos_.push_back(docno);
  positions_.insert(positions_.end(), positions.begin(), positions.end());
  offsets_.push_back(static_cast<uint32_t>(positions_.size()));
}

void PostingListBuilder::reserve(size_t postings, size_t positions) {
  docnos_.reserve(postings);
  offsets_.reserve(postings + 1);
  positions_.reserve(positions);
}

size_t PostingListBuilder::normalize() {
  const PostingList old = view();
  if (is_normal(old)) return size();

  std::vector<uint32_t> order(old.size());
  std::iota(order.begin(), order.end(), 0);
  // Being stable, the sort leaves postings of one document in order of arrival, so the first one
  // wins below.
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return old.docnos[a] < old.docnos[b]; });

  PostingListBuilder sorted;
  sorted.reserve(old.size(), old.positions.size());
  std::vector<uint32_t> positions;
  for (const uint32_t i : order) {
    // Looks at what was kept, not at what was read: a posting left empty does not block a later
    // one of the same document.
    if (!sorted.docnos_.empty() && sorted.docnos_.back() == old.docnos[i]) continue;
    const auto given = old.positions_of(i);
    positions.assign(given.begin(), given.end());
    std::erase(positions, 0u);
    std::sort(positions.begin(), positions.end());
    positions.erase(std::unique(positions.begin(), positions.end()), positions.end());
    if (!positions.empty()) sorted.append(old.docnos[i], positions);
  }
  *this = std::move(sorted);
  return size();
}

}  // namespace korvel::algebra
