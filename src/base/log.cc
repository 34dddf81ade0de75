/*
 * Filters log events and sends them either to a console logger or, as parts of spans, to a
 * SpanSink. install() publishes one Logging for the whole process, and the first caller wins. An
 * event passes the threshold, then the filter, and is then printed as a line or stored in the
 * thread's innermost span. LogSpan pushes and pops the thread-local stack open_spans, which gives
 * console lines their prefix and new spans their trace and parent ids. A finished span reaches the
 * sink from the destructor.
 */
#include "base/log.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <random>

#include <spdlog/logger.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/ansicolor_sink.h>

#include "base/clock.h"
#include "base/env_text.h"
#include "base/log_span.h"
#include "base/text.h"

namespace korvel::base {

namespace {

// Has either a console or a sink.
struct Logging {
  LogFilter filter;
  std::unique_ptr<spdlog::logger> logger;
  std::shared_ptr<SpanSink> sink;
};

// Set once and never freed: threads may log until the process is gone.
std::atomic<const Logging*> logging{nullptr};

// The spans that this thread is in, the innermost last.
thread_local std::vector<SpanRecord> open_spans;

// Indexed by the value of LogLevel, in both directions, so the order must be that of the enum.
constexpr std::string_view LEVEL_NAMES[] = {"trace", "debug", "info", "warn", "error", "off"};

// Exact match: "INFO" and "warning" name no level.
std::optional<LogLevel> level_named(std::string_view name) {
  for (size_t i = 0; i < std::size(LEVEL_NAMES); ++i)
    if (LEVEL_NAMES[i] == name) return static_cast<LogLevel>(i);
  return std::nullopt;
}

spdlog::level::level_enum spdlog_level(LogLevel level) {
  switch (level) {
    case LogLevel::Trace:
      return spdlog::level::trace;
    case LogLevel::Debug:
      return spdlog::level::debug;
    case LogLevel::Info:
      return spdlog::level::info;
    case LogLevel::Warn:
      return spdlog::level::warn;
    case LogLevel::Error:
      return spdlog::level::err;
    case LogLevel::Off:
      break;
  }
  return spdlog::level::off;
}

std::string_view trimmed(std::string_view text) {
  while (!text.empty() && text.front() == ' ') text.remove_prefix(1);
  while (!text.empty() && text.back() == ' ') text.remove_suffix(1);
  return text;
}

// An event stays one line whatever its text holds: nobody outside can make up events of his own.
void append_one_line(std::string& out, std::string_view text) {
  for (const char c : text) {
    // The cast matters: where char is signed, bytes of UTF-8 text from 0x80 up would be negative
    // and count as control characters.
    if (static_cast<uint8_t>(c) >= ' ' && c != 0x7F) {
      out += c;
    } else {
      const std::string literal = quoted({&c, 1});
      // Drops the first and last character of the literal, the quotes, and keeps the escape
      // between them.
      out.append(literal, 1, literal.size() - 2);
    }
  }
}

// Serves both LogField and SpanField: the std::string of an owned field converts to the
// string_view overload.
struct ValueText {
  std::string operator()(std::string_view text) const { return quoted(text); }
  std::string operator()(bool flag) const { return flag ? "true" : "false"; }
  std::string operator()(double number) const { return display_number(number); }
  std::string operator()(int64_t number) const { return std::to_string(number); }
  std::string operator()(uint64_t number) const { return std::to_string(number); }
};

// name=value name=value
template <typename Fields>
std::string fields_text(const Fields& fields) {
  std::string text;
  for (const auto& field : fields) {
    if (!text.empty()) text += ' ';
    text.append(field.name).append("=").append(std::visit(ValueText(), field.value));
  }
  return text;
}

// Spans come first, the outermost leading. An event "done" of module "server" inside a span
// "fanout" with shards=3 gives "fanout{shards=3}: server: done".
std::string console_line(std::string_view module, std::string_view message,
                         std::initializer_list<LogField> fields) {
  std::string line;
  for (const SpanRecord& span : open_spans)
    line += fmt::format("{}{{{}}}: ", span.name, fields_text(span.fields));
  line.append(module).append(": ");
  append_one_line(line, message);
  if (fields.size() > 0) line.append(" ").append(fields_text(fields));
  return line;
}

// Turns borrowed text into a std::string, because a span outlives the call whose text it was
// given. Other values are copied as they are.
struct OwnedValue {
  using Value = decltype(SpanField::value);
  Value operator()(std::string_view text) const { return std::string(text); }
  Value operator()(auto number) const { return number; }
};

std::vector<SpanField> owned(std::initializer_list<LogField> fields) {
  std::vector<SpanField> copies;
  for (const LogField& field : fields)
    copies.push_back({std::string(field.name), std::visit(OwnedValue(), field.value)});
  return copies;
}

// Never 0, which stands for no id.
uint64_t random_id() {
  // One generator per thread, seeded on first use, so drawing an id takes no lock.
  thread_local std::mt19937_64 generator = [] {
    std::random_device device;
    std::seed_seq seed{device(), device(), device(), device()};
    return std::mt19937_64(seed);
  }();
  return std::max<uint64_t>(generator(), 1);
}

// Does not touch open_spans; the caller pushes the result or hands it on. Start and end are the
// same instant, so a span that is sent off at once has no length.
SpanRecord begin_span(std::string_view name, std::vector<SpanField> fields) {
  SpanRecord span;
  span.trace_id =
      open_spans.empty() ? std::array{random_id(), random_id()} : open_spans.back().trace_id;
  span.span_id = random_id();
  span.parent_id = open_spans.empty() ? 0 : open_spans.back().span_id;
  span.name = name;
  span.start_ns = span.end_ns = wall_clock_ns();
  span.fields = std::move(fields);
  return span;
}

void trace_event(SpanSink& sink, LogLevel level, std::string_view module, std::string_view message,
                 std::vector<SpanField> fields) {
  // Level and module have no place of their own in a span, so they travel as fields after the
  // caller's.
  fields.push_back({"level", std::string(LEVEL_NAMES[std::to_underlying(level)])});
  fields.push_back({"target", std::string(module)});
  if (open_spans.empty()) return sink.take(begin_span(message, std::move(fields)));
  SpanRecord& span = open_spans.back();
  if (span.events.size() < sink.events_max()) {
    span.events.push_back({wall_clock_ns(), std::string(message), std::move(fields)});
  } else {
    ++span.dropped_events;
  }
}

bool install(Logging wanted) {
  // Read before the filter is moved away.
  const LogLevel lowest = wanted.filter.lowest();
  auto started = std::make_unique<Logging>(std::move(wanted));
  const Logging* none = nullptr;
  // Succeeds only while the pointer is still null. A later caller gets false, and its Logging is
  // freed by the unique_ptr.
  if (!logging.compare_exchange_strong(none, started.get())) return false;
  started.release();  // NOLINT: kept for the life of the process
  // Stored last: until then the threshold is Off and events stop at the first comparison. A thread
  // that sees the new threshold early still finds either null or a complete Logging in
  // log_enabled_for().
  detail::log_threshold.store(lowest, std::memory_order_release);
  return true;
}

}  // namespace

// Reads "info,storage=debug" as two directives: an empty module name at Info and "storage" at
// Debug. Empty items between commas are skipped without being reported. Spaces are trimmed around
// an item but not around its '=', so "storage = debug" is refused.
LogFilter LogFilter::parse(std::string_view text, std::vector<std::string>* refused) {
  LogFilter filter;
  while (!text.empty()) {
    const size_t comma = text.find(',');
    const std::string_view item = trimmed(text.substr(0, comma));
    text.remove_prefix(comma == std::string_view::npos ? text.size() : comma + 1);
    if (item.empty()) continue;

    const size_t equals = item.find('=');
    const bool for_module = equals != std::string_view::npos;
    const std::string_view module = for_module ? item.substr(0, equals) : std::string_view();
    const auto level = level_named(for_module ? item.substr(equals + 1) : item);
    if (!level || (for_module && module.empty())) {
      if (refused != nullptr) refused->emplace_back(item);
      continue;
    }
    // A later directive replaces an earlier one for the same module.
    std::erase_if(filter.directives_, [&](const Directive& one) { return one.module == module; });
    filter.directives_.push_back({std::string(module), *level});
  }
  // allows() stops at the first match, so longer names must come first. The empty name, a prefix
  // of any module, ends up last.
  std::ranges::stable_sort(filter.directives_, std::ranges::greater(),
                           [](const Directive& one) { return one.module.size(); });
  return filter;
}

bool LogFilter::allows(LogLevel level, std::string_view module) const {
  for (const Directive& one : directives_)
    if (module.starts_with(one.module)) return level >= one.level && level != LogLevel::Off;
  return false;
}

LogLevel LogFilter::lowest() const {
  // Stays Off when there are no directives, which keeps the threshold closed.
  LogLevel lowest = LogLevel::Off;
  for (const Directive& one : directives_) lowest = std::min(lowest, one.level);
  return lowest;
}

void start_logging(LogFilter filter, LogDestination destination) {
  const auto colors = env_text("NO_COLOR").value_or("").empty() ? spdlog::color_mode::always
                                                                : spdlog::color_mode::never;
  std::shared_ptr<spdlog::sinks::sink> sink;
  if (destination == LogDestination::Stdout)
    sink = std::make_shared<spdlog::sinks::ansicolor_stdout_sink_mt>(colors);
  else
    sink = std::make_shared<spdlog::sinks::ansicolor_stderr_sink_mt>(colors);
  auto logger = std::make_unique<spdlog::logger>("korvel", std::move(sink));
  // The filter has already chosen; spdlog's own default of info would drop debug and trace events.
  logger->set_level(spdlog::level::trace);
  // The pattern ends the time in Z, so it must be formatted as UTC rather than spdlog's default
  // local time.
  logger->set_formatter(std::make_unique<spdlog::pattern_formatter>(
      "%Y-%m-%dT%H:%M:%S.%fZ %^%7l%$ %v", spdlog::pattern_time_type::utc));
  install({std::move(filter), std::move(logger), nullptr});
}

bool start_tracing(LogFilter filter, std::shared_ptr<SpanSink> sink) {
  return install({std::move(filter), nullptr, std::move(sink)});
}

bool log_enabled_for(LogLevel level, std::string_view module) {
  const Logging* const started = logging.load(std::memory_order_acquire);
  return started != nullptr && started->filter.allows(level, module);
}

void log_event(LogLevel level, std::string_view module, std::string_view message,
               std::initializer_list<LogField> fields) {
  if (!log_enabled(level, module)) return;
  // Not null here, since log_enabled() has just found a Logging that stays for good.
  const Logging& started = *logging.load(std::memory_order_acquire);
  if (started.sink) {
    trace_event(*started.sink, level, module, message, owned(fields));
  } else {
    started.logger->log(spdlog_level(level), console_line(module, message, fields));
  }
}

// The decision is kept in is_open_, so that the destructor pops exactly when this pushed. Spans
// must end in the reverse order of their start, as objects on one stack do.
LogSpan::LogSpan(LogLevel level, std::string_view module, std::string_view name,
                 std::initializer_list<LogField> fields)
    : is_open_(log_enabled(level, module)) {
  if (is_open_) open_spans.push_back(begin_span(name, owned(fields)));
}

LogSpan::~LogSpan() {
  if (!is_open_) return;
  SpanRecord span = std::move(open_spans.back());
  open_spans.pop_back();
  span.end_ns = wall_clock_ns();
  // With console logging there is no sink, and the span is simply dropped: it was needed only as a
  // prefix.
  if (const auto& sink = logging.load(std::memory_order_acquire)->sink) sink->take(std::move(span));
}

}  // namespace korvel::base
