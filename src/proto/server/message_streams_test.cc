/*
 * Tests how streams are cut into messages, with a recorder in place of the client. The recorder
 * copies what it is sent, so a test can look at the borders of the blocks, their content and the
 * closing message afterwards. It can also play a client that leaves after a given number of
 * responses.
 */
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "proto/server/bundle_chunks.h"
#include "proto/server/id_score_frames.h"

namespace korvel::proto {
namespace {

// Keeps what is sent; the client goes away behind `accepted` responses.
template <typename Response>
struct RecordedStream : ResponseStream<Response> {
  void open() override {}
  bool send(const Response& response) override {
    // Nothing is added from here on, so later sends are refused as well.
    if (sent.size() == accepted) return false;
    sent.push_back(response);
    return true;
  }

  std::vector<Response> sent;
  // By default the client never leaves.
  size_t accepted = SIZE_MAX;
};

std::vector<IdScore> pairs(size_t first, size_t count) {
  std::vector<IdScore> pairs;
  for (size_t i = first; i < first + count; ++i)
    pairs.push_back({"document " + std::to_string(i), static_cast<float>(i)});
  return pairs;
}

TEST(IdScoreFramesTest, FramesARun) {
  RecordedStream<v1::QueryStreamResponse> stream;
  IdScoreFrames frames(stream);
  EXPECT_TRUE(frames.send_header(v1::ID_ORDER_SCORE_DESC));
  EXPECT_TRUE(frames.send_pairs(pairs(0, 20'000)));
  EXPECT_TRUE(frames.send_pairs({}));
  EXPECT_TRUE(frames.send_pairs(pairs(20'000, 1)));
  v1::Receipt receipt;
  receipt.set_segments_total(3);
  EXPECT_TRUE(frames.send_terminal(receipt));

  // A header, three blocks, the block of the single pair and a terminal; the empty call adds
  // nothing.
  ASSERT_EQ(stream.sent.size(), 6);
  EXPECT_EQ(stream.sent[0].header().order(), v1::ID_ORDER_SCORE_DESC);
  size_t next = 0;
  // 20,000 - 2 * 8192 = 3616. The last pair isn't merged into that block, because it came with
  // another call.
  const int sizes[] = {8192, 8192, 3616, 1};
  for (size_t block = 0; block < 4; ++block) {
    const v1::IdScoreBlock& ids = stream.sent[1 + block].ids();
    ASSERT_EQ(ids.doc_ids_size(), sizes[block]);
    ASSERT_EQ(ids.scores_size(), sizes[block]);
    for (int i = 0; i < sizes[block]; ++i, ++next) {
      ASSERT_EQ(ids.doc_ids(i), "document " + std::to_string(next));
      ASSERT_EQ(ids.scores(i), static_cast<float>(next));
    }
  }
  EXPECT_EQ(stream.sent[5].terminal().total_streamed(), 20'001);
  EXPECT_EQ(stream.sent[5].terminal().receipt().segments_total(), 3);
}

TEST(IdScoreFramesTest, StopsWhenTheClientHasGone) {
  RecordedStream<v1::QueryStreamResponse> stream;
  // The header and the first block are taken; the second block is refused, which ends send_pairs()
  // before the third.
  stream.accepted = 2;
  IdScoreFrames frames(stream);
  EXPECT_TRUE(frames.send_header(v1::ID_ORDER_DOCNO_ASC));
  EXPECT_FALSE(frames.send_pairs(pairs(0, 20'000)));
}

TEST(BundleChunksTest, CutsPiecesOfAnySize) {
  std::string bundle(5 * BUNDLE_CHUNK_BYTES / 2, '\0');
  // The bytes vary along the bundle, so that chunks in the wrong order would show.
  for (size_t i = 0; i < bundle.size(); ++i) bundle[i] = static_cast<char>(i * i >> 11);
  const size_t whole = BUNDLE_CHUNK_BYTES;
  struct Case {
    size_t bytes;
    std::vector<size_t> chunks;
  };
  for (const Case& c :
       {Case{0, {0}}, Case{1, {1}}, Case{whole, {whole}}, Case{whole + 1, {whole, 1}},
        Case{2 * whole, {whole, whole}}, Case{bundle.size(), {whole, whole, whole / 2}}}) {
    // One piece for several chunks, pieces as long as a chunk, and pieces of an odd length.
    for (const size_t piece_bytes : {bundle.size(), whole, size_t{300'001}}) {
      RecordedStream<internal::v1::FetchBundleResponse> stream;
      BundleChunks chunks(stream);
      const std::string_view bytes = std::string_view(bundle).substr(0, c.bytes);
      // Without bytes append() isn't called at all, and finish() still has to send one empty
      // chunk.
      for (size_t at = 0; at < bytes.size(); at += piece_bytes)
        EXPECT_TRUE(chunks.append(bytes.substr(at, piece_bytes)));
      EXPECT_TRUE(chunks.finish());

      std::string received;
      std::vector<size_t> sizes;
      for (const auto& response : stream.sent) {
        received += response.data();
        sizes.push_back(response.data().size());
        // Compares addresses: the mark belongs to the final response and to no other.
        EXPECT_EQ(response.last(), &response == &stream.sent.back());
        EXPECT_EQ(response.refusal(), "");
      }
      EXPECT_EQ(sizes, c.chunks);
      // EXPECT_EQ would print both strings when they differ.
      EXPECT_TRUE(received == bytes);
    }
  }
}

TEST(BundleChunksTest, RefusesInOneMessage) {
  RecordedStream<internal::v1::FetchBundleResponse> stream;
  refuse_bundle(stream, BUNDLE_BUSY);
  ASSERT_EQ(stream.sent.size(), 1);
  EXPECT_EQ(stream.sent[0].ShortDebugString(), "last: true refusal: \"BUSY\"");
}

}  // namespace
}  // namespace korvel::proto
