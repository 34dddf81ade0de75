// A node's own report, as other nodes fetch it. Threads and lifetimes: see rpc_client.h.
#pragma once

#include "korvel/admin/v1/admin_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::proto {

using ServerStatsStream = ResponseReader<admin::v1::ServerStatsResponse>;

class AdminServiceClient : public RpcClient<AdminServiceClient> {
 public:
  using RpcClient::RpcClient;

  auto server_stats(const admin::v1::ServerStatsRequest& request) const {
    return call<ServerStatsStream>("/korvel.admin.v1.AdminService/ServerStats", request);
  }
};

}  // namespace korvel::proto
