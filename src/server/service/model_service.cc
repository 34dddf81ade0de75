/*
 * Serves the node's local models to other callers over gRPC. Each model call looks up its slot in
 * the host, refuses if that is empty, and runs the model through run_model, which turns errors and
 * exceptions into a status. Embeddings and expansions are also held to ANSWER_BYTES_MAX: the first
 * is reckoned before the model runs, the second counted while the answer grows.
 */
#include "server/service/model_service.h"

#include <fmt/core.h>

#include "base/result.h"
#include "base/saturating.h"
#include "model/onnx_embedder.h"
#include "model/reranker.h"
#include "model/sparse_expander.h"
#include "server/common/engine_call.h"
#include "server/service/answer_size.h"

namespace korvel::server {
namespace {

namespace wire = model::v1;

// A failed precondition rather than an invalid request: the same call may succeed on a node that
// has the slot.
grpc::Status no_slot(std::string_view slot) {
  return {grpc::StatusCode::FAILED_PRECONDITION, fmt::format("this node serves no {} slot", slot)};
}

// What `work` returns, with a model's error under `name`.
template <typename Work>
auto run_model(std::string_view name, Work work) {
  using Answer = CallResult<typename std::invoke_result_t<Work>::value_type>;
  try {
    auto result = work();
    if (!result) {
      return Answer(std::unexpect, grpc::StatusCode::INTERNAL,
                    fmt::format("{}: {}", name, result.error().message()));
    }
    return Answer(std::move(*result));
  } catch (const std::exception& thrown) {
    // Exceptions stop here, so a model that throws fails its own call with a status, just as one
    // that returns an error does.
    return Answer(std::unexpect, failed_task_status("model task", thrown));
  }
}

// Copies no text: the views point into the request, which has to stay unchanged until the model is
// done.
std::vector<std::string_view> views_of(
    const google::protobuf::RepeatedPtrField<std::string>& texts) {
  return {texts.begin(), texts.end()};
}

class NodeModelService final : public proto::ModelService {
 public:
  explicit NodeModelService(const ModelHost& host) : host_(host) {}

  grpc::Status embed(wire::EmbedRequest& request, wire::EmbedResponse& response) override {
    const model::OnnxEmbedder* embedder = host_.local_embedder();
    if (embedder == nullptr) return no_slot("embed");
    // A vector's size is known from the manifest: with dim 768 it is 768 * 4 = 3072 bytes, plus
    // the frame.
    const uint64_t item_bytes = base::saturating_add(
        base::saturating_multiply(embedder->manifest().dim, sizeof(float)), ITEM_FRAME_BYTES);
    // Dividing the limit instead of multiplying the count avoids an overflow, and an oversized
    // request is refused before any work is done.
    if (static_cast<uint64_t>(request.texts_size()) > ANSWER_BYTES_MAX / item_bytes)
      return answer_too_large("texts");
    auto vectors = run_model("embed", [&] { return embedder->embed(views_of(request.texts())); });
    if (!vectors) return vectors.error();
    for (std::vector<float>& vector : *vectors) {
      // Freed one by one, so that a large answer is not held twice.
      const std::vector<float> values = std::move(vector);
      response.add_embeddings()->mutable_values()->Add(values.begin(), values.end());
    }
    return grpc::Status::OK;
  }

  grpc::Status embed_tokens(wire::EmbedTokensRequest&, wire::EmbedTokensResponse&) override {
    return {grpc::StatusCode::UNIMPLEMENTED,
            "EmbedTokens: no token-matrix artifact is configured (QX-062)"};
  }

  grpc::Status expand_sparse(wire::ExpandSparseRequest& request,
                             wire::ExpandSparseResponse& response) override {
    const model::SparseExpander* expander = host_.sparse_expander();
    if (expander == nullptr) return no_slot("sparse");
    uint64_t answer_bytes = 0;
    // Takes one expansion at a time and answers false once the total has passed the limit. The
    // size can't be foreseen as in embed, because the number of terms varies from text to text.
    const auto take = [&](model::Expansion expansion) {
      wire::SparseExpansion& lists = *response.add_expansions();
      for (model::ExpandedTerm& term : expansion) {
        lists.add_terms(std::move(term.term));
        lists.add_weights(term.weight);
      }
      answer_bytes += lists.ByteSizeLong() + ITEM_FRAME_BYTES;
      return answer_bytes <= ANSWER_BYTES_MAX;
    };
    // Three outcomes: an error if the model failed, false if the answer grew too large, true if it
    // is complete.
    const auto fits = run_model("expand", [&]() -> model::Result<bool> {
      KORVEL_TRY_VOID(
          expander->expand_each(views_of(request.texts()), model::Batching::Sliced, take));
      // Asks the total again, since the stop requested by take is not a model error.
      return answer_bytes <= ANSWER_BYTES_MAX;
    });
    if (!fits) return fits.error();
    return *fits ? grpc::Status::OK : answer_too_large("texts");
  }

  grpc::Status rerank(wire::RerankRequest& request, wire::RerankResponse& response) override {
    const model::Reranker* reranker = host_.reranker();
    if (reranker == nullptr) return no_slot("rerank");
    const auto scores = run_model(
        "rerank", [&] { return reranker->rerank(request.query(), views_of(request.passages())); });
    if (!scores) return scores.error();
    for (const float score : *scores) response.add_scores(score);
    return grpc::Status::OK;
  }

  grpc::Status get_model_info(wire::GetModelInfoRequest&,
                              wire::GetModelInfoResponse& response) override {
    // Only a local embedder is described. Without one the answer is empty but still OK, so a
    // caller can't take the status as proof of an embed slot.
    if (const model::OnnxEmbedder* embedder = host_.local_embedder()) {
      const model::ModelManifest& manifest = embedder->manifest();
      response.set_name(manifest.name);
      response.set_version(manifest.version);
      // The identity stays unset when the manifest yields no digest.
      if (const auto identity = manifest.canonical_digest())
        response.set_identity(identity->to_hex());
      response.set_dim(static_cast<uint32_t>(manifest.dim));
    }
    return grpc::Status::OK;
  }

  grpc::Status health(wire::HealthRequest&, wire::HealthResponse& response) override {
    // Does not look at the slots: a host without any model is ready too.
    response.set_status("ready");
    return grpc::Status::OK;
  }

 private:
  const ModelHost& host_;
};

}  // namespace

// The service keeps a reference to the host, which must therefore outlive it.
std::shared_ptr<proto::ModelService> make_model_service(const ModelHost& host) {
  return std::make_shared<NodeModelService>(host);
}

}  // namespace korvel::server
