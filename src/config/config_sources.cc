/*
 * Gathers setting texts from a YAML file and the process environment and folds them, with typed
 * command-line values, into one map. The with_ methods only collect, so an unknown key or a wrong
 * value surfaces in resolve(), which starts from the defaults and lets each layer overwrite the
 * ones before. Each step consumes the object it is called on, and the first error ends the chain.
 */
#include "config/config_sources.h"

#include <unistd.h>

#include "base/file.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "config/catalog.h"
#include "config/flatten_yaml.h"

namespace korvel::config {
namespace {

constexpr std::string_view ENV_PREFIX = "KORVEL_";

std::expected<const CatalogEntry*, ConfigError> find_known(const std::string& key,
                                                           std::string_view layer) {
  if (const CatalogEntry* entry = find_entry(key)) return entry;
  return std::unexpected(ConfigError{ConfigError::UnknownKey{key, layer}});
}

std::expected<void, ConfigError> check_value(const CatalogEntry& entry, const SettingValue& value) {
  if (auto checked = check(entry.constraint, value); !checked)
    return std::unexpected(ConfigError{
        ConfigError::ConstraintViolation{std::string(entry.key), std::move(checked).error()}});
  return {};
}

// Parsing by kind comes before the constraint, so text of the wrong type is reported as a mismatch
// and never reaches check(). The message quotes the value, hence its repair to valid UTF-8.
std::expected<SettingValue, ConfigError> parse_and_check(const CatalogEntry& entry,
                                                         const std::string& text) {
  // Only the environment can hold text that is not UTF-8.
  auto value = base::is_valid_utf8(text) ? parse_value(entry.kind, text) : std::nullopt;
  if (!value)
    return std::unexpected(ConfigError{ConfigError::TypeMismatch{
        std::string(entry.key), base::to_valid_utf8(text), name(entry.kind)}});
  KORVEL_TRY_VOID(check_value(entry, *value));
  return *std::move(value);
}

}  // namespace

// The search starts after the prefix, so the underscore that ends the prefix cannot be half of a
// pair: KORVEL__X is not a setting variable.
bool is_setting_var(std::string_view name) {
  return name.starts_with(ENV_PREFIX) &&
         name.substr(ENV_PREFIX.size()).find("__") != std::string_view::npos;
}

std::optional<std::string> env_key(std::string_view name) {
  if (!name.starts_with(ENV_PREFIX)) return std::nullopt;
  name.remove_prefix(ENV_PREFIX.size());
  std::string dotted;
  for (size_t at = 0; at < name.size(); ++at) {
    if (name.substr(at).starts_with("__")) {
      dotted += '.';
      // Skips the pair's second underscore. Pairs are taken from the left, so A___B gives a dot
      // and then a lone underscore.
      ++at;
    } else {
      dotted += name[at];
    }
  }
  std::string scratch;
  return std::string(base::to_lower_case(dotted, scratch));
}

std::expected<ConfigSources, ConfigError> ConfigSources::with_file(const std::string& path) && {
  const auto text = base::read_file(path);
  if (!text) return std::unexpected(ConfigError{ConfigError::File{path, text.error().message()}});
  if (!base::is_valid_utf8(*text))
    return std::unexpected(
        ConfigError{ConfigError::File{path, "stream did not contain valid UTF-8"}});
  return std::move(*this).with_yaml(*text, path);
}

std::expected<ConfigSources, ConfigError> ConfigSources::with_yaml(std::string_view text,
                                                                   const std::string& path) && {
  auto entries = flatten_yaml(text);
  if (!entries)
    return std::unexpected(ConfigError{ConfigError::File{path, std::move(entries).error()}});
  file = *std::move(entries);
  return std::move(*this);
}

ConfigSources ConfigSources::with_env() && {
  env.clear();
  for (char** variable = environ; variable != nullptr && *variable != nullptr; ++variable) {
    const std::string_view text = *variable;
    // Splits at the first equals sign, so the value may contain others.
    const size_t equals = text.find('=');
    if (equals == std::string_view::npos || !is_setting_var(text.substr(0, equals))) continue;
    env.emplace_back(text.substr(0, equals), text.substr(equals + 1));
  }
  return std::move(*this);
}

std::expected<Settings, ConfigError> ConfigSources::resolve() && {
  Settings::Map resolved;
  for (const CatalogEntry& entry : catalog())
    resolved.emplace(entry.key, ResolvedSetting{entry.default_value, SettingSource::Default});

  // Entries are checked even if a higher layer will replace them: a bad value in the file fails
  // although the environment sets the same key. Within a layer the last duplicate wins.
  for (const auto& [key, text] : file) {
    KORVEL_TRY(entry, find_known(key, "yaml"));
    KORVEL_TRY(value, parse_and_check(*entry, text));
    resolved[entry->key] = {std::move(value), SettingSource::File};
  }
  for (const auto& [variable, text] : env) {
    const auto key = env_key(base::to_valid_utf8(variable));
    // with_env() admits only names with the prefix, so the fallback matters just for entries put
    // into env directly.
    KORVEL_TRY(entry, find_known(key.value_or(variable), "env"));
    KORVEL_TRY(value, parse_and_check(*entry, text));
    resolved[entry->key] = {std::move(value), SettingSource::Env};
  }
  // These values arrive typed, so there is no text to parse, only the value to check.
  for (auto& [key, value] : cli) {
    KORVEL_TRY(entry, find_known(key, "cli"));
    KORVEL_TRY_VOID(check_value(*entry, value));
    resolved[entry->key] = {std::move(value), SettingSource::Cli};
  }

  // Looks at where a value came from, not at what it is, so restating the default is refused too.
  // The message names the layer that won.
  for (const auto& [key, setting] : resolved) {
    if (setting.source != SettingSource::Default && is_unimplemented(key))
      return std::unexpected(
          ConfigError{ConfigError::Unimplemented{std::string(key), name(setting.source)}});
  }
  return Settings(std::move(resolved));
}

}  // namespace korvel::config
