// The postings cursor over a term of a stored segment whose postings the lane cache keeps. It goes
// to the store only for positions that are not kept.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "index/postings_cursor.h"
#include "storage/database/kept_postings.h"
#include "storage/read/segment_reader.h"
#include "storage/read/stored_postings_cursor.h"

namespace korvel::storage {

// Fails unless the term has just `document_frequency` postings.
Result<std::shared_ptr<const KeptPostings>> read_kept_postings(const SegmentReader& segment,
                                                               uint32_t term_id,
                                                               uint64_t document_frequency);

class KeptPostingsCursor final : public index::PostingsCursor {
 public:
  KeptPostingsCursor(const SegmentReader& segment, std::string_view term, uint32_t term_id,
                     std::shared_ptr<const KeptPostings> postings)
      : segment_(segment),
        term_(term),
        term_id_(term_id),
        postings_(std::move(postings)),
        cursor_(postings_->view()) {}

  std::expected<void, index::IndexError> seek(uint32_t target) override {
    return cursor_.seek(target);
  }
  uint32_t doc() const override { return cursor_.doc(); }
  uint32_t freq() const override { return cursor_.freq(); }
  std::expected<std::span<const uint32_t>, index::IndexError> positions() override;
  index::PostingRun rest_of_block() override { return cursor_.rest_of_block(); }
  uint64_t blocks_entered() const override { return cursor_.blocks_entered(); }

 private:
  std::expected<void, index::IndexError> keep_positions() const;

  const SegmentReader& segment_;
  const std::string term_;
  const uint32_t term_id_;
  const std::shared_ptr<const KeptPostings> postings_;
  index::MemPostingsCursor cursor_;
  std::unique_ptr<StoredPostingsCursor> stored_;  // for positions that are too many to keep
};

}  // namespace korvel::storage
