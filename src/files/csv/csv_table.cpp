#include "files/csv/csv_table.h"

#include <algorithm>
#include <cstdio>

#include "base/parallel.h"
#include "data/array_writer.h"
#include "files/csv/csv_morsels.h"
#include "files/csv/csv_values.h"
#include "files/input/text_values.h"

namespace quorvane {
namespace {

constexpr size_t kHeadBytes = 16 << 10;

InputFile open_csv_file(const std::string& path, CallContext& context) {
  InputFile file(path, "CSV");
  file.decompress_if_gzip(context);
  return file;
}

char sniff_csv_delimiter(std::string_view first_line) {
  return std::ranges::max({',', '\t', ';', '|'}, {}, [&](char byte) { return std::ranges::count(first_line, byte); });
}

char resolve_csv_delimiter(const FileRequest& request, std::string_view first_line) {
  const std::string_view option = delimiter_option(request.options);
  if (equals_ignoring_case(option, "auto")) return sniff_csv_delimiter(first_line);
  if (!option.empty()) return static_cast<char>(first_code_point(option));
  // COPY TO writes commas into a .tsv file unless told otherwise, so an import must take both kinds.
  const bool imports_tsv = request.target && has_extension(request.path, ".tsv");
  return imports_tsv && first_line.find('\t') != first_line.npos ? '\t' : ',';
}

std::string column_name(CsvField field, size_t position) {
  const std::string text = field.unescaped();
  std::string_view name = is_utf8(text) ? trim(text) : "";
  while (!field.is_quoted && name.starts_with('"')) name.remove_prefix(1);
  while (!field.is_quoted && name.ends_with('"')) name.remove_suffix(1);
  name = trim(name);
  return name.empty() ? concat("col_", position) : std::string(name);
}

/// What the options and the first row say about a file.
struct CsvLayout {
  CsvDialect dialect;
  std::vector<std::string> names = {};  // None if the file is empty.
  uint64_t data_begin = 0;
};

CsvLayout read_layout(const InputFile& file, const FileRequest& request) {
  CsvLayout layout{.dialect = {.policy = parse_bad_line_policy(request.options)}, .data_begin = file.byte_order_mark()};
  CsvDialect& dialect = layout.dialect;
  TextWindow window(file, layout.data_begin, kHeadBytes);
  if (window.size() == 0) return layout;
  const size_t first_line_end = window.find('\n', 0);
  dialect.delimiter = resolve_csv_delimiter(request, window.text(0, first_line_end));

  CsvRowReader row(window, 0, dialect);
  const bool is_header = has_header(request.options);
  if (is_header)
    row.next_even_if_empty();
  else if (!row.next())
    return layout;
  if (row.size() > kMostFileColumns) refuse_too_many_columns(file.path());
  for (size_t i = 0; i < row.size(); ++i) layout.names.push_back(is_header ? column_name(row[i], i) : concat('f', i));
  if (is_header) layout.data_begin += row.end();

  dialect.width = row.size();
  dialect.filter = parse_numeric_comparison(find_option(request.options, {"filter"}).value_or(""), layout.names);
  if (dialect.filter)
    dialect.filter_column = std::ranges::find(layout.names, dialect.filter->column) - layout.names.begin();
  return layout;
}

/// Returns the offset at which the first `rows` rows end, or the size of the file.
uint64_t end_of_leading_rows(const InputFile& file, const CsvLayout& layout, uint64_t rows, CallContext& context) {
  uint64_t begin = layout.data_begin;
  for (uint64_t bytes = 4096; begin < file.size(); bytes = std::min<uint64_t>(2 * bytes, 1 << 20)) {
    context.check_cancelled();
    CsvRows found = index_csv_rows(file, {begin, std::min(begin + bytes, file.size())}, layout.dialect);
    if (found.count >= rows)
      return begin + found.window.find('\n', found.starts[(rows - 1) * found.stride + found.width] - 1) + 1;
    rows -= found.count;
    begin = found.extent.end;
  }
  return file.size();
}

class CsvTable final : public InferredTable {
 public:
  CsvTable(const FileRequest& request, CallContext& context)
      : InferredTable(request, open_csv_file(request.path, context), ColumnType::int64),
        layout_(read_layout(file_, request)) {
    if (request.row_limit > 0 && request.row_limit != kNoLimit)
      file_.cut_at(end_of_leading_rows(file_, layout_, request.row_limit, context));
    auto [sample, is_whole_file] = infer_csv_schema();
    if (request.row_limit == 0) file_.cut_at(layout_.data_begin);
    morsels_.emplace(file_, layout_.data_begin, layout_.dialect);
    has_warned_ = std::vector<std::atomic<bool>>(morsels_->size());
    start_from_sample(std::move(sample), is_whole_file || request.row_limit == 0, context);
  }

  size_t morsels() const override { return morsels_->size(); }

 private:
  /// Returns the columns as the first rows show them, and whether those are all rows.
  std::pair<InferredColumns, bool> infer_csv_schema() const {
    InferredColumns sample;
    for (const std::string& name : layout_.names) sample.push_back({name});
    TextWindow window(file_, layout_.data_begin, kHeadBytes);
    CsvRowReader row(window, 0, layout_.dialect);
    for (size_t rows = 0; row.next(); ++rows) {
      if (rows == kSampleRows) return {std::move(sample), false};
      for (size_t i = 0; i < std::min(row.size(), sample.size()); ++i) sample[i].seen.add(csv_value_kind(row[i]));
    }
    return {std::move(sample), true};
  }

  InferredColumns examine_all(CallContext& context) const override {
    std::vector<std::atomic<uint8_t>> kinds(columns().size());
    parallel_for(context, morsels(), [&](size_t morsel) {
      const CsvRows rows = morsels_->index(morsel, context).rows;
      for (size_t column = 0; column < kinds.size() && rows.count > 0; ++column) {
        const CsvColumn fields(rows, column);
        SeenValues seen = columns()[column].seen;
        for (uint32_t row = 0; row < rows.count && !(seen.kinds & SeenValues::text); ++row)
          seen.add(csv_value_kind(fields[row]));
        kinds[column] |= seen.kinds;
      }
    });
    InferredColumns all = columns();
    for (size_t column = 0; column < all.size(); ++column) all[column].seen.add(kinds[column]);
    return all;
  }

  BatchPtr read(size_t number, const FileScan& scan, CallContext& context) const override {
    const CsvMorsels::Morsel morsel = morsels_->index(number, context);
    report_bad_rows(morsel, number);
    if (morsel.rows.count == 0) return nullptr;
    std::vector<ArrayPtr> arrays;
    for (int column : scan.columns) {
      // Only our own exports, which begin with `_id`, are known to quote the word where they mean it.
      const CsvTextNulls nulls{.bare_word = layout_.names.front() == kIdColumnName,
                               .empty = std::ranges::count(scan.empty_is_null, column) > 0};
      arrays.push_back(parse_csv_rows(morsel, column, nulls));
    }
    return make_batch(schema_of(scan.columns), morsel.rows.count, std::move(arrays));
  }

  void report_bad_rows(const CsvMorsels::Morsel& morsel, size_t number) const {
    const CsvDialect& dialect = layout_.dialect;
    const std::vector<CsvBadRow>& bad_rows = morsel.rows.bad_rows;
    if (bad_rows.empty() || dialect.policy == BadLinePolicy::skip) return;
    if (dialect.policy == BadLinePolicy::error) refuse_bad_row(bad_rows.front(), morsel.lines_before, dialect);
    if (has_warned_[number].exchange(true)) return;
    for (const CsvBadRow& row : bad_rows)
      std::fputs(concat("Quorvane CSV warning: skipped row ", morsel.lines_before + row.line + 1, " with ", row.fields,
                        " fields; expected ", dialect.width, '\n')
                     .c_str(),
                 stderr);
  }

  ArrayPtr parse_csv_rows(const CsvMorsels::Morsel& morsel, int column, CsvTextNulls nulls) const {
    const std::string& name = layout_.names[column];
    const Column* target = request_.target_column(name);
    auto number_of = [&](uint32_t row) { return morsel.lines_before + morsel.rows.line_of(row) + 1; };
    auto on_misfit = [&](uint32_t row, std::string_view text) {
      if (!target) throw TypeMismatch(file_.path());
      if (layout_.dialect.policy != BadLinePolicy::error) return;
      if (!is_utf8(text)) refuse_invalid_utf8(file_.path(), number_of(row), name);
      throw Error{ErrorKind::invalid_data, concat("CSV row ", number_of(row), ", column '", name, "': cannot read '",
                                                  excerpt(text), "' as ", traits(target->type).name,
                                                  "; correct the file, or use on_bad_lines 'skip' to load it as NULL")};
    };
    ArrayPtr values = target ? parse_table_column(morsel.rows, column, *target, nulls, on_misfit)
                             : parse_inferred_column(morsel.rows, column, inferred_type(column), nulls, on_misfit);
    if (values->type_id() == arrow::Type::STRING)
      if (const auto row = find_invalid_utf8(*values)) refuse_invalid_utf8(file_.path(), number_of(*row), name);
    return values;
  }

  const CsvLayout layout_;
  mutable std::optional<CsvMorsels> morsels_;
  mutable std::vector<std::atomic<bool>> has_warned_;  // For each morsel, since a statement may read it again.
};

}  // namespace

FileTablePtr read_csv_file(const FileRequest& request, CallContext& context) {
  return std::make_shared<CsvTable>(request, context);
}

RowCounter csv_file_fast_scan(const FileRequest& request, CallContext& context) {
  const auto file = std::make_shared<const InputFile>(open_csv_file(request.path, context));
  return [file, layout = read_layout(*file, request)](CallContext& context) {
    return CsvMorsels(*file, layout.data_begin, layout.dialect).count_rows(context);
  };
}

}  // namespace quorvane
