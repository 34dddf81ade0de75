/*
 * Checks encode and decode against bytes written out by hand, against a table of damaged inputs,
 * and against Protobuf's own parser on random messages. Tables give a type, the message in text
 * format and its bytes in hex; message_of and unhex turn these into a message and raw bytes. Bytes
 * then go through decode_sliced, which splits them so that fields can straddle slice borders, and
 * encoded joins the result of encode into one string. Two tests cover limits: what a message may
 * cost in memory, and how deep it may nest. The random test draws everything from one seed, which
 * a failure prints.
 */
#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include <google/protobuf/struct.pb.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "base/hex.h"
#include "korvel/admin/v1/admin_service.pb.h"
#include "korvel/internal/v1/query_exec_service.pb.h"
#include "korvel/model/v1/model_service.pb.h"
#include "korvel/v1/data_service.pb.h"
#include "korvel/v1/error_details.pb.h"
#include "korvel/v1/namespace_service.pb.h"
#include "korvel/v1/query.pb.h"
#include "proto/codec/message_codec.h"

namespace korvel::proto {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

// The prototype belongs to the factory; New() makes an empty copy of the same type, and the caller
// owns it.
std::unique_ptr<Message> new_message(const Descriptor* type) {
  return std::unique_ptr<Message>(
      google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
}

// `type` without "korvel.".
std::unique_ptr<Message> new_message(const std::string& type) {
  // The pool knows the types whose generated code is linked in. A name it doesn't know gives a
  // null descriptor, so a type in a table has to be spelled exactly, package and version included.
  return new_message(
      google::protobuf::DescriptorPool::generated_pool()->FindMessageTypeByName("korvel." + type));
}

std::unique_ptr<Message> message_of(const std::string& type, const std::string& text) {
  auto message = new_message(type);
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(text, message.get())) << text;
  return message;
}

// A buffer that isn't Valid(), as encode returns for a message too large to send, fails the
// expectation here.
std::string encoded(const Message& message) {
  grpc::Slice slice;
  EXPECT_TRUE(encode(message).DumpToSingleSlice(&slice).ok());
  return {reinterpret_cast<const char*>(slice.begin()), slice.size()};
}

// Decodes `bytes` in slices of `slice_bytes`; large messages arrive in many.
grpc::Status decode_sliced(std::string_view bytes, size_t slice_bytes, Message& message) {
  // `slice_bytes` must be at least 1, or nothing would be taken off `bytes` and the loop wouldn't
  // end. SIZE_MAX puts everything into one slice, since substr stops at the end. The loop tests
  // its condition last, so an empty message still arrives as one empty slice.
  std::vector<grpc::Slice> slices;
  do {
    const std::string_view slice = bytes.substr(0, slice_bytes);
    slices.emplace_back(slice.data(), slice.size());
    bytes.remove_prefix(slice.size());
  } while (!bytes.empty());
  return decode(grpc::ByteBuffer(slices.data(), slices.size()), message);
}

// The spaces in the tables only group the bytes for the reader.
std::string unhex(std::string text) {
  std::erase(text, ' ');
  return base::parse_hex(text).value();
}

// `text` is in Protobuf's text format and `bytes` is hex; `type` lacks the leading "korvel.".
struct Sample {
  const char* type;
  const char* text;
  const char* bytes;
};

TEST(MessageCodecTest, WritesAndReadsTheseBytes) {
  // A key is the field number times 8 plus the wire type: in "28 ac02", 0x28 is field 5 as a
  // varint, and ac 02 is 0x2c + 2 * 128 = 300. Numbers from 16 on need a second key byte, so field
  // 18 is 90 01. A negative enum is extended to 64 bits and takes ten bytes. Map entries come out
  // sorted by the bytes of their keys, whatever order they were added in: 'a' before 'b', and 'B'
  // before 'b'. An empty message that is set is still written, with length 0.
  const Sample samples[] = {
      {"v1.QueryRequest", "", ""},
      {"v1.QueryRequest", "k: 300", "28 ac02"},
      {"v1.QueryRequest", "explain: true", "9001 01"},
      {"v1.QueryRequest", "dialect: -1", "20 ffffffffffffffffff01"},
      {"v1.QueryRequest", "vector: [1, 2]", "52 08 0000803f 00000040"},
      {"v1.QueryRequest", "id_order: ID_ORDER_DOCNO_ASC filters {} ranges {lower: 'a'}",
       "42 00 4a 03 120161 8801 02"},
      {"v1.QueryStreamResponse", "ids {doc_ids: ['a', ''] scores: [0, 1]}",
       "1a 0f 0a0161 0a00 1208 00000000 0000803f"},
      {"v1.QueryStreamResponse", "terminal {}", "22 00"},
      {"v1.Hit", "doc_id: 'a'", "12 0161"},
      {"v1.Hit", "doc_version {}", "0a 00"},
      {"v1.Hit", "score: nan", "19 000000000000f87f"},
      {"v1.Hit", "fields {key: 'b' value: '2'} fields {key: 'a' value: '1'}",
       "2a 06 0a0161 120131 2a 06 0a0162 120132"},
      {"v1.Receipt", "explain {}", "62 00"},
      {"v1.Receipt", "commit_mode: 2 hits_unmaterialized: 1", "58 02 68 01"},
      {"v1.BatchQueryResult", "index: 1 error {code: 3 message: 'no'}",
       "08 01 1a 06 0803 12026e6f"},
      {"v1.WriteRequest", "flush: true", "20 01"},
      {"v1.Document", "doc_id: 'd'", "0a 0164"},
      {"v1.WriteResult", "deduplicated: true sealed_segment: true", "18 01 28 01"},
      {"v1.NamespaceInfo", "name: 'a' commit_mode: 1 analyzer_version: 4", "0a 0161 10 01 38 04"},
      {"v1.Overloaded", "resource: 'engine' retry_after_ms: 50", "0a 06656e67696e65 10 32"},
      {"v1.HealthResponse", "namespaces {key: 'b' value: 2} namespaces {key: 'B' value: 1}",
       "1a 05 0a0142 1001 1a 05 0a0162 1002"},
      {"internal.v1.WirePlan", "pff {}", "52 00"},
      {"internal.v1.WirePlan", "selection {kind: 1} mode: 2 sparse: true",
       "12 02 0801 28 02 68 01"},
      {"internal.v1.WireStats", "dfs: [1, 300]", "2a 03 01 ac02"},
      {"internal.v1.ExecuteWorkRequest", "plan {} theta0: 1", "1a 00 39 000000000000f03f"},
      {"internal.v1.ExecuteWorkResponse", "refusal: 2", "08 02"},
      {"internal.v1.FetchBundleResponse", "last: true refusal: 'BUSY'", "10 01 1a 0442555359"},
      {"admin.v1.NodeStats", "node_id: 'n'", "0a 016e"},
      {"admin.v1.ServerStatsResponse", "counters {key: 'a' value: 7}", "22 05 0a0161 1007"},
      {"model.v1.ExpandSparseResponse", "expansions {} expansions {}", "0a 00 0a 00"},
      {"model.v1.RerankResponse", "scores: 1", "0a 08 000000000000f03f"},
      {"model.v1.HealthResponse", "status: 'ready'", "0a 057265616479"},
  };
  for (const Sample& sample : samples) {
    const auto message = message_of(sample.type, sample.text);
    // Both sides are turned into hex so that a failure can be read.
    EXPECT_EQ(base::hex_string(encoded(*message)), base::hex_string(unhex(sample.bytes)))
        << sample.type << " " << sample.text;
    const auto decoded = new_message(sample.type);
    // With one byte to a slice, every number, length and string longer than a byte crosses a
    // border.
    EXPECT_TRUE(decode_sliced(unhex(sample.bytes), 1, *decoded).ok()) << sample.text;
    // The texts are compared, not the values: a NaN differs from itself, but prints the same on
    // both sides.
    EXPECT_EQ(decoded->DebugString(), message->DebugString());
  }

  v1::Hit hit;
  // -0.0 == 0 holds, so the helper returns plain zero, and a singular field with that value takes
  // no bytes.
  hit.set_score(unsigned_zero(-0.0));
  EXPECT_EQ(encoded(hit), "");
}

// What others may send in place of the bytes that `encode` writes.
TEST(MessageCodecTest, ReadsOtherFormsOfTheSameMessage) {
  // Repeated numbers may come packed, single or mixed: 0x55 is a single element of field 10, whose
  // packed key is 0x52. Of a singular number sent twice the last counts, while a message sent
  // twice is merged. Too large a varint loses its upper bits: 85 80 80 80 10 is 2^32 + 5, which a
  // 32-bit field reads as 5, but a bool reads 2^32 as true. A map entry may have its value before
  // its key, replaces an earlier one with the same key, and stands for an empty key and value if
  // it is empty itself.
  const Sample samples[] = {
      {"v1.QueryRequest", "vector: [1, 2]", "55 0000803f 55 00000040"},
      {"v1.QueryRequest", "k: 7 terms: ['a', 'b']", "12 0161 28 03 12 0162 28 07"},
      {"v1.QueryRequest", "k: 5 sparse: true", "28 8580808010 68 8080808010"},
      {"v1.QueryStreamRequest", "query {k: 2 terms: ['a', 'b'] explain: true}",
       "0a 05 2801 120161 0a 08 2802 120162 900101"},
      {"v1.QueryStreamResponse", "terminal {total_streamed: 1}", "0a 02 0801 22 02 1001"},
      {"v1.QueryStreamResponse", "", "2a 0161"},
      {"v1.Document", "fields {key: 'a' value: '2'} fields {key: '' value: ''}",
       "1a 06 0a0161 120131 1a 08 120132 0a0161 1801 1a 00"},
      {"v1.WriteResult", "index: 1", "08 01 20 01"},
      {"internal.v1.WireStats", "dfs: [1, 300, 2]", "28 01 2a 02 ac02 28 02"},
      {"internal.v1.ExecuteWorkRequest", "plan {k: 1}", "12 0161 1a 08 3001 a306 0801 a406"},
  };
  for (const Sample& sample : samples) {
    const auto decoded = new_message(sample.type);
    EXPECT_TRUE(decode_sliced(unhex(sample.bytes), SIZE_MAX, *decoded).ok()) << sample.text;
    // Nothing is left of fields that the message doesn't define.
    EXPECT_EQ(encoded(*decoded), encoded(*message_of(sample.type, sample.text))) << sample.bytes;
  }
}

// `error` is what follows the fixed beginning of the text. Where fields are nested, the innermost
// comes first and the outermost last; a fault inside a map entry is reported under the map's own
// name.
TEST(MessageCodecTest, SaysWhatIsWrongAndWhere) {
  struct Damage {
    const char* type;
    const char* bytes;
    const char* error;
  };
  // The key 0e is field 1 with wire type 6, which doesn't exist; 80 80 80 80 10 is 2^32, one more
  // than a key can hold. Nine bytes of a varint carry 63 bits, so the tenth may add only one: 01
  // is accepted there and 02 is not. "Underflow" means that the input ends, "delimited length
  // exceeded" that a field passes the end of what encloses it: in "42 02 0a0161" the filter
  // announces two bytes, but its string needs three.
  const Damage damages[] = {
      {"v1.QueryRequest", "00", "invalid tag value: 0"},
      {"v1.QueryRequest", "0e", "invalid wire type value: 6"},
      {"v1.QueryRequest", "8080808010", "invalid key value: 4294967296"},
      {"v1.QueryRequest", "a8", "invalid varint"},
      {"v1.QueryRequest", "28", "QueryRequest.k: invalid varint"},
      {"v1.QueryRequest", "28 ffffffffffffffffff02", "QueryRequest.k: invalid varint"},
      {"v1.QueryRequest", "28 8080808080808080808000", "QueryRequest.k: invalid varint"},
      {"v1.QueryRequest", "2a 00",
       "QueryRequest.k: invalid wire type: LengthDelimited (expected Varint)"},
      {"v1.QueryRequest", "0d 00000000",
       "QueryRequest.namespace: invalid wire type: ThirtyTwoBit (expected LengthDelimited)"},
      {"v1.QueryRequest", "51 0000000000000000",
       "QueryRequest.vector: invalid wire type: SixtyFourBit (expected ThirtyTwoBit)"},
      {"v1.Hit", "1b", "Hit.score: invalid wire type: StartGroup (expected SixtyFourBit)"},
      {"v1.Hit", "2c", "Hit.fields: invalid wire type: EndGroup (expected LengthDelimited)"},
      {"v1.Hit", "19 00000000000000", "Hit.score: buffer underflow"},
      {"v1.Hit", "12 0261", "Hit.doc_id: buffer underflow"},
      {"v1.Hit", "12 ffffffffffffffffff01", "Hit.doc_id: buffer underflow"},
      {"v1.Hit", "2a 03 0a01ff", "Hit.fields: invalid string value: data is not UTF-8 encoded"},
      // A field that leaves its message but not the whole input is read to its end.
      {"v1.QueryRequest", "42 02 0a0161", "QueryRequest.filters: delimited length exceeded"},
      {"v1.QueryRequest", "52 03 00000000", "QueryRequest.vector: delimited length exceeded"},
      {"v1.QueryRequest", "52 05 0000000000", "QueryRequest.vector: buffer underflow"},
      {"internal.v1.WireStats", "2a 01 8001", "WireStats.dfs: delimited length exceeded"},
      {"v1.QueryResponse", "0a 06 2204 3a02 0880",
       "HighlightSpan.byte_start: Passage.highlights: Hit.passages: QueryResponse.hits: "
       "invalid varint"},
      {"internal.v1.ExecuteWorkRequest", "1a 05 3a03 0a01ff",
       "WireFilter.field: WirePlan.filters: ExecuteWorkRequest.plan: "
       "invalid string value: data is not UTF-8 encoded"},
      // The first of two faults counts.
      {"v1.QueryRequest", "0a 01ff 00",
       "QueryRequest.namespace: invalid string value: data is not UTF-8 encoded"},
      // Unknown fields have no name, but the messages around them do.
      {"v1.WriteRequest", "12 02 3801 12 02 3a01", "WriteRequest.documents: buffer underflow"},
      {"v1.WriteRequest", "a306 0801 ac06", "unexpected end group tag"},
      {"v1.WriteRequest", "a406", "unexpected end group tag"},
      // The parser reads no longer forms of keys and lengths.
      {"v1.WriteRequest", "a08080808000 01", "invalid varint"},
      {"v1.WriteRequest", "0a 818080808000 61", "WriteRequest.namespace: invalid varint"},
  };
  for (const Damage& damage : damages) {
    // The text must not depend on where the slices end.
    for (const size_t slice_bytes : {SIZE_MAX, size_t{1}}) {
      const grpc::Status status =
          decode_sliced(unhex(damage.bytes), slice_bytes, *new_message(damage.type));
      EXPECT_EQ(status.error_code(), grpc::StatusCode::INTERNAL) << damage.bytes;
      EXPECT_EQ(status.error_message(),
                std::string("failed to decode Protobuf message: ") + damage.error);
    }
  }
  v1::WriteRequest request;
  // A buffer made without slices isn't Valid(), unlike the one empty slice that decode_sliced
  // passes for an empty message.
  EXPECT_EQ(decode(grpc::ByteBuffer(), request).error_code(), grpc::StatusCode::INTERNAL);
}

TEST(MessageCodecTest, ChargesAMessageBeforeItIsFilled) {
  constexpr uint64_t STEP = base::RequestBudget::STEP_BYTES;
  v1::BatchQueryRequest batch;
  // A query with one empty term is a few bytes on the wire but a whole object in memory, so the
  // charge can't be derived from the length of the input.
  for (int i = 0; i < 100'000; ++i) batch.add_queries()->add_terms();
  const grpc::ByteBuffer bytes = encode(batch);

  base::MemoryPurse purse(100 * STEP);
  base::RequestBudget budget(purse);
  v1::BatchQueryRequest decoded;
  ASSERT_TRUE(decode(bytes, decoded, budget).ok());
  // 100 * STEP less what is left was taken from the purse; the extra step is the tolerance. If 40
  // steps are left, the message may occupy up to 61.
  EXPECT_GE((101 * STEP) - purse.left(), decoded.SpaceUsedLong());

  base::MemoryPurse small_purse(3 * STEP);
  base::RequestBudget small_budget(small_purse);
  v1::BatchQueryRequest refused;
  // Three steps are too few; status_of turns the exhausted budget into UNAVAILABLE.
  EXPECT_EQ(decode(bytes, refused, small_budget).error_code(), grpc::StatusCode::UNAVAILABLE);
  // Nothing was filled in, so the charge was refused before the parser ran.
  EXPECT_EQ(refused.queries_size(), 0);
}

TEST(MessageCodecTest, ReadsAHundredLevels) {
  // A list in a list counts two levels, the value between them being a message as well.
  const auto nested_list = [](int levels, const std::string& innermost) {
    // Built from the inside outwards, so the last byte put in front is level 1. Odd levels are
    // ListValue.values (0a), even ones Value.list_value (32): two levels give 0a 02 32 00.
    std::string bytes = innermost;
    for (int level = levels; level > 0; --level) {
      std::string length;
      // Writes the length as a varint, seven bits at a time from the lowest, with the top bit set
      // while more follow: 300 becomes ac 02. The test for an empty `length` makes a size of 0 one
      // byte, not none.
      for (size_t rest = bytes.size(); length.empty() || rest > 0; rest >>= 7)
        length += static_cast<char>((rest & 0x7F) | (rest >= 0x80 ? 0x80 : 0));
      bytes = (level % 2 == 1 ? '\x0a' : '\x32') + length + bytes;
    }
    return bytes;
  };
  // 7b and 7c open and close a group with field number 15, which ListValue doesn't define, so
  // unknown groups have to be counted as well.
  const auto nested_groups = [](int levels, const std::string& innermost) {
    std::string bytes = innermost;
    for (int level = 0; level < levels; ++level) bytes = "\x7b" + bytes + "\x7c";
    return bytes;
  };
  // Field 15 as a varint, unknown both to a list and to a value.
  const std::string unknown = "\x78\x01";
  google::protobuf::ListValue list;
  // A hundred levels are accepted if the innermost is empty. An unknown field counts as a level of
  // its own, so it fits into the 99th but not into the 100th.
  EXPECT_TRUE(decode_sliced(nested_list(100, ""), SIZE_MAX, list).ok());
  EXPECT_TRUE(decode_sliced(nested_list(99, unknown), SIZE_MAX, list).ok());
  EXPECT_TRUE(decode_sliced(nested_groups(100, ""), SIZE_MAX, list).ok());
  EXPECT_TRUE(decode_sliced(nested_groups(99, unknown), SIZE_MAX, list).ok());
  for (const std::string& bytes : {nested_list(101, ""), nested_list(100, unknown),
                                   nested_groups(101, ""), nested_groups(100, unknown)}) {
    const std::string error = decode_sliced(bytes, SIZE_MAX, list).error_message();
    // The colon before the text ends either the path of fields or, without a path, the fixed
    // beginning.
    EXPECT_TRUE(error.ends_with(": recursion limit reached")) << error;
  }
}

// Each type listed stands for its file, and all top-level messages of that file are taken. Nested
// types aren't listed; they turn up as fields of the others.
std::vector<const Descriptor*> all_message_types() {
  std::vector<const Descriptor*> types;
  for (const Descriptor* one :
       {v1::Document::descriptor(), v1::Hit::descriptor(), v1::NamespaceInfo::descriptor(),
        v1::Overloaded::descriptor(), internal::v1::WirePlan::descriptor(),
        admin::v1::NodeStats::descriptor(), model::v1::Embedding::descriptor()}) {
    for (int i = 0; i < one->file()->message_type_count(); ++i)
      types.push_back(one->file()->message_type(i));
  }
  return types;
}

class Randomness {
 public:
  explicit Randomness(uint64_t seed) : random_(seed) {}

  // From 0 to `bound` - 1; `bound` must not be 0.
  uint64_t below(uint64_t bound) { return random_() % bound; }

  // fill and set call each other, one message level deeper each time. A singular field is left out
  // about half the time, and a repeated one gets up to three elements.
  void fill(Message& message) {
    for (int i = 0; i < message.GetDescriptor()->field_count(); ++i) {
      const FieldDescriptor* field = message.GetDescriptor()->field(i);
      // A second map entry could repeat the first one's key.
      const uint64_t most = field->is_repeated() && !field->is_map() ? 3 : 1;
      for (uint64_t count = below(most + 1); count > 0; --count) set(message, field);
    }
  }

  // Makes one to three random changes, and stops early once nothing is left, since below(0) would
  // divide by zero. Later changes act on the result of earlier ones.
  std::string damaged(std::string bytes) {
    for (uint64_t count = 1 + below(3); count > 0 && !bytes.empty(); --count) {
      const size_t at = below(bytes.size());
      const auto byte = static_cast<char>(below(256));
      switch (below(5)) {
        case 0:
          bytes[at] = static_cast<char>(bytes[at] ^ 1 << below(8));
          break;
        case 1:
          bytes[at] = byte;
          break;
        case 2:
          bytes.insert(at, 1, byte);
          break;
        case 3:
          // Near the end fewer bytes may be left than are to be erased; erase then takes what
          // there is.
          bytes.erase(at, 1 + below(3));
          break;
        default:
          bytes.resize(at);
      }
    }
    return bytes;
  }

 private:
  void set(Message& message, const FieldDescriptor* field) {
    const google::protobuf::Reflection& fields = *message.GetReflection();
    // The random shift spreads the sizes, so that varints of every length occur. Unshifted, nearly
    // all numbers would need nine or ten bytes.
    const uint64_t number = random_() >> below(64);
    // Reflection has separate methods for adding to a repeated field and for setting a singular
    // one; each case hands over both, and the field decides.
    const auto put = [&](auto add, auto set, auto value) {
      field->is_repeated() ? (fields.*add)(&message, field, value)
                           : (fields.*set)(&message, field, value);
    };
    using Fields = google::protobuf::Reflection;
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_INT32:
        return put(&Fields::AddInt32, &Fields::SetInt32, static_cast<int32_t>(number));
      case FieldDescriptor::CPPTYPE_UINT32:
        return put(&Fields::AddUInt32, &Fields::SetUInt32, static_cast<uint32_t>(number));
      case FieldDescriptor::CPPTYPE_UINT64:
        return put(&Fields::AddUInt64, &Fields::SetUInt64, number);
      case FieldDescriptor::CPPTYPE_DOUBLE:
        // A third has no exact binary form, so the fraction bits are mostly in use.
        return put(&Fields::AddDouble, &Fields::SetDouble, static_cast<double>(number) / 3);
      case FieldDescriptor::CPPTYPE_FLOAT:
        return put(&Fields::AddFloat, &Fields::SetFloat, static_cast<float>(number) / 3);
      case FieldDescriptor::CPPTYPE_BOOL:
        return put(&Fields::AddBool, &Fields::SetBool, true);
      case FieldDescriptor::CPPTYPE_ENUM:
        return put(&Fields::AddEnumValue, &Fields::SetEnumValue, static_cast<int>(below(4)));
      case FieldDescriptor::CPPTYPE_STRING:
        return put(&Fields::AddString, &Fields::SetString, text());
      default:
        // Map fields count as repeated here: an entry is added as a message, and fill gives it a
        // key and a value.
        fill(field->is_repeated() ? *fields.AddMessage(&message, field)
                                  : *fields.MutableMessage(&message, field));
    }
  }

  std::string text() {
    // Characters of one to four bytes. The pieces are joined whole, so the text is valid UTF-8,
    // without which the undamaged message would be refused.
    static constexpr const char* PIECES[] = {"a", "Z9", "é", "語", "𝄞", "plain words "};
    std::string text;
    for (uint64_t count = below(8); count > 0; --count) text += PIECES[below(std::size(PIECES))];
    return text;
  }

  std::mt19937_64 random_;
};

// Whatever arrives, the codec reads what the parser reads, refuses more than that only for faults
// the parser overlooks, and doesn't care where the slices end.
TEST(MessageCodecTest, AgreesWithTheParserOnDamagedMessages) {
  const uint64_t seed = std::random_device()();
  // To repeat a failed run, put the printed number in place of the random seed.
  SCOPED_TRACE("seed " + std::to_string(seed));
  Randomness random(seed);
  const std::vector<const Descriptor*> types = all_message_types();
  for (int round = 0; round < 2000; ++round) {
    const Descriptor* type = types[random.below(types.size())];
    const auto original = new_message(type);
    random.fill(*original);
    const std::string bytes = encoded(*original);
    const auto decoded = new_message(type);
    // Slices have 1 to size + 1 bytes; the inner + 1 also keeps the bound above 0 for an empty
    // message.
    ASSERT_TRUE(decode_sliced(bytes, 1 + random.below(bytes.size() + 1), *decoded).ok());
    ASSERT_EQ(decoded->DebugString(), original->DebugString());

    for (int i = 0; i < 10; ++i) {
      const std::string damaged = random.damaged(bytes);
      SCOPED_TRACE(type->full_name() + " " + base::hex_string(damaged));
      const grpc::Status status = decode_sliced(damaged, SIZE_MAX, *decoded);
      // Decoding again, in slices of 1 to 8 bytes, must give the same text, which is empty for OK.
      // `decoded` is filled anew by this, so the comparison below sees the second result.
      ASSERT_EQ(status.error_message(),
                decode_sliced(damaged, 1 + random.below(8), *decoded).error_message());
      const auto parsed = new_message(type);
      const bool parses = parsed->ParseFromString(damaged);
      if (status.ok()) {
        ASSERT_TRUE(parses);
        // decode drops unknown fields, so the parser's message has to lose them too before the
        // bytes are compared.
        parsed->DiscardUnknownFields();
        ASSERT_EQ(encoded(*parsed), encoded(*decoded));
      } else if (parses) {
        const std::string& error = status.error_message();
        // These are the faults that the parser lets pass. It takes a known field with another wire
        // type for an unknown one, for example.
        ASSERT_TRUE(error.find("invalid wire type: ") != std::string::npos ||
                    error.find("invalid key value: ") != std::string::npos ||
                    error.ends_with("invalid varint"))
            << error;
      } else {
        // That text is decode's answer when its own check finds nothing although the parser fails.
        // Here the check must have found the fault itself.
        ASSERT_FALSE(status.error_message().ends_with("the parser refuses it"));
      }
    }
  }
}

}  // namespace
}  // namespace korvel::proto
