/*
 * Lays out the help of a command and the text of a usage error from its CommandSpec. help_text
 * writes the description, the usage line, the subcommands, the arguments and the options in that
 * order; usage_error shares usage_line with it, so both show the same usage. Descriptions go
 * through append_wrapped, which breaks them to fit behind their indent.
 */
#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "cli/argument_parser.h"
#include "config/text_layout.h"

namespace korvel::cli {
namespace {

constexpr size_t LINE_WIDTH = 100;
constexpr size_t HELP_INDENT = 10;

// `text` wrapped, its lines after the first behind `indent` blanks.
void append_wrapped(std::string& out, std::string_view text, size_t indent) {
  std::string_view separator;
  // size_t has no negative values, so `indent` must stay below LINE_WIDTH. A help text at indent
  // 10 has 90 columns.
  for (const std::string_view line : config::wrap_text(text, LINE_WIDTH - indent)) {
    out += separator;
    // An empty separator marks the first line, which the caller has already indented.
    if (!separator.empty()) out.append(indent, ' ');
    out += line;
    separator = "\n";
  }
  out += '\n';
}

std::string usage_line(const CommandSpec& command, std::string_view invocation) {
  std::string out = fmt::format("Usage: {}", invocation);
  if (!command.subcommands.empty()) return out + " <COMMAND>";
  // Required options do not count here, since the loop below spells them out.
  if (std::ranges::any_of(command.arguments,
                          [](const auto& a) { return !a.positional && !a.required; }))
    out += " [OPTIONS]";
  // Required options come first, then the positionals, with the optional ones in brackets.
  for (const bool positional : {false, true}) {
    for (const ArgumentSpec& argument : command.arguments) {
      if (argument.positional != positional) continue;
      if (argument.required) out += fmt::format(" {}", argument.usage());
      if (positional && !argument.required) out += fmt::format(" [{}]", argument.value_name());
    }
  }
  return out;
}

void append_argument(std::string& out, const ArgumentSpec& argument) {
  out += fmt::format("  {}\n", argument.usage());
  std::string text(argument.help);
  const auto append_note = [&](std::string_view name, std::string_view values) {
    text += fmt::format("{}[{}: {}]", text.empty() ? "" : "\n", name, values);
  };
  if (!argument.defaults.empty()) {
    const std::string defaults = config::join_words(argument.defaults, ",");
    // A default that is the empty string would otherwise show as nothing after the colon.
    append_note("default", defaults.empty() ? "\"\"" : defaults);
  }
  if (!argument.words.empty())
    append_note("possible values", config::join_words(argument.words, ", "));
  if (text.empty()) return;
  out.append(HELP_INDENT, ' ');
  append_wrapped(out, text, HELP_INDENT);
}

}  // namespace

std::string help_text(const CommandSpec& command, std::string_view invocation) {
  std::string out;
  append_wrapped(out, command.about, 0);
  out += fmt::format("\n{}\n", usage_line(command, invocation));

  if (!command.subcommands.empty()) {
    out += "\nCommands:\n";
    // The help entry is added below without a spec of its own, so its length is the least width.
    size_t width = std::string_view("help").size();
    for (const CommandSpec& child : command.subcommands) width = std::max(width, child.name.size());
    const auto append_command = [&](std::string_view name, std::string_view about) {
      out += fmt::format("  {:<{}}  ", name, width);
      // Two blanks before the name and two after it make the 4, so wrapped lines start under the
      // description.
      append_wrapped(out, about, width + 4);
    };
    for (const CommandSpec& child : command.subcommands) append_command(child.name, child.about);
    append_command("help", "Print this help, or that of the given command");
  }

  for (const bool positional : {true, false}) {
    std::string arguments;
    for (const ArgumentSpec& argument : command.arguments)
      if (argument.positional == positional) append_argument(arguments, argument);
    // The options heading is printed even when the command has none, for --help follows under it.
    if (positional && arguments.empty()) continue;
    out += positional ? "\nArguments:\n" : "\nOptions:\n";
    out += arguments;
  }
  out += "  -h, --help\n          Print help\n";
  if (!command.version.empty()) out += "  -V, --version\n          Print the version\n";
  return out;
}

ParserExit usage_error(const CommandSpec& command, std::string_view invocation,
                       std::string_view message) {
  return {2, fmt::format("error: {}\n\n{}\n\nFor more information, try '{} --help'.\n", message,
                         usage_line(command, invocation), invocation)};
}

}  // namespace korvel::cli
