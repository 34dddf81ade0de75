#include "server/residency/shared_tier.h"

#include <string>
#include <utility>

#include <fmt/format.h>

#include "base/env_text.h"
#include "base/result.h"
#include "config/settings.h"
#include "objstore/s3_store.h"
#include "server/bucket/bucket_url.h"

namespace korvel::server {
namespace {

using config::env_line;
using storage::SharedTierSetting;

std::string parts_prefix(const CasOptions& bucket) {
  return fmt::format("{}/{}/parts", bucket.cluster, bucket.instance);
}

Result<SharedTierSetting> tier_in_directory(const CasOptions& bucket) {
  std::string root = bucket.bucket_url.substr(FILE_SCHEME.size());
  // "/data" becomes "/data/korvel/dev/parts". An empty path gets no slash, which would move the
  // folder to the root of the file system.
  if (!root.empty() && !root.ends_with('/')) root += '/';
  root += parts_prefix(bucket);
  if (const auto created = create_bucket_directory(root); !created) {
    return internal_failure(fmt::format(
        "shared tier root {} (--shared-tier with --bucket {}, cluster {}, instance {}): {}", root,
        bucket.bucket_url, bucket.cluster, bucket.instance, created.error().message()));
  }
  return SharedTierSetting{.name = std::string(SHARED_TIER_NAME), .prefix = std::move(root)};
}

Result<SharedTierSetting> tier_on_s3(const CasOptions& bucket) {
  // The first variable that is missing ends the setup, and the message shows the state of all
  // three.
  for (const char* variable : {"KORVEL_S3_ENDPOINT", "KORVEL_S3_KEY", "KORVEL_S3_SECRET"}) {
    if (base::env_text(variable)) continue;
    return invalid_request(fmt::format(
        "shared_tier over {} requires {} in the environment. Credentials in play: {}, {}, {}",
        bucket.bucket_url, variable, env_line("KORVEL_S3_ENDPOINT"), env_line("KORVEL_S3_KEY"),
        env_line("KORVEL_S3_SECRET")));
  }
  // Dereferenced without a test, so the loop above has to come first.
  const objstore::S3Config service = *objstore::S3Config::from_env();
  return SharedTierSetting{
      .name = std::string(SHARED_TIER_NAME),
      // Under the root of all other keys, or the collector would never find the parts.
      .prefix = objstore::root_prefix(service.root.value_or("")) + parts_prefix(bucket),
      .object_store = peladb::S3TierSettings{.bucket = bucket.bucket_url.substr(S3_SCHEME.size()),
                                             .region = service.region,
                                             .endpoint = service.endpoint,
                                             .access_key = service.access_key,
                                             .secret_key = service.secret_key,
                                             .path_style = true}};
}

}  // namespace

Result<std::optional<SharedTierSetting>> setup_shared_tier(const EngineOptions& options) {
  if (!options.shared_tier) return std::nullopt;
  if (!options.bucket) return invalid_request("shared_tier requires an object-store bucket");
  const std::string& url = options.bucket->bucket_url;
  if (url.starts_with(FILE_SCHEME)) return tier_in_directory(*options.bucket);
  if (url.starts_with(S3_SCHEME)) return tier_on_s3(*options.bucket);
  return invalid_request(
      fmt::format("shared_tier requires a file:// or s3:// bucket, got {}", url));
}

}  // namespace korvel::server
