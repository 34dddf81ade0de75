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

constexpr uint64_t OFFSET_MAX = std::numeric_limits<uint32_t>::max();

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
  sort_all_postings();
}

void PostingsMap::sort_all_postings() {
  base::ForkJoinPool::shared().parallel_ranges(
      terms_.size(), TERMS_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t ordinal = begin; ordinal < end; ++ordinal) sort_postings(ordinal);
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

PostingsMap PostingsMap::merge(std::vector<PostingsMap> parts) {
  std::erase_if(parts, [](const PostingsMap& part) { return part.terms_.empty(); });
  if (parts.empty()) return {};
  if (parts.size() == 1) return std::move(parts.front());

  // The next term of each part; the smallest is on top, of equal ones that of the earliest part.
  struct Head {
    uint64_t prefix;
    std::string_view term;
    uint32_t part;
    uint32_t ordinal;
  };
  const auto after = [](const Head& a, const Head& b) {
    if (a.prefix != b.prefix) return a.prefix > b.prefix;
    const int order = a.term.compare(b.term);
    return order != 0 ? order > 0 : a.part > b.part;
  };
  const auto head = [&](uint32_t part, uint32_t ordinal) {
    const std::string_view term = parts[part].term(ordinal);
    return Head{order_prefix(term), term, part, ordinal};
  };

  struct Source {
    uint32_t part;
    uint32_t ordinal;
  };
  size_t source_count = 0;
  std::vector<Head> heads;
  for (uint32_t part = 0; part < parts.size(); ++part) {
    source_count += parts[part].terms_.size();
    heads.push_back(head(part, 0));
  }
  std::make_heap(heads.begin(), heads.end(), after);

  PostingsMap map;
  std::vector<Source> sources;  // in the order of the merged terms
  sources.reserve(source_count);
  std::vector<size_t> first_sources;  // a merged term
  uint64_t postings_total = 0;
  uint64_t positions_total = 0;
  while (!heads.empty()) {
    std::pop_heap(heads.begin(), heads.end(), after);
    const Head next = heads.back();
    if (map.terms_.empty() || map.term(map.terms_.size() - 1) != next.term) {
      first_sources.push_back(sources.size());
      map.terms_.push_back({.text_begin = map.term_bytes_.size(),
                            .postings_begin = postings_total,
                            .positions_begin = positions_total,
                            .text_length = static_cast<uint32_t>(next.term.size()),
                            .posting_count = 0});
      map.term_bytes_ += next.term;
    }
    const algebra::PostingList postings = parts[next.part].postings(next.ordinal);
    map.terms_.back().posting_count += static_cast<uint32_t>(postings.size());
    postings_total += postings.size();
    positions_total += postings.positions.size();
    KORVEL_ASSERT(positions_total - map.terms_.back().positions_begin <= OFFSET_MAX,
                  "the positions of one term fit in 32-bit offsets");
    sources.push_back({next.part, next.ordinal});

    if (next.ordinal + 1 < parts[next.part].terms_.size()) {
      heads.back() = head(next.part, next.ordinal + 1);
      std::push_heap(heads.begin(), heads.end(), after);
    } else {
      heads.pop_back();
    }
  }
  first_sources.push_back(sources.size());

  map.docnos_.resize(postings_total);
  map.offsets_.resize(postings_total + map.terms_.size());
  map.positions_.resize(positions_total);
  base::ForkJoinPool::shared().parallel_ranges(
      map.terms_.size(), TERMS_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t ordinal = begin; ordinal < end; ++ordinal) {
          const Term& term = map.terms_[ordinal];
          uint32_t* docno = map.docnos_.data() + term.postings_begin;
          uint32_t* offset = map.offsets_.data() + term.postings_begin + ordinal;
          uint32_t* position = map.positions_.data() + term.positions_begin;
          uint32_t before = 0;  // positions of the sources copied already
          *offset++ = 0;
          for (size_t i = first_sources[ordinal]; i < first_sources[ordinal + 1]; ++i) {
            const algebra::PostingList from = parts[sources[i].part].postings(sources[i].ordinal);
            docno = std::copy(from.docnos.begin(), from.docnos.end(), docno);
            position = std::copy(from.positions.begin(), from.positions.end(), position);
            for (const uint32_t end_offset : from.offsets.subspan(1))
              *offset++ = before + end_offset;
            before += static_cast<uint32_t>(from.positions.size());
          }
          map.sort_postings(ordinal);
        }
      });
  return map;
}

void PostingsMapBuilder::append(std::string_view term, const algebra::PostingList& postings) {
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
