// The catalog of every setting a node knows, in the order in which the manual prints it. A key that
// is not listed here does not exist: configuration layers that name one are refused.
//
// Threads: the catalog is built on first use, once, and is read-only from then on.
#pragma once

#include <span>
#include <string_view>

#include "config/setting.h"

namespace korvel::config {

struct CatalogEntry {
  std::string_view key;  // lower case, dotted, section first
  std::string_view help;
  SettingKind kind;
  SettingValue default_value;  // need not satisfy the constraint: it can stand for "derived"
  Constraint constraint;
  SettingScope scope;
};

std::span<const CatalogEntry> catalog();

// The entry whose key equals `key` byte for byte, or nullptr.
const CatalogEntry* find_entry(std::string_view key);

// Settings whose feature is not built. Their defaults are shown like any other, but a layer that
// supplies a value is refused: a setting that silently governs nothing is worse than an error.
extern const std::span<const std::string_view> UNIMPLEMENTED;

bool is_unimplemented(std::string_view key);

}  // namespace korvel::config
