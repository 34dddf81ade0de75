// The embedding model that another node or process serves. Threads and lifetimes: see rpc_client.h.
#pragma once

#include "korvel/model/v1/model_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::proto {

class ModelServiceClient : public RpcClient<ModelServiceClient> {
 public:
  using RpcClient::RpcClient;

  auto get_model_info(const model::v1::GetModelInfoRequest& request) const {
    return call<PendingResponse<model::v1::GetModelInfoResponse>>(
        "/korvel.model.v1.ModelService/GetModelInfo", request);
  }
  auto embed(const model::v1::EmbedRequest& request) const {
    return call<PendingResponse<model::v1::EmbedResponse>>("/korvel.model.v1.ModelService/Embed",
                                                           request);
  }
};

}  // namespace korvel::proto
