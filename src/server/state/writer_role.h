// On a bucket only a node with the role "writer" changes a namespace for a client. Any other would
// take a lease that it can't use, and shut out the writers until that has expired. The one lease
// that such a node takes is for a merge, and it gives that back.
#pragma once

#include <string>

#include "server/common/engine_options.h"
#include "server/common/server_error.h"

namespace korvel::server {

class CasState;

// Without a bucket every node is one, unless its data belong to a bucket.
bool is_writer_node(const EngineOptions& options);

// A refusal on any other node: NotWriter, with the holder of the namespace's lease if that can be
// read, or BucketMissing.
Status check_writer_role(const EngineOptions& options, const CasState* cas,
                         const std::string& namespace_name);

}  // namespace korvel::server
