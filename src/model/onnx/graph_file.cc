/*
 * Checks and rewrites an ONNX model directly in protobuf's wire format, without building message
 * objects. `fields_of` splits one message into views of its fields, and the other functions work
 * on those lists. prepare_graph first walks down to the tensors and refuses data kept in other
 * files. It then copies the model, giving the main graph's real inputs a common type and shape,
 * dropping the shapes of its outputs and leaving out the notes on inner values. Fields it does not
 * change are copied byte for byte, and graphs nested in nodes stay as they are.
 */
#include "model/onnx/graph_file.h"

#include <set>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "base/text.h"
#include "model/onnx/runtime.h"

namespace korvel::model {
namespace {

// As deep as protobuf's own parser goes.
constexpr int DEPTH_MAX = 100;

// The remaining wire types, among them protobuf's old groups, are refused by read_value.
enum WireType : uint8_t { VARINT = 0, FIXED_64 = 1, LENGTH_DELIMITED = 2, FIXED_32 = 5 };

// Field numbers mean something only within their message: 13 is GRAPH_VALUE_INFO in a graph and
// TENSOR_EXTERNAL_DATA in a tensor.
constexpr uint32_t MODEL_GRAPH = 7;
constexpr uint32_t GRAPH_INITIALIZER = 5;
constexpr uint32_t GRAPH_INPUT = 11;
constexpr uint32_t GRAPH_OUTPUT = 12;
constexpr uint32_t GRAPH_VALUE_INFO = 13;
constexpr uint32_t TENSOR_NAME = 8;
constexpr uint32_t TENSOR_EXTERNAL_DATA = 13;
constexpr uint32_t TENSOR_DATA_LOCATION = 14;
constexpr uint32_t VALUE_NAME = 1;
constexpr uint32_t VALUE_TYPE = 2;
constexpr uint32_t TYPE_TENSOR = 1;
constexpr uint32_t TENSOR_TYPE_ELEMENT = 1;
constexpr uint32_t TENSOR_TYPE_SHAPE = 2;
constexpr uint32_t SHAPE_DIMENSION = 1;
constexpr uint32_t DIMENSION_SYMBOL = 2;

// Every way from a model down to a tensor.
enum class Message { Model, Training, Function, Graph, Node, Attribute, SparseTensor, Tensor };
struct Nesting {
  Message outer;
  uint32_t number;
  Message inner;
};
// refuse_external_data follows these edges and no others, so a tensor behind an unlisted one would
// go unchecked. A graph can come back below itself by way of Node and Attribute, which is why the
// walk needs a depth limit.
constexpr Nesting NESTINGS[] = {
    {Message::Model, MODEL_GRAPH, Message::Graph},
    {Message::Model, 20, Message::Training},
    {Message::Model, 25, Message::Function},
    {Message::Training, 1, Message::Graph},
    {Message::Training, 2, Message::Graph},
    {Message::Function, 7, Message::Node},
    {Message::Function, 11, Message::Attribute},
    {Message::Graph, 1, Message::Node},
    {Message::Graph, GRAPH_INITIALIZER, Message::Tensor},
    {Message::Graph, 15, Message::SparseTensor},
    {Message::Node, 5, Message::Attribute},
    {Message::Attribute, 5, Message::Tensor},
    {Message::Attribute, 6, Message::Graph},
    {Message::Attribute, 10, Message::Tensor},
    {Message::Attribute, 11, Message::Graph},
    {Message::Attribute, 22, Message::SparseTensor},
    {Message::Attribute, 23, Message::SparseTensor},
    {Message::SparseTensor, 1, Message::Tensor},
    {Message::SparseTensor, 2, Message::Tensor},
};

// The views point into the message that was split, so its bytes must outlive the field. A member
// that does not suit the wire type keeps its default.
struct Field {
  uint64_t number = 0;
  uint64_t integer = 0;      // of a varint
  std::string_view content;  // of a field with a length
  std::string_view whole;    // with its key
};

std::unexpected<ModelError> not_a_graph() {
  return fail<ModelError::Onnx>("model.onnx is not an ONNX graph");
}

// Fixed-width values are stepped over without being kept; they survive through `whole`.
bool read_value(base::ByteReader& reader, uint8_t wire_type, Field& field) {
  uint64_t length;
  switch (wire_type) {
    case VARINT:
      return reader.read_varint(field.integer);
    case FIXED_64:
      return reader.skip(8);
    case FIXED_32:
      return reader.skip(4);
    case LENGTH_DELIMITED:
      return reader.read_varint(length) && reader.read_bytes(length, field.content);
    default:
      return false;
  }
}

Result<std::vector<Field>> fields_of(std::string_view message) {
  std::vector<Field> fields;
  for (base::ByteReader reader(message); !reader.at_end();) {
    const size_t begin = reader.position();
    Field& field = fields.emplace_back();
    uint64_t key;
    // A key is the field number shifted left by 3, with the wire type in the low bits: 58 is field
    // 7 with a length. The limit of 32 bits also means that the number fits put_field's uint32_t
    // later.
    if (!reader.read_varint(key) || key > UINT32_MAX || !read_value(reader, key & 7, field))
      return not_a_graph();
    field.number = key >> 3;
    field.whole = message.substr(begin, reader.position() - begin);
  }
  return fields;
}

// The last occurrence wins, as protobuf has it for a field that is not repeated. Without one the
// text is empty.
Result<std::string_view> text_field(std::string_view message, uint32_t number) {
  KORVEL_TRY(fields, fields_of(message));
  std::string_view text;
  for (const Field& field : fields) {
    if (field.number == number) text = field.content;
  }
  return text;
}

Status refuse_external_data(std::string_view bytes, Message message, int depth) {
  if (depth > DEPTH_MAX) return not_a_graph();
  KORVEL_TRY(fields, fields_of(bytes));
  for (const Field& field : fields) {
    // Either sign is enough: an entry that describes outside data, or a data location other than
    // the default 0. It is computed for every message but counts in tensors alone.
    const bool names_file = field.number == TENSOR_EXTERNAL_DATA ||
                            (field.number == TENSOR_DATA_LOCATION && field.integer != 0);
    if (message == Message::Tensor && names_file) {
      KORVEL_TRY(name, text_field(bytes, TENSOR_NAME));
      return fail<ModelError::Onnx>("tensor " + base::quoted(name) +
                                    " has its data outside model.onnx, where no digest covers it");
    }
    // A pair of message and number stands in the table once at most, so a field is followed down
    // one way or not at all.
    for (const Nesting& nesting : NESTINGS) {
      if (nesting.outer != message || nesting.number != field.number) continue;
      KORVEL_TRY_VOID(refuse_external_data(field.content, nesting.inner, depth + 1));
    }
  }
  return {};
}

// The message without the field that `path` leads to.
Result<std::string> without(std::string_view message, std::span<const uint32_t> path) {
  KORVEL_TRY(fields, fields_of(message));
  std::string out;
  for (const Field& field : fields) {
    if (field.number != path.front()) {
      out += field.whole;
    } else if (path.size() > 1) {
      KORVEL_TRY(inner, without(field.content, path.subspan(1)));
      put_field(out, field.number, inner);
    }
  }
  return out;
}

// Built from the inside out, because a length stands before its content and has to be known first.
// The dimension for "B" is the bytes 12 01 42 in hex, which then go into the shape behind 0A 03.
std::string token_input(std::string_view name) {
  std::string shape;
  for (const std::string_view symbol : {"B", "S"}) {
    std::string dimension;
    put_field(dimension, DIMENSION_SYMBOL, symbol);
    put_field(shape, SHAPE_DIMENSION, dimension);
  }
  std::string tensor, type, input;
  put_field(tensor, TENSOR_TYPE_ELEMENT, ort::INT64_ELEMENTS);
  put_field(tensor, TENSOR_TYPE_SHAPE, shape);
  put_field(type, TYPE_TENSOR, tensor);
  put_field(input, VALUE_NAME, name);
  put_field(input, VALUE_TYPE, type);
  return input;
}

// Older exporters list the weights among the inputs too.
Result<std::set<std::string_view>> weight_names(const std::vector<Field>& graph) {
  std::set<std::string_view> names;
  for (const Field& field : graph) {
    if (field.number != GRAPH_INITIALIZER) continue;
    KORVEL_TRY(name, text_field(field.content, TENSOR_NAME));
    names.insert(name);
  }
  return names;
}

// Appends the graph in many pieces, which protobuf reads as one message: so the weights are copied
// once, straight to their place.
Status append_graph(std::string& model, std::string_view graph) {
  constexpr uint32_t SHAPE_OF_VALUE[] = {VALUE_TYPE, TYPE_TENSOR, TENSOR_TYPE_SHAPE};
  KORVEL_TRY(fields, fields_of(graph));
  KORVEL_TRY(weights, weight_names(fields));
  for (const Field& field : fields) {
    // Inner values may carry shapes that were noted for the old inputs and could contradict the
    // new ones.
    if (field.number == GRAPH_VALUE_INFO) continue;
    std::string changed;
    if (field.number == GRAPH_INPUT) {
      KORVEL_TRY(name, text_field(field.content, VALUE_NAME));
      // An input that is also a weight leaves `changed` empty and is copied as it was. Any other
      // is replaced whatever its type was, and keeps only its name.
      if (!weights.contains(name)) put_field(changed, GRAPH_INPUT, token_input(name));
    } else if (field.number == GRAPH_OUTPUT) {
      KORVEL_TRY(output, without(field.content, SHAPE_OF_VALUE));
      put_field(changed, GRAPH_OUTPUT, output);
    }
    // Empty stands for "not changed". A rewritten field cannot be mistaken for that, as it has at
    // least a key and a length.
    put_field(model, MODEL_GRAPH, changed.empty() ? field.whole : changed);
  }
  return {};
}

}  // namespace

// Appends key, length and bytes: number 2 with "B" gives 12 01 42 in hex. The number must stay
// below 2^29, or the shift loses its upper bits.
void put_field(std::string& out, uint32_t number, std::string_view bytes) {
  base::put_varint(out, number << 3 | LENGTH_DELIMITED);
  base::put_varint(out, bytes.size());
  out += bytes;
}

void put_field(std::string& out, uint32_t number, uint64_t value) {
  base::put_varint(out, number << 3 | VARINT);
  base::put_varint(out, value);
}

Result<std::string> prepare_graph(std::string_view model) {
  // Runs over the whole model before anything is copied, so a refused model yields no partial
  // result.
  KORVEL_TRY_VOID(refuse_external_data(model, Message::Model, 0));
  KORVEL_TRY(fields, fields_of(model));
  std::string prepared;
  // Wrapping each graph field on its own adds a key and a length apiece. The spare eighth is room
  // for these, to avoid moving the weights again; if it is too little, the string grows.
  prepared.reserve(model.size() + model.size() / 8);
  for (const Field& field : fields) {
    if (field.number == MODEL_GRAPH) {
      KORVEL_TRY_VOID(append_graph(prepared, field.content));
    } else {
      prepared += field.whole;
    }
  }
  return prepared;
}

}  // namespace korvel::model
