/*
 * Sets a query node beside a writer on one bucket and checks that its changes are refused without
 * a lease being taken.
 */
#include <gmock/gmock.h>

#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

using WriterRoleTest = BucketTest;

TEST_F(WriterRoleTest, AQueryNodeRefusesEveryChangeAndTakesNoLease) {
  TestEngine writer(bucket_node_options("writer"), {clock_, store_});
  writer.create("ns", CommitMode::S3);
  writer.write("ns", {"d0", "d1"});
  EngineOptions options = bucket_node_options("reader");
  options.roles = Roles{{"query"}};
  options.max_tail_docs = 2;  // the tail that it finds is full
  // If the ceiling were asked at all, two of two documents would shed the write at once and hide
  // the role's refusal.
  options.seal_wait = 0ms;
  TestEngine reader(std::move(options), {clock_, store_});
  // The lease has run out by now, so only the role keeps the reader from taking it.
  clock_.advance(PAST_THE_LEASE);

  const std::string refusal = "not the writer for ns (holder: writer)";
  EXPECT_EQ(failure_of(reader->write(sample_write("ns", {"x"}))), refusal);
  EXPECT_EQ(failure_of(reader->set_schema("ns", "")), refusal);
  EXPECT_EQ(failure_of(reader->set_retention("ns", 1, 0)), refusal);
  EXPECT_EQ(failure_of(reader->branch_namespace("ns", "new")), refusal);
  EXPECT_EQ(failure_of(reader->delete_namespace("ns", true)), refusal);
  EXPECT_THAT(failure_of(reader->create_namespace("ns", std::nullopt, 0)),
              HasSubstr("namespace ns already exists"));
  EXPECT_THAT(failure_of(reader->create_namespace("new", std::nullopt, 0)),
              HasSubstr("not the writer for new"));
  // Both would fail if the reader had taken either lease.
  writer.write("ns", {"d2"});
  writer.create("new");
}

}  // namespace
}  // namespace korvel::server
