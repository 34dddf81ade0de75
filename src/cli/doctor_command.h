// `korva doctor`: checks the surroundings of a node before one is started there.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

// Prints one line for each check; fails when one of them did.
CommandResult run_doctor(const Doctor& arguments);

}  // namespace korvel::cli
