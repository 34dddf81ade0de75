// The bucket: a flat space of keys, each naming one immutable byte object that is written and
// replaced whole. Its conditional puts are the only compare-and-swap between nodes: leases, logs
// and namespace roots stand on them.
//
// Threads: any number of threads call one store at once. Every operation blocks its caller until
// the work is done, over the network too; none is called under a lock that others wait for.
// Ownership: a store is held through std::shared_ptr<ObjectStore>.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "objstore/object_store_error.h"
#include "objstore/store_capabilities.h"

namespace korvel::objstore {

// When a put may write. Of several puts that race with IfNotExists on one missing key, or with
// IfMatch and the same version, at most one succeeds.
struct PutCondition {
  struct None {};
  struct IfNotExists {};
  // `version` as put() or get_with_version() returned it.
  struct IfMatch {
    std::string version;
  };

  PutCondition(None) {}                                             // NOLINT
  PutCondition(IfNotExists condition) : value(condition) {}         // NOLINT
  PutCondition(IfMatch condition) : value(std::move(condition)) {}  // NOLINT

  bool is_if_not_exists() const { return std::holds_alternative<IfNotExists>(value); }
  // The version of an IfMatch, else nullptr.
  const std::string* version_to_match() const {
    const auto* match = std::get_if<IfMatch>(&value);
    return match == nullptr ? nullptr : &match->version;
  }

  std::variant<None, IfNotExists, IfMatch> value;
};

struct VersionedObject {
  std::string bytes;
  std::string version;  // of exactly these bytes
};

struct ListedObject {
  std::string key;
  uint64_t size;  // in bytes

  bool operator==(const ListedObject&) const = default;
};

class ObjectStore {
 public:
  virtual ~ObjectStore() = default;

  // Writes the whole object and returns its version: an opaque text, compared only as a whole,
  // which means nothing to another store. IfMatch on a missing key is NotFound. A put that is
  // refused for its condition has changed nothing. One that fails with Other may have landed all
  // the same, and on S3 may still land later: an answer can be lost, a request can be held up.
  virtual Result<std::string> put(std::string_view key, std::string_view bytes,
                                  const PutCondition& condition) = 0;

  virtual Result<std::string> get(std::string_view key) = 0;

  // The first half of a compare-and-swap: decide on the bytes, then put with IfMatch and the
  // version.
  virtual Result<VersionedObject> get_with_version(std::string_view key) = 0;

  // Whether get_with_version() tries temporary failures again, as all other operations do. It
  // doesn't at first: whoever swaps an object decides by himself, and a node that opens can't.
  virtual void set_patient(bool /*patient*/) {}

  // Exactly `len` bytes from `offset`; RangeOutOfBounds when the object doesn't have them all.
  virtual Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) = 0;

  // Removing what isn't there succeeds.
  virtual Status remove(std::string_view key) = 0;

  // Every object whose key begins with the bytes of `prefix`, at any depth, in byte order.
  virtual Result<std::vector<ListedObject>> list(std::string_view prefix) = 0;

  // The same where there are only a few, which takes no service long: one that doesn't answer is
  // given up sooner, and asked again.
  virtual Result<std::vector<ListedObject>> list_few(std::string_view prefix) {
    return list(prefix);
  }

  // One line that names the store for people; holds no secret.
  virtual std::string describe() const = 0;

  // The text from which capability::open_spec opens this same store in another process; none when
  // no other process can reach it.
  virtual std::optional<std::string> reopen_spec() const = 0;

  // Proves by trial that the store honours its conditions; see capability_probe.h.
  Result<StoreCapabilities> probe(WriterMode mode);
};

}  // namespace korvel::objstore
