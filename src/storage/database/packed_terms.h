// What is known of the terms of one stored segment, in flat memory. Most terms of a small segment
// have a handful of postings: nodes and pointers would take several times their room.
//
// Threads: any number may find() at once while nobody changes anything.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "index/unit_reader.h"

namespace korvel::storage {

class KeptPostings;

struct TermEntry {
  bool absent = false;  // the segment lacks the term; the rest has no meaning
  bool bound_blocks_read = false;
  uint32_t term_id = 0;
  uint64_t document_frequency = 0;
  // Once they are read: nullptr when the term has none.
  std::shared_ptr<const std::vector<index::BoundBlock>> bound_blocks{};
  std::shared_ptr<const KeptPostings> postings{};  // nullptr: not kept
};

// What a caller wants of an entry beside the id and the frequency.
enum class TermPart : uint8_t { None, BoundBlocks, Postings, All };

class PackedTerms {
 public:
  // Counts as a use.
  std::optional<TermEntry> find(std::string_view term, TermPart wanted);
  // Replaces what was known of the term.
  void put(std::string_view term, const TermEntry& entry);

  // Drops terms until so many bytes are free, going on where it stopped the last time, for one
  // round at most. Spares those that were used since it last came by, and returns their bytes.
  uint64_t forget(uint64_t bytes);

  uint64_t size_bytes() const { return term_count_ * TERM_BYTES + record_bytes_ + large_bytes_; }

 private:
  // A term's share of the slots, and of what is kept free.
  static constexpr uint64_t TERM_BYTES = 16;

  struct Slot {
    static constexpr uint32_t FREE = UINT32_MAX;

    uint32_t hash = 0;
    uint32_t record = FREE;  // where it begins in records_
  };
  struct Record;

  Record record_of(const Slot& slot);
  // The term's slot, or the free one that it would get. There must be slots.
  Slot& slot_of(uint32_t hash, std::string_view term);
  // Makes room for a further term with a record of so many bytes.
  void rebuild(size_t new_record_bytes);

  std::vector<Slot> slots_;  // an open hash table
  uint64_t term_count_ = 0;
  std::vector<char> records_;
  uint64_t record_bytes_ = 0;     // without the records that were replaced
  std::vector<TermEntry> large_;  // too long to be copied by every query; their records name them
  uint64_t large_bytes_ = 0;
  uint32_t hand_ = 0;  // the hash at which forget() goes on
};

}  // namespace korvel::storage
