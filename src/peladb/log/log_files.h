// The numbered logs of one owner in a directory: "wal-7.log" with its further stripes
// "wal-7.log.s1" to ".s3", where "wal-" is the owner's stem.
//
// Threads: any; the object never changes.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"

namespace peladb {

class TierStorage;

class LogFiles {
 public:
  struct Listing {
    std::set<uint64_t> numbers;                    // of the logs
    std::vector<std::string> stripes_without_log;  // of logs whose removal was cut short
    uint64_t next_number = 0;                      // behind all of them
  };

  // The storage outlives the object.
  static LogFiles of_family(TierStorage& storage, std::string family_dir);
  static LogFiles unified(TierStorage& storage, std::string database_dir);

  std::string path(uint64_t number) const;
  Result<Listing> list() const;
  Status remove_stripes_without_log(const Listing& listing) const;
  Status remove_all() const;

 private:
  LogFiles(TierStorage& storage, std::string dir, std::string_view stem);

  TierStorage* storage_;
  std::string dir_;
  std::string_view stem_;
};

}  // namespace peladb
