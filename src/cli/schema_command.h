// `korva schema set` and `korva schema show`. Compiling the schema is the node's work.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"

namespace korvel::cli {

CommandResult schema_set_command(const SchemaSet& arguments);
CommandResult schema_show_command(const SchemaShow& arguments);

}  // namespace korvel::cli
