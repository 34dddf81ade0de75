// The commands that show the configuration: `config show` and `manual`. Both only print.
#pragma once

#include "cli/command.h"
#include "cli/error_chain.h"
#include "config/settings.h"

namespace korvel::cli {

// The defaults, then the file if there is one, then the environment: what `serve` runs with.
std::expected<config::Settings, ErrorChain> load_settings(const std::optional<std::string>& file);

// Prints every setting as a node would resolve it, with the layer each value came from.
CommandResult show_config(const ConfigShow& arguments);

// Prints the settings catalog as a reference text.
void print_manual();

}  // namespace korvel::cli
