// Takes a client through all documents of a namespace, a page an engine call. While the client
// reads, no permit is held and no further page is made.
//
// Threads: runs on its caller's, which it blocks to the end.
#pragma once

#include <string>
#include <string_view>

#include <grpcpp/support/status.h>

#include "base/function_ref.h"

namespace korvel::server {

struct DocumentParts;
class Engine;
struct ExportPage;

namespace service {

// Starts behind `cursor`, or at the beginning when that is empty. `send` may take the page apart,
// and answers false once the client has gone. The first failure ends the stream; segments that
// can't be read end it with their error after the last page.
grpc::Status export_task(Engine& engine, std::string_view namespace_name, std::string cursor,
                         const DocumentParts& parts, base::FunctionRef<bool(ExportPage&)> send);

}  // namespace service
}  // namespace korvel::server
