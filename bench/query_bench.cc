// Whole local runs without the result cache, k 10, over 280,000 texts in 1, 18 and 1,108 stored
// segments, by one caller and by eight. `items_per_second` is queries a second of all callers;
// `peak_mib` is how far their first round raises the memory of the process, caches included.
//
// A benchmark goes round and round through 100 queries, or 300 where its name has "many", all asked
// once before. "ids" is the ids and scores alone, "hits" has passages and fields too. Half of the
// time goes into storing the five namespaces: choose one by --benchmark_filter=^text/18/.
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/fork_join.h"
#include "base/side_by_side.h"
#include "base/testing/temp_dir.h"
#include "index/testing/natural_text.h"
#include "segment_setup.h"
#include "server/query/local_run.h"
#include "server/query/prober_cache.h"
#include "server/query/result_cache.h"
#include "server/view/namespace_view.h"
#include "server/view/units.h"
#include "storage/database/lane_cache.h"
#include "storage/seal/segment_seal.h"
#include "vector/testing/sample_vectors.h"

namespace korvel::server {
namespace {

constexpr size_t TEXTS = 280'000;
constexpr size_t VECTORS = 200'000;
constexpr uint32_t DIMENSION = 384;
constexpr size_t QUERIES = 100;
constexpr size_t MANY_QUERIES = 300;
constexpr uint64_t K = 10;

// The defaults of the settings.
constexpr uint64_t BLOCK_CACHE_MB = 512;
constexpr uint64_t DATA_BLOCK_KIB = 16;
constexpr uint64_t PROBER_CACHE_BYTES = 64 << 20;
constexpr uint64_t IVF_MIN_VECTORS = 4096;
constexpr uint64_t NPROBE = 8;

struct Layout {
  bool vectors;
  size_t segments;

  bool operator==(const Layout&) const = default;
};

class StoredNamespace {
 public:
  explicit StoredNamespace(const Layout& layout) : layout_(layout) {
    const size_t documents = layout.vectors ? VECTORS : TEXTS;
    std::vector<SealedSegment> sealed(layout.segments);
    base::parallel_for(sealed.size(), [&](size_t i) {
      const size_t first = documents * i / sealed.size();
      sealed[i].record = store(first, documents * (i + 1) / sealed.size() - first);
    });
    // Else the engine would still be compacting during the first benchmarks.
    const auto& lanes = storage::DATA_CFS;
    base::run_side_by_side("compact", std::size(lanes), std::size(lanes), [&](size_t i) {
      const peladb::ColumnFamilyRef lane = db_->data_cf(lanes[i]);
      db_->engine().flush_column_family(lane).value();
      return db_->engine().compact_column_family(lane);
    }).value();
    view_.set_sealed(std::move(sealed));
    view_.schema = std::make_shared<const schema::Schema>(
        schema::Schema{.message = "Text",
                       .fields = {{.name = "rack", .kind = schema::FieldKind::Integer}},
                       .descriptor = {}});
  }

  // Only one is open at a time, so that the memory is its own.
  static StoredNamespace& get(const Layout& layout) {
    static std::unique_ptr<StoredNamespace> open;
    if (open == nullptr || open->layout_ != layout) {
      open.reset();
      open = std::make_unique<StoredNamespace>(layout);
    }
    return *open;
  }

  void set_budgets(uint64_t base_cache_bytes, uint64_t lane_cache_bytes,
                   uint64_t prober_cache_bytes) {
    db_->base_cache().set_budget(base_cache_bytes);
    // Empty, as if nobody had asked for the words of other benchmarks.
    db_->lane_cache().set_budget(0);
    db_->lane_cache().set_budget(lane_cache_bytes);
    if (std::exchange(prober_cache_bytes_, prober_cache_bytes) != prober_cache_bytes) {
      probers_.emplace(prober_cache_bytes);
    }
  }

  // Returns the candidates examined.
  uint64_t ask(const QueryParams& params, bool ids_only) {
    const RunContext node{units_, *probers_, limits_, NPROBE, *db_, results_};
    if (!ids_only) return run::run_local(node, view_, params).value().receipt.candidates_examined;
    const auto outcome = run::stream_query(node, view_, params, [](auto) { return true; });
    return outcome.value().receipt.candidates_examined;
  }

 private:
  storage::SegmentRecord store(size_t first, size_t count) {
    constexpr size_t CAPTION_BYTES = 40;
    auto documents = layout_.vectors ? index::natural_documents(first, count, CAPTION_BYTES)
                                     : index::natural_documents(first, count);
    // The schema declares it a number for the ranges; "shelf" stays text, with its bitmaps.
    for (auto& document : documents) document.fields.set("rack", *document.fields.find("shelf"));
    storage::SegmentChannels channels;
    if (layout_.vectors) {
      const vector::SampleVectors samples(DIMENSION);
      channels.vectors = {.records = vector::VectorSet(DIMENSION),
                          .ivf_min_vectors = IVF_MIN_VECTORS};
      for (size_t i = 0; i < count; ++i) {
        samples.fill(first + i, channels.vectors.records.append({documents[i].identity, {}}));
      }
    }
    const auto segment = storage::build_index(std::move(documents));
    return storage::store_segment(*db_, view_.name, 0, segment, std::move(channels)).value();
  }

  const Layout layout_;
  const base::TempDir directory_;
  const std::shared_ptr<storage::StorageDb> db_ =
      storage::StorageDb::open({.directory = directory_.path(),
                                .block_cache_mb = BLOCK_CACHE_MB,
                                .compression = "zstd",
                                .data_block_kib = DATA_BLOCK_KIB})
          .value();
  NamespaceView view_{.name = "docs"};
  Units units_{*db_, vector::VectorMetric::Cosine};
  uint64_t prober_cache_bytes_ = PROBER_CACHE_BYTES;
  std::optional<ProberCache> probers_{prober_cache_bytes_};
  const ResultCache results_{0};
  const base::Limits limits_;
};

using Words = std::vector<std::string>;

std::string word_between(uint64_t first_rank, uint64_t end_rank, std::mt19937& random) {
  return index::natural_word(first_rank + random() % (end_rank - first_rank));
}

// In 1 to 10% of the texts.
Words one_word(std::mt19937& random) { return {word_between(90, 900, random)}; }

// Together in about 3% of them.
Words five_words(std::mt19937& random) {
  Words words(5);
  for (std::string& word : words) word = word_between(900, 3000, random);
  return words;
}

// Two neighbours from a text, which a few dozen texts both hold.
Words phrase(std::mt19937& random) {
  static const std::set<std::string, std::less<>> middling = [] {
    std::set<std::string, std::less<>> words;
    for (uint64_t rank = 300; rank < 2000; ++rank) words.insert(index::natural_word(rank));
    return words;
  }();
  while (true) {
    const index::TokenList tokens = index::analyze::analyze(index::ANALYZER_VERSION_DEFAULT,
                                                            index::natural_text(random() % TEXTS));
    for (size_t i = 1; i < tokens.size(); ++i) {
      if (middling.contains(tokens.text(i - 1)) && middling.contains(tokens.text(i))) {
        return {std::string(tokens.text(i - 1)), std::string(tokens.text(i))};
      }
    }
  }
}

QueryParams as_text(const Words& words, bool quoted = false) {
  std::string text;
  for (const std::string& word : words) text += word + ' ';
  return {.query = quoted ? '"' + text + '"' : text, .lucene = true};
}

using QueryMaker = std::function<QueryParams(std::mt19937&)>;

struct Workload {
  std::string name;
  QueryMaker make;
  bool ids_only = true;
  bool pff = true;
  size_t queries = QUERIES;
  uint64_t base_cache_bytes = storage::SegmentBaseCache::DEFAULT_BUDGET_BYTES;
  uint64_t lane_cache_bytes = storage::LaneCache::DEFAULT_BUDGET_BYTES;
  uint64_t prober_cache_bytes = PROBER_CACHE_BYTES;
};

std::vector<QueryParams> make_queries(const Workload& workload) {
  std::mt19937 random(1);
  std::vector<QueryParams> queries;
  while (queries.size() < workload.queries) {
    QueryParams& params = queries.emplace_back(workload.make(random));
    params.k = K;
    params.pff = workload.pff;
  }
  return queries;
}

// What the callers of one benchmark share. The first to come sets it up for all its repetitions.
struct Prepared {
  std::once_flag once;
  StoredNamespace* stored = nullptr;
  std::vector<QueryParams> queries;
  double peak_bytes = 0;
};

void repeat_queries(benchmark::State& state, const Layout& layout, const Workload& workload,
                    Prepared& prepared) {
  std::call_once(prepared.once, [&] {
    prepared.stored = &StoredNamespace::get(layout);
    prepared.queries = make_queries(workload);
    prepared.stored->set_budgets(workload.base_cache_bytes, workload.lane_cache_bytes,
                                 workload.prober_cache_bytes);
    // Its sampling would count as the queries' CPU time, so it ends before they are timed.
    const storage::PeakMemory memory;
    for (const auto& params : prepared.queries) prepared.stored->ask(params, workload.ids_only);
    prepared.peak_bytes = memory.bytes();
  });
  size_t next = workload.queries * static_cast<size_t>(state.thread_index()) / 8;
  uint64_t candidates = 0;
  for (auto _ : state) {
    candidates +=
        prepared.stored->ask(prepared.queries[next++ % workload.queries], workload.ids_only);
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["candidates"] = {static_cast<double>(candidates),
                                  benchmark::Counter::kAvgIterations};
  if (state.thread_index() == 0) state.counters["peak_mib"] = prepared.peak_bytes / (1 << 20);
}

void add(const Layout& layout, const Workload& workload) {
  const std::string name =
      fmt::format("{}/{}/{}/{}{}", layout.vectors ? "vectors" : "text", layout.segments,
                  workload.name, workload.ids_only ? "ids" : "hits", workload.pff ? "" : "_bm25");
  benchmark::RegisterBenchmark(name.c_str(),
                               [=, prepared = std::make_shared<Prepared>()](auto& state) {
                                 repeat_queries(state, layout, workload, *prepared);
                               })
      ->Threads(1)
      ->Threads(8)
      ->MinTime(0.1)
      ->UseRealTime()
      ->MeasureProcessCPUTime()
      ->Unit(benchmark::kMicrosecond);
}

void add_ids_and_hits(const Layout& layout, const std::string& name, const QueryMaker& make) {
  add(layout, {name, make});
  add(layout, {.name = name, .make = make, .ids_only = false});
}

// Must come first: nobody has asked this namespace for any word yet.
void add_new_words(const Layout& layout) {
  constexpr uint64_t WORDS = 20;
  const auto ask_new_words = [=](benchmark::State& state) {
    StoredNamespace& stored = StoredNamespace::get(layout);
    stored.ask(as_text({"zeppelin"}), false);
    uint64_t rank = 100;
    for (auto _ : state) {
      QueryParams params = as_text({index::natural_word(rank += 800 / WORDS)});
      params.k = K;
      stored.ask(params, true);
    }
  };
  benchmark::RegisterBenchmark(fmt::format("text/{}/new_word/ids", layout.segments).c_str(),
                               ask_new_words)
      ->Iterations(WORDS)
      ->UseRealTime()
      ->MeasureProcessCPUTime()
      ->Unit(benchmark::kMicrosecond);
}

void add_words(const Layout& layout, const std::string& name, Words (*words)(std::mt19937&)) {
  const bool is_phrase = words == phrase;
  const QueryMaker text = [=](auto& random) { return as_text(words(random), is_phrase); };
  add_ids_and_hits(layout, name, text);
  add(layout, {.name = name, .make = text, .pff = false});
  // What a node does that is asked for more words than its lane cache holds postings.
  if (layout.segments == 18) {
    add(layout, {.name = name + "_small_cache", .make = text, .lane_cache_bytes = 1 << 20});
  }
  if (layout.segments == 1108) {
    for (const uint64_t mib : {32, 512}) {
      add(layout, {.name = fmt::format("many_{}_{}mb", name, mib),
                   .make = text,
                   .queries = MANY_QUERIES,
                   .lane_cache_bytes = mib << 20});
    }
  }
  add_ids_and_hits(layout, name + "_as_terms", [=](auto& random) {
    using coordinator::SelectionKind;
    return QueryParams{.terms = words(random),
                       .selection = is_phrase ? SelectionKind::Phrase : SelectionKind::Any};
  });
}

void add_texts(const Layout& layout) {
  add_new_words(layout);
  // What a node does whose documents need more memory than there is for them: room for a third.
  if (layout.segments == 1108) {
    add(layout, {.name = "word_small_base_cache",
                 .make = [](auto& random) { return as_text(one_word(random)); },
                 .base_cache_bytes = 3 << 20});
  }
  add_words(layout, "word", one_word);
  add_words(layout, "five_words", five_words);
  add_words(layout, "phrase", phrase);
  add_ids_and_hits(layout, "filter", [](auto& random) {
    QueryParams params = as_text(one_word(random));
    params.filters = {{"shelf", std::to_string(random() % 100)}};
    return params;
  });
  add_ids_and_hits(layout, "range", [](auto& random) {
    QueryParams params = as_text(one_word(random));
    params.ranges = {{.field = "rack", .lower = "20", .upper = "40"}};
    return params;
  });
  add_ids_and_hits(layout, "sparse", [](auto& random) {
    return QueryParams{.terms = five_words(random), .sparse = true};
  });
}

void add_vectors(const Layout& layout) {
  const QueryMaker nearest = [samples = vector::SampleVectors(DIMENSION)](auto& random) {
    return QueryParams{.vector = samples.vector(VECTORS + random() % VECTORS)};
  };
  add_ids_and_hits(layout, "vector", nearest);
  // With room for all leaves of the index.
  add(layout, {.name = "vector_large_cache", .make = nearest, .prober_cache_bytes = 256 << 20});
  // Without room for all probers.
  if (layout.segments == 18) {
    add(layout, {.name = "vector_small_cache", .make = nearest, .prober_cache_bytes = 8 << 20});
  }
}

[[maybe_unused]] const bool registered = [] {
  for (const size_t segments : {1, 18, 1108}) add_texts({.vectors = false, .segments = segments});
  for (const size_t segments : {1, 18}) add_vectors({.vectors = true, .segments = segments});
  return true;
}();

}  // namespace
}  // namespace korvel::server
