/*
 * Copies the arguments into one request and sends it either as a single call or, for ids only, as
 * a stream. Both ways end in print(), which writes results to standard output and diagnostics to
 * standard error.
 */
#include "cli/query_command.h"

#include <cstdio>

#include "base/result.h"
#include "cli/query_output.h"
#include "cli/server_connection.h"
#include "cli/standard_output.h"

namespace korvel::cli {
namespace {

// The numbers of dialects, score modes and fusions are those that query.proto lists.
v1::QueryRequest to_request(const Query& arguments) {
  v1::QueryRequest request;
  request.set_namespace_(arguments.namespace_name);
  request.mutable_terms()->Assign(arguments.terms.begin(), arguments.terms.end());
  // A query that was not given is sent as empty text.
  request.set_query(arguments.query.value_or(""));
  request.set_dialect(arguments.dialect == Dialect::Cqp ? 1 : 2);
  request.set_k(arguments.k);
  request.set_score_mode(arguments.score_mode == ScoreMode::Bm25 ? 1 : 2);
  request.mutable_vector()->Assign(arguments.vector.begin(), arguments.vector.end());
  // Any fusion other than "dbsf" and "convex" goes out as 1.
  request.set_fusion(arguments.fusion == "dbsf" ? 2 : arguments.fusion == "convex" ? 3 : 1);
  request.set_sparse(arguments.sparse);
  request.set_ids_only(arguments.ids_only);
  request.set_explain(arguments.explain);
  return request;
}

// Flushed, for whoever reads a stream's results as they come.
CommandResult print(const QueryOutput& output) {
  std::fwrite(output.results.data(), 1, output.results.size(), stdout);
  // If the results can't be written, the error returns before the diagnostics are printed, and a
  // stream is read no further.
  KORVEL_TRY_VOID(flush_standard_output());
  std::fwrite(output.diagnostics.data(), 1, output.diagnostics.size(), stderr);
  return {};
}

CommandResult print_id_stream(const proto::DataServiceClient& client, v1::QueryRequest query) {
  v1::QueryStreamRequest request;
  *request.mutable_query() = std::move(query);
  proto::QueryStream stream = client.query_stream(request);
  // One renderer serves the whole stream, because it counts the pairs across frames for the
  // closing line.
  IdStreamRenderer renderer;
  while (true) {
    KORVEL_TRY(frame, stream.message());
    // An empty frame is the regular end of the stream; a broken stream has already returned its
    // error above.
    if (!frame) return {};
    KORVEL_TRY_VOID(print(renderer.render(*frame)));
  }
}

}  // namespace

CommandResult query_command(const Query& arguments) {
  KORVEL_TRY(client, connect_data_service(arguments.server));
  if (arguments.ids_only) return print_id_stream(client, to_request(arguments));
  KORVEL_TRY(response, client.query(to_request(arguments)).result());
  return print(render_response(response));
}

}  // namespace korvel::cli
