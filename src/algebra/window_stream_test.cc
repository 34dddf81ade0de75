/*
 * Checks how streams walk documents and the windows inside them, forward only. A test moves to a
 * document with seek_doc() or skip_to(), then along its windows with advance_window(), and
 * compares the answers with values worked out by hand or with a binary search. postings() feeds
 * PositionListStream, and FixedStream serves as the inner stream of BufferedStream.
 */
#include "algebra/window_stream.h"

#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algebra/algebra_error.h"
#include "algebra/buffered_stream.h"
#include "algebra/position_list_stream.h"

namespace korvel::algebra {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t MAX = 4294967295;

PostingListBuilder postings(
    const std::vector<std::pair<uint32_t, std::vector<uint32_t>>>& entries) {
  PostingListBuilder list;
  for (const auto& [docno, positions] : entries) list.append(docno, positions);
  return list;
}

std::vector<Capture> copy(std::span<const Capture> captures) {
  return {captures.begin(), captures.end()};
}

// One document with the windows given.
class FixedStream final : public WindowStream {
 public:
  FixedStream(uint32_t docno, const std::vector<PositionWindow>& windows)
      : WindowStream(1), docno_(docno) {
    for (const auto& window : windows) buffer_.append(window.start, window.len, window.captures);
  }

 protected:
  // The one document answers for targets up to and including docno_; a higher target ends the
  // stream.
  uint32_t find_doc(uint32_t target) override { return target <= docno_ ? docno_ : NO_DOCUMENT; }
  WindowList load_windows() override { return buffer_.view(); }

 private:
  uint32_t docno_;
  WindowBuffer buffer_;
};

TEST(WindowStream, WalksDocumentsAndWindowsForwardOnly) {
  PositionListStream stream(postings({{2, {4, 9}}, {5, {1}}, {8, {3}}}));
  EXPECT_EQ(stream.cost(), 3u);
  EXPECT_EQ(stream.doc(), NO_DOCUMENT);

  EXPECT_EQ(stream.seek_doc(0), 2u);
  EXPECT_EQ(stream.window_count(), 2u);
  // Of the starts 4 and 9, 9 is the first at or after 5; asking for 5 again stays there.
  EXPECT_EQ(stream.advance_window(5), 9u);
  EXPECT_EQ(stream.advance_window(5), 9u);
  EXPECT_EQ(stream.window_start(), 9u);
  EXPECT_EQ(stream.advance_window(1), 9u) << "the window cursor never moves backwards";
  EXPECT_EQ(stream.advance_window(10), NO_POSITION);
  EXPECT_EQ(stream.window_start(), NO_POSITION);
  EXPECT_EQ(stream.window_len(), 1u);

  EXPECT_EQ(stream.seek_doc(1), 2u) << "a seek below the current document restarts its windows";
  EXPECT_EQ(stream.window_start(), 4u);

  EXPECT_EQ(stream.skip_to(6), 8u);
  EXPECT_EQ(stream.seek_doc(0), 8u);
  EXPECT_EQ(stream.seek_doc(9), NO_DOCUMENT);
  EXPECT_EQ(stream.seek_doc(0), NO_DOCUMENT) << "an exhausted stream stays exhausted";
  EXPECT_EQ(stream.window_count(), 0u);
  EXPECT_EQ(stream.advance_window(1), NO_POSITION);
}

TEST(WindowStream, PositionListsAreBroughtIntoOrder) {
  // Document 3 has only position 0, which is dropped, so the document goes too and the cost is 2.
  // For document 7 the first entry wins: 0 and the repeated 5 go, 2 and 5 remain, and the later
  // {1} is ignored.
  PositionListStream stream(postings({{7, {5, 0, 2, 5}}, {3, {0}}, {4, {6}}, {7, {1}}}));
  EXPECT_EQ(stream.cost(), 2u);
  EXPECT_EQ(stream.seek_doc(0), 4u);
  EXPECT_EQ(stream.seek_doc(5), 7u);
  EXPECT_THAT(stream.windows().starts, ElementsAre(2, 5));

  PositionListStream none{PostingListBuilder()};
  EXPECT_EQ(none.seek_doc(0), NO_DOCUMENT);
}

TEST(WindowStream, FarSeeksAgreeWithAScan) {
  // The seed differs in each run; the trace prints it on failure, so that the run can be repeated.
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  std::vector<uint32_t> docs;
  PostingListBuilder list;
  for (uint32_t doc = 0; docs.size() < 500; doc += 1 + random() % 9) {
    docs.push_back(doc);
    // Position doc + 1 is never 0, which would lose document 0.
    list.append(doc, std::vector<uint32_t>{doc + 1});
  }
  for (int round = 0; round < 50; ++round) {
    PositionListStream stream(list.view());
    // Targets only rise, since a stream can't go back. Steps of up to 300 pass dozens of documents
    // at once, and the bound lets a round run off the end.
    for (uint32_t target = random() % 50; target < docs.back() + 20; target += 1 + random() % 300) {
      const auto expected = std::lower_bound(docs.begin(), docs.end(), target);
      ASSERT_EQ(stream.seek_doc(target), expected == docs.end() ? NO_DOCUMENT : *expected);
    }
  }
}

TEST(BufferedStream, RecordsEachWindowAfterTheCapturesInside) {
  const std::vector<Capture> inside = {{7, 7, 0}, {8, 9, 3}};
  BufferedStream stream(
      std::make_unique<FixedStream>(
          1, std::vector<PositionWindow>{{{}, 2, 3}, {inside, 7, 0}, {{}, MAX - 5, 10}}),
      2);
  ASSERT_EQ(stream.seek_doc(0), 1u);
  EXPECT_THAT(stream.captures(), IsEmpty()) << "nothing is recorded before the first advance";

  EXPECT_EQ(stream.advance_window(1), 2u);
  EXPECT_EQ(stream.window_len(), 3u);
  // Length 3 from 2 ends at 2 + 3 - 1 = 4; the last field is the name given to the stream.
  EXPECT_THAT(copy(stream.captures()), ElementsAre(Capture{2, 4, 2}));
  EXPECT_EQ(stream.advance_window(3), 7u);
  // Length 0 would end at 6, before its start, so the end is held at 7.
  EXPECT_THAT(copy(stream.captures()), ElementsAre(inside[0], inside[1], Capture{7, 7, 2}));
  EXPECT_EQ(stream.advance_window(8), MAX - 5);
  // MAX - 5 + 10 - 1 doesn't fit in 32 bits, so the end stops at MAX instead of wrapping.
  EXPECT_THAT(copy(stream.captures()), ElementsAre(Capture{MAX - 5, MAX, 2}));
  EXPECT_EQ(stream.advance_window(MAX), NO_POSITION);
  EXPECT_THAT(stream.captures(), IsEmpty());
}

TEST(WindowBuffer, FillsLengthsAndCapturesOnlyWhenNeeded) {
  WindowBuffer buffer;
  buffer.append(1, 1);
  EXPECT_THAT(buffer.view().lengths, IsEmpty());
  EXPECT_THAT(buffer.view().capture_ends, IsEmpty());
  const std::vector<Capture> captures = {{5, 6, 1}};
  // The first length other than 1 fills in the lengths, also for the window before it.
  buffer.append(5, 2, captures);
  buffer.append(9, 1);
  const WindowList list = buffer.view();
  EXPECT_THAT(list.lengths, ElementsAre(1, 2, 1));
  EXPECT_THAT(list.captures_of(0), IsEmpty());
  EXPECT_THAT(copy(list.captures_of(1)), ElementsAre(captures[0]));
  EXPECT_THAT(list.captures_of(2), IsEmpty());
}

TEST(Capture, OrdersByNameFirst) {
  // The outer parentheses keep the macro from splitting its arguments at the commas inside the
  // braces.
  EXPECT_LT((Capture{9, 9, 0}), (Capture{1, 1, 1}));
  EXPECT_LT((Capture{1, 9, 1}), (Capture{2, 2, 1}));
  EXPECT_LT((Capture{1, 1, 1}), (Capture{1, 2, 1}));
}

TEST(AlgebraError, Messages) {
  EXPECT_EQ(AlgebraError{(IllegalArity{"diff", 3, "takes exactly two"})}.message(),
            "operator diff: illegal arity 3 (takes exactly two)");
  EXPECT_EQ(AlgebraError{(CutSource{2, "gone"})}.message(),
            "cut source for structure 2 could not be read: gone");
}

}  // namespace
}  // namespace korvel::algebra
