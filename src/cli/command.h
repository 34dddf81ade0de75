// What the user asked for: one record for each command, filled from the command line. A field's
// name is the option's; every option that is not optional here has a default or is required.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "cli/argument_parser.h"

namespace korvel::cli {

enum class Dialect : uint8_t { Cqp, Lucene };
enum class ScoreMode : uint8_t { Bm25, Bm25Pff };

struct Parse {
  std::string query;
  Dialect dialect;
  bool key_only;
};

struct ConfigShow {
  std::optional<std::string> config;
};

struct Manual {};

// Empty texts and a threshold of 0 leave the value to the settings.
struct Serve {
  std::string data_dir;
  std::optional<std::string> config;
  std::string listen;
  uint64_t seal_threshold;
  std::optional<std::string> bucket;
  std::string cluster;
  std::string instance;
  std::string advertise;
  bool shared_tier;
  std::vector<std::string> roles;
  uint64_t wal_flush_ms;
  std::string otlp_endpoint;
  std::string lease_backend;
};

struct Ingest {
  std::string namespace_name;
  std::string file;
  std::string server;
  uint64_t batch;
  bool flush;
  std::string mutation_id;
};

struct Query {
  std::string namespace_name;
  std::optional<std::string> query;
  std::vector<std::string> terms;
  Dialect dialect;
  uint32_t k;
  ScoreMode score_mode;
  bool ids_only;
  std::vector<float> vector;
  bool sparse;
  std::string fusion;
  bool explain;
  std::string server;
};

struct SchemaSet {
  std::string namespace_name;
  std::string proto;
  std::string server;
};
struct SchemaShow {
  std::string namespace_name;
  std::string server;
};

struct Doctor {
  std::string data_dir;
  std::optional<std::string> bucket;
  std::string cluster;
  std::string instance;
};

struct NamespaceCreate {
  std::string namespace_name;
  std::optional<std::string> commit_mode;
  uint32_t analyzer;
  std::string server;
};
struct NamespaceBranch {
  std::string source;
  std::string name;
  std::string server;
};
struct NamespaceRetention {
  std::string namespace_name;
  uint64_t ttl_ms;
  uint64_t drop_before_ms;
  std::string server;
};

struct StorageScrub {
  std::string bucket;
  std::string cluster;
  std::string instance;
};
struct StorageGc {
  std::string bucket;
  std::string cluster;
  std::string instance;
  std::optional<uint64_t> grace_secs;
};

using ConfigCommand = std::variant<ConfigShow>;
using SchemaCommand = std::variant<SchemaSet, SchemaShow>;
using NamespaceCommand = std::variant<NamespaceCreate, NamespaceBranch, NamespaceRetention>;
using StorageCommand = std::variant<StorageScrub, StorageGc>;

using Command = std::variant<Parse, ConfigCommand, Manual, Serve, Ingest, Query, SchemaCommand,
                             Doctor, NamespaceCommand, StorageCommand>;

// The tree of all commands, from which arguments are parsed and help is written.
CommandSpec command_tree();

// The record of the command that the arguments name, or the text of a usage error. What the tree's
// own parser accepted always has one.
std::expected<Command, std::string> to_command(const ArgumentMatches& matches);

}  // namespace korvel::cli
