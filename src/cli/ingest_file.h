// The file of `korva ingest`: one JSON value a line, each of which becomes a document. Of an
// object, `doc_id`, `text`, `fields` and `vector` count, where they have the right type; all else
// is passed over.
#pragma once

#include <cstdint>
#include <expected>

#include "base/function_ref.h"
#include "cli/error_chain.h"
#include "cli/line_reader.h"
#include "korvel/v1/data_service.pb.h"

namespace korvel::cli::ingest {

using Batch = google::protobuf::RepeatedPtrField<v1::Document>;

// May take the documents out of the batch. Batches are numbered from 0.
using BatchSink = base::FunctionRef<CommandResult(Batch& batch, bool flush, uint64_t number)>;

// Hands the documents to `sink`, `batch_size` at a time. With `flush` there is a last batch that
// says so, be it empty. After a failure the documents of the unfinished batch are dropped. Returns
// the number of lines; blank ones count neither here nor in errors.
std::expected<uint64_t, ErrorChain> read_batches(LineReader& lines, BatchSink sink,
                                                 uint64_t batch_size, bool flush);

}  // namespace korvel::cli::ingest
