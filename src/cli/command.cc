/*
 * Turns the parser's matches into one typed command record. to_command() first makes sure that the
 * command path is complete, then read_command() picks the record by name and fills it through an
 * ArgumentReader. A missing argument doesn't stop the filling: the reader notes it and hands out
 * an empty value, so missing() has to be asked after the record is built and before it is used.
 * The ids and names written here must agree with those in command_tree.cc, as nothing ties them
 * together at compile time.
 */
#include "cli/command.h"

#include <string_view>

#include <fmt/format.h>

namespace korvel::cli {
namespace {

// Takes typed values out of the matches. The first argument that should be there and isn't is kept;
// the record being filled is then thrown away.
class ArgumentReader {
 public:
  explicit ArgumentReader(const ArgumentMatches& matches) : matches_(matches) {}

  bool flag(std::string_view id) { return required<bool>(id); }
  std::string text(std::string_view id) { return required<std::string>(id); }
  uint64_t u64(std::string_view id) { return required<uint64_t>(id); }
  // The matches hold whole numbers as uint64_t only, so the parser must have checked the range:
  // 4294967296 would become 0 here.
  uint32_t u32(std::string_view id) { return static_cast<uint32_t>(required<uint64_t>(id)); }

  // Any text but "lucene" gives Cqp, also the empty one of a missing argument. A new word in the
  // tree needs a branch here, or it is read as Cqp.
  Dialect dialect(std::string_view id) {
    return text(id) == "lucene" ? Dialect::Lucene : Dialect::Cqp;
  }
  ScoreMode score_mode(std::string_view id) {
    return text(id) == "bm25" ? ScoreMode::Bm25 : ScoreMode::Bm25Pff;
  }

  // An absent argument gives an empty list and isn't noted as missing. Value must be the type that
  // the parser stored for this argument, since std::get throws on another one.
  template <typename Value>
  std::vector<Value> list(std::string_view id) const {
    std::vector<Value> values;
    if (const auto found = matches_.values.find(id); found != matches_.values.end())
      for (const ArgumentValue& value : found->second) values.push_back(std::get<Value>(value));
    return values;
  }

  // Reads the first value only, and relies on an entry never being an empty list.
  template <typename Value>
  std::optional<Value> optional(std::string_view id) const {
    const auto found = matches_.values.find(id);
    if (found == matches_.values.end()) return std::nullopt;
    return std::get<Value>(found->second.front());
  }

  const std::optional<std::string>& missing() const { return missing_; }

 private:
  template <typename Value>
  Value required(std::string_view id) {
    if (auto value = optional<Value>(id)) return *std::move(value);
    // Later gaps don't replace the first. Braced initializers run from left to right, so the one
    // kept is the one that stands earliest in the record.
    if (!missing_) missing_ = id;
    return {};
  }

  // Not a copy: the matches must outlive the reader.
  const ArgumentMatches& matches_;
  std::optional<std::string> missing_;
};

Serve read_serve(ArgumentReader& read) {
  return {
      .data_dir = read.text("data_dir"),
      .config = read.optional<std::string>("config"),
      .listen = read.text("listen"),
      .seal_threshold = read.u64("seal_threshold"),
      .bucket = read.optional<std::string>("bucket"),
      .cluster = read.text("cluster"),
      .instance = read.text("instance"),
      .advertise = read.text("advertise"),
      .shared_tier = read.flag("shared_tier"),
      .roles = read.list<std::string>("roles"),
      .wal_flush_ms = read.u64("wal_flush_ms"),
      .otlp_endpoint = read.text("otlp_endpoint"),
      .lease_backend = read.text("lease_backend"),
  };
}

Query read_query(ArgumentReader& read) {
  return {
      .namespace_name = read.text("namespace"),
      .query = read.optional<std::string>("query"),
      .terms = read.list<std::string>("terms"),
      .dialect = read.dialect("dialect"),
      .k = read.u32("k"),
      .score_mode = read.score_mode("score_mode"),
      .ids_only = read.flag("ids_only"),
      .vector = read.list<float>("vector"),
      .sparse = read.flag("sparse"),
      .fusion = read.text("fusion"),
      .explain = read.flag("explain"),
      .server = read.text("server"),
  };
}

// Nothing when no command has this name. `subcommand` is empty for commands without any.
std::optional<Command> read_command(ArgumentReader& read, std::string_view name,
                                    std::string_view subcommand) {
  // The braces fill fields by position, so the order must be that of the struct in command.h; two
  // swapped texts would still compile.
  if (name == "parse")
    return Parse{read.text("query"), read.dialect("dialect"), read.flag("key_only")};
  if (name == "manual") return Manual{};
  if (name == "serve") return read_serve(read);
  if (name == "ingest")
    return Ingest{read.text("namespace"), read.text("file"),  read.text("server"),
                  read.u64("batch"),      read.flag("flush"), read.text("mutation_id")};
  if (name == "query") return read_query(read);
  if (name == "doctor")
    return Doctor{read.text("data_dir"), read.optional<std::string>("bucket"), read.text("cluster"),
                  read.text("instance")};

  // Command has one alternative for a whole group, so the record goes into the group's variant
  // first.
  if (name == "config" && subcommand == "show")
    return ConfigCommand(ConfigShow{read.optional<std::string>("config")});
  if (name == "schema" && subcommand == "set")
    return SchemaCommand(
        SchemaSet{read.text("namespace"), read.text("proto"), read.text("server")});
  if (name == "schema" && subcommand == "show")
    return SchemaCommand(SchemaShow{read.text("namespace"), read.text("server")});
  if (name == "namespace" && subcommand == "create")
    return NamespaceCommand(NamespaceCreate{read.text("namespace"),
                                            read.optional<std::string>("commit_mode"),
                                            read.u32("analyzer"), read.text("server")});
  if (name == "namespace" && subcommand == "branch")
    return NamespaceCommand(
        NamespaceBranch{read.text("source"), read.text("name"), read.text("server")});
  if (name == "namespace" && subcommand == "retention")
    return NamespaceCommand(NamespaceRetention{read.text("namespace"), read.u64("ttl_ms"),
                                               read.u64("drop_before_ms"), read.text("server")});
  if (name == "storage" && subcommand == "scrub")
    return StorageCommand(
        StorageScrub{read.text("bucket"), read.text("cluster"), read.text("instance")});
  // grace_secs is read as an optional, because an explicit 0 means something else than no value.
  if (name == "storage" && subcommand == "gc")
    return StorageCommand(StorageGc{read.text("bucket"), read.text("cluster"),
                                    read.text("instance"), read.optional<uint64_t>("grace_secs")});
  return std::nullopt;
}

// Has to list the groups that read_command() knows. For one left out, the name alone would be
// reported as not recognized instead of as lacking its subcommand.
bool has_subcommands(std::string_view name) {
  return name == "config" || name == "schema" || name == "namespace" || name == "storage";
}

}  // namespace

std::expected<Command, std::string> to_command(const ArgumentMatches& matches) {
  const auto& names = matches.commands;
  if (names.empty() || (names.size() == 1 && has_subcommands(names[0])))
    return std::unexpected("a subcommand is required but one was not provided");
  ArgumentReader reader(matches);
  auto command = read_command(reader, names[0], names.size() > 1 ? names[1] : "");
  if (!command)
    return std::unexpected(fmt::format("the subcommand '{}' wasn't recognized", names.back()));
  if (reader.missing())
    return std::unexpected(
        fmt::format("the following required argument was not provided: {}", *reader.missing()));
  return *std::move(command);
}

}  // namespace korvel::cli
