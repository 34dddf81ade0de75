// The one error type of the storage layer: what went wrong with a stored segment, a metadata record
// or the engine below, with the exact text that operators see.
//
// One pointer wide, because it travels in the results of every read. Copies share the failure,
// which never changes: any thread may make, copy and read them.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

#include "base/digest.h"
#include "base/error_of.h"
#include "canonical/canonical_value.h"
#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "storage/format/channel_ref.h"
#include "vector/space/vector_error.h"

namespace korvel::storage {

struct SegmentRef;

struct StorageErrorKinds {
  // Members of type std::string_view are literals of the place that raises the error. `segment` is
  // a SegmentRef's path text.
  struct Pela {
    peladb::DbError cause;
  };
  struct KeyDecode {
    std::string_view what;
  };
  struct ValueDecode {
    std::string_view cf;  // the lane, or the kind of value within it: "t_post/frame"
    std::string_view what;
  };
  struct Canonical {
    canonical::CanonicalError cause;
  };
  struct SegmentNotFound {
    std::string namespace_name;
    uint64_t cluster_key;
    uint64_t segment;
  };
  struct Corrupt {
    std::string what;
  };
  struct UnsupportedSetting {
    std::string_view setting;
    std::string value;
    std::string_view expected;
  };
  struct UnsafeDurability {
    std::string column_family;
    peladb::SyncMode actual;
  };
  struct FormatVersion {
    uint32_t found;
    uint32_t expected;
  };
  struct Vector {
    vector::VectorError cause;
  };
  struct ChannelConflict {
    ChannelKind kind;
    std::optional<base::ContentDigest> expected;
    std::optional<base::ContentDigest> found;
  };
  struct CorruptSegment {
    std::string segment;
    std::string_view lane;
    std::string_view invariant;
  };
  struct SegmentSlotCollision {
    std::string namespace_name;
    uint64_t cluster_key;
    uint64_t slot;
    base::ContentDigest expected;
    base::ContentDigest found;
  };
  struct LimitExceeded {
    std::string_view format;
    std::string_view field;
    uint64_t limit;
    uint64_t actual;
  };
  struct MergeRefused {
    std::string why;
  };
  struct TextElided {
    std::string segment;
    uint32_t docno;
  };
  struct MergeNondeterministic {
    std::string segment;
    std::string_view lane;
  };
  struct CheckpointRegression {
    uint64_t region;
    std::string_view field;
    uint64_t current;
    uint64_t proposed;
  };
  struct DedupRootMismatch {
    std::string_view context;
    uint64_t generation;
    std::string expected;
    std::string found;
  };

  using Failure =
      std::variant<Pela, KeyDecode, ValueDecode, Canonical, SegmentNotFound, Corrupt,
                   UnsupportedSetting, UnsafeDurability, FormatVersion, Vector, ChannelConflict,
                   CorruptSegment, SegmentSlotCollision, LimitExceeded, MergeRefused, TextElided,
                   MergeNondeterministic, CheckpointRegression, DedupRootMismatch>;
};

class StorageError : public base::ErrorOf<StorageErrorKinds> {
 public:
  using ErrorOf::ErrorOf;
  // Implicit, so that KORVEL_TRY wraps the errors of the layers below.
  StorageError(peladb::DbError cause) : StorageError(Pela{std::move(cause)}) {}  // NOLINT
  StorageError(canonical::CanonicalError cause)
      : StorageError(Canonical{std::move(cause)}) {}                                   // NOLINT
  StorageError(vector::VectorError cause) : StorageError(Vector{std::move(cause)}) {}  // NOLINT

  std::string message() const;
};

template <typename T>
using Result = std::expected<T, StorageError>;
using Status = Result<void>;

// A CorruptSegment to return: which lane of the segment breaks which rule. Both texts are literals.
std::unexpected<StorageError> corrupt_segment(const SegmentRef& segment, std::string_view lane,
                                              std::string_view invariant);

// For the end of a scan: an iterator that stopped on a read error must never pass for one that
// reached the end of its range. Call it with DbIterator::status() after every scan loop.
Status check_scan_complete(const std::optional<peladb::DbError>& status);

// For point reads, where an absent key is an answer: whether there was a value.
Result<bool> check_found(const peladb::Status& read);

}  // namespace korvel::storage
