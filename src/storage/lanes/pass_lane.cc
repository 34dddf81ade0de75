/*
 * Turns a segment held in memory into the entries of its derived lane. The documents are walked
 * first, since the bounds of each term need their lengths and shortest regions; terms and document
 * keys are then hashed for the two filters. Each add_ function appends one kind of record to a
 * LaneEntries, and their calls must follow key order. Heavy work is spread over the fork-join
 * pool, but results land in fixed slots or are joined in term order, so scheduling does not show
 * in the entries.
 */
#include "storage/lanes/pass_lane.h"

#include "base/bytes.h"
#include "base/fork_join.h"
#include "storage/format/bound_blocks.h"
#include "storage/format/segment_keys.h"
#include "storage/lanes/lane_pieces.h"

namespace korvel::storage {
namespace {

constexpr size_t HASHES_PER_TASK = 1'024;
// In the units of the weight in bound_block_entries: 2,048 terms without postings reach it, at 16
// each.
constexpr uint64_t POSTINGS_PER_TASK_MIN = 32 * 1024;

// An entry whose suffix is the tag alone, or the tag and an id.
void add_entry(LaneEntries& lane, char tag, const auto& put_value) {
  // Key and value go into the same buffer one after the other. end_key and end_value mark where
  // each stops, so the suffix must be complete before end_key.
  lane.buffer().push_back(tag);
  lane.end_key();
  put_value(lane.buffer());
  lane.end_value();
}
void add_entry(LaneEntries& lane, char tag, uint32_t id, const auto& put_value) {
  lane.buffer().push_back(tag);
  // Big-endian, so that ids sort as bytes the way they sort as numbers: 1 ends in 00 01 and 256 in
  // 01 00. Little-endian would put 256 first.
  base::put_be32(lane.buffer(), id);
  lane.end_key();
  put_value(lane.buffer());
  lane.end_value();
}

DocumentPass document_pass(const index::IndexSegment& segment) {
  DocumentPass pass;
  pass.metas.reserve(segment.docs.size());
  pass.min_regions.reserve(segment.docs.size());
  // Docno order makes the position in both arrays the docno.
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    const index::StoredDocument& document = segment.docs[docno];
    pass.append(document.identity, document.length, document.hlc,
                segment.structure.sections_of(docno));
  }
  return pass;
}

LaneEntries bound_block_entries(const index::PostingsMap& map, const DocumentPass& documents) {
  // Each run is a contiguous range of terms. The fixed 16 lets many rare terms add up to a task of
  // their own.
  const std::vector<Run> runs =
      split_by_weight(map.term_count(), POSTINGS_PER_TASK_MIN,
                      [&](size_t term) { return 16 + map.postings(term).size(); });
  std::vector<LaneEntries> pieces(runs.size());
  base::parallel_for(runs.size(), [&](size_t i) {
    // One builder for each run, as it keeps state while it builds and tasks must not share it.
    BoundBlockBuilder builder(documents.metas.lengths(), documents.min_regions);
    for (size_t term = runs[i].begin; term < runs[i].end; ++term) {
      add_bound_blocks_entry(pieces[i], static_cast<uint32_t>(term),
                             builder.build(map.postings(term)));
    }
  });
  // Run order is term order, whichever task ended first.
  return LaneEntries::concatenate(std::move(pieces));
}

TermFilter term_filter(const index::PostingsMap& map) {
  // Sized up front: each task writes only the slots of its own range, so no lock is needed.
  std::vector<FilterHash> hashes(map.term_count());
  base::ForkJoinPool::shared().parallel_ranges(hashes.size(), HASHES_PER_TASK,
                                               [&](size_t begin, size_t end) {
                                                 for (size_t term = begin; term < end; ++term)
                                                   hashes[term] = term_hash(map.term(term));
                                               });
  return TermFilter::build(std::move(hashes));
}

PrimaryKeyMap primary_key_map(const std::vector<index::StoredDocument>& documents) {
  // entries[i] and document_keys[i] belong together, but i is not the docno. If only documents 0
  // and 2 have a key, entries[1].docno is 2. Documents that share a key each get an entry.
  std::vector<PrimaryKeyEntry> entries;
  // Views into the fields of the documents, which outlive this call.
  std::vector<std::string_view> document_keys;
  for (uint32_t docno = 0; docno < documents.size(); ++docno) {
    if (const std::string* key = documents[docno].fields.find(index::DOC_ID_FIELD)) {
      entries.push_back({.docno = docno});
      document_keys.push_back(*key);
    }
  }
  base::ForkJoinPool::shared().parallel_ranges(
      entries.size(), HASHES_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i)
          entries[i].key_hash = primary_key_hash(document_keys[i]);
      });
  return PrimaryKeyMap::build(std::move(entries));
}

}  // namespace

LaneEntries pass_lane(const index::IndexSegment& segment) {
  const DocumentPass documents = document_pass(segment);
  LaneEntries lane;
  add_document_pass_entries(lane, documents);
  lane.append(bound_block_entries(segment.postings, documents));
  add_term_filter_entry(lane, term_filter(segment.postings));
  add_primary_key_entries(lane, primary_key_map(segment.docs));
  return lane;
}

void DocumentPass::append(const index::DocVersionId& identity, uint32_t length,
                          const std::optional<index::HlcTimestamp>& hlc,
                          std::span<const index::StructureSpan> spans) {
  metas.append(identity, length, hlc);
  // 0 stands for a document without a section that has tokens. This is unambiguous because empty
  // regions are skipped below: regions of 0, 5 and 3 tokens give a shortest of 3 and add 8 to the
  // sum and 2 to the count.
  uint32_t shortest = 0;
  for (const index::StructureSpan& span : spans) {
    if (!span.is(index::StructureKind::Section) || !span.body) continue;
    const uint32_t region = span.body->length();
    if (region == 0) continue;
    region_totals.length_sum += region;
    ++region_totals.count;
    if (shortest == 0 || region < shortest) shortest = region;
  }
  // Pushed for each document, even with 0, or later docnos would shift.
  min_regions.push_back(shortest);
}

void add_document_pass_entries(LaneEntries& lane, const DocumentPass& documents) {
  add_entry(lane, keys::tag::REGION_TOTALS,
            [&](std::string& out) { put_region_totals(out, documents.region_totals); });
  add_entry(lane, keys::tag::MIN_REGIONS,
            [&](std::string& out) { put_min_regions(out, documents.min_regions); });
  add_entry(lane, keys::tag::DOC_METAS,
            [&](std::string& out) { put_doc_metas(out, documents.metas); });
}

void add_bound_blocks_entry(LaneEntries& lane, uint32_t term_id,
                            std::span<const index::BoundBlock> blocks) {
  if (blocks.empty()) return;
  add_entry(lane, keys::tag::BOUND_BLOCKS, term_id,
            [&](std::string& out) { put_bound_blocks(out, blocks); });
}

void add_term_filter_entry(LaneEntries& lane, const TermFilter& filter) {
  add_entry(lane, keys::tag::PRESENCE_FILTER,
            [&](std::string& out) { put_term_filter(out, filter); });
}

void add_primary_key_entries(LaneEntries& lane, const PrimaryKeyMap& map) {
  // Written even when the map has no keys, unlike the buckets.
  add_entry(lane, keys::tag::PK_FILTER,
            [&](std::string& out) { put_primary_key_filter(out, map.filter()); });
  // Ascending buckets keep the keys ascending; empty ones leave gaps in the numbers.
  for (uint32_t bucket = 0; bucket < map.filter().bucket_count; ++bucket) {
    const std::span<const PrimaryKeyEntry> entries = map.bucket(bucket);
    if (entries.empty()) continue;
    add_entry(lane, keys::tag::PK_BUCKET, bucket,
              [&](std::string& out) { put_primary_key_bucket(out, entries); });
  }
}

}  // namespace korvel::storage
