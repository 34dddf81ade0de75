/*
 * Resolves the layered settings and prints them, or prints the catalog of what can be set.
 * show_config gets its settings from load_settings, so a bad source ends it before the first line
 * is printed; print_manual reads the catalog alone.
 */
#include "cli/config_command.h"

#include <cstdio>

#include <fmt/core.h>

#include "base/result.h"
#include "config/catalog.h"
#include "config/config_sources.h"

namespace korvel::cli {

std::expected<config::Settings, ErrorChain> load_settings(const std::optional<std::string>& file) {
  config::ConfigSources sources;
  if (file) {
    // Adding a file consumes the sources, so the result goes back into the moved-from variable.
    KORVEL_TRY_ASSIGN(sources,
                      with_context(std::move(sources).with_file(*file), "loading {}", *file));
  }
  KORVEL_TRY(settings, std::move(sources).with_env().resolve());
  return settings;
}

CommandResult show_config(const ConfigShow& arguments) {
  KORVEL_TRY(settings, load_settings(arguments.config));
  for (const auto& [key, setting] : settings.iter())
    fmt::print("{} = {} ({})\n", key, debug_form(setting.value), debug_name(setting.source));
  return {};
}

void print_manual() {
  for (const config::CatalogEntry& entry : config::catalog())
    fmt::print("## {}\ntype: {}   scope: {}   default: {}\n{}\n\n", entry.key,
               debug_name(entry.kind), name(entry.scope), debug_form(entry.default_value),
               entry.help);
}

}  // namespace korvel::cli
