// `korva serve`: assembles a node and runs it.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

// Returns only if the node can't start. A signal ends it without any teardown: what it has
// acknowledged is in its journal, and the next start is the same as after a crash.
CommandResult serve_command(const Serve& arguments);

}  // namespace korvel::cli
