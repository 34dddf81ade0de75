/*
 * Opens the models that a node's settings ask for and runs single texts through them for the
 * node's own queries. Settings become a ModelHostConfig, from which open fills the slots in a
 * fixed order: embedder, sparse expander, reranker. The first slot that fails ends the opening
 * with an error that quotes the settings. Afterwards the calls only read the slots: an empty one
 * makes the request invalid, while a model that fails is an internal failure.
 */
#include "server/service/model_host.h"

#include <cstdio>

#include <fmt/core.h>

#include "base/result.h"
#include "config/settings.h"
#include "model/onnx_embedder.h"
#include "model/remote_embedder.h"
#include "model/reranker.h"
#include "model/sparse_expander.h"

namespace korvel::server {
namespace {

// Returns the unexpected value itself rather than a Result, so that load_slot and open can both
// return it although their value types differ.
std::unexpected<ServerError> slot_refused(std::string_view label, const model::ModelError& cause,
                                          const ModelHostConfig& config) {
  return internal_failure(fmt::format("model {}: {}. Relevant settings: {}", label, cause.message(),
                                      config.relevant_settings));
}

// nullptr where the slot is not asked for.
template <typename Slot>
Result<std::shared_ptr<const Slot>> load_slot(std::string_view label, const std::string& directory,
                                              const ModelHostConfig& config) {
  // Not being asked for is a success with a null pointer, which callers must tell apart from a
  // load that failed.
  if (!config.model_role || directory.empty()) return nullptr;
  auto slot = Slot::load(directory);
  if (!slot) return slot_refused(label, slot.error(), config);
  return std::make_shared<const Slot>(std::move(*slot));
}

// Joins the whole line first, so that it goes out in a single write call.
void announce(const std::string& slot) { std::fputs(("model: " + slot + "\n").c_str(), stderr); }

}  // namespace

ModelHostConfig ModelHostConfig::from_settings(const config::Settings& settings, bool model_role) {
  // The order matters: the return below fills the fields of ModelHostConfig by position from these
  // indexes, so a key that moves here would end up in another slot.
  constexpr std::string_view KEYS[] = {"model.embed.artifact_dir", "model.embed.endpoint",
                                       "model.sparse.artifact_dir", "model.rerank.artifact_dir"};
  // A key that is not set reads as empty text, which load_slot and open take for a slot nobody
  // wants.
  const auto text = [&](std::string_view key) {
    return std::string(settings.get_str(key).value_or(""));
  };
  return {text(KEYS[0]), text(KEYS[1]), text(KEYS[2]), text(KEYS[3]), settings.describe_keys(KEYS),
          model_role};
}

Result<ModelHost> ModelHost::open(const ModelHostConfig& config) {
  ModelHost host;
  host.relevant_settings_ = config.relevant_settings;

  // A local embedder takes precedence. If its directory is given but fails to load, the error is
  // returned here and the endpoint is not tried in its place.
  KORVEL_TRY_ASSIGN(host.local_embedder_, load_slot<model::OnnxEmbedder>(
                                              "embed artifact", config.embed_artifact_dir, config));
  if (host.local_embedder_) {
    const model::ModelManifest& manifest = host.local_embedder_->manifest();
    announce(fmt::format("embed slot local ({}, dim {})", manifest.name, manifest.dim));
  } else if (!config.embed_endpoint.empty()) {
    // Reached without the model role as well, for load_slot then gives null whatever the directory
    // says. With the role it takes an empty directory.
    auto remote = model::RemoteEmbedder::connect(config.embed_endpoint);
    if (!remote) return slot_refused("embed endpoint", remote.error(), config);
    host.remote_embedder_ = std::move(*remote);
    const model::RemoteModelInfo& info = host.remote_embedder_->info();
    announce(fmt::format("embed slot remote {} ({}, dim {})", config.embed_endpoint, info.name,
                         info.dim));
  }

  KORVEL_TRY_ASSIGN(
      host.sparse_expander_,
      load_slot<model::SparseExpander>("sparse artifact", config.sparse_artifact_dir, config));
  if (host.sparse_expander_)
    announce(fmt::format("sparse slot local ({})", host.sparse_expander_->manifest().name));

  KORVEL_TRY_ASSIGN(host.reranker_, load_slot<model::Reranker>("rerank artifact",
                                                               config.rerank_artifact_dir, config));
  if (host.reranker_)
    announce(fmt::format("rerank slot local ({})", host.reranker_->manifest().name));
  return host;
}

Result<std::vector<float>> ModelHost::embed(std::string_view text) const {
  if (!local_embedder_ && !remote_embedder_) {
    return invalid_request(
        "vector_text needs an embed slot: run a node with --roles model and "
        "model.embed.artifact_dir, or set model.embed.endpoint (QX-062). Relevant settings: " +
        relevant_settings_);
  }
  // Either embedder takes a batch, so the one text is passed as a span of length 1 without being
  // copied. Its vector is then the last of the answer as well as the first.
  auto vectors =
      local_embedder_ ? local_embedder_->embed({&text, 1}) : remote_embedder_->embed({&text, 1});
  if (!vectors) return internal_failure("embed: " + vectors.error().message());
  // A query would take an empty vector for none, and silently go without its vector leg.
  if (vectors->back().empty()) return internal_failure("embed returned no vector");
  return std::move(vectors->back());
}

Result<model::Expansion> ModelHost::expand(std::string_view text) const {
  if (!sparse_expander_) {
    return invalid_request(
        "sparse expansion needs a sparse slot (model.sparse.artifact_dir on a --roles model node); "
        "plain `sparse: true` scores query terms at weight 1.0 without one. Relevant settings: " +
        relevant_settings_);
  }
  auto expansions = sparse_expander_->expand({&text, 1});
  if (!expansions) return internal_failure("expand: " + expansions.error().message());
  // A batch of one text again, so the last expansion is the one for this text.
  return std::move(expansions->back());
}

Result<std::vector<float>> ModelHost::rerank(std::string_view query,
                                             std::span<const std::string_view> documents) const {
  if (!reranker_) {
    return invalid_request(
        "rerank_depth needs a rerank slot (model.rerank.artifact_dir on a --roles model node). "
        "Relevant settings: " +
        relevant_settings_);
  }
  // The scores are handed on as the model gave them; sorting or cutting the documents is left to
  // the caller.
  auto scores = reranker_->rerank(query, documents);
  if (!scores) return internal_failure("rerank: " + scores.error().message());
  return std::move(*scores);
}

}  // namespace korvel::server
