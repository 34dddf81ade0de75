// Orders the documents of a merged segment so that documents sharing terms get nearby docnos:
// recursive bisection of the graph of documents and terms. Clustered docnos make the bounds of
// posting blocks sharper; which documents match a query does not change.
//
// Threads: uses the fork-join pool; the order is the same for any number of threads.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace korvel::index {

struct BpParams {
  uint64_t iterations = 20;       // refinement passes of one bisection at most
  uint64_t leaf_docs = 64;        // sets of at most this many documents are not split
  double max_df_fraction = 0.25;  // terms in a larger share of the documents are ignored
};

// The terms of every document, in any order and with duplicates allowed: those of document d are
// terms[offsets[d]] up to (excluding) terms[offsets[d + 1]]. Terms are numbered without large gaps.
struct DocumentTerms {
  std::vector<uint64_t> offsets = {0};
  std::vector<uint32_t> terms;

  size_t doc_count() const { return offsets.size() - 1; }
};

namespace bp {

// The docnos in their new order: entry i is the document that gets docno i.
std::vector<uint32_t> reorder(DocumentTerms documents, const BpParams& params);

}  // namespace bp

}  // namespace korvel::index
