/*
 * Turns the arguments of each subcommand into one request, sends it and prints a line once the
 * node has agreed. Any failure, from the connection or from the call, returns early through the
 * KORVEL_TRY macros, so a printed line means that the node accepted the request.
 */
#include "cli/namespace_command.h"

#include <fmt/core.h>

#include "base/result.h"
#include "cli/server_connection.h"
#include "server/common/commit_mode.h"

namespace korvel::cli {
namespace {

// 0 leaves the choice to the node.
std::expected<int32_t, std::string> wire_commit_mode(const std::optional<std::string>& name) {
  if (!name) return 0;
  // The names are matched exactly: "s3" gives the tag of CommitMode::S3, while "S3" falls through
  // to the error.
  if (name == "memory") return commit_mode_tag(server::CommitMode::Memory);
  if (name == "s3") return commit_mode_tag(server::CommitMode::S3);
  return std::unexpected(fmt::format("unknown commit mode {} (memory|s3)", *name));
}

}  // namespace

CommandResult namespace_command(const NamespaceCreate& arguments) {
  // Comes before the connection, so a misspelt mode is reported even when no node can be reached.
  KORVEL_TRY(commit_mode, wire_commit_mode(arguments.commit_mode));
  KORVEL_TRY(client, connect_namespace_service(arguments.server));
  v1::CreateNamespaceRequest request;
  request.set_name(arguments.namespace_name);
  request.set_commit_mode(commit_mode);
  request.set_analyzer_version(arguments.analyzer);
  KORVEL_TRY_VOID(client.create_namespace(request).result());
  fmt::print("created {}\n", arguments.namespace_name);
  return {};
}

CommandResult namespace_command(const NamespaceBranch& arguments) {
  KORVEL_TRY(client, connect_namespace_service(arguments.server));
  v1::BranchNamespaceRequest request;
  request.set_source(arguments.source);
  request.set_branch_name(arguments.name);
  KORVEL_TRY_VOID(client.branch_namespace(request).result());
  fmt::print("branched {} -> {}\n", arguments.source, arguments.name);
  return {};
}

CommandResult namespace_command(const NamespaceRetention& arguments) {
  KORVEL_TRY(client, connect_namespace_service(arguments.server));
  v1::SetRetentionRequest request;
  // The generated setter ends in an underscore because namespace is a C++ keyword.
  request.set_namespace_(arguments.namespace_name);
  request.mutable_policy()->set_ttl_ms(arguments.ttl_ms);
  // Both limits are sent on each call, whatever their values, so neither can be changed here while
  // the other is left out.
  request.set_drop_before_ms(arguments.drop_before_ms);
  KORVEL_TRY(answer, client.set_retention(request).result());
  fmt::print("retention set; buckets_dropped={}\n", answer.buckets_dropped());
  return {};
}

}  // namespace korvel::cli
