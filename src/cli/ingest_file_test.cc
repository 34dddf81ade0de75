/*
 * Runs read_batches on small files and compares the documents, the cuts between batches and the
 * errors. read does the common work: it writes the content to a temporary directory, reads it
 * through a LineReader and records what the sink was given.
 */
#include "cli/ingest_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"

namespace korvel::cli::ingest {
namespace {

struct Reading {
  std::vector<v1::Document> documents;
  std::string batches;  // "number:size" for each, with "!" for a flush
  std::expected<uint64_t, ErrorChain> lines;
};

Reading read(const std::string& content, uint64_t batch_size = 512, bool flush = false) {
  const base::TempDir directory;
  EXPECT_TRUE(base::replace_file(directory.file("docs"), content));
  // The callback never asks to stop, so a reading ends with the file or an error.
  LineReader lines(*base::File::open(directory.file("docs"), O_RDONLY), [] { return true; });
  Reading reading;
  // Copies the documents and leaves the batch filled, so the tests also rely on read_batches
  // clearing it.
  const auto sink = [&](Batch& batch, bool flushes, uint64_t number) -> CommandResult {
    reading.documents.insert(reading.documents.end(), batch.begin(), batch.end());
    reading.batches += fmt::format("{}:{}{} ", number, batch.size(), flushes ? "!" : "");
    return {};
  };
  reading.lines = read_batches(lines, sink, batch_size, flush);
  return reading;
}

TEST(IngestFileTest, TakesTheMembersThatHaveTheRightType) {
  // Members of the wrong type are dropped singly, without losing the rest of the line. An object
  // among the fields comes out with sorted keys, and 1e39, too large for a float, as infinity.
  const std::pair<std::string, std::string> cases[] = {
      {R"( {"doc_id": "a", "text": "b\n", "other": 1} )", R"(doc_id: "a" text: "b\n")"},
      {R"({"doc_id": 42, "text": "b", "fields": [], "vector": {}})", R"(text: "b")"},
      {R"({"vector": [1, "x", 2.5, null, 1e39]})", "vector: 1 vector: 2.5 vector: inf"},
      {R"({"fields": {"n": 3, "s": "x", "z": null, "o": {"b": [1, 2.0], "a": true}}})",
       R"(fields { key: "n" value: "3" } fields { key: "o" value: "{\"a\":true,\"b\":[1,2.0]}" } )"
       R"(fields { key: "s" value: "x" } fields { key: "z" value: "null" })"},
      {R"(["doc_id"])", ""},
      {R"("text")", ""},
  };
  for (const auto& [line, document] : cases) {
    const Reading reading = read(line + "\r\n");
    ASSERT_EQ(reading.documents.size(), 1u) << line;
    EXPECT_EQ(reading.documents[0].ShortDebugString(), document);
  }
}

TEST(IngestFileTest, CutsBatchesAndFlushesOnce) {
  EXPECT_EQ(read("{}\n{}\n{}\n{}\n{}", 2, true).batches, "0:2 1:2 2:1! ");
  // Four documents fill two batches, so the flush needs an empty third one to carry it.
  EXPECT_EQ(read("{}\n{}\n{}\n{}\n", 2, true).batches, "0:2 1:2 2:0! ");
  EXPECT_EQ(read("{}\n{}\n", 0).batches, "0:1 1:1 ");
  EXPECT_EQ(read("{}\n", UINT64_MAX).batches, "0:1 ");
  EXPECT_EQ(read(" \t\n\u2003\n").batches, "");
  EXPECT_EQ(read("", 2, true).batches, "0:0! ");
}

TEST(IngestFileTest, ReadsLinesAcrossBlocks) {
  std::string content;
  // The lengths are the powers of 3 from 1 to 177147, twelve in all; the blank line after each is
  // not counted.
  for (size_t length = 1; length < 500'000; length *= 3)
    content += fmt::format("{{\"text\":\"{}\"}}\n\n", std::string(length, 'x'));
  const Reading reading = read(content);
  EXPECT_EQ(reading.lines.value_or(0), 12u);
  size_t length = 1;
  for (const v1::Document& document : reading.documents)
    EXPECT_EQ(document.text(), std::string(std::exchange(length, length * 3), 'x'));
}

TEST(IngestFileTest, NamesTheBadLineAndDropsItsBatch) {
  const std::string bad_lines[] = {"{}{}",
                                   "{",
                                   "1e999",
                                   "\xEF\xBB\xBF{}",
                                   std::string("{}\0x", 4),
                                   std::string(100'000, '[') + std::string(100'000, ']')};
  for (const std::string& line : bad_lines) {
    const Reading reading = read("{}\n\n{}\n{}\n" + line + "\n{}\n", 2, true);
    ASSERT_FALSE(reading.lines);
    EXPECT_EQ(reading.lines.error().messages().front(), "line 4");
    EXPECT_EQ(reading.batches, "0:2 ");
  }
  // The encoding is checked before the parsing, and its error names no line.
  EXPECT_EQ(read("\"\xFF\"").lines.error().report(), "Error: the file is not valid UTF-8\n");
}

}  // namespace
}  // namespace korvel::cli::ingest
