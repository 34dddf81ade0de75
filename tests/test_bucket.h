// An empty bucket of a test's own, for `korva` processes and for the test itself.
#pragma once

#include <memory>
#include <optional>
#include <ostream>

#include "node.h"
#include "objstore/object_store.h"
#include "objstore/testing/s3_test_server.h"

namespace korvel::tests {

class TestBucket {
 public:
  // S3 is a prefix in the service that KORVEL_S3_ENDPOINT names, or else a test server.
  enum class Kind { Directory, S3 };

  explicit TestBucket(Kind kind);
  ~TestBucket();

  // With the URL, and the variables that lead to it.
  const NodeConfig& node_config() const { return config_; }
  objstore::ObjectStore& store() const { return *store_; }

 private:
  base::TempDir directory_;
  std::optional<objstore::S3TestServer> server_;
  NodeConfig config_;
  std::shared_ptr<objstore::ObjectStore> store_;
};

void PrintTo(TestBucket::Kind kind, std::ostream* out);

}  // namespace korvel::tests
