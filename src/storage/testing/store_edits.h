// For tests that damage a stored segment: changes to single keys, which are taken back at the end
// of their scope, so that one segment serves a whole table of cases.
#pragma once

#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "storage/database/storage_db.h"

namespace korvel::storage {

struct StoreEdit {
  std::string_view family;
  std::string key;
  std::optional<std::string> value{};  // none: the key is deleted
};

class ScopedEdits {
 public:
  ScopedEdits(StorageDb& db, const std::vector<StoreEdit>& edits) : db_(db) {
    for (const StoreEdit& edit : edits) {
      undo_.push_back({edit.family, edit.key, db.read(family_of(edit), edit.key).value()});
      apply(edit);
    }
  }
  ~ScopedEdits() {
    for (const StoreEdit& edit : std::views::reverse(undo_)) apply(edit);
  }
  ScopedEdits(const ScopedEdits&) = delete;
  ScopedEdits& operator=(const ScopedEdits&) = delete;

 private:
  peladb::ColumnFamilyRef family_of(const StoreEdit& edit) const {
    return db_.engine().cf_handle(edit.family);
  }
  void apply(const StoreEdit& edit) {
    EXPECT_TRUE(edit.value ? db_.write(family_of(edit), edit.key, *edit.value)
                           : db_.remove(family_of(edit), edit.key));
  }

  StorageDb& db_;
  std::vector<StoreEdit> undo_;
};

// "lane: invariant" of a CorruptSegment, the message of any other error, "fine" without one.
template <typename T>
std::string verdict(const Result<T>& result) {
  if (result) return "fine";
  const auto* corrupt = result.error().template as<StorageError::CorruptSegment>();
  if (corrupt == nullptr) return result.error().message();
  return std::string(corrupt->lane) + ": " + std::string(corrupt->invariant);
}

}  // namespace korvel::storage
