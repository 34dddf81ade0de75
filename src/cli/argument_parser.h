// Reads a command line against a tree of commands. The tree drives the parser and the help texts
// alike, so that what is accepted and what is documented can't differ. Which commands there are
// stands in command_tree.cc.
//
// Every option has only a long form. A word that begins with a hyphen is an option, also where an
// option waits for its value, unless it is attached as in --fusion=-x; behind a lone "--" every
// word is positional.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace korvel::cli {

enum class ValueType : uint8_t {
  Flag,  // takes no value: true when given
  Text,
  Path,  // the only type that need not be UTF-8
  U64,
  U32,
  F32,
  Word,  // one of ArgumentSpec::words
};

struct ArgumentSpec {
  std::string_view id;  // lower snake case; gives the long name and the value's name in help
  ValueType type = ValueType::Text;
  std::vector<std::string_view> defaults = {};  // stand in when the argument is absent
  std::vector<std::string_view> words = {};
  bool positional = false;
  bool required = false;
  bool repeatable = false;     // may be given again, and each value is split at ","
  bool hyphen_values = false;  // takes the next word whatever it begins with
  std::string_view help = {};

  std::string long_name() const;   // --seal-threshold
  std::string value_name() const;  // SEAL_THRESHOLD
  std::string usage() const;       // --seal-threshold <SEAL_THRESHOLD>, or <QUERY>
};

// A command with subcommands needs one of them and has no arguments of its own.
struct CommandSpec {
  std::string_view name;
  std::string_view about;
  std::vector<ArgumentSpec> arguments = {};
  std::vector<CommandSpec> subcommands = {};
  std::string_view version = {};  // answers --version when not empty
};

using ArgumentValue = std::variant<bool, std::string, uint64_t, float>;

struct ArgumentMatches {
  std::vector<std::string_view> commands;  // the names below the root, for example config, show
  // By id. An absent argument without a default has no entry, except that flags are false.
  std::map<std::string_view, std::vector<ArgumentValue>> values;
};

// The parser's own answer, which ends the process: help and the version on standard output with
// status 0, usage errors on standard error with status 2.
struct ParserExit {
  int status;
  std::string text;
};

// `program` is the name that usage lines show; `words` are the arguments behind it.
std::expected<ArgumentMatches, ParserExit> parse_arguments(const CommandSpec& root,
                                                           std::string_view program,
                                                           std::span<const std::string_view> words);

// A usage error about `command`, which was invoked as `invocation` ("korva config show").
ParserExit usage_error(const CommandSpec& command, std::string_view invocation,
                       std::string_view message);

// The help of one command.
std::string help_text(const CommandSpec& command, std::string_view invocation);

}  // namespace korvel::cli
