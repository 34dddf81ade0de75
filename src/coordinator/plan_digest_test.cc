/*
 * Pins down the bytes that plan_digest() hashes and the exact debug_text() of selections and
 * ranges. The first test builds the hashed bytes by hand, the second compares rendered text, and
 * the third checks which differences between plans change the digest and which leave it alone.
 */
#include "coordinator/plan_digest.h"

#include <set>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "dsl/cqp_parser.h"

namespace korvel::coordinator {
namespace {

TEST(PlanDigest, HashesTaggedFrames) {
  const std::string pff =
      "PffParams { bm25: Bm25Params { k1: 1.2, b: 0.75 }, ffbase: 0.4, immediate: 2, close: 8, "
      "near: 40, w_immediate: 1.0, w_close: 0.6, w_near: 0.2, w_sentence: 0.0, w_title: 0.0, "
      "maxdf: 0.35 }";
  const std::string zeros(7, '\0');
  // Each frame is a tag byte, a length of eight bytes, low byte first, and the content. Here they
  // hold the score mode, k = 10, the scoring parameters as text and the document count 3; the
  // empty parts of the plan add no frame. The parameter text has 187 bytes, so one byte and seven
  // zeros can still hold its length.
  const std::string frames = "\x04\x07" + zeros + "Bm25Pff" +                      //
                             "\x05\x08" + zeros + "\x0A" + zeros +                 //
                             "\x09" + static_cast<char>(pff.size()) + zeros + pff  //
                             + "\x0A\x08" + zeros + "\x03" + zeros;
  EXPECT_EQ(plan_digest({.k = 10}, {.doc_count = 3, .dfs = {}}), base::blake3(frames));
}

TEST(PlanDigest, RendersSelectionsAndRanges) {
  EXPECT_EQ(debug_text(Selection{}), "Any");
  EXPECT_EQ(debug_text(Selection{SelectionKind::Phrase, {"a"}}), R"(Phrase(["a"]))");
  EXPECT_EQ(debug_text(Selection{SelectionKind::SameSection, {"a", "b"}}),
            R"(SameSection { terms: ["a", "b"], range: 512 })");
  const auto range = [](schema::FieldKind kind, std::optional<schema::RawBound> lower,
                        std::optional<schema::RawBound> upper) {
    return debug_text(*schema::value::parse_range({.name = "n", .kind = kind}, lower, upper));
  };
  EXPECT_EQ(range(schema::FieldKind::Integer, {{"5", true}}, {}),
            R"(RangeSpec { field: "n", kind: Integer, repeated: false, )"
            "lower: Inclusive(Integer(5)), upper: Unbounded }");
  EXPECT_EQ(range(schema::FieldKind::Float, {{"0.00001", false}}, {{"2", true}}),
            R"(RangeSpec { field: "n", kind: Float, repeated: false, )"
            "lower: Exclusive(Float(1e-5)), upper: Inclusive(Float(2.0)) }");
}

TEST(PlanDigest, TellsApartWhatTheTextLegDoes) {
  // Terms a, b against ab, and the filters (a, b) against (ab, empty), join to the same letters,
  // so they collide if the boundaries between strings are not hashed.
  const UnitQuery plans[] = {
      {},
      {.terms = {"a", "b"}},
      {.terms = {"b", "a"}},
      {.terms = {"ab"}},
      {.selection = Selection{}},
      {.query = *dsl::cqp::parse(R"([word="a"])")},
      {.score_mode = ScoreMode::Bm25},
      {.filters = {{"a", "b"}}},
      {.filters = {{"ab", ""}}},
  };
  std::set<base::ContentDigest> digests = {plan_digest({}, {.dfs = {{"a", 1}}}),
                                           plan_digest({}, {.dfs = {{"a", 2}}})};
  for (const UnitQuery& plan : plans) digests.insert(plan_digest(plan, {}));
  // The set drops duplicates, so 11 entries prove that nine plans and two frequency tables all
  // differ.
  EXPECT_EQ(digests.size(), std::size(plans) + 2);
  // Settings of the vector and sparse legs, and the average length, must not change the digest.
  EXPECT_EQ(
      plan_digest({.vector = {1}, .nprobe = 3, .sparse = true}, {.avg_doc_len = 9, .dfs = {}}),
      plan_digest({}, {}));
}

}  // namespace
}  // namespace korvel::coordinator
