/*
 * Answers the namespace calls of the gRPC API by handing each one to the node's Engine. Each
 * method runs its work inside engine_call and turns the outcome into a grpc::Status with
 * status_of. Methods that need several engine steps chain them in a lambda, where the first
 * failure ends the method and becomes the status. What a client reads about a namespace is copied
 * from an engine view by one shared helper, so the listing and the stats describe it alike. The
 * service keeps no state besides its reference to the engine.
 */
#include "server/service/namespace_service.h"

#include <optional>

#include <fmt/core.h>

#include "base/result.h"
#include "server/common/engine_call.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

// None leaves the choice to the node.
Result<std::optional<CommitMode>> to_commit_mode(int32_t wire) {
  // Zero is also what an unset proto3 field reads as, so a request that names no mode lands here.
  if (wire == 0) return std::nullopt;
  // The wire number is matched through commit_mode_tag, which fill_info also uses for writing, so
  // both directions agree on the numbers.
  for (const CommitMode mode : {CommitMode::Memory, CommitMode::S3})
    if (wire == commit_mode_tag(mode)) return mode;
  return invalid_request(fmt::format("unknown commit_mode {}", wire));
}

void fill_info(const NamespaceView& view, v1::NamespaceInfo& info) {
  info.set_name(view.name);
  info.set_commit_mode(commit_mode_tag(view.commit_mode));
  info.set_documents(view.doc_count());
  info.set_segments(static_cast<uint32_t>(view.sealed().size()));
  // mutable_retention() creates the submessage, so it is called only for a non-zero TTL; otherwise
  // the info has no retention at all.
  if (view.ttl_ms != 0) info.mutable_retention()->set_ttl_ms(view.ttl_ms);
  info.set_analyzer_version(view.analyzer_version);
}

class NodeNamespaceService final : public proto::NamespaceService {
 public:
  explicit NodeNamespaceService(Engine& engine) : engine_(engine) {}

  // A schema that is refused leaves the namespace behind, without one.
  grpc::Status create_namespace(v1::CreateNamespaceRequest& request,
                                v1::CreateNamespaceResponse&) override {
    return status_of(engine_call([&]() -> Status {
      // The mode is parsed before the engine is touched, so an unknown number creates nothing.
      KORVEL_TRY(mode, to_commit_mode(request.commit_mode()));
      KORVEL_TRY_VOID(engine_.create_namespace(request.name(), mode, request.analyzer_version()));
      if (!request.proto_source().empty())
        KORVEL_TRY_VOID(engine_.set_schema(request.name(), request.proto_source()));
      return {};
    }));
  }

  grpc::Status delete_namespace(v1::DeleteNamespaceRequest& request,
                                v1::DeleteNamespaceResponse&) override {
    return status_of(
        engine_call([&] { return engine_.delete_namespace(request.name(), request.confirm()); }));
  }

  grpc::Status list_namespaces(v1::ListNamespacesRequest& request,
                               v1::ListNamespacesResponse& response) override {
    return status_of(engine_call([&]() -> Status {
      KORVEL_TRY(views, engine_.list_namespaces());
      // An empty prefix matches every name, so a request without one lists all namespaces.
      for (const SharedView& view : views)
        if (view->name.starts_with(request.prefix())) fill_info(*view, *response.add_namespaces());
      return {};
    }));
  }

  grpc::Status branch_namespace(v1::BranchNamespaceRequest& request,
                                v1::BranchNamespaceResponse&) override {
    return status_of(engine_call(
        [&] { return engine_.branch_namespace(request.source(), request.branch_name()); }));
  }

  grpc::Status set_retention(v1::SetRetentionRequest& request,
                             v1::SetRetentionResponse& response) override {
    return status_of(engine_call([&]() -> Status {
      KORVEL_TRY(dropped, engine_.set_retention(request.namespace_(), request.policy().ttl_ms(),
                                                request.drop_before_ms()));
      response.set_buckets_dropped(dropped);
      return {};
    }));
  }

  grpc::Status get_namespace_stats(v1::GetNamespaceStatsRequest& request,
                                   v1::GetNamespaceStatsResponse& response) override {
    return status_of(engine_call([&]() -> Status {
      KORVEL_TRY(view, engine_.view(request.namespace_()));
      // Runs before the response is filled, so its failure leaves no half-written info. The
      // figures sent come from the view.
      KORVEL_TRY_VOID(engine_.namespace_stats(*view));
      fill_info(*view, *response.mutable_info());
      response.set_tail_documents(view->tail.size());
      return {};
    }));
  }

 private:
  Engine& engine_;
};

}  // namespace

std::shared_ptr<proto::NamespaceService> make_namespace_service(Engine& engine) {
  return std::make_shared<NodeNamespaceService>(engine);
}

}  // namespace korvel::server
