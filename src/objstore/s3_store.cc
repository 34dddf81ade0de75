#include "objstore/s3_store.h"

namespace korvel::objstore {

Result<std::shared_ptr<ObjectStore>> open_s3_store(S3Config config) {
  return std::unexpected(ObjectStoreError::Other{
      "buckets of an S3 service are not available in this version: " + config.bucket});
}

}  // namespace korvel::objstore
