/*
 * Turns write messages into engine writes and acknowledgements back into responses. The single
 * call and the stream share write_batch, which checks the document count, charges the budget and
 * takes a permit before it moves anything out of the message. The single call copies its
 * acknowledgement into the response, while the stream adds each one to a tally that is handed over
 * at the end.
 */
#include "server/service/write_handlers.h"

#include <utility>

#include "base/result.h"
#include "server/common/engine_call.h"
#include "server/service/query_conversion.h"
#include "server/state/engine.h"
#include "server/state/write_checks.h"

namespace korvel::server::service {
namespace {

// What a document takes beside its bytes while it is checked, stored and acknowledged, and beside
// what it took in its message, which is free by then.
constexpr uint64_t DOCUMENT_BYTES = 256;

// Moves the id, the text and the field values out of the wire document; the vector and the field
// names, which are map keys, are copied.
NewDocument to_engine_document(v1::Document& wire) {
  NewDocument document{.doc_id = std::move(*wire.mutable_doc_id()),
                       .text = std::move(*wire.mutable_text()),
                       .vector = {wire.vector().begin(), wire.vector().end()}};
  document.fields.reserve(wire.fields().size());
  for (auto& [name, value] : *wire.mutable_fields())
    document.fields.emplace_back(name, std::move(value));
  return document;
}

// Leaves nothing of them in the message.
std::vector<NewDocument> take_documents(v1::WriteRequest& wire) {
  // The swap makes the wire documents local, so they are destroyed on return, before the engine's
  // write starts, and the copied vectors are not held twice during it.
  google::protobuf::RepeatedPtrField<v1::Document> taken;
  taken.Swap(wire.mutable_documents());
  std::vector<NewDocument> documents;
  documents.reserve(static_cast<size_t>(taken.size()));
  for (v1::Document& document : taken) documents.push_back(to_engine_document(document));
  return documents;
}

CallResult<WriteAck> write_batch(Engine& engine, v1::WriteRequest& wire,
                                 base::RequestBudget& budget) {
  // Both sizes are read while the message is still whole. Three documents in a message of 10,000
  // bytes are charged 10,000 + 3 * 256 = 10,768.
  const auto count = static_cast<uint64_t>(wire.documents_size());
  if (const Status few = check_document_count(count); !few)
    return std::unexpected(into_status(few.error()));
  // Its documents become a record of about the same length. From here on the budget has no say, for
  // the write may be stored.
  if (!budget.charge(wire.ByteSizeLong() + count * DOCUMENT_BYTES))
    return std::unexpected(proto::status_of(budget.end()));
  // Taken after the charge, so that a batch beyond its budget uses no permit, and kept in scope
  // until the engine has answered.
  const auto place = EngineCallPermit::take_for_write();
  if (!place) return std::unexpected(into_status(place.error()));
  return engine_call([&] {
    return engine.write({.namespace_name = std::move(*wire.mutable_namespace_()),
                         .documents = take_documents(wire),
                         .mutation_id = std::move(*wire.mutable_mutation_id()),
                         .flush = wire.flush()});
  });
}

class WriteStream final : public proto::DataService::WriteSink {
 public:
  explicit WriteStream(Engine& engine) : engine_(engine) {
    tally_.set_commit_mode(commit_mode_tag(CommitMode::Memory));
  }

  // A failed batch returns before the tally is touched, which therefore describes acknowledged
  // batches alone.
  grpc::Status message(v1::WriteStreamRequest& request, base::RequestBudget& budget) override {
    if (!request.has_write()) return invalid_argument("WriteStreamRequest without write").error();
    const CallResult<WriteAck> ack = write_batch(engine_, *request.mutable_write(), budget);
    if (!ack) return ack.error();
    // This must precede count: the index is the number of messages so far, so the first batch gets
    // 0 before count raises the number to 1.
    list(*ack);
    count(*ack);
    return grpc::Status::OK;
  }

  grpc::Status end(v1::WriteStreamResponse& response) override {
    response = std::move(tally_);
    return grpc::Status::OK;
  }

 private:
  static constexpr int RESULTS_MAX = 1024;

  void list(const WriteAck& ack) {
    // The 1025th batch finds 1024 entries, so it only sets the flag; count still adds it to the
    // totals.
    if (tally_.results_size() == RESULTS_MAX) return tally_.set_results_truncated(true);
    v1::WriteResult& result = *tally_.add_results();
    result.set_index(tally_.messages_received());
    result.set_documents_written(ack.count);
    result.set_deduplicated(ack.deduplicated);
    result.set_sealed_segment(ack.seal_triggered);
  }

  void count(const WriteAck& ack) {
    tally_.set_messages_received(tally_.messages_received() + 1);
    tally_.set_documents_written(tally_.documents_written() + ack.count);
    // A deduplicated batch of 5 raises both document totals by 5, for it is counted as written
    // above too.
    if (ack.deduplicated)
      tally_.set_documents_deduplicated(tally_.documents_deduplicated() + ack.count);
    if (ack.seal_triggered) tally_.set_segments_sealed(tally_.segments_sealed() + 1);
    tally_.set_commit_mode(commit_mode_tag(ack.commit_mode));
  }

  Engine& engine_;
  v1::WriteStreamResponse tally_;
};

}  // namespace

CallResult<void> write(Engine& engine, v1::WriteRequest& request, v1::WriteResponse& response,
                       base::RequestBudget& budget) {
  KORVEL_TRY(ack, write_batch(engine, request, budget));
  response.set_documents_written(ack.count);
  response.set_deduplicated(ack.deduplicated);
  response.set_sealed_segment(ack.seal_triggered);
  response.set_commit_mode(commit_mode_tag(ack.commit_mode));
  for (const index::DocVersionId& version : ack.versions)
    fill_version(version, *response.add_versions());
  return {};
}

std::unique_ptr<proto::DataService::WriteSink> write_stream(Engine& engine) {
  return std::make_unique<WriteStream>(engine);
}

}  // namespace korvel::server::service
