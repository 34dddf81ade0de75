/*
 * Claims a job by creating a small object in the bucket that carries an expiry time. Where one
 * exists already, the claimant reads it and replaces it only if it has expired. Each successful
 * write stores the object's new version, and renewal, theft and removal all go by versions, so
 * that a claim taken over in the meantime is noticed. A claim can be renewed by hand or by a
 * background job, which the destructor stops first.
 */
#include "server/bucket/job_claim.h"

#include <fmt/core.h>

#include "base/hash.h"
#include "base/number_text.h"
#include "base/result.h"
#include "base/utf8.h"
#include "server/bucket/text_lines.h"

namespace korvel::server {
namespace {

using objstore::PutCondition;

// Returns the first expiry that parses. Lines with other names or a bad number are passed over, so
// "expires_at_ms=x" followed by "expires_at_ms=5" gives 5. None means that the claim can't be
// stolen.
std::optional<uint64_t> expiry_in(std::string_view body) {
  if (!base::is_valid_utf8(body)) return std::nullopt;
  while (!body.empty()) {
    std::string_view line = take_line(body);
    if (take_until(line, '=') != "expires_at_ms") continue;
    if (const std::optional<uint64_t> expiry = base::parse_u64(line)) return expiry;
  }
  return std::nullopt;
}

}  // namespace

std::string claim_key(std::span<const storage::SegmentRef> inputs) {
  std::string names;
  // The zero byte ends each name, so that the boundaries between the inputs count in the hash too.
  for (const storage::SegmentRef& input : inputs) names += input.to_path_string() + '\0';
  return base::blake3(names).to_hex();
}

Result<std::unique_ptr<JobClaim>> JobClaim::claim_job(const Bucket& bucket,
                                                      const base::Clock& clock, std::string holder,
                                                      std::string_view kind, std::string_view key) {
  auto object_key = manifest::object_keys::job_key(bucket.root(), kind, key);
  if (!object_key) return internal_failure(object_key.error().message());
  std::unique_ptr<JobClaim> claim(
      new JobClaim(bucket.store(), clock, std::move(*object_key), std::move(holder)));
  const objstore::Status created = claim->write(PutCondition::IfNotExists{});
  if (created) return claim;
  if (!created.error().is_lost_race())
    return internal_failure("job claim: " + created.error().message());
  KORVEL_TRY(stolen, claim->steal());
  // This claim has written nothing, so version_ is empty and its destructor leaves the other
  // node's object alone.
  if (!stolen) claim.reset();
  return claim;
}

Result<bool> JobClaim::steal() {
  const auto stored = store_.get_with_version(key_);
  if (!stored) return false;
  const std::optional<uint64_t> expires_at_ms = expiry_in(stored->bytes);
  // The expiry itself still belongs to the holder: a claim that expires at 60000 can be taken from
  // 60001 on.
  if (!expires_at_ms || *expires_at_ms >= clock_.wall_ms()) return false;
  // Of several thieves that read the same version only one can replace it. The others lose the
  // race, and NotFound means that the object was removed in between; both count as not getting the
  // job.
  const objstore::Status replaced = write(PutCondition::IfMatch{stored->version});
  if (replaced) return true;
  const objstore::ObjectStoreError& error = replaced.error();
  if (error.is_lost_race() || error.is<objstore::ObjectStoreError::NotFound>()) return false;
  return internal_failure("job steal: " + error.message());
}

JobClaim::~JobClaim() {
  // Stopped first, so that no renewal changes version_ or writes the object again during the
  // removal.
  keeper_.stop();
  if (!version_) return;
  const auto stored = store_.get_with_version(key_);
  if (stored && stored->version == *version_) std::ignore = store_.remove(key_);  // or it expires
}

Status JobClaim::renew_claim() {
  const objstore::Status renewed = write(PutCondition::IfMatch{*version_});
  if (renewed) return {};
  // Any failed write counts, not just a lost race. The keeper then skips its remaining passes.
  lost_ = true;
  return internal_failure("job claim lost (stolen after a stall?): " + renewed.error().message());
}

Status JobClaim::keep_alive() {
  // The keeper writes version_, which has no lock, so the owner must not call renew_claim() beside
  // it.
  const auto renew = [this](const StopFlag&) {
    if (!lost_) std::ignore = renew_claim();
  };
  KORVEL_TRY_ASSIGN(keeper_, JobHandle::start("korvel-claim-keeper", RENEWAL_INTERVAL,
                                              JobHandle::FirstPass::AfterInterval, renew));
  return {};
}

objstore::Status JobClaim::write(const PutCondition& condition) {
  const std::string body = fmt::format("v=1\nholder={}\nexpires_at_ms={}\n", holder_,
                                       clock_.wall_ms() + LIFETIME.count());
  // A put that fails leaves version_ at the last write that succeeded.
  KORVEL_TRY_ASSIGN(version_, store_.put(key_, body, condition));
  return {};
}

}  // namespace korvel::server
