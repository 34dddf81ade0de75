// A bucket of an S3 service.
//
// Temporary failures are tried again with growing pauses; in get_with_version() only while the
// store is patient. Keys that are empty or end in "/" name no object here: they can't be read or
// written, and list() leaves them out.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "objstore/http_client.h"
#include "objstore/object_store.h"
#include "objstore/s3_config.h"

namespace korvel::objstore {

struct S3StoreOptions {
  HttpLimits limits = {};
  // For get_with_version(), list_few() and puts below SMALL_BODY_BYTES. By these nodes decide who
  // writes and show that they live: an answer that is lost must not cost them a lease, which lasts
  // as long.
  HttpLimits quick_limits = {.wait = std::chrono::seconds(10)};
  // For puts of BULK_BODY_BYTES and more, which a service may take long to store.
  HttpLimits bulk_limits = {.wait = std::chrono::minutes(30)};
  // Before the first retry; doubled for each further one.
  std::chrono::milliseconds first_pause{1000};

  static constexpr size_t SMALL_BODY_BYTES = 64 << 10;
  static constexpr size_t BULK_BODY_BYTES = 32 << 20;
};

// "a/b/" for any spelling of the root a/b, and nothing for the bucket itself.
std::string root_prefix(std::string_view root);

// Sends no request yet: a service that can't be reached shows with the first operation.
Result<std::shared_ptr<ObjectStore>> open_s3_store(S3Config config, S3StoreOptions options = {});

}  // namespace korvel::objstore
