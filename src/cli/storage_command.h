// `korva storage scrub` and `korva storage gc`: the bucket's garbage collection, run by hand. They
// need no node and read no settings, and nodes may be at work on the bucket meanwhile.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

// Each prints its report as one line.
CommandResult run_storage_scrub(const StorageScrub& arguments);
CommandResult run_storage_gc(const StorageGc& arguments);

}  // namespace korvel::cli
