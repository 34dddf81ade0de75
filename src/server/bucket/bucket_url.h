// Bucket URLs, as users give them with --bucket:
//
//   mem:               memory of this process; every call opens a new, empty bucket
//   file:///srv/data   a directory, created if it is missing
//   s3://name          a bucket of the S3 service that KORVEL_S3_ENDPOINT and its siblings name
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "base/file.h"
#include "objstore/object_store.h"
#include "server/common/server_error.h"

namespace korvel::server {

inline constexpr std::string_view FILE_SCHEME = "file://";
inline constexpr std::string_view S3_SCHEME = "s3://";

// Creates what is missing of a path. Every new entry is on disk on return: what is written into the
// directory later counts on it.
std::expected<void, base::IoError> create_bucket_directory(const std::filesystem::path& path);

// Messages name the variables that were used, but never the secret key.
Result<std::shared_ptr<objstore::ObjectStore>> open_bucket(const std::string& url);

}  // namespace korvel::server
