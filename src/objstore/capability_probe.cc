/*
 * Tests a store by what its puts do. Simple sequences on fresh keys check creation and replacement
 * by version; only if both hold, and several writers are wanted, do separate processes race for
 * the same keys. The findings are then held against the needs of the writer mode, after the
 * objects written on the way are removed.
 */
#include "objstore/capability_probe.h"

#include <algorithm>
#include <chrono>

#include <fmt/format.h>
#include <unistd.h>

#include "base/clock.h"
#include "base/result.h"
#include "objstore/contender_race.h"

namespace korvel::objstore::capability {
namespace {

// Whether a put that must be refused was refused. Any other failure only denies the capability.
bool was_refused(const Result<std::string>& put) { return !put && put.error().is_lost_race(); }

// A second create must be refused, and must not have been written all the same.
Result<bool> honours_create_only(ObjectStore& store, const std::string& key) {
  KORVEL_TRY_VOID(store.put(key, "first", PutCondition::IfNotExists{}));
  // A store may report a refusal and still write, so the answer alone is not enough and the object
  // is read back.
  if (!was_refused(store.put(key, "second", PutCondition::IfNotExists{}))) return false;
  KORVEL_TRY(stored, store.get(key));
  return stored == "first";
}

// A put over a version that was replaced must be refused, one over the current version accepted.
Result<bool> honours_version_match(ObjectStore& store, const std::string& key) {
  KORVEL_TRY(stale, store.put(key, "v0", PutCondition::IfNotExists{}));
  KORVEL_TRY(current, store.put(key, "v1", PutCondition::IfMatch{stale}));
  // The version of "v0" went stale when "v1" replaced it.
  if (!was_refused(store.put(key, "v2", PutCondition::IfMatch{stale}))) return false;
  KORVEL_TRY(stored, store.get(key));
  // The last put guards against a store that refuses every replacement: after the refused "v2",
  // the version of "v1" must still be accepted.
  return stored == "v1" && store.put(key, "v3", PutCondition::IfMatch{current}).has_value();
}

Result<StoreCapabilities> observe(ObjectStore& store, WriterMode mode, const std::string& prefix) {
  StoreCapabilities seen;
  KORVEL_TRY_ASSIGN(seen.conditional_put_if_none_match,
                    honours_create_only(store, prefix + "/create"));
  KORVEL_TRY_ASSIGN(seen.conditional_put_if_match, honours_version_match(store, prefix + "/swap"));
  if (mode == WriterMode::MultiWriter && seen.conditional_put_if_none_match &&
      seen.conditional_put_if_match) {
    // Contenders are other processes and can't use this store object, so they need a text from
    // which to open the same store.
    const std::optional<std::string> spec = store.reopen_spec();
    if (!spec)
      return std::unexpected(CapabilityRefusal{CapabilityRefusal::NotReopenable{}}.into_error());
    KORVEL_TRY_ASSIGN(seen.multi_writer_cas, prove_multi_writer_cas(store, *spec, prefix));
  }
  return seen;
}

// The refusal for the first capability that the mode needs and the store lacks.
Status require(const StoreCapabilities& seen, WriterMode mode) {
  const auto missing = [&](std::string_view capability) {
    return std::unexpected(
        CapabilityRefusal{CapabilityRefusal::Missing{capability, mode}}.into_error());
  };
  // The order decides which lack is named. The race is skipped unless the first two hold, so its
  // absence is reported only after them.
  if (!seen.conditional_put_if_none_match) return missing("conditional_put_if_none_match");
  if (!seen.conditional_put_if_match) return missing("conditional_put_if_match");
  if (mode == WriterMode::MultiWriter && !seen.multi_writer_cas) return missing("multi_writer_cas");
  return {};
}

void remove_objects(ObjectStore& store, const std::string& prefix) {
  // The slash keeps out longer prefixes: "run.12/" doesn't match "run.123/create".
  const auto left = store.list(prefix + "/");
  // Failures to list or remove are dropped, so they can't replace the verdict of the probe.
  if (!left) return;
  for (const ListedObject& object : *left) (void)store.remove(object.key);
}

}  // namespace

std::string run_id() { return fmt::format("{}.{}", ::getpid(), base::wall_clock_ns()); }

std::string preflight_prefix() { return "_korvel/preflight/" + run_id(); }

Result<StoreCapabilities> probe(ObjectStore& store, WriterMode mode) {
  const std::string prefix = preflight_prefix();
  // The result is kept and not returned at once on an error, so that the objects are removed on
  // that path too.
  const Result<StoreCapabilities> seen = observe(store, mode, prefix);
  remove_objects(store, prefix);

  const Status verdict = seen ? require(*seen, mode) : Status(std::unexpected(seen.error()));
  if (!verdict) {
    return other_failure(fmt::format("capability probe against {}: {}", store.describe(),
                                     verdict.error().message()));
  }
  return seen;
}

}  // namespace korvel::objstore::capability
