/*
 * Finds mounted tables that no current view names and unmounts them, namespace by namespace. A
 * first look without any gate only collects the names of the namespaces concerned. Each of these
 * is then looked at again under its write gate, and only that second answer decides what is
 * unmounted. Errors are printed and not returned.
 */
#include "server/state/part_sweep.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/result.h"
#include "server/residency/part_mounts.h"
#include "server/residency/shared_tier.h"
#include "server/state/segment_writer.h"
#include "server/state/view_table.h"

namespace korvel::server {
namespace {

using storage::MountedPartition;

NamespaceParts parts_of(const NamespaceView& view) {
  return {view.name, view.sealed(), view.buckets()};
}

std::vector<NamespaceParts> parts_of(const std::vector<SharedView>& views) {
  std::vector<NamespaceParts> listed;
  for (const SharedView& view : views) listed.push_back(parts_of(*view));
  return listed;
}

// Views may change as soon as this returns, so the names are hints about where to look. They spare
// the other namespaces the write gate.
Result<std::set<std::string>> namespaces_with_stale_parts(PartMounts& mounts,
                                                          const ViewTable& views) {
  KORVEL_TRY(current, views.list());
  KORVEL_TRY(stale, mounts.find_stale(parts_of(current)));
  std::set<std::string> names;
  for (const MountedPartition& partition : stale) names.insert(partition.namespace_name);
  return names;
}

Status unmount_in_namespace(PartMounts& mounts, ViewTable& views, const SegmentWriter& writer,
                            const std::string& name) {
  // A seal has moved its tables to the tier before its view names them, all under the gate.
  KORVEL_TRY(gate, views.write_gate(name));
  // Listed afresh, because the list that led here was made before the gate was held.
  KORVEL_TRY(current, views.list());
  const std::vector<NamespaceParts> listed = parts_of(current);
  KORVEL_TRY(stale, mounts.find_stale(listed));
  for (const MountedPartition& partition : stale) {
    if (partition.namespace_name != name) continue;
    // Passed as a function, so that unmount() can ask for the slots held at that moment instead of
    // relying on an earlier answer.
    const auto is_being_written = [&] {
      return std::ranges::any_of(writer.held_slots(), [&](const storage::SegmentRef& slot) {
        return lies_in(slot, name, partition.cluster_key);
      });
    };
    KORVEL_TRY_VOID(mounts.unmount(partition, listed, is_being_written));
  }
  return {};
}

void report(const ServerError& error) {
  fmt::print(stderr, "unmount: failed ({}); the next sweep tries again\n", error.message());
}

}  // namespace

void attach_parts(PartMounts* mounts, const NamespaceView& view) {
  if (mounts != nullptr) mounts->attach_part_buckets(parts_of(view));
}

void unmount_stale_parts(PartMounts* mounts, ViewTable& views, const SegmentWriter& writer) {
  if (mounts == nullptr) return;
  const Result<std::set<std::string>> names = namespaces_with_stale_parts(*mounts, views);
  if (!names) return report(names.error());
  // A namespace that fails is reported, and the loop goes on with the next one.
  for (const std::string& name : *names)
    if (const Status done = unmount_in_namespace(*mounts, views, writer, name); !done)
      report(done.error());
}

}  // namespace korvel::server
