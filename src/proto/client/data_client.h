// Writing, searching and schemas of a node's namespaces, as the command line uses them. Threads and
// lifetimes: see rpc_client.h.
#pragma once

#include "korvel/v1/data_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::proto {

using QueryStream = ResponseReader<v1::QueryStreamResponse>;
using WriteStream = RequestWriter<v1::WriteStreamRequest, v1::WriteStreamResponse>;

// The type given to call() sets how the answer is received: PendingResponse for a single one, a
// reader for a stream of them, a writer where the requests are the stream.
class DataServiceClient : public RpcClient<DataServiceClient> {
 public:
  using RpcClient::RpcClient;

  // The path is only a string to the compiler. It has to match the service's full name and method
  // byte for byte, and the types have to be those of that method.
  auto query(const v1::QueryRequest& request) const {
    return call<PendingResponse<v1::QueryResponse>>("/korvel.v1.DataService/Query", request);
  }
  auto query_stream(const v1::QueryStreamRequest& request) const {
    return call<QueryStream>("/korvel.v1.DataService/QueryStream", request);
  }
  // Takes no request, since the messages are sent through the writer it returns.
  auto write_stream() const { return call<WriteStream>("/korvel.v1.DataService/WriteStream"); }
  auto set_schema(const v1::SetSchemaRequest& request) const {
    return call<PendingResponse<v1::SetSchemaResponse>>("/korvel.v1.DataService/SetSchema",
                                                        request);
  }
  auto get_schema(const v1::GetSchemaRequest& request) const {
    return call<PendingResponse<v1::GetSchemaResponse>>("/korvel.v1.DataService/GetSchema",
                                                        request);
  }
};

}  // namespace korvel::proto
