/*
 * Reads stored vectors and their index, and proves that they belong together. GenerationScan makes
 * one pass over the records and one over the leaves, feeding the hasher, the counters and an
 * IndexAssembly at the same time, and fills a Scanned from which the public functions take what
 * they need. How much is kept depends on Keep, but the checks are the same at each level. The
 * layout without generations shares scan_records() and IndexAssembly but has no digest or
 * directory to compare with. Order matters: summary, records, sorted keys, then the index.
 */
#include "storage/channel/vector_generation.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/channel/generation_digest.h"
#include "storage/database/range_scan.h"
#include "storage/read/stored_vectors.h"
#include "vector/ivf/leaf_claims.h"

namespace korvel::storage::channels {
namespace {

constexpr std::string_view VECTOR_LANE = "v_vec";
constexpr std::string_view CODE_LANE = "v_code";

constexpr std::string_view WRONG_KIND = "channel ref kind is not Vector";
constexpr std::string_view INCONSISTENT = "persisted index parts are inconsistent";

// How much a scan keeps of what it decodes; each level includes the one before.
enum class Keep : uint8_t { Keys, Vectors, Index };

struct Scanned {
  VerifiedVectors verified;
  VectorSummary summary;
  vector::VectorSet vectors{0};
  std::optional<vector::CentroidModel> model;
  std::vector<vector::IvfLeaf> leaves;

  // To be called once for each stored value, head values included. With an index, 10 records and 3
  // leaves make 16: the summary, the records, the model, the leaves and the directory.
  void count(std::string_view value) {
    ++verified.records;
    verified.bytes += value.size();
  }
};

// In both layouts a leaf's key ends with its id as four big-endian bytes: 00 00 01 02 is leaf 258.
// The key must have at least these four bytes.
uint32_t leaf_of_key(std::string_view key) {
  return base::load_be32(key.data() + key.size() - sizeof(uint32_t));
}

// Decodes model and leaves one by one and checks that they fit the vectors. The first failure waits
// for finish(): stored bytes that are not the right ones are reported before what they decode to.
class IndexAssembly {
 public:
  // The keys in `out` must be complete by now, as the claims are sized by their number, and they
  // must not be reordered while leaves are added. `segment` and `out` are held by reference and
  // have to outlive this object.
  IndexAssembly(const SegmentRef& segment, std::string_view model, Keep keep, Scanned& out)
      : segment_(segment), keep_(keep), out_(out), claims_(out.verified.keys.size()) {
    status_ = decode_model(model);
  }

  void add_leaf(uint32_t leaf, std::string_view value) {
    // After a failure the remaining leaves are skipped. This also keeps decode_leaf() from using a
    // model that did not decode.
    if (status_) status_ = decode_leaf(leaf, value);
  }

  Status finish() const {
    KORVEL_TRY_VOID(status_);
    const std::vector<vector::VectorKey>& keys = out_.verified.keys;
    // GenerationScan sorts the keys beforehand, but scan_segment_index() hands them over in the
    // order of the scan, so for that layout the order is truly tested here. The dimensions are
    // compared just when there are vectors; an empty set may disagree with its model.
    if (!claims_hold_ || !claims_.finish() || !std::ranges::is_sorted(keys) ||
        (!keys.empty() && out_.summary.dimension != out_.model->dim)) {
      return corrupt_segment(segment_, CODE_LANE, INCONSISTENT);
    }
    return {};
  }

 private:
  Status decode_model(std::string_view value) {
    KORVEL_TRY_ASSIGN(out_.model, decode_centroid_model(value));
    if (keep_ == Keep::Index) {
      // Starts with an empty leaf for each id of the model, since empty ones are not stored. Of 4
      // leaves with 1 and 3 stored, 0 and 2 stay as they are made here.
      out_.leaves.assign(out_.model->leaf_count(), vector::IvfLeaf(out_.model->dim));
    }
    return {};
  }

  Status decode_leaf(uint32_t id, std::string_view value) {
    // Ids start at 0, so with 4 leaves id 4 is refused. This has to precede the assignment to
    // `leaves` below.
    if (id >= out_.model->leaf_count()) {
      return corrupt_segment(segment_, CODE_LANE, "leaf id beyond the model's leaf count");
    }
    KORVEL_TRY(leaf, decode_leaf_entries(value, out_.model->dim));
    const auto key_of = [&](size_t record) { return out_.verified.keys[record]; };
    // Remembered in a flag of its own rather than in `status_`, so later leaves are still decoded
    // and a leaf that cannot be decoded is reported ahead of a claim that fails.
    claims_hold_ &= claims_.claim(leaf, key_of).has_value();
    if (keep_ == Keep::Index) out_.leaves[id] = std::move(leaf);
    return {};
  }

  const SegmentRef& segment_;
  const Keep keep_;
  Scanned& out_;
  vector::LeafClaims claims_;
  bool claims_hold_ = true;
  Status status_;
};

// `hasher` may be nullptr.
Status scan_records(const StorageDb& db, const SegmentRef& segment, const keys::Range& range,
                    Keep keep, VectorGenerationHasher* hasher, Scanned& out) {
  // The set needs the dimension, so the summary must have been decoded into `out` before this
  // call.
  out.vectors = vector::VectorSet(out.summary.dimension);
  return visit_vector_records(
      scan_range(db, db.cf().v_vec, range, peladb::CacheUse::Bypass), segment, out.summary,
      [&](std::string_view value, const vector::VectorRecord& record) {
        out.count(value);
        // Keys are kept at each level because the index checks need them; the floats are copied
        // only from Keep::Vectors on, which lets a verification run without holding the vectors in
        // memory.
        out.verified.keys.push_back(record.key);
        if (hasher != nullptr) hasher->push_record(value);
        if (keep != Keep::Keys) {
          std::ranges::copy(record.values, out.vectors.append(record.key).begin());
        }
      });
}

// Kept apart from decoding the summary so that callers choose the moment: a generation asks after
// its digest has been compared.
Status check_dimension(const VectorSummary& summary) {
  if (summary.dimension == 0) return std::unexpected(vector::VectorError::zero_dimension());
  return {};
}

// One scan of one generation. run() moves the result out and is therefore callable on an rvalue
// only. `index_` refers to `out_`, so the object must stay in place while it runs.
class GenerationScan {
 public:
  GenerationScan(const StorageDb& db, const SegmentRef& segment, const ChannelRef& ref, Keep keep)
      : db_(db), segment_(segment), ref_(ref), keep_(keep) {}

  Result<Scanned> run() && {
    if (ref_.kind != ChannelKind::Vector) return refuse(VECTOR_LANE, WRONG_KIND);
    KORVEL_TRY(pin, SlotPin::acquire(db_.slots(), segment_));
    KORVEL_TRY(summary, db_.read(db_.cf().v_vec, head_key()));
    if (!summary) return refuse(VECTOR_LANE, "generation summary is absent");
    KORVEL_TRY_ASSIGN(out_.summary, decode_vector_summary(*summary));
    out_.count(*summary);

    VectorGenerationHasher hasher(*summary, out_.summary.record_count);
    KORVEL_TRY_VOID(scan_records(db_, segment_, entry_range(), keep_, &hasher, out_));
    // Must hold before the index is read: the directory is compared with the same count, and
    // leaves refer to positions among these keys.
    if (out_.verified.keys.size() != ref_.count) {
      return refuse(VECTOR_LANE, "record count differs from the channel ref");
    }
    // A leaf names a vector by its rank in the order of the keys.
    std::ranges::sort(out_.verified.keys);
    KORVEL_TRY_VOID(scan_index(hasher));

    // From the general to the particular: first whether these are the bytes the reference names,
    // then whether they make sense. The index's failure, held back since it was decoded, comes
    // last.
    KORVEL_TRY_VOID(check_generation_content(segment_, hasher.finish(), ref_));
    KORVEL_TRY_VOID(check_dimension(out_.summary));
    if (index_) KORVEL_TRY_VOID(index_->finish());
    return std::move(out_);
  }

 private:
  Status scan_index(VectorGenerationHasher& hasher) {
    KORVEL_TRY(listing,
               db_.read(db_.cf().v_code, keys::generation_directory_key(segment_, ref_.digest)));
    KORVEL_TRY(model, db_.read(db_.cf().v_code, head_key()));
    // Directory and model come together or not at all. Both absent means no index and is fine;
    // either one alone is refused, here or below.
    if (!listing) return model ? refuse(CODE_LANE, "model present without a directory") : Status();

    KORVEL_TRY(directory, decode_leaf_directory(*listing));
    if (directory.record_count != ref_.count) {
      return refuse(CODE_LANE, "directory record count differs from the generation's records");
    }
    if (!model) return refuse(CODE_LANE, "directory present but the model is absent");
    index_.emplace(segment_, *model, keep_, out_);
    // The number of leaves is hashed ahead of them and taken from the directory; scan_leaves()
    // then makes sure that just as many are found.
    hasher.begin_index(*model, directory.leaves.size());
    KORVEL_TRY_VOID(scan_leaves(directory, hasher));
    hasher.end_index(*listing);
    out_.count(*model);
    out_.count(*listing);
    return {};
  }

  Status scan_leaves(const LeafDirectory& directory, VectorGenerationHasher& hasher) {
    size_t found = 0;
    peladb::DbIterator scan =
        scan_range(db_, db_.cf().v_code, entry_range(), peladb::CacheUse::Bypass);
    for (; scan.valid(); scan.next(), ++found) {
      const uint32_t leaf = leaf_of_key(scan.key());
      // The binary search relies on the directory being ascending by leaf id. If 1, 4 and 7 are
      // listed and the key says 5, it lands on 7, which differs, so leaf 5 is unlisted.
      const auto listed = std::ranges::lower_bound(directory.leaves, leaf, {},
                                                   [](const auto& entry) { return entry.first; });
      if (listed == directory.leaves.end() || listed->first != leaf) {
        return refuse(CODE_LANE, "unlisted leaf is present in the generation");
      }
      // Compared before the value is decoded, so a damaged leaf is reported as damaged bytes and
      // not as whatever it decodes to.
      if (leaf_digest(scan.value()) != listed->second) {
        return refuse(CODE_LANE, "leaf bytes disagree with the directory digest");
      }
      out_.count(scan.value());
      hasher.push_leaf(leaf, scan.value());
      index_->add_leaf(leaf, scan.value());
    }
    KORVEL_TRY_VOID(check_scan_complete(scan.status()));
    // Comparing numbers is enough. Each leaf found was listed and a key occurs once in a scan, so
    // 3 listed and 2 found means that one is absent.
    if (found != directory.leaves.size())
      return refuse(CODE_LANE, "directory-listed leaf is absent");
    return {};
  }

  std::string head_key() const { return keys::generation_head_key(segment_, ref_.digest); }
  keys::Range entry_range() const { return keys::generation_id_range(segment_, ref_.digest); }
  std::unexpected<StorageError> refuse(std::string_view lane, std::string_view invariant) const {
    return corrupt_segment(segment_, lane, invariant);
  }

  const StorageDb& db_;
  const SegmentRef& segment_;
  const ChannelRef& ref_;
  const Keep keep_;
  Scanned out_;
  std::optional<IndexAssembly> index_;
};

// The index directly under the segment's prefix. There is no directory here, so an absent leaf
// cannot be told from an empty one, except through the claims that finish() checks.
Status scan_segment_index(const StorageDb& db, const SegmentRef& segment, Scanned& out) {
  KORVEL_TRY(model, db.read(db.cf().v_code, keys::head_key(segment)));
  if (!model) return {};
  out.count(*model);
  IndexAssembly index(segment, *model, Keep::Keys, out);
  peladb::DbIterator scan =
      scan_range(db, db.cf().v_code, keys::id_range(segment), peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    out.count(scan.value());
    index.add_leaf(leaf_of_key(scan.key()), scan.value());
  }
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return index.finish();
}

// Moves the vectors out of `scanned` and leaves its model and leaves in place, which
// load_vector_generation() still needs afterwards.
Result<vector::FlatVectorIndex> take_vectors(Scanned& scanned) {
  KORVEL_TRY(vectors,
             vector::FlatVectorIndex::create(std::move(scanned.vectors), scanned.summary.metric));
  return vectors;
}

}  // namespace

Result<VerifiedVectors> verify_vector_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref) {
  KORVEL_TRY(scanned, GenerationScan(db, segment, ref, Keep::Keys).run());
  return std::move(scanned.verified);
}

Result<vector::FlatVectorIndex> load_generation_vectors(const StorageDb& db,
                                                        const SegmentRef& segment,
                                                        const ChannelRef& ref) {
  KORVEL_TRY(scanned, GenerationScan(db, segment, ref, Keep::Vectors).run());
  return take_vectors(scanned);
}

Result<VectorGeneration> load_vector_generation(const StorageDb& db, const SegmentRef& segment,
                                                const ChannelRef& ref) {
  KORVEL_TRY(scanned, GenerationScan(db, segment, ref, Keep::Index).run());
  KORVEL_TRY(vectors, take_vectors(scanned));
  if (!scanned.model) return VectorGeneration{std::move(vectors), std::nullopt};
  // The index is put together from the records of `vectors`, so this has to happen before
  // `vectors` is moved into the result.
  auto index = vector::IvfIndex::from_parts(*std::move(scanned.model), vectors.records(),
                                            std::move(scanned.leaves));
  if (!index) return corrupt_segment(segment, CODE_LANE, INCONSISTENT);
  return VectorGeneration{std::move(vectors), *std::move(index)};
}

Result<VerifiedVectors> verify_segment_vectors(const StorageDb& db, const SegmentRef& segment) {
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), segment));
  KORVEL_TRY(summary, db.read(db.cf().v_vec, keys::head_key(segment)));
  // A segment without a summary has no vectors in this layout. That is a success with no keys and
  // zero counts, not damage.
  if (!summary) return VerifiedVectors();
  Scanned scanned;
  KORVEL_TRY_ASSIGN(scanned.summary, decode_vector_summary(*summary));
  scanned.count(*summary);
  // No hasher, as there is no digest to arrive at. The keys stay in the order of the scan and are
  // not sorted afterwards.
  KORVEL_TRY_VOID(scan_records(db, segment, keys::id_range(segment), Keep::Keys, nullptr, scanned));
  KORVEL_TRY_VOID(check_dimension(scanned.summary));
  KORVEL_TRY_VOID(scan_segment_index(db, segment, scanned));
  return std::move(scanned.verified);
}

// Reads a single value and compares no digest, so it vouches for no more than that the summary is
// there and decodes. Use verify_vector_generation() where the content must be proved.
Result<VectorSummary> load_vector_summary(const StorageDb& db, const SegmentRef& segment,
                                          const ChannelRef& ref) {
  if (ref.kind != ChannelKind::Vector) return corrupt_segment(segment, VECTOR_LANE, WRONG_KIND);
  KORVEL_TRY(summary, db.read(db.cf().v_vec, keys::generation_head_key(segment, ref.digest)));
  if (!summary) return corrupt_segment(segment, VECTOR_LANE, "generation summary absent");
  return decode_vector_summary(*summary);
}

}  // namespace korvel::storage::channels
