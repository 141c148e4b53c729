// Cardinality estimation by sampling the data itself, for the choices that are made while a query runs. The samples are
// evenly spaced, so the same data always gives the same estimate.
#pragma once

#include "query/operators/stream.h"
#include "storage/scan/scan.h"

namespace quorvane {

uint64_t row_count(std::span<const Selection>);

/// Estimates how many rows pass the scan, from a few thousand of them. The estimate is never 0 unless it is exact.
double estimate_rows(const Scan&);

/// Estimates how many distinct values the column has.
double estimate_distinct(const ArrayPtr&, CallContext&);

/// Tells from a sample whether there seem to be at least half as many distinct rows as rows.
bool is_mostly_distinct(const BatchPtr&, CallContext&);

/// Returns a bound on the distinct values of an integer column, from its zone maps.
double span_of_column(const Snapshot&, int column);

struct StreamSize {
  double rows;
  bool is_exact;
};

/// Runs the start of a stream, in rounds, until it ends or has given more than `enough` rows, and extrapolates. The
/// stream is replaced by one that replays what was read, so no work is lost. A morsel that is too large to hold
/// makes the estimate infinite.
StreamSize read_ahead(Stream&, uint64_t enough, CallContext&);

}  // namespace quorvane
