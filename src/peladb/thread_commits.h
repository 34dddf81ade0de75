// What each thread has committed last on each database: its reads look at least that far, so a
// thread always sees its own commits, also while an earlier commit of another thread still holds
// the visible sequence back.
//
// Every thread has its own table; nothing here is shared but the list of open databases.
#pragma once

#include <cstdint>

namespace peladb {

// A number for one open of a database that no other open in this process ever has; an address would
// be reused.
class OpenNumber {
 public:
  OpenNumber();
  ~OpenNumber();
  OpenNumber(const OpenNumber&) = delete;
  OpenNumber& operator=(const OpenNumber&) = delete;

  // The highest sequence that the calling thread has committed there; 0 when there is none.
  uint64_t last_commit() const;
  // Raises it.
  void record_commit(uint64_t sequence) const;

 private:
  const uint64_t number_;
};

}  // namespace peladb
