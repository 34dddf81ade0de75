/*
 * Turns the reader's walk over a document into one line of text, so that a test can compare tags,
 * parents, text and outcome at once. One test checks exact outlines of sound and broken documents;
 * the other cuts, nests and garbles a sound one.
 */
#include "objstore/xml_reader.h"

#include <random>

#include <gtest/gtest.h>

namespace korvel::objstore {
namespace {

// Every tag in order, then how the document ended.
std::string outline(std::string_view document) {
  std::string out;
  XmlReader xml(document);
  while (xml.next()) {
    // An element matches one pair of name and parent at most; one that matches none leaves no
    // trace. "<a/>" gives "<a " with an empty parent, then "a>[] ".
    for (const char* name : {"a", "b", "c"}) {
      for (const char* parent : {"", "a", "b"}) {
        if (xml.at_start_of(parent, name)) out += std::string(parent) + "<" + name + " ";
        if (xml.at_end_of(parent, name)) out += std::string(name) + ">[" + xml.text() + "] ";
      }
    }
  }
  return out + (xml.is_complete() ? "end" : "damaged");
}

TEST(XmlReader, WalksDocuments) {
  const struct {
    const char* document;
    const char* expected;
  } cases[] = {
      {"<a/>", "<a a>[] end"},
      {"\xEF\xBB\xBF<?xml version=\"1.0\"?>\n<!-- <a> -->\n<a xmlns=\"u\"> <b>x</b>\n<x:c "
       "y='1'/></a>\n",
       "<a a<b b>[x] a<c c>[] a>[] end"},
      {"<a>&lt;b&gt; &amp;amp; &quot;&apos;&#65;&#x1;&#xe9;<![CDATA[<&amp;]]>!<!-- - --></a >",
       "<a a>[<b> &amp; \"'A\x01é<&amp;!] end"},
      {"", "damaged"},
      {" \n", "damaged"},
      {"text", "damaged"},
      {"<a>", "<a damaged"},
      {"<a></b>", "<a damaged"},
      {"<a/><a/>", "<a a>[] damaged"},
      {"<a/>text", "<a a>[] damaged"},
      {"<a/>&amp;", "<a a>[] damaged"},
      {"</a>", "damaged"},
      {"<a>&unknown;</a>", "<a damaged"},
      {"<a>&#x;</a>", "<a damaged"},
      {"<a>&#99999999999;</a>", "<a damaged"},
      {"<!DOCTYPE a [<!ENTITY e \"x\">]><a>&e;</a>", "damaged"},
  };
  for (const auto& [document, expected] : cases) EXPECT_EQ(outline(document), expected) << document;
}

TEST(XmlReader, SurvivesDamage) {
  const std::string sound =
      "<?xml version=\"1.0\"?><a><b>one &amp; &#x41;</b><!-- c --><b><c/><![CDATA[d]]></b></a>";
  ASSERT_TRUE(outline(sound).ends_with("end"));
  // Every cut loses at least the last ">", so the outermost element is never closed.
  for (size_t length = 0; length < sound.size(); ++length)
    EXPECT_TRUE(outline(std::string(sound.data(), length)).ends_with("damaged")) << length;

  std::string deep;
  // Depth is bounded, so the reader gives up at the 33rd tag instead of growing its stack with the
  // input.
  for (int i = 0; i < 100'000; ++i) deep += "<a>";
  EXPECT_TRUE(outline(deep).ends_with("damaged"));

  // The fixed seed repeats the same damage in every run.
  std::minstd_rand random(1);
  for (int round = 0; round < 2000; ++round) {
    std::string damaged = sound;
    for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
    outline(damaged);  // any answer will do, as long as there is one
  }
}

}  // namespace
}  // namespace korvel::objstore
