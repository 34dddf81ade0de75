// The layers a configuration comes from, collected and then resolved once, before the process
// starts any thread. In rising precedence: the catalog's defaults, a YAML file, the environment,
// entries of the command line.
//
//   KORVEL_TRY(sources, ConfigSources().with_file(path));
//   KORVEL_TRY(settings, std::move(sources).with_env().resolve());
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "config/config_error.h"
#include "config/setting.h"
#include "config/settings.h"

namespace korvel::config {

struct ConfigSources {
  using Entry = std::pair<std::string, std::string>;

  std::vector<Entry> file;  // dotted key and value text, in the order of the file
  std::vector<Entry> env;   // variable and value, in the order of the environment
  std::vector<std::pair<std::string, SettingValue>> cli;  // values of the settings' own kinds

  // Both replace an earlier file's entries. `path` names the text in messages.
  std::expected<ConfigSources, ConfigError> with_file(const std::string& path) &&;
  std::expected<ConfigSources, ConfigError> with_yaml(std::string_view text,
                                                      const std::string& path) &&;
  // Takes the setting variables of the process environment; must not race with changes of it.
  ConfigSources with_env() &&;

  // Every catalog key with its value, or the first problem: of the file, then the environment, then
  // the command line, and at last a value for a setting whose feature is not built.
  std::expected<Settings, ConfigError> resolve() &&;
};

// Whether a variable belongs to the settings: KORVEL_ and, later, a double underscore. All other
// KORVEL_ variables have their own readers.
bool is_setting_var(std::string_view name);

// KORVEL_WRITE__SEAL_WORKERS gives write.seal_workers; none without the prefix.
std::optional<std::string> env_key(std::string_view name);

}  // namespace korvel::config
