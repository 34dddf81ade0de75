// Proves against a real bucket, before data is trusted to it, that its conditional puts behave:
// that they refuse when they must, and, where several writer processes share the bucket, that they
// stay exclusive when independent processes race. Nothing is taken from the kind of the store: a
// capability counts once it was observed.
//
// Used by `korva doctor` and by a node that starts on a bucket.
#pragma once

#include <string>

#include "objstore/object_store.h"

namespace korvel::objstore::capability {

// Blocks until done; for MultiWriter that includes starting contender processes. Every error,
// refusals included, is ObjectStoreError::Other and names the store. The objects that the probe
// writes lie under a prefix of its own, and are removed whatever comes out.
Result<StoreCapabilities> probe(ObjectStore& store, WriterMode mode);

// A text that no other run shares: process id and the time in nanoseconds.
std::string run_id();

// The prefix of one run's objects.
std::string preflight_prefix();

}  // namespace korvel::objstore::capability
