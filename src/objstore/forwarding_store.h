// The base of a store that stands in front of another one and changes only some of its operations.
#pragma once

#include <memory>
#include <utility>

#include "objstore/object_store.h"

namespace korvel::objstore {

// Each override hands its arguments to `inner_` unchanged and returns what comes back, errors
// included. Since `inner_` is private, a derived class reaches the wrapped store through the base
// version of an operation, ForwardingStore::put() for example.
class ForwardingStore : public ObjectStore {
 public:
  // `inner` must not be null, as no operation checks it before calling through it.
  explicit ForwardingStore(std::shared_ptr<ObjectStore> inner) : inner_(std::move(inner)) {}

  Result<std::string> put(std::string_view key, std::string_view bytes,
                          const PutCondition& condition) override {
    return inner_->put(key, bytes, condition);
  }
  Result<std::string> get(std::string_view key) override { return inner_->get(key); }
  Result<VersionedObject> get_with_version(std::string_view key) override {
    return inner_->get_with_version(key);
  }
  void set_patient(bool patient) override { inner_->set_patient(patient); }
  Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) override {
    return inner_->get_range(key, offset, len);
  }
  Status remove(std::string_view key) override { return inner_->remove(key); }
  Result<std::vector<ListedObject>> list(std::string_view prefix) override {
    return inner_->list(prefix);
  }
  std::string describe() const override { return inner_->describe(); }
  // The answer is the inner store's own, so it tells nothing of a wrapper in front of it.
  std::optional<std::string> reopen_spec() const override { return inner_->reopen_spec(); }

 private:
  const std::shared_ptr<ObjectStore> inner_;
};

}  // namespace korvel::objstore
