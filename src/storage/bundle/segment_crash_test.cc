// A process that installs, merges and purges segments is killed again and again, and its store
// looked at after each time.
#include <chrono>
#include <csignal>
#include <random>
#include <thread>

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/file.h"
#include "base/testing/test_environment.h"
#include "storage/bundle/bundle_format.h"
#include "storage/bundle/bundle_install.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/database/segment_markers.h"
#include "storage/gc/segment_purge.h"
#include "storage/merge/streaming_merge.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/validate/segment_validation.h"

namespace korvel::storage {
namespace {

constexpr uint64_t CLUSTER_KEY = 3;
constexpr int KILLS = 6;

// The first two are the inputs of the merge and stay; the others come and go.
enum Segment : size_t { FirstInput, SecondInput, WithTexts, WithoutTexts, Merged, SEGMENTS };

std::string bundle_file(const std::string& directory, size_t segment) {
  return directory + "/bundle-" + std::to_string(segment);
}

// Fills the directory with one bundle file for each segment that isn't merged. Segment i takes
// documents 30 * i to 30 * i + 29, so the four bundles share none of the 120. The store they come
// from is temporary; later steps need only the files.
void write_bundles(const std::string& directory) {
  const base::TempDir origin;
  const auto db = open_storage(origin);
  const std::vector<index::IndexDocument> documents = sample_segment(Merged * 30).documents;
  for (size_t i = 0; i < Merged; ++i) {
    const auto begin = documents.begin() + static_cast<ptrdiff_t>(i * 30);
    const auto segment = index::SegmentBuilder::build(std::vector(begin, begin + 30),
                                                      index::ANALYZER_VERSION_DEFAULT);
    const auto record = store_segment(*db, "docs", CLUSTER_KEY, segment,
                                      {.vectors = indexed_sample_vectors(segment)});
    ASSERT_TRUE(base::replace_file(bundle_file(directory, i),
                                   cas::serve_bundle(*db, record.value()).value().bytes));
  }
}

// Opens the store under the directory and produces a segment by its number, from its bundle file
// or by merging. Records are parsed from the bundles each time, so a new process needs nothing but
// the directory.
class Node {
 public:
  explicit Node(const std::string& directory)
      : directory_(directory), db_(StorageDb::open({.directory = directory + "/db"}).value()) {}

  StorageDb& db() { return *db_; }

  SegmentRecord put(size_t segment) {
    // Both inputs must have been put before, since they are opened here as readers.
    if (segment == Merged) {
      const std::unique_ptr<SegmentReader> inputs[] = {
          SegmentReader::open(*db_, record(FirstInput).segment).value(),
          SegmentReader::open(*db_, record(SecondInput).segment).value()};
      return merge_stream::merge_segments_streaming(*db_, "docs", CLUSTER_KEY, inputs, 16)
          .value()
          .record;
    }
    const std::string bytes = bundle(segment);
    return cas::hydrate_bundle(*db_, record(segment), name_of(bytes), bytes, {},
                               segment == WithoutTexts)
        .value()
        .record;
  }

 private:
  // The digest covers only what follows the frame header.
  static base::ContentDigest name_of(std::string_view bytes) {
    return cas::bundle_digest(bytes.substr(cas::FRAME_HEADER_BYTES));
  }
  std::string bundle(size_t segment) const {
    return base::read_file(bundle_file(directory_, segment)).value();
  }
  SegmentRecord record(size_t segment) const {
    const std::string bytes = bundle(segment);
    return cas::parse_bundle(bytes, name_of(bytes)).value().record;
  }

  const std::string directory_;
  const std::shared_ptr<StorageDb> db_;
};

// The kill falls into the second round, however long a round takes on this machine.
[[noreturn]] void work_until_killed(const std::string& directory) {
  Node node(directory);
  const auto round = [&] {
    // The two inputs are left out because the merge in each round reads them. A purge that fails
    // aborts, and that signal is not the one the test expects.
    for (const size_t segment : {WithTexts, WithoutTexts, Merged}) {
      if (!gc::purge_segment(node.db(), node.put(segment).segment)) std::abort();
    }
  };
  const auto begin = std::chrono::steady_clock::now();
  round();
  // A random share of the first round's length, in thousandths: a round of 400 ms and a draw of
  // 250 give a pause of 100 ms. The division comes later, when the thread sleeps.
  const auto pause = (std::chrono::steady_clock::now() - begin) * (std::random_device()() % 1000);
  const std::thread killer([&] {
    std::this_thread::sleep_for(pause / 1000);
    ::kill(::getpid(), SIGKILL);
  });
  while (true) round();
}

struct WholeSegment {
  SegmentRecord record;
  SlotContents contents;
};

// Checks one slot after a kill, then repeats the step that fills it. The slot may be empty or
// complete, but nothing in between.
void expect_whole_or_absent(Node& node, size_t segment, const WholeSegment& whole) {
  SCOPED_TRACE(segment);
  const SegmentRef& slot = whole.record.segment;
  const SlotContents found = slot_contents(node.db(), slot);
  const bool is_complete = writer::read_base_descriptor(node.db(), slot).value().has_value();
  // The inputs are never purged, so they have to be complete after every kill. For the others, a
  // bundle mapping without a descriptor would mean that the records were written or deleted in the
  // wrong order.
  if (segment < WithTexts || cas::read_bundle_mapping(node.db(), slot).value()) {
    EXPECT_TRUE(is_complete);
  }
  // Lanes found without a descriptor must also be the full set, so a partly written or partly
  // purged slot fails here.
  if (is_complete || !found.empty()) {
    EXPECT_EQ(found, whole.contents);
    EXPECT_EQ(writer::read_text_elided_marker(node.db(), slot).value(), segment == WithoutTexts);
  }
  if (is_complete) {
    using enum validate::ValidationLevel;
    // A segment installed without its texts can't be held to the full level.
    const auto level = segment == WithoutTexts ? TextElided : Full;
    EXPECT_EQ(failure_of(validate::validate_segment_record(node.db(), whole.record, level)),
              "no failure");
  }
  // Runs on whatever the kill left, a complete slot included, and must give the same record and
  // contents. It also puts the segment back for the next kill.
  EXPECT_TRUE(node.put(segment) == whole.record);
  EXPECT_EQ(slot_contents(node.db(), slot), whole.contents);
}

TEST(SegmentCrashDeathTest, ASlotHoldsAllOrNothingAndTheStepCanBeRepeated) {
  // Each process that is killed runs this test anew, and must do nothing but its own statement.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const char* const variable = "KORVEL_TEST_CRASH_DIRECTORY";
  // The watcher sets this variable below and the process it starts inherits it, so its presence
  // marks the child and tells it which directory to use.
  const bool is_watcher = std::getenv(variable) == nullptr;
  // Filled only in the watcher, so the child never owns the directory and can't remove it.
  std::optional<base::TempDir> temporary;
  const std::string directory = is_watcher ? temporary.emplace().path() : std::getenv(variable);
  const base::TestEnvironment environment({{variable, directory}});

  std::vector<WholeSegment> segments;
  if (is_watcher) {
    write_bundles(directory);
    Node node(directory);
    // Ascending order puts both inputs in place before the merge that needs them.
    for (size_t segment = 0; segment < SEGMENTS; ++segment) {
      const SegmentRecord record = node.put(segment);
      segments.push_back({record, slot_contents(node.db(), record.segment)});
    }
  }
  for (int kill = 0; kill < KILLS; ++kill) {
    EXPECT_EXIT(work_until_killed(directory), ::testing::KilledBySignal(SIGKILL), "");
    // A child runs this loop too on the way to its own statement. It has no reference segments and
    // must not open the store to inspect it.
    if (!is_watcher) continue;
    Node node(directory);
    for (size_t segment = 0; segment < SEGMENTS; ++segment) {
      expect_whole_or_absent(node, segment, segments[segment]);
    }
  }
}

}  // namespace
}  // namespace korvel::storage
