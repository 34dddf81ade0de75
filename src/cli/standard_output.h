// Output that never arrives, on a full disk for example, is a failure of the command.
#pragma once

#include "cli/error_chain.h"

namespace korvel::cli {

// Hands on what was printed to the standard output so far, and tells whether all of it got there.
CommandResult flush_standard_output();

}  // namespace korvel::cli
