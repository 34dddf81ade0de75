// The documents of all inputs of a streaming merge in their merged order, a chunk at a time, as
// entries of d_doc and s_struct. Within a chunk each input is read forward, whatever the order of
// its docnos, and the inputs side by side on the fork-join pool.
//
// Threads: one at a time. Lifetime: the inputs and the plan must outlive it.
#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/db.h"
#include "storage/format/lane_entry.h"
#include "storage/format/storage_error.h"
#include "storage/merge/document_plan.h"

namespace korvel::storage::merge_stream {

// Entry i of both lanes belongs to one document. Its value has the newest format and its text.
struct DocumentChunk {
  LaneEntries documents;
  LaneEntries structures;
};

class MergedDocuments {
 public:
  MergedDocuments(MergeInputs inputs, const DocumentPlan& plan);

  // The merged docnos from `begin`, included, to `end`, excluded. No call may follow an error.
  Result<DocumentChunk> read(uint32_t begin, uint32_t end);

 private:
  class Input {
   public:
    Input(const SegmentReader& segment, std::span<const uint32_t> docno_map);

    // `docnos` are the input's own and ascend; the keys have the merged ones.
    Result<DocumentChunk> read(std::span<const uint32_t> docnos);

   private:
    Status add_document(LaneEntries& lane, uint32_t docno);
    Status add_structures(LaneEntries& lane, uint32_t docno);

    const SegmentReader& segment_;
    const std::span<const uint32_t> docno_map_;
    peladb::DbIterator documents_;
    peladb::DbIterator structures_;
  };

  const DocumentPlan& plan_;
  std::deque<Input> inputs_;
};

}  // namespace korvel::storage::merge_stream
