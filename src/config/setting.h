// What a setting is made of: its typed value, the constraint that a value must pass, and the texts
// in which messages, dumps and the manual show both. Everything here is a plain value.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace korvel::config {

// The type of a setting's value; equals the index of the matching SettingValue alternative.
enum class SettingKind : uint8_t {
  Bool = 0,
  I64 = 1,
  U64 = 2,
  F64 = 3,
  Str = 4,
  Duration = 5,
  Enum = 6,
};

// "u64", "string": as messages name a kind.
std::string_view name(SettingKind kind);
// "U64", "Str": as the manual names it.
std::string_view debug_name(SettingKind kind);

struct SettingDuration {
  uint64_t seconds = 0;
  uint32_t nanoseconds = 0;  // below one second

  bool operator==(const SettingDuration&) const = default;
};

// One of the words that a setting allows; a type of its own so that it never mixes with free text.
struct EnumWord {
  std::string word;

  bool operator==(const EnumWord&) const = default;
};

using SettingValue =
    std::variant<bool, int64_t, uint64_t, double, std::string, SettingDuration, EnumWord>;

SettingKind kind_of(const SettingValue& value);

// The value as people write it: 512, info, 1500ms. `precision` fixes the digits after the point of
// a floating-point number; without it they are the fewest that read back as the same number.
std::string display(const SettingValue& value, std::optional<int> precision = std::nullopt);
// The value with its kind: U64(512), Enum("info"), Duration(1.5s).
std::string debug_form(const SettingValue& value);

struct U64Range {
  uint64_t min = 0;  // both ends are allowed
  uint64_t max = 0;
};

struct EnumWords {
  std::span<const std::string_view> words;  // lives as long as the process
};

// The test that a setting's value must pass; monostate lets every value pass.
using Constraint = std::variant<std::monostate, U64Range, EnumWords>;

// Why `value` fails the constraint, as the end of a message.
std::expected<void, std::string> check(const Constraint& constraint, const SettingValue& value);

// When a setting may change.
enum class SettingScope : uint8_t {
  Startup = 0,
  CompileTime = 1,
  NodeRuntime = 2,
  ClusterRuntime = 3,
  NamespaceRuntime = 4,
};

std::string_view name(SettingScope scope);

// Reads a value of `kind` from text; none when the text is not of that kind. Only durations are
// trimmed, and letter case always counts.
std::optional<SettingValue> parse_value(SettingKind kind, std::string_view text);

}  // namespace korvel::config
