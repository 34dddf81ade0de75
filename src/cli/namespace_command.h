// `korva namespace create`, `branch` and `retention`: one call each, which the node judges.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

CommandResult namespace_command(const NamespaceCreate& arguments);
CommandResult namespace_command(const NamespaceBranch& arguments);
CommandResult namespace_command(const NamespaceRetention& arguments);

}  // namespace korvel::cli
