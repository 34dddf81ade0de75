/*
 * Runs an engine on a temporary directory and wraps its calls so that a test gets plain values, or
 * an exception on failure. The constructor goes through restart_wiped, so directory and engine
 * both exist once it returns. Options and environment are kept for each later start.
 */
#include "server/testing/engine_fixture.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/result.h"

namespace korvel::server {

DocIds numbered_ids(std::string_view prefix, size_t count, size_t first) {
  DocIds ids;
  // The prefix "d" with count 3 and first 5 gives "d5", "d6" and "d7".
  for (size_t i = 0; i < count; ++i) ids.push_back(std::string(prefix) + std::to_string(first + i));
  return ids;
}

NewDocument sample_document(std::string doc_id, std::vector<float> vector) {
  return {.doc_id = doc_id,
          .text = "text of " + doc_id,
          .fields = {{"origin", doc_id}},
          .vector = std::move(vector)};
}

WriteRequest sample_write(std::string name, const DocIds& ids, std::string mutation_id) {
  WriteRequest request{.namespace_name = std::move(name), .mutation_id = std::move(mutation_id)};
  for (const std::string& id : ids) request.documents.push_back(sample_document(id));
  return request;
}

EngineOptions bucket_node_options(std::string holder) {
  EngineOptions options;
  CasOptions& bucket = options.bucket.emplace();
  bucket.cluster = "c";
  bucket.instance = "i";
  bucket.holder = std::move(holder);
  bucket.parallel_requests = 1;
  return options;
}

TestEngine::TestEngine(EngineOptions options, EngineEnvironment environment)
    : options_(std::move(options)), environment_(std::move(environment)) {
  restart_wiped();
}

Status TestEngine::try_restart() {
  // The old engine must be gone before another opens the same directory. If opening fails, engine_
  // stays null.
  stop();
  KORVEL_TRY_ASSIGN(engine_, Engine::open(directory(), options_, environment_));
  return {};
}

void TestEngine::restart_wiped() {
  stop();
  directory_ = std::make_unique<base::TempDir>();
  restart();
}

void TestEngine::create(std::string_view name, std::optional<CommitMode> mode) {
  must(engine_->create_namespace(name, mode, 0));
}

WriteAck TestEngine::write(std::string name, const DocIds& ids, std::string mutation_id) {
  return must(engine_->write(sample_write(std::move(name), ids, std::move(mutation_id))));
}

void TestEngine::seal_all(std::string_view name) {
  do {
    // Seals at least once, then looks at a fresh view each time, as one seal may leave part of the
    // tail.
    must(engine_->seal(name));
  } while (!view(name)->tail.empty());
}

std::vector<FetchedDocument> TestEngine::export_all(std::string_view name) {
  std::vector<FetchedDocument> documents;
  std::string cursor;
  do {
    ExportPage page = must(engine_->export_page(name, cursor, {}));
    // A page that reports itself incomplete becomes a failure here, so a partial export cannot
    // pass for a whole one.
    if (page.incomplete) must(Status(std::unexpected(*page.incomplete)));
    std::ranges::move(page.documents, std::back_inserter(documents));
    // An empty cursor both starts the export and marks its end.
    cursor = std::move(page.next_cursor);
  } while (!cursor.empty());
  return documents;
}

DocIds TestEngine::exported_ids(std::string_view name) {
  DocIds ids;
  for (FetchedDocument& document : export_all(name)) ids.push_back(std::move(document.doc_id));
  return ids;
}

}  // namespace korvel::server
