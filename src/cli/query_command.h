// `korva query`: asks a running node one question and prints its answer.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

// Nothing is checked here: the node judges the query.
CommandResult query_command(const Query& arguments);

}  // namespace korvel::cli
