/*
 * Forwards probe() to capability::probe, with the store itself and the mode.
 */
#include "objstore/object_store.h"

#include "objstore/capability_probe.h"

namespace korvel::objstore {

Result<StoreCapabilities> ObjectStore::probe(WriterMode mode) {
  return capability::probe(*this, mode);
}

}  // namespace korvel::objstore
