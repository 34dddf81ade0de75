// Write and WriteStream of DataService. They unpack batches and report what became of them; every
// rule is the write path's.
//
// Threads: any number of calls at once; each takes one permit of either kind a batch.
#pragma once

#include <memory>

#include "proto/server/services.h"
#include "server/common/error_status.h"

namespace korvel::server {

class Engine;

namespace service {

// Takes the request apart.
CallResult<void> write(Engine& engine, v1::WriteRequest& request, v1::WriteResponse& response,
                       base::RequestBudget& budget);

// A batch that fails ends the call; those before it stay written.
std::unique_ptr<proto::DataService::WriteSink> write_stream(Engine& engine);

}  // namespace service
}  // namespace korvel::server
