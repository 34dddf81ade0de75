#include "index/document_order.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/fork_join.h"
#include "base/logarithm.h"
#include "base/total_order.h"

namespace korvel::index {

namespace {

// From this many documents on, the two halves of a bisection may run side by side.
constexpr size_t PARALLEL_DOCS_MIN = 4096;

// A document on the left is tried against this many on the right beyond the first before the next
// one gets its turn.
constexpr uint32_t FURTHER_TRIES = 4;

// The documents being bisected and their terms, renumbered so that arrays by term stay as small as
// the set: those of member i are terms[offsets[i]] up to (excluding) terms[offsets[i + 1]],
// ascending.
struct DocTermGraph {
  std::vector<uint32_t> members;
  std::vector<uint64_t> offsets = {0};
  std::vector<uint32_t> terms;
  uint32_t term_count = 0;

  std::span<const uint32_t> terms_of(size_t member) const {
    return std::span(terms).subspan(offsets[member], offsets[member + 1] - offsets[member]);
  }
};

// What the postings of a term cost in a half of `docs` documents, by its number of documents there.
std::vector<double> cost_table(size_t docs) {
  std::vector<double> costs(docs + 2);
  for (size_t d = 0; d < costs.size(); ++d) {
    const double gap = static_cast<double>(docs) / static_cast<double>(d + 1);
    costs[d] = static_cast<double>(d) * base::binary_log(gap);
  }
  return costs;
}

// Splits one graph into two halves of fixed size by swapping documents as long as that saves
// anything.
class Bisection {
 public:
  explicit Bisection(const DocTermGraph& graph)
      : graph_(graph),
        right_size_(graph.members.size() / 2),
        left_size_(graph.members.size() - right_size_),
        left_costs_(cost_table(left_size_)),
        right_costs_(cost_table(right_size_)),
        on_right_(graph.members.size()),
        terms_(graph.term_count) {
    std::fill(on_right_.begin() + static_cast<ptrdiff_t>(left_size_), on_right_.end(), true);
  }

  void refine(uint64_t iterations) {
    for (uint64_t pass = 0; pass < iterations; ++pass) {
      count_degrees();
      collect_candidates();
      if (!swap_pairs()) return;
    }
  }

  // Ascending positions of the members on one side.
  std::vector<uint32_t> members_on_side(bool right) const {
    std::vector<uint32_t> positions;
    positions.reserve(right ? right_size_ : left_size_);
    for (uint32_t i = 0; i < on_right_.size(); ++i) {
      if (on_right_[i] == right) positions.push_back(i);
    }
    return positions;
  }

 private:
  // How many documents on each side hold a term, and what is saved when one of them crosses over.
  struct Term {
    uint32_t left = 0;
    uint32_t right = 0;
    double to_right = 0;
    double to_left = 0;
  };
  struct MoveCandidate {
    int64_t gain_key;
    uint32_t docno;
    uint32_t index;
  };

  void update_gains(Term& term) const {
    const uint32_t a = term.left;
    const uint32_t b = term.right;
    const std::vector<double>& left = left_costs_;
    const std::vector<double>& right = right_costs_;
    term.to_right = a > 0 ? (left[a] - left[a - 1]) + (right[b] - right[b + 1]) : 0;
    term.to_left = b > 0 ? (right[b] - right[b - 1]) + (left[a] - left[a + 1]) : 0;
  }

  void count_degrees() {
    std::fill(terms_.begin(), terms_.end(), Term());
    for (size_t i = 0; i < on_right_.size(); ++i) {
      for (const uint32_t term : graph_.terms_of(i)) {
        ++(on_right_[i] ? terms_[term].right : terms_[term].left);
      }
    }
    for (Term& term : terms_) update_gains(term);
  }

  // Best gain first on either side. Sums start from minus zero, so that a document without terms
  // comes after one whose gains cancel out.
  void collect_candidates() {
    left_.clear();
    right_.clear();
    for (uint32_t i = 0; i < on_right_.size(); ++i) {
      double gain = -0.0;
      for (const uint32_t term : graph_.terms_of(i)) {
        gain += on_right_[i] ? terms_[term].to_left : terms_[term].to_right;
      }
      (on_right_[i] ? right_ : left_)
          .push_back({base::total_order_key(gain), graph_.members[i], i});
    }
    const auto better = [](const MoveCandidate& a, const MoveCandidate& b) {
      return a.gain_key != b.gain_key ? a.gain_key > b.gain_key : a.docno < b.docno;
    };
    std::sort(left_.begin(), left_.end(), better);
    std::sort(right_.begin(), right_.end(), better);
  }

  // What swapping the two members saves; terms that both hold stay where they are.
  double pair_gain(uint32_t from_left, uint32_t from_right) const {
    const std::span<const uint32_t> x = graph_.terms_of(from_left);
    const std::span<const uint32_t> y = graph_.terms_of(from_right);
    size_t i = 0;
    size_t j = 0;
    double both = 0;
    while (i < x.size() && j < y.size()) {
      if (x[i] == y[j]) {
        ++i;
        ++j;
      } else if (x[i] < y[j]) {
        both += terms_[x[i++]].to_right;
      } else {
        both += terms_[y[j++]].to_left;
      }
    }
    double rest_of_x = -0.0;
    for (; i < x.size(); ++i) rest_of_x += terms_[x[i]].to_right;
    double rest_of_y = -0.0;
    for (; j < y.size(); ++j) rest_of_y += terms_[y[j]].to_left;
    return (both + rest_of_x) + rest_of_y;
  }

  void swap(uint32_t from_left, uint32_t from_right) {
    on_right_[from_left] = true;
    on_right_[from_right] = false;
    for (const uint32_t term : graph_.terms_of(from_left)) {
      --terms_[term].left;
      ++terms_[term].right;
    }
    for (const uint32_t term : graph_.terms_of(from_right)) {
      --terms_[term].right;
      ++terms_[term].left;
    }
    for (const uint32_t member : {from_left, from_right}) {
      for (const uint32_t term : graph_.terms_of(member)) update_gains(terms_[term]);
    }
  }

  bool swap_pairs() {
    bool swapped = false;
    uint32_t tries = 0;
    for (size_t i = 0, j = 0; i < left_.size() && j < right_.size();) {
      if (pair_gain(left_[i].index, right_[j].index) > 0) {
        swap(left_[i].index, right_[j].index);
        swapped = true;
        tries = 0;
        ++i;
        ++j;
      } else if (tries < FURTHER_TRIES) {
        ++tries;
        ++j;
      } else {
        tries = 0;
        ++i;
        j -= FURTHER_TRIES;
      }
    }
    return swapped;
  }

  const DocTermGraph& graph_;
  const size_t right_size_;
  const size_t left_size_;
  const std::vector<double> left_costs_;
  const std::vector<double> right_costs_;
  std::vector<uint8_t> on_right_;
  std::vector<Term> terms_;
  std::vector<MoveCandidate> left_;
  std::vector<MoveCandidate> right_;
};

DocTermGraph subgraph(const DocTermGraph& graph, const std::vector<uint32_t>& positions) {
  std::vector<uint32_t> new_terms(graph.term_count);
  for (const uint32_t position : positions) {
    for (const uint32_t term : graph.terms_of(position)) new_terms[term] = 1;
  }
  DocTermGraph part;
  for (uint32_t& term : new_terms) {
    if (term != 0) term = part.term_count++;
  }
  part.members.reserve(positions.size());
  part.offsets.reserve(positions.size() + 1);
  for (const uint32_t position : positions) {
    part.members.push_back(graph.members[position]);
    for (const uint32_t term : graph.terms_of(position)) part.terms.push_back(new_terms[term]);
    part.offsets.push_back(part.terms.size());
  }
  return part;
}

// Writes the new order of the graph's members to `order`.
void bisect(DocTermGraph graph, const BpParams& params, std::span<uint32_t> order) {
  const size_t size = graph.members.size();
  if (size < 2 || size <= params.leaf_docs) {
    std::copy(graph.members.begin(), graph.members.end(), order.begin());
    return;
  }
  DocTermGraph left;
  DocTermGraph right;
  {
    Bisection bisection(graph);
    bisection.refine(params.iterations);
    left = subgraph(graph, bisection.members_on_side(false));
    right = subgraph(graph, bisection.members_on_side(true));
  }
  graph = {};
  const size_t left_size = left.members.size();
  const auto order_left = [&] { bisect(std::move(left), params, order.first(left_size)); };
  const auto order_right = [&] { bisect(std::move(right), params, order.subspan(left_size)); };
  if (size >= PARALLEL_DOCS_MIN) {
    base::ForkJoinPool::shared().join(order_left, order_right);
  } else {
    order_left();
    order_right();
  }
}

// Leaves out duplicates and frequent terms.
DocTermGraph build_graph(DocumentTerms documents, double max_df_fraction) {
  const size_t doc_count = documents.doc_count();
  uint32_t term_count = 0;
  for (const uint32_t term : documents.terms) term_count = std::max(term_count, term + 1);
  std::vector<uint32_t> document_frequencies(term_count);

  DocTermGraph graph;
  graph.members.resize(doc_count);
  std::iota(graph.members.begin(), graph.members.end(), 0);
  graph.offsets.reserve(doc_count + 1);
  graph.terms = std::move(documents.terms);
  const auto terms_begin = graph.terms.begin();
  auto kept = terms_begin;
  for (size_t d = 0; d < doc_count; ++d) {
    const auto begin = terms_begin + static_cast<ptrdiff_t>(documents.offsets[d]);
    const auto end = terms_begin + static_cast<ptrdiff_t>(documents.offsets[d + 1]);
    std::sort(begin, end);
    const auto unique_end = std::unique(begin, end);
    std::for_each(begin, unique_end, [&](uint32_t term) { ++document_frequencies[term]; });
    kept = std::copy(begin, unique_end, kept);
    graph.offsets.push_back(static_cast<uint64_t>(kept - terms_begin));
  }
  graph.terms.erase(kept, graph.terms.end());

  constexpr uint32_t DROPPED = ~uint32_t{0};
  const double df_max = max_df_fraction * static_cast<double>(doc_count);
  std::vector<uint32_t> new_terms(term_count, DROPPED);
  for (uint32_t term = 0; term < term_count; ++term) {
    const uint32_t df = document_frequencies[term];
    if (df > 0 && df <= df_max) new_terms[term] = graph.term_count++;
  }
  uint64_t next = 0;
  uint64_t begin = 0;
  for (size_t d = 0; d < doc_count; ++d) {
    const uint64_t end = graph.offsets[d + 1];
    for (uint64_t i = begin; i < end; ++i) {
      const uint32_t term = new_terms[graph.terms[i]];
      if (term != DROPPED) graph.terms[next++] = term;
    }
    graph.offsets[d + 1] = next;
    begin = end;
  }
  graph.terms.resize(next);
  return graph;
}

}  // namespace

std::vector<uint32_t> bp::reorder(DocumentTerms documents, const BpParams& params) {
  std::vector<uint32_t> order(documents.doc_count());
  bisect(build_graph(std::move(documents), params.max_df_fraction), params, order);
  return order;
}

}  // namespace korvel::index
