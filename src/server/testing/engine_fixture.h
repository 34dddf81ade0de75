// A node's state on a directory of its own, for tests. It starts no thread unless the test asks the
// engine to, and with a bucket it makes one request at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/testing/temp_dir.h"
#include "server/state/engine.h"
#include "server/testing/must.h"

namespace korvel::server {

using DocIds = std::vector<std::string>;

// "PREFIX<first>" and the next `count` - 1.
DocIds numbered_ids(std::string_view prefix, size_t count, size_t first = 0);
// Its text is "text of ID", and its field "origin" holds the id.
NewDocument sample_document(std::string doc_id, std::vector<float> vector = {});
WriteRequest sample_write(std::string name, const DocIds& ids, std::string mutation_id = "");

// Those of a node called `holder` on the store that its environment gives, with keys under "c/i/".
EngineOptions bucket_node_options(std::string holder);

class TestEngine {
 public:
  explicit TestEngine(EngineOptions options = {}, EngineEnvironment environment = {});

  Engine& operator*() { return *engine_; }
  Engine* operator->() { return engine_.get(); }
  const std::string& directory() const { return directory_->path(); }
  // Those of the next start.
  EngineOptions& options() { return options_; }

  void stop() { engine_.reset(); }
  // Each stops the engine first, if it runs.
  Status try_restart();
  void restart() { must(try_restart()); }
  void restart_wiped();

  // These throw if they fail.
  void create(std::string_view name, std::optional<CommitMode> mode = std::nullopt);
  WriteAck write(std::string name, const DocIds& ids, std::string mutation_id = "");
  SharedView view(std::string_view name) { return must(engine_->view(name)); }
  // Until the tail is empty.
  void seal_all(std::string_view name);
  // All pages.
  std::vector<FetchedDocument> export_all(std::string_view name);
  DocIds exported_ids(std::string_view name);

 private:
  EngineOptions options_;
  const EngineEnvironment environment_;
  std::unique_ptr<base::TempDir> directory_;
  std::unique_ptr<Engine> engine_;
};

}  // namespace korvel::server
