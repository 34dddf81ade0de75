// Sends the spans of a node to an OTLP collector, in batches, from one thread of its own. Whoever
// ends a span only queues it. A collector that is slow or gone costs spans and nothing else: the
// queue is bounded, and a batch is sent once.
//
// Threads: any may hand spans to the sink, also after the exporter has gone.
#pragma once

#include <expected>
#include <memory>
#include <string>

#include "base/log_span.h"
#include "base/thread.h"
#include "proto/client/trace_options.h"

namespace korvel::proto {

class TraceExporter {
 public:
  // `endpoint` is an http URL, or an https URL for TLS with the system's certificates.
  static std::expected<std::unique_ptr<TraceExporter>, std::string> start(
      const std::string& endpoint, TraceOptions options);
  // What has not been sent yet is dropped.
  ~TraceExporter();

  std::shared_ptr<base::SpanSink> sink() const;

 private:
  class Queue;
  class Collector;

  TraceExporter();

  std::shared_ptr<Queue> queue_;
  std::unique_ptr<Collector> collector_;
  base::Thread thread_;
};

}  // namespace korvel::proto
