#include "storage/scan/text_lengths.h"

#include <arrow/type.h>

#include <numeric>

#include "base/numbers.h"
#include "base/parallel.h"
#include "base/strings.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "storage/scan/mark_values.h"

namespace quorvane {
namespace {

constexpr int64_t kMostBytesPerCharacter = 4;

bool may_be_within(int64_t fewest_bytes, int64_t most_bytes, LengthRange range) {
  return most_bytes >= range.shortest &&
         std::cmp_less_equal(divide_up(fewest_bytes, kMostBytesPerCharacter), range.longest);
}

/// Measures the rows of one chunk. It counts the characters of a dictionary's entry only once.
class TextMeasurer {
 public:
  explicit TextMeasurer(const Chunk& chunk) : chunk_(chunk) {}

  /// A text whose bytes show that it is outside the range keeps its length in bytes, which is outside too.
  void measure(const RowSelection& rows, LengthRange range, int64_t* lengths) {
    chunk_.read_lengths(rows, lengths);
    if (chunk_.is_ascii()) return;
    for (int64_t i = 0; i < rows.count; ++i)
      if (may_be_within(lengths[i], lengths[i], range)) lengths[i] = count_characters(rows[i]);
  }

 private:
  int64_t count_characters(int64_t row) {
    if (chunk_.encoding() != ChunkForm::dictionary) return character_count(chunk_.text(row));
    entry_lengths_.resize(chunk_.code_count(), -1);
    int64_t& length = entry_lengths_[chunk_.code(row)];
    if (length < 0) length = character_count(chunk_.text(row));
    return length;
  }

  const Chunk& chunk_;
  std::vector<int64_t> entry_lengths_;  // -1 until the entry is measured.
};

bool is_ruled_out(SegmentReader& reader, int column, LengthRange range) {
  const ZoneMap* zone = reader.view().is_patched(column) ? nullptr : reader.view().segment->zone(column);
  if (!zone) return false;
  const bool is_too_long = zone->min > range.longest && reader.chunk(column)->is_ascii();
  return (is_too_long || !may_be_within(zone->min, zone->max, range)) &&
         !(range.null_passes && reader.chunk(column)->has_nulls());
}

}  // namespace

Selection rows_of_length(SegmentReader& reader, const Selection& morsel, int column, LengthRange range) {
  Selection found{morsel.view, morsel.first};
  if (is_ruled_out(reader, column, range)) return found;
  const auto [chunk, rows] = reader.encoded_values(column, morsel.rows());
  TextMeasurer measurer(*chunk);
  for (int64_t done = 0; done < rows.count; done += kFilterBlockRows) {
    const RowSelection block = rows.slice(done, std::min(kFilterBlockRows, rows.count - done));
    BlockValues<int64_t> lengths;
    BlockBits passing{}, nulls{};
    measurer.measure(block, range, lengths.data());
    if (range.shortest <= range.longest)
      mark_within(lengths.data(), block.count, uint64_t(range.shortest), uint64_t(range.longest), passing.data());
    chunk->read_nulls(block, nulls.data());
    for (size_t i = 0; i < nulls.size(); ++i)
      passing[i] = range.null_passes ? passing[i] | nulls[i] : passing[i] & ~nulls[i];
    found.pick_marked(morsel.rows().slice(done, block.count), passing.data());
  }
  return found;
}

ArrayPtr gather_lengths(const Scan& scan, std::span<const Selection> selections, int column) {
  std::vector<ArrayPtr> parts(selections.size());
  parallel_for_rows(scan.context(), count_rows(selections), selections.size(), [&](size_t i) {
    SegmentReader reader = scan.reader(selections[i]);
    const ChunkRows texts = reader.encoded_values(column, selections[i].rows());
    const Chunk& chunk = *texts.chunk;
    const RowSelection& rows = texts.rows;
    FixedWriter<int64_t> lengths(arrow::int64(), rows.count);
    TextMeasurer(chunk).measure(rows, {}, lengths.data());
    Bitmap valid = chunk.has_nulls() ? Bitmap(rows.count, false) : Bitmap{};
    if (valid) write_bits(valid.words(), rows.count, [&](size_t row) { return !chunk.is_null(rows[row]); });
    parts[i] = lengths.finish(valid.buffer());
  });
  return concatenate(arrow::int64(), parts, scan.context());
}

}  // namespace quorvane
