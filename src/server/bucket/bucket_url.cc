#include "server/bucket/bucket_url.h"

#include <filesystem>

#include <fmt/format.h>

#include "base/file.h"
#include "base/result.h"
#include "config/settings.h"
#include "objstore/fs_store.h"
#include "objstore/mem_store.h"
#include "objstore/s3_store.h"

namespace korvel::server {
namespace {

using config::env_line;
using Bucket = std::shared_ptr<objstore::ObjectStore>;

Result<Bucket> open_directory_bucket(const std::string& url) {
  const std::string path = url.substr(FILE_SCHEME.size());
  if (path.empty()) return invalid_request("file:// bucket URL needs an absolute path");
  if (const auto created = create_bucket_directory(path); !created) {
    return internal_failure(fmt::format("creating bucket dir {} (--bucket {}): {}", path, url,
                                        created.error().message()));
  }
  const auto store = objstore::FsStore::open(path);
  if (store) return *store;
  return internal_failure(
      fmt::format("opening fs bucket {} (--bucket {}): {}", path, url, store.error().message()));
}

Result<Bucket> open_s3_bucket(const std::string& url) {
  if (url.size() == S3_SCHEME.size())
    return invalid_request("s3:// bucket URL needs a bucket name");
  auto config = objstore::S3Config::from_env();
  if (!config) {
    return invalid_request(fmt::format(
        "s3:// bucket {} requires KORVEL_S3_ENDPOINT (+ KORVEL_S3_KEY / KORVEL_S3_SECRET) in the "
        "environment. Credentials in play: {}, {}, {}",
        url, env_line("KORVEL_S3_ENDPOINT"), env_line("KORVEL_S3_KEY"),
        env_line("KORVEL_S3_SECRET")));
  }
  config->bucket = url.substr(S3_SCHEME.size());
  auto store = objstore::open_s3_store(std::move(*config));
  if (store) return std::move(*store);
  return internal_failure(fmt::format("connecting to {} ({}, {}): {}", url,
                                      env_line("KORVEL_S3_ENDPOINT"), env_line("KORVEL_S3_KEY"),
                                      store.error().message()));
}

}  // namespace

std::expected<void, base::IoError> create_bucket_directory(const std::filesystem::path& path) {
  const std::filesystem::path parent = path.parent_path();
  if (!path.has_filename() && parent != path) return create_bucket_directory(parent);

  std::error_code error;
  bool is_new = std::filesystem::create_directory(path, error);
  if (error == std::errc::no_such_file_or_directory && !parent.empty()) {
    KORVEL_TRY_VOID(create_bucket_directory(parent));
    is_new = std::filesystem::create_directory(path, error);
  }
  if (error) return std::unexpected(base::IoError{error.value()});
  if (!is_new) return {};
  return base::sync_directory(base::parent_directory(path.native()));
}

Result<Bucket> open_bucket(const std::string& url) {
  if (url == "mem:") return std::make_shared<objstore::MemStore>();
  if (url.starts_with(FILE_SCHEME)) return open_directory_bucket(url);
  if (url.starts_with(S3_SCHEME)) return open_s3_bucket(url);
  return invalid_request(
      fmt::format("unrecognized bucket URL {}: expected mem:, file:///path, or s3://bucket (s3 "
                  "requires the `s3` build feature)",
                  url));
}

}  // namespace korvel::server
