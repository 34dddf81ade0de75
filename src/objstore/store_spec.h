// Store specs: one line of text that names a bucket so completely that another process opens its
// own handle on it. The contenders of the capability probe get their bucket that way. A spec holds
// no credentials: those come from the environment, which child processes inherit.
//
//   file:///srv/bucket
//   s3://bucket/root%2Fprefix?endpoint=http%3A%2F%2Flocalhost%3A9000&region=us-east-1&path_style=true
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "objstore/object_store.h"
#include "objstore/s3_config.h"

namespace korvel::objstore::capability {

Result<std::shared_ptr<ObjectStore>> open_spec(std::string_view spec);

// The connection settings in the text behind "s3://", with the credentials of this process.
Result<S3Config> parse_s3_spec(std::string_view location_and_query);

// Every byte but the unreserved ones (A-Z a-z 0-9 - . _ ~) becomes %XX.
std::string percent_encode(std::string_view text);
// A "%" without two hexadecimal digits behind it stands for itself; damaged UTF-8 becomes U+FFFD.
std::string percent_decode(std::string_view text);

}  // namespace korvel::objstore::capability
