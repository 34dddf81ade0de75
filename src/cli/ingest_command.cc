#include "cli/ingest_command.h"

#include <chrono>
#include <tuple>

#include <fcntl.h>
#include <fmt/core.h>

#include "base/file.h"
#include "base/result.h"
#include "cli/ingest_file.h"
#include "cli/server_connection.h"

namespace korvel::cli {
namespace {

// Mostly it is refused because the namespace exists. Any other reason will fail the first write.
CommandResult offer_namespace(const Ingest& arguments) {
  KORVEL_TRY(client, connect_namespace_service(arguments.server));
  v1::CreateNamespaceRequest request;
  request.set_name(arguments.namespace_name);
  std::ignore = client.create_namespace(request).result();
  return {};
}

// The file is read on this thread: sending returns at once while the batch before has left, so the
// next one is parsed while the node writes.
std::expected<uint64_t, ErrorChain> send_batches(const Ingest& arguments, base::File file,
                                                 proto::WriteStream& upload) {
  v1::WriteStreamRequest message;
  v1::WriteRequest& write = *message.mutable_write();
  write.set_namespace_(arguments.namespace_name);
  const auto send_batch = [&](ingest::Batch& batch, bool flush, uint64_t number) -> CommandResult {
    write.mutable_documents()->Swap(&batch);
    write.set_flush(flush);
    if (!arguments.mutation_id.empty())
      write.set_mutation_id(fmt::format("{}.{}", arguments.mutation_id, number));
    if (!upload.send(message)) return std::unexpected(ErrorChain("stream closed early"));
    return {};
  };
  // A refusal must end the command even while a pipe has nothing to say.
  LineReader lines(std::move(file),
                   [&] { return !upload.wait_until(std::chrono::steady_clock::now()); });
  return ingest::read_batches(lines, send_batch, arguments.batch, arguments.flush);
}

}  // namespace

CommandResult ingest_command(const Ingest& arguments) {
  KORVEL_TRY_VOID(offer_namespace(arguments));
  KORVEL_TRY(client, connect_data_service(arguments.server));
  KORVEL_TRY(
      file, with_context(base::File::open(arguments.file, O_RDONLY), "opening {}", arguments.file));

  proto::WriteStream upload = client.write_stream();
  const auto lines = send_batches(arguments, std::move(file), upload);
  // The node's refusal comes first: it is why the stream closed.
  KORVEL_TRY(answer, upload.result());
  if (!lines) return std::unexpected(lines.error());
  fmt::print("ingested {} documents from {} lines ({} deduplicated, {} segments sealed)\n",
             answer.documents_written(), *lines, answer.documents_deduplicated(),
             answer.segments_sealed());
  return {};
}

}  // namespace korvel::cli
