// Kills a busy node at random moments, and compares what comes back with what it had answered.
// KORVEL_KILL_ROUNDS says how often; KORVEL_KILL_SEED repeats the choices of a run, though not its
// timing.

#include <atomic>
#include <iostream>
#include <random>
#include <thread>

#include <fmt/format.h>
#include <google/protobuf/util/message_differencer.h>
#include <gtest/gtest.h>

#include "base/env_text.h"
#include "base/number_text.h"
#include "node.h"

namespace korvel::tests {
namespace {

using google::protobuf::util::MessageDifferencer;

// An unset variable is treated like an empty one, and a text that does not parse as a number
// yields `otherwise`.
uint64_t number_from_environment(const char* name, uint64_t otherwise) {
  return base::parse_u64(base::env_text(name).value_or("")).value_or(otherwise);
}

// A client with a namespace of its own, and its record of what must be in it.
class Tenant {
 public:
  Tenant(std::string name, uint64_t seed, const NodeClient& client)
      : name_(std::move(name)), random_(seed), client_(client) {}

  // Makes calls until one fails, and returns why.
  proto::RpcError work() {
    // A failed call leaves under_way_ set, since next_call clears it only after an answer; check()
    // depends on that.
    while (true)
      if (const Answer<void> done = next_call(); !done) return done.error();
  }

  // After a restart: learns what became of the call that got no answer, and checks all the rest.
  void check() {
    const auto stats = client_.namespace_stats(name_);
    ASSERT_TRUE(stats || stats.error().status.error_code() == grpc::StatusCode::NOT_FOUND)
        << stats.error().message();
    const Call unanswered = std::exchange(under_way_, Call::None);
    // Absence is accepted only where the unanswered call could explain it: a create that never
    // took effect or a delete that did. After any other call known_ stays, and the comparison
    // below fails.
    if (!stats && (unanswered == Call::Create || unanswered == Call::Delete)) known_.reset();
    ASSERT_EQ(stats.has_value(), known_.has_value());
    if (!known_) return;

    EXPECT_EQ(stats->info().analyzer_version(), known_->analyzer);
    const std::string digest =
        must(client_.get_schema(fmt::format("namespace: '{}'", name_))).schema_digest().value();
    // The old or the new schema may be in force, so the digest found is adopted, and later rounds
    // must find it again.
    if (unanswered == Call::SetSchema) known_->schema_digest = digest;
    EXPECT_EQ(digest, known_->schema_digest);

    const auto exported = must(client_.export_documents(name_));
    // Must come before check_documents, which would count a write that landed unanswered as
    // surplus.
    if (unanswered == Call::Write) settle_last_write(exported);
    ASSERT_NO_FATAL_FAILURE(check_documents(exported));
    check_a_vector();
    check_a_repeated_write();
  }

  uint64_t documents_acknowledged() const { return documents_acknowledged_; }

 private:
  enum class Call { None, Create, SetSchema, Write, Delete };

  struct AnsweredWrite {
    v1::WriteRequest request;
    v1::WriteResponse response;
  };
  struct Namespace {
    uint32_t analyzer;
    int dimension;
    bool wants_schema;
    std::string schema_digest{};
    // Counts attempts, not answers. A write that got no answer has used up its number, so the next
    // one cannot pass for its repeat.
    uint64_t writes_begun = 0;
    std::vector<ExportedDocument> documents{};
    std::vector<AnsweredWrite> writes{};
  };

  // Gives 0 to bound - 1; a bound of zero would divide by zero.
  uint32_t below(uint64_t bound) { return static_cast<uint32_t>(random_() % bound); }

  // The state decides: without a namespace it creates one, a wanted schema is set before the first
  // write, and after that about one call in 40 deletes the namespace.
  Answer<void> next_call() {
    if (!known_) {
      KORVEL_TRY_VOID(create());
    } else if (std::exchange(known_->wants_schema, false)) {
      KORVEL_TRY_VOID(set_schema());
    } else {
      KORVEL_TRY_VOID(below(40) == 0 ? remove() : write());
    }
    under_way_ = Call::None;
    return {};
  }

  Answer<void> create() {
    under_way_ = Call::Create;
    // Recorded before the call, so that check() has something to compare with if the create takes
    // effect unanswered. Analyzers run from 2 to 5, dimensions from 8 to 10.
    known_ = Namespace{2 + below(4), static_cast<int>(8 + below(3)), below(2) == 0};
    KORVEL_TRY_VOID(client_.create_namespace(
        fmt::format("name: '{}' analyzer_version: {}", name_, known_->analyzer)));
    return {};
  }

  Answer<void> set_schema() {
    under_way_ = Call::SetSchema;
    v1::SetSchemaRequest request;
    request.set_namespace_(name_);
    request.set_proto_source(
        fmt::format("syntax = \"proto3\"; message Doc {{ int64 serial = {}; }}", 1 + below(99)));
    KORVEL_TRY(answer, client_.set_schema(request));
    known_->schema_digest = answer.schema_digest().value();
    return {};
  }

  Answer<void> remove() {
    under_way_ = Call::Delete;
    KORVEL_TRY_VOID(client_.delete_namespace(fmt::format("name: '{}' confirm: true", name_)));
    // Forgotten only once the delete is answered; until then check() has to find out which way it
    // went.
    known_.reset();
    return {};
  }

  // Mutation ids begin anew with every namespace: none of a deleted one may be remembered.
  Answer<void> write() {
    under_way_ = Call::Write;
    last_write_.Clear();
    last_write_.set_namespace_(name_);
    last_write_.set_mutation_id(std::to_string(known_->writes_begun++));
    for (uint32_t count = 1 + below(12); count > 0; --count) invent(*last_write_.add_documents());
    KORVEL_TRY(answer, client_.write(last_write_));
    EXPECT_FALSE(answer.deduplicated());
    for (int i = 0; i < last_write_.documents_size(); ++i)
      known_->documents.push_back({last_write_.documents(i), answer.versions().at(i)});
    documents_acknowledged_ += answer.documents_written();
    known_->writes.push_back({last_write_, std::move(answer)});
    return {};
  }

  // serial_ is never reset, so an id does not recur even when the namespace is deleted and made
  // again. The text has 0 to 39 words, and vector components are whole numbers from -1000 to 1000.
  void invent(v1::Document& document) {
    const std::string serial = std::to_string(++serial_);
    document.set_doc_id(name_ + "-" + serial);
    for (uint32_t words = below(40); words > 0; --words)
      *document.mutable_text() += fmt::format("w{} ", below(300));
    (*document.mutable_fields())["serial"] = serial;
    for (int i = 0; i < known_->dimension; ++i)
      document.add_vector(static_cast<float>(below(2001)) - 1000);
  }

  // It is whole or absent, and stays so.
  void settle_last_write(const std::vector<ExportedDocument>& exported) {
    std::vector<ExportedDocument>& documents = known_->documents;
    // With 10 documents known and 3 in the write, an export of 13 means it landed. Any other size
    // changes nothing here: 10 then passes the size check in check_documents, while 11 fails
    // there.
    if (exported.size() != documents.size() + last_write_.documents().size()) return;
    // The version comes from the export, since no answer gave one: the first new document pairs
    // with exported[10] in that example.
    for (const v1::Document& document : last_write_.documents())
      documents.push_back({document, exported[documents.size()].version});
  }

  void check_documents(const std::vector<ExportedDocument>& exported) {
    ASSERT_EQ(exported.size(), known_->documents.size());
    for (size_t i = 0; i < exported.size(); ++i) {
      const auto& [written, version] = known_->documents[i];
      const v1::Document& found = exported[i].document;
      ASSERT_EQ(found.doc_id(), written.doc_id());
      ASSERT_EQ(found.text(), written.text());
      ASSERT_EQ(found.fields().at("serial"), written.fields().at("serial"));
      ASSERT_TRUE(MessageDifferencer::Equals(exported[i].version, version)) << found.doc_id();
    }
  }

  // An export has no vectors, but a search for one finds its document first.
  void check_a_vector() {
    if (known_->documents.empty()) return;
    const v1::Document& document = known_->documents[below(known_->documents.size())].document;
    v1::QueryRequest query;
    query.set_namespace_(name_);
    *query.mutable_vector() = document.vector();
    const auto answer = must(client_.query(query));
    ASSERT_FALSE(answer.hits().empty());
    EXPECT_EQ(answer.hits(0).doc_id(), document.doc_id());
  }

  void check_a_repeated_write() {
    if (known_->writes.empty()) return;
    // The newest write was answered closest to the kill; the other is any of them, and may be the
    // same one.
    for (const size_t which : {known_->writes.size() - 1, size_t{below(known_->writes.size())}}) {
      auto [request, first_answer] = known_->writes[which];
      // `request` and `first_answer` are copies, so the flag does not get into the record. It is
      // the one difference allowed between the answers.
      first_answer.set_deduplicated(true);
      EXPECT_EQ(must(client_.write(request)).ShortDebugString(), first_answer.ShortDebugString());
    }
  }

  const std::string name_;
  std::mt19937_64 random_;
  const NodeClient& client_;
  std::optional<Namespace> known_;
  Call under_way_ = Call::None;
  v1::WriteRequest last_write_;
  uint64_t serial_ = 0;
  uint64_t documents_acknowledged_ = 0;
};

void work_until_killed(Node& node, std::vector<Tenant>& tenants, std::chrono::microseconds time) {
  std::atomic<bool> is_killed = false;
  // Declared after is_killed, so its destructor joins the threads while the flag still exists. The
  // joins end because each tenant's call fails once the node is dead.
  std::vector<std::jthread> clients;
  for (Tenant& tenant : tenants) {
    clients.emplace_back([&] {
      const proto::RpcError error = tenant.work();
      EXPECT_TRUE(is_killed) << error.message();
    });
  }
  std::this_thread::sleep_for(time);
  // Set before the kill: a call that fails because of it must already find the flag true, or the
  // expectation would fail.
  is_killed = true;
  node.kill();
}

TEST(KillTest, NothingAcknowledgedIsLostAndNothingDeletedIsBack) {
  const uint64_t seed = number_from_environment("KORVEL_KILL_SEED", std::random_device()());
  const uint64_t rounds = number_from_environment("KORVEL_KILL_ROUNDS", 15);
  std::cout << "KORVEL_KILL_SEED=" << seed << std::endl;
  std::mt19937_64 random(seed);

  Node node(
      {.flags = {"--seal-threshold", "16"}, .settings = {{"write.seal_sweep_interval_ms", "20"}}});
  std::vector<Tenant> tenants;
  // 'a' is a prefix of 'ab', so a delete of the first that also touched the second would show.
  for (const char* name : {"a", "ab", "b", "c"})
    tenants.emplace_back(name, random(), node.client());

  // On a busy machine the first rounds can end before anything was answered.
  for (uint64_t round = 0; round < rounds || tenants[0].documents_acknowledged() == 0; ++round) {
    SCOPED_TRACE(fmt::format("round {}", round));
    work_until_killed(node, tenants, std::chrono::microseconds(random() % 300'000));
    // In about a third of the rounds the restart is itself cut short by a second kill, up to 0.1 s
    // after launch.
    if (random() % 3 == 0) {
      node.launch();
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 100'000));
      node.kill();
    }
    node.start();
    for (Tenant& tenant : tenants) tenant.check();
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace korvel::tests
