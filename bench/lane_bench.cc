// The lanes of stored segments: decoding posting frames and positions, and preparing a segment.
// Items are postings; bytes are those of the stored values.
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "index/index_segment.h"
#include "storage/format/lane_root.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/pass_lane.h"
#include "storage/lanes/prepared_base.h"

namespace korvel::storage {
namespace {

// The frames of one common term with one to eight positions a document, most often one.
struct Frames {
  std::vector<std::string> postings;
  std::vector<std::string> positions;
  // Documents, not positions. Both decoders report their items by it, so that their rates can be
  // set side by side.
  size_t posting_count = 0;
};

const Frames& sample_frames() {
  static const Frames frames = [] {
    std::mt19937 random(1);
    std::vector<uint32_t> docnos;
    // Starts with 0 and so has one entry more than docnos: the positions of document i run from
    // offsets[i] up to, but not including, offsets[i + 1].
    std::vector<uint32_t> offsets = {0};
    std::vector<uint32_t> positions;
    // Gaps of 1 to 5 keep the numbers strictly ascending; with 3 on average, the last is near
    // 1,500,000.
    for (uint32_t docno = 0; docnos.size() < 500'000; docno += 1 + random() % 5) {
      docnos.push_back(docno);
      // The first position is 1 to 90 and each further one is 1 to 90 higher, so they ascend
      // within a document and start afresh in the next.
      for (uint32_t position = 1 + random() % 90;; position += 1 + random() % 90) {
        positions.push_back(position);
        // Half of the documents stop after one position and a quarter after two, which makes two
        // on average.
        if (random() % 2 == 0) break;
      }
      offsets.push_back(static_cast<uint32_t>(positions.size()));
    }
    LaneEntries postings_lane;
    LaneEntries positions_lane;
    add_term_frames(postings_lane, positions_lane, 0, {docnos, offsets, positions});
    Frames made{.postings = {}, .positions = {}, .posting_count = docnos.size()};
    // Copies the values into strings, since the lanes end with this lambda while the frames stay.
    for (const LaneEntry entry : postings_lane) made.postings.emplace_back(entry.value);
    for (const LaneEntry entry : positions_lane) made.positions.emplace_back(entry.value);
    return made;
  }();
  return frames;
}

void decode_posting_frames(benchmark::State& state) {
  const Frames& frames = sample_frames();
  // One frame for all values, so that its storage can be used again from one decode to the next.
  PostingFrame frame;
  for (auto _ : state) {
    for (const std::string& value : frames.postings) {
      benchmark::DoNotOptimize(frame.decode(value));
      // Makes the compiler treat memory as read here, so that it cannot drop the decoded values
      // nobody looks at.
      benchmark::ClobberMemory();
    }
  }
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * frames.posting_count));
}
BENCHMARK(decode_posting_frames);

void decode_position_frames(benchmark::State& state) {
  const Frames& frames = sample_frames();
  PositionFrame frame;
  for (auto _ : state) {
    for (const std::string& value : frames.positions) {
      benchmark::DoNotOptimize(frame.decode(value));
      benchmark::ClobberMemory();
    }
  }
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * frames.posting_count));
}
BENCHMARK(decode_position_frames);

// 20,000 documents of about 3 KiB, their words drawn by rank as in natural text.
const index::IndexSegment& sample_segment() {
  static const index::IndexSegment segment = [] {
    std::mt19937 random(2);
    std::vector<index::IndexDocument> documents(20'000);
    for (size_t i = 0; i < documents.size(); ++i) {
      std::string& text = documents[i].text;
      while (text.size() < 3'000) {
        const double uniform = std::generate_canonical<double, 32>(random);
        // Low numbers are frequent: a draw of 0.5 gives 200,000^0.5 = 447.2 and so the word w447.
        // The range is w1 to w199999.
        text += "w" + std::to_string(static_cast<int>(std::pow(200'000.0, uniform)));
        // One word in twelve, on average, ends a sentence.
        text += random() % 12 == 0 ? ".\n" : " ";
      }
      documents[i].identity = {1, i};
      // Three kinds of field: an id that no two documents share, a shelf with 50 values, so about
      // 400 documents each, and a random number that seldom repeats.
      documents[i].fields.set("doc_id", "document/" + std::to_string(i));
      documents[i].fields.set("shelf", std::to_string(random() % 50));
      documents[i].fields.set("written", std::to_string(random()));
    }
    return index::SegmentBuilder::build(std::move(documents), index::ANALYZER_VERSION_DEFAULT);
  }();
  return segment;
}

// Uses the fields of sample_segment(), so the first call here also builds the segment.
const FieldBitmaps& sample_bitmaps() {
  static const FieldBitmaps bitmaps = [] {
    FieldBitmaps made;
    for (uint32_t docno = 0; docno < sample_segment().docs.size(); ++docno)
      made.add_document(docno, sample_segment().docs[docno].fields);
    return made;
  }();
  return bitmaps;
}

// Shared by the benchmarks whose build returns a single lane. The samples are made on first use,
// so the segment is asked for before the loop; otherwise the first iteration would be charged for
// it. bytes is already the sum over all iterations and must not be multiplied by them.
void build_lane(benchmark::State& state, const auto& build) {
  sample_segment();
  size_t bytes = 0;
  for (auto _ : state) bytes += build().byte_size();
  state.SetBytesProcessed(static_cast<int64_t>(bytes));
}

void build_documents(benchmark::State& state) {
  build_lane(state, [] { return document_lane(sample_segment()); });
}
BENCHMARK(build_documents)->UseRealTime()->Unit(benchmark::kMillisecond);
void build_postings(benchmark::State& state) {
  // Does not go through build_lane(), because one call returns two lanes and the sizes of both
  // count.
  size_t bytes = 0;
  sample_segment();
  for (auto _ : state) {
    const PostingsLanes lanes = postings_lanes(sample_segment());
    bytes += lanes.postings.byte_size() + lanes.positions.byte_size();
  }
  state.SetBytesProcessed(static_cast<int64_t>(bytes));
}
BENCHMARK(build_postings)->UseRealTime()->Unit(benchmark::kMillisecond);
void build_structures(benchmark::State& state) {
  build_lane(state, [] { return structure_lane(sample_segment()); });
}
BENCHMARK(build_structures)->UseRealTime()->Unit(benchmark::kMillisecond);
void build_field_bitmaps(benchmark::State& state) {
  // build_lane() prepares only the segment, so the bitmaps have to be made here, ahead of the
  // timing.
  sample_bitmaps();
  build_lane(state, [] { return *field_bitmap_lane(sample_bitmaps()); });
}
BENCHMARK(build_field_bitmaps)->UseRealTime()->Unit(benchmark::kMillisecond);
void build_pass_lane(benchmark::State& state) {
  build_lane(state, [] { return pass_lane(sample_segment()); });
}
BENCHMARK(build_pass_lane)->UseRealTime()->Unit(benchmark::kMillisecond);

void hash_positions_lane(benchmark::State& state) {
  // The lane is built once, untimed; the loop only hashes it.
  const LaneEntries lane = postings_lanes(sample_segment()).positions;
  for (auto _ : state) benchmark::DoNotOptimize(lane_root(BaseLane::Positions, lane));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * lane.byte_size()));
}
BENCHMARK(hash_positions_lane)->Unit(benchmark::kMillisecond);

void prepare_segment(benchmark::State& state) {
  // Makes both samples, as the bitmaps are built from the segment.
  sample_bitmaps();
  size_t bytes = 0;
  for (auto _ : state) {
    const auto base = prepare_base(sample_segment(), sample_bitmaps());
    // The pass entries are held apart from the lanes, so their size is added separately.
    for (const LaneEntries& lane : base->lanes) bytes += lane.byte_size();
    bytes += base->pass_entries.byte_size();
  }
  state.SetBytesProcessed(static_cast<int64_t>(bytes));
}
BENCHMARK(prepare_segment)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace korvel::storage
