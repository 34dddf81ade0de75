// The commands of a first session with a node, on the files in examples/, and how they fail.

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "node.h"

namespace korvel::tests {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

const std::string EXAMPLES = KORVEL_SOURCE_DIR "/examples/";

// Tests repeat exactly this query, since a cached answer needs the same one.
const std::vector<std::string> PUMP_QUERY = {"query", "--namespace", "docs", R"([word="pump"])"};
constexpr std::string_view PUMP_HITS =
    " 1. 0.5792  d2\n"
    "      0.5792  A blue pump stands beside an old pump\n"
    " 2. 0.4938  d1\n"
    "      0.4938  The red pump leaks oil\n";
const std::string PUMP_RECEIPT =
    "segments: 1 searched, 0 bloom-skipped, 0 dropped of 1; candidates 2";

// What a command that must succeed prints.
std::string printed(const Node& node, std::vector<std::string> arguments) {
  const Outcome outcome = node.run(std::move(arguments));
  EXPECT_EQ(outcome.status, 0) << outcome.err;
  return outcome.out;
}

// walk() calls this after the ingest and again when the tail is empty: sealing may change neither
// order, scores nor receipt.
void expect_hits(const Node& node) {
  const Outcome pumps = node.run(PUMP_QUERY);
  EXPECT_EQ(pumps.out, PUMP_HITS);
  // Only the beginning is compared, because a repeated query adds "; cached".
  EXPECT_THAT(pumps.err, StartsWith(PUMP_RECEIPT));
  // With two words the order turns round. d1 has both, and red adds 1.0304 to its 0.4938 for pump,
  // which makes 1.5242; d2 has no red and stays at 0.5792.
  EXPECT_THAT(printed(node, {"query", "--namespace", "docs", "--dialect", "lucene", "red pump"}),
              testing::AllOf(StartsWith(" 1. 1.5242  d1\n"), HasSubstr(" 2. 0.5792  d2\n")));
}

// Goes through the session once, calling between_commands at four points: after the creation, the
// schema, the ingest and the seal. What the node prints must not depend on what happens there.
void walk(Node& node, base::FunctionRef<void()> between_commands) {
  EXPECT_EQ(printed(node, {"namespace", "create", "--namespace", "docs"}), "created docs\n");
  between_commands();
  EXPECT_EQ(printed(node, {"schema", "show", "--namespace", "docs"}), "no schema declared\n");
  const std::string set =
      printed(node, {"schema", "set", "--namespace", "docs", EXAMPLES + "doc.proto"});
  ASSERT_THAT(set, StartsWith("schema set: digest "));
  // The line break stays on the digest, hence 64 + 1 characters, and the last comparison below
  // needs it.
  const std::string digest_line = set.substr(set.rfind(' ') + 1);
  EXPECT_EQ(digest_line.size(), 64u + 1);
  between_commands();
  EXPECT_EQ(printed(node, {"ingest", "--namespace", "docs", EXAMPLES + "docs.jsonl"}),
            "ingested 3 documents from 3 lines (0 deduplicated, 0 segments sealed)\n");
  between_commands();
  expect_hits(node);

  // The ingest reported no sealed segments; the seal comes later, in the background.
  ASSERT_TRUE(eventually([&] { return node.gauge("tail_docs") == 0; }));
  between_commands();
  expect_hits(node);
  EXPECT_EQ(printed(node, {"schema", "show", "--namespace", "docs"}),
            "schema digest: " + digest_line);
}

std::string numbered_lines(int count) {
  std::string lines;
  // Doubled braces print as single ones: the first line is {"doc_id": "d0"}.
  for (int i = 0; i < count; ++i) lines += fmt::format("{{\"doc_id\": \"d{}\"}}\n", i);
  return lines;
}

TEST(WalkTest, LeadsFromAnEmptyDirectoryToRankedHits) {
  Node node;
  walk(node, [] {});
  EXPECT_THAT(node.err(), StartsWith(fmt::format("korvel serving on {} (data: {})\n"
                                                 "async sealer: 2 worker(s), queue depth 1\n"
                                                 "seal sweep: every 2000 ms\n",
                                                 node.address(), node.data_dir())));
  EXPECT_EQ(node.counter("documents_written_total"), 3u);
  EXPECT_EQ(node.counter("seals_total"), 1u);
  // The walk ended its hits check with this query on the same sealed segment, so the answer is in
  // the cache by now.
  EXPECT_EQ(node.run(PUMP_QUERY).err, PUMP_RECEIPT + "; cached\n");

  const Outcome ids = node.run({"query", "--namespace", "docs", "--terms", "red,pump", "--ids-only",
                                "--score-mode", "bm25"});
  EXPECT_THAT(ids.out, testing::AllOf(HasSubstr("\td1\n0.579"), testing::EndsWith("\td2\n")));
  // The order and the count go to the error stream, which leaves nothing but pairs in the output.
  EXPECT_EQ(ids.err, "order: Ok(ScoreDesc)\nstreamed 2 of 2 pairs\n");
  // The limit lies in the year 5138, so everything written so far is older and the only bucket
  // goes. The query after it succeeds and prints nothing.
  EXPECT_EQ(printed(node, {"namespace", "retention", "--namespace", "docs", "--drop-before-ms",
                           "99999999999999"}),
            "retention set; buckets_dropped=1\n");
  EXPECT_EQ(printed(node, PUMP_QUERY), "");
}

TEST(WalkTest, IsTheSameWithAKillBetweenAnyTwoCommands) {
  Node node;
  walk(node, [&] { node.restart(); });
}

TEST(WalkTest, ABadLineLeavesTheBatchesBeforeIt) {
  const Node node;
  const base::TempDir directory;
  const std::string file = directory.file("docs.jsonl");
  const std::vector<std::string> ingest = {"ingest", "--namespace",   "docs",
                                           file,     "--mutation-id", "run"};
  ASSERT_TRUE(base::replace_file(file, numbered_lines(699) + "{oops}\n{}\n"));
  const Outcome failed = node.run(ingest);
  EXPECT_EQ(failed.status, 1);
  EXPECT_EQ(failed.out, "");
  EXPECT_THAT(failed.err, StartsWith("Error: line 700\n\nCaused by:\n    parse error"));
  EXPECT_EQ(must(node.client().namespace_stats("docs")).info().documents(), 512u);

  ASSERT_TRUE(base::replace_file(file, numbered_lines(700)));
  // With the same mutation id the first batch is recognized: 512 documents are deduplicated and
  // 188 are new, so the export holds each of the 700 once.
  EXPECT_THAT(printed(node, ingest),
              StartsWith("ingested 700 documents from 700 lines (512 deduplicated, "));
  EXPECT_EQ(must(node.client().export_documents("docs")).size(), 700u);
}

TEST(WalkTest, ARefusalEndsAnIngestWhosePipeIsSilent) {
  const Node node;
  const base::TempDir directory;
  const std::string path = directory.file("pipe");
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  // Opened for both reading and writing, the pipe doesn't wait for a reader here, and it keeps a
  // writer for as long as the test holds it. The command therefore never sees the end of its
  // input, and only the refusal can stop it.
  const auto pipe = base::File::open(path, O_RDWR);
  ASSERT_TRUE(pipe && pipe->write("{\"text\": \"no id\"}\n"));
  // A batch of one sends the first line without waiting for a second.
  const Outcome refused = node.run({"ingest", "--namespace", "docs", "--batch", "1", path});
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.err, HasSubstr("empty doc_id"));
}

TEST(WalkTest, CommandsSayWhyTheyFail) {
  const Node node;
  // The cases share a node and their order matters. Nothing creates docs beforehand, so the third
  // finds it only because a command before it made it, though that command failed. The node has no
  // bucket, which is why s3 mode and branches are refused.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"ingest", "--namespace", "docs", "/none"}, "Error: opening /none\n\nCaused by:\n"},
      {{"schema", "set", "--namespace", "docs", "/none"}, "Error: reading /none\n\nCaused by:\n"},
      {{"namespace", "create", "--namespace", "docs"}, "namespace docs already exists"},
      {{"namespace", "create", "--namespace", "a", "--analyzer", "7"}, "analyzer_version 7"},
      {{"namespace", "create", "--namespace", "a", "--commit-mode", "s3"}, "commit mode s3 req"},
      {{"namespace", "create", "--namespace", "a", "--commit-mode", "MEMORY"},
       "Error: unknown commit mode MEMORY (memory|s3)\n"},
      {{"namespace", "branch", "--source", "docs", "--name", "b"}, "requires an object store"},
      {{"query", "--namespace", "none", "--terms", "a"}, "namespace none not found"},
      {{"query", "--namespace", "none", "--terms", "a", "--ids-only"}, "namespace none not found"},
  };
  for (const auto& [arguments, text] : cases) {
    const Outcome outcome = node.run(arguments);
    EXPECT_EQ(outcome.status, 1) << text;
    EXPECT_EQ(outcome.out, "");
    EXPECT_THAT(outcome.err, HasSubstr(text));
  }
}

}  // namespace
}  // namespace korvel::tests
