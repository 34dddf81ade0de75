/*
 * Carries an invocation from the words of main to an exit status. run_arguments() parses the
 * words, builds the command record and passes it to run_command(), where std::visit and overload
 * resolution find the function for the record. Failures that reach report() give status 1, while
 * help, the version and usage errors go through answer() with the parser's own status. Standard
 * output is flushed last, as that can still turn a success into a failure.
 */
#include "cli/command_line.h"

#include <cstdio>
#include <exception>

#include "cli/config_command.h"
#include "cli/doctor_command.h"
#include "cli/error_chain.h"
#include "cli/ingest_command.h"
#include "cli/namespace_command.h"
#include "cli/parse_command.h"
#include "cli/query_command.h"
#include "cli/schema_command.h"
#include "cli/serve_command.h"
#include "cli/standard_output.h"
#include "cli/storage_command.h"

namespace korvel::cli {
namespace {

int report(const CommandResult& result) {
  if (result) return 0;
  std::fflush(stdout);  // what the command printed before it failed comes first
  std::fputs(result.error().report().c_str(), stderr);
  return 1;
}

// One overload for each command. It returns the exit status: that of report(), or the command's own
// when the command has a form of its own for what went wrong.

int run(const Parse& arguments) { return run_parse(arguments); }

int run(const ConfigShow& arguments) { return report(show_config(arguments)); }

int run(const Manual&) {
  print_manual();
  return 0;
}

int run(const Serve& arguments) { return report(serve_command(arguments)); }

int run(const Ingest& arguments) { return report(ingest_command(arguments)); }

int run(const Query& arguments) { return report(query_command(arguments)); }

int run(const SchemaSet& arguments) { return report(schema_set_command(arguments)); }
int run(const SchemaShow& arguments) { return report(schema_show_command(arguments)); }

int run(const Doctor& arguments) { return report(run_doctor(arguments)); }

int run(const NamespaceCreate& arguments) { return report(namespace_command(arguments)); }
int run(const NamespaceBranch& arguments) { return report(namespace_command(arguments)); }
int run(const NamespaceRetention& arguments) { return report(namespace_command(arguments)); }

int run(const StorageScrub& arguments) { return report(run_storage_scrub(arguments)); }
int run(const StorageGc& arguments) { return report(run_storage_gc(arguments)); }

// Opens Command and, for a group such as ConfigCommand, is chosen a second time for the inner
// variant. A record without an overload above doesn't compile.
template <typename... Records>
int run(const std::variant<Records...>& command) {
  return std::visit([](const auto& record) { return run(record); }, command);
}

int answer(const ParserExit& exit) {
  std::fputs(exit.text.c_str(), exit.status == 0 ? stdout : stderr);
  return exit.status;
}

int run_arguments(std::span<const char* const> arguments) {
  const std::string_view path = arguments.empty() ? "korva" : arguments[0];
  // Without a slash rfind() gives npos, and npos + 1 wraps to 0, which keeps the whole path. For
  // "/usr/bin/korva" it gives 8, and the name starts at 9.
  const std::string_view program = path.substr(path.rfind('/') + 1);
  std::vector<std::string_view> words;
  if (!arguments.empty()) words.assign(arguments.begin() + 1, arguments.end());

  const CommandSpec tree = command_tree();
  const auto matches = parse_arguments(tree, program, words);
  if (!matches) return answer(matches.error());
  const auto command = to_command(*matches);
  if (!command) return answer(usage_error(tree, program, command.error()));
  return run_command(*command);
}

}  // namespace

// Exceptions that derive from std::exception become a reported failure with status 1; others pass
// through.
int run_command(const Command& command) {
  try {
    return run(command);
  } catch (const std::exception& error) {
    return report(std::unexpected(ErrorChain(error.what())));
  }
}

int run_command_line(std::span<const char* const> arguments) {
  const int status = run_arguments(arguments);
  // A failure keeps its status. After a success the flush decides, so that output which could not
  // be written doesn't end in status 0.
  return status != 0 ? status : report(flush_standard_output());
}

}  // namespace korvel::cli
