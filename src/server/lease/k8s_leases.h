// Leases as Kubernetes Lease objects, one a namespace, for buckets whose conditional writes can't
// be trusted when nodes contend. The record lies in the object's annotations; its `spec` is kept up
// for people and tools. A Lease is never deleted, so that epochs go on.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"
#include "manifest/object_keys.h"
#include "server/lease/kube_client.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

// Readable as far as the rules for names allow, and made unique by a hash.
std::string lease_name(const manifest::BucketRoot& root, const std::string& namespace_name);

class K8sLeases final : public LeaseBackend {
 public:
  static Result<std::unique_ptr<LeaseBackend>> from_settings(const KubernetesOptions& options,
                                                             manifest::BucketRoot root,
                                                             const base::Clock& clock);

  K8sLeases(KubeClient api, manifest::BucketRoot root, const base::Clock& clock)
      : api_(std::move(api)), root_(std::move(root)), clock_(clock) {}

  bool is_kubernetes() const override { return true; }
  std::string describe() const override;

  Result<LeaseGrant> acquire(const AcquireRequest& request) override;
  Result<std::optional<LeaseRecord>> read(const std::string& namespace_name) override;
  Status release(const std::string& namespace_name, const LeaseVersion& version) override;

 private:
  // Both are none when there is no Lease.
  struct Stored {
    std::optional<LeaseRecord> record;
    std::optional<std::string> version;
  };
  // What goes into the `spec` beside the holder.
  struct Term {
    uint64_t now_ms;
    std::chrono::milliseconds duration;
    bool begins_tenure;
  };

  Result<Stored> read_versioned(const std::string& namespace_name) const;
  // Over `version`, or as a new Lease. Gives the new version; none when somebody else was faster.
  Result<std::optional<std::string>> write(const std::string& namespace_name,
                                           const LeaseRecord& record, const Term& term,
                                           const std::optional<std::string>& version) const;

  const KubeClient api_;
  const manifest::BucketRoot root_;
  const base::Clock& clock_;
};

}  // namespace korvel::server
