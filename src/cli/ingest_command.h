// `korva ingest`: streams a file of JSON lines into a running node, in one call.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

// Creates the namespace if need be. Batches sent before a failure stay written; nothing is retried.
CommandResult ingest_command(const Ingest& arguments);

}  // namespace korvel::cli
