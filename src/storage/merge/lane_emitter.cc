/*
 * Makes the entries of a merged segment from the inputs, the document plan and the prewalk, and
 * feeds them to a LaneSink batch by batch. The stages run in a fixed order: documents first,
 * because the summary, the field bitmaps and the bound blocks of the terms are built from what
 * note_documents gathers on the way. Each stage fills a Batch through emit, which pushes the batch
 * before it at the same moment, so made_ is one step behind and run pushes the last one. What
 * comes back is an estimate of the peak memory, raised after each batch.
 */
#include "storage/merge/lane_emitter.h"

#include <array>
#include <optional>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/function_ref.h"
#include "base/result.h"
#include "storage/channel/encoded_generation.h"
#include "storage/format/bound_blocks.h"
#include "storage/format/document_value.h"
#include "storage/format/structure_value.h"
#include "storage/format/try_in_parallel.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/lane_pieces.h"
#include "storage/lanes/pass_lane.h"
#include "storage/merge/merged_documents.h"
#include "storage/merge/merged_postings.h"

namespace korvel::storage::merge_stream {
namespace {

using enum MergedLane;

// Measured in the weights of add_terms, where a term counts 16 plus its postings: 1,000 terms of
// one posting weigh 17,000, just above this.
constexpr uint64_t POSTINGS_PER_TASK_MIN = 16 * 1024;
// About 3 MB of entries. Long documents end a chunk before it has its number of them.
constexpr uint64_t TOKENS_PER_CHUNK = 192 * 1024;

// For the estimate: what is kept to the end of each term, of each document in the plan, and of each
// document that has been emitted.
constexpr uint64_t TERM_BYTES = 48;
constexpr uint64_t PLANNED_DOCUMENT_BYTES = 28;
constexpr uint64_t EMITTED_DOCUMENT_BYTES = 56;
// A batch exists once as it was read and once as entries, beside the batch before it.
constexpr uint64_t BATCH_COPIES = 3;

class Batch {
 public:
  // The number of the lane is the index, so the values of MergedLane have to run from 0 to
  // MERGED_LANES - 1 without gaps. push_to casts back the same way.
  LaneEntries& operator[](MergedLane lane) { return lanes_[std::to_underlying(lane)]; }

  // Joins lane by lane without sorting, so the keys of `later` must follow those already here.
  void append(Batch later) {
    for (size_t i = 0; i < MERGED_LANES; ++i) lanes_[i].append(std::move(later.lanes_[i]));
  }

  uint64_t byte_size() const {
    uint64_t bytes = 0;
    for (const LaneEntries& lane : lanes_) bytes += lane.byte_size();
    return bytes;
  }

  // Empty lanes are skipped, which makes the push of the first, empty batch harmless and keeps
  // f_bit from being pushed before emit_heads has opened it.
  Status push_to(LaneSink& sink) const {
    return try_in_parallel(MERGED_LANES, [&](size_t i) {
      return lanes_[i].empty() ? Status() : sink.push(static_cast<MergedLane>(i), lanes_[i]);
    });
  }

 private:
  std::array<LaneEntries, MERGED_LANES> lanes_;
};

class LaneEmitter {
 public:
  LaneEmitter(MergeInputs inputs, const DocumentPlan& plan, const Prewalk& prewalk, LaneSink& sink)
      : inputs_(inputs), plan_(plan), prewalk_(prewalk), sink_(sink) {}

  Result<PeakEstimate> run(uint64_t chunk_docs) {
    KORVEL_TRY_VOID(open_lanes());
    KORVEL_TRY_VOID(emit_documents(chunk_docs));
    KORVEL_TRY_VOID(emit_heads());
    KORVEL_TRY_VOID(emit_terms());
    // These close s_pass, whose keys must ascend: the document entries of emit_heads and the bound
    // blocks of all terms come before them.
    KORVEL_TRY_VOID(emit([&](Batch& batch) {
      add_term_filter_entry(batch[Pass], prewalk_.term_filter);
      add_primary_key_entries(batch[Pass], PrimaryKeyMap::build(std::move(primary_keys_)));
      return Status();
    }));
    // emit has pushed only the batches before the last one, which is still in made_.
    KORVEL_TRY_VOID(made_.push_to(sink_));
    return peak_;
  }

 private:
  // Makes the next batch while the last one goes to the sink.
  Status emit(base::FunctionRef<Status(Batch&)> make) {
    // The two tasks share no batch: one reads made_, the other fills `next`. `make` must therefore
    // leave made_ alone, though it may change the other members. made_ is replaced only after both
    // have succeeded, so batches reach the sink in the order they were made.
    Batch next;
    KORVEL_TRY_VOID(try_in_parallel(
        2, [&](size_t task) { return task == 0 ? made_.push_to(sink_) : make(next); }));
    made_ = std::move(next);
    raise_estimate();
    return {};
  }

  void raise_estimate() {
    // With 1,000 terms and 1,000 documents, all emitted, the three constants give 48,000 + 28,000
    // + 56,000 = 132,000 bytes, to which the primary keys and bitmaps are added. A batch of
    // 1,000,000 bytes then adds 3,000,000.
    const uint64_t fixed = prewalk_.term_count() * TERM_BYTES +
                           plan_.doc_count() * PLANNED_DOCUMENT_BYTES +
                           documents_.metas.size() * EMITTED_DOCUMENT_BYTES +
                           primary_keys_.size() * sizeof(PrimaryKeyEntry) + bitmaps_.memory_bytes();
    const uint64_t bytes = fixed + BATCH_COPIES * made_.byte_size();
    // Both figures are taken at the same batch, so peak_fixed_bytes belongs to the highest sum and
    // need not be the highest fixed part.
    if (bytes > peak_.peak_bytes) peak_ = {.peak_bytes = bytes, .peak_fixed_bytes = fixed};
  }

  // All but f_bit, whose entries can't be counted before the documents are read.
  Status open_lanes() {
    const uint64_t terms = prewalk_.term_count();
    // Statistics has the summary besides one frequency for each term, and Postings has the
    // dictionary besides the frames. For 10 terms in 12 frames that makes 11 entries in
    // Statistics, 22 in Postings, 12 in Positions and 10 in Impacts.
    const std::pair<MergedLane, uint64_t> predictions[] = {{Documents, plan_.doc_count()},
                                                           {Structures, plan_.doc_count()},
                                                           {Statistics, 1 + terms},
                                                           {Postings, terms + prewalk_.frame_count},
                                                           {Positions, prewalk_.frame_count},
                                                           {Impacts, terms},
                                                           {Pass, 0}};
    for (const auto& [lane, entries] : predictions) KORVEL_TRY_VOID(sink_.open(lane, entries));
    return {};
  }

  // A chunk has one document at least.
  uint32_t chunk_end(uint32_t begin, uint64_t chunk_docs) const {
    uint32_t end = begin;
    uint64_t tokens = 0;
    // `begin` must be below the document count, as the first document is read before any test.
    // Tokens are tested after they are added, so the last document may overshoot: of documents
    // with 100,000 tokens each, two make a chunk, since 100,000 is below 196,608 and 200,000 is
    // not.
    do {
      const DocumentSource source = plan_.order[end++];
      tokens += inputs_[source.input]->doc_len(source.docno);
    } while (end < plan_.doc_count() && end - begin < chunk_docs && tokens < TOKENS_PER_CHUNK);
    return end;
  }

  Status emit_documents(uint64_t chunk_docs) {
    MergedDocuments documents(inputs_, plan_);
    documents_.metas.reserve(plan_.doc_count());
    for (uint32_t begin = 0, end = 0; begin < plan_.doc_count(); begin = end) {
      end = chunk_end(begin, chunk_docs);
      KORVEL_TRY_VOID(emit([&](Batch& batch) -> Status {
        KORVEL_TRY(chunk, documents.read(begin, end));
        // Must come before the moves below, because it decodes views of the entries that are still
        // in the chunk.
        KORVEL_TRY_VOID(note_documents(chunk));
        batch[Documents] = std::move(chunk.documents);
        batch[Structures] = std::move(chunk.structures);
        return {};
      }));
    }
    return {};
  }

  // Keeps what f_bit, s_pass and the summary need of them.
  Status note_documents(const DocumentChunk& chunk) {
    std::vector<index::StructureSpan> spans;
    for (size_t i = 0; i < chunk.documents.size(); ++i) {
      // The number of documents noted so far is the next docno, so chunks have to be noted in plan
      // order and one at a time. The plan leads from it back to the input and the docno there.
      const auto docno = static_cast<uint32_t>(documents_.metas.size());
      const DocumentSource source = plan_.order[docno];
      KORVEL_TRY(document, decode_document_view(chunk.documents[i].value, SEGMENT_FORMAT_VERSION));
      KORVEL_TRY_VOID(check_identity(*inputs_[source.input], source.docno, document.identity));
      KORVEL_TRY_VOID(decode_structures_unlabelled(chunk.structures[i].value, spans));

      documents_.append(document.identity, document.length, document.hlc, spans);
      total_doc_length_ += document.length;
      bitmaps_.add_document(docno, document.field_map());
      // A document without this field gets no primary key entry. Only the hash is kept, so an
      // entry has the same size however long the key is.
      if (const auto key = document.field(index::DOC_ID_FIELD)) {
        primary_keys_.push_back({.key_hash = primary_key_hash(*key), .docno = docno});
      }
    }
    return {};
  }

  // What follows from the documents, and what the lanes of the terms begin with.
  Status emit_heads() {
    // Needs all documents noted: the bitmaps, the total length and the document entries would
    // otherwise cover only a part of them.
    KORVEL_TRY_VOID(emit([&](Batch& batch) -> Status {
      KORVEL_TRY_ASSIGN(batch[FieldBitmaps], field_bitmap_lane(bitmaps_));
      add_document_pass_entries(batch[Pass], documents_);
      add_summary_entry(batch[Statistics],
                        {.analyzer_version = plan_.analyzer_version,
                         .doc_count = plan_.doc_count(),
                         .total_doc_length = total_doc_length_,
                         .term_count = static_cast<uint32_t>(prewalk_.term_count())});
      channels::add_impact_meta_entry(batch[Impacts], plan_.identities);
      return {};
    }));
    // Their lane entries are made and this batch has been counted with them, so the term batches
    // need not carry them in memory or in the estimate.
    bitmaps_ = {};
    // The entries are still in made_ and are pushed by the next emit, so the lane can be opened
    // now with its exact count.
    KORVEL_TRY_VOID(sink_.open(FieldBitmaps, made_[FieldBitmaps].size()));
    // Goes to the sink directly, ahead of made_. No batch so far has Postings entries, so this
    // overtakes nothing, and the frames of the terms follow it.
    return sink_.push(Postings, prewalk_.dictionary);
  }

  Status emit_terms() {
    MergedPostings postings(inputs_, plan_);
    uint64_t term_count = 0;
    // Runs once more than there are range ends: three ends make four ranges, the last of which has
    // no end and reads the remaining terms. Without any ends, one batch takes them all.
    for (size_t range = 0; range <= prewalk_.range_ends.size(); ++range) {
      std::optional<std::string_view> end;
      if (range < prewalk_.range_ends.size()) end = prewalk_.range_ends[range];
      KORVEL_TRY_VOID(emit([&](Batch& batch) -> Status {
        KORVEL_TRY(terms, postings.read_until(end));
        // Takes the count before this range as its first id: after 100 terms, a range of 40 starts
        // at id 100 and leaves the count at 140.
        const uint64_t first_id = std::exchange(term_count, term_count + terms.term_count());
        return add_terms(batch, terms, first_id);
      }));
    }
    // The dictionary, the term filter and the predicted counts come from the prewalk, so they fit
    // the emitted terms only if both walks saw the same number.
    if (term_count == prewalk_.term_count()) return {};
    return merge_refused(fmt::format("the term walk emitted {} terms against a pre-walk's {}",
                                     term_count, prewalk_.term_count()));
  }

  Status add_terms(Batch& batch, const index::PostingsMap& terms, uint64_t first_id) const {
    const std::vector<Run> runs =
        split_by_weight(terms.term_count(), POSTINGS_PER_TASK_MIN,
                        [&](size_t term) { return 16 + terms.postings(term).size(); });
    // Each run fills a piece of its own, so the tasks share no output. Appending the pieces in the
    // order of the runs keeps the keys ascending, whichever task ends first.
    std::vector<Batch> pieces(runs.size());
    KORVEL_TRY_VOID(try_in_parallel(
        runs.size(), [&](size_t i) { return add_run(pieces[i], terms, runs[i], first_id); }));
    for (Batch& piece : pieces) batch.append(std::move(piece));
    return {};
  }

  Status add_run(Batch& batch, const index::PostingsMap& terms, Run run, uint64_t first_id) const {
    // Reads the lengths and regions of all documents, which is why the terms come after them. The
    // tasks only read documents_, while each has its own builder.
    BoundBlockBuilder bounds(documents_.metas.lengths(), documents_.min_regions);
    for (size_t term = run.begin; term < run.end; ++term) {
      const algebra::PostingList postings = terms.postings(term);
      if (postings.empty()) {
        return merge_refused(
            fmt::format("term {} is in a dictionary but has no posting rows", terms.term(term)));
      }
      // `term` counts from the start of the range, not of the run: with first_id 100, term 7 gets
      // id 107 whichever run holds it.
      const auto term_id = static_cast<uint32_t>(first_id + term);
      add_term_frames(batch[Postings], batch[Positions], term_id, postings);
      add_document_frequency_entry(batch[Statistics], term_id, postings.size());
      add_bound_blocks_entry(batch[Pass], term_id, bounds.build(postings));
      channels::add_impact_term_entry(batch[Impacts], terms.term(term), postings);
    }
    return {};
  }

  const MergeInputs inputs_;
  const DocumentPlan& plan_;
  const Prewalk& prewalk_;
  LaneSink& sink_;
  Batch made_;  // not yet pushed
  PeakEstimate peak_;

  // Indexed by new docno. note_documents fills it, and the heads and the bound blocks read it
  // afterwards.
  DocumentPass documents_;
  uint64_t total_doc_length_ = 0;
  storage::FieldBitmaps bitmaps_;
  // In docno order until run moves it into the primary key map, so an emitter can run only once.
  std::vector<PrimaryKeyEntry> primary_keys_;
};

}  // namespace

Result<PeakEstimate> emit_lanes(MergeInputs inputs, const DocumentPlan& plan,
                                const Prewalk& prewalk, uint64_t chunk_docs, LaneSink& sink) {
  return LaneEmitter(inputs, plan, prewalk, sink).run(chunk_docs);
}

}  // namespace korvel::storage::merge_stream
