#include "server/state/write_gate.h"

#include <utility>

#include "base/result.h"

namespace korvel::server {

Result<WriteGate> WriteGate::enter(Table& table, std::string_view name) {
  WriteGate gate(table, name);
  KORVEL_TRY(held, gate.lock_->mutex.lock());
  gate.held_.emplace(std::move(held));
  return gate;
}

WriteGate::~WriteGate() {
  if (!lock_) return;
  held_.reset();
  lock_.reset();
  table_.drop_if_idle(name_);
}

}  // namespace korvel::server
