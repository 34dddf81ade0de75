/*
 * Opens the object store that a URL names and pairs it with the key root made of cluster and
 * instance.
 */
#include "cli/bucket_store.h"

#include "base/result.h"
#include "server/bucket/bucket_url.h"

namespace korvel::cli {

server::Result<BucketStore> open_bucket_store(const std::string& url, const std::string& cluster,
                                              const std::string& instance) {
  KORVEL_TRY(store, server::open_bucket(url));
  return BucketStore{std::move(store), {cluster, instance}};
}

}  // namespace korvel::cli
