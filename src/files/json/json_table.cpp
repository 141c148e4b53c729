#include "files/json/json_table.h"

#include <algorithm>
#include <map>

#include "data/array_writer.h"
#include "files/json/json_lines.h"
#include "files/json/json_values.h"

namespace quorvane {
namespace {

using Kind = JsonValue::Kind;

/// The cells of a document, which point into its text.
struct Cells {
  std::vector<std::pair<std::string, std::vector<JsonValue>>> columns = {};
  size_t rows = 0;
  ColumnType without_values = ColumnType::string;
};

/// Finds the cells of a document that has been validated.
class DocumentReader {
 public:
  DocumentReader(std::string_view path, CallContext& context) : path_(path), context_(context) {}

  Cells json_value_to_batch(JsonValue document) {
    if (document.kind == Kind::array) return in_byte_order(read_objects(elements_of(document)));
    Cells members = read_objects({document});
    auto member = [&](std::string_view name) {
      const auto found = std::ranges::find(
          members.columns, name, [](auto& column) -> auto& { return column.first; });
      return found == members.columns.end() ? JsonValue{} : found->second.front();
    };
    if (std::ranges::all_of(members.columns, [](auto& column) { return column.second.front().kind == Kind::object; }))
      return read_column_oriented_json(std::move(members));
    if (member("columns").kind == Kind::array && member("data").kind == Kind::array)
      return read_split(member("columns"), member("data"));
    return in_byte_order(std::move(members));
  }

 private:
  std::vector<JsonValue> elements_of(JsonValue array) {
    std::vector<JsonValue> elements;
    JsonReader reader(array.text(), &context_);
    if (array.kind == Kind::array) reader.for_each_element([&] { elements.push_back(reader.value()); });
    return elements;
  }

  static Cells in_byte_order(Cells cells) {
    std::ranges::sort(
        cells.columns, {}, [](auto& column) -> auto& { return column.first; });
    return cells;
  }

  void check_cancelled_at(size_t row) {
    if (row % kMorselRows == 0) context_.check_cancelled();
  }

  Cells read_objects(const std::vector<JsonValue>& objects) {
    if (objects.empty()) return {};
    if (objects.front().kind != Kind::object) throw Error{ErrorKind::invalid_data, "Expected array of objects"};
    Cells cells{.rows = objects.size()};
    JsonColumns keys({}, path_);
    for (size_t row = 0; row < objects.size(); ++row) {
      check_cancelled_at(row);
      if (objects[row].kind != Kind::object) continue;
      JsonReader reader(objects[row].text());
      size_t next = 0;
      reader.for_each_member([&](JsonValue key) {
        const size_t column = keys.find_or_add(key, next);
        if (column == cells.columns.size()) {
          charge_.add(cells.rows * sizeof(JsonValue));
          cells.columns.emplace_back(keys.list().back().name, cells.rows);
        }
        cells.columns[column].second[row] = reader.value();
        next = column + 1;
      });
    }
    if (cells.columns.empty()) throw Error{ErrorKind::invalid_data, "The objects in '", path_, "' have no keys"};
    return cells;
  }

  Cells read_split(JsonValue names, JsonValue data) {
    const std::vector<JsonValue> rows = elements_of(data);
    Cells cells{.rows = rows.size()};
    for (JsonValue name : elements_of(names)) {
      if (!name.is_string()) continue;
      if (!is_utf8(name.unescaped())) throw JsonSyntaxError("a column name is not valid UTF-8", name.begin);
      if (cells.columns.size() == kMostFileColumns) refuse_too_many_columns(path_);
      charge_.add(cells.rows * sizeof(JsonValue));
      cells.columns.emplace_back(name.unescaped(), cells.rows);
    }
    for (size_t row = 0; row < rows.size(); ++row) {
      check_cancelled_at(row);
      const std::vector<JsonValue> values = elements_of(rows[row]);
      for (size_t i = 0; i < std::min(values.size(), cells.columns.size()); ++i)
        cells.columns[i].second[row] = values[i];
    }
    return cells;
  }

  /// Takes one row whose values are the columns.
  Cells read_column_oriented_json(Cells cells) {
    for (auto& [name, values] : cells.columns) {
      context_.check_cancelled();
      std::map<uint64_t, JsonValue> by_number;
      JsonReader reader(values.front().text());
      reader.for_each_member([&](JsonValue key) {
        const auto number = parse_number<uint64_t>(key.text());
        if (!number)
          throw JsonSyntaxError("in an object of columns, the keys of a column must be row numbers", key.begin);
        by_number.insert_or_assign(by_number.end(), *number, reader.value());
      });
      values.clear();
      for (const auto& [number, value] : by_number) values.push_back(value);
      cells.rows = cells.columns.front().second.size();
      if (values.size() != cells.rows)
        throw Error{ErrorKind::invalid_data, concat("Column '", name, "' of '", path_, "' has ", values.size(),
                                                    " values; expected ", cells.rows)};
    }
    cells.without_values = ColumnType::int64;
    return cells;
  }

  std::string_view path_;
  CallContext& context_;
  /// A small document with many keys and many rows makes a huge number of cells.
  MemoryCharge charge_{context_.memory};
};

class JsonDocumentTable final : public FileTable {
 public:
  JsonDocumentTable(const FileRequest& request, TextWindow text, Cells cells)
      : request_(request), text_(std::move(text)), cells_(std::move(cells)) {
    arrow::FieldVector fields;
    for (const auto& [name, values] : cells_.columns) {
      InferredColumn& column = columns_.emplace_back(name);
      for (JsonValue value : values) column.seen.add(json_column_kind(value));
      const Column* target = request_.target_column(name);
      fields.push_back(arrow::field(name, target ? target->arrow_type() : arrow_type_of(type_of(column))));
    }
    schema_ = arrow::schema(std::move(fields));
  }

  size_t morsels() const override { return divide_up(cells_.rows, kMorselRows); }

  MorselReader scan(FileScan scan, CallContext&) const override {
    return [this, scan = std::move(scan)](size_t morsel, Emit emit) {
      const size_t first = morsel * kMorselRows, rows = std::min<size_t>(kMorselRows, cells_.rows - first);
      auto row_number = [&](size_t row) { return first + row + 1; };
      std::vector<ArrayPtr> arrays;
      for (int i : scan.columns)
        arrays.push_back(json_values_to_array(
            {{&cells_.columns[i].second[first], rows}, columns_[i], type_of(columns_[i]), row_number}, request_));
      emit(make_batch(schema_of(scan.columns), rows, std::move(arrays)));
    };
  }

 private:
  ColumnType type_of(const InferredColumn& column) const { return column.seen.type(cells_.without_values); }

  const FileRequest request_;
  const TextWindow text_;  // Only owns the bytes of the cells.
  const Cells cells_;
  InferredColumns columns_;
};

/// Tells whether the first line begins an array or object that goes on in later lines, or is the only line.
bool is_one_document(const InputFile& file) {
  TextWindow window(file, start_of_json(file), 4096);
  if (window.size() == 0 || (window[0] != '{' && window[0] != '[')) return false;
  const size_t line_end = window.find('\n', 0);
  size_t next = line_end;
  while (window.reach(next) && is_json_blank(window[next])) ++next;
  if (next == window.size()) return true;
  try {
    JsonReader(window.text(0, line_end)).value();
    return false;
  } catch (const JsonSyntaxError& error) {
    return error.position >= window.data() + line_end;  // An earlier error is one in either layout.
  }
}

FileTablePtr read_json_document(const FileRequest& request, const InputFile& file, CallContext& context) {
  TextWindow text(file, start_of_json(file), file.size());
  std::string_view failure = kJsonInferenceFailure;
  try {
    JsonReader reader(text.text(0, text.size() - 1), &context);
    const JsonValue document = reader.value();
    reader.expect_end();
    failure = "";
    Cells cells = DocumentReader(file.path(), context).json_value_to_batch(document);
    return std::make_shared<JsonDocumentTable>(request, std::move(text), std::move(cells));
  } catch (const JsonSyntaxError& error) {
    throw json_parse_error(concat(failure, error.what()), file, text.offset() + (error.position - text.data()));
  }
}

}  // namespace

FileTablePtr read_json_file(const FileRequest& request, CallContext& context) {
  InputFile file(request.path, "JSON");
  // The export of a table with one row is a single line, which an import must not take for a document.
  const bool imports_lines = request.target && looks_like_ndjson(file, FinalLineFeed::counts);
  if (imports_lines || !is_one_document(file)) return read_ndjson_text(request, std::move(file), context);
  return read_json_document(request, file, context);
}

}  // namespace quorvane
