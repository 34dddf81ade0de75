#include "objstore/s3_config.h"

#include <fmt/format.h>

#include "base/env_text.h"
#include "objstore/store_spec.h"

namespace korvel::objstore {

std::optional<S3Config> S3Config::from_env() {
  auto endpoint = base::env_text("KORVEL_S3_ENDPOINT");
  if (!endpoint) return std::nullopt;
  return S3Config{
      .endpoint = std::move(*endpoint),
      .bucket = base::env_text("KORVEL_S3_BUCKET").value_or("korvel-wal"),
      .region = base::env_text("KORVEL_S3_REGION").value_or("us-east-1"),
      .access_key = base::env_text("KORVEL_S3_KEY").value_or(""),
      .secret_key = base::env_text("KORVEL_S3_SECRET").value_or(""),
      .root = base::env_text("KORVEL_S3_ROOT"),
      .path_style = true,
  };
}

std::string S3Config::to_spec() const {
  using capability::percent_encode;
  return fmt::format("s3://{}/{}?endpoint={}&region={}&path_style={}", percent_encode(bucket),
                     percent_encode(root.value_or("")), percent_encode(endpoint),
                     percent_encode(region), path_style);
}

}  // namespace korvel::objstore
