// A named stretch of one thread's work. Events that the thread logs meanwhile belong to it: on the
// console they show its name and fields, and in a trace they are its events.
//
//   LogSpan span(LogLevel::Info, "server", "fanout", {{"namespace", name}});
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/log.h"

namespace korvel::base {

struct SpanField {
  std::string name;
  std::variant<std::string, bool, int64_t, uint64_t, double> value;
};

struct SpanEvent {
  int64_t time_ns;
  std::string name;
  std::vector<SpanField> fields;
};

struct SpanRecord {
  std::array<uint64_t, 2> trace_id{};  // random, and shared with the spans around it
  uint64_t span_id = 0;
  uint64_t parent_id = 0;  // 0 for none
  std::string name;
  int64_t start_ns = 0;
  int64_t end_ns = 0;
  std::vector<SpanField> fields;
  std::vector<SpanEvent> events;
  uint32_t dropped_events = 0;
};

// Where spans go when they have ended. Called from any thread; it must not block, nor log.
class SpanSink {
 public:
  virtual ~SpanSink() = default;
  // A span's further events are only counted.
  virtual size_t events_max() const = 0;
  virtual void take(SpanRecord span) = 0;
};

// In place of start_logging(): nothing goes to the console. An event outside any span goes to the
// sink as a span of no length. False if logging has been started before.
bool start_tracing(LogFilter filter, std::shared_ptr<SpanSink> sink);

// Lives on the stack of one thread. Where its level is not enabled it costs one comparison.
class LogSpan {
 public:
  LogSpan(LogLevel level, std::string_view module, std::string_view name,
          std::initializer_list<LogField> fields = {});
  ~LogSpan();
  LogSpan(const LogSpan&) = delete;
  LogSpan& operator=(const LogSpan&) = delete;

 private:
  bool is_open_;
};

}  // namespace korvel::base
