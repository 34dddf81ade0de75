// Runs tasks that spend their time waiting for the network. They get threads of their own for the
// length of the call: on the fork-join pool they would keep queries from the processors.
#pragma once

#include <cstddef>

#include "base/function_ref.h"
#include "server/common/server_error.h"

namespace korvel::server {

// Calls task(i) for every i below `count`, at most `width` at once, one of them on the calling
// thread. After a failure no further task starts, and the first failure is returned. `thread_name`
// is a string literal.
Status run_side_by_side(const char* thread_name, size_t count, size_t width,
                        base::FunctionRef<Status(size_t)> task);

}  // namespace korvel::server
