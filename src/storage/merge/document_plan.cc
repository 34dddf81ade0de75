/*
 * Decides whether segments can be merged and gives their documents new docnos. The inputs are
 * checked first, then all documents are listed input by input, sorted by identity and numbered in
 * that order. The order and the docno maps are inverse views of the same numbering, so they must
 * be filled together.
 */
#include "storage/merge/document_plan.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "storage/merge/merge_order.h"

namespace korvel::storage {
namespace {

// Returns the number of documents.
Result<uint64_t> check_inputs(MergeInputs inputs) {
  // Comes first because front() below needs an element.
  if (inputs.empty()) return merge_refused("a merge needs at least one input segment");
  const uint32_t epoch = inputs.front()->analyzer_version();
  for (const auto& input : inputs) {
    if (input->analyzer_version() == epoch) continue;
    return merge_refused(
        fmt::format("inputs span analyzer epochs {} and {}; a merged segment can claim only one",
                    epoch, input->analyzer_version()));
  }
  // Summed in 64 bits, so that many inputs cannot wrap the sum before it is compared with the
  // limit.
  uint64_t doc_count = 0;
  for (const auto& input : inputs) {
    if (input->text_elided() && !input->has_text_source()) {
      return merge_refused(
          fmt::format("input {} is text-elided on this node and no text source is attached; "
                      "merging it would publish empty text as authoritative",
                      input->segment().to_path_string()));
    }
    doc_count += input->doc_count();
  }
  if (doc_count > MERGED_DOCS_MAX) {
    return merge_refused(fmt::format("a merged segment cannot hold {} documents (the limit is {})",
                                     doc_count, MERGED_DOCS_MAX));
  }
  return doc_count;
}

}  // namespace

Result<DocumentPlan> plan_documents(MergeInputs inputs) {
  KORVEL_TRY(doc_count, check_inputs(inputs));
  DocumentPlan plan;
  plan.analyzer_version = inputs.front()->analyzer_version();
  plan.order.reserve(doc_count);
  for (uint32_t input = 0; input < inputs.size(); ++input) {
    const uint32_t input_docs = inputs[input]->doc_count();
    plan.docno_maps.emplace_back(input_docs);
    for (uint32_t docno = 0; docno < input_docs; ++docno) plan.order.push_back({input, docno});
  }

  const auto identity_of = [&](const DocumentSource& source) {
    return inputs[source.input]->base().identities[source.docno];
  };
  // Stable, so documents with equal identities stay in the order of inputs and then of docnos, and
  // the plan is the same each time.
  std::ranges::stable_sort(plan.order, {}, identity_of);

  plan.identities.reserve(doc_count);
  for (uint32_t merged = 0; merged < doc_count; ++merged) {
    const DocumentSource source = plan.order[merged];
    // If input 0 has identities at positions 1 and 5 and input 1 has one at 3, all with the same
    // first part, the order is (0,0), (1,0), (0,1) and the maps are {0, 2} and {1}.
    plan.docno_maps[source.input][source.docno] = merged;
    plan.identities.push_back(identity_of(source));
  }
  return plan;
}

Status check_identity(const SegmentReader& input, uint32_t docno,
                      const index::DocVersionId& stored) {
  // docno is the one within the input, not the merged one.
  if (input.base().identities[docno] == stored) return {};
  return input.corrupt(BaseLane::Documents,
                       "the stored document's identity differs from the packed metadata's");
}

std::unexpected<StorageError> merge_refused(std::string why) {
  return std::unexpected<StorageError>(StorageError::MergeRefused{std::move(why)});
}

}  // namespace korvel::storage
