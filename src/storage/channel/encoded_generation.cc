/*
 * Turns impacts and vectors into lanes of key suffixes and values, and gives each generation a
 * ChannelRef hashed from its entries. Encoding puts a head entry first, then splits the items into
 * runs for the pool and appends the pieces in order; a code lane ends with a directory made from
 * the leaves already in it. For lanes out of a bundle the keys are checked first, because the
 * hashing picks entries by position and relies on their shape; then the same functions compute the
 * ref.
 */
#include "storage/channel/encoded_generation.h"

#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/channel/generation_digest.h"
#include "storage/format/impact_values.h"
#include "storage/format/segment_keys.h"
#include "storage/format/vector_values.h"
#include "storage/lanes/lane_pieces.h"

namespace korvel::storage {
namespace {

using keys::tag::GENERATION_DIRECTORY;
using keys::tag::GENERATION_ENTRY;
using keys::tag::GENERATION_HEAD;

// About how many bytes of a generation a task encodes at least.
constexpr uint64_t TASK_BYTES_MIN = 256 * 1024;

bool is_tag(std::string_view suffix, char tag) { return suffix.size() == 1 && suffix[0] == tag; }

bool is_numbered_entry(std::string_view suffix) {
  return suffix.size() == 1 + sizeof(uint32_t) && suffix[0] == GENERATION_ENTRY;
}

// Reads four bytes after the tag without a check, so the suffix must have the shape that
// is_numbered_entry() tests. Tag 1 and bytes 0 0 0 7 give 7.
uint32_t entry_number(std::string_view suffix) { return base::load_be32(suffix.data() + 1); }

// Both functions rely on the entries having the keys of a generation.
ChannelRef impact_generation_ref(const LaneEntries& entries) {
  // Entry 0 is the meta, so an empty lane must not get here: size() - 1 would wrap.
  channels::ImpactGenerationHasher hasher(entries[0].value, entries.size() - 1);
  for (size_t i = 1; i < entries.size(); ++i) {
    hasher.push(entries[i].key_suffix.substr(1), entries[i].value);
  }
  // The count promised above is the number of terms pushed, so finish() has no mismatch to report.
  return *hasher.finish();
}

ChannelRef vector_generation_ref(const LaneEntries& records, const LaneEntries& codes) {
  channels::VectorGenerationHasher hasher(records[0].value, records.size() - 1);
  for (size_t i = 1; i < records.size(); ++i) hasher.push_record(records[i].value);
  if (!codes.empty()) {
    // Model and directory are not leaves: a lane of model, leaf 7 and directory has size 3 and one
    // leaf. With a single entry the count would wrap.
    hasher.begin_index(codes[0].value, codes.size() - 2);
    for (size_t i = 1; i + 1 < codes.size(); ++i) {
      hasher.push_leaf(entry_number(codes[i].key_suffix), codes[i].value);
    }
    hasher.end_index(codes[codes.size() - 1].value);
  }
  return hasher.finish();
}

// Both write the key. The caller appends the value to the buffer returned, then calls end_value().
std::string& begin_entry(LaneEntries& lane, char tag, std::string_view name = {}) {
  lane.buffer().push_back(tag);
  lane.buffer().append(name);
  lane.end_key();
  return lane.buffer();
}
// Big-endian, so keys sort as their numbers do: 255 is 00 00 00 FF and comes before 256, 00 00 01
// 00.
std::string& begin_numbered_entry(LaneEntries& lane, size_t number) {
  char name[sizeof(uint32_t)];
  base::store_be32(name, static_cast<uint32_t>(number));
  return begin_entry(lane, GENERATION_ENTRY, {name, sizeof(name)});
}

// Encodes the items 0 to `count` on the pool, in runs of about equal weight, and appends them.
void append_in_runs(LaneEntries& lane, size_t count, const auto& weight, const auto& encode_run) {
  const std::vector<Run> runs = split_by_weight(count, TASK_BYTES_MIN, weight);
  std::vector<LaneEntries> pieces(runs.size());
  // Each task fills its own piece, and the pieces are joined in run order, so the lane and its
  // digest do not depend on how the threads are scheduled.
  base::parallel_for(runs.size(), [&](size_t i) { encode_run(pieces[i], runs[i]); });
  for (LaneEntries& piece : pieces) lane.append(std::move(piece));
}

void add_term_entry(LaneEntries& lane, std::string_view term,
                    std::span<const index::ImpactPosting> postings) {
  put_impact_postings(begin_entry(lane, GENERATION_ENTRY, term), postings);
  lane.end_value();
}

// `terms` is a PostingsMap or ImpactPostings.
channels::EncodedImpactGeneration encode_impacts(std::span<const index::DocVersionId> identities,
                                                 const auto& terms, const auto& add_term) {
  channels::EncodedImpactGeneration generation;
  channels::add_impact_meta_entry(generation.entries, identities);
  // The weight is an estimate that shapes the runs, not the bytes. A term of 1,000 postings weighs
  // 32 + 5,000 = 5,032, so some 53 of them reach the 262,144 of a task.
  append_in_runs(
      generation.entries, terms.term_count(),
      [&](size_t term) { return 32 + terms.postings(term).size() * 5; },
      [&](LaneEntries& piece, Run run) {
        for (size_t term = run.begin; term < run.end; ++term) {
          add_term(piece, terms.term(term), terms.postings(term));
        }
      });
  generation.ref = impact_generation_ref(generation.entries);
  return generation;
}

LaneEntries encode_records(const vector::VectorSet& records, vector::VectorMetric metric) {
  LaneEntries lane;
  put_vector_summary(begin_entry(lane, GENERATION_HEAD),
                     {.dimension = records.dimension(),
                      .metric = metric,
                      .record_count = static_cast<uint32_t>(records.size())});
  lane.end_value();
  append_in_runs(
      lane, records.size(), [&](size_t slot) { return records.values(slot).size_bytes(); },
      [&](LaneEntries& piece, Run run) {
        for (size_t slot = run.begin; slot < run.end; ++slot) {
          // Slot i becomes entry number i, which gives the gapless sequence that
          // check_record_keys() asks for.
          put_vector_record(begin_numbered_entry(piece, slot), records.key(slot),
                            records.values(slot));
          piece.end_value();
        }
      });
  return lane;
}

LaneEntries encode_codes(const vector::IvfIndex& index) {
  LaneEntries lane;
  put_centroid_model(begin_entry(lane, GENERATION_HEAD), index.model());
  lane.end_value();
  const std::vector<vector::IvfLeaf>& leaves = index.leaves();
  append_in_runs(
      lane, leaves.size(), [&](size_t leaf) { return leaves[leaf].i8_codes.size(); },
      [&](LaneEntries& piece, Run run) {
        for (size_t leaf = run.begin; leaf < run.end; ++leaf) {
          // An empty leaf gets no entry, so leaf numbers can have gaps. If only leaves 0 and 2
          // hold vectors, the lane has entries 0 and 2, and the directory lists just these.
          if (leaves[leaf].size() == 0) continue;
          put_leaf_entries(begin_numbered_entry(piece, leaf), leaves[leaf]);
          piece.end_value();
        }
      });

  LeafDirectory directory{.record_count = static_cast<uint32_t>(index.records().size()),
                          .leaves = {}};
  // At this point the lane holds the model and the stored leaves, so all but one entry are leaves.
  // leaves.size() would count the empty ones too.
  directory.leaves.resize(lane.size() - 1);
  base::parallel_for(directory.leaves.size(), [&](size_t i) {
    const LaneEntry leaf = lane[i + 1];
    directory.leaves[i] = {entry_number(leaf.key_suffix), channels::leaf_digest(leaf.value)};
  });
  // Appended only after the digests are taken, since the tasks above read the lane; its tag also
  // sorts after those of the leaves.
  put_leaf_directory(begin_entry(lane, GENERATION_DIRECTORY), directory);
  lane.end_value();
  return lane;
}

Status check_record_keys(const SegmentRef& segment, const LaneEntries& records) {
  const auto refuse = [&](std::string_view what) {
    return corrupt_segment(segment, "v_vec", what);
  };
  if (records.empty() || !is_tag(records[0].key_suffix, GENERATION_HEAD)) {
    return refuse("bundle vector lane is missing its summary");
  }
  for (size_t i = 1; i < records.size(); ++i) {
    if (!is_numbered_entry(records[i].key_suffix)) {
      return refuse("bundle vector lane has an unexpected key shape");
    }
    // Entry 1 must be record 0 and entry 2 record 1: a gap, a repeat or a wrong start all fail
    // here.
    if (entry_number(records[i].key_suffix) != i - 1) {
      return refuse("bundle vector records are not the contiguous 0..n sequence");
    }
  }
  return {};
}

// The suffixes ascend, so a model comes first and a directory last.
Status check_code_keys(const SegmentRef& segment, const LaneEntries& codes) {
  const auto refuse = [&](std::string_view what) {
    return corrupt_segment(segment, "v_code", what);
  };
  for (const auto [suffix, value] : codes) {
    if (!is_tag(suffix, GENERATION_HEAD) && !is_tag(suffix, GENERATION_DIRECTORY) &&
        !is_numbered_entry(suffix)) {
      return refuse("bundle code lane has an unexpected key shape");
    }
  }
  if (!is_tag(codes[0].key_suffix, GENERATION_HEAD)) {
    return refuse("bundle code lane is missing the model");
  }
  if (!is_tag(codes[codes.size() - 1].key_suffix, GENERATION_DIRECTORY)) {
    return refuse("bundle code lane is missing the directory");
  }
  return {};
}

}  // namespace

namespace channels {

// Derives the impacts from the postings while encoding; the overload below is given them ready.
// Both must encode a term to the same bytes, or equal content would get two digests.
EncodedImpactGeneration encode_impact_generation(const index::IndexSegment& segment) {
  std::vector<index::DocVersionId> identities;
  identities.reserve(segment.docs.size());
  for (const index::StoredDocument& document : segment.docs) {
    identities.push_back(document.identity);
  }
  return encode_impacts(identities, segment.postings, add_impact_term_entry);
}

EncodedImpactGeneration encode_impact_generation(const index::ImpactLane& lane) {
  return encode_impacts(lane.identities(), lane.postings(), add_term_entry);
}

void add_impact_meta_entry(LaneEntries& lane, std::span<const index::DocVersionId> identities) {
  put_identity_map(begin_entry(lane, GENERATION_HEAD), identities);
  lane.end_value();
}

void add_impact_term_entry(LaneEntries& lane, std::string_view term,
                           const algebra::PostingList& postings) {
  put_derived_impacts(begin_entry(lane, GENERATION_ENTRY, term), postings);
  lane.end_value();
}

EncodedVectorGeneration encode_vector_generation(const vector::FlatVectorIndex& vectors) {
  EncodedVectorGeneration generation;
  generation.records = encode_records(vectors.records(), vectors.metric());
  // `codes` is still empty here, which the digest records as a generation without an index.
  generation.ref = vector_generation_ref(generation.records, generation.codes);
  return generation;
}

EncodedVectorGeneration encode_vector_generation(const vector::IvfIndex& index) {
  EncodedVectorGeneration generation;
  generation.records = encode_records(index.records(), index.model().metric);
  generation.codes = encode_codes(index);
  generation.ref = vector_generation_ref(generation.records, generation.codes);
  return generation;
}

}  // namespace channels

namespace cas {

Result<ChannelRef> parse_bundle_impact_section(const SegmentRef& segment,
                                               const LaneEntries& entries) {
  const auto refuse = [&](std::string_view what) {
    return corrupt_segment(segment, "t_imp", what);
  };
  if (entries.empty() || !is_tag(entries[0].key_suffix, GENERATION_HEAD)) {
    return refuse("bundle impact lane is missing its meta");
  }
  for (size_t i = 1; i < entries.size(); ++i) {
    const std::string_view suffix = entries[i].key_suffix;
    // A suffix that passes has at least its tag, so substr(1) is in range; the tag alone stands
    // for the empty term.
    if (!suffix.starts_with(GENERATION_ENTRY)) {
      return refuse("bundle impact lane has an unexpected key shape");
    }
    if (!base::is_valid_utf8(suffix.substr(1)))
      return refuse("bundle impact term key is not UTF-8");
  }
  return impact_generation_ref(entries);
}

Result<ChannelRef> parse_bundle_vector_sections(const SegmentRef& segment,
                                                const LaneEntries& records,
                                                const LaneEntries& codes) {
  KORVEL_TRY_VOID(check_record_keys(segment, records));
  // No code lane at all is valid and means vectors without an index; one that has entries needs
  // both model and directory.
  if (!codes.empty()) KORVEL_TRY_VOID(check_code_keys(segment, codes));
  return vector_generation_ref(records, codes);
}

}  // namespace cas

}  // namespace korvel::storage
