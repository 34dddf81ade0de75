/*
 * Keeps the lease record of a namespace in the annotations of a Kubernetes Lease, and lets the API
 * server's resource versions decide between nodes that write at once. acquire() reads the record
 * with its version, has next_lease() work out the successor, and writes that over the version it
 * has read. release() writes over the version that its caller was granted. decode_lease() reads
 * back the annotations that write() puts, so both must use the same keys and decimal strings.
 */
#include "server/lease/k8s_leases.h"

#include <algorithm>

#include <fmt/chrono.h>
#include <nlohmann/json.hpp>

#include "base/hash.h"
#include "base/number_text.h"
#include "base/result.h"
#include "base/unicode.h"

namespace korvel::server {
namespace {

using Json = nlohmann::json;

// With `korvel-`, a hyphen and the 16 digits of the hash, a name comes to 64 characters at most.
constexpr size_t READABLE_NAME_MAX = 40;
constexpr size_t NAME_HASH_DIGITS = 16;

// Of labels and annotations. Stored Leases depend on the prefix.
std::string key(std::string_view name) { return fmt::format("lease.korvel.io/{}", name); }

// The API server takes exactly six digits of a second.
std::string micro_time(uint64_t ms) {
  // The remainder is padded to three digits, and the zeros make six: 1'700'000'000'007 ms ends in
  // 20.007000Z.
  return fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:03}000Z",
                     fmt::gmtime(static_cast<std::time_t>(ms / 1000)), ms % 1000);
}

// Null where `object` is none or lacks the member.
const Json& member(const Json& object, const std::string& name) {
  // Static because the caller gets a reference to it. contains() is false for whatever is no
  // object, so calls can be nested through levels that are missing.
  static const Json null;
  return object.contains(name) ? object[name] : null;
}

std::expected<uint64_t, std::string> annotated_number(const Json& annotations,
                                                      std::string_view name) {
  const Json& text = member(annotations, key(name));
  if (!text.is_string()) return std::unexpected("missing annotation " + key(name));
  const auto number = base::parse_u64(text.get_ref<const std::string&>());
  if (!number)
    return std::unexpected(
        fmt::format("annotation {}: not a decimal number of 64 bits", key(name)));
  return *number;
}

// The client has parsed `body` before, to find its version.
std::expected<LeaseRecord, std::string> decode_lease(const std::string& body) {
  // Without exceptions, text that is no JSON gives a discarded value, which ends below as missing
  // annotations.
  const Json lease = Json::parse(body, nullptr, false);
  const Json& annotations = member(member(lease, "metadata"), "annotations");
  if (!annotations.is_object()) return std::unexpected("no metadata.annotations");
  KORVEL_TRY(commit_mode, annotated_number(annotations, "commit-mode"));
  // Checked before the cast, which would turn 300 into 44.
  if (commit_mode > UINT8_MAX)
    return std::unexpected(
        fmt::format("annotation {} out of range: {}", key("commit-mode"), commit_mode));
  LeaseRecord record;
  record.commit_mode = static_cast<uint8_t>(commit_mode);
  KORVEL_TRY_ASSIGN(record.epoch, annotated_number(annotations, "epoch"));
  KORVEL_TRY_ASSIGN(record.expires_at_ms, annotated_number(annotations, "expires-at-ms"));
  KORVEL_TRY_ASSIGN(record.prior_fence.epoch, annotated_number(annotations, "prior-fence-epoch"));
  KORVEL_TRY_ASSIGN(record.prior_fence.seq, annotated_number(annotations, "prior-fence-seq"));
  if (const Json& holder = member(member(lease, "spec"), "holderIdentity"); holder.is_string())
    record.holder = holder;
  return record;
}

}  // namespace

// Each run of characters other than ASCII letters and digits becomes one hyphen: `Orders.EU` under
// korvel/dev gives `korvel-dev-orders-eu`.
std::string lease_name(const manifest::BucketRoot& root, const std::string& namespace_name) {
  std::string readable;
  for (const char c : fmt::format("{}-{}-{}", root.cluster, root.instance, namespace_name)) {
    if (readable.size() == READABLE_NAME_MAX) break;
    if (base::is_ascii_letter(c) || base::is_ascii_digit(c)) {
      readable += base::to_ascii_lower_case(c);
    } else if (!readable.ends_with('-')) {
      readable += '-';
    }
  }
  if (readable.ends_with('-')) readable.pop_back();
  if (readable.starts_with('-')) readable.erase(0, 1);
  // Hashes the names as they were given, since the readable part loses case, punctuation and
  // whatever exceeds its length: `Orders.EU` and `orders-eu` differ only here.
  const std::string hash =
      base::blake3(fmt::format("{}/{}/{}", root.cluster, root.instance, namespace_name)).to_hex();
  return fmt::format("korvel-{}-{}", readable.empty() ? "ns" : readable,
                     hash.substr(0, NAME_HASH_DIGITS));
}

Result<std::unique_ptr<LeaseBackend>> K8sLeases::from_settings(const KubernetesOptions& options,
                                                               manifest::BucketRoot root,
                                                               const base::Clock& clock) {
  KORVEL_TRY(api, KubeClient::from_settings(options));
  return std::make_unique<K8sLeases>(std::move(api), std::move(root), clock);
}

std::string K8sLeases::describe() const {
  return fmt::format("k8s-lease on {} for {}/{}", api_.describe(), root_.cluster, root_.instance);
}

Result<K8sLeases::Stored> K8sLeases::read_versioned(const std::string& namespace_name) const {
  const std::string name = lease_name(root_, namespace_name);
  KORVEL_TRY(lease, api_.get_lease(name));
  if (!lease) return Stored{};
  auto record = decode_lease(lease->json);
  if (!record) {
    // Not taken for an absent Lease, which would tell next_lease() that no epoch has been stored.
    return internal_failure(
        fmt::format("Lease {} ({}) is not a korvel lease: {}. Refusing to guess — delete it or "
                    "point coordination.kubernetes.lease_namespace elsewhere",
                    name, api_.describe(), record.error()));
  }
  return Stored{std::move(*record), std::move(lease->resource_version)};
}

Result<std::optional<std::string>> K8sLeases::write(
    const std::string& namespace_name, const LeaseRecord& record, const Term& term,
    const std::optional<std::string>& version) const {
  const std::string name = lease_name(root_, namespace_name);
  Json lease = {{"apiVersion", "coordination.k8s.io/v1"}, {"kind", "Lease"}};

  Json& metadata = lease["metadata"];
  metadata["name"] = name;
  // Makes the replacement conditional: the API server answers 409 if the Lease has another version
  // by now.
  if (version) metadata["resourceVersion"] = *version;
  metadata["labels"] = {{key("cluster"), root_.cluster}, {key("instance"), root_.instance}};
  metadata["annotations"] = {{key("epoch"), std::to_string(record.epoch)},
                             {key("expires-at-ms"), std::to_string(record.expires_at_ms)},
                             {key("prior-fence-epoch"), std::to_string(record.prior_fence.epoch)},
                             {key("prior-fence-seq"), std::to_string(record.prior_fence.seq)},
                             {key("commit-mode"), std::to_string(record.commit_mode)},
                             {key("cluster"), root_.cluster},
                             {key("instance"), root_.instance},
                             {key("namespace"), namespace_name}};

  Json& spec = lease["spec"];
  spec["holderIdentity"] = record.holder;
  // Rounded up, so that 10'200 ms shows as 11; a release passes no duration and shows as 1, since
  // Kubernetes takes only positive values.
  spec["leaseDurationSeconds"] =
      std::max<int64_t>(std::chrono::ceil<std::chrono::seconds>(term.duration).count(), 1);
  spec["renewTime"] = micro_time(term.now_ms);
  // The object is built anew for each write, so a renewal drops the acquireTime that was stored.
  if (term.begins_tenure) spec["acquireTime"] = micro_time(term.now_ms);

  // Bytes that are not UTF-8 are replaced; by default dump() would throw on them.
  const std::string body = lease.dump(-1, ' ', false, Json::error_handler_t::replace);
  return version ? api_.replace_lease(name, body) : api_.create_lease(body);
}

Result<LeaseGrant> K8sLeases::acquire(const AcquireRequest& request) {
  KORVEL_TRY(stored, read_versioned(request.namespace_name));
  // Read once, before the epoch is settled and the Lease written: whatever time these take comes
  // off the lease.
  const uint64_t now_ms = clock_.wall_ms();
  KORVEL_TRY(next, next_lease(request, stored.record, now_ms));
  const bool begins_tenure = !stored.record || stored.record->epoch != next.epoch;
  KORVEL_TRY(version, write(request.namespace_name, next,
                            {now_ms, request.lease_time, begins_tenure}, stored.version));
  if (version)
    return LeaseGrant{
        {LeaseVersion::Kind::ResourceVersion, std::move(*version)}, next.epoch, next.prior_fence};
  return lost_race(request.namespace_name);
}

Result<std::optional<LeaseRecord>> K8sLeases::read(const std::string& namespace_name) {
  KORVEL_TRY(stored, read_versioned(namespace_name));
  return std::move(stored.record);
}

Status K8sLeases::release(const std::string& namespace_name, const LeaseVersion& version) {
  if (version.kind != LeaseVersion::Kind::ResourceVersion) {
    return internal_failure(fmt::format(
        "k8s-lease backend received an object-store version token for {} — backends were crossed",
        namespace_name));
  }
  KORVEL_TRY(record, read(namespace_name));
  if (!record) return {};
  // Zero lies so far back that next_lease() finds the lease expired, while its epoch and fence
  // stay for the successor.
  record->expires_at_ms = 0;
  // Uses the caller's version, not that of the read above: a Lease that changed since the grant is
  // left as it is, and the none that write() gives for it is dropped.
  KORVEL_TRY_VOID(write(namespace_name, *record, {clock_.wall_ms(), {}, false}, version.token));
  return {};
}

}  // namespace korvel::server
