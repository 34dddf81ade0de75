/*
 * Checks that a tail is a value: adding documents or dropping the first ones makes a new tail and
 * leaves the old one as it was, though both may share runs. A random sequence of such steps is
 * compared with a plain list of seqs, and the other tests pin down which runs are shared, how much
 * text a run may hold, when documents are freed and where a prefix may be cut.
 */
#include "server/view/tail.h"

#include <deque>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "index/index_segment.h"

namespace korvel::server {
namespace {

TailDoc doc(uint64_t epoch, uint64_t seq) {
  TailDoc made;
  made.identity = {epoch, seq};
  // The length follows from the seq, so the expected text bytes can be computed from seqs alone: 8
  // has one byte, 7 has none.
  made.text.assign(seq % 7, 'x');
  return made;
}

std::deque<uint64_t> seqs_of(const Tail& tail) {
  std::deque<uint64_t> seqs;
  for (const Tail::Doc& held : tail.docs()) seqs.push_back(seq_of(*held));
  return seqs;
}

TEST(Tail, StaysAsItIsWhateverIsMadeFromIt) {
  std::mt19937 random(7);
  std::vector<std::pair<Tail, std::deque<uint64_t>>> made(1);
  uint64_t next_seq = 1;
  for (int step = 0; step < 2000; ++step) {
    // Mostly the newest, as a node does; sometimes an older one, as after a write that failed.
    auto [tail, model] = random() % 8 == 0 ? made[random() % made.size()] : made.back();
    if (random() % 3 == 0) {
      // Ranges from nothing to the whole tail, so empty tails come up too.
      const size_t count = random() % (model.size() + 1);
      tail = tail.without_first(count);
      model.erase(model.begin(), model.begin() + count);
    } else {
      std::vector<TailDoc> docs;
      for (size_t left = random() % 5; left > 0; --left)
        docs.push_back(doc(1, model.emplace_back(next_seq++)));
      tail = tail.followed_by(std::move(docs));
    }
    made.emplace_back(tail, model);
  }
  // Checked only after the last step, so a later step that altered an earlier tail is noticed.
  for (const auto& [tail, model] : made) {
    ASSERT_EQ(seqs_of(tail), model);
    uint64_t text_bytes = 0;
    for (const uint64_t seq : model) text_bytes += seq % 7;
    ASSERT_EQ(tail.text_bytes(), text_bytes);
    std::vector<TailDoc> docs;
    for (const uint64_t seq : model) docs.push_back(doc(1, seq));
    // The size must not depend on how the tail came about, so one built in a single step has to
    // match.
    ASSERT_EQ(tail.memory_bytes(), Tail().followed_by(std::move(docs)).memory_bytes());
    std::vector<Tail::Doc> in_runs;
    for (const Tail::Run& run : tail.runs())
      in_runs.insert(in_runs.end(), run.docs.begin(), run.docs.end());
    ASSERT_TRUE(std::ranges::equal(in_runs, tail.docs()));
  }
}

// What queries have indexed must not be indexed again.
TEST(Tail, SharesFullRunsWithTheTailsThatAreMadeFromIt) {
  std::vector<TailDoc> docs;
  for (uint64_t seq = 1; seq <= 1000; ++seq) docs.push_back(doc(1, seq));
  const Tail tail = Tail().followed_by(std::move(docs));
  const std::vector<Tail::Run> before = tail.runs();

  const std::vector<Tail::Run> written = tail.followed_by({doc(1, 1001)}).runs();
  ASSERT_EQ(written.size(), before.size());
  for (size_t i = 0; i + 1 < before.size(); ++i) EXPECT_EQ(&written[i].cells, &before[i].cells);
  EXPECT_NE(&written.back().cells, &before.back().cells);

  // Drops the first run and one document of the second. The second is therefore cut and gets new
  // cells, while later runs keep theirs, one place further to the front.
  const std::vector<Tail::Run> sealed = tail.without_first(before[0].docs.size() + 1).runs();
  ASSERT_EQ(sealed.size(), before.size() - 1);
  EXPECT_NE(&sealed[0].cells, &before[1].cells);
  for (size_t i = 1; i + 1 < sealed.size(); ++i) EXPECT_EQ(&sealed[i].cells, &before[i + 1].cells);
}

// Whoever indexes a run holds its lock, and must not wait for threads that want another run's.
TEST(Tail, HasNoRunThatSeveralThreadsWouldIndex) {
  const auto text_of = [](size_t bytes) {
    std::string text;  // never read, so it takes no memory
    text.resize_and_overwrite(bytes, [](char*, size_t size) { return size; });
    return text;
  };
  std::vector<TailDoc> docs;
  for (uint64_t seq = 1; seq <= 40; ++seq) {
    docs.push_back(doc(1, seq));
    docs.back().text = text_of(seq == 1 ? size_t{1} << 30 : seq % 10 * 300'000);
  }
  const Tail tail = Tail().followed_by(std::move(docs));
  for (const Tail::Run& run : tail.runs()) {
    uint64_t bytes_before_last = 0;
    // The last document is left out because a single one, like the first here with 1 GiB, can
    // exceed the limit by itself.
    for (const Tail::Doc& held : run.docs.first(run.docs.size() - 1))
      bytes_before_last += held->text.size();
    EXPECT_LT(bytes_before_last, index::SegmentBuilder::UNSHARED_TEXT_BYTES);
  }
}

TEST(Tail, LetsGoOfSealedDocumentsWhileItIsNeverEmpty) {
  Tail tail = Tail().followed_by({doc(1, 1), doc(1, 2)});
  const std::weak_ptr<const TailDoc> first = tail.docs().front();
  // Document 3 arrives before 1 and 2 go, so the tail is never empty, and yet no run may keep 1
  // alive.
  tail = tail.followed_by({doc(1, 3)}).without_first(2);
  EXPECT_TRUE(first.expired());
}

TEST(Tail, AClosedPrefixLeavesNoLowerSeqBehind) {
  const Tail tail =
      Tail().followed_by({doc(3, 90), doc(3, 110), doc(3, 130), doc(4, 100), doc(4, 120),
                          doc(4, 140), doc(5, 125), doc(5, 150), doc(5, 151)});
  EXPECT_EQ(tail.closed_prefix(0), 0);
  EXPECT_EQ(tail.closed_prefix(1), 1);
  // The first two reach up to 110, but 100 comes later, so the prefix grows to four. That brings
  // in 130, above the later 120 and 125, and so it grows to seven. Its highest seq is then 140,
  // and 150 and 151 lie above.
  EXPECT_EQ(tail.closed_prefix(2), 7);
  EXPECT_EQ(tail.seq_end(7), 141);
  EXPECT_EQ(tail.closed_prefix(8), 8);
}

}  // namespace
}  // namespace korvel::server
