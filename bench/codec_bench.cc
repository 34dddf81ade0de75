// Reading and writing messages: the raw-bytes check beside the parser behind it, and encoding.
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <grpcpp/support/proto_buffer_reader.h>

#include "korvel/v1/data_service.pb.h"
#include "korvel/v1/query.pb.h"
#include "proto/codec/message_codec.h"
#include "proto/codec/wire_check.h"

namespace korvel::proto {
namespace {

using google::protobuf::Message;

// Adds whole units, so a text may exceed length: 27 bytes repeated for 4,000 give 149 x 27 =
// 4,023. An empty unit is allowed only with length 0, as for VECTORS, where the loop is not
// entered.
std::string repeated(std::string_view unit, size_t length) {
  std::string text;
  while (text.size() < length) text += unit;
  return text;
}

v1::WriteRequest batch(int documents, std::string_view unit, size_t text_bytes, int dimension) {
  v1::WriteRequest request;
  request.set_namespace_("articles");
  for (int i = 0; i < documents; ++i) {
    v1::Document& document = *request.add_documents();
    document.set_doc_id("document-" + std::to_string(i));
    document.set_text(repeated(unit, text_bytes));
    (*document.mutable_fields())["language"] = "en";
    (*document.mutable_fields())["published"] = "2026-12-26";
    // Sevenths, so that most values are not whole numbers. A dimension of 0 leaves the vector
    // empty.
    for (int k = 0; k < dimension; ++k) document.add_vector(static_cast<float>(k) / 7);
  }
  return request;
}

// The first call builds all six messages, whichever is asked for, and they stay until the process
// ends. Callers therefore fetch their sample before the timed loop. kind is not checked and must
// be 0 to 5.
const Message& sample(int64_t kind) {
  static const v1::WriteRequest ENGLISH = batch(4000, "The quick brown fox jumps. ", 4000, 0);
  static const v1::WriteRequest MIXED = batch(4000, "Größe 日本語 мир ", 4000, 0);
  static const v1::WriteRequest VECTORS = batch(4000, "", 0, 768);
  // Many documents of five bytes, so that the cost for each message and field outweighs that for
  // each byte of text.
  static const v1::WriteRequest SHORT = batch(60000, "short", 5, 0);
  static const v1::QueryRequest QUERY = [] {
    v1::QueryRequest query;
    query.set_namespace_("articles");
    query.set_query("quick AND fox");
    query.set_k(10);
    return query;
  }();
  static const v1::IdScoreBlock IDS = [] {
    v1::IdScoreBlock block;
    for (int i = 0; i < 8192; ++i) {
      block.add_doc_ids("document-" + std::to_string(i));
      block.add_scores(static_cast<float>(i));
    }
    return block;
  }();
  // The order is shared with NAMES in finish() and with the ranges 0 to 5 below; a new sample has
  // to be added in all of them.
  const Message* const samples[] = {&ENGLISH, &MIXED, &VECTORS, &SHORT, &QUERY, &IDS};
  return *samples[kind];
}

// In slices, as large messages arrive.
grpc::ByteBuffer received(const Message& message) {
  const std::string bytes = message.SerializeAsString();
  std::vector<grpc::Slice> slices;
  // The last slice takes what is left: 40,000 bytes make slices of 16,384, 16,384 and 7,232. Each
  // slice copies its part, so bytes may go out of scope on return.
  for (size_t at = 0; at < bytes.size(); at += 16384)
    slices.emplace_back(bytes.data() + at, std::min<size_t>(16384, bytes.size() - at));
  return {slices.data(), slices.size()};
}

// The serialized size is the measure in all four benchmarks, so their rates can be compared for
// the same sample.
void finish(benchmark::State& state, const Message& message) {
  static constexpr const char* NAMES[] = {"english", "mixed", "vectors", "short", "query", "ids"};
  state.SetLabel(NAMES[state.range(0)]);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * message.ByteSizeLong()));
}

void check(benchmark::State& state) {
  const Message& message = sample(state.range(0));
  grpc::ByteBuffer bytes = received(message);
  for (auto _ : state) {
    // Reading uses up the reader, so each iteration needs a new one over the same buffer.
    grpc::ProtoBufferReader input(&bytes);
    benchmark::DoNotOptimize(
        check_wire(input, bytes.Length(), *message.GetDescriptor(), StringCheck::SKIP));
  }
  finish(state, message);
}
BENCHMARK(check)->DenseRange(0, 5);

void parse(benchmark::State& state) {
  const Message& message = sample(state.range(0));
  grpc::ByteBuffer bytes = received(message);
  for (auto _ : state) {
    // New() gives an empty message of the same concrete type. Creating and freeing it is timed
    // here as in decode_received, which keeps the two comparable.
    const std::unique_ptr<Message> parsed(message.New());
    grpc::ProtoBufferReader input(&bytes);
    benchmark::DoNotOptimize(parsed->ParseFromZeroCopyStream(&input));
  }
  finish(state, message);
}
BENCHMARK(parse)->DenseRange(0, 5);

void decode_received(benchmark::State& state) {
  const Message& message = sample(state.range(0));
  const grpc::ByteBuffer bytes = received(message);
  for (auto _ : state) {
    const std::unique_ptr<Message> decoded(message.New());
    benchmark::DoNotOptimize(decode(bytes, *decoded).ok());
  }
  finish(state, message);
}
BENCHMARK(decode_received)->DenseRange(0, 5);

// The encoded buffer is a temporary, so freeing it is part of the time.
void encode_sample(benchmark::State& state) {
  const Message& message = sample(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(encode(message).Length());
  finish(state, message);
}
BENCHMARK(encode_sample)->DenseRange(0, 5);

}  // namespace
}  // namespace korvel::proto
