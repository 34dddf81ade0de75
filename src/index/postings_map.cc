#include "index/postings_map.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "algebra/position_list_stream.h"
#include "base/assert.h"
#include "base/bytes.h"
#include "base/fork_join.h"

namespace korvel::index {

namespace {

// Terms a task takes at least, so that short posting lists do not cost a task each.
constexpr size_t TERMS_PER_TASK = 512;

// The first bytes of a term as a number that orders like them; settles most comparisons.
uint64_t order_prefix(std::string_view term) {
  char bytes[8] = {};
  std::copy_n(term.data(), std::min(term.size(), sizeof(bytes)), bytes);
  return base::load_be64(bytes);
}

}  // namespace

algebra::PostingList PostingsMap::postings(size_t ordinal) const {
  const Term& term = terms_[ordinal];
  // Each term before this one holds one offset more than postings.
  const std::span offsets =
      std::span(offsets_).subspan(term.postings_begin + ordinal, size_t{term.posting_count} + 1);
  return {.docnos = std::span(docnos_).subspan(term.postings_begin, term.posting_count),
          .offsets = offsets,
          .positions = std::span(positions_).subspan(term.positions_begin, offsets.back())};
}

size_t PostingsMap::lower_bound(std::string_view term) const {
  size_t low = 0;
  size_t high = terms_.size();
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (this->term(middle) < term) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

algebra::PostingList PostingsMap::postings(std::string_view term) const {
  const size_t ordinal = lower_bound(term);
  if (ordinal == terms_.size() || this->term(ordinal) != term) return {};
  return postings(ordinal);
}

std::unique_ptr<PostingsCursor> PostingsMap::cursor(std::string_view term) const {
  return std::make_unique<MemPostingsCursor>(postings(term));
}

uint32_t PostingsMap::freq(std::string_view term, uint32_t docno) const {
  return static_cast<uint32_t>(positions(term, docno).size());
}

std::span<const uint32_t> PostingsMap::positions(std::string_view term, uint32_t docno) const {
  const algebra::PostingList list = postings(term);
  const size_t index = list.find(docno);
  return index < list.size() ? list.positions_of(index) : std::span<const uint32_t>();
}

std::unique_ptr<algebra::WindowStream> PostingsMap::position_stream(std::string_view term) const {
  return std::make_unique<algebra::PositionListStream>(postings(term));
}

void PostingsMap::renumber(std::span<const uint32_t> new_docnos) {
  for (uint32_t& docno : docnos_) docno = new_docnos[docno];
  base::ForkJoinPool::shared().parallel_ranges(terms_.size(), TERMS_PER_TASK,
                                               [&](size_t begin, size_t end) {
                                                 for (size_t i = begin; i < end; ++i)
                                                   sort_postings(i);
                                               });
}

// Orders the postings of a term by document; those of one document keep their order.
void PostingsMap::sort_postings(size_t ordinal) {
  const algebra::PostingList list = postings(ordinal);
  if (std::is_sorted(list.docnos.begin(), list.docnos.end())) return;

  std::vector<uint32_t> order(list.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return list.docnos[a] < list.docnos[b]; });
  algebra::PostingListBuilder sorted;
  sorted.reserve(list.size(), list.positions.size());
  for (const uint32_t i : order) sorted.append(list.docnos[i], list.positions_of(i));

  const Term& term = terms_[ordinal];
  const algebra::PostingList from = sorted.view();
  std::copy(from.docnos.begin(), from.docnos.end(), &docnos_[term.postings_begin]);
  std::copy(from.offsets.begin(), from.offsets.end(), &offsets_[term.postings_begin + ordinal]);
  std::copy(from.positions.begin(), from.positions.end(), &positions_[term.positions_begin]);
}

PostingsMap PostingsMapBuilder::finish() && {
  struct Key {
    uint64_t prefix;
    size_t run;
  };
  std::vector<Key> order(runs_.size());
  for (size_t i = 0; i < runs_.size(); ++i) order[i] = {order_prefix(runs_[i].term), i};
  std::sort(order.begin(), order.end(), [&](const Key& a, const Key& b) {
    if (a.prefix != b.prefix) return a.prefix < b.prefix;
    const int terms = runs_[a.run].term.compare(runs_[b.run].term);
    return terms != 0 ? terms < 0 : a.run < b.run;
  });

  PostingsMap map;
  std::vector<size_t> first_runs;  // where the runs of each term begin in `order`
  uint64_t postings = 0;
  uint64_t positions = 0;
  for (size_t begin = 0; begin < order.size();) {
    const std::string_view term = runs_[order[begin].run].term;
    const uint64_t postings_begin = postings;
    const uint64_t positions_begin = positions;
    size_t end = begin;
    for (; end < order.size() && runs_[order[end].run].term == term; ++end) {
      postings += runs_[order[end].run].postings.size();
      positions += runs_[order[end].run].postings.positions.size();
    }
    KORVEL_ASSERT(positions - positions_begin <= std::numeric_limits<uint32_t>::max(),
                  "the positions of one term fit in 32-bit offsets");
    map.terms_.push_back({map.term_bytes_.size(), postings_begin, positions_begin,
                          static_cast<uint32_t>(term.size()),
                          static_cast<uint32_t>(postings - postings_begin)});
    map.term_bytes_ += term;
    first_runs.push_back(begin);
    begin = end;
  }
  first_runs.push_back(order.size());

  map.docnos_.resize(postings);
  map.offsets_.resize(postings + map.terms_.size());
  map.positions_.resize(positions);
  base::ForkJoinPool::shared().parallel_ranges(
      map.terms_.size(), TERMS_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t ordinal = begin; ordinal < end; ++ordinal) {
          const PostingsMap::Term& term = map.terms_[ordinal];
          uint32_t* docno = map.docnos_.data() + term.postings_begin;
          uint32_t* offset = map.offsets_.data() + term.postings_begin + ordinal;
          uint32_t* position = map.positions_.data() + term.positions_begin;
          uint32_t before = 0;  // positions of the runs before
          *offset++ = 0;
          for (size_t i = first_runs[ordinal]; i < first_runs[ordinal + 1]; ++i) {
            const algebra::PostingList& run = runs_[order[i].run].postings;
            if (run.empty()) continue;
            docno = std::copy(run.docnos.begin(), run.docnos.end(), docno);
            position = std::copy(run.positions.begin(), run.positions.end(), position);
            for (const uint32_t run_offset : run.offsets.subspan(1))
              *offset++ = before + run_offset;
            before += static_cast<uint32_t>(run.positions.size());
          }
          map.sort_postings(ordinal);
        }
      });
  return map;
}

}  // namespace korvel::index
