/*
 * Sends a schema's source text to the node, or asks for the digest of the one in force, and prints
 * that digest in hex. Setting reads and checks the local file first, so a bad path or encoding is
 * reported without any connection.
 */
#include "cli/schema_command.h"

#include <fmt/core.h>

#include "base/file.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/utf8.h"
#include "cli/server_connection.h"

namespace korvel::cli {
namespace {

std::expected<std::string, ErrorChain> read_text(const std::string& path) {
  KORVEL_TRY(text, base::read_file(path));
  if (!base::is_valid_utf8(text)) return std::unexpected(ErrorChain("the file is not valid UTF-8"));
  return text;
}

}  // namespace

CommandResult schema_set_command(const SchemaSet& arguments) {
  // The context adds the path to the error, which read_text() leaves out of its own message.
  KORVEL_TRY(source, with_context(read_text(arguments.proto), "reading {}", arguments.proto));
  KORVEL_TRY(client, connect_data_service(arguments.server));
  v1::SetSchemaRequest request;
  request.set_namespace_(arguments.namespace_name);
  request.set_proto_source(std::move(source));
  KORVEL_TRY(answer, client.set_schema(request).result());
  fmt::print("schema set: digest {}\n", base::hex_string(answer.schema_digest().value()));
  return {};
}

CommandResult schema_show_command(const SchemaShow& arguments) {
  KORVEL_TRY(client, connect_data_service(arguments.server));
  v1::GetSchemaRequest request;
  request.set_namespace_(arguments.namespace_name);
  KORVEL_TRY(answer, client.get_schema(request).result());
  // Presence is tested, not content: a namespace without a schema is a regular answer, and the
  // command still succeeds.
  if (answer.has_schema_digest()) {
    fmt::print("schema digest: {}\n", base::hex_string(answer.schema_digest().value()));
  } else {
    fmt::print("no schema declared\n");
  }
  return {};
}

}  // namespace korvel::cli
