// The bucket as the operator's commands open it: without a node.
#pragma once

#include <memory>
#include <string>

#include "manifest/object_keys.h"
#include "objstore/object_store.h"
#include "server/common/server_error.h"

namespace korvel::cli {

struct BucketStore {
  std::shared_ptr<objstore::ObjectStore> store;
  manifest::BucketRoot root;
};

server::Result<BucketStore> open_bucket_store(const std::string& url, const std::string& cluster,
                                              const std::string& instance);

}  // namespace korvel::cli
