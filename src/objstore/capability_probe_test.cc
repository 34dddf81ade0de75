/*
 * Checks the probe from two sides. Stores with one deliberate fault each must be turned down with
 * the right message and be left empty. Then real contender processes race on a store in a
 * temporary directory, and their exit codes must show one winner, refusals or failures as each
 * setup demands.
 */
#include "objstore/capability_probe.h"

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "objstore/contender_race.h"
#include "objstore/fs_store.h"
#include "objstore/mem_store.h"

namespace korvel::objstore {
namespace {

using None = PutCondition::None;
using IfNotExists = PutCondition::IfNotExists;
using IfMatch = PutCondition::IfMatch;

// A memory store whose puts go wrong.
class FaultyStore : public ObjectStore {
 public:
  using Put = std::function<Result<std::string>(MemStore&, std::string_view, std::string_view,
                                                const PutCondition&)>;
  // The function receives the sound store beneath, so a fault can alter the condition or the
  // outcome and leave the rest to it.
  explicit FaultyStore(Put put) : put_(std::move(put)) {}

  Result<std::string> put(std::string_view key, std::string_view bytes,
                          const PutCondition& condition) override {
    return put_(store_, key, bytes, condition);
  }
  Result<std::string> get(std::string_view key) override { return store_.get(key); }
  Result<VersionedObject> get_with_version(std::string_view key) override {
    return store_.get_with_version(key);
  }
  Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) override {
    return store_.get_range(key, offset, len);
  }
  Status remove(std::string_view key) override { return store_.remove(key); }
  Result<std::vector<ListedObject>> list(std::string_view prefix) override {
    return store_.list(prefix);
  }
  std::string describe() const override { return "faulty"; }
  // No contender could open this store. The cases below all fail before the probe asks for the
  // text.
  std::optional<std::string> reopen_spec() const override { return std::nullopt; }

 private:
  MemStore store_;
  Put put_;
};

TEST(CapabilityProbe, RefusesStoresThatBreakTheirConditions) {
  const auto missing = [](std::string_view capability) {
    // The probe puts the whole message of the verdict into its own error, so "object-store error:
    // " occurs twice in the full text.
    return "object-store error: object store lacks `" + std::string(capability) +
           "`, required for MultiWriter deployment (design/02 §11): conditional PutObject is "
           "required for correctness — the WAL write fence and the manifest CAS both depend on it";
  };
  const struct {
    const char* what;
    std::string expected;
    FaultyStore::Put put;
  } cases[] = {
      {"ignores create-only", missing("conditional_put_if_none_match"),
       [](MemStore& store, auto key, auto bytes, const PutCondition& condition) {
         // The put of "second" then succeeds where a refusal is due.
         return store.put(key, bytes,
                          condition.is_if_not_exists() ? PutCondition(None{}) : condition);
       }},
      {"refuses a create and writes it all the same", missing("conditional_put_if_none_match"),
       [](MemStore& store, auto key, auto bytes, const PutCondition& condition) {
         auto put = store.put(key, bytes, condition);
         // The caller still sees the refusal; only reading the object back, which gives "second"
         // and not "first", reveals the fault.
         if (!put && condition.is_if_not_exists()) (void)store.put(key, bytes, None{});
         return put;
       }},
      {"ignores versions", missing("conditional_put_if_match"),
       [](MemStore& store, auto key, auto bytes, const PutCondition& condition) {
         // The put of "v2" over the stale version is accepted, which denies the capability.
         return store.put(
             key, bytes,
             condition.version_to_match() != nullptr ? PutCondition(None{}) : condition);
       }},
      {"refuses the current version", missing("conditional_put_if_match"),
       [](MemStore& store, auto key, auto bytes, const PutCondition& condition) {
         // Only the last put of the version check writes "v3", so the earlier steps pass and this
         // one alone fails.
         return store.put(key, bytes, bytes == "v3" ? PutCondition(IfMatch{"0"}) : condition);
       }},
      {"takes no puts", "object-store error: disk full",
       [](MemStore&, auto, auto, const PutCondition&) -> Result<std::string> {
         // The very first put fails for a reason other than a lost race, so the store's own error
         // comes through and no capability is named.
         return other_failure("disk full");
       }},
  };
  for (const auto& [what, expected, put] : cases) {
    FaultyStore store(put);
    const auto seen = store.probe(WriterMode::MultiWriter);
    ASSERT_FALSE(seen) << what;
    EXPECT_EQ(seen.error().message(),
              "object-store error: capability probe against faulty: " + expected)
        << what;
    // An empty prefix lists everything, so this also catches objects left outside the probe's own
    // prefix.
    EXPECT_EQ(store.list("").value().size(), 0) << what;
  }
}

TEST(CapabilityProbe, ContendersReportHowTheyFared) {
  using Codes = std::array<int, capability::CONTENDERS>;
  const base::TempDir dir;
  // A store on files, since contenders must reach the same objects from other processes.
  const auto store = FsStore::open(dir.file("bucket")).value();
  const std::string spec = store->reopen_spec().value();
  // Puts the object in place for the races on "taken" and keeps the version that a swap has to
  // match.
  const std::string version = store->put("taken", "v0", None{}).value();
  const struct {
    std::string spec, key;
    const char* kind;
    std::optional<std::string> version;
    // In ascending order: 10 is a win, 11 a refusal and 12 a failure.
    Codes sorted;
  } races[] = {
      {spec, "free", "if-none-match", std::nullopt, {10, 11, 11, 11}},
      {spec, "taken", "if-none-match", std::nullopt, {11, 11, 11, 11}},
      {spec, "taken", "if-match", version, {10, 11, 11, 11}},
      {spec, "taken", "if-match", std::nullopt, {12, 12, 12, 12}},
      {spec, "free2", "whatever", std::nullopt, {12, 12, 12, 12}},
      {"mem:", "free2", "if-none-match", std::nullopt, {12, 12, 12, 12}},
  };
  // The order matters: the refused creates on "taken" leave its version valid for the swap after
  // them. The later races fail before any put, so they may reuse "free2".
  for (const auto& race : races) {
    auto codes = capability::run_contenders(race.spec, race.key, race.kind, race.version);
    ASSERT_TRUE(codes) << codes.error().message();
    // Which contender wins is chance, so the codes are compared regardless of their position.
    std::ranges::sort(*codes);
    EXPECT_EQ(*codes, race.sorted) << race.kind << " " << race.key;
  }
  // The winner's body is what was stored.
  EXPECT_TRUE(store->get("free").value().starts_with("contender-"));
}

}  // namespace
}  // namespace korvel::objstore
