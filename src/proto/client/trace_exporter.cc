/*
 * Turns finished spans into OTLP requests and sends them over gRPC. Spans enter through
 * Queue::take() on the threads that end them, where they are sampled and queued or dropped. A
 * single thread in Collector::run() takes them out in batches, encodes each batch and waits for
 * its call to end before it asks for the next. Closing the queue stops all of this: next_batch()
 * returns none, and a call under way is cancelled.
 */
#include "proto/client/trace_exporter.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

#include <grpcpp/generic/generic_stub.h>
#include <grpcpp/grpcpp.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "opentelemetry/trace_export.pb.h"
#include "proto/client/service_url.h"

namespace korvel::proto {
namespace {

using namespace std::chrono_literals;
using Attributes = google::protobuf::RepeatedPtrField<otlp::Attribute>;

// The call is made through a generic stub, which takes the method's path and a message that is
// already serialized.
constexpr const char* METHOD = "/opentelemetry.proto.collector.trace.v1.TraceService/Export";
constexpr const char* PRODUCT = "korvel";

// A collector refuses the whole batch for one text that is not UTF-8.
struct SetValue {
  otlp::Value& value;

  void operator()(const std::string& text) const {
    value.set_string_value(base::to_valid_utf8(text));
  }
  void operator()(bool flag) const { value.set_bool_value(flag); }
  void operator()(int64_t number) const { value.set_int_value(number); }
  // The integer of OTLP is signed, so numbers from 2^63 on are sent as text instead of turning
  // negative.
  void operator()(uint64_t number) const {
    number <= INT64_MAX ? value.set_int_value(number)
                        : value.set_string_value(std::to_string(number));
  }
  void operator()(double number) const { value.set_double_value(number); }
};

// Returns how many were left out.
size_t add_attributes(const std::vector<base::SpanField>& fields, size_t count_max,
                      Attributes& attributes) {
  const size_t count = std::min(fields.size(), count_max);
  for (size_t i = 0; i < count; ++i) {
    otlp::Attribute& attribute = *attributes.Add();
    attribute.set_key(fields[i].name);
    std::visit(SetValue{*attribute.mutable_value()}, fields[i].value);
  }
  return fields.size() - count;
}

void fill(otlp::Span& span, const base::SpanRecord& record, const TraceOptions& options) {
  // The two halves are appended one after the other, 16 bytes with the highest first.
  for (const uint64_t half : record.trace_id) base::put_be64(*span.mutable_trace_id(), half);
  base::put_be64(*span.mutable_span_id(), record.span_id);
  // 0 means that there is no parent. The field then stays empty, which marks the root of a trace.
  if (record.parent_id != 0) base::put_be64(*span.mutable_parent_span_id(), record.parent_id);
  span.set_name(base::to_valid_utf8(record.name));
  span.set_kind(otlp::Span::INTERNAL);
  span.set_start_time_unix_nano(record.start_ns);
  span.set_end_time_unix_nano(record.end_ns);
  span.set_dropped_attributes_count(
      add_attributes(record.fields, options.span_attributes_max, *span.mutable_attributes()));
  for (const base::SpanEvent& recorded : record.events) {
    otlp::Event& event = *span.add_events();
    event.set_time_unix_nano(recorded.time_ns);
    event.set_name(base::to_valid_utf8(recorded.name));
    add_attributes(recorded.fields, options.event_attributes_max, *event.mutable_attributes());
  }
  span.set_dropped_events_count(record.dropped_events);
}

// The whole batch shares one resource and one scope, so the service's name is sent once per
// request and not per span.
std::string encode(const std::vector<base::SpanRecord>& batch, const TraceOptions& options) {
  otlp::ExportRequest request;
  otlp::ResourceSpans& resource = *request.add_resource_spans();
  add_attributes({{"service.name", PRODUCT}}, 1,
                 *resource.mutable_resource()->mutable_attributes());
  otlp::ScopeSpans& scope = *resource.add_scope_spans();
  scope.mutable_scope()->set_name(PRODUCT);
  for (const base::SpanRecord& record : batch) fill(*scope.add_spans(), record, options);
  return request.SerializeAsString();
}

std::expected<std::shared_ptr<grpc::Channel>, std::string> open_channel(
    const std::string& endpoint) {
  KORVEL_TRY(url, ServiceUrl::parse(endpoint));
  grpc::ChannelArguments arguments;
  arguments.SetString(GRPC_ARG_DEFAULT_AUTHORITY, url.authority);
  // Otherwise the library would follow the proxy variables of the environment.
  arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
  // Else a collector that is back is found only after up to two minutes.
  arguments.SetInt(GRPC_ARG_MAX_RECONNECT_BACKOFF_MS, 5'000);
  // The channel connects when it is first used, so a collector that is down doesn't make start()
  // fail.
  return grpc::CreateCustomChannel(
      url.target, url.has_tls ? grpc::SslCredentials({}) : grpc::InsecureChannelCredentials(),
      arguments);
}

}  // namespace

class TraceExporter::Queue final : public base::SpanSink {
 public:
  explicit Queue(TraceOptions options) : options_(std::move(options)) {}

  const TraceOptions& options() const { return options_; }
  size_t events_max() const override { return options_.span_events_max; }

  // The upper 53 bits of the id's second half, scaled by 2^-53, give a number from 0 to just below
  // 1. So a share of 1 keeps every trace and 0 keeps none; with 0.25 those stay whose half is
  // below 2^62. This needs no lock, so spans that aren't sampled hold up nobody.
  void take(base::SpanRecord span) override {
    // By the trace's id, so that a trace is sent whole or not at all.
    if (static_cast<double>(span.trace_id[1] >> 11) * 0x1p-53 >= options_.sampled_share) return;
    std::lock_guard guard(mutex_);
    // When the queue is full, the new span is lost and the older ones stay.
    if (closed_ || spans_.size() >= options_.queued_spans_max) return;
    spans_.push_back(std::move(span));
    // Once, as the batch fills up. If the collector is busy sending and misses it, next_batch()
    // checks the size before it waits.
    if (spans_.size() == options_.batch_spans_max) wake_.notify_one();
  }

  // Waits for a full batch, or for the delay to pass. None once the queue is closed.
  std::optional<std::vector<base::SpanRecord>> next_batch() {
    std::unique_lock guard(mutex_);
    wake_.wait_for(guard, options_.schedule_delay,
                   [&] { return closed_ || spans_.size() >= options_.batch_spans_max; });
    // Comes before the spans are taken, so what is still queued at the end is dropped.
    if (closed_) return std::nullopt;
    std::vector<base::SpanRecord> batch;
    // What exceeds a batch stays queued. If that is again a full batch, the next call doesn't
    // wait. After a delay without spans the result is empty, which run() skips.
    for (; !spans_.empty() && batch.size() < options_.batch_spans_max; spans_.pop_front())
      batch.push_back(std::move(spans_.front()));
    return batch;
  }

  void close() {
    std::lock_guard guard(mutex_);
    // Set under the lock, so it can't fall between the waiting thread's check and its sleep, where
    // the wake-up would be lost.
    closed_ = true;
    wake_.notify_one();
  }
  bool is_closed() const { return closed_; }

 private:
  const TraceOptions options_;
  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<base::SpanRecord> spans_;  // guarded by `mutex_`
  // Written under `mutex_`, but atomic because is_closed() reads it without the lock.
  std::atomic<bool> closed_ = false;
};

// Keeps only a reference to the queue, which the exporter holds for longer.
class TraceExporter::Collector {
 public:
  Collector(const std::shared_ptr<grpc::Channel>& channel, Queue& queue)
      : stub_(channel), queue_(queue) {}

  void run() {
    while (const auto batch = queue_.next_batch()) {
      if (!batch->empty()) send(encode(*batch, queue_.options()));
    }
  }

 private:
  // A failure is not logged: that would be one more span to send.
  void send(const std::string& request) {
    const TraceOptions& options = queue_.options();
    // A context serves one call only, so each batch gets a new one.
    grpc::ClientContext context;
    context.set_deadline(std::chrono::system_clock::now() + options.timeout);
    for (const auto& [name, value] : options.headers) context.AddMetadata(name, value);
    if (options.gzip) context.set_compression_algorithm(GRPC_COMPRESS_GZIP);

    grpc::CompletionQueue completions;
    grpc::ByteBuffer response;
    grpc::Status status;
    const grpc::Slice bytes(request);
    const auto call =
        stub_.PrepareUnaryCall(&context, METHOD, grpc::ByteBuffer(&bytes, 1), &completions);
    call->StartCall();
    call->Finish(&response, &status, nullptr);
    void* tag;
    bool ok;
    // Looks up every 100 ms to see whether the queue was closed. Even after cancelling it has to
    // wait for the operation to come back, since gRPC writes to `response` and `status` on this
    // stack until then.
    while (completions.AsyncNext(&tag, &ok, std::chrono::system_clock::now() + 100ms) ==
           grpc::CompletionQueue::TIMEOUT) {
      if (queue_.is_closed()) context.TryCancel();
    }
  }

  grpc::GenericStub stub_;
  Queue& queue_;
};

TraceExporter::TraceExporter() = default;

// Tells the thread to stop before the members go. `thread_` is declared last and so is destroyed
// first, while the collector and the queue it uses still exist.
TraceExporter::~TraceExporter() { queue_->close(); }

std::expected<std::unique_ptr<TraceExporter>, std::string> TraceExporter::start(
    const std::string& endpoint, TraceOptions options) {
  KORVEL_TRY(channel, open_channel(endpoint));
  std::unique_ptr<TraceExporter> exporter(new TraceExporter);
  exporter->queue_ = std::make_shared<Queue>(std::move(options));
  exporter->collector_ = std::make_unique<Collector>(channel, *exporter->queue_);
  // Comes last, because the thread uses the collector and the queue at once. The collector is on
  // the heap, so the reference stays good when the exporter's pointer is moved. If no thread can
  // be started, the exporter is destroyed again, which needs `queue_` to be set.
  KORVEL_TRY_ASSIGN(exporter->thread_,
                    base::Thread::start("korvel-traces",
                                        [&collector = *exporter->collector_] { collector.run(); }));
  return exporter;
}

// Shares ownership, so a sink may outlive the exporter. The closed queue then discards what it is
// given.
std::shared_ptr<base::SpanSink> TraceExporter::sink() const { return queue_; }

}  // namespace korvel::proto
