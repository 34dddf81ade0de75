/*
 * Merges segments by loading all their documents, structures and postings and assembling them into
 * one set of parts, which index::validate_parts turns into a segment. The plan numbers the
 * documents in identity order, and the postings are read with those numbers. Another order is then
 * applied to the plan and the postings together, before the documents are moved out in plan order;
 * otherwise postings would point to the wrong documents.
 */
#include "storage/merge/memory_merge.h"

#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/result.h"
#include "index/document_order.h"
#include "storage/format/try_in_parallel.h"
#include "storage/merge/document_plan.h"
#include "storage/merge/merged_postings.h"

namespace korvel::storage::merge {
namespace {

// Both vectors are indexed by the docno within the input.
struct LoadedInput {
  std::vector<index::StoredDocument> documents;
  std::vector<std::vector<index::StructureSpan>> structures;
};

Status load_input(const SegmentReader& input, LoadedInput& loaded) {
  KORVEL_TRY_ASSIGN(loaded.documents, input.scan_documents());
  for (uint32_t docno = 0; docno < loaded.documents.size(); ++docno) {
    index::StoredDocument& document = loaded.documents[docno];
    KORVEL_TRY_VOID(check_identity(input, docno, document.identity));
    // Documents of other inputs already have their text from the scan.
    if (!input.text_elided()) continue;
    KORVEL_TRY_ASSIGN(document.text, input.elided_text(docno));
  }
  KORVEL_TRY_ASSIGN(loaded.structures, input.scan_structures());
  return {};
}

// Turns postings by term into terms by document in two passes, first counting, then placing. With
// term 0 in documents 0 and 2, term 1 in document 2, and three documents, the counts 0, 1, 0, 2
// add up to the offsets 0, 1, 1, 3, and the terms are 0 | none | 0, 1. Within a document they
// ascend, as the outer loop does.
index::DocumentTerms terms_by_document(const index::PostingsMap& postings, size_t doc_count) {
  index::DocumentTerms documents;
  documents.offsets.assign(doc_count + 1, 0);
  for (size_t term = 0; term < postings.term_count(); ++term) {
    for (const uint32_t docno : postings.postings(term).docnos) ++documents.offsets[docno + 1];
  }
  std::partial_sum(documents.offsets.begin(), documents.offsets.end(), documents.offsets.begin());

  documents.terms.resize(documents.offsets.back());
  // A copy serves as write positions, because the offsets themselves are part of the result.
  std::vector<uint64_t> next = documents.offsets;
  for (size_t term = 0; term < postings.term_count(); ++term) {
    for (const uint32_t docno : postings.postings(term).docnos) {
      documents.terms[next[docno]++] = static_cast<uint32_t>(term);
    }
  }
  return documents;
}

// The new docno of each document.
Result<std::vector<uint32_t>> invert(std::span<const uint32_t> permutation, size_t doc_count) {
  if (permutation.size() != doc_count) {
    return merge_refused(fmt::format("the supplied order names {} document(s), the merge holds {}",
                                     permutation.size(), doc_count));
  }
  constexpr uint32_t UNPLACED = std::numeric_limits<uint32_t>::max();
  // The order {2, 0, 1} becomes {1, 2, 0}: the document of rank 2 gets docno 0, and so on. As the
  // sizes agree and no rank is out of range or repeated, no slot is left UNPLACED.
  std::vector<uint32_t> new_docnos(doc_count, UNPLACED);
  for (uint32_t docno = 0; docno < doc_count; ++docno) {
    const uint32_t rank = permutation[docno];
    if (rank >= doc_count) {
      return merge_refused(fmt::format(
          "the supplied order names docno {}, past the {} document(s) merged", rank, doc_count));
    }
    if (new_docnos[rank] != UNPLACED) {
      return merge_refused(fmt::format("the supplied order names docno {} twice", rank));
    }
    new_docnos[rank] = docno;
  }
  return new_docnos;
}

// Both are in identity order before.
Status apply_order(const MergeOrder& order, std::vector<DocumentSource>& sources,
                   index::PostingsMap& postings) {
  if (std::holds_alternative<IdentityOrder>(order)) return {};
  const auto* const bisection = std::get_if<BpOrder>(&order);
  const std::vector<uint32_t> permutation =
      bisection != nullptr
          ? index::bp::reorder(terms_by_document(postings, sources.size()), bisection->params)
          : std::get<SuppliedOrder>(order).permutation;
  KORVEL_TRY(new_docnos, invert(permutation, sources.size()));

  // The postings need the map from old to new docno, the sources the permutation from new to old.
  postings.renumber(new_docnos);
  // The loop overwrites entries that it may still have to read, hence the copy.
  const std::vector<DocumentSource> by_identity = sources;
  for (size_t docno = 0; docno < sources.size(); ++docno) {
    sources[docno] = by_identity[permutation[docno]];
  }
  return {};
}

}  // namespace

Result<index::IndexSegment> merge_segments(MergeInputs inputs, const MergeOrder& order) {
  KORVEL_TRY(plan, plan_documents(inputs));
  std::vector<LoadedInput> loaded(inputs.size());
  // Each task writes only to its own element of `loaded`.
  KORVEL_TRY_VOID(
      try_in_parallel(inputs.size(), [&](size_t i) { return load_input(*inputs[i], loaded[i]); }));

  index::SegmentParts parts;
  parts.analyzer_version = plan.analyzer_version;
  KORVEL_TRY_ASSIGN(parts.postings, MergedPostings(inputs, plan).read_until(std::nullopt));
  KORVEL_TRY_VOID(apply_order(order, plan.order, parts.postings));

  parts.docs.reserve(plan.doc_count());
  for (const auto [input, docno] : plan.order) {
    // Moves the document out, so the plan must name each source only once.
    parts.docs.push_back(std::move(loaded[input].documents[docno]));
    parts.structure.push_document(std::move(loaded[input].structures[docno]));
  }
  auto segment = index::validate_parts(std::move(parts));
  if (!segment) return merge_refused(segment.error().message());
  return *std::move(segment);
}

}  // namespace korvel::storage::merge
