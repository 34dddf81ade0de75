// Keeps what a node has mounted from the shared tier in step with its views. The bucket keeps only
// the tables that a current root names, so a node must let go of the others in time.
//
// Threads: any; the caller holds no gate. Without a shared tier `mounts` is nullptr, and nothing
// happens.
#pragma once

namespace korvel::server {

struct NamespaceView;
class PartMounts;
class SegmentWriter;
class ViewTable;

void attach_parts(PartMounts* mounts, const NamespaceView& view);

// What is in use or fails is left to the next call.
void unmount_stale_parts(PartMounts* mounts, ViewTable& views, const SegmentWriter& writer);

}  // namespace korvel::server
