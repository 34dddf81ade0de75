// The environment with which a `korva` process reaches the S3 service of a test or a benchmark.
#pragma once

#include <string>
#include <vector>

#include "objstore/s3_config.h"

namespace korvel::tests {

inline std::vector<std::string> s3_variables(const objstore::S3Config& service) {
  return {"KORVEL_S3_ENDPOINT=" + service.endpoint, "KORVEL_S3_REGION=" + service.region,
          "KORVEL_S3_KEY=" + service.access_key, "KORVEL_S3_SECRET=" + service.secret_key,
          "KORVEL_S3_ROOT=" + service.root.value_or("")};
}

}  // namespace korvel::tests
