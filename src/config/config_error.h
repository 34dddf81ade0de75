// Why a configuration was refused. The message names the setting and the layer that supplied it, so
// that an operator knows which file or variable to change.
#pragma once

#include <string>
#include <string_view>
#include <variant>

namespace korvel::config {

struct ConfigError {
  struct UnknownKey {
    std::string key;
    std::string_view layer;
  };
  struct TypeMismatch {
    std::string key;
    std::string value;
    std::string_view expected;
  };
  struct ConstraintViolation {
    std::string key;
    std::string detail;
  };
  struct NotRuntimeMutable {
    std::string key;
    std::string_view scope;
  };
  struct Unimplemented {
    std::string key;
    std::string_view layer;
  };
  struct File {
    std::string path;
    std::string detail;
  };

  std::variant<UnknownKey, TypeMismatch, ConstraintViolation, NotRuntimeMutable, Unimplemented,
               File>
      cause;

  std::string message() const;
};

}  // namespace korvel::config
