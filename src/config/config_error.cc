/*
 * Turns the cause of a refusal into the one line that an operator reads. Each kind of cause has
 * its own describe overload, and message() lets the variant's current alternative choose among
 * them. Keys and values are inserted as they stand, so an empty key leaves two spaces in a row.
 */
#include "config/config_error.h"

#include <fmt/format.h>

namespace korvel::config {
namespace {

std::string describe(const ConfigError::UnknownKey& error) {
  return fmt::format("unknown setting {} (from {}); not in the catalog", error.key, error.layer);
}
std::string describe(const ConfigError::TypeMismatch& error) {
  return fmt::format("setting {} expects {}, got {}", error.key, error.expected, error.value);
}
std::string describe(const ConfigError::ConstraintViolation& error) {
  return fmt::format("setting {}: {}", error.key, error.detail);
}
std::string describe(const ConfigError::NotRuntimeMutable& error) {
  return fmt::format("setting {} is not runtime-mutable (scope {}); a runtime change is refused",
                     error.key, error.scope);
}
std::string describe(const ConfigError::Unimplemented& error) {
  return fmt::format(
      "setting {} (from {}) is catalogued but governs nothing yet — the feature it configures is "
      "not built. Remove it rather than rely on it; it is listed in korvel_config::UNIMPLEMENTED "
      "with the subsystem that has to land first.",
      error.key, error.layer);
}
std::string describe(const ConfigError::File& error) {
  return fmt::format("config file {}: {}", error.path, error.detail);
}

}  // namespace

// The lambda is compiled for every alternative, so a new cause without a describe overload does
// not build.
std::string ConfigError::message() const {
  return std::visit([](const auto& error) { return describe(error); }, cause);
}

}  // namespace korvel::config
