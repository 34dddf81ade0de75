/*
 * Turns setting values into text and back, and tests them against constraints. parse_value picks a
 * reader by kind and yields a variant whose active alternative carries the kind from then on;
 * kind_of recovers it from the index. check compares such a value with its constraint and words
 * the failure, using debug_form for the constraint and name for the kind. Parsing does not consult
 * constraints, so a caller that needs a permitted value has to call check after parse_value.
 */
#include "config/setting.h"

#include <array>

#include <fmt/format.h>

#include "base/number_text.h"
#include "base/text.h"
#include "base/unicode.h"

namespace korvel::config {
namespace {

// std::visit with one lambda for each alternative.
template <typename... Cases>
struct Match : Cases... {
  using Cases::operator()...;
};

std::optional<SettingValue> parse_bool(std::string_view text) {
  if (text == "true" || text == "1" || text == "yes" || text == "on") return true;
  if (text == "false" || text == "0" || text == "no" || text == "off") return false;
  return std::nullopt;
}

// A number without a unit counts milliseconds, so "1500" is 1.5 seconds. Only whole numbers are
// read, and a single unit: "1h30m" gives none.
std::optional<SettingValue> parse_duration(std::string_view text) {
  text = base::trim_white_space(text);
  uint64_t unit_ms = 1;
  // Must be tested before the single letters: "250ms" also ends in s, and would be cut to "250m"
  // and refused.
  if (text.ends_with("ms")) {
    text.remove_suffix(2);
  } else if (text.ends_with('s')) {
    unit_ms = 1000;
    text.remove_suffix(1);
  } else if (text.ends_with('m')) {
    unit_ms = 60'000;
    text.remove_suffix(1);
  } else if (text.ends_with('h')) {
    unit_ms = 3'600'000;
    text.remove_suffix(1);
  }
  // The second trim allows white space between number and unit, as in "5 s".
  const auto count = base::parse_u64(base::trim_white_space(text));
  uint64_t ms;
  // The multiplication can overflow although the count itself fits: the largest u64 with the unit
  // s is refused here instead of wrapping around to a short duration.
  if (!count || __builtin_mul_overflow(*count, unit_ms, &ms)) return std::nullopt;
  // For 1500 ms this gives 1 second and 500 * 1'000'000 = 500'000'000 nanoseconds. The remainder
  // is at most 999 ms, so the product stays below one second and fits 32 bits.
  return SettingDuration{ms / 1000, static_cast<uint32_t>(ms % 1000 * 1'000'000)};
}

// Value must be exactly one of the alternatives of SettingValue, because its type decides the kind
// of the result.
template <typename Value>
std::optional<SettingValue> to_setting_value(const std::optional<Value>& value) {
  if (!value) return std::nullopt;
  return SettingValue(*value);
}

std::string debug_form(const Constraint& constraint) {
  return std::visit(Match{
                        [](std::monostate) -> std::string { return "None"; },
                        [](const U64Range& range) {
                          // Doubled braces are fmt's way to print a single one.
                          return fmt::format("U64Range {{ min: {}, max: {} }}", range.min,
                                             range.max);
                        },
                        [](const EnumWords& words) {
                          return fmt::format("Enum({})", base::quoted_list(words.words));
                        },
                    },
                    constraint);
}

}  // namespace

std::string_view name(SettingKind kind) {
  // Indexed by the enum's number without a bounds check, so the order must follow SettingKind, and
  // a new kind needs its word here and in debug_name.
  static constexpr auto NAMES =
      std::to_array<std::string_view>({"bool", "i64", "u64", "f64", "string", "duration", "enum"});
  return NAMES[static_cast<size_t>(kind)];
}

std::string_view debug_name(SettingKind kind) {
  static constexpr auto NAMES =
      std::to_array<std::string_view>({"Bool", "I64", "U64", "F64", "Str", "Duration", "Enum"});
  return NAMES[static_cast<size_t>(kind)];
}

std::string_view name(SettingScope scope) {
  static constexpr auto NAMES = std::to_array<std::string_view>(
      {"Startup", "CompileTime", "NodeRuntime", "ClusterRuntime", "NamespaceRuntime"});
  return NAMES[static_cast<size_t>(scope)];
}

// Holds only while SettingKind and the alternatives of SettingValue are in the same order; moving
// one without the other would mislabel values.
SettingKind kind_of(const SettingValue& value) { return static_cast<SettingKind>(value.index()); }

// Only floating-point numbers look at the precision. Durations come out in whole milliseconds with
// the rest cut off, so 400'000 nanoseconds show as 0ms.
std::string display(const SettingValue& value, std::optional<int> precision) {
  return std::visit(Match{
                        [](bool flag) -> std::string { return flag ? "true" : "false"; },
                        [](int64_t number) { return fmt::format("{}", number); },
                        [](uint64_t number) { return fmt::format("{}", number); },
                        [&](double number) {
                          return precision ? fmt::format("{:.{}f}", number, *precision)
                                           : base::display_number(number);
                        },
                        [](const std::string& text) { return text; },
                        [](const SettingDuration& duration) {
                          // Any u64 of seconds is allowed, so its milliseconds need more than 64
                          // bits.
                          const auto ms = static_cast<unsigned __int128>(duration.seconds) * 1000 +
                                          duration.nanoseconds / 1'000'000;
                          return fmt::format("{}ms", ms);
                        },
                        [](const EnumWord& choice) { return choice.word; },
                    },
                    value);
}

// The generic case takes bool and both integer types, whose plain display is already unambiguous.
// For the others the more specific lambda wins, adding quotes or a form that keeps what display
// drops, such as nanoseconds.
std::string debug_form(const SettingValue& value) {
  const std::string inner =
      std::visit(Match{
                     [&](const auto&) { return display(value); },
                     [](double number) { return base::debug_number(number); },
                     [](const std::string& text) { return base::quoted(text); },
                     [](const SettingDuration& duration) {
                       return base::duration_text(duration.seconds, duration.nanoseconds);
                     },
                     [](const EnumWord& choice) { return base::quoted(choice.word); },
                 },
                 value);
  return fmt::format("{}({})", debug_name(kind_of(value)), inner);
}

// A constraint that does not fit the value's kind is a failure, not a pass: an int64_t under a
// U64Range falls through both pairs to the last message, even if its number lies within the range.
std::expected<void, std::string> check(const Constraint& constraint, const SettingValue& value) {
  if (std::holds_alternative<std::monostate>(constraint)) return {};
  const auto* range = std::get_if<U64Range>(&constraint);
  const auto* number = std::get_if<uint64_t>(&value);
  if (range != nullptr && number != nullptr) {
    if (range->min <= *number && *number <= range->max) return {};
    return std::unexpected(
        fmt::format("must be in [{}, {}], got {}", range->min, range->max, *number));
  }
  const auto* allowed = std::get_if<EnumWords>(&constraint);
  const auto* choice = std::get_if<EnumWord>(&value);
  if (allowed != nullptr && choice != nullptr) {
    // Words are compared exactly, so LZ4 does not match lz4.
    for (const std::string_view word : allowed->words)
      if (word == choice->word) return {};
    return std::unexpected(
        fmt::format("not one of {}, got {}", base::quoted_list(allowed->words), choice->word));
  }
  return std::unexpected(fmt::format("constraint {} does not apply to a {} value",
                                     debug_form(constraint), name(kind_of(value))));
}

std::optional<SettingValue> parse_value(SettingKind kind, std::string_view text) {
  switch (kind) {
    case SettingKind::Bool:
      return parse_bool(text);
    case SettingKind::I64:
      return to_setting_value(base::parse_i64(text));
    case SettingKind::U64:
      return to_setting_value(base::parse_u64(text));
    case SettingKind::F64:
      return to_setting_value(base::parse_f64(text));
    case SettingKind::Str:
      return std::string(text);
    case SettingKind::Duration:
      return parse_duration(text);
    // Any word is taken, even an empty one, since the allowed words are known only to the
    // constraint; check has to refuse the wrong ones.
    case SettingKind::Enum:
      return EnumWord{std::string(text)};
  }
  // Reached only when kind holds a number that is none of the enumerators.
  return std::nullopt;
}

}  // namespace korvel::config
