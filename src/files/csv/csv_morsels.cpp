#include "files/csv/csv_morsels.h"

#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"

namespace quorvane {

CsvMorsels::CsvMorsels(const InputFile& file, uint64_t data_begin, const CsvDialect& dialect)
    : file_(file),
      dialect_(dialect),
      data_begin_(std::min(data_begin, file.size())),
      morsel_bytes_(text_morsel_bytes()),
      states_(divide_up(file.size() - data_begin_, morsel_bytes_)),
      starts_{{data_begin_, 0}} {}

CsvRange CsvMorsels::range_of(size_t morsel) const {
  const uint64_t begin = data_begin_ + morsel * morsel_bytes_;
  return {.begin = begin, .end = std::min(begin + morsel_bytes_, file_.size()), .begins_row = morsel == 0};
}

CsvMorsels::Morsel CsvMorsels::index(size_t morsel, CallContext& context) {
  std::optional<Start> start = begin(morsel);
  if (!start) {
    CsvRows guessed = index_csv_rows(file_, range_of(morsel), dialect_);
    publish(morsel, guessed.extent);
    start = await_start(morsel, context);
    if (start->offset == guessed.extent.begin) return {std::move(guessed), start->lines_before};
  }
  CsvRows rows = index_csv_rows(file_, range_from(morsel, start->offset), dialect_);
  publish(morsel, rows.extent);
  return {std::move(rows), start->lines_before};
}

/// Returns the start of the morsel if it is known already.
std::optional<CsvMorsels::Start> CsvMorsels::begin(size_t morsel) {
  const std::lock_guard lock(mutex_);
  states_[morsel].is_started = true;
  return morsel < starts_.size() ? std::optional(starts_[morsel]) : std::nullopt;
}

void CsvMorsels::publish(size_t morsel, const CsvExtent& extent) {
  const std::lock_guard lock(mutex_);
  states_[morsel].extent = extent;
  while (starts_.size() <= states_.size()) {
    const std::optional<CsvExtent>& next = states_[starts_.size() - 1].extent;
    if (!next || next->begin != starts_.back().offset) break;
    starts_.push_back({next->end, starts_.back().lines_before + next->lines});
  }
  has_advanced_.notify_all();
}

/// Usually another worker is about to publish the missing extent. If nobody reads that morsel, or its worker has failed
/// or lost its core, this one finds the extent itself. So it never depends on another thread.
CsvMorsels::Start CsvMorsels::await_start(size_t morsel, CallContext& context) {
  constexpr std::chrono::milliseconds kPatience{2};
  for (;;) {
    std::unique_lock lock(mutex_);
    if (morsel < starts_.size()) return starts_[morsel];
    const size_t missing = starts_.size() - 1;
    if (states_[missing].is_started &&
        has_advanced_.wait_for(lock, kPatience, [&] { return starts_.size() > missing + 1; }))
      continue;
    const CsvRange range = range_from(missing, starts_[missing].offset);
    lock.unlock();
    context.check_cancelled();
    publish(missing, count_csv_chunk_rows(file_, range, dialect_).extent);
  }
}

/// No rows are handed out here, so the guesses are verified at the end and nobody waits.
uint64_t CsvMorsels::count_rows(CallContext& context) const {
  auto count_guessing = [&](size_t morsel) { return count_csv_chunk_rows(file_, range_of(morsel), dialect_); };
  Start start{data_begin_, 0};
  uint64_t rows = 0;
  for (size_t morsel = 0; CsvCount & count : map_ordered(context, size(), count_guessing)) {
    if (count.extent.begin != start.offset) {
      context.check_cancelled();
      count = count_csv_chunk_rows(file_, range_from(morsel, start.offset), dialect_);
    }
    if (count.first_bad_row && dialect_.policy == BadLinePolicy::error)
      refuse_bad_row(*count.first_bad_row, start.lines_before, dialect_);
    rows += count.rows;
    start = {count.extent.end, start.lines_before + count.extent.lines};
    ++morsel;
  }
  return rows;
}

void refuse_bad_row(const CsvBadRow& row, uint64_t lines_before, const CsvDialect& dialect) {
  throw Error{ErrorKind::invalid_data, concat("CSV row ", lines_before + row.line + 1, " has ", row.fields,
                                              " fields; expected ", dialect.width)};
}

}  // namespace quorvane
