/*
 * Keeps the postings of many terms in shared flat arrays and looks them up, merges and sorts them
 * there. A lookup by text bisects the terms to an ordinal, from which postings() cuts views out of
 * the arrays; the other queries build on those views. A merge first walks the terms of its parts
 * to settle where each one's postings go, and only then copies and sorts in parallel, when each
 * term has ranges of its own. Sorting also follows renumber() and ends a build, because cursors
 * gallop over ascending documents.
 */
#include "index/postings_map.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "algebra/position_list_stream.h"
#include "base/assert.h"
#include "base/fork_join.h"
#include "index/bisect.h"
#include "index/order_prefix.h"

namespace korvel::index {

namespace {

// Terms a task takes at least, so that short posting lists do not cost a task each.
constexpr size_t TERMS_PER_TASK = 512;

}  // namespace

// If the first two terms have 2 and 3 postings, the first takes offsets 0 to 2; the second, with
// postings_begin 2 and ordinal 1, takes the four from 3 on.
algebra::PostingList PostingsMap::postings(size_t ordinal) const {
  const Term& term = terms_[ordinal];
  // Each term before this one holds one offset more than postings.
  const std::span offsets =
      std::span(offsets_).subspan(term.postings_begin + ordinal, size_t{term.posting_count} + 1);
  // The last offset of a term is its number of positions, so Term needs no count of them.
  return {.docnos = std::span(docnos_).subspan(term.postings_begin, term.posting_count),
          .offsets = offsets,
          .positions = std::span(positions_).subspan(term.positions_begin, offsets.back())};
}

size_t PostingsMap::lower_bound(std::string_view term) const {
  return first_where(terms_.size(), [&](size_t at) { return this->term(at) >= term; });
}

algebra::PostingList PostingsMap::postings(std::string_view term) const {
  const size_t ordinal = lower_bound(term);
  // The bisection gives the first term at or after the one asked for, which may be another term or
  // the end.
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
  // Changes only the numbers; the sort then moves each posting's positions along with it.
  // `new_docnos` needs an entry for each docno in the map.
  for (uint32_t& docno : docnos_) docno = new_docnos[docno];
  sort_all_postings();
}

void PostingsMap::sort_all_postings() {
  // Tasks share no lock: sorting a term writes only to that term's own ranges.
  base::ForkJoinPool::shared().parallel_ranges(
      terms_.size(), TERMS_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t ordinal = begin; ordinal < end; ++ordinal) sort_postings(ordinal);
      });
}

// Orders the postings of a term by document; those of one document keep their order.
void PostingsMap::sort_postings(size_t ordinal) {
  const algebra::PostingList list = postings(ordinal);
  // Equal neighbours count as sorted. An empty list also returns here, so the element addresses
  // taken below are those of real elements.
  if (std::is_sorted(list.docnos.begin(), list.docnos.end())) return;

  std::vector<uint32_t> order(list.size());
  std::iota(order.begin(), order.end(), 0);
  // Sorts indexes rather than postings, as each has a varying number of positions: documents 7, 2,
  // 5 give the order 1, 2, 0.
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return list.docnos[a] < list.docnos[b]; });
  // Built aside, because `list` is a view of the very arrays that are overwritten below.
  algebra::PostingListBuilder sorted;
  sorted.reserve(list.size(), list.positions.size());
  for (const uint32_t i : order) sorted.append(list.docnos[i], list.positions_of(i));

  const Term& term = terms_[ordinal];
  const algebra::PostingList from = sorted.view();
  // The sorted list has as many postings and positions as before, so it fills the same ranges and
  // no other term moves.
  std::copy(from.docnos.begin(), from.docnos.end(), &docnos_[term.postings_begin]);
  std::copy(from.offsets.begin(), from.offsets.end(), &offsets_[term.postings_begin + ordinal]);
  std::copy(from.positions.begin(), from.positions.end(), &positions_[term.positions_begin]);
}

// Walks the terms of all parts side by side to lay out the merged map, then copies the postings of
// many terms at once.
class PostingsMap::Merger {
 public:
  explicit Merger(const std::vector<PostingsMap>& parts) : parts_(parts) {}

  PostingsMap run() {
    lay_out_terms();
    // The sizes are known only after the layout. The new elements are unset until copy_postings()
    // writes them, which includes one extra offset a term.
    map_.docnos_.resize(posting_count_);
    map_.offsets_.resize(posting_count_ + map_.terms_.size());
    map_.positions_.resize(position_count_);
    base::ForkJoinPool::shared().parallel_ranges(
        map_.terms_.size(), TERMS_PER_TASK, [&](size_t begin, size_t end) {
          for (size_t ordinal = begin; ordinal < end; ++ordinal) {
            copy_postings(ordinal);
            // The parts' documents may interleave, so postings copied part after part need not be
            // ascending yet.
            map_.sort_postings(ordinal);
          }
        });
    return std::move(map_);
  }

 private:
  // A term of one part.
  struct Source {
    uint32_t part;
    uint32_t ordinal;
  };
  struct Head {
    uint64_t prefix;
    std::string_view term;
    Source source;
  };

  Head head(Source source) const {
    const std::string_view term = parts_[source.part].term(source.ordinal);
    return {order_prefix(term), term, source};
  }

  // For a heap with the smallest term on top, of equal ones that of the earliest part.
  static bool comes_after(const Head& a, const Head& b) {
    // Equal prefixes do not mean equal terms: they may differ after the eighth byte, and "a" has
    // the same prefix as "a" followed by a zero byte. The texts then decide.
    if (a.prefix != b.prefix) return a.prefix > b.prefix;
    const int order = a.term.compare(b.term);
    return order != 0 ? order > 0 : a.source.part > b.source.part;
  }

  void lay_out_terms() {
    std::vector<Head> heads;  // the next term of each part
    for (uint32_t part = 0; part < parts_.size(); ++part) {
      if (parts_[part].term_count() > 0) heads.push_back(head({part, 0}));
    }
    // Holds at most one head a part. As the terms of a part ascend, the top is the smallest term
    // left anywhere, and equal terms leave the heap one after another.
    std::make_heap(heads.begin(), heads.end(), comes_after);
    while (!heads.empty()) {
      std::pop_heap(heads.begin(), heads.end(), comes_after);
      const Head next = heads.back();
      heads.pop_back();
      add_source(next);
      if (next.source.ordinal + 1 < parts_[next.source.part].term_count()) {
        heads.push_back(head({next.source.part, next.source.ordinal + 1}));
        std::push_heap(heads.begin(), heads.end(), comes_after);
      }
    }
    // Closes the range of the last term, so that copy_postings() can read the entry after any
    // ordinal.
    first_sources_.push_back(sources_.size());
  }

  // Equal terms arrive in a row, so comparing with the last merged term is enough to join them.
  // Parts {a, b} and {b, c} give four sources and the starts 0, 1, 3, to which the end adds 4.
  void add_source(const Head& next) {
    if (map_.terms_.empty() || map_.term(map_.terms_.size() - 1) != next.term) {
      first_sources_.push_back(sources_.size());
      map_.terms_.push_back({.text_begin = map_.term_bytes_.size(),
                             .postings_begin = posting_count_,
                             .positions_begin = position_count_,
                             .text_length = static_cast<uint32_t>(next.term.size()),
                             .posting_count = 0});
      map_.term_bytes_ += next.term;
    }
    sources_.push_back(next.source);
    const algebra::PostingList postings = parts_[next.source.part].postings(next.source.ordinal);
    Term& term = map_.terms_.back();
    term.posting_count += static_cast<uint32_t>(postings.size());
    posting_count_ += postings.size();
    position_count_ += postings.positions.size();
    // Checked with each source, before copy_postings() sums the same counts in 32 bits.
    KORVEL_ASSERT(position_count_ - term.positions_begin <= std::numeric_limits<uint32_t>::max(),
                  "the positions of one term fit in 32-bit offsets");
  }

  void copy_postings(size_t ordinal) {
    const Term& term = map_.terms_[ordinal];
    uint32_t* docno = map_.docnos_.data() + term.postings_begin;
    uint32_t* offset = map_.offsets_.data() + term.postings_begin + ordinal;
    uint32_t* position = map_.positions_.data() + term.positions_begin;
    uint32_t copied = 0;  // positions of the sources before
    *offset++ = 0;
    for (size_t i = first_sources_[ordinal]; i < first_sources_[ordinal + 1]; ++i) {
      const algebra::PostingList from = parts_[sources_[i].part].postings(sources_[i].ordinal);
      docno = std::copy(from.docnos.begin(), from.docnos.end(), docno);
      position = std::copy(from.positions.begin(), from.positions.end(), position);
      // Each source counts its offsets from 0, so its first is dropped and the others are shifted:
      // 0, 2, 3 and 0, 4 become 0, 2, 3, 7.
      for (const uint32_t end : from.offsets.subspan(1)) *offset++ = copied + end;
      copied += static_cast<uint32_t>(from.positions.size());
    }
  }

  // Not a copy: the heads hold views of its terms, so the parts must stay as they are until run()
  // is done.
  const std::vector<PostingsMap>& parts_;
  PostingsMap map_;
  uint64_t posting_count_ = 0;
  uint64_t position_count_ = 0;
  std::vector<Source> sources_;        // in the order of the merged terms
  std::vector<size_t> first_sources_;  // of each merged term, and the end
};

PostingsMap PostingsMap::merge(std::vector<PostingsMap> parts) {
  // A lone part is passed on without copying; no parts at all give an empty map.
  return parts.size() == 1 ? std::move(parts.front()) : Merger(parts).run();
}

void PostingsMapBuilder::append(std::string_view term, const algebra::PostingList& postings) {
  // Strictly less, so a repeated term fails too. lower_bound() bisects and depends on this order.
  KORVEL_DEBUG_ASSERT(map_.terms_.empty() || map_.term(map_.terms_.size() - 1) < term,
                      "terms are appended in byte order");
  map_.terms_.push_back({.text_begin = map_.term_bytes_.size(),
                         .postings_begin = map_.docnos_.size(),
                         .positions_begin = map_.positions_.size(),
                         .text_length = static_cast<uint32_t>(term.size()),
                         .posting_count = static_cast<uint32_t>(postings.size())});
  map_.term_bytes_ += term;
  map_.docnos_.insert(map_.docnos_.end(), postings.docnos.begin(), postings.docnos.end());
  map_.positions_.insert(map_.positions_.end(), postings.positions.begin(),
                         postings.positions.end());
  if (postings.empty()) {
    // An empty list may come without offsets, yet each term must take one more than its postings,
    // or the offsets of later terms would be read from the wrong place.
    map_.offsets_.push_back(0);
  } else {
    map_.offsets_.insert(map_.offsets_.end(), postings.offsets.begin(), postings.offsets.end());
  }
}

PostingsMap PostingsMapBuilder::finish() && {
  map_.sort_all_postings();
  return std::move(map_);
}

}  // namespace korvel::index
