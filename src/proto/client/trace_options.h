// How traces are exported, as OpenTelemetry's standard environment variables say. A number or a
// sampler that can't be read leaves its default in force, as that standard wants.
#pragma once

#include <chrono>
#include <cstddef>
#include <expected>
#include <string>
#include <utility>
#include <vector>

namespace korvel::proto {

struct TraceOptions {
  // The error never shows a header: they carry credentials.
  static std::expected<TraceOptions, std::string> from_environment();

  std::chrono::milliseconds timeout{10'000};  // of one export
  std::vector<std::pair<std::string, std::string>> headers;
  bool gzip = false;

  size_t queued_spans_max = 2048;  // further ones are dropped
  size_t batch_spans_max = 512;
  std::chrono::milliseconds schedule_delay{5'000};

  double sampled_share = 1;  // of all traces
  size_t span_attributes_max = 128;
  size_t span_events_max = 128;
  size_t event_attributes_max = 128;
};

}  // namespace korvel::proto
