// `korva parse`: shows how a query text is understood, without a node.
#pragma once

#include "cli/command.h"

namespace korvel::cli {

// Prints the query tree and its cache key. What is wrong with a query that does not parse goes to
// standard error. Returns the exit status.
int run_parse(const Parse& arguments);

}  // namespace korvel::cli
