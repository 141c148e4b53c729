// Reads any tree from its JSON.
#include <simdjson.h>

#include <nlohmann/json.hpp>

#include "base/assert.h"
#include "base/error.h"
#include "query/ast/json.h"
#include "query/ast/operator_chains.h"
#include "query/ast/shapes.h"
#include "query/ast/stored_form.h"
#include "query/ast/walk.h"

namespace quorvane::sql {
namespace {

using Element = simdjson::dom::element;
using JsonArray = simdjson::dom::array;
using JsonObject = simdjson::dom::object;

/// One operation of a chain, as it is stored.
struct StoredBinaryOp {
  ExprPtr left;
  BinaryOperator op = BinaryOperator::Eq;
  ExprPtr right;
  SQL_FIELDS(BinaryOp, left, op, right)
};

/// One set operation of a chain, as it is stored.
struct StoredUnion {
  SqlStatement left, right;
  bool all = false;
  SetOp set_op = SetOp::Union;
  std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  SQL_FIELDS(UnionStatement, left, right, all, set_op, order_by, limit, offset)
};

/// A kind of a union or an enumerator: "Name", or {"Name":content}.
struct Tagged {
  std::string_view name;
  std::optional<Element> content;

  bool is_unit() const { return !content || content->is_null(); }
};

template <class T>
constexpr bool kMayBeAbsent = OptionalShape<T> || std::is_same_v<T, OptionalExpr> || std::is_same_v<T, AddedField>;

class TreeReader {
 public:
  template <class T>
  T read_text(std::string_view text) {
    if (json_depth(text) > kMaxJsonDepth) fail(concat("at most ", kMaxJsonDepth, " levels of nesting"));
    simdjson::dom::parser parser;
    Element root;
    if (const auto error = parser.parse(simdjson::padded_string(text)).get(root)) {
      fail(concat("JSON (", simdjson::error_message(error), ')'));
    }
    return read_as<T>(root);
  }

 private:
  [[noreturn]] void fail(std::string_view expected) const {
    throw Error{ErrorKind::invalid_data, "Invalid stored statement: expected ", expected, " at /", join(path_, "/")};
  }

  template <class T>
  T get(Element element, std::string_view expected) const {
    T value;
    if (element.get(value) != simdjson::SUCCESS) fail(expected);
    return value;
  }

  Tagged get_tagged(Element element) const {
    if (element.is_string()) return {get<std::string_view>(element, ""), std::nullopt};
    constexpr std::string_view kExpected = "the name of a kind, or an object with one member";
    const auto object = get<JsonObject>(element, kExpected);
    if (object.size() != 1) fail(kExpected);
    return {object.begin().key(), object.begin().value()};
  }

  Element content_of(const Tagged& tagged) const {
    if (!tagged.content) fail(concat("the content of ", tagged.name));
    return *tagged.content;
  }

  void expect_unit(const Tagged& tagged) const {
    if (!tagged.is_unit()) fail(concat("no content for ", tagged.name));
  }

  /// Returns the index, below `count`, of the kind with this name.
  size_t find_kind(std::string_view name, size_t count, FunctionRef<std::string_view(size_t)> name_of) const {
    for (size_t index = 0; index < count; ++index) {
      if (name_of(index) == name) return index;
    }
    fail(concat("a known kind, not ", name, ','));
  }

  size_t get_enumerator(Element element, size_t count, FunctionRef<std::string_view(size_t)> name_of) const {
    const Tagged tagged = get_tagged(element);
    expect_unit(tagged);
    return find_kind(tagged.name, count, name_of);
  }

  /// Returns the element of each of the fields, where there is one.
  std::vector<std::optional<Element>> find_fields(Element element, std::string_view names, bool last_is_added) const {
    std::vector<std::string_view> wanted;
    while (!names.empty()) wanted.push_back(take_field_name(names));
    std::vector<std::optional<Element>> fields;
    if (element.is_array()) {
      for (const Element field : get<JsonArray>(element, "")) fields.push_back(field);
      if (last_is_added && fields.size() + 1 == wanted.size()) fields.emplace_back();
      if (fields.size() != wanted.size()) fail(concat(wanted.size() - last_is_added, " elements"));
      return fields;
    }
    fields.resize(wanted.size());
    for (const auto [name, field] : get<JsonObject>(element, "an object or an array")) {
      const size_t index = std::ranges::find(wanted, name) - wanted.begin();
      if (index < wanted.size() && std::exchange(fields[index], field)) fail(concat("only one field ", name));
    }
    return fields;
  }

  template <class T>
  T read_as(Element element) {
    T part{};
    read(element, part);
    return part;
  }

  void read(Element element, std::string& text) { text = get<std::string_view>(element, "a string"); }
  void read(Element element, bool& value) { value = get<bool>(element, "true or false"); }
  void read(Element element, double& value) { value = get<double>(element, "a number"); }
  void read(Element element, int64_t& value) { value = get<int64_t>(element, "a signed 64-bit integer"); }
  void read(Element element, uint64_t& value) { value = get<uint64_t>(element, "an unsigned 64-bit integer"); }
  void read(Element element, AddedField& field) { read(element, field.value); }
  void read(Element element, OptionalExpr& expr) { expr = element.is_null() ? nullptr : read_as<ExprPtr>(element); }

  void read(Element element, DataType& type) {
    type = static_cast<DataType>(
        get_enumerator(element, kDataTypes.size(), [](size_t at) { return kDataTypes[at].name; }));
  }

  void read(Element element, std::map<std::string, Node<SelectStatement>>& views) {
    for (const auto [name, view] : get<JsonObject>(element, "an object"))
      read_field(name, view, views[std::string(name)]);
  }

  void read(Element element, ValueRows& rows) {
    for (const Element row : get<JsonArray>(element, "an array")) {
      for (const Element cell : get<JsonArray>(row, "an array")) {
        const Tagged tagged = get_tagged(cell);
        const bool is_default = tagged.name == "Default" && tagged.is_unit();
        if (!is_default && tagged.name != "Value") fail("Value or Default");
        if (is_default) rows.defaults.push_back(static_cast<uint32_t>(rows.cells.size()));
        rows.cells.push_back(is_default ? Value() : read_as<Value>(content_of(tagged)));
      }
      rows.row_ends.push_back(static_cast<uint32_t>(rows.cells.size()));
    }
  }

  void read(Element element, Value& value) {
    const Tagged tagged = get_tagged(element);
    const auto name_of = [](size_t index) { return value_kind_name(static_cast<ValueKind>(index)); };
    const auto kind = static_cast<ValueKind>(find_kind(tagged.name, kValueKindCount, name_of));
    if (kind == ValueKind::null) return expect_unit(tagged);
    value = read_payload(kind, content_of(tagged));
  }

  template <class Integer>
  int64_t read_integer(Element element) {
    const auto number = read_as<int64_t>(element);
    if (!std::in_range<Integer>(number)) fail("an integer that fits its kind");
    return number;
  }

  std::string read_bytes(Element element) {
    std::string bytes;
    for (const Element byte : get<JsonArray>(element, "an array"))
      bytes += static_cast<char>(read_integer<uint8_t>(byte));
    return bytes;
  }

  Value read_payload(ValueKind kind, Element element) {
    // clang-format off
    switch (kind) {
      case ValueKind::boolean: return Value::boolean(read_as<bool>(element));
      case ValueKind::int8: return Value::integer(kind, read_integer<int8_t>(element));
      case ValueKind::int16: return Value::integer(kind, read_integer<int16_t>(element));
      case ValueKind::int32: case ValueKind::date: return Value::integer(kind, read_integer<int32_t>(element));
      case ValueKind::uint8: return Value::integer(kind, read_integer<uint8_t>(element));
      case ValueKind::uint16: return Value::integer(kind, read_integer<uint16_t>(element));
      case ValueKind::uint32: return Value::integer(kind, read_integer<uint32_t>(element));
      case ValueKind::uint64: return Value::uint64(read_as<uint64_t>(element));
      case ValueKind::float32: return Value::float32(static_cast<float>(read_as<double>(element)));
      case ValueKind::float64: return Value::float64(read_as<double>(element));
      case ValueKind::string: return Value::string(read_as<std::string>(element));
      case ValueKind::binary: return Value::binary(read_bytes(element));
      case ValueKind::blob: return Value::blob(read_bytes(element));
      case ValueKind::fixed_list: return Value::fixed_list(read_bytes(element));
      case ValueKind::json: return Value::json(Json::parse(simdjson::minify(element)));
      case ValueKind::array: return Value::array(read_as<std::vector<Value>>(element));
      case ValueKind::null:
      case ValueKind::int64:
      case ValueKind::timestamp: return Value::integer(kind, read_as<int64_t>(element));
    }
    unreachable();
    // clang-format on
  }

  template <class T>
  void read(Element element, T& part) {
    if constexpr (HasStoredForm<T>) {
      part = from_stored(read_as<decltype(to_stored(part))>(element));
    } else if constexpr (WrapperShape<T>) {
      part.with_fields([&](auto& content) { this->read(element, content); });
    } else if constexpr (RecordShape<T>) {
      read_record(element, part);
    } else if constexpr (UnionShape<T>) {
      read_union(get_tagged(element), part.kind);
    } else if constexpr (OptionalShape<T>) {
      if (!element.is_null()) read(element, part.emplace());
    } else if constexpr (PointerShape<T>) {
      const auto node = std::make_shared<std::remove_const_t<typename T::element_type>>();
      read(element, *node);
      part = node;
    } else if constexpr (ListShape<T>) {
      for (const Element item : get<JsonArray>(element, "an array")) read(item, part.emplace_back());
    } else if constexpr (PairShape<T>) {
      const auto pair = get<JsonArray>(element, "an array");
      if (pair.size() != 2) fail("2 elements");
      read(*pair.begin(), part.first);
      read(*++pair.begin(), part.second);
    } else {
      constexpr auto kNames = names_of(T{});
      part = static_cast<T>(get_enumerator(element, kNames.size(), [&](size_t index) { return kNames[index]; }));
    }
  }

  void read(Element element, BinaryOp& chain) {
    auto [left, op, right] = read_as<StoredBinaryOp>(element);
    chain = *make_binary(left, op, right)->as<BinaryOp>();
  }

  void read(Element element, UnionStatement& chain) {
    auto [query, right, all, set_op, order_by, limit, offset] = read_as<StoredUnion>(element);
    append_set_operation(query, set_op, all, std::move(right));
    auto& joined = std::get<UnionStatement>(query.kind);
    chain = {joined.first, std::move(joined.rest), std::move(order_by), limit, offset};
  }

  template <class T>
  void read_field(std::string_view name, const std::optional<Element>& element, T& field) {
    if (!element && !kMayBeAbsent<T>) fail(concat("the field ", name));
    path_.push_back(name);
    if (element) read(*element, field);
    path_.pop_back();
  }

  template <class Record>
  void read_record(Element element, Record& record) {
    std::string_view names = Record::kFieldNames;
    record.with_fields([&]<class... Fields>(Fields&... fields) {
      const auto found = find_fields(element, names, (std::is_same_v<Fields, AddedField> || ...));
      auto next = found.begin();
      (this->read_field(take_field_name(names), *next++, fields), ...);
    });
  }

  template <class... Kinds>
  void read_union(const Tagged& tagged, std::variant<Kinds...>& kinds) {
    using Read = void (*)(TreeReader&, const Tagged&, std::variant<Kinds...>&);
    static constexpr std::string_view kNames[] = {kKindName<Kinds>...};
    static constexpr Read kReads[] = {&read_kind<Kinds, std::variant<Kinds...>>...};
    kReads[find_kind(tagged.name, sizeof...(Kinds), [](size_t index) { return kNames[index]; })](*this, tagged, kinds);
  }

  template <class Kind, class Variant>
  static void read_kind(TreeReader& reader, const Tagged& tagged, Variant& kinds) {
    [[maybe_unused]] Kind& kind = kinds.template emplace<Kind>();
    if constexpr (Kind::kFieldNames.empty()) {
      reader.expect_unit(tagged);
    } else if (!std::is_same_v<Kind, All> || !tagged.is_unit()) {
      reader.read_field(tagged.name, reader.content_of(tagged), kind);
    }
  }

  std::vector<std::string_view> path_;  // The kinds and fields around what is being read.
};

/// The number of JSON objects that enclose a view in its catalog.
constexpr size_t kDepthAroundView = 2;

}  // namespace

SqlStatement statement_from_json(std::string_view text) { return TreeReader().read_text<SqlStatement>(text); }

ViewCatalog view_catalog_from_json(std::string_view text) { return TreeReader().read_text<ViewCatalog>(text); }

std::string serialize_select_statement_json(const SelectStatement& select) {
  const std::string text = to_json(select, kDepthAroundView);
  if (kDepthAroundView + json_depth(text) > kMaxJsonDepth) {
    throw Error{ErrorKind::invalid_input, "The query is nested too deeply to be stored; split it into simpler ones"};
  }
  try {
    if (TreeReader().read_text<SelectStatement>(text) == select) return text;
  } catch (const Error&) {
    // The failure is reported below, since the reader's message would refer to a text that the user never saw.
  }
  throw Error{ErrorKind::invalid_input,
              "The query cannot be stored: it holds a value that has no stored form, such as an infinite number"};
}

std::string serialize_view_catalog_json(const ViewCatalog& catalog) {
  std::vector<std::string> views;
  for (const auto& [name, view] : catalog.views) {
    views.push_back(concat(Json(name).dump(), ':', serialize_select_statement_json(*view)));
  }
  return concat(R"({"views":{)", join(views, ","), "}}");
}

}  // namespace quorvane::sql
