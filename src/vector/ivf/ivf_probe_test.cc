/*
 * Checks what a search reads, what it reports and how it fails, using an index of 600 generated
 * vectors and loaders that note each call. The fixture's fields steer those loaders between calls:
 * they pick a load to fail or a leaf to present as empty, and stay set until changed. The notes
 * start afresh with each probe, so they describe the latest search alone. A separate test compares
 * the sums of the one-bit scan with a plain loop at several SIMD levels.
 */
#include "vector/ivf/ivf_probe.h"

#include <algorithm>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "vector/ivf/ivf_index.h"
#include "vector/ivf/rabitq_scan.h"
#include "vector/simd/simd_level.h"

namespace korvel::vector {
namespace {

// The error type that probe() takes from the record loader. It must be constructible from a
// VectorError, for a query of the wrong length, and from a text, for failures of the loaders here.
struct LoadError {
  LoadError(VectorError error) : text(error.message()) {}  // NOLINT: converts on purpose
  explicit LoadError(std::string text) : text(std::move(text)) {}
  std::string text;
};

constexpr uint32_t DIM = 20;

// The same number gives the same vector on every run, as unsigned arithmetic wraps. Dropping eight
// bits leaves 24, which a float holds exactly; scaling by 2^-24 and subtracting 0.5 puts each
// value from -0.5 up to but not including 0.5.
std::vector<float> sample_vector(uint32_t number) {
  std::vector<float> values;
  uint32_t state = number + 1;
  for (uint32_t i = 0; i < DIM; ++i) {
    state = state * 1'664'525 + 1'013'904'223;
    values.push_back(static_cast<float>(state >> 8) * 0x1p-24F - 0.5F);
  }
  return values;
}

// Records what a search loads; a given load fails.
class IvfProbeTest : public testing::Test {
 protected:
  IvfProbeTest() {
    VectorSet records(DIM);
    // Keys ascend with i, so sorting in the build keeps record i equal to sample_vector(i).
    // Queries with numbers from 7,000 come from other seeds.
    for (uint32_t i = 0; i < 600; ++i) {
      const auto values = sample_vector(i);
      EXPECT_TRUE(records.append({.identity = {0, i}, .scope = {}}, values));
    }
    index_.emplace(IvfIndex::build(std::move(records), VectorMetric::Cosine, 12, 1).value());
    prober_.emplace(index_->model());
  }

  std::expected<IvfProbeResult, LoadError> probe(std::span<const float> query, uint64_t k,
                                                 const IvfSearchParams& params) {
    loaded_leaves_.clear();
    loaded_records_.clear();
    using Leaf = std::shared_ptr<const IvfLeaf>;
    return prober_->probe(
        query, k, ScopeSelector::Any, std::nullopt, params,
        [&](uint32_t id) -> std::expected<Leaf, LoadError> {
          loaded_leaves_.push_back(id);
          // Counts from 1, as the load is noted first; the default of 0 matches no load.
          if (loaded_leaves_.size() == failing_leaf_) return std::unexpected(LoadError("no leaf"));
          if (id == empty_leaf_) return std::make_shared<const IvfLeaf>(DIM);
          // Shares no ownership: the pointer refers straight into `index_`, which outlives the
          // search.
          return Leaf(Leaf(), &index_->leaves()[id]);
        },
        [&](uint32_t record, std::span<float> to) -> std::expected<void, LoadError> {
          loaded_records_.push_back(record);
          if (loaded_records_.size() == failing_record_)
            return std::unexpected(LoadError("no record " + std::to_string(record)));
          std::ranges::copy(index_->records().values(record), to.begin());
          return {};
        });
  }

  std::optional<IvfIndex> index_;
  std::optional<IvfProber> prober_;
  std::vector<uint32_t> loaded_leaves_;
  std::vector<uint32_t> loaded_records_;
  size_t failing_leaf_ = 0;
  size_t failing_record_ = 0;
  uint32_t empty_leaf_ = UINT32_MAX;
};

TEST_F(IvfProbeTest, LoadsWhatItScoresAndNothingTwice) {
  const auto query = sample_vector(7'000);
  const auto found = probe(query, 2, {.nprobe = 5, .refine_multiplier = 4, .i8_multiplier = 30});
  ASSERT_TRUE(found);
  EXPECT_EQ(loaded_leaves_, index_->model().nearest_leaves(query, 5));
  size_t candidates = 0;
  for (const uint32_t leaf : loaded_leaves_) candidates += index_->leaves()[leaf].size();
  EXPECT_EQ(found->leaves_probed, 5);
  EXPECT_EQ(found->candidates, candidates);
  // k * i8_multiplier = 2 * 30, which holds only while the five leaves have at least 60 vectors
  // together.
  EXPECT_EQ(found->i8_rescored, 60);
  EXPECT_EQ(found->hits.size(), 2);
  // Copied in load order, before the sort below and before the next probe clears the notes.
  const std::vector<uint32_t> records = loaded_records_;
  EXPECT_EQ(found->exact_rescored, records.size());
  // At most the window of 2 * 4, and fewer where the codes rule some out.
  EXPECT_LE(records.size(), 8);
  std::ranges::sort(loaded_records_);
  // Sorting brings equal records together, so no equal neighbours means that nothing was read
  // twice.
  EXPECT_EQ(std::ranges::adjacent_find(loaded_records_), loaded_records_.end());

  // An empty leaf counts as visited.
  empty_leaf_ = loaded_leaves_[0];
  const auto without = probe(query, 2, {.nprobe = 5});
  EXPECT_EQ(without->leaves_probed, 5);
  EXPECT_EQ(without->candidates, candidates - index_->leaves()[empty_leaf_].size());

  // The first record that can't be loaded ends the search.
  empty_leaf_ = UINT32_MAX;
  failing_record_ = 3;
  const auto failed = probe(query, 2, {.nprobe = 5, .refine_multiplier = 4, .i8_multiplier = 30});
  ASSERT_FALSE(failed);
  // The same search reads in the same order, so its third load is the third record noted the first
  // time.
  EXPECT_EQ(failed.error().text, "no record " + std::to_string(records[2]));
  EXPECT_EQ(loaded_records_.size(), 3);
  // The record failure is still set, but leaves are loaded before records, so the leaf's error
  // comes first.
  failing_leaf_ = 2;
  EXPECT_EQ(probe(query, 2, {.nprobe = 5}).error().text, "no leaf");
  EXPECT_EQ(loaded_leaves_.size(), 2);
  EXPECT_TRUE(loaded_records_.empty());
}

// The index itself, three times over, as one run: with every tie that there can be.
TEST_F(IvfProbeTest, SearchesOfOneRunLeaveOutWhatItsBestHitsExclude) {
  constexpr size_t SEARCHES = 3;
  constexpr uint64_t K = 7;
  // Does what a caller would do with the hits of several searches: sorts them together and cuts
  // them to K.
  const auto merged_scores = [](std::vector<double> scores) {
    std::ranges::sort(scores, std::greater<>());
    scores.resize(K);
    return scores;
  };
  size_t read_alone = 0;
  size_t read_in_run = 0;
  for (uint32_t number = 7'000; number < 7'050; ++number) {
    const auto query = sample_vector(number);
    // Shared by the three searches of one query, so that a later one profits from the scores found
    // by those before it.
    std::vector<double> reached;
    const auto share_scores = [&](std::span<const double> scores) {
      reached.insert(reached.end(), scores.begin(), scores.end());
      std::ranges::sort(reached, std::greater<>());
      // Until seven scores are known there is no bar, and -1e9 lies far below any cosine score.
      // After that, the seventh best is a score that K hits have reached.
      return reached.size() < K ? -1e9 : reached[K - 1];
    };
    std::vector<double> alone;
    std::vector<double> in_run;
    for (size_t search = 0; search < SEARCHES; ++search) {
      const auto found = probe(query, K, {.nprobe = 4});
      for (const VectorCandidate& hit : found->hits) alone.push_back(hit.score);
      read_alone += loaded_records_.size();
      const auto sharing = probe(query, K, {.nprobe = 4, .share_scores = share_scores});
      for (const VectorCandidate& hit : sharing->hits) in_run.push_back(hit.score);
      read_in_run += loaded_records_.size();
    }
    // Compares scores rather than records, because each vector occurs three times and tied copies
    // are interchangeable.
    EXPECT_EQ(merged_scores(in_run), merged_scores(alone)) << number;
  }
  // Equal results alone would also pass if nothing were left out, so the run must read less than
  // nine tenths as many vectors.
  EXPECT_LT(read_in_run, read_alone * 9 / 10);
}

TEST_F(IvfProbeTest, RefusesAQueryOfAnotherLengthFirst) {
  const std::vector<float> query(DIM + 1);
  // With k = 0 the search itself would return at once, so the error shows that the length is
  // checked before that.
  EXPECT_EQ(probe(query, 0, {}).error().text,
            "vector dimension 21 does not match the index dimension 20");
  const auto none = probe(sample_vector(1), 0, {});
  ASSERT_TRUE(none);
  EXPECT_EQ(none->leaves_probed, 0);
  EXPECT_TRUE(loaded_leaves_.empty());
}

TEST(RabitqScanTest, SumsLieWithinTheirError) {
  // Includes sizes below, at and just above a word of 64 dimensions.
  for (const uint32_t dim : {1, 31, 64, 65, 130, 384, 2'100}) {
    // Padded with zeros to whole words, 65 dimensions to 128 values, so that code bits beyond
    // `dim` add nothing to a sum.
    std::vector<float> values((dim + 63) / 64 * 64);
    for (uint32_t i = 0; i < dim; ++i) values[i] = sample_vector(i)[3];
    for (const size_t count : {1, 16, 47}) {
      RabitqCodes codes(dim);
      std::vector<uint64_t> words(codes.words_per_code());
      for (size_t code = 0; code < count; ++code) {
        // The first code has all bits set and so sums all the values; the others get scattered
        // bits, in the padding too.
        for (size_t i = 0; i < words.size(); ++i)
          words[i] = code == 0 ? ~uint64_t{0} : (code * 100 + i) * 0x9E3779B97F4A7C15;
        codes.push_back({}, words);
      }
      for (const SimdLevel level : {SimdLevel::Baseline, SimdLevel::Avx2, SimdLevel::Avx512}) {
        const SimdLimit limit(level);
        RabitqScan scan;
        scan.set_query(values);
        // Rounded up to a multiple of 16: 47 codes need room for 48 sums.
        std::vector<float> sums((count + 15) / 16 * 16);
        scan.sum(codes, sums);
        // Keeps the reported error small, as a large one would let the comparison below pass with
        // wrong sums.
        EXPECT_LT(scan.error(), 1e-4 * dim);
        for (size_t code = 0; code < count; ++code) {
          double sum = 0;
          for (size_t i = 0; i < dim; ++i) {
            const bool is_set = (codes.word(code, i / 64) >> (i % 64) & 1) != 0;
            // A set bit adds the value and a clear one subtracts it, summed in double as the
            // reference.
            sum += is_set ? values[i] : -values[i];
          }
          ASSERT_NEAR(sums[code], sum, scan.error()) << dim << " " << code;
        }
      }
    }
  }
}

}  // namespace
}  // namespace korvel::vector
