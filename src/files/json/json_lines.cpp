#include "files/json/json_lines.h"

#include <algorithm>

#include "base/parallel.h"
#include "base/rounds.h"
#include "data/array_writer.h"
#include "files/json/json_values.h"

namespace quorvane {
namespace {

constexpr size_t kLookahead = 16 << 10;
constexpr std::string_view kLineFailure = "Json error: ";

std::string_view without_blanks(std::string_view text) {
  while (!text.empty() && is_json_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_json_blank(text.back())) text.remove_suffix(1);
  return text;
}

/// Returns the line and column of an offset, both counted from 1. It reads the file up to there.
std::pair<uint64_t, uint64_t> line_and_column(const InputFile& file, uint64_t offset) {
  constexpr uint64_t kChunkBytes = 1 << 20;
  uint64_t line = 1, line_start = 0;
  for (uint64_t at = 0; at < offset; at += kChunkBytes) {
    const std::string text = file.read(at, std::min(kChunkBytes, offset - at));
    line += std::ranges::count(text, '\n');
    if (const size_t last = text.rfind('\n'); last != text.npos) line_start = at + last + 1;
  }
  return {line, offset - line_start + 1};
}

/// The whole lines that start in a range of bytes.
class Lines {
 public:
  /// `first` is the start of the file's first line.
  Lines(const InputFile& file, uint64_t first, uint64_t begin, uint64_t bytes)
      : window_(file, begin - (begin > first), bytes + kLookahead) {
    const size_t stop = std::min(begin + bytes, file.size()) - window_.offset();
    begin_ = begin > first ? std::min(window_.find('\n', 0, stop) + 1, stop) : 0;
    end_ = begin_ < stop ? window_.find('\n', stop - 1) + 1 : begin_;
  }

  uint64_t offset_of(const char* position) const { return window_.offset() + (position - window_.data()); }

  /// Calls visit(line) for each line that isn't blank, until it returns false.
  template <class Visit>
  bool for_each(Visit&& visit) const {
    for (std::string_view rest = window_.text(begin_, end_); !rest.empty();) {
      const std::string_view line = rest.substr(0, rest.find('\n'));
      rest.remove_prefix(line.size() + 1);
      if (!without_blanks(line).empty() && !visit(line)) return false;
    }
    return true;
  }

  /// Calls visit(key, value) for each member of the object on a line. Errors start with `failure`.
  template <class Visit>
  void for_each_member(std::string_view line, std::string_view failure, Visit&& visit) const try {
    JsonReader reader(line);
    if (reader.peek() != '{') {
      const JsonValue value = reader.value();
      reader.expect_end();
      const std::string found = is_utf8(line) ? excerpt(without_blanks(line)) : "another value";
      throw json_parse_error(concat(failure, "Expected JSON record to be an object, found ", found), window_.file(),
                             offset_of(value.begin));
    }
    reader.for_each_member([&](JsonValue key) { visit(key, reader.value()); });
    reader.expect_end();
  } catch (const JsonSyntaxError& error) {
    throw json_parse_error(concat(failure, error.what()), window_.file(), offset_of(error.position));
  }

 private:
  TextWindow window_;
  size_t begin_;
  size_t end_;
};

/// The lines of a file, cut into morsels.
class LineMorsels {
 public:
  explicit LineMorsels(const InputFile& file) : file_(file), first_(start_of_json(file)) {}

  size_t size() const { return divide_up(file_.size() - std::min(first_, file_.size()), bytes_); }
  Lines operator[](size_t morsel) const { return {file_, first_, first_ + morsel * bytes_, bytes_}; }

  /// Calls visit(lines, line) from the first line on, until it returns false. It reads little ahead.
  template <class Visit>
  void for_each_leading(CallContext& context, Visit&& visit) const {
    for (uint64_t begin = first_, bytes = 4096; begin < file_.size();
         begin += std::exchange(bytes, std::min<uint64_t>(2 * bytes, 1 << 20))) {
      context.check_cancelled();
      const Lines lines(file_, first_, begin, bytes);
      if (!lines.for_each([&](std::string_view line) { return visit(lines, line); })) return;
    }
  }

 private:
  const InputFile& file_;
  const uint64_t first_;
  const uint64_t bytes_ = text_morsel_bytes();
};

void examine_line(const Lines& lines, std::string_view line, std::string_view failure, JsonColumns& columns) {
  size_t next = 0;
  lines.for_each_member(line, failure, [&](JsonValue key, JsonValue value) {
    const size_t column = columns.find_or_add(key, next);
    columns.list()[column].seen.add(json_column_kind(value));
    next = column + 1;
  });
}

class JsonLinesTable final : public InferredTable {
 public:
  JsonLinesTable(const FileRequest& request, InputFile file, CallContext& context)
      : InferredTable(request, std::move(file), ColumnType::string), morsels_(file_) {
    if (request.row_limit > 0 && request.row_limit != kNoLimit) cut_after(request.row_limit, context);
    JsonColumns sample({}, file_.path());
    size_t rows = 0;
    morsels_.for_each_leading(context, [&](const Lines& lines, std::string_view line) {
      if (++rows <= kSampleRows) examine_line(lines, line, kJsonInferenceFailure, sample);
      return rows <= kSampleRows;
    });
    if (request.row_limit == 0) file_.cut_at(0);
    start_from_sample(sample.list(), rows <= kSampleRows || request.row_limit == 0, context);
    // Without a column, no scan would depend on the keys that come later.
    if (columns().empty()) make_types_exact(context);
  }

  size_t morsels() const override { return morsels_.size(); }

 private:
  void cut_after(uint64_t rows, CallContext& context) {
    uint64_t end = file_.size();
    morsels_.for_each_leading(context, [&](const Lines& lines, std::string_view line) {
      if (--rows == 0) end = lines.offset_of(line.end());
      return rows > 0;
    });
    file_.cut_at(end);
  }

  InferredColumns examine_all(CallContext& context) const override {
    JsonColumns all(columns(), file_.path());
    for (Rounds round(morsels(), Rounds::kLargestRound); round; round.advance()) {
      auto examine = [&](size_t i) {
        JsonColumns found({}, file_.path());
        const Lines lines = morsels_[round.first() + i];
        lines.for_each([&](std::string_view line) { return examine_line(lines, line, kLineFailure, found), true; });
        return std::move(found.list());
      };
      for (const InferredColumns& found : map_ordered(context, round.size(), examine)) all.merge(found);
    }
    return std::move(all.list());
  }

  BatchPtr read(size_t morsel, const FileScan& scan, CallContext&) const override {
    const Lines lines = morsels_[morsel];
    std::vector<std::string_view> rows;
    lines.for_each([&](std::string_view line) { return rows.push_back(line), true; });
    if (rows.empty()) return nullptr;

    // The values of the columns that are read lie in one matrix, column after column.
    PoolVector<JsonValue> values(rows.size() * scan.columns.size());
    std::vector<JsonValue*> values_of(columns().size());
    for (size_t i = 0; i < scan.columns.size(); ++i) values_of[scan.columns[i]] = &values[i * rows.size()];
    const JsonColumns known(columns(), file_.path());
    for (size_t row = 0; row < rows.size(); ++row) {
      size_t next = 0;
      lines.for_each_member(rows[row], kLineFailure, [&](JsonValue key, JsonValue value) {
        const std::optional<size_t> column = known.find(key, next);
        if (!column) throw TypeMismatch(file_.path());
        if (values_of[*column]) values_of[*column][row] = value;
        next = *column + 1;
      });
    }

    auto line_number = [&](size_t row) { return line_and_column(file_, lines.offset_of(rows[row].data())).first; };
    std::vector<ArrayPtr> arrays;
    for (int column : scan.columns)
      arrays.push_back(json_values_to_array(
          {{values_of[column], rows.size()}, columns()[column], inferred_type(column), line_number}, request_));
    return make_batch(schema_of(scan.columns), rows.size(), std::move(arrays));
  }

  const LineMorsels morsels_;
};

/// Returns the closing quote of the string that starts after `at`, or the end of the line.
const char* skip_string(const char* at, const char* end) {
  while ((at = find_special_in_string(at + 1)) < end && *at != '"') at += *at == '\\' && at + 1 < end;
  return std::min(at, end);
}

/// Returns what follows the colon after the first top-level key of that name, or the empty text.
std::string_view find_member(std::string_view line, std::string_view name) {
  int depth = 0;
  for (const char* at = line.begin(); at < line.end(); ++at) {
    if (*at != '"') {
      depth += (*at == '{' || *at == '[') - (*at == '}' || *at == ']');
      continue;
    }
    const char* key = at + 1;
    at = skip_string(at, line.end());
    if (depth != 1 || at == line.end() || std::string_view(key, at) != name) continue;
    const std::string_view rest = without_blanks({at + 1, line.end()});
    if (rest.starts_with(':')) return without_blanks(rest.substr(1));
  }
  return {};
}

bool json_line_matches(std::string_view line, const NumericComparison& comparison) {
  std::string_view value = find_member(line, comparison.column);
  auto ends_value = [](char byte) { return byte == ',' || byte == '}' || byte == ']' || is_json_blank(byte); };
  if (value.starts_with('"'))
    value = value.substr(1, value.find('"', 1) - 1);
  else
    value = {value.begin(), std::ranges::find_if(value, ends_value)};
  double number;
  return !value.empty() && parse_float_field(value, number) && comparison.holds(number);
}

uint64_t count_json_chunk_lines(const Lines& lines, const std::optional<NumericComparison>& comparison) {
  uint64_t count = 0;
  lines.for_each([&](std::string_view line) {
    count += !comparison || json_line_matches(line, *comparison);
    return true;
  });
  return count;
}

}  // namespace

FileTablePtr read_ndjson_text(const FileRequest& request, InputFile file, CallContext& context) {
  return std::make_shared<JsonLinesTable>(request, std::move(file), context);
}

bool looks_like_ndjson(const InputFile& file, FinalLineFeed final_line_feed) {
  constexpr int kMostLines = 16, kEnoughObjects = 4;
  TextWindow window(file, start_of_json(file), kLookahead);
  auto has_text_from = [&](size_t at) {
    while (window.reach(at) && is_json_blank(window[at])) ++at;
    return at < window.size();
  };
  int objects = 0;
  for (size_t lines = 0, at = 0; lines < kMostLines && objects < kEnoughObjects && window.reach(at); ++lines) {
    if (objects == 0 && window[at] != '{') return false;
    const size_t end = window.find('\n', at);
    if (final_line_feed == FinalLineFeed::counts ? window.offset() + end >= file.size() : !has_text_from(end)) break;
    const std::string_view line = without_blanks(window.text(std::exchange(at, end + 1), end));
    if (!line.empty() && !(line.starts_with('{') && line.ends_with('}'))) return false;
    objects += !line.empty();
  }
  return objects > 0;
}

std::optional<RowCounter> read_json_fast_path(const std::string& path,
                                              const std::optional<NumericComparison>& comparison) {
  const auto file = std::make_shared<const InputFile>(path, "JSON");
  if (start_of_json(*file) < file->size() && !looks_like_ndjson(*file, FinalLineFeed::ignored)) return std::nullopt;
  return [file, comparison](CallContext& context) {
    const LineMorsels morsels(*file);
    std::atomic<uint64_t> count = 0;
    parallel_for(context, morsels.size(), [&](size_t i) { count += count_json_chunk_lines(morsels[i], comparison); });
    return count.load();
  };
}

uint64_t start_of_json(const InputFile& file) {
  uint64_t offset = file.byte_order_mark();
  for (std::string text; !(text = file.read(offset, 4096)).empty(); offset += text.size())
    if (const size_t first = text.find_first_not_of(" \t\n\f\r"); first != text.npos) return offset + first;
  return offset;
}

Error json_parse_error(std::string_view problem, const InputFile& file, uint64_t offset) {
  const auto [line, column] = line_and_column(file, offset);
  return Error{ErrorKind::invalid_data, problem, " at line ", line, " column ", column};
}

}  // namespace quorvane
