// The engine's settings for a bucket that a test or a benchmark has the configuration of.
#pragma once

#include "objstore/s3_config.h"
#include "peladb/common/options.h"

namespace peladb {

inline S3TierSettings s3_settings(const korvel::objstore::S3Config& config) {
  return {.bucket = config.bucket,
          .region = config.region,
          .endpoint = config.endpoint,
          .access_key = config.access_key,
          .secret_key = config.secret_key,
          .path_style = config.path_style};
}

}  // namespace peladb
