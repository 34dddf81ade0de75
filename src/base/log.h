// Log events for the operator: a level, the module they come from, a message and fields. Nothing is
// written until start_logging() is called, which only a serving node does; a disabled event costs
// one comparison. Callable from any thread.
//
//   log_event(LogLevel::Warn, "storage", "segment is unreadable", {{"segment", name}});
//   log_info("server", "opened {} segments", count);
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include <fmt/core.h>

namespace korvel::base {

enum class LogLevel : uint8_t { Trace, Debug, Info, Warn, Error, Off };

// One name and value of an event; a text is borrowed for the length of the call and printed quoted.
struct LogField {
  std::string_view name;
  std::variant<std::string_view, bool, int64_t, uint64_t, double> value;

  LogField(std::string_view name, std::string_view text) : name(name), value(text) {}
  LogField(std::string_view name, const char* text) : LogField(name, std::string_view(text)) {}
  LogField(std::string_view name, const std::string& text)
      : LogField(name, std::string_view(text)) {}
  LogField(std::string_view name, bool flag) : name(name), value(flag) {}
  LogField(std::string_view name, std::floating_point auto number)
      : name(name), value(static_cast<double>(number)) {}
  LogField(std::string_view name, std::signed_integral auto number)
      : name(name), value(static_cast<int64_t>(number)) {}
  LogField(std::string_view name, std::unsigned_integral auto number)
      : name(name), value(static_cast<uint64_t>(number)) {}
};

// Which events are written: comma-separated directives, each a level for everything or
// "module=level". The longest module name that an event's module begins with decides.
class LogFilter {
 public:
  // Unreadable directives are left out and, where `refused` is given, appended to it.
  static LogFilter parse(std::string_view text, std::vector<std::string>* refused = nullptr);

  bool allows(LogLevel level, std::string_view module) const;
  // The lowest level that any module lets through.
  LogLevel lowest() const;

 private:
  struct Directive {
    std::string module;
    LogLevel level;
  };
  // The longest module names first; the level for everything has an empty one.
  std::vector<Directive> directives_;
};

enum class LogDestination : uint8_t { Stderr, Stdout };

// Starts writing events, one line each. Colours are used unless the environment variable NO_COLOR
// is set and not empty. The first call decides for the life of the process; later ones change
// nothing.
void start_logging(LogFilter filter, LogDestination destination = LogDestination::Stderr);

namespace detail {
// The lowest level that any module lets through; Off until logging starts.
inline std::atomic<LogLevel> log_threshold{LogLevel::Off};
}  // namespace detail

bool log_enabled_for(LogLevel level, std::string_view module);

inline bool log_enabled(LogLevel level, std::string_view module) {
  return level >= detail::log_threshold.load(std::memory_order_relaxed) &&
         log_enabled_for(level, module);
}

// Writes the event if its level is enabled for the module.
void log_event(LogLevel level, std::string_view module, std::string_view message,
               std::initializer_list<LogField> fields = {});

template <typename... Arguments>
void log_format(LogLevel level, std::string_view module, fmt::format_string<Arguments...> format,
                Arguments&&... arguments) {
  if (log_enabled(level, module))
    log_event(level, module, fmt::format(format, std::forward<Arguments>(arguments)...));
}
template <typename... Arguments>
void log_debug(std::string_view module, fmt::format_string<Arguments...> format,
               Arguments&&... arguments) {
  log_format(LogLevel::Debug, module, format, std::forward<Arguments>(arguments)...);
}
template <typename... Arguments>
void log_info(std::string_view module, fmt::format_string<Arguments...> format,
              Arguments&&... arguments) {
  log_format(LogLevel::Info, module, format, std::forward<Arguments>(arguments)...);
}
template <typename... Arguments>
void log_warn(std::string_view module, fmt::format_string<Arguments...> format,
              Arguments&&... arguments) {
  log_format(LogLevel::Warn, module, format, std::forward<Arguments>(arguments)...);
}
template <typename... Arguments>
void log_error(std::string_view module, fmt::format_string<Arguments...> format,
               Arguments&&... arguments) {
  log_format(LogLevel::Error, module, format, std::forward<Arguments>(arguments)...);
}

}  // namespace korvel::base
