// Cuts a CSV file into morsels that workers index in parallel, by speculation.
//
// A morsel holds the rows that start in a fixed range of bytes. Whether a line feed there ends a row depends on all
// quotes before it, so a worker guesses where the first row starts, indexes from there, and publishes where the last
// one ends. It hands out rows only once its start is known to be the end of the morsel before, and indexes again if it
// isn't. So the rows are those of one serial pass.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

#include "files/csv/csv_rows.h"

namespace quorvane {

/// It is thread-safe. The file and the dialect must outlive it.
class CsvMorsels {
 public:
  struct Morsel {
    CsvRows rows;
    uint64_t lines_before;  // Counts from the first line of data.
  };

  CsvMorsels(const InputFile&, uint64_t data_begin, const CsvDialect&);

  size_t size() const { return states_.size(); }

  Morsel index(size_t morsel, CallContext&);

  /// Counts the rows of all morsels. Under the policy `error`, it throws at the first bad row.
  uint64_t count_rows(CallContext&) const;

 private:
  struct State {
    bool is_started = false;
    std::optional<CsvExtent> extent = {};  // It may rest on a wrong guess.
  };

  struct Start {
    uint64_t offset;
    uint64_t lines_before;
  };

  CsvRange range_of(size_t morsel) const;
  CsvRange range_from(size_t morsel, uint64_t start) const { return {start, range_of(morsel).end}; }
  std::optional<Start> begin(size_t morsel);
  void publish(size_t morsel, const CsvExtent&);
  Start await_start(size_t morsel, CallContext&);

  const InputFile& file_;
  const CsvDialect& dialect_;
  const uint64_t data_begin_;
  const uint64_t morsel_bytes_;

  std::mutex mutex_;  // Guards the members below.
  std::condition_variable has_advanced_;
  std::vector<State> states_;
  std::vector<Start> starts_;  // The verified starts of the first morsels.
};

[[noreturn]] void refuse_bad_row(const CsvBadRow&, uint64_t lines_before, const CsvDialect&);

}  // namespace quorvane
