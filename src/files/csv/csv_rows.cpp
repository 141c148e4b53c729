#include "files/csv/csv_rows.h"

#include <algorithm>
#include <bit>

#include "base/error.h"
#include "files/input/text_values.h"

namespace quorvane {
namespace {

constexpr size_t kLongestQuote = 64 << 20;
constexpr size_t kLongestWindow = 1 << 30;  // Positions have 32 bits.
/// Read beyond a range, so that its last row is usually there at once.
constexpr size_t kLookahead = 16 << 10;

/// Counts the fields of a literal row as the policies skip and warn do: delimiters between quotes don't count.
uint32_t count_csv_fields(std::string_view line, char delimiter) {
  uint32_t fields = 1;
  bool in_quotes = false;
  for (char byte : line) {
    in_quotes ^= byte == '"';
    fields += byte == delimiter && !in_quotes;
  }
  return fields;
}

// Guessing where a row starts

struct StartGuess {
  size_t position = SIZE_MAX;
  int score = INT32_MIN;
};

constexpr int kConvincingScore = 4;

/// Finds the first row under an assumption about the start of the text, and scores the widths of the rows after it.
StartGuess guess_assuming(bool in_quotes, std::string_view text, const CsvDialect& dialect) {
  StartGuess guess;
  uint32_t fields = 1;
  for (size_t i = 0; i < text.size(); ++i) {
    in_quotes ^= text[i] == '"';
    if (in_quotes) continue;
    fields += text[i] == dialect.delimiter;
    if (text[i] != '\n') continue;
    if (guess.position == SIZE_MAX)
      guess = {i + 1, 0};
    else if (std::abs(guess.score += fields == dialect.width ? 1 : -2) >= kConvincingScore)
      break;
    fields = 1;
  }
  return guess;
}

/// The text of a range. Its rows start in [first, stop).
struct RangeText {
  TextWindow window;
  size_t first;
  size_t stop;
};

RangeText read_range(const InputFile& file, CsvRange range, const CsvDialect& dialect) {
  // A row starts at `begin` if the byte before it ends one.
  const uint64_t from = range.begin - !range.begins_row;
  const size_t stop = std::max(range.end, from) - from;
  RangeText text{TextWindow(file, from, stop + kLookahead), 0, stop};
  if (range.begins_row) return text;

  const std::string_view head = text.window.text(0, std::min(text.window.size(), 4 * kLookahead));
  StartGuess best = guess_assuming(false, head, dialect);
  if (best.score < kConvincingScore)
    if (const StartGuess other = guess_assuming(true, head, dialect); other.score > best.score) best = other;
  text.first = std::min(best.position, stop);
  return text;
}

// Regular text, 64 bytes at a time

QUORVANE_ALWAYS_INLINE uint64_t match_64_bytes(const char* text, char byte) {
  return match_16_bytes(text, byte) | match_16_bytes(text + 16, byte) << 16 | match_16_bytes(text + 32, byte) << 32 |
         match_16_bytes(text + 48, byte) << 48;
}

/// Follows the quotes from block to block, and notices any that isn't at the edge of a field or doubled.
class QuoteTracker {
 public:
  /// Returns the bytes of the block that lie within quotes.
  QUORVANE_ALWAYS_INLINE uint64_t enter(const char* block, uint64_t delimiters, uint64_t line_feeds) {
    const uint64_t quotes = match_64_bytes(block, '"');
    if (!(quotes | inside_ | after_closing_ | after_return_)) {
      may_open_ = (delimiters | line_feeds) >> 63;
      return 0;
    }
    uint64_t inside = quotes;
    for (int shift = 1; shift < 64; shift *= 2) inside ^= inside << shift;
    inside ^= inside_;
    const uint64_t closing = quotes & ~inside, separators = (delimiters | line_feeds) & ~inside;
    const uint64_t after_closing = closing << 1 | after_closing_;
    const uint64_t returns = after_closing & match_64_bytes(block, '\r');
    stray = (quotes & inside & ~((separators | closing) << 1 | may_open_)) |
            (after_closing & ~(separators | quotes | returns)) | ((returns << 1 | after_return_) & ~line_feeds);
    inside_ = -(inside >> 63);
    may_open_ = (separators | closing) >> 63;
    after_closing_ = closing >> 63;
    after_return_ = returns >> 63;
    return inside;
  }

  uint64_t stray = 0;  // The bytes at which the quoting is irregular.

 private:
  // What the last byte of a block means for the next block.
  uint64_t inside_ = 0;
  uint64_t may_open_ = 1;
  uint64_t after_closing_ = 0;
  uint64_t after_return_ = 0;
};

/// What a pass over regular text has found. `end` is 0 if the text is irregular, or its last row leaves the window.
struct RegularRows {
  size_t end = 0;
  uint32_t rows = 0;
  uint32_t lines = 0;
};

/// Calls visit(position, delimiters, row_ends) for each block, up to the end of the last row that starts before `stop`.
template <class Visit>
QUORVANE_ALWAYS_INLINE RegularRows for_each_block(const RangeText& text, char delimiter, Visit visit) {
  const char* bytes = text.window.data();
  const size_t size = text.window.size(), last = text.stop - 1;
  QuoteTracker quotes;
  RegularRows found;
  for (size_t at = text.first; at < size; at += 64) {
    uint64_t delimiters = match_64_bytes(bytes + at, delimiter), line_feeds = match_64_bytes(bytes + at, '\n');
    uint64_t outside = ~quotes.enter(bytes + at, delimiters, line_feeds);
    if (at + 64 > last) {
      if (const uint64_t ends = line_feeds & outside & UINT64_MAX << (last > at ? last - at : 0)) {
        const uint64_t up_to_end = ends ^ (ends - 1);
        outside &= up_to_end;
        line_feeds &= up_to_end;
        quotes.stray &= up_to_end;
        found.end = at + std::countr_zero(ends) + 1;
      }
    }
    if (quotes.stray) return {};
    found.lines += std::popcount(line_feeds);
    found.rows += std::popcount(line_feeds & outside);
    visit(at, delimiters & outside, line_feeds & outside);
    if (found.end) break;
  }
  return found;
}

/// Lists the position after each separator. It may write 8 entries too many, which saves most branches.
QUORVANE_HOT_LOOP RegularRows list_separators(const RangeText& text, char delimiter, uint32_t*& out) {
  constexpr uint64_t kLastBit = uint64_t{1} << 63;  // Spares the compiler a branch for a word without bits.
  uint32_t* next = out;
  auto list = [&](size_t at, uint64_t delimiters, uint64_t row_ends) __attribute__((always_inline)) {
    uint64_t separators = delimiters | row_ends;
    uint32_t* const end = next + std::popcount(separators);
    do {
#pragma GCC unroll 8
      for (int i = 0; i < 8; ++i, separators &= separators - 1)
        next[i] = at + 1 + std::countr_zero(separators | kLastBit);
      next += 8;
    } while (next < end);
    next = end;
  };
  const RegularRows found = for_each_block(text, delimiter, list);
  out = next;
  return found;
}

QUORVANE_HOT_LOOP RegularRows count_rows_of_width(const RangeText& text, char delimiter, uint32_t width) {
  uint32_t fields = 1, differences = 0;
  auto check = [&](size_t, uint64_t delimiters, uint64_t row_ends) __attribute__((always_inline)) {
    for (; row_ends; row_ends &= row_ends - 1, fields = 1) {
      const uint64_t in_row = row_ends ^ (row_ends - 1);
      differences |= (fields + std::popcount(delimiters & in_row)) ^ width;
      delimiters &= ~in_row;
    }
    fields += std::popcount(delimiters);
  };
  const RegularRows found = for_each_block(text, delimiter, check);
  return differences ? RegularRows{} : found;
}

/// With a single field, the bitmaps can't tell an empty line from a row.
bool may_be_regular(const RangeText& text, const CsvDialect& dialect) {
  const bool is_plain_delimiter = std::string_view("\"\r\n\0", 4).find(dialect.delimiter) == std::string_view::npos;
  return text.first < text.stop && dialect.width > 1 && !dialect.filter && is_plain_delimiter;
}

RegularRows index_regular_rows(const RangeText& text, const CsvDialect& dialect, PoolVector<uint32_t>& starts) {
  starts.resize(text.window.size() + 64);
  starts[0] = text.first;
  uint32_t* end = &starts[1];
  const RegularRows found = list_separators(text, dialect.delimiter, end);
  if (uint64_t(end - &starts[1]) != uint64_t{found.rows} * dialect.width) return {};
  bool is_regular = true;
  for (size_t row = 1; row <= found.rows; ++row) is_regular &= text.window[starts[row * dialect.width] - 1] == '\n';
  return is_regular ? found : RegularRows{};
}

// Any other text, row by row

bool passes_filter(const CsvRowReader& row, const CsvDialect& dialect) {
  if (!dialect.filter) return true;
  if (dialect.filter_column >= row.size()) return false;
  const auto number = parse_number<double>(row[dialect.filter_column].text);
  return number && dialect.filter->holds_with_tolerance(*number);
}

CsvExtent extent_of(const RangeText& text, size_t end, uint32_t lines) {
  // The line feed that a window adds to the last line is not part of the file.
  const uint64_t offset = text.window.offset(), size = text.window.file().size();
  return {std::min(offset + text.first, size), std::min(offset + end, size), lines};
}

CsvRows index_row_by_row(RangeText text, const CsvDialect& dialect) {
  PoolVector<uint32_t> starts;
  std::vector<bool> is_literal;
  std::vector<CsvBadRow> bad_rows;
  const bool drops_bad_rows = dialect.policy != BadLinePolicy::error;
  CsvRowReader row(text.window, text.first, dialect);
  while (row.next(text.stop)) {
    uint32_t fields = row.size();
    if (row.is_literal() && drops_bad_rows)
      fields = count_csv_fields(text.window.text(row.starts()[0], row.end() - 1), dialect.delimiter);
    const bool passes = passes_filter(row, dialect);
    if (fields != dialect.width) {
      if (passes || drops_bad_rows) bad_rows.push_back({row.line(), fields});
    } else if (passes) {
      starts.insert(starts.end(), row.starts().begin(), row.starts().begin() + dialect.width + 1);
      is_literal.push_back(row.is_literal());
    }
  }
  const CsvExtent extent = extent_of(text, row.end(), row.lines());
  return {.window = std::move(text.window),
          .extent = extent,
          .count = static_cast<uint32_t>(is_literal.size()),
          .bad_rows = std::move(bad_rows),
          .width = dialect.width,
          .starts = std::move(starts),
          .stride = dialect.width + 1,
          .is_literal = std::move(is_literal)};
}

}  // namespace

char* CsvField::unescape(char* out) const {
  std::string_view rest = text;
  for (size_t quote; is_quoted && (quote = rest.find('"')) != rest.npos; rest.remove_prefix(quote + 2))
    out += rest.copy(out, quote + 1);
  return out + rest.copy(out, rest.size());
}

std::string CsvField::unescaped() const {
  std::string value(text.size(), '\0');
  value.resize(unescape(value.data()) - value.data());
  return value;
}

bool CsvRowReader::next(size_t stop) {
  for (; end_ < stop && window_.reach(end_); ++lines_) {
    const size_t after_return = end_ + (window_[end_] == '\r');
    if (!window_.reach(after_return) || window_[after_return] != '\n') {
      next_even_if_empty();
      return true;
    }
    end_ = after_return + 1;
  }
  return false;
}

void CsvRowReader::next_even_if_empty() {
  is_literal_ = !split(dialect_.delimiter != '"');
  if (is_literal_) split(false);
  line_ = lines_;
  lines_ += std::count(window_.data() + end_, window_.data() + starts_.back(), '\n');
  end_ = starts_.back();
}

CsvField CsvRowReader::operator[](size_t field) const {
  const char* text = window_.data();
  return CsvField::between(text + starts_[field], text + starts_[field + 1] - 1, field + 1 == size(), is_literal_);
}

/// Lists the fields of the row at `end_`, or returns false if the row is literal.
bool CsvRowReader::split(bool honours_quotes) {
  auto end_of_line = [&](size_t from) {
    const size_t line_feed = window_.find('\n', from, kLongestWindow);
    if (line_feed == kLongestWindow)
      throw Error{ErrorKind::invalid_data, "File '", window_.file().path(), "' has a CSV row of 1 GiB or more"};
    return line_feed;
  };
  starts_.assign(1, end_);
  size_t line_end = end_of_line(end_);
  bool must_have_width = false;
  for (size_t at = end_; at <= line_end; starts_.push_back(++at)) {
    if (must_have_width && size() >= dialect_.width) return false;
    if (window_[at] != '"' || !honours_quotes) {
      at = window_.find(dialect_.delimiter, at, line_end);
      continue;
    }
    const std::optional<size_t> closing = closing_quote(at);
    if (!closing) return false;
    at = *closing + 1;
    if (at > line_end) {
      line_end = end_of_line(at);
      must_have_width = dialect_.width > 0;
    }
    if (at + 1 == line_end && window_[at] == '\r' && dialect_.delimiter != '\r') ++at;
    if (at != line_end && window_[at] != dialect_.delimiter) return false;
  }
  return !must_have_width || size() == dialect_.width;
}

std::optional<size_t> CsvRowReader::closing_quote(size_t opening) {
  const size_t limit = opening + kLongestQuote;
  for (size_t at = opening + 1; (at = window_.find('"', at, limit)) < limit; at += 2)
    if (window_.reach(at + 1) && window_[at + 1] != '"') return at;
  return std::nullopt;
}

uint64_t CsvRows::line_of(uint32_t row) const {
  return std::count(window.data() + (extent.begin - window.offset()), window.data() + starts[size_t{row} * stride],
                    '\n');
}

CsvRows index_csv_rows(const InputFile& file, CsvRange range, const CsvDialect& dialect) {
  RangeText text = read_range(file, range, dialect);
  PoolVector<uint32_t> starts;
  const RegularRows found = may_be_regular(text, dialect) ? index_regular_rows(text, dialect, starts) : RegularRows{};
  if (!found.end) return index_row_by_row(std::move(text), dialect);
  const CsvExtent extent = extent_of(text, found.end, found.lines);
  return {.window = std::move(text.window),
          .extent = extent,
          .count = found.rows,
          .width = dialect.width,
          .starts = std::move(starts),
          .stride = dialect.width};
}

CsvCount count_csv_chunk_rows(const InputFile& file, CsvRange range, const CsvDialect& dialect) {
  RangeText text = read_range(file, range, dialect);
  if (may_be_regular(text, dialect))
    if (const RegularRows found = count_rows_of_width(text, dialect.delimiter, dialect.width); found.end)
      return {extent_of(text, found.end, found.lines), found.rows};
  const CsvRows rows = index_row_by_row(std::move(text), dialect);
  return {rows.extent, rows.count, rows.bad_rows.empty() ? std::nullopt : std::optional(rows.bad_rows.front())};
}

}  // namespace quorvane
