// How `korva serve` starts, and when it doesn't.

#include <algorithm>
#include <filesystem>

#include <gmock/gmock.h>
#include <sys/resource.h>

#include "node.h"

namespace korvel::tests {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

TEST(ServeTest, RefusesABadConfigurationBeforeItWritesAnything) {
  const base::TempDir directory;
  // The bucket and the data directory would both be created within this directory, so one look at
  // whether it is empty covers both.
  const std::string bucket = "file://" + directory.file("bucket");
  const std::string gap(34, ' ');
  // Each text is the start of the message after "Error: ". The lease backend cases also show which
  // source wins: the flag beats the variable and is stripped of its blanks, and an empty variable
  // counts as unset, so that the setting from KORVEL_COORDINATION__LEASE_BACKEND applies.
  const struct {
    std::vector<std::string> flags;
    std::vector<std::string> variables;
    std::string text;
  } cases[] = {
      {{"--roles", "query,Writer"},
       {},
       R"(unknown role "Writer" (valid: query, writer, indexer, model))"},
      {{"--config", "/none.yaml"}, {}, "loading /none.yaml\n"},
      {{"--bucket", bucket, "--listen", "[::]:1"},
       {},
       R"(--bucket without --advertise: peers would dial "[::]:1", which)"},
      {{"--bucket", bucket, "--listen", "localhost"}, {}, "--bucket without --advertise"},
      {{"--bucket", bucket, "--listen", "10.0.0.5:1"}, {}, "bucket mode is refused"},
      {{"--bucket", bucket}, {"KORVEL_SERVER__ADVERTISE_ADDR=a:1"}, "bucket mode is refused"},
      {{},
       {"KORVEL_LEASE_BACKEND=zk"},
       R"(unknown lease backend "zk" (from KORVEL_LEASE_BACKEND); valid: s3-cas, k8s-lease)"},
      {{"--lease-backend", " k8s-lease "},
       {"KORVEL_LEASE_BACKEND=zk"},
       "lease backend k8s-lease was selected (from --lease-backend) but no --bucket"},
      {{},
       {"KORVEL_LEASE_BACKEND=", "KORVEL_COORDINATION__LEASE_BACKEND=k8s-lease"},
       "lease backend k8s-lease was selected (from coordination.lease_backend=k8s-lease (env))"},
      {{"--seal-threshold", "8"},
       {"KORVEL_WRITE__MAX_TAIL_DOCS=256"},
       "write.max_tail_docs (256) must exceed write.seal_threshold" + gap +
           "(256): a tail ceiling at or below the seal trigger" + gap +
           "can never drain, so writes would be refused permanently\n"},
  };
  // The bindings are copies, since the flags are extended in place.
  for (auto [flags, variables, text] : cases) {
    flags.insert(flags.begin(), {"serve", "--data-dir", directory.file("data")});
    const Outcome outcome = korva(flags, variables);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.err, StartsWith("Error: " + text));
    EXPECT_TRUE(std::filesystem::is_empty(directory.path())) << text;
  }

  // A host name is no listen address even with a port. There is no bucket here, so the check for
  // --advertise can't be what refuses it.
  const Outcome host_name =
      korva({"serve", "--data-dir", directory.file("data"), "--listen", "localhost:1"});
  EXPECT_THAT(host_name.err, StartsWith("Error: --listen \"localhost:1\" is not a listen address"));
}

TEST(ServeTest, ASecondNodeOnTheSameDirectoryOrPortHarmsNothing) {
  Node node;
  must(node.client().create_namespace("name: 'docs'"));
  must(node.client().write("namespace: 'docs' documents { doc_id: 'a' }"));
  const std::string node_id = must(node.client().health()).node_id();

  // Port 0 lets the system choose a free one, so only the directory can clash.
  const Outcome same_directory =
      korva({"serve", "--data-dir", node.data_dir(), "--listen", "127.0.0.1:0"});
  EXPECT_EQ(same_directory.status, 1);
  EXPECT_THAT(same_directory.err,
              StartsWith("Error: opening engine at " + node.data_dir() +
                         " (lease backend s3-cas, from coordination.lease_backend=s3-cas "
                         "(default))\n"));
  // A directory of its own, so only the port can clash. It has to stay empty: the port must be
  // taken before anything is written.
  const base::TempDir directory;
  const Outcome same_port =
      korva({"serve", "--data-dir", directory.path(), "--listen", node.address()});
  EXPECT_EQ(same_port.status, 1);
  EXPECT_THAT(same_port.err, StartsWith("Error: cannot listen on " + node.address()));
  // On a bucket it would else have taken over what the node writes.
  EXPECT_TRUE(std::filesystem::is_empty(directory.path()));

  // After both failed starts the first node still takes writes, and a restart from its directory
  // finds both documents and the same node id.
  must(node.client().write("namespace: 'docs' documents { doc_id: 'b' }"));
  node.restart();
  EXPECT_EQ(must(node.client().export_documents("docs")).size(), 2u);
  EXPECT_EQ(must(node.client().health()).node_id(), node_id);
}

TEST(ServeTest, AsManyFilesMayBeOpenAsTheHardLimitAllows) {
  rlimit limit{};
  // The hard limit is read first, because the new one may not exceed it: 1,048,576 becomes 60,000,
  // while 4,096 stays as it is.
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  // A node inherits the limits of this process. A hard limit can't be raised again, and no test
  // needs as many files.
  limit = {.rlim_cur = 1000, .rlim_max = std::min<rlim_t>(limit.rlim_max, 60'000)};
  // Holds for the whole test process from here on, and so for nodes that later tests in it start.
  // The soft limit of 1000 is well below the hard one unless that is very low, so a node that
  // didn't raise its own would be noticed.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  Node node;
  rlimit of_node{};
  // Without new limits prlimit only reads those of the other process.
  ASSERT_EQ(prlimit(node.process().pid(), RLIMIT_NOFILE, nullptr, &of_node), 0);
  EXPECT_EQ(of_node.rlim_cur, limit.rlim_max);
  EXPECT_THAT(node.out(), HasSubstr("few files may be open"));
}

// The node is asked in all four ways to query. Writes and health still work, and with a sweep
// interval of 0 its log must not mention a seal sweep.
TEST(ServeTest, ANodeWithoutTheQueryRoleOnlyWrites) {
  const Node node({.flags = {"--roles", "writer,indexer"},
                   .settings = {{"write.seal_sweep_interval_ms", "0"}}});
  const NodeClient& client = node.client();
  must(client.create_namespace("name: 'docs'"));
  must(client.write("namespace: 'docs' documents { doc_id: 'a' }"));
  EXPECT_THAT(must(client.health()).roles(), ElementsAre("writer", "indexer"));
  EXPECT_THAT(node.err(), testing::Not(HasSubstr("seal sweep")));

  // The requests are empty or nearly so, yet the answer is about the role and not about their
  // content. Its end lists the live query nodes, of which there are none, as this node runs alone.
  for (const grpc::Status& status :
       {client.query("").error().status, client.query_stream("query {}").status,
        client.multi_query("").error().status, client.batch_query("").error().status}) {
    EXPECT_EQ(status.error_code(), grpc::StatusCode::FAILED_PRECONDITION);
    EXPECT_EQ(status.error_message(),
              R"(this node does not serve queries (roles: ["writer", "indexer"]); )"
              "query nodes: none live");
  }
}

TEST(ServeTest, NodesOnOneBucketReportOnEachOther) {
  const base::TempDir bucket;
  const NodeConfig config{.bucket_url = "file://" + bucket.path(),
                          .settings = {{"node.heartbeat_interval_ms", "1000"}}};
  // The first node starts before there is a second, so it can learn of it only later. Hence the
  // polling below, with a heartbeat each second to keep it short.
  Node first(config);
  Node second(config);
  EXPECT_THAT(first.err(), HasSubstr("\nlease backend: s3-cas (from coordination.lease_backend="));
  const std::string second_id = must(second.client().health()).node_id();
  EXPECT_TRUE(eventually([&] { return must(first.client().health()).live_nodes() == 2; }));
  EXPECT_TRUE(eventually([&] { return must(first.client().is_serving()); }));
  // The position matters: the second node has to be the second entry, with stats that carry its
  // own id.
  EXPECT_TRUE(eventually([&] {
    const auto cluster = must(first.client().cluster_stats());
    return cluster.nodes_size() == 2 && cluster.nodes(1).stats().node_id() == second_id;
  }));

  // The mode that the command line calls s3 is the 2 in the answer to the write below.
  EXPECT_EQ(first.run({"namespace", "create", "--namespace", "a", "--commit-mode", "s3"}).status,
            0);
  EXPECT_EQ(must(first.client().write("namespace: 'a' documents { doc_id: 'd' }")).commit_mode(),
            2);
  EXPECT_EQ(first.run({"namespace", "branch", "--source", "a", "--name", "b"}).out,
            "branched a -> b\n");
  // The second node finds the branch and its one document through the bucket, though the first
  // node made both. Serving the export must not make it list the namespace among those in its
  // health answer.
  EXPECT_EQ(must(second.client().export_documents("b")).size(), 1u);
  EXPECT_TRUE(must(second.client().health()).namespaces().empty());

  // A killed node has to drop out of the cluster's stats without a restart of the one that
  // remains.
  second.kill();
  EXPECT_TRUE(eventually([&] { return must(first.client().cluster_stats()).nodes_size() == 1; }));
}

}  // namespace
}  // namespace korvel::tests
