// The resolved settings of a process: every catalog key with its value and the layer it came from.
// Code outside this module reads settings only here.
//
// Threads: immutable after resolution, so any number may read at once.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "config/setting.h"

namespace korvel::config {

// The layer that supplied a value, in rising precedence.
enum class SettingSource : uint8_t { Default = 0, File = 1, Env = 2, Cli = 3, Runtime = 4 };

// "default", "file": for messages.
std::string_view name(SettingSource source);
// "Default", "File": for dumps.
std::string_view debug_name(SettingSource source);

struct ResolvedSetting {
  SettingValue value;
  SettingSource source = SettingSource::Default;
};

class Settings {
 public:
  // In byte order of the keys, which are the catalog's own texts.
  using Map = std::map<std::string_view, ResolvedSetting>;

  Settings() = default;
  explicit Settings(Map resolved) : resolved_(std::move(resolved)) {}

  // None when the key is not in the catalog or its setting is of another type.
  std::optional<std::string_view> get_str(std::string_view key) const;  // texts and enum words
  std::optional<uint64_t> get_u64(std::string_view key) const;
  std::optional<bool> get_bool(std::string_view key) const;

  // "log.level=info (default)": for start-up logs and refusals.
  std::string describe(std::string_view key) const;
  // The same for several keys, joined with "; ".
  std::string describe_keys(std::span<const std::string_view> keys) const;

  const Map& iter() const { return resolved_; }

 private:
  const SettingValue* find(std::string_view key) const;

  Map resolved_;
};

// "NAME=value" of an environment variable, or "NAME=<unset>", for diagnostics. The key to the
// bucket is never shown, nor is a login within a URL. Must not race with changes of the
// environment.
std::string env_line(const std::string& name);

}  // namespace korvel::config
