#include "storage/format/schema_block.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

enum class SectionTag : uint8_t { defaults = 0xDF, checks = 0xCE, foreign_keys = 0xFC, derivations = 0xA7 };

enum class DefaultTag : uint8_t {
  none,
  integer,
  floating,
  text,
  boolean,
  null,
  current_date,
  current_timestamp,
  unix_timestamp,
  date,
  timestamp,
};

enum ColumnFlag : uint8_t { kNotNull = 1, kPrimaryKey = 2, kUnique = 4, kHasDefault = 8, kAutoincrement = 16 };

void write_text(ByteWriter& out, std::string_view text, std::string_view what) {
  if (text.size() > UINT16_MAX) {
    throw Error{
        ErrorKind::invalid_input, "A ", what, " of ", text.size(), " bytes is too long; at most 65535 are stored"};
  }
  out.sized_bytes<uint16_t>(text);
}

template <class T>
void write_tagged(ByteWriter& out, DefaultTag tag, T payload) {
  out.write<DefaultTag>(tag);
  out.write<T>(payload);
}

void write_default(ByteWriter& out, const ColumnConstraints& constraints) {
  if (!constraints.default_value) return out.write<DefaultTag>(DefaultTag::none);
  if (const auto* function = std::get_if<DefaultFunction>(&*constraints.default_value)) {
    return out.write<uint8_t>(static_cast<uint8_t>(DefaultTag::current_date) + static_cast<uint8_t>(*function));
  }
  const Value& value = std::get<Value>(*constraints.default_value);
  switch (value.kind()) {
    case ValueKind::null:
      return out.write<DefaultTag>(DefaultTag::null);
    case ValueKind::boolean:
      return write_tagged<uint8_t>(out, DefaultTag::boolean, value.as_bool());
    case ValueKind::int64:
      return write_tagged(out, DefaultTag::integer, value.as_int64());
    case ValueKind::float64:
      return write_tagged(out, DefaultTag::floating, value.as_double());
    case ValueKind::date:
      return write_tagged(out, DefaultTag::date, static_cast<int32_t>(value.as_int64()));
    case ValueKind::timestamp:
      return write_tagged(out, DefaultTag::timestamp, value.as_int64());
    case ValueKind::string:
      out.write<DefaultTag>(DefaultTag::text);
      return write_text(out, value.as_bytes(), "default");
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::float32:
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
    case ValueKind::json:
    case ValueKind::array:
      throw Error{ErrorKind::invalid_input, "A default of the kind ", value_kind_name(value.kind()),
                  " cannot be stored"};
  }
}

void write_check(ByteWriter& out, const ColumnConstraints& constraints) {
  write_text(out, constraints.check.value_or(""), "CHECK");
}

void write_foreign_key(ByteWriter& out, const ColumnConstraints& constraints) {
  const std::optional<ForeignKey>& key = constraints.foreign_key;
  if (!key) return out.write<uint16_t>(0);
  if (key->table.empty()) throw Error{ErrorKind::invalid_input, "A foreign key must name the table that it refers to"};
  write_text(out, key->table, "table name");
  write_text(out, key->column, "column name");
}

template <class Constraint>
void write_section(ByteWriter& out, SectionTag tag, const TableSchema& schema, Constraint ColumnConstraints::*member,
                   void (*write)(ByteWriter&, const ColumnConstraints&)) {
  if (std::ranges::none_of(schema.columns, [&](const Column& c) { return (c.constraints.*member).has_value(); }))
    return;
  out.write<SectionTag>(tag);
  for (const Column& column : schema.columns) write(out, column.constraints);
}

std::string checked_name(std::string_view bytes) {
  if (is_utf8(bytes)) return std::string(bytes);
  size_t valid = 0;
  for (size_t end = 1; end <= std::min(valid + 4, bytes.size()); ++end) {
    if (is_utf8(bytes.substr(valid, end - valid))) valid = end;
  }
  // A sequence goes on for as long as some ending could still make it a character.
  auto can_go_on = [&](size_t length) {
    return std::ranges::any_of(
        std::array{"\x80", "\xA0\x80", "\x80\x80", "\x90\x80\x80", "\x80\x80\x80"},
        [&](const char* ending) { return is_utf8(concat(bytes.substr(valid, length), ending)); });
  };
  size_t length = 0;
  while (valid + length < bytes.size() && can_go_on(length + 1)) ++length;
  if (valid + length == bytes.size()) {
    throw Error{ErrorKind::invalid_data, "incomplete utf-8 byte sequence from index ", valid};
  }
  throw Error{ErrorKind::invalid_data, "invalid utf-8 sequence of ", std::max<size_t>(length, 1), " bytes from index ",
              valid};
}

std::string read_name(ByteReader& in, std::string_view length_truncated, std::string_view name_truncated) {
  in.on_truncation(length_truncated);
  const uint16_t length = in.read<uint16_t>();
  in.on_truncation(name_truncated);
  return checked_name(in.bytes(length));
}

std::string read_text(ByteReader& in) {
  std::string_view text = in.sized_bytes<uint16_t>();
  return std::string(is_utf8(text) ? text : "");
}

std::optional<ColumnDefault> default_from(ByteReader& in) {
  switch (in.read<DefaultTag>()) {
    case DefaultTag::integer:
      return Value::int64(in.read<int64_t>());
    case DefaultTag::floating:
      return Value::float64(in.read<double>());
    case DefaultTag::text:
      return Value::string(read_text(in));
    case DefaultTag::boolean:
      return Value::boolean(in.read<uint8_t>());
    case DefaultTag::null:
      return Value();
    case DefaultTag::current_date:
      return DefaultFunction::current_date;
    case DefaultTag::current_timestamp:
      return DefaultFunction::current_timestamp;
    case DefaultTag::unix_timestamp:
      return DefaultFunction::unix_timestamp;
    case DefaultTag::date:
      return Value::date(in.read<int32_t>());
    case DefaultTag::timestamp:
      return Value::timestamp(in.read<int64_t>());
    case DefaultTag::none:
      break;
  }
  return std::nullopt;
}

/// Steps over the next number if it is `expected`.
template <class T>
bool skip_if(ByteReader& in, T expected) {
  return in.left() >= sizeof(T) && load<T>(in.rest().data()) == expected && !in.bytes(sizeof(T)).empty();
}

/// Reads flags, defaults, checks and foreign keys. Where the bytes end, so do the constraints.
void read_constraints(ByteReader& in, std::span<ColumnConstraints> all) try {
  for (ColumnConstraints& constraints : all) {
    const uint8_t flags = in.read<uint8_t>();
    constraints = {bool(flags & kNotNull), bool(flags & kPrimaryKey), bool(flags & kUnique),
                   bool(flags & kAutoincrement)};
  }
  if (skip_if(in, SectionTag::defaults)) {
    for (ColumnConstraints& constraints : all) constraints.default_value = default_from(in);
  }
  if (skip_if(in, SectionTag::checks)) {
    for (ColumnConstraints& constraints : all) {
      if (!skip_if(in, uint16_t{0})) constraints.check = read_text(in);
    }
  }
  if (skip_if(in, SectionTag::foreign_keys)) {
    for (ColumnConstraints& constraints : all) {
      if (skip_if(in, uint16_t{0})) continue;
      std::string table = read_text(in);
      std::string column = read_text(in);
      constraints.foreign_key = {std::move(table), std::move(column)};
    }
  }
} catch (const Error&) {
  in.bytes(in.left());
}

void read_derivations(ByteReader& in, TableSchema& schema) {
  in.on_truncation("Truncated vector derivation count");
  for (uint16_t count = in.read<uint16_t>(); count > 0; --count) {
    VectorDerivation derivation;
    for (std::string* name : {&derivation.source, &derivation.target}) {
      *name = read_name(in, "Truncated vector derivation name", "Truncated vector derivation value");
    }
    in.on_truncation("Truncated vector codec version");
    derivation.codec_version = in.read<uint16_t>();
    schema.add_vector_derivation(std::move(derivation));
  }
}

}  // namespace

std::string serialize_table_schema(const TableSchema& schema) {
  // Zone maps and section offsets count columns in 16 bits.
  if (schema.columns.size() > UINT16_MAX) throw Error{ErrorKind::invalid_input, "A table has at most 65535 columns"};
  ByteWriter out;
  out.write<uint32_t>(static_cast<uint32_t>(schema.columns.size()));
  for (const Column& column : schema.columns) {
    write_text(out, column.name, "column name");
    out.write<ColumnType>(column.type);
  }
  for (const Column& column : schema.columns) {
    const ColumnConstraints& has = column.constraints;
    out.write<uint8_t>(has.not_null * kNotNull | has.primary_key * kPrimaryKey | has.unique * kUnique |
                       has.default_value.has_value() * kHasDefault | has.autoincrement * kAutoincrement);
  }
  write_section(out, SectionTag::defaults, schema, &ColumnConstraints::default_value, write_default);
  write_section(out, SectionTag::checks, schema, &ColumnConstraints::check, write_check);
  write_section(out, SectionTag::foreign_keys, schema, &ColumnConstraints::foreign_key, write_foreign_key);
  if (schema.vector_derivations.empty()) return out.finish();

  out.write<SectionTag>(SectionTag::derivations);
  out.write<uint16_t>(static_cast<uint16_t>(schema.vector_derivations.size()));
  for (const VectorDerivation& derivation : schema.vector_derivations) {
    write_text(out, derivation.source, "column name");
    write_text(out, derivation.target, "column name");
    out.write<uint16_t>(derivation.codec_version);
  }
  return out.finish();
}

TableSchema parse_table_schema(std::string_view bytes) {
  ByteReader in(bytes, "Schema too short");
  const uint32_t count = in.read<uint32_t>();
  TableSchema schema;
  std::unordered_set<std::string> names;
  std::vector<size_t> stored_positions;  // A repeated name makes no column, but has its own constraints.
  for (uint32_t i = 0; i < count; ++i) {
    std::string name = read_name(in, "Truncated schema", "Truncated column");
    const uint8_t type = in.read<uint8_t>();
    if (type >= kColumnTypes.size()) throw Error{ErrorKind::invalid_data, "Invalid column type"};
    if (!names.insert(name).second) continue;
    schema.columns.push_back({std::move(name), ColumnType{type}});
    stored_positions.push_back(i);
  }
  if (in.left() >= count) {
    std::vector<ColumnConstraints> constraints(count);
    read_constraints(in, constraints);
    for (size_t i = 0; Column & column : schema.columns) column.constraints = constraints[stored_positions[i++]];
  }
  if (skip_if(in, SectionTag::derivations)) read_derivations(in, schema);
  return schema;
}

}  // namespace quorvane
