#include <arrow/array.h>
#include <arrow/json/from_string.h>
#include <doctest/doctest.h>

#include <cmath>
#include <nlohmann/json.hpp>

#include "compute/vector_codec.h"
#include "data/cell.h"
#include "data/schema.h"
#include "data/storage_error.h"
#include "data/value.h"
#include "storage/format/schema_block.h"

namespace quorvane {
namespace {

using namespace std::string_literals;

TEST_CASE("values are rendered as they are stored") {
  struct Case {
    Value value;
    std::string text;
    std::string json;
  };
  for (const auto& [value, text, json] : std::vector<Case>{
           {Value(), "null", "null"},
           {Value::boolean(true), "true", "true"},
           {Value::uint64(UINT64_MAX), "18446744073709551615", "18446744073709551615"},
           {Value::date(-1), "-1", "-1"},
           {Value::float32(0.1f), "0.1", "0.10000000149011612"},
           {Value::float64(1e20), "100000000000000000000", "1e+20"},
           {Value::float64(NAN), "NaN", "null"},
           {Value::binary("é"), "é", "[195,169]"},
           {Value::binary("\xFF\xFE"), "<binary_data_2bytes>", "[255,254]"},
           {Value::blob(""), "<blob_0bytes>", "[]"},
           {Value::fixed_list("1234567"s), "<vector_1dims>", "[49,50,51,52,53,54,55]"},
           {Value::json(Json::parse(R"({"b": 1, "a": [ ]})")), R"({"a":[],"b":1})", R"({"a":[],"b":1})"},
           {Value::array({Value::string("a"), Value::array({}), Value()}), "[a, [], null]", R"(["a",[],null])"},
       }) {
    CHECK(value_to_text(value) == text);
    CHECK(value_to_json(value).dump() == json);
  }
}

TEST_CASE("a cell keeps the width and the sign of its Arrow type") {
  struct Case {
    TypePtr type;
    std::string json;
    Value value;
  };
  for (const auto& [type, json, value] : std::vector<Case>{
           {arrow::int8(), "-128", Value::integer(ValueKind::int8, -128)},
           {arrow::int16(), "-32768", Value::integer(ValueKind::int16, -32768)},
           {arrow::uint8(), "255", Value::integer(ValueKind::uint8, 255)},
           {arrow::uint16(), "65535", Value::integer(ValueKind::uint16, 65535)},
           {arrow::uint32(), "4294967295", Value::integer(ValueKind::uint32, UINT32_MAX)},
           {arrow::date64(), "-86400000", Value::date(-1)},
           {arrow::timestamp(arrow::TimeUnit::NANO), "-1", Value::timestamp(-1)},
           {arrow::binary_view(), R"("ab")", Value::binary("ab")},
           {arrow::large_list(arrow::int64()), "[1, null]", Value::array({Value::int64(1), Value()})},
           {arrow::decimal128(4, 2), R"("1.50")", Value::string("1.50")},
       }) {
    const ArrayPtr array = take(arrow::json::ArrayFromJSONString(type, concat("[null, ", json, "]")));
    CHECK_MESSAGE(value_from_array(*array->Slice(1), 0) == value, type->ToString());
  }
}

TEST_CASE("half floats are cut towards zero") {
  for (auto [value, half] :
       std::vector<std::pair<float, uint16_t>>{{1, 0x3C00}, {65535, 0x7BFF}, {-0x1p-25f, 0x8000}}) {
    uint16_t stored;
    encode_vector(VectorCodec::float16, {&value, 1}, reinterpret_cast<char*>(&stored));
    CHECK(stored == half);
  }
}

TEST_CASE("a commit error keeps the kind of its cause") {
  const CommitError error(12, CommitOutcome::committed, Error{ErrorKind::io, "disk full"});
  CHECK(error.kind() == ErrorKind::io);
  CHECK(error.what() ==
        "commit_outcome=committed txn_id=12: disk full; "
        "do not replay DML; logical commit completed, maintenance failed"s);
}

TEST_CASE("the schema block has the bytes that other programs expect") {
  TableSchema schema{{
      {"a", ColumnType::int64, {.not_null = true, .unique = true, .default_value = Value::int64(7), .check = "a>0"}},
      {"v", ColumnType::float32_vector, {.primary_key = true, .autoincrement = true, .foreign_key = {{"t", "c"}}}},
      {"q", ColumnType::bit1_vector, {.default_value = DefaultFunction::unix_timestamp}},
  }};
  schema.add_vector_derivation({"v", "q"});
  const std::string block =
      "\3\0\0\0\1\0a\5\1\0v\x11\1\0q\x17\x0D\x12\x08"
      "\xDF\1\7\0\0\0\0\0\0\0\0\x08"
      "\xCE\3\0a>0\0\0\0\0"
      "\xFC\0\0\1\0t\1\0c\0\0"
      "\xA7\1\0\1\0v\1\0q\1\0"s;
  CHECK(serialize_table_schema(schema) == block);
  CHECK(parse_table_schema(block + "more") == schema);

  const TableSchema cut_in_a_default = parse_table_schema(block.substr(0, 25));
  CHECK(cut_in_a_default.columns[0].constraints == ColumnConstraints{.not_null = true, .unique = true});
  for (size_t size = 16; size <= block.find('\xA7'); ++size) CHECK_NOTHROW(parse_table_schema(block.substr(0, size)));
  CHECK_THROWS_WITH(parse_table_schema(block.substr(0, block.size() - 1)), "Truncated vector codec version");
}

TEST_CASE("every kind of default comes back") {
  for (const ColumnDefault& value : std::vector<ColumnDefault>{
           Value(), Value::boolean(true), Value::float64(-0.0), Value::string(""), Value::date(-1),
           Value::timestamp(INT64_MIN), DefaultFunction::current_date, DefaultFunction::current_timestamp}) {
    const TableSchema schema{{{"a", ColumnType::string, {.default_value = value}}, {"b", ColumnType::date}}};
    CHECK(parse_table_schema(serialize_table_schema(schema)) == schema);
  }
}

TEST_CASE("a schema block with damaged columns or derivations is refused") {
  const std::string vectors = "\2\0\0\0\1\0v\x11\1\0q\x17\0\0\xA7"s;
  for (const auto& [block, text] : std::vector<std::pair<std::string, std::string>>{
           {"\1\0\0"s, "Schema too short"},
           {"\xFF\xFF\xFF\xFF\1"s, "Truncated schema"},
           {"\1\0\0\0\1\0a"s, "Truncated column"},
           {"\1\0\0\0\1\0a\x1B"s, "Invalid column type"},
           {"\1\0\0\0\3\0é\xFF\5"s, "invalid utf-8 sequence of 1 bytes from index 2"},
           {"\1\0\0\0\3\0\xE2\x82z\5"s, "invalid utf-8 sequence of 2 bytes from index 0"},
           {"\1\0\0\0\3\0z\xF0\x9F\5"s, "incomplete utf-8 byte sequence from index 1"},
           {vectors + "\1\0\1\0v\1\0v\1\0"s, "quantized vector source and target columns must differ"},
           {vectors + "\1\0\1\0v\1\0x\1\0"s, "quantized vector target column 'x' not found"},
           {vectors + "\1\0\1\0q\1\0v\1\0"s, "column 'q' is not a rescore-capable vector source"},
           {"\2\0\0\0\1\0v\x11\1\0n\5\0\0\xA7\1\0\1\0v\1\0n\1\0"s, "column 'n' is not a quantized vector target"},
           {vectors + "\2\0\1\0v\1\0q\1\0\1\0v\1\0q\1\0"s, "quantized vector target 'q' is already registered"},
       }) {
    CHECK_THROWS_WITH(parse_table_schema(block), text.c_str());
  }
  CHECK(parse_table_schema("\2\0\0\0\1\0a\5\1\0a\1"s) == TableSchema{{{"a", ColumnType::int64}}});
}

TEST_CASE("what the schema block cannot hold is refused") {
  const std::string too_long(65536, 'x');
  for (const ColumnConstraints& constraints : std::vector<ColumnConstraints>{
           {.default_value = Value::string(too_long)}, {.check = too_long}, {.foreign_key = {{"", "c"}}}}) {
    CHECK_THROWS_AS(serialize_table_schema({{{"a", ColumnType::string, constraints}}}), Error);
  }
}

}  // namespace
}  // namespace quorvane
