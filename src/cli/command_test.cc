/*
 * Checks the command tree, the parser and to_command() together by feeding them whole command
 * lines. parse() gives the raw matches or the parser's exit, and record() goes on to the typed
 * record, so tests of accepted input also cover the agreement of ids and types between tree and
 * reader. Refusals are compared by exit status and a part of the message, one help text is
 * compared in full, and the last test calls to_command() on matches made by hand.
 */
#include "cli/command.h"

#include <sstream>

#include <gtest/gtest.h>

namespace korvel::cli {
namespace {

// Parses a command line whose words are separated by blanks.
std::expected<ArgumentMatches, ParserExit> parse(const std::string& line) {
  // Static, so views into the tree stay valid in the returned matches. The words below are gone
  // when parse() returns, so the matches must not point into them.
  static const CommandSpec TREE = command_tree();
  std::istringstream stream(line);
  // Splits at white space, so a line can't express an empty word or one with blanks in it; an
  // empty line gives no words at all.
  const std::vector<std::string> words{std::istream_iterator<std::string>(stream), {}};
  return parse_arguments(TREE, "korva", std::vector<std::string_view>(words.begin(), words.end()));
}

// Record is an alternative of Command: for a command in a group that is the group's variant, which
// the caller opens with a std::get of its own. std::get throws, and so fails the test, when the
// line made another command.
template <typename Record>
Record record(const std::string& line) {
  const auto matches = parse(line);
  EXPECT_TRUE(matches) << line << ": " << matches.error().text;
  const auto command = to_command(*matches);
  EXPECT_TRUE(command) << line << ": " << command.error();
  return std::get<Record>(*command);
}

TEST(Command, ServeLeavesItsValuesToTheSettings) {
  const auto serve = record<Serve>("serve");
  EXPECT_EQ(serve.data_dir + serve.listen + serve.advertise + serve.otlp_endpoint, "");
  EXPECT_EQ(serve.lease_backend, "");
  EXPECT_EQ(serve.seal_threshold, 0u);
  EXPECT_EQ(serve.wal_flush_ms, 1000u);
  EXPECT_EQ(serve.cluster, "korvel");
  EXPECT_EQ(serve.instance, "dev");
  EXPECT_EQ(serve.roles, (std::vector<std::string>{"query", "writer", "indexer"}));
  EXPECT_FALSE(serve.shared_tier);
  EXPECT_FALSE(serve.config);
  EXPECT_FALSE(serve.bucket);
}

TEST(Command, RepeatedOptionsReplaceTheDefaultsAndAddUp) {
  // The first --roles drops the three default roles; the second adds to what the first gave.
  EXPECT_EQ(record<Serve>("serve --roles query,model --roles writer").roles,
            (std::vector<std::string>{"query", "model", "writer"}));
  // The empty piece between two commas is kept as a term. --terms needs the = for -c, while
  // --vector takes -0.5,1 as the next word because of its hyphen_values.
  const auto query = record<Query>(
      "query --namespace docs --terms a,,b --terms=-c --vector -0.5,1 --vector=1e-3,INF");
  EXPECT_EQ(query.terms, (std::vector<std::string>{"a", "", "b", "-c"}));
  EXPECT_EQ(query.vector,
            (std::vector<float>{-0.5F, 1, 0.001F, std::numeric_limits<float>::infinity()}));
  EXPECT_FALSE(query.query);
  EXPECT_EQ(query.k, 10u);
  EXPECT_EQ(query.score_mode, ScoreMode::Bm25Pff);
}

TEST(Command, FillsTheOtherRecords) {
  // Without the lone "--" the query would be taken for an option, as a refusal case below shows.
  const auto parse = record<Parse>("parse --key-only --dialect lucene -- -title");
  EXPECT_EQ(parse.query, "-title");
  EXPECT_EQ(parse.dialect, Dialect::Lucene);
  EXPECT_TRUE(parse.key_only);

  const auto ingest = record<Ingest>("ingest docs.jsonl --namespace docs");
  EXPECT_EQ(ingest.file, "docs.jsonl");
  EXPECT_EQ(ingest.namespace_name, "docs");
  EXPECT_EQ(ingest.batch, 512u);
  EXPECT_EQ(ingest.server, "http://127.0.0.1:50051");
  EXPECT_EQ(ingest.mutation_id, "");
  EXPECT_FALSE(ingest.flush);

  EXPECT_EQ(record<Doctor>("doctor").data_dir, "./korvel-data");
  EXPECT_EQ(std::get<ConfigShow>(record<ConfigCommand>("config show --config a.yaml")).config,
            "a.yaml");
  EXPECT_EQ(std::get<SchemaSet>(record<SchemaCommand>("schema set --namespace a b.proto")).proto,
            "b.proto");
  record<Manual>("manual");

  const auto create =
      std::get<NamespaceCreate>(record<NamespaceCommand>("namespace create --namespace a"));
  EXPECT_FALSE(create.commit_mode);
  EXPECT_EQ(create.analyzer, 0u);
  const auto branch =
      std::get<NamespaceBranch>(record<NamespaceCommand>("namespace branch --source a --name b"));
  EXPECT_EQ(branch.source + branch.name, "ab");
  const auto retention = std::get<NamespaceRetention>(
      record<NamespaceCommand>("namespace retention --namespace a --drop-before-ms 5"));
  EXPECT_EQ(retention.ttl_ms, 0u);
  EXPECT_EQ(retention.drop_before_ms, 5u);

  const auto grace = [](const std::string& line) {
    return std::get<StorageGc>(record<StorageCommand>(line)).grace_secs;
  };
  // An omitted option and a given 0 must stay apart all the way into the record.
  EXPECT_EQ(grace("storage gc --bucket mem:"), std::nullopt);
  EXPECT_EQ(grace("storage gc --bucket mem: --grace-secs 0"), 0u);
}

TEST(Command, RefusesWhatTheTreeDoesNotHave) {
  // Some cases differ from a neighbour in one rule. "--wal-flush-ms -1" lacks a value because -1
  // counts as an option, whereas "=-1" is a value and fails as a number. --vector takes even "--"
  // as its value, which then isn't a float. 4294967296 is one more than a uint32_t holds. And
  // config refuses --version because only the root has a version.
  const struct {
    std::string line;
    std::string message;
  } CASES[] = {
      {"nope", "unrecognized subcommand 'nope'"},
      {"config manual", "unrecognized subcommand 'manual'"},
      {"-- manual", "unrecognized subcommand 'manual'"},
      {"config --version", "unexpected argument '--version'"},
      {"config show --bucket x", "unexpected argument '--bucket'"},
      {"manual now", "unexpected argument 'now'"},
      {"parse", "required arguments are missing:\n  <QUERY>"},
      {"parse -title", "unexpected argument '-title'"},
      {"parse -", "unexpected argument '-'"},
      {"parse a b", "unexpected argument 'b'"},
      {"parse a --dialect Lucene", "possible values are cqp, lucene"},
      {"parse a --key-only=yes", "'--key-only' takes no value"},
      {"parse a --key-only --key-only", "'--key-only' can be given only once"},
      {"parse \xff", "not valid UTF-8"},
      {"serve --wal-flush-ms=-1", "not a whole number"},
      {"serve --wal-flush-ms -1", "a value is required for '--wal-flush-ms <WAL_FLUSH_MS>'"},
      {"serve --seal-threshold many", "not a whole number"},
      {"serve --listen", "a value is required for '--listen <LISTEN>'"},
      {"serve --listen a --listen b", "'--listen <LISTEN>' can be given only once"},
      {"query --k 5", "required arguments are missing:\n  --namespace <NAMESPACE>"},
      {"query --namespace a -k 5", "unexpected argument '-k'"},
      {"query --namespace a --k 4294967296", "not a whole number from 0 to 4294967295"},
      {"query --namespace a --terms -x", "write '--terms=-x'"},
      {"query --namespace a --vector 1,x", "invalid value 'x' for '--vector <VECTOR>'"},
      {"query --namespace a --vector --", "invalid value '--' for '--vector <VECTOR>'"},
      {"query --namespace a --score-mode BM25", "possible values are bm25, bm25pff"},
      {"schema set --namespace a", "required arguments are missing:\n  <PROTO>"},
      {"storage gc", "required arguments are missing:\n  --bucket <BUCKET>"},
      {"help nope", "unrecognized subcommand 'nope'"},
  };
  for (const auto& test : CASES) {
    const auto matches = parse(test.line);
    // Has to end the test on a match, since the next lines read error(), which is there only after
    // a refusal.
    ASSERT_FALSE(matches) << test.line;
    EXPECT_EQ(matches.error().status, 2) << test.line;
    EXPECT_NE(matches.error().text.find(test.message), std::string::npos)
        << test.line << ": " << matches.error().text;
  }
}

TEST(Command, ShowsHelpWhereASubcommandIsMissing) {
  for (const std::string group : {"", "config", "schema", "namespace", "storage"}) {
    // The text is the same both times, but a missing subcommand is a usage error with status 2 and
    // help that was asked for is a success.
    const ParserExit missing = parse(group).error();
    const ParserExit asked = parse(group + " --help").error();
    EXPECT_EQ(missing.status, 2) << group;
    EXPECT_EQ(asked.status, 0) << group;
    EXPECT_EQ(missing.text, asked.text) << group;
    EXPECT_EQ(parse("help " + group).error().text, asked.text) << group;
  }
  EXPECT_EQ(parse("help config show").error().text, parse("config show -h").error().text);
  EXPECT_EQ(parse("config help show").error().text, parse("config show -h").error().text);
}

TEST(Command, HelpListsArgumentsWithTheirDefaults) {
  // Compared in full, so a change to the parse command's texts in the tree has to be made here
  // too. The about text has no line break in the tree; the one after "digest of" is made when the
  // help is written.
  EXPECT_EQ(
      parse("parse --help").error().text,
      R"(Parse a query in either grammar and print the canonical AST and its cache key (the blake3 digest of
the SCAN-1 encoding)

Usage: korva parse [OPTIONS] <QUERY>

Arguments:
  <QUERY>
          The query string

Options:
  --dialect <DIALECT>
          Which grammar to parse with
          [default: cqp]
          [possible values: cqp, lucene]
  --key-only
          Print only the cache key (hex), one line
  -h, --help
          Print help
)");
}

// The tree's own parser never lets these through; a tree and a record that drifted apart would.
TEST(Command, NamesWhatARecordLacks) {
  EXPECT_EQ(to_command({}).error(), "a subcommand is required but one was not provided");
  EXPECT_EQ(to_command({.commands = {"config"}, .values = {}}).error(),
            "a subcommand is required but one was not provided");
  EXPECT_EQ(to_command({.commands = {"config", "hide"}, .values = {}}).error(),
            "the subcommand 'hide' wasn't recognized");
  // dialect and key_only are missing as well; the first one read is named.
  EXPECT_EQ(to_command({.commands = {"parse"}, .values = {}}).error(),
            "the following required argument was not provided: query");
}

}  // namespace
}  // namespace korvel::cli
