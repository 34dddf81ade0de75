// The models of one node: an embed slot, local or remote, a sparse slot and a rerank slot, each of
// which may be empty. It is opened before the node takes calls and never changes afterwards.
//
// Threads: any number may call at once; a local model runs on its caller's thread.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "model/expanded_term.h"
#include "server/common/server_error.h"

namespace korvel::config {
class Settings;
}
namespace korvel::model {
class OnnxEmbedder;
class RemoteEmbedder;
class Reranker;
class SparseExpander;
}  // namespace korvel::model

namespace korvel::server {

// Empty texts are slots that are not asked for.
struct ModelHostConfig {
  std::string embed_artifact_dir;
  std::string embed_endpoint;
  std::string sparse_artifact_dir;
  std::string rerank_artifact_dir;
  // The four settings above with their sources, quoted in every refusal.
  std::string relevant_settings;
  // Without the role, only the endpoint counts.
  bool model_role = false;

  static ModelHostConfig from_settings(const config::Settings& settings, bool model_role);
};

class ModelHost {
 public:
  // A host without slots.
  ModelHost() = default;
  // Loads and proves every slot that is asked for, and says so on the standard error. One that
  // fails refuses the whole host.
  static Result<ModelHost> open(const ModelHostConfig& config);

  // Without the slot these give InvalidRequest, naming the settings that would provide it.
  Result<std::vector<float>> embed(std::string_view text) const;
  Result<model::Expansion> expand(std::string_view text) const;
  // One score for each document, in their order; the highest is the best.
  Result<std::vector<float>> rerank(std::string_view query,
                                    std::span<const std::string_view> documents) const;

  // nullptr for an empty slot.
  const model::OnnxEmbedder* local_embedder() const { return local_embedder_.get(); }
  const model::SparseExpander* sparse_expander() const { return sparse_expander_.get(); }
  const model::Reranker* reranker() const { return reranker_.get(); }

 private:
  std::string relevant_settings_;
  // At most one of the two embedders is there.
  std::shared_ptr<const model::OnnxEmbedder> local_embedder_;
  std::shared_ptr<const model::RemoteEmbedder> remote_embedder_;
  std::shared_ptr<const model::SparseExpander> sparse_expander_;
  std::shared_ptr<const model::Reranker> reranker_;
};

}  // namespace korvel::server
