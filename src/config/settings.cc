#include "config/settings.h"

#include <array>

#include <fmt/format.h>

#include "base/env_text.h"

namespace korvel::config {

std::string_view name(SettingSource source) {
  static constexpr auto NAMES =
      std::to_array<std::string_view>({"default", "file", "env", "cli", "runtime"});
  return NAMES[static_cast<size_t>(source)];
}

std::string_view debug_name(SettingSource source) {
  static constexpr auto NAMES =
      std::to_array<std::string_view>({"Default", "File", "Env", "Cli", "Runtime"});
  return NAMES[static_cast<size_t>(source)];
}

const SettingValue* Settings::find(std::string_view key) const {
  const auto found = resolved_.find(key);
  return found == resolved_.end() ? nullptr : &found->second.value;
}

std::optional<std::string_view> Settings::get_str(std::string_view key) const {
  const SettingValue* value = find(key);
  if (value == nullptr) return std::nullopt;
  if (const auto* text = std::get_if<std::string>(value)) return *text;
  if (const auto* choice = std::get_if<EnumWord>(value)) return choice->word;
  return std::nullopt;
}

std::optional<uint64_t> Settings::get_u64(std::string_view key) const {
  const auto* number = std::get_if<uint64_t>(find(key));
  return number == nullptr ? std::nullopt : std::optional(*number);
}

std::optional<bool> Settings::get_bool(std::string_view key) const {
  const auto* flag = std::get_if<bool>(find(key));
  return flag == nullptr ? std::nullopt : std::optional(*flag);
}

std::string Settings::describe(std::string_view key) const {
  const auto found = resolved_.find(key);
  if (found == resolved_.end()) return fmt::format("{}=<not a catalog key>", key);
  return fmt::format("{}={} ({})", key, display(found->second.value), name(found->second.source));
}

std::string Settings::describe_keys(std::span<const std::string_view> keys) const {
  std::string out;
  for (const std::string_view key : keys) {
    if (!out.empty()) out += "; ";
    out += describe(key);
  }
  return out;
}

// The text without what stands before the "@" of a URL's host: "https://user:password@host/".
static std::string without_login(std::string_view url) {
  const size_t scheme = url.find("://");
  const size_t host = scheme == std::string_view::npos ? 0 : scheme + 3;
  const std::string_view authority = url.substr(0, url.find_first_of("/?#", host));
  size_t at = authority.rfind('@');
  if (at == std::string_view::npos) {
    // A port has only digits. Anything else there is a password that itself holds a "/".
    const size_t colon = authority.find(':', host);
    if (colon != std::string_view::npos &&
        authority.find_first_not_of("0123456789", colon + 1) != std::string_view::npos)
      at = url.rfind('@');
  }
  if (at == std::string_view::npos || at < host) return std::string(url);
  return fmt::format("{}<redacted>{}", url.substr(0, host), url.substr(at));
}

std::string env_line(const std::string& name) {
  const std::optional<std::string> value = base::env_text(name.c_str());
  if (!value) return name + "=<unset>";
  if (name == "KORVEL_S3_SECRET") return name + "=<set, redacted>";
  return fmt::format("{}={}", name, without_login(*value));
}

}  // namespace korvel::config
