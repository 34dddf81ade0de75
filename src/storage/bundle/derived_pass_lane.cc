/*
 * Rebuilds a segment's pass lane from its structures, documents and postings. Reading the
 * documents and hashing the dictionary run in parallel; the document data then feeds the bound
 * blocks, which are computed per term from the posting frames. The number of dictionary entries is
 * also the index of the first frame, so the dictionary must be hashed before frames are grouped. A
 * decoding error at any stage is returned in place of the lane.
 */
#include "storage/bundle/derived_pass_lane.h"

#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/format/bound_blocks.h"
#include "storage/format/document_value.h"
#include "storage/format/posting_frame.h"
#include "storage/format/segment_keys.h"
#include "storage/format/structure_value.h"
#include "storage/format/try_in_parallel.h"
#include "storage/lanes/lane_pieces.h"
#include "storage/lanes/pass_lane.h"

namespace korvel::storage::cas {
namespace {

// The length of a frame's key suffix: the tag, then an address that begins with the term id.
constexpr size_t FRAME_SUFFIX_BYTES = sizeof(keys::tag::FRAME) + keys::FRAME_ADDRESS_BYTES;
constexpr uint64_t TASK_BYTES_MIN = 256 * 1024;

struct Documents {
  DocumentPass pass;
  std::vector<PrimaryKeyEntry> primary_keys;
};

// Lanes of different lengths are for validation to refuse; a document may lack its structures here.
Result<Documents> read_documents(const LaneEntries& structures, const LaneEntries& documents,
                                 uint32_t format_version) {
  Documents read;
  std::vector<index::StructureSpan> spans;
  for (uint32_t docno = 0; docno < documents.size(); ++docno) {
    // The vector is reused, so without this a document that has no structures would inherit those
    // of the one before. With 3 documents and 2 structures, docno 2 is appended with no spans.
    spans.clear();
    if (docno < structures.size()) {
      KORVEL_TRY_VOID(decode_structures_unlabelled(structures[docno].value, spans));
    }
    KORVEL_TRY(document, decode_document_view(documents[docno].value, format_version));
    read.pass.append(document.identity, document.length, document.hlc, spans);
    // A document without this field gets no primary key entry but still takes its docno.
    if (const auto key = document.field(index::DOC_ID_FIELD)) {
      read.primary_keys.push_back({.key_hash = primary_key_hash(*key), .docno = docno});
    }
  }
  return read;
}

// The dictionary is what t_post begins with.
Result<std::vector<FilterHash>> hash_dictionary(const LaneEntries& postings) {
  std::vector<FilterHash> hashes;
  for (const LaneEntry entry : postings) {
    // Stops at the first entry of another kind, so the number of hashes equals the index of the
    // entry that follows the dictionary.
    if (!entry.key_suffix.starts_with(keys::tag::DICTIONARY)) break;
    // Drops the tag byte, leaving the bare term.
    const std::string_view term = entry.key_suffix.substr(1);
    if (!base::is_valid_utf8(term)) {
      return std::unexpected(StorageError::Corrupt{fmt::format(
          "t_post dictionary term: invalid UTF-8 from index {}", base::valid_utf8_length(term))});
    }
    hashes.push_back(term_hash(term));
  }
  return hashes;
}

// The frames of one term as a half-open range of entries, with the sum of their value sizes for
// splitting the work.
struct TermFrameRange {
  uint32_t term_id;
  size_t begin;  // in t_post
  size_t end;
  uint64_t value_bytes;
};

Result<std::vector<TermFrameRange>> group_frames(const LaneEntries& postings, size_t first_frame) {
  std::vector<TermFrameRange> terms;
  for (size_t i = first_frame; i < postings.size(); ++i) {
    const auto [suffix, value] = postings[i];
    // After the dictionary only frames are accepted. The length is tested first, so an empty
    // suffix is never indexed here.
    if (suffix.size() != FRAME_SUFFIX_BYTES || suffix[0] != keys::tag::FRAME) {
      const std::string kind =
          suffix.empty() ? "None" : fmt::format("Some({})", static_cast<uint8_t>(suffix[0]));
      return std::unexpected(StorageError::Corrupt{
          fmt::format("t_post frame suffix is {} bytes with kind {}, expected {} and {}",
                      suffix.size(), kind, FRAME_SUFFIX_BYTES, int{keys::tag::FRAME})});
    }
    const uint32_t term_id = base::load_be32(&suffix[1]);
    // Compares with the last term only, which relies on the frames of a term being adjacent. With
    // first_frame 3 and term ids 0, 0, 2 the ranges are [3, 5) for term 0 and [5, 6) for term 2.
    if (terms.empty() || terms.back().term_id != term_id) {
      terms.push_back({.term_id = term_id, .begin = i, .end = i, .value_bytes = 0});
    }
    ++terms.back().end;
    terms.back().value_bytes += value.size();
  }
  return terms;
}

Status add_bound_blocks(LaneEntries& lane, const LaneEntries& postings,
                        std::span<const TermFrameRange> terms, const DocumentPass& documents) {
  BoundBlockBuilder builder(documents.metas.lengths(), documents.min_regions);
  PostingFrame frame;
  for (const TermFrameRange& term : terms) {
    // One builder serves the whole run, and what it holds from the previous term must not leak
    // into this one.
    builder.clear();
    for (size_t at = term.begin; at < term.end; ++at) {
      KORVEL_TRY_VOID(frame.decode(postings[at].value));
      for (size_t i = 0; i < frame.size(); ++i) {
        builder.add(frame.docnos()[i], frame.frequencies()[i]);
      }
    }
    // Written once per term, after all its frames have been added, since its blocks cover the
    // postings of them all.
    add_bound_blocks_entry(lane, term.term_id, builder.blocks());
  }
  return {};
}

Result<LaneEntries> bound_block_entries(const LaneEntries& postings, size_t first_frame,
                                        const DocumentPass& documents) {
  KORVEL_TRY(terms, group_frames(postings, first_frame));
  // The fixed 64 gives weight to terms with tiny values, so that a long run of them still counts
  // as work. A term with 192 bytes of values weighs 256, and 1024 such terms add up to
  // TASK_BYTES_MIN.
  const std::vector<Run> runs = split_by_weight(
      terms.size(), TASK_BYTES_MIN, [&](size_t i) { return 64 + terms[i].value_bytes; });
  // One piece per run: tasks share no output and need no lock, and joining the pieces by index
  // keeps the terms in order whichever task ends first.
  std::vector<LaneEntries> pieces(runs.size());
  KORVEL_TRY_VOID(try_in_parallel(runs.size(), [&](size_t i) {
    const auto run = std::span(terms).subspan(runs[i].begin, runs[i].end - runs[i].begin);
    return add_bound_blocks(pieces[i], postings, run, documents);
  }));
  return LaneEntries::concatenate(std::move(pieces));
}

}  // namespace

Result<LaneEntries> derive_pass_lane(const LaneEntries& structures, const LaneEntries& documents,
                                     const LaneEntries& postings, uint32_t format_version) {
  Result<Documents> documents_read;
  Result<std::vector<FilterHash>> dictionary_read;
  // Each branch writes only its own result. Both are examined after the join, so if both fail, the
  // error of the documents is the one returned.
  base::ForkJoinPool::shared().join(
      [&] { documents_read = read_documents(structures, documents, format_version); },
      [&] { dictionary_read = hash_dictionary(postings); });
  KORVEL_TRY(read, std::move(documents_read));
  KORVEL_TRY(term_hashes, std::move(dictionary_read));
  // The count of hashes is passed as the index of the first frame, so this has to come before the
  // hashes are moved into the filter below.
  KORVEL_TRY(bound_blocks, bound_block_entries(postings, term_hashes.size(), read.pass));

  LaneEntries lane;
  add_document_pass_entries(lane, read.pass);
  lane.append(std::move(bound_blocks));
  add_term_filter_entry(lane, TermFilter::build(std::move(term_hashes)));
  add_primary_key_entries(lane, PrimaryKeyMap::build(std::move(read.primary_keys)));
  return lane;
}

}  // namespace korvel::storage::cas
