/*
 * Builds the tree of command specs that the parser reads and the help is written from. One
 * function makes one top-level command, small helpers make options that several commands share,
 * and command_tree() joins the commands under the root. The ids are the contract with command.cc:
 * one that text(), u64() or flag() doesn't find ends as a usage error at run time, and one that
 * optional() or list() doesn't find looks like an argument not given. The specs hold views, so a
 * string put into them must outlive the tree, as literals do.
 */
#include <string_view>
#include <vector>

#include "base/version.h"
#include "cli/command.h"

namespace korvel::cli {
namespace {

using enum ValueType;

// Shared by the options made in server_option(). It is a loopback address, so a server on another
// machine has to be named with --server.
constexpr std::string_view DEFAULT_SERVER = "http://127.0.0.1:50051";

// Designated initializers must follow the order of the fields in ArgumentSpec. What is left out
// keeps its value from there, so this option is Text, not required and given at most once.
ArgumentSpec server_option(std::string_view help = {}) {
  return {.id = "server", .defaults = {DEFAULT_SERVER}, .help = help};
}

// Together with the instance this forms the root that open_bucket_store() pairs with the store.
// Sharing the default keeps serve, doctor and storage on the same root when the option is left
// out.
ArgumentSpec cluster_option(std::string_view help = {}) {
  return {.id = "cluster", .defaults = {"korvel"}, .help = help};
}

// A value given to one command isn't known to the next: after serve --instance a, a plain storage
// gc gets "dev".
ArgumentSpec instance_option(std::string_view help = {}) {
  return {.id = "instance", .defaults = {"dev"}, .help = help};
}

// The parser refuses words outside the list, and case counts: "Lucene" is an error.
// ArgumentReader::dialect() compares only with "lucene", so a third word added here alone would be
// accepted and then run as Cqp.
ArgumentSpec dialect_option(std::string_view help = {}) {
  return {
      .id = "dialect", .type = Word, .defaults = {"cqp"}, .words = {"cqp", "lucene"}, .help = help};
}

ArgumentSpec namespace_option(std::string_view help = {}) {
  return {.id = "namespace", .required = true, .help = help};
}

// The query is the only positional word, so a second one is refused, and one that starts with a
// hyphen needs "--" before it, as in parse -- -title. The flag needs no default, since the parser
// enters false when it is absent.
CommandSpec parse_command() {
  return {
      .name = "parse",
      .about =
          "Parse a query in either grammar and print the canonical AST and its cache key (the "
          "blake3 digest of the SCAN-1 encoding)",
      .arguments =
          {
              {.id = "query", .positional = true, .required = true, .help = "The query string"},
              dialect_option("Which grammar to parse with"),
              {.id = "key_only", .type = Flag, .help = "Print only the cache key (hex), one line"},
          },
  };
}

// A group has no arguments of its own, so --config belongs to show. It has no default, and leaving
// it out reaches the record as an empty optional.
CommandSpec config_command() {
  return {
      .name = "config",
      .about = "Configuration commands",
      .subcommands = {{
          .name = "show",
          .about = "Print every setting with its resolved value and provenance",
          .arguments = {{.id = "config",
                         .type = Path,
                         .help = "Optional YAML config file, highest-precedence file layer"}},
      }},
  };
}

// With no arguments in the spec, a further word is refused, as in "manual now".
CommandSpec manual_command() {
  return {.name = "manual", .about = "Print the full settings manual generated from the catalog"};
}

// Options left to the settings come in two forms. data_dir, listen and others default to "" and
// seal_threshold to 0, since the reader demands an entry for them; without these defaults a plain
// serve would fail for a missing argument. config and bucket have no default and become empty
// optionals. With the first form an explicit --seal-threshold 0 can't be told from an omitted one.
CommandSpec serve_command() {
  // wal_flush_ms differs: its 1000 enters the record as a real value. roles and lease_backend are
  // plain Text, so the parser doesn't check their words, and --roles query,model passes as query
  // and model. Giving --roles replaces the default list, so --roles writer leaves that role alone.
  return {
      .name = "serve",
      .about = "Serve gRPC",
      .arguments =
          {
              {.id = "data_dir",
               .type = Path,
               .defaults = {""},
               .help = "Directory holding the engine's data. Empty (the default) takes "
                       "`server.data_dir` from the config plane; any other value overrides it, "
                       "keeping the documented precedence (catalog < file < env < flag). It used "
                       "to default to `./korvel-data` and win unconditionally, which made the "
                       "catalog entry a dead letter (the QX-071 defect class)"},
              {.id = "config",
               .type = Path,
               .help = "Optional YAML config file (catalog settings; see "
                       "config/korvel.example.yaml). Precedence: catalog defaults < this file < "
                       "KORVEL_* env < explicit serve flags"},
              {.id = "listen",
               .defaults = {""},
               .help = "Address to bind. Empty (the default) takes `server.listen_addr` from the "
                       "config plane; see `--data-dir` for why the flag no longer carries the "
                       "value itself"},
              {.id = "seal_threshold",
               .type = U64,
               .defaults = {"0"},
               .help = "Documents the tail holds before a seal triggers. 0 (the default) takes "
                       "`write.seal_threshold` from the config plane; any other value overrides "
                       "it, keeping the documented precedence (catalog < file < env < flag). The "
                       "flag used to default to 256 and win unconditionally, which made the "
                       "catalog entry unreachable"},
              {.id = "bucket",
               .help = "Object-store bucket URL: `mem:`, `file:///abs/path`, or `s3://bucket` (s3 "
                       "build feature). Omitted = M1 local-only mode. With a bucket, the bucket IS "
                       "the database (QX-001..004): the manifest root and WAL live there and local "
                       "disk is cache"},
              cluster_option("Cluster component of the object key layout"),
              instance_option("Instance component of the object key layout (a wipe of one instance "
                              "is a wipe)"),
              {.id = "advertise",
               .defaults = {""},
               .help = "This node's advertised address: what PEERS dial for internal RPCs and what "
                       "write leases record. REQUIRED with a bucket unless --listen is a concrete "
                       "non-loopback address (D-151: an unspecified advertise makes every peer "
                       "dial itself)"},
              {.id = "shared_tier",
               .type = Flag,
               .help = "Serve sealed parts from the bucket's SHARED tier by attach-by-reference "
                       "(peladb A2, QX-061): a blank node mounts a namespace's sealed bytes with "
                       "zero copies instead of downloading and rebuilding bundles. Requires a "
                       "file:// or s3:// bucket"},
              {.id = "roles",
               .defaults = {"query", "writer", "indexer"},
               .repeatable = true,
               .help = "Roles this node runs (QX-012): query,writer,indexer — default all. A "
                       "non-query node refuses client queries (typed, naming the query nodes); a "
                       "non-writer never claims leases; a non-indexer never claims merge/GC jobs. "
                       "ExecuteWork is internal and always served"},
              {.id = "wal_flush_ms",
               .type = U64,
               .defaults = {"1000"},
               .help = "memory-mode WAL group-flush interval, milliseconds (the loss window's "
                       "upper bound — QX-001)"},
              {.id = "otlp_endpoint",
               .defaults = {""},
               .help = "OTLP gRPC endpoint for trace export (QX-029), e.g. http://127.0.0.1:4317. "
                       "Empty = telemetry off, zero overhead"},
              {.id = "lease_backend",
               .defaults = {""},
               .help = "Which backend takes the per-namespace writer lease (QX-067): `s3-cas` "
                       "(default — conditional writes on the bucket) or `k8s-lease` "
                       "(coordination.k8s.io/v1 Leases, for a Kubernetes deployment on a store "
                       "whose contended CAS cannot be trusted). Empty = the catalog's "
                       "coordination.lease_backend, itself overridable by KORVEL_LEASE_BACKEND. "
                       "Never inferred from the environment, and never falls back between "
                       "backends"},
          },
  };
}

// The type Path lets a file name through that isn't UTF-8, which Text would refuse. An omitted
// mutation_id reaches the record as an empty text, not as an empty optional.
CommandSpec ingest_command() {
  return {
      .name = "ingest",
      .about =
          "Stream a JSONL file into a running server (one document per line: "
          "{\"doc_id\": \"...\", \"text\": \"...\", \"fields\": {...}})",
      .arguments =
          {
              namespace_option("Target namespace (created if absent)"),
              {.id = "file",
               .type = Path,
               .positional = true,
               .required = true,
               .help = "The JSONL file. Read lazily — never loaded whole"},
              server_option("Server address"),
              {.id = "batch",
               .type = U64,
               .defaults = {"512"},
               .help = "Documents per WriteStream message"},
              {.id = "flush", .type = Flag, .help = "Seal after the final batch"},
              {.id = "mutation_id",
               .defaults = {""},
               .help = "Idempotency token: batch N is sent as `<token>.N`, so re-running the same "
                       "file with the same token deduplicates instead of duplicating"},
          },
  };
}

// The query, terms and vector can each be left out, and the parser doesn't demand that one of them
// is there. For score_mode, ArgumentReader::score_mode() compares only with "bm25", so a new word
// needs a branch there. fusion is plain Text, and the three modes in its help aren't checked here.
CommandSpec query_command() {
  // An embedding may begin with a minus sign, so vector has hyphen_values: --vector -0.5,1 gives
  // -0.5 and 1. In return it takes whatever word follows, even --explain, which then fails as a
  // number. terms lacks it, so a term such as -x must be attached, as in --terms=-x.
  return {
      .name = "query",
      .about = "Query a running server",
      .arguments =
          {
              namespace_option("Target namespace"),
              {.id = "query",
               .positional = true,
               .help = "The query: a DSL expression, or bag-of-words with --terms"},
              {.id = "terms",
               .repeatable = true,
               .help = "Bag-of-words terms instead of a DSL expression"},
              dialect_option(),
              {.id = "k", .type = U32, .defaults = {"10"}},
              {.id = "score_mode",
               .type = Word,
               .defaults = {"bm25pff"},
               .words = {"bm25", "bm25pff"}},
              {.id = "ids_only",
               .type = Flag,
               .help = "Stream (doc_id, score) pairs only — the cheap bulk path (QX-021)"},
              {.id = "vector",
               .type = F32,
               .repeatable = true,
               .hyphen_values = true,
               .help = "Query embedding, comma-separated floats (the dense channel, QX-057). Fused "
                       "with lexical terms when both are given"},
              {.id = "sparse", .type = Flag, .help = "Score on the learned-impact lane (QX-018)"},
              {.id = "fusion",
               .defaults = {"rrf"},
               .help = "Fusion mode for hybrid queries: rrf | dbsf | convex"},
              {.id = "explain",
               .type = Flag,
               .help = "Attach the explain surface: per-segment outcomes/timings, phase timings, "
                       "cache counters (QX-029)"},
              server_option("Server address"),
          },
  };
}

// Both subcommands list namespace and server themselves, because a group can't hold arguments for
// them.
CommandSpec schema_command() {
  return {
      .name = "schema",
      .about = "Manage per-namespace document schemas",
      .subcommands =
          {
              {
                  .name = "set",
                  .about = "Compile and declare a .proto schema on an empty namespace",
                  .arguments = {namespace_option(),
                                {.id = "proto",
                                 .type = Path,
                                 .positional = true,
                                 .required = true,
                                 .help = "Path to the .proto source"},
                                server_option()},
              },
              {
                  .name = "show",
                  .about = "Show the declared schema's digest",
                  .arguments = {namespace_option(), server_option()},
              },
          },
  };
}

// data_dir defaults to a real directory here, whereas serve defaults to an empty text and leaves
// the choice to the settings. A missing bucket is allowed and becomes an empty optional.
CommandSpec doctor_command() {
  return {
      .name = "doctor",
      .about =
          "Environment and deployment self-checks: bucket capability probe, data-dir "
          "writability, held leases. Exit 0 = everything supported",
      .arguments =
          {
              {.id = "data_dir",
               .type = Path,
               .defaults = {"./korvel-data"},
               .help = "Directory holding the engine's data"},
              {.id = "bucket",
               .help = "Object-store bucket URL to probe (mem:, file:///path, s3://...)"},
              cluster_option(),
              instance_option(),
          },
  };
}

// commit_mode has no default, so the record can tell that none was given; being Text, it isn't
// checked against the two words in its help. analyzer, ttl_ms and drop_before_ms default to 0, so
// an omitted one looks like an explicit 0: retention with --drop-before-ms 5 alone carries a
// ttl_ms of 0.
CommandSpec namespace_command() {
  return {
      .name = "namespace",
      .about = "Namespace lifecycle: create, branch, retention",
      .subcommands =
          {
              {
                  .name = "create",
                  .about = "Create a namespace (optionally pinning its commit mode — QX-001)",
                  .arguments =
                      {
                          namespace_option(),
                          {.id = "commit_mode",
                           .help = "\"memory\" (default) or \"s3\" (zero loss; requires a bucket)"},
                          {.id = "analyzer",
                           .type = U32,
                           .defaults = {"0"},
                           .help = "Analyzer version (QX-042): 2 = classic (default), 3 = classic "
                                   "+ English stemming. Fixed for the namespace's life"},
                          server_option(),
                      },
              },
              {
                  .name = "branch",
                  .about = "Constant-time copy-on-write branch (QX-034)",
                  .arguments = {{.id = "source", .required = true},
                                {.id = "name", .required = true},
                                server_option()},
              },
              {
                  .name = "retention",
                  .about = "Set the TTL and/or drop everything before a wall-clock ms (QX-033)",
                  .arguments = {namespace_option(),
                                {.id = "ttl_ms", .type = U64, .defaults = {"0"}},
                                {.id = "drop_before_ms", .type = U64, .defaults = {"0"}},
                                server_option()},
              },
          },
  };
}

// grace_secs must stay without a default. Its absence then differs from an explicit 0, which by
// the help text allows deletion after two sweeps; a default of 0 would ask for that on a plain gc.
// The 86400 is only part of the help and isn't supplied by the tree.
CommandSpec storage_command() {
  // Required, whereas serve and doctor can run without a bucket. Both subcommands get a copy.
  const ArgumentSpec bucket = {.id = "bucket", .required = true};
  return {
      .name = "storage",
      .about = "Bucket maintenance: reachability scrub and garbage collection",
      .subcommands =
          {
              {
                  .name = "scrub",
                  .about = "Read-only reachability walk: report unreachable bytes, delete nothing",
                  .arguments = {bucket, cluster_option(), instance_option()},
              },
              {
                  .name = "gc",
                  .about = "Four-phase GC (QX-027): mark, quarantine, grace, revalidate+delete",
                  .arguments = {bucket,
                                cluster_option(),
                                instance_option(),
                                {.id = "grace_secs",
                                 .type = U64,
                                 .help = "Override the grace window in seconds (default 86400). 0 "
                                         "deletes anything unreachable in two consecutive "
                                         "sweeps"}},
              },
          },
  };
}

}  // namespace

// A new command needs more than its place here: a record in command.h, a branch in read_command()
// and an overload of run(). A group also needs its name in has_subcommands(). Without the branch
// its command line would parse and then fail as not recognized.
CommandSpec command_tree() {
  // Only the root has a version, so config --version is refused. Usage lines show the program name
  // handed to the parser, not the name given here.
  return {
      .name = "korvel",
      .about = "korvel — CAS-native search engine",
      .subcommands = {parse_command(), config_command(), manual_command(), serve_command(),
                      ingest_command(), query_command(), schema_command(), doctor_command(),
                      namespace_command(), storage_command()},
      .version = base::VERSION,
  };
}

}  // namespace korvel::cli
