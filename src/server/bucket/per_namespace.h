// A record for each namespace that has needed one. The map has a lock, held for a lookup only; a
// record brings its own.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace korvel::server {

template <typename Record>
class PerNamespace {
 public:
  std::shared_ptr<Record> find_or_create(const std::string& name) {
    const std::lock_guard lock(mutex_);
    std::shared_ptr<Record>& record = records_[name];
    if (!record) record = std::make_shared<Record>();
    return record;
  }

  // nullptr if there is none.
  std::shared_ptr<Record> find(const std::string& name) const {
    const std::lock_guard lock(mutex_);
    const auto found = records_.find(name);
    return found == records_.end() ? nullptr : found->second;
  }

  // In order of names.
  std::vector<std::pair<std::string, std::shared_ptr<Record>>> snapshot() const {
    const std::lock_guard lock(mutex_);
    return {records_.begin(), records_.end()};
  }

  // Drops the record if it is idle(). One that somebody refers to stays, so that a name never has
  // two records at work.
  void drop_if_idle(const std::string& name) {
    const std::lock_guard lock(mutex_);
    const auto found = records_.find(name);
    if (found != records_.end() && found->second.use_count() == 1 && found->second->idle())
      records_.erase(found);
  }

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Record>> records_;
};

}  // namespace korvel::server
