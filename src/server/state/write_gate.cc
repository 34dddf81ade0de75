/*
 * Takes a namespace's lock out of a shared table by name, waits or tries for it, and lets the
 * table drop the entry again when idle.
 */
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

Result<std::optional<WriteGate>> WriteGate::enter_if_free(Table& table, std::string_view name) {
  WriteGate gate(table, name);
  KORVEL_TRY(held, gate.lock_->mutex.try_lock());
  if (!held.native().owns_lock()) return std::nullopt;
  gate.held_.emplace(std::move(held));
  return std::optional(std::move(gate));
}

WriteGate::~WriteGate() {
  if (!lock_) return;
  // The guard must go first: lock_ may be the last owner of the mutex that it holds.
  held_.reset();
  lock_.reset();
  table_.drop_if_idle(name_);
}

}  // namespace korvel::server
