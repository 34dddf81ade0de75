// What an outage of the bucket costs: time, and only those who need the bucket. Nodes with all of
// their jobs go through one of each kind, side by side, and nobody restarts them.
#include <algorithm>
#include <atomic>
#include <future>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "node.h"
#include "objstore/testing/s3_test_server.h"
#include "proto/client/rpc_client.h"
#include "s3_variables.h"

namespace korvel::tests {
namespace {

using namespace std::chrono_literals;
using Fault = objstore::S3TestServer::Fault;

struct Outage {
  const char* name;
  Fault fault;
  const char* part;  // of the bucket; all of it, if empty
  bool fails_seals;  // within seconds
  int leases_left;   // of three, at most
};

constexpr Outage OUTAGES[] = {
    {"connections are refused", Fault::Refusal, "", true, 0},
    {"requests hang", Fault::Silence, "", false, 0},
    {"answers about one namespace are lost", Fault::NoAnswer, "/ns/s3/", false, 2},
};

// Less than the minutes for which a node tries to reach its bucket.
constexpr auto PATIENCE = 1min;
constexpr size_t SEAL_THRESHOLD = 8;
constexpr size_t ARCHIVED = 2 * SEAL_THRESHOLD;
// What a node may start meanwhile for its own work, however many calls it answers.
constexpr size_t MORE_THREADS_MAX = 50;
// Writes that wait at once: more than a node has places for calls.
constexpr size_t CROWD = 300;

std::string id_of(size_t number) { return fmt::format("d{}", number); }

std::string write_of(const std::string& name, const std::string& id) {
  return fmt::format(
      "namespace: '{0}' mutation_id: '{1}' documents {{ doc_id: '{1}' text: 'pump {1}' }}", name,
      id);
}

// Writes numbered documents to a namespace, and repeats each until it is acknowledged.
class SteadyWriter {
 public:
  SteadyWriter(const Node& node, std::string name)
      : client_(node.url(), PATIENCE),
        name_(std::move(name)),
        thread_([this](std::stop_token stop) {
          while (!stop.stop_requested()) write();
        }) {}

  void await_writes() const {
    const size_t wanted = count_ + 3 * SEAL_THRESHOLD;
    EXPECT_TRUE(eventually([&] { return count_ >= wanted; })) << name_ << " takes no writes";
  }

  // The ids of the documents that were acknowledged.
  std::set<std::string> finish() {
    thread_ = {};
    std::set<std::string> ids;
    for (size_t i = 0; i < count_; ++i) ids.insert(id_of(i));
    return ids;
  }

 private:
  void write() {
    const bool acknowledged = client_.write(write_of(name_, id_of(count_))).has_value();
    if (acknowledged) ++count_;
    std::this_thread::sleep_for(acknowledged ? 10ms : 100ms);
  }

  const NodeClient client_;
  const std::string name_;
  std::atomic<size_t> count_ = 0;
  std::jthread thread_;
};

// Writes that are all under way at once.
class Crowd {
 public:
  Crowd(const Node& node, const std::string& name) {
    const auto channel = proto::RpcChannel::open(node.url()).value();
    for (size_t i = 0; i < CROWD; ++i) {
      writes_.emplace_back(channel, proto::MessageLimits(), "/korvel.v1.DataService/Write",
                           Given<v1::WriteRequest>(write_of(name, id(i))).message);
    }
  }

  // Returns once one has been refused: there was no place for it, or none waits.
  void await_refusal() {
    EXPECT_TRUE(eventually([&] {
      return std::ranges::any_of(writes_, [](proto::RpcCall& write) {
        return write.wait_until(std::chrono::steady_clock::now());
      });
    }));
  }

  // Waits for the answers, and returns the ids of the documents that were acknowledged.
  std::set<std::string> finish() {
    std::set<std::string> ids;
    for (size_t i = 0; i < CROWD; ++i)
      if (writes_[i].result()) ids.insert(id(i));
    return ids;
  }

 private:
  static std::string id(size_t number) { return fmt::format("crowd{}", number); }

  std::vector<proto::PendingResponse<v1::WriteResponse>> writes_;
};

// All that a node can answer from what it holds.
void read_everything(const Node& node) {
  static std::atomic<size_t> reads = 0;
  const size_t number = ++reads;
  const NodeClient client(node.url(), PATIENCE);
  const std::string id = id_of(number % ARCHIVED);
  const std::string uncached =
      fmt::format("namespace: 'archive' terms: '{}' terms: 'new{}'", id, number);
  EXPECT_EQ(must(client.query("namespace: 'archive' terms: 'pump' k: 100")).hits_size(), ARCHIVED);
  EXPECT_EQ(must(client.query(uncached)).hits().at(0).doc_id(), id);
  const auto batch = must(client.batch_query(fmt::format("queries {{ {} }}", uncached)));
  EXPECT_EQ(batch.results(0).response().hits().at(0).doc_id(), id);
  const auto fetched =
      must(client.get_documents(fmt::format("namespace: 'archive' doc_ids: '{}'", id)));
  EXPECT_EQ(fetched.documents_size(), 1);
  EXPECT_EQ(must(client.export_documents("archive")).size(), ARCHIVED);
  must(client.get_schema("namespace: 'archive'"));
  must(client.namespace_stats("archive"));
  must(client.list_namespaces());
  must(client.health());
  must(client.is_serving());
  must(client.server_stats());
  must(client.cluster_stats());
}

size_t threads_of(Node& node) {
  const std::string status =
      base::read_file(fmt::format("/proc/{}/status", node.process().pid())).value();
  const std::string_view label = "Threads:";
  return std::stoul(status.substr(status.find(label) + label.size()));
}

std::multiset<std::string> found_ids(const Node& node, const std::string& name) {
  std::multiset<std::string> ids;
  const auto answer =
      node.client().query(fmt::format("namespace: '{}' terms: 'pump' k: 10000", name));
  if (!answer) return ids;
  for (const v1::Hit& hit : answer->hits()) ids.insert(hit.doc_id());
  return ids;
}

// Others may be there too, once: writes that failed may have been stored.
void expect_each_once(const std::set<std::string>& acknowledged, const std::string& name,
                      const Node& writer, const Node& reader) {
  std::multiset<std::string> stored;
  for (const ExportedDocument& exported : must(writer.client().export_documents(name)))
    stored.insert(exported.document.doc_id());
  EXPECT_TRUE(std::ranges::includes(stored, acknowledged)) << name;
  EXPECT_EQ(std::set(stored.begin(), stored.end()).size(), stored.size()) << name;
  EXPECT_TRUE(eventually([&] { return found_ids(reader, name) == stored; })) << name;
}

void go_through(const Outage& outage) {
  SCOPED_TRACE(outage.name);
  objstore::S3TestServer service;
  NodeConfig config{.bucket_url = "s3://bucket",
                    .flags = {"--seal-threshold", std::to_string(SEAL_THRESHOLD)},
                    .settings = {{"storage.replication_factor", "0"}},
                    .variables = s3_variables(service.config())};
  Node writer(config);
  config.flags.insert(config.flags.end(), {"--roles", "query"});
  Node reader(config);

  for (const char* created :
       {"name: 'archive'", "name: 'memory' commit_mode: 1", "name: 's3' commit_mode: 2"})
    must(writer.client().create_namespace(created));
  for (size_t i = 0; i < ARCHIVED; ++i) must(writer.client().write(write_of("archive", id_of(i))));
  EXPECT_TRUE(eventually([&] { return writer.gauge("tail_docs") == 0; }));
  EXPECT_TRUE(eventually([&] {
    const auto documents = reader.client().export_documents("archive");
    return documents && documents->size() == ARCHIVED;
  }));
  SteadyWriter in_memory(writer, "memory");
  SteadyWriter in_s3(writer, "s3");
  in_memory.await_writes();
  in_s3.await_writes();
  const auto read_on = [&](int rounds) {
    for (; rounds > 0; --rounds) {
      read_everything(writer);
      read_everything(reader);
    }
  };
  read_on(1);
  const size_t writer_threads = threads_of(writer);
  const size_t reader_threads = threads_of(reader);

  // Seals come due and can't end, before the rest fails too.
  service.fail_all(outage.fault, "/segments/");
  EXPECT_TRUE(eventually([&] {
    return outage.fails_seals ? writer.gauge("seal_poisoned_namespaces") > 0
                              : writer.gauge("tail_docs") >= 2 * SEAL_THRESHOLD;
  }));
  service.fail_all(outage.fault, outage.part);
  read_on(5);
  EXPECT_TRUE(eventually([&] { return writer.gauge("write_leases_held") <= outage.leases_left; }));
  read_on(10);
  EXPECT_LE(threads_of(writer), writer_threads + MORE_THREADS_MAX);
  EXPECT_LE(threads_of(reader), reader_threads + MORE_THREADS_MAX);
  if (outage.leases_left > 0) in_memory.await_writes();
  Crowd crowd(writer, "s3");
  crowd.await_refusal();
  read_on(10);

  service.fail_all(Fault::None);
  in_memory.await_writes();
  in_s3.await_writes();
  const std::set<std::string> acknowledged_in_memory = in_memory.finish();
  std::set<std::string> acknowledged_in_s3 = in_s3.finish();
  acknowledged_in_s3.merge(crowd.finish());
  EXPECT_TRUE(eventually([&] {
    return writer.gauge("tail_docs") == 0 && writer.gauge("seal_poisoned_namespaces") == 0;
  }));
  expect_each_once(acknowledged_in_memory, "memory", writer, reader);
  expect_each_once(acknowledged_in_s3, "s3", writer, reader);
}

TEST(Outage, CostsTimeAndOnlyThoseWhoNeedTheBucket) {
  std::vector<std::future<void>> outages;
  for (const Outage& outage : OUTAGES)
    outages.push_back(std::async(std::launch::async, [&outage] { go_through(outage); }));
  for (std::future<void>& outage : outages) EXPECT_NO_THROW(outage.get());
}

// Leases take their time, but they are answered side by side.
TEST(SlowBucket, QueriesForManyNamespacesMissNothing) {
  constexpr size_t NAMESPACES = 20;
  objstore::S3TestServer service;
  NodeConfig config{.bucket_url = "s3://bucket", .variables = s3_variables(service.config())};
  const Node writer(config);
  config.flags = {"--roles", "query"};
  const Node reader(config);
  const auto name_of = [](size_t number) { return fmt::format("n{}", number); };
  for (size_t i = 0; i < NAMESPACES; ++i)
    must(writer.client().create_namespace(fmt::format("name: '{}'", name_of(i))));
  for (size_t i = 0; i < NAMESPACES; ++i)
    EXPECT_TRUE(
        eventually([&] { return reader.client().namespace_stats(name_of(i)).has_value(); }));

  service.await_reads("/lease", NAMESPACES);
  const auto misses_nothing = [&](size_t number) {
    const auto answer =
        reader.client().query(fmt::format("namespace: '{}' terms: 'pump'", name_of(number)));
    return answer && answer->receipt().segments_dropped() == 0;
  };
  EXPECT_TRUE(eventually([&] {
    std::vector<std::future<bool>> queries;
    for (size_t i = 0; i < NAMESPACES; ++i)
      queries.push_back(std::async(std::launch::async, misses_nothing, i));
    return std::ranges::count_if(queries, &std::future<bool>::get) == NAMESPACES;
  }));
}

}  // namespace
}  // namespace korvel::tests
