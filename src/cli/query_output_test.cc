/*
 * Builds messages from protobuf text and compares the rendered output exactly, spaces included.
 * One test covers a whole response with its receipt, the other feeds a single renderer a sequence
 * of frames.
 */
#include "cli/query_output.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

namespace korvel::cli {
namespace {

template <typename Message>
Message from_text(const std::string& text) {
  Message message;
  // A text that doesn't parse fails the test and is shown, but the test goes on with whatever
  // message there is.
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(text, &message)) << text;
  return message;
}

TEST(QueryOutputTest, PrintsHitsApartFromTheReceipt) {
  const QueryOutput output = render_response(from_text<v1::QueryResponse>(R"(
      hits { doc_id: "a" score: 1.23456
             passages { score: 0.5 text: "one\ntwo\r" heading_path: ["Intro", "Setup"] }
             passages { score: -inf text: "three" } }
      hits { doc_id: "b" score: -nan }
      receipt { segments_searched: 1 segments_skipped_bloom: 2 segments_dropped: 3
                segments_total: 6 candidates_examined: 7 served_from_cache: true
                explain { phase_us { key: "rank" value: 12 } phase_us { key: "fetch" value: 5 }
                          segments { segment: "tail" outcome: "searched" duration_us: 9
                                     frames_read: 2 frames_skipped: 3 }
                          cache_hits { key: "result" value: 4 } } })"));
  // The score 1.23456 is rounded to four decimals, and -nan loses its sign. The line break inside
  // the first passage becomes a space while its "\r" stays, and the passage without headings has
  // no brackets.
  EXPECT_EQ(output.results,
            " 1. 1.2346  a\n"
            "      0.5000  [Intro > Setup]  one two\r\n"
            "      -inf  three\n"
            " 2. NaN  b\n");
  // The phases are given as rank, then fetch, and must come out sorted by name.
  EXPECT_EQ(output.diagnostics,
            "segments: 1 searched, 2 bloom-skipped, 3 dropped of 6; candidates 7; cached\n"
            "explain:\n"
            "  phase fetch               5 µs\n"
            "  phase rank               12 µs\n"
            "  seg tail             searched             9 µs  frames 2/5\n"
            "  cache result           4\n");
  // A response without a receipt has no diagnostics at all.
  EXPECT_EQ(render_response({}).diagnostics, "");
}

TEST(QueryOutputTest, CountsThePairsOfAStream) {
  // The steps depend on their order: the first block of ids has 3 ids but 2 scores and counts 2,
  // the second has 1 id and 2 scores and counts 1, so both terminal frames report 3 pairs.
  const struct {
    const char* frame;
    const char* results;
    const char* diagnostics;
  } steps[] = {
      {"header { order: ID_ORDER_DOCNO_ASC }", "", "order: Ok(DocnoAsc)\n"},
      {"header { order: -7 }", "", "order: Err(UnknownEnumValue(-7))\n"},
      {"", "", ""},
      {"hit { doc_id: 'a' }", "", ""},
      {"ids { doc_ids: ['a', 'b', 'c'] scores: [0.1, nan] }", "0.100000\ta\nNaN\tb\n", ""},
      {"ids { doc_ids: 'd' scores: [2, 3] }", "2.000000\td\n", ""},
      {"terminal { total_streamed: 4 }", "", "streamed 3 of 4 pairs\n"},
      {"terminal { total_streamed: 3 receipt { segments_dropped: 2 } }", "",
       "streamed 3 of 3 pairs\n"
       "matches are missing: 2 segments could not be read on this node\n"},
  };
  // Shared by all steps, because a new renderer for each would start again from 0 pairs.
  IdStreamRenderer renderer;
  for (const auto& step : steps) {
    const QueryOutput output = renderer.render(from_text<v1::QueryStreamResponse>(step.frame));
    EXPECT_EQ(output.results, step.results) << step.frame;
    EXPECT_EQ(output.diagnostics, step.diagnostics) << step.frame;
  }
}

}  // namespace
}  // namespace korvel::cli
