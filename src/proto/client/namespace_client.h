// Managing a node's namespaces, as the command line does. Threads and lifetimes: see rpc_client.h.
#pragma once

#include "korvel/v1/namespace_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::proto {

// Each call here has one request and one response, hence PendingResponse throughout. A path paired
// with the response type of another method would still compile, so both have to be changed
// together.
class NamespaceServiceClient : public RpcClient<NamespaceServiceClient> {
 public:
  using RpcClient::RpcClient;

  // The return type follows from the type given to call(), so changing that changes what callers
  // hold.
  auto create_namespace(const v1::CreateNamespaceRequest& request) const {
    return call<PendingResponse<v1::CreateNamespaceResponse>>(
        "/korvel.v1.NamespaceService/CreateNamespace", request);
  }
  auto branch_namespace(const v1::BranchNamespaceRequest& request) const {
    return call<PendingResponse<v1::BranchNamespaceResponse>>(
        "/korvel.v1.NamespaceService/BranchNamespace", request);
  }
  auto set_retention(const v1::SetRetentionRequest& request) const {
    return call<PendingResponse<v1::SetRetentionResponse>>(
        "/korvel.v1.NamespaceService/SetRetention", request);
  }
};

}  // namespace korvel::proto
