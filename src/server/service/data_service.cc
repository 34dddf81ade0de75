/*
 * Answers the node's data calls by handing each to the engine, the write handlers or the query
 * handlers and turning the outcome into a gRPC status. Document fetches, schema calls and the
 * node's self-description run here, each inside one engine call. An export first waits for a place
 * in a line that all exports share, then opens its stream and sends page after page, each read
 * from the cursor that the page before it gave. A page marked incomplete does not stop the export,
 * but its error becomes the final status.
 */
#include "server/service/data_service.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include <fmt/format.h>

#include "base/process_limits.h"
#include "base/result.h"
#include "base/version.h"
#include "server/bucket/membership.h"
#include "server/common/engine_call.h"
#include "server/service/export_line.h"
#include "server/service/query_conversion.h"
#include "server/service/query_handlers.h"
#include "server/service/write_handlers.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

// Takes the document apart: id and text are moved out, while the fields are copied, since the loop
// binds them as const. A repeated name would keep its last value.
void fill_document(FetchedDocument document, v1::Document& wire) {
  wire.set_doc_id(std::move(document.doc_id));
  wire.set_text(std::move(document.text));
  for (const auto& [name, value] : document.fields) (*wire.mutable_fields())[name] = value;
}

// Fills the response only after the engine has answered and the budget has taken the charge, so a
// refusal leaves it untouched.
Status fetch_documents(Engine& engine, const v1::GetDocumentsRequest& request,
                       v1::GetDocumentsResponse& response, base::RequestBudget& budget) {
  const std::vector<std::string> doc_ids(request.doc_ids().begin(), request.doc_ids().end());
  std::vector<index::DocVersionId> versions;
  for (const v1::DocVersionId& version : request.doc_versions())
    versions.push_back({version.epoch(), version.position()});
  // The request says what to leave out and the engine wants to know what to include, hence the
  // negations: with neither flag set, both fields and text are read.
  KORVEL_TRY(found, engine.get_documents(
                        request.namespace_(), doc_ids, versions,
                        {.fields = !request.omit_fields(), .text = !request.omit_text()}, budget));
  // The answer is there twice while it is encoded.
  if (!budget.charge(found.bytes)) return request_over();
  for (FetchedDocument& document : found.documents)
    fill_document(std::move(document), *response.add_documents());
  // Misses are no failure: they travel beside the documents that were found, and the call still
  // succeeds.
  for (std::string& miss : found.misses) response.add_missing(std::move(miss));
  return {};
}

// Empties the documents but keeps the length of their vector, and copies next_cursor instead of
// moving it, because export_pages looks at both once the page is sent.
v1::ExportResponse to_export_response(ExportPage& page) {
  v1::ExportResponse response;
  for (FetchedDocument& document : page.documents) {
    // Must come first, as the next step moves the document away.
    service::fill_version(document.version, *response.add_versions());
    fill_document(std::move(document), *response.add_documents());
  }
  response.set_cursor(page.next_cursor);
  return response;
}

// The longest that an export waits in line before export_documents answers Overloaded.
constexpr std::chrono::minutes EXPORT_PATIENCE{1};

// An export holds 10 MiB while its client rests, and up to 80 with the longest documents there are.
// All together leave most of the memory to what else the node does.
size_t exports_at_a_time() {
  // With 4 GiB of usable memory this gives (4096 - 256) / 192 = 20 exports.
  constexpr uint64_t NODE_ITSELF = uint64_t{256} << 20;
  constexpr uint64_t EACH = uint64_t{192} << 20;
  // The floor of 448 MiB keeps the unsigned subtraction from wrapping and the quotient from
  // reaching 0, so the smallest node still has one place.
  const uint64_t memory = std::max(base::usable_memory(), NODE_ITSELF + EACH);
  return (memory - NODE_ITSELF) / EACH;
}

// Only the first page takes a permit: later on, a refusal would cost the client all that it has.
CallResult<void> export_pages(Engine& engine, const v1::ExportRequest& request,
                              proto::ResponseStream<v1::ExportResponse>& pages,
                              const base::RequestBudget& budget) {
  const DocumentParts parts{.fields = request.include_fields(), .text = request.include_text()};
  std::string cursor = request.cursor();
  // The latest error of an incomplete page, held back until the loop ends so that the client still
  // gets the pages behind it.
  std::optional<ServerError> incomplete;
  do {
    // Captures the cursor by reference, so each round reads on from where the last page ended.
    const auto read_page = [&] {
      return engine.export_page(request.namespace_(), cursor, parts, budget);
    };
    const bool is_first = cursor == request.cursor();
    CallResult<ExportPage> page =
        within(budget, is_first ? engine_call(read_page) : run_task(ENGINE_TASK, read_page));
    // A client that was only told to try again would go on from its cursor, behind the gap.
    if (!page) return std::unexpected(incomplete ? into_status(*incomplete) : page.error());
    if (page->incomplete) incomplete = page->incomplete;
    // The page is sent before it is tested for documents, so the client also receives the cursor
    // of an empty one. Leaving the loop here is no error by itself, but one kept from an earlier
    // page is still returned below.
    if (!pages.send(to_export_response(*page)) || page->documents.empty()) break;
    cursor = std::move(page->next_cursor);
  } while (!cursor.empty());
  if (incomplete) return std::unexpected(into_status(*incomplete));
  return {};
}

// An engine error returns at once and leaves the response half filled, so only the status tells
// whether it can be used.
Status describe_node(Engine& engine, v1::HealthResponse& response) {
  const EngineOptions& options = engine.options();
  response.set_version(base::VERSION);
  response.set_node_id(engine.node_id());
  for (const std::string& role : options.roles.names) response.add_roles(role);
  response.set_mode(options.text_locality_bucket ? "bucket" : "local");
  KORVEL_TRY(written, engine.namespace_names());
  for (const auto& [name, mode] : written)
    (*response.mutable_namespaces())[name] = commit_mode_tag(mode);
  // A node without membership leaves the count unset instead of counting itself.
  if (Membership* membership = engine.membership())
    response.set_live_nodes(static_cast<uint32_t>(membership->live_nodes().size()));
  KORVEL_TRY(elided, engine.text_elided_segment_count());
  response.set_text_elided_segments(elided);
  return {};
}

class NodeDataService final : public proto::DataService {
 public:
  NodeDataService(Engine& engine, const ModelHost& models)
      : engine_(engine), queries_(engine, models) {}

  grpc::Status write(v1::WriteRequest& request, v1::WriteResponse& response,
                     base::RequestBudget& budget) override {
    return status_of(service::write(engine_, request, response, budget));
  }

  std::unique_ptr<WriteSink> write_stream() override { return service::write_stream(engine_); }

  grpc::Status query(v1::QueryRequest& request, v1::QueryResponse& response,
                     base::RequestBudget& budget) override {
    return status_of(queries_.query(request, response, budget));
  }

  grpc::Status query_stream(v1::QueryStreamRequest& request, QueryHandlers::Frames& frames,
                            base::RequestBudget& budget) override {
    return status_of(queries_.query_stream(request, frames, budget));
  }

  grpc::Status multi_query(v1::MultiQueryRequest& request, v1::MultiQueryResponse& response,
                           base::RequestBudget& budget) override {
    return status_of(queries_.multi_query(request, response, budget));
  }

  grpc::Status batch_query(v1::BatchQueryRequest& request, v1::BatchQueryResponse& response,
                           base::RequestBudget& budget) override {
    return status_of(queries_.batch_query(request, response, budget));
  }

  grpc::Status get_documents(v1::GetDocumentsRequest& request, v1::GetDocumentsResponse& response,
                             base::RequestBudget& budget) override {
    const auto fetch = [&] { return fetch_documents(engine_, request, response, budget); };
    return status_of(within(budget, engine_call(fetch)));
  }

  grpc::Status export_documents(v1::ExportRequest& request,
                                proto::ResponseStream<v1::ExportResponse>& pages,
                                const base::RequestBudget& budget) override {
    // Held until the function returns. It is taken before the stream is opened, so a client that
    // is turned away gets a plain status and no page.
    const ExportLine::Place place = exports_.enter(budget);
    if (place == nullptr) {
      return into_status(ServerError::Overloaded{
          "engine", 1000, fmt::format("concurrent exports capped at {}", exports_.places())});
    }
    pages.open();
    const CallResult<void> done = export_pages(engine_, request, pages, budget);
    // Runs after a failed export too. The place must not pass to the next client while pages are
    // still on their way, since their memory is what exports_at_a_time reckons with.
    pages.await_sent();
    return status_of(done);
  }

  grpc::Status set_schema(v1::SetSchemaRequest& request, v1::SetSchemaResponse& response) override {
    // The return type has to be spelled out, since an empty pair of braces gives the compiler
    // nothing to deduce it from.
    return status_of(engine_call([&]() -> Status {
      KORVEL_TRY(digest, engine_.set_schema(request.namespace_(), request.proto_source()));
      response.mutable_schema_digest()->set_value(std::string(digest.view()));
      return {};
    }));
  }

  grpc::Status get_schema(v1::GetSchemaRequest& request, v1::GetSchemaResponse& response) override {
    return status_of(engine_call([&]() -> Status {
      KORVEL_TRY(digest, engine_.get_schema(request.namespace_()));
      // No digest is not an error: the field stays unset and the call succeeds.
      if (digest) response.mutable_schema_digest()->set_value(std::string(digest->view()));
      return {};
    }));
  }

  grpc::Status health(v1::HealthRequest&, v1::HealthResponse& response) override {
    return status_of(engine_call([&] { return describe_node(engine_, response); }));
  }

 private:
  Engine& engine_;
  QueryHandlers queries_;
  // Sized once, when the service is built; a later change in usable memory has no effect.
  ExportLine exports_{exports_at_a_time(), EXPORT_PATIENCE};
};

}  // namespace

std::shared_ptr<proto::DataService> make_data_service(Engine& engine, const ModelHost& models) {
  return std::make_shared<NodeDataService>(engine, models);
}

}  // namespace korvel::server
