/*
 * Loads a model whose files match their pinned digests and runs encoded texts through it in
 * slices. load checks each file before building anything from it; run cuts the call into batches
 * and hands each output to `take` as a Slice. The callback has to check the shape first, with
 * expect_vectors for example, since for_each_token indexes the output without a check.
 */
#include "model/local_model.h"

#include <algorithm>
#include <bit>

#include <fmt/ranges.h>

#include "base/result.h"

namespace korvel::model {
namespace {

Result<std::string> read_pinned(const std::string& directory, const char* artifact,
                                std::string_view pin) {
  KORVEL_TRY(bytes, read_artifact(directory, artifact));
  // Checks the same bytes that are returned, not a second read, so a file that changes later has
  // no effect.
  KORVEL_TRY_VOID(verify_artifact_digest(artifact, pin, bytes));
  return bytes;
}

}  // namespace

Status Slice::expect_shape(bool holds, std::string_view name, std::string_view rest) const {
  // `holds` must imply at least one axis: it is tested first and keeps front() from an empty
  // shape.
  if (holds && output.shape.front() == input.batch) return {};
  return fail<ModelError::Output>(
      fmt::format("expected {} [{}, {}], got {}", name, input.batch, rest, output.shape));
}

Status Slice::expect_vectors(std::string_view name, std::string_view last_axis) const {
  return expect_shape(output.shape.size() == 3 && output.shape[1] <= input.seq, name,
                      fmt::format("seq, {}", last_axis));
}

void Slice::for_each_token(size_t row,
                           base::FunctionRef<void(std::span<const float>)> visit) const {
  const size_t positions = output.shape[1];
  const size_t width = output.shape[2];
  for (size_t position = 0; position < positions; ++position) {
    // Mask and output may have different row lengths: with seq 5 and 3 positions, row 1 starts at
    // mask entry 5 but at vector 3.
    if (input.attention_mask[row * input.seq + position] == 0) continue;
    visit(output.values.subspan((row * positions + position) * width, width));
  }
}

Result<LocalModel> LocalModel::load(const std::string& directory, ModelManifest manifest) {
  KORVEL_TRY(graph, read_pinned(directory, "model.onnx", manifest.model_blake3));
  KORVEL_TRY(definition, read_pinned(directory, "tokenizer.json", manifest.tokenizer_blake3));
  KORVEL_TRY(tokenizer, load_tokenizer(definition));
  KORVEL_TRY(plan, load_plan(graph));
  return LocalModel(std::move(manifest), std::move(tokenizer), std::move(plan));
}

Status LocalModel::run(const Encodings& encodings, Batching batching,
                       base::FunctionRef<Result<bool>(const Slice&)> take) const {
  // Rows of 100 tokens give 4096 / 100 = 40 a slice. A row longer than the limit would give 0, and
  // the loop would not advance, hence the 1.
  const size_t slice_rows = batching == Batching::Whole
                                ? encodings.rows()
                                : std::max<size_t>(1, SLICE_POSITIONS_MAX / encodings.seq());
  for (size_t row = 0; row < encodings.rows(); row += slice_rows) {
    const EncodedBatch input = encodings.batch(row, std::min(slice_rows, encodings.rows() - row));
    const NamedInput inputs[] = {{"input_ids", input.input_ids},
                                 {"attention_mask", input.attention_mask},
                                 {"token_type_ids", input.token_type_ids}};
    KORVEL_TRY(output, run_plan(plan_, input.batch, input.seq, inputs));
    // The Slice refers to this turn's input and output, so `take` must copy what it wants to keep.
    KORVEL_TRY(go_on, take({input, output}));
    if (!go_on) break;
  }
  return {};
}

bool same_bits(float a, float b) {
  return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b);
}

}  // namespace korvel::model
