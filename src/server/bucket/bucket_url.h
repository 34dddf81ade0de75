// Bucket URLs, as users give them with --bucket:
//
//   mem:               memory of this process; every call opens a new, empty bucket
//   file:///srv/data   a directory, created if it is missing
//   s3://name          a bucket of the S3 service that KORVEL_S3_ENDPOINT and its siblings name
#pragma once

#include <memory>
#include <string>

#include "objstore/object_store.h"
#include "server/common/server_error.h"

namespace korvel::server {

// Messages name the variables that were used, but never the secret key.
Result<std::shared_ptr<objstore::ObjectStore>> open_bucket(const std::string& url);

}  // namespace korvel::server
