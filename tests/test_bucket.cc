/*
 * Sets up storage in a directory, in a real S3 service or in a test server started here, and gives
 * the nodes and the test the same way into it. Only objects in a real service need removing at the
 * end.
 */
#include "test_bucket.h"

#include <random>

#include <gtest/gtest.h>

#include "objstore/fs_store.h"
#include "objstore/s3_store.h"
#include "s3_variables.h"

namespace korvel::tests {

TestBucket::TestBucket(Kind kind) {
  if (kind == Kind::Directory) {
    config_.bucket_url = "file://" + directory_.path();
    store_ = objstore::FsStore::open(directory_.path()).value();
    return;
  }
  const std::optional<objstore::S3Config> real = objstore::S3Config::from_env();
  objstore::S3Config service = real ? *real : server_.emplace().config();
  // The random part keeps runs that share a service apart. Without a root the prefix is like
  // "/test-123".
  service.root = fmt::format("{}/test-{}", service.root.value_or(""), std::random_device()());
  config_.bucket_url = "s3://" + service.bucket;
  config_.variables = s3_variables(service);
  store_ = objstore::open_s3_store(service).value();
}

TestBucket::~TestBucket() {
  const bool outlives_the_test = config_.bucket_url->starts_with("s3://") && !server_;
  if (!outlives_the_test) return;
  for (const objstore::ListedObject& object :
       store_->list("").value_or(std::vector<objstore::ListedObject>()))
    EXPECT_TRUE(store_->remove(object.key));
}

// The parameterized tests take their names from this, so it may print only letters, digits and
// underscores.
void PrintTo(TestBucket::Kind kind, std::ostream* out) {
  *out << (kind == TestBucket::Kind::Directory ? "Directory" : "S3");
}

}  // namespace korvel::tests
