/*
 * Builds the options for exporting traces from the OTEL_ variables of the environment. Numbers
 * that are missing or can't be read keep their defaults, and an unknown sampler counts as sampling
 * everything. Only malformed headers and an unknown compression make from_environment() fail.
 * Limits that depend on each other are read in a fixed order and then adjusted, so that the
 * exporter's thread can rely on them.
 */
#include "proto/client/trace_options.h"

#include <algorithm>
#include <ranges>

#include "base/env_text.h"
#include "base/hex.h"
#include "base/number_text.h"
#include "base/result.h"
#include "base/text.h"
#include "base/unicode.h"

namespace korvel::proto {
namespace {

// An empty variable counts as unset.
std::string variable(const std::string& name) {
  return std::string(base::trim_white_space(base::env_text(name.c_str()).value_or("")));
}

// The variable for traces goes before the one for all signals.
std::string exporter_variable(const std::string& name) {
  const std::string for_traces = variable("OTEL_EXPORTER_OTLP_TRACES_" + name);
  return for_traces.empty() ? variable("OTEL_EXPORTER_OTLP_" + name) : for_traces;
}

// The limit holds for the fallback too: 5000000000 becomes 2147483647.
uint64_t number_or(const std::string& text, uint64_t fallback) {
  return std::min<uint64_t>(base::parse_u64(text).value_or(fallback), INT32_MAX);
}

// A timeout of 0 is none.
std::chrono::milliseconds timeout_or(const std::string& text, uint64_t fallback_ms) {
  // "None" becomes INT32_MAX milliseconds, almost 25 days, which can still be added to a clock's
  // time and compared with other timeouts.
  const uint64_t ms = number_or(text, fallback_ms);
  return std::chrono::milliseconds(ms == 0 ? INT32_MAX : ms);
}

// "a%20b" becomes "a b". A '%' without two hex digits behind it, as in "%zz" or a final "%4", is
// kept as it is.
std::string percent_decoded(std::string_view text) {
  std::string decoded;
  for (size_t at = 0; at < text.size(); ++at) {
    const auto digit = [&](size_t i) {
      return i < text.size() ? base::hex_digit_value(text[i]) : -1;
    };
    if (text[at] == '%' && digit(at + 1) >= 0 && digit(at + 2) >= 0) {
      decoded += static_cast<char>(digit(at + 1) * 16 + digit(at + 2));
      // The loop's own step passes the third character.
      at += 2;
    } else {
      decoded += text[at];
    }
  }
  return decoded;
}

// The gRPC library ends the process on anything else.
bool can_be_sent(std::string_view name, std::string_view value) {
  const auto is_name_character = [](char c) {
    return base::is_ascii_letter(c) || base::is_ascii_digit(c) || c == '-' || c == '_' || c == '.';
  };
  return !name.empty() && std::ranges::all_of(name, is_name_character) &&
         std::ranges::all_of(value, [](char c) { return c >= ' ' && c <= '~'; });
}

// name=value,name=value
std::expected<decltype(TraceOptions::headers), std::string> parse_headers(const std::string& text) {
  decltype(TraceOptions::headers) headers;
  for (const auto part : std::views::split(text, ',')) {
    const std::string_view item = base::trim_white_space({part.begin(), part.end()});
    // Allows for a comma at the end or two in a row.
    if (item.empty()) continue;
    const size_t equals = item.find('=');
    // Without a '=' both parts are the whole item, as npos + 1 is 0. That case is refused below.
    std::string name = base::to_ascii_lower_case(base::trim_white_space(item.substr(0, equals)));
    // Decoded only after splitting, so a value can contain a comma as "%2C". Only the first '='
    // separates: "a=b=c" gives "b=c".
    std::string value = percent_decoded(base::trim_white_space(item.substr(equals + 1)));
    // The message has the header's position, without counting empty items, and not its text, which
    // may be a credential.
    if (equals == item.npos || !can_be_sent(name, value)) {
      return std::unexpected(
          "header " + std::to_string(headers.size() + 1) +
          " of OTEL_EXPORTER_OTLP_[TRACES_]HEADERS is not name=value in printable ASCII");
    }
    headers.emplace_back(std::move(name), std::move(value));
  }
  return headers;
}

// No trace comes from outside the node, so a span's parent always has made the same choice.
double sampled_share_of(std::string_view sampler, const std::string& argument) {
  // "parentbased_traceidratio" is treated like "traceidratio".
  if (sampler.starts_with("parentbased_")) sampler.remove_prefix(sampler.find('_') + 1);
  if (sampler == "always_off") return 0;
  const double share = sampler == "traceidratio" ? base::parse_f64(argument).value_or(1) : 1;
  // Written so that NaN fails as well and gives 1, like any share outside 0 to 1.
  return share >= 0 && share <= 1 ? share : 1;
}

}  // namespace

std::expected<TraceOptions, std::string> TraceOptions::from_environment() {
  TraceOptions options;
  // The shorter of the two applies. A 0 in one of them therefore leaves the other in force.
  options.timeout = std::min(timeout_or(exporter_variable("TIMEOUT"), options.timeout.count()),
                             timeout_or(variable("OTEL_BSP_EXPORT_TIMEOUT"), 30'000));
  KORVEL_TRY_ASSIGN(options.headers, parse_headers(exporter_variable("HEADERS")));
  const std::string compression = exporter_variable("COMPRESSION");
  options.gzip = compression == "gzip";
  if (!options.gzip && !compression.empty() && compression != "none")
    return std::unexpected("unknown compression " + base::quoted(compression));

  const auto read = [](const char* name, size_t& number) {
    number = number_or(variable(name), number);
  };
  read("OTEL_BSP_MAX_QUEUE_SIZE", options.queued_spans_max);
  read("OTEL_BSP_MAX_EXPORT_BATCH_SIZE", options.batch_spans_max);
  // A batch larger than the queue would never fill up, and each one would wait for the whole
  // delay. With a batch of 0, next_batch() would return empty ones without ever waiting.
  options.batch_spans_max =
      std::max<size_t>(std::min(options.batch_spans_max, options.queued_spans_max), 1);
  // At 0 the exporter's thread would spin while there is nothing to send.
  options.schedule_delay = std::chrono::milliseconds(std::max<uint64_t>(
      number_or(variable("OTEL_BSP_SCHEDULE_DELAY"), options.schedule_delay.count()), 1));

  options.sampled_share =
      sampled_share_of(variable("OTEL_TRACES_SAMPLER"), variable("OTEL_TRACES_SAMPLER_ARG"));
  read("OTEL_ATTRIBUTE_COUNT_LIMIT", options.span_attributes_max);
  // The general limit has to be read first, as it is the fallback for both specific ones. With 10
  // in general and 20 for spans, events keep 10.
  options.event_attributes_max = options.span_attributes_max;
  read("OTEL_SPAN_ATTRIBUTE_COUNT_LIMIT", options.span_attributes_max);
  read("OTEL_SPAN_EVENT_COUNT_LIMIT", options.span_events_max);
  read("OTEL_EVENT_ATTRIBUTE_COUNT_LIMIT", options.event_attributes_max);
  return options;
}

}  // namespace korvel::proto
