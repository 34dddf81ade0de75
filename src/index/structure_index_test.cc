/*
 * Checks the builder, the compact list and the index against spans written by hand, made from
 * random texts or set up directly. Builder tests turn a text into its full span list and compare
 * it as short strings, or recheck it token by token. Index tests push documents first, since the
 * order of pushing gives the document numbers, and then compare answers with positions counted by
 * hand.
 */
#include "index/structure_index.h"

#include <random>
#include <sstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::index {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

std::vector<StructureSpan> build(std::string_view text) {
  return structure::build(text, analyze::analyze(2, text)).spans();
}

// "S1<0 h1-1 b2-5 Title": kind and level, parent, heading, body, label.
std::string describe(const StructureSpan& span) {
  std::ostringstream out;
  // The level is widened to int because a uint8_t would print as a character. Kinds other than
  // Sentence share the S.
  out << (span.is(StructureKind::Sentence) ? "s" : "S") << int{span.level};
  if (span.parent) out << '<' << *span.parent;
  if (span.heading) out << " h" << span.heading->first << '-' << span.heading->last;
  if (span.body) out << " b" << span.body->first << '-' << span.body->last;
  if (!span.label.empty()) out << ' ' << span.label;
  return out.str();
}

std::vector<std::string> describe(const std::vector<StructureSpan>& spans) {
  std::vector<std::string> out;
  for (const StructureSpan& span : spans) out.push_back(describe(span));
  return out;
}

TEST(StructureBuilder, Spans) {
  struct Case {
    std::string_view text;
    std::vector<std::string> spans;
  };
  // Tokens count from 1, headings included. In the nested case A is token 2 and E token 10, so A's
  // body is 3-9; B's body 5-7 takes in the heading of C at 6 and ends before D at 8. E has no
  // token after its heading and so no body.
  const std::vector<Case> cases = {
      {"", {"S0"}},
      {" .. \n", {"S0"}},
      {"One two. Three!", {"S0 b1-3", "s0<0 b1-2", "s0<0 b3-3"}},
      // Headings with marks.
      {"# Word", {"S0 b1-1", "S1<0 h1-1 Word"}},
      {"  ## Word ##  \r\nx", {"S0 b1-2", "S2<0 h1-1 b2-2 Word", "s0<1 b2-2"}},
      {"#a\n\n####### b\n\n###", {"S0 b1-2", "s0<0 b1-1", "s0<0 b2-2"}},
      {"# \nx", {"S0 b1-1", "S1<0 b1-1", "s0<1 b1-1"}},
      {"#\tC# #", {"S0 b1-1", "S1<0 h1-1 C#"}},
      // Underlined headings.
      {"Top\n===\nx", {"S0 b1-2", "S1<0 h1-1 b2-2 Top", "s0<1 b2-2"}},
      {"Sub \r\n - \r\nx", {"S0 b1-2", "S2<0 h1-1 b2-2 Sub", "s0<1 b2-2"}},
      {"a\n\n---\n===\n# b\n---\nc", {"S0 b1-3", "S1<0 h2-2 b3-3 b", "s0<0 b1-1", "s0<1 b3-3"}},
      {"---\nx", {"S0 b1-1", "s0<0 b1-1"}},
      // Sections nest by level and end at the next heading of the same or a lower one.
      {"a\n# A\nb\n## B\nc\n### C\nd\n## D\ne\n# E",
       {"S0 b1-10", "S1<0 h2-2 b3-9 A", "S2<1 h4-4 b5-7 B", "S3<2 h6-6 b7-7 C", "S2<1 h8-8 b9-9 D",
        "S1<0 h10-10 E", "s0<0 b1-1", "s0<1 b3-3", "s0<2 b5-5", "s0<3 b7-7", "s0<4 b9-9"}},
      {"### a\n## b\n### c", {"S0 b1-3", "S3<0 h1-1 a", "S2<0 h2-2 b3-3 b", "S3<2 h3-3 c"}},
      // Sentences.
      {"It is 3.14 now. (He said \"no.\") Yes?\xC2\xA0No",
       {"S0 b1-10", "s0<0 b1-5", "s0<0 b6-8", "s0<0 b9-10"}},
      {"a\nb \n \t\r\n c\n", {"S0 b1-3", "s0<0 b1-2", "s0<0 b3-3"}},
      {"a\n\fb\n\vc", {"S0 b1-3", "s0<0 b1-3"}},
      {"one\n# T\ntwo", {"S0 b1-3", "S1<0 h2-2 b3-3 T", "s0<0 b1-1", "s0<1 b3-3"}},
  };
  for (const auto& [text, spans] : cases) {
    SCOPED_TRACE(text);
    EXPECT_THAT(describe(build(text)), ElementsAreArray(spans));
  }
}

// Assigning tokens to spans by looking at every token for every span must give the same bodies.
TEST(StructureBuilder, BodiesHoldExactlyTheTokensInside) {
  // The seed changes from run to run. The trace prints it on failure, and putting that number here
  // repeats the same texts.
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  const std::vector<std::string> pieces = {
      "a", "b ", ". ", "\n", "\n\n", "\n# ", "\n## ", "\n===\n", " c", "\n---\n", "!", ") ", "\r"};
  for (int round = 0; round < 500; ++round) {
    std::string text;
    for (size_t length = random() % 60; length > 0; --length)
      text += pieces[random() % pieces.size()];
    const auto spans = build(text);
    const TokenList tokens = analyze::analyze(2, text);
    std::vector<int> owners(tokens.size() + 1, 0);
    for (uint32_t i = 1; i < spans.size(); ++i) {
      const StructureSpan& span = spans[i];
      // Parents must come before their children: heading_path stops climbing at a parent whose
      // index is not smaller.
      ASSERT_TRUE(span.parent && *span.parent < i) << text;
      const StructureSpan& parent = spans[*span.parent];
      if (span.body) {
        ASSERT_TRUE(parent.body && parent.body->contains(span.body->first) &&
                    parent.body->contains(span.body->last))
            << text;
      }
      // Section bodies overlap their subsections and sentences, so only headings and sentence
      // bodies count as owners. Each token must then have exactly one.
      const auto& own = span.is(StructureKind::Sentence) ? span.body : span.heading;
      if (own) {
        for (uint32_t p = own->first; p <= own->last; ++p) ++owners[p];
      }
      if (span.is(StructureKind::Sentence)) {
        for (uint32_t j = 1; j < i; ++j) {
          // The parent must be the innermost section: no later one at its level or deeper may
          // cover the sentence's first token. Under a parent of level 1, a later section of level
          // 2 around that token fails.
          const bool deeper = spans[j].is(StructureKind::Section) && spans[j].body &&
                              spans[j].body->contains(span.body->first) &&
                              spans[j].level >= parent.level && j > *span.parent;
          ASSERT_FALSE(deeper) << text;
        }
      }
    }
    for (size_t p = 1; p < owners.size(); ++p)
      ASSERT_EQ(owners[p], 1) << "position " << p << " of " << text;
  }
}

TEST(StructureBuilder, TakesLinearTimeOnManyShortSentencesAndHeadings) {
  std::string text;
  // Each round gives two sentences and one section, and the whole document adds one span. Only the
  // count is asserted, so quadratic work would show as a slow run.
  for (int i = 0; i < 50'000; ++i) text += "a. b.\n# c\n";
  EXPECT_EQ(build(text).size(), 1u + 50'000 + 100'000);
}

TEST(StructureIndex, AnswersPerDocument) {
  StructureIndex index;
  // Tokens: intro 1, A 2, one to three 3-5, B 6, four 7, five 8. The whole document has 8
  // positions, A's body 3-8 has 6 and B's body 7-8 has 2.
  index.push_document(build("intro\n# A\none two three\n## B\nfour. five"));
  index.push_document(build(""));
  index.push_document(build("six seven"));
  ASSERT_EQ(index.doc_count(), 3u);
  EXPECT_EQ(index.spans_of(2).size(), 2u);
  EXPECT_THAT(index.spans_of(3), IsEmpty());
  EXPECT_EQ(index.min_span_len(0), 2u);
  EXPECT_EQ(index.min_span_len(1), 0u);
  EXPECT_EQ(index.min_span_len(3), 0u);
  EXPECT_EQ(index.section_stats(3), (SectionStats{8 + 6 + 2 + 2, 4}));
  EXPECT_EQ(index.section_stats(2), (SectionStats{8 + 6 + 2, 3}));

  const auto sections = index.starts(static_cast<uint16_t>(StructureKind::Section));
  EXPECT_EQ(sections->cost(), 2u);
  EXPECT_EQ(sections->seek_doc(0), 0u);
  EXPECT_THAT(sections->windows().starts, ElementsAre(1, 2, 6));
  const auto sentences = index.starts(static_cast<uint16_t>(StructureKind::Sentence));
  EXPECT_EQ(sentences->seek_doc(0), 0u);
  EXPECT_THAT(sentences->windows().starts, ElementsAre(1, 3, 7, 8));
  EXPECT_EQ(sentences->seek_doc(1), 2u);
  EXPECT_EQ(index.starts(7)->seek_doc(0), algebra::NO_DOCUMENT);

  EXPECT_THAT(structure::heading_path(index.spans_of(0), 2), ElementsAre("A", "B"));
  // Span 5 is the sentence "four.", after three sections and two sentences. Its parent is B, so
  // its path is that of B.
  EXPECT_THAT(structure::heading_path(index.spans_of(0), 5), ElementsAre("A", "B"));
  EXPECT_THAT(structure::heading_path(index.spans_of(0), 99), IsEmpty());
}

TEST(StructureList, GivesBackAllSpansAndKeepsOnlyTheLastSentencesApart) {
  const StructureSpan whole{"", {}, {}, PositionRange{1, 9}, 1, 0};
  const StructureSpan plain{"", 0, {}, PositionRange{2, 3}, 2, 0};
  // Each of these fails to be a plain sentence in its own way: a section, a label, no parent, a
  // heading in place of the body, a level, another kind.
  for (const StructureSpan& other : {whole, StructureSpan{"a", 0, {}, PositionRange{2, 3}, 2, 0},
                                     StructureSpan{"", {}, {}, PositionRange{2, 3}, 2, 0},
                                     StructureSpan{"", 0, PositionRange{2, 2}, {}, 2, 0},
                                     StructureSpan{"", 0, {}, PositionRange{2, 3}, 2, 1},
                                     StructureSpan{"", 0, {}, PositionRange{2, 3}, 3, 0}}) {
    // The span at index 2 must be kept whole, so the plain one before it stays too: three
    // sections, and two sentences split off.
    const std::vector<StructureSpan> spans = {whole, plain, other, plain, plain};
    const StructureList list(spans);
    EXPECT_EQ(list.spans(), spans);
    EXPECT_EQ(list.size(), 5u);
    EXPECT_EQ(list.sections().size(), 3u);
  }
}

// Stored spans come in any order and of any kind.
TEST(StructureIndex, FindsTheStartsOfInstancesInAnyOrder) {
  const auto instance = [](uint16_t kind, uint32_t heading, uint32_t body) {
    StructureSpan span;
    span.kind = kind;
    // A heading of 0 means none here. The parent stays unset, so no instance is split off as a
    // plain sentence.
    if (heading != 0) span.heading = PositionRange{heading, heading};
    span.body = PositionRange{body, 99};
    return span;
  };
  const std::vector<StructureSpan> spans = {instance(9, 0, 8), instance(2, 0, 5),
                                            instance(9, 3, 4), instance(2, 0, 0),
                                            instance(9, 0, 3), instance(2, 0, 1)};
  // The 42 must vanish. Kind 9 begins at 8, at 3 by its heading and at 3 again by a body, which
  // leaves 3 and 8.
  std::vector<uint32_t> starts = {42};
  structure::starts_of(spans, 9, starts);
  EXPECT_THAT(starts, ElementsAre(3, 8));

  StructureIndex index;
  index.push_document(spans);
  for (const uint16_t kind : {2, 9}) {
    structure::starts_of(spans, kind, starts);
    const auto stream = index.starts(kind);
    ASSERT_EQ(stream->seek_doc(0), 0u);
    EXPECT_THAT(stream->windows().starts, testing::ElementsAreArray(starts));
  }
}

TEST(StructureIndex, ReversedAndOverlongBodiesCountNothing) {
  StructureIndex index;
  const auto section = [](uint32_t first, uint32_t last) {
    StructureSpan span;
    span.kind = static_cast<uint16_t>(StructureKind::Section);
    span.body = PositionRange{first, last};
    return span;
  };
  // 5-4 is reversed, and 0-4294967295 has 2^32 positions, which wraps to 0 in 32 bits. Only 3-9
  // counts, with 7.
  index.push_document(std::vector{section(5, 4), section(0, 4294967295), section(3, 9)});
  EXPECT_EQ(index.min_span_len(0), 7u);
  EXPECT_EQ(index.section_stats(1), (SectionStats{7, 1}));
}

TEST(StructureIndex, HeadingPathStopsAtParentsThatDoNotDescend) {
  std::vector<StructureSpan> spans(2);
  spans[0].label = "a";
  // The parents form a loop. From span 1 the walk goes down to 0, whose parent 1 does not descend,
  // and ends there with both titles.
  spans[0].parent = 1;
  spans[1].label = "b";
  spans[1].parent = 0;
  EXPECT_THAT(structure::heading_path(spans, 1), ElementsAre("a", "b"));
}

}  // namespace
}  // namespace korvel::index
