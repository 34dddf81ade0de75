// The storage tier whose files are the objects of one S3 bucket. A path is an object's key, less
// one leading "/".
//
// Opening and creating cost no request; a file is held in memory until it is synced. A request is
// repeated when no answer came, never after one. Any number of threads may use the tier and its
// readers, which may outlive it.
#pragma once

#include <memory>

#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/tier/tier.h"

namespace peladb {

// Sends nothing yet.
Result<std::shared_ptr<TierStorage>> open_s3_storage(const S3TierSettings& settings);

}  // namespace peladb
