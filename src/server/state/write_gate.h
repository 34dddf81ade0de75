// The lock that every change of a namespace holds, across I/O too. A function that needs it takes
// the held gate as an argument, which also names the namespace.
//
// A gate exists only while somebody holds it or waits for it: names come from outside.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/named_mutex.h"
#include "server/bucket/per_namespace.h"
#include "server/common/server_error.h"

namespace korvel::server {

class WriteGate {
 public:
  struct Lock {
    base::NamedMutex mutex{"write gate"};
    bool idle() const { return true; }
  };
  using Table = PerNamespace<Lock>;

  // Waits for the gate.
  static Result<WriteGate> enter(Table& table, std::string_view name);
  // None if somebody holds it.
  static Result<std::optional<WriteGate>> enter_if_free(Table& table, std::string_view name);

  WriteGate(WriteGate&&) = default;
  WriteGate& operator=(WriteGate&&) = delete;
  ~WriteGate();

  const std::string& name() const { return name_; }

 private:
  WriteGate(Table& table, std::string_view name)
      : table_(table), name_(name), lock_(table.find_or_create(name_)) {}

  Table& table_;
  std::string name_;
  std::shared_ptr<Lock> lock_;  // nullptr once moved from
  std::optional<base::NamedMutex::Guard> held_;
};

}  // namespace korvel::server
