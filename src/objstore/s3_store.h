// A bucket of an S3 service.
#pragma once

#include <memory>

#include "objstore/object_store.h"
#include "objstore/s3_config.h"

namespace korvel::objstore {

// Sends no request yet: a service that can't be reached shows with the first operation.
Result<std::shared_ptr<ObjectStore>> open_s3_store(S3Config config);

}  // namespace korvel::objstore
