// Installs a segment of sample documents and reads it back. Counters are per second: postings
// walked, positions read, bytes installed.
#include <memory>
#include <string>

#include <benchmark/benchmark.h>

#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "dsl/cqp_parser.h"
#include "index/index_segment.h"
#include "planner/testing/sample_documents.h"
#include "planner/unit_lowering.h"
#include "storage/database/metadata_batch.h"
#include "storage/database/storage_db.h"
#include "storage/install/segment_install.h"
#include "storage/lanes/prepared_base.h"
#include "storage/read/segment_reader.h"
#include "storage/read/segment_walk.h"

namespace korvel::storage {
namespace {

// Measures installing, opening, walking and querying one segment, which a shared fixture builds
// and stores on first use. The reading benchmarks go through the fixture's single reader, while
// install and checkpoint write to the same database under names and generations that they don't
// reuse. Cursors and streams are opened inside the timed loops and walked until they return the
// NO_DOCUMENT sentinel. Totals gathered over all iterations become rates at the end.
constexpr size_t DOCUMENTS = 100'000;

// Found in nearly every document, and in one of a thousand.
constexpr std::string_view COMMON = "the";
constexpr std::string_view RARE = "rare7";

// Each step feeds the next: the documents are indexed, the index and its field bitmaps become a
// prepared base, and the base is stored before a reader can open it. The index and the base are
// kept, because search also runs over the index in memory and install stores the base again.
struct Fixture {
  Fixture() {
    auto documents = planner::sample_documents(DOCUMENTS);
    for (size_t i = 0; i < documents.size(); ++i) {
      // 7919 and 1000 share no factor, so any 1000 documents in a row get 1000 different words, in
      // scattered order. Document 1 gets rare919 and document 2 rare838. The word rare7 goes to
      // documents 753, 1753, 2753 and so on, 100 in all.
      documents[i].text += " rare" + std::to_string(i * 7919 % 1000);
      documents[i].fields.set("shelf", std::to_string(i % 100));
    }
    index = index::SegmentBuilder::build(std::move(documents), index::ANALYZER_VERSION_DEFAULT);
    FieldBitmaps bitmaps;
    for (uint32_t docno = 0; docno < index.docs.size(); ++docno) {
      bitmaps.add_document(docno, index.docs[docno].fields);
    }
    base = *prepare_base(index, bitmaps);
    // Summed once here, as install adds this same size for each copy it stores.
    for (const LaneEntries& lane : base.lanes) bytes += lane.byte_size();
    bytes += base.pass_entries.byte_size();

    db = *StorageDb::open({.directory = directory.path()});
    segment = materialize_base(*db, "docs", 1, base)->record.segment;
    reader = *SegmentReader::open(*db, segment);
  }

  // The library may call a benchmark several times while it settles on an iteration count; the
  // static keeps the costly build to one.
  static const Fixture& get() {
    static const Fixture fixture;
    return fixture;
  }

  // Members are destroyed in reverse order, so the reader goes before the database, and the
  // directory goes last, once nothing here uses its files.
  base::TempDir directory;
  index::IndexSegment index;
  PreparedBase base;
  uint64_t bytes = 0;
  std::shared_ptr<StorageDb> db;
  SegmentRef segment;
  std::unique_ptr<SegmentReader> reader;
};

// Unlike a count per iteration, total has to cover all iterations, since the library only divides
// it by the elapsed time.
void count(benchmark::State& state, const char* what, uint64_t total) {
  state.counters[what] =
      benchmark::Counter(static_cast<double>(total), benchmark::Counter::kIsRate);
}

// Each into a namespace of its own, as the slot would hold it already.
void install(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  // Static, because the database outlives one call: a later call goes on with the next number
  // instead of storing copy0 again.
  static int installed = 0;
  uint64_t bytes = 0;
  for (auto _ : state) {
    const auto outcome =
        materialize_base(*fixture.db, "copy" + std::to_string(installed++), 1, fixture.base);
    if (!outcome) state.SkipWithError(outcome.error().message().c_str());
    bytes += fixture.bytes;
  }
  count(state, "bytes", bytes);
}
BENCHMARK(install)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);

void open_reader(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  for (auto _ : state) benchmark::DoNotOptimize(SegmentReader::open(*fixture.db, fixture.segment));
}
BENCHMARK(open_reader);

// Stores a new manifest of a region with that many segments.
void checkpoint(benchmark::State& state) {
  StorageDb& db = *Fixture::get().db;
  // The segment count doubles as the region's number, so the manifests of 100 and of 10,000
  // segments don't replace each other.
  const auto region = static_cast<uint64_t>(state.range());
  RegionManifest manifest{.namespaces = {{.name = "docs"}}};
  for (int64_t i = 0; i < state.range(); ++i) {
    // Hashing the loop index gives each segment its own digest, and the digest's first 8 bytes
    // serve as the last part of its reference.
    const base::ContentDigest digest = base::blake3(std::to_string(i));
    manifest.namespaces[0].segments.push_back(
        {.segment = {"docs", 1, base::load_be64(digest.view().data())}, .base_digest = digest});
  }
  // Computed once the segments are listed and before the next line moves the manifest away.
  manifest.dedup_root = *region_manifest::dedup_root_digest(db, manifest);
  MetaBatch batch{.manifest = std::pair(region, std::move(manifest))};
  static uint64_t generation = 0;
  for (auto _ : state) {
    // Only the generation changes between iterations. It keeps rising across calls and sizes, so
    // no store repeats an earlier one.
    batch.manifest->second.checkpoint_generation = ++generation;
    const Status stored = commit_meta_batch(db, batch);
    if (!stored) state.SkipWithError(stored.error().message().c_str());
  }
}
BENCHMARK(checkpoint)->Arg(100)->Arg(10'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void load_base(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  for (auto _ : state) benchmark::DoNotOptimize(SegmentBase::load(*fixture.db, fixture.segment));
}
BENCHMARK(load_base)->Unit(benchmark::kMicrosecond);

void walk_postings(benchmark::State& state, std::string_view term) {
  const Fixture& fixture = Fixture::get();
  uint64_t postings = 0;
  // The frequencies are added up and handed to the library so that the compiler can't drop reading
  // them.
  uint64_t sum = 0;
  for (auto _ : state) {
    const auto cursor = *fixture.reader->cursor(term);
    while (cursor->doc() != index::NO_DOCUMENT) {
      sum += cursor->freq();
      ++postings;
      if (!cursor->seek(cursor->doc() + 1)) state.SkipWithError("seek failed");
    }
  }
  benchmark::DoNotOptimize(sum);
  count(state, "postings", postings);
}
BENCHMARK_CAPTURE(walk_postings, common, COMMON);
// With only 100 postings to walk, opening the cursor weighs far more here than for the common
// word.
BENCHMARK_CAPTURE(walk_postings, rare, RARE);

void docnos(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  uint64_t postings = 0;
  for (auto _ : state) postings += fixture.reader->docnos(COMMON)->size();
  count(state, "postings", postings);
}
BENCHMARK(docnos);

// Every tenth, or every thousandth, document of a common term.
void skip_postings(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  // Targets run 0, step, 2 * step and so on until the cursor passes its last document. Over
  // 100,000 documents that is about 10,000 seeks a pass for a step of 10, and about 100 for 1000.
  const auto step = static_cast<uint32_t>(state.range());
  uint64_t seeks = 0;
  for (auto _ : state) {
    const auto cursor = *fixture.reader->cursor(COMMON);
    for (uint32_t target = 0; cursor->doc() != index::NO_DOCUMENT; target += step, ++seeks) {
      if (!cursor->seek(target)) state.SkipWithError("seek failed");
    }
  }
  count(state, "seeks", seeks);
}
BENCHMARK(skip_postings)->Arg(10)->Arg(1000);

void read_positions(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  uint64_t positions = 0;
  uint64_t documents = 0;
  for (auto _ : state) {
    const auto stream = *fixture.reader->position_stream(COMMON);
    // The stream has to stand on a document before its windows are read; seeking from doc + 1
    // moves it to the next one that has the term.
    for (uint32_t doc = stream->seek_doc(0); doc != algebra::NO_DOCUMENT;
         doc = stream->seek_doc(doc + 1)) {
      positions += stream->windows().size();
      ++documents;
    }
  }
  count(state, "documents", documents);
  count(state, "positions", positions);
}
BENCHMARK(read_positions);

// One document of a common term, from a new cursor.
void find_frequency(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  uint32_t docno = 0;
  for (auto _ : state) {
    // 7919 shares no factor with 100,000, so each document number comes up once before any
    // repeats, and neighbours in time lie far apart: 7919, 15838, and at the thirteenth step 2947.
    docno = (docno + 7919) % DOCUMENTS;
    benchmark::DoNotOptimize(fixture.reader->freq(COMMON, docno));
  }
}
BENCHMARK(find_frequency);

void cut_at_sentences(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  uint64_t documents = 0;
  for (auto _ : state) {
    const auto stream = *fixture.reader->structure_starts(2);
    for (uint32_t doc = stream->seek_doc(0); doc != algebra::NO_DOCUMENT;
         doc = stream->seek_doc(doc + 1)) {
      // Asking for the windows makes the pass read the sentence starts as well as find the
      // documents.
      benchmark::DoNotOptimize(stream->windows());
      ++documents;
    }
  }
  count(state, "documents", documents);
}
BENCHMARK(cut_at_sentences);

// A whole query, over the stored segment and over the same one in memory.
void search(benchmark::State& state, const char* query, bool stored) {
  const Fixture& fixture = Fixture::get();
  const index::MemoryUnitReader memory(fixture.index);
  // The cast gives both branches one base type, without which the conditional would not compile.
  // It binds a reference, so neither reader is copied.
  const index::UnitReader& unit =
      stored ? static_cast<const index::UnitReader&>(*fixture.reader) : memory;
  const auto tree = *dsl::cqp::parse(query);
  uint64_t documents = 0;
  for (auto _ : state) {
    // Parsing happens once, outside the loop, but lowering is timed, since each pass needs a fresh
    // stream. The result has to stay alive while the reference to its stream is in use.
    const auto lowered = *planner::lower_unit_query(unit, tree);
    algebra::WindowStream& stream = *lowered.stream;
    for (uint32_t doc = stream.seek_doc(0); doc != algebra::NO_DOCUMENT;
         doc = stream.seek_doc(doc + 1)) {
      ++documents;
    }
  }
  count(state, "documents", documents);
}
// Registers each query twice, so that the stored segment and the one in memory appear side by side
// under related names.
#define SEARCH(name, query)                     \
  BENCHMARK_CAPTURE(search, name, query, true); \
  BENCHMARK_CAPTURE(search, name##_in_memory, query, false)
SEARCH(common_phrase, R"("the old")");
SEARCH(rare_phrase, R"("volume of rare7")");
SEARCH(rare_near, R"([word="the"] []{0,20} [word="rare7"])");
SEARCH(near_in_sentence, R"([word="valve"] []{0,8} [word="pump"] within sentence)");
#undef SEARCH

void walk_terms(benchmark::State& state) {
  const Fixture& fixture = Fixture::get();
  uint64_t postings = 0;
  for (auto _ : state) {
    // A walk runs through the terms once and then yields null, so each iteration makes a new one.
    TermWalk walk(*fixture.reader);
    while (const auto term = *walk.next()) postings += term->postings.size();
  }
  count(state, "postings", postings);
}
BENCHMARK(walk_terms)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace korvel::storage
