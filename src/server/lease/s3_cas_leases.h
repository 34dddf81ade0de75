// Leases as objects in the bucket itself, one a namespace, changed by conditional puts only.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "manifest/object_keys.h"
#include "objstore/object_store.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

std::string encode_lease_object(const LeaseRecord& record);
Result<LeaseRecord> decode_lease_object(std::string_view bytes);

class S3CasLeases final : public LeaseBackend {
 public:
  S3CasLeases(std::shared_ptr<objstore::ObjectStore> store, manifest::BucketRoot root,
              const base::Clock& clock)
      : store_(std::move(store)), root_(std::move(root)), clock_(clock) {}

  bool is_kubernetes() const override { return false; }
  std::string describe() const override;
  Result<LeaseGrant> acquire(const AcquireRequest& request) override;
  Result<std::optional<LeaseRecord>> read(const std::string& namespace_name) override;
  Status release(const std::string& namespace_name, const LeaseVersion& version) override;

 private:
  // Both are none when there is no lease.
  struct Stored {
    std::optional<LeaseRecord> record;
    std::optional<LeaseVersion> version;
  };

  Result<Stored> read_versioned(const std::string& namespace_name);
  // Writes over `version`, or as the first record. NotWriter when somebody else was faster.
  Result<LeaseVersion> claim(const std::string& namespace_name, const LeaseRecord& record,
                             const std::optional<LeaseVersion>& version);

  const std::shared_ptr<objstore::ObjectStore> store_;
  const manifest::BucketRoot root_;
  const base::Clock& clock_;
};

}  // namespace korvel::server
