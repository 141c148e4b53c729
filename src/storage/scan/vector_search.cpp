#include "storage/scan/vector_search.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/assert.h"
#include "base/error.h"
#include "base/parallel.h"
#include "compute/vector_topk.h"
#include "storage/scan/sketch_cache.h"

namespace quorvane {
namespace {

/// Fewer candidates in a segment are scored sooner than a filter is prepared.
constexpr size_t kFewestSketchedRows = 256;

/// Segments are opened in rounds of about this many bytes of vectors, since compressed ones take that much memory.
/// Those in the sketch cache take none, and do not count.
constexpr uint64_t kBytesPerRound = uint64_t{256} << 20;

/// A block together with the memory that it borrows.
class OpenBlock {
 public:
  /// Opens the vectors of a chunk, with all that are not NULL as candidates.
  OpenBlock(ChunkPtr chunk, uint32_t dimension)
      : chunk_(std::move(chunk)), candidates_(words_for_bits(chunk_->rows())) {
    QV_ASSERT(chunk_->encoding() != ChunkForm::dictionary);
    const ChunkLayout& layout = chunk_->layout();
    const VectorCodec codec = traits(chunk_->type()).codec;
    block = {.codec = codec,
             .dimension = dimension,
             .count = chunk_->rows(),
             .width = vector_row_byte_width(codec, dimension),
             .data = layout.values,
             .candidates = candidates_.data()};
    if (chunk_->encoding() == ChunkForm::absent) return;

    if (!is_vector(chunk_->type())) {
      block.data = layout.entries;
      block.offsets = layout.offsets.data();
      block.large_offsets = chunk_->has_large_offsets();
    } else if (layout.dimension != dimension) {
      throw Error{ErrorKind::invalid_data, "A row group holds vectors of ", layout.dimension,
                  " numbers in a column of dimension ", dimension};
    }
    set_all_bits(candidates_.data(), block.count);
    if (!chunk_->has_nulls()) return;
    std::vector<uint64_t> nulls(candidates_.size());
    chunk_->read_nulls({0, chunk_->rows()}, nulls.data());
    remove(nulls.data());
  }

  OpenBlock(OpenBlock&&) = default;

  const Chunk& chunk() const { return *chunk_; }
  void remove_row(uint32_t row) { clear_bit(candidates_.data(), row); }

  void remove(const uint64_t* rows) {
    for (size_t i = 0; i < candidates_.size(); ++i) candidates_[i] &= ~rows[i];
  }

  void keep(const uint64_t* rows) {
    for (size_t i = 0; i < candidates_.size(); ++i) candidates_[i] &= rows[i];
  }

  std::optional<uint32_t> first_candidate() const {
    auto word = std::ranges::find_if(candidates_, [](uint64_t bits) { return bits != 0; });
    if (word == candidates_.end()) return std::nullopt;
    return (word - candidates_.begin()) * 64 + std::countr_zero(*word);
  }

  VectorBlock block;

 private:
  ChunkPtr chunk_;
  std::vector<uint64_t> candidates_;
};

[[noreturn]] void refuse_dimension(size_t of_query, size_t of_column) {
  throw Error{ErrorKind::invalid_input, "topk_distance: query dimension ", of_query,
              " does not match column dimension ", of_column};
}

/// Checks the length of the earliest candidate in blocks of a Binary column, and tells whether there is one.
bool check_first_value(std::span<const OpenBlock> blocks) {
  std::optional<std::pair<uint64_t, size_t>> first;  // Its position and its length.
  for (const OpenBlock& open : blocks) {
    const std::optional<uint32_t> row = open.first_candidate();
    if (row && (!first || open.block.position(*row) < first->first))
      first = {open.block.position(*row), open.chunk().text(*row).size()};
  }
  if (first && first->second != blocks[0].block.width) refuse_dimension(blocks[0].block.dimension, first->second / 4);
  return first.has_value();
}

/// A segment with the rows of it that are searched.
struct SearchedSegment {
  const SegmentView* view;
  std::span<const Selection> passed;  // Empty for all live rows.

  std::vector<uint64_t> rows() const {
    std::vector<uint64_t> bits(words_for_bits(view->segment->rows()));
    if (passed.empty()) set_all_bits(bits.data(), view->segment->rows());
    for (const Selection& selection : passed) {
      const RowSelection rows = selection.rows();
      for (int64_t i = 0; i < rows.count; ++i) set_bit(bits.data(), rows[i]);
    }
    if (const uint64_t* deleted = view->deleted())
      for (size_t i = 0; i < bits.size(); ++i) bits[i] &= ~deleted[i];
    return bits;
  }
};

std::vector<SearchedSegment> searched_segments(const Snapshot& snapshot, const std::vector<Selection>* passed) {
  std::vector<SearchedSegment> segments;
  if (!passed) {
    for (const SegmentView& view : snapshot.segments)
      if (view.live_rows > 0) segments.push_back({&view});
    return segments;
  }
  for (auto first = passed->begin(), end = first; first != passed->end(); first = end) {
    end = std::find_if(first, passed->end(), [&](const Selection& next) { return next.view != first->view; });
    segments.push_back({first->view, {first, end}});
  }
  return segments;
}

class SnapshotSearch {
 public:
  SnapshotSearch(const Snapshot& snapshot, int column, std::span<const PreparedQuery> queries, uint64_t k,
                 Scoring scoring, CallContext& context)
      : number_(column),
        column_(snapshot.schema->columns[column]),
        queries_(queries.size()),
        dimension_(queries.front().values.size()),
        topk_(queries, k, scoring),
        context_(context) {}

  std::vector<TopkHits> run(std::span<const SearchedSegment> segments) && {
    if (!has_vectors_of_dimension(segments)) segments = {};
    const uint64_t width = vector_row_byte_width(traits(column_.type).codec, dimension_);
    while (!segments.empty()) {
      size_t count = 0;
      for (uint64_t bytes = 0; count < segments.size() && bytes < kBytesPerRound; ++count) {
        const Segment& segment = *segments[count].view->segment;
        if (!SketchCache::of(segment, number_).find()) bytes += segment.rows() * width;
      }
      scan(segments.first(count));
      segments = segments.subspan(count);
    }
    return std::move(topk_).finish();
  }

 private:
  /// Returns false if there are no vectors, and throws if they have another dimension than the queries.
  bool has_vectors_of_dimension(std::span<const SearchedSegment> segments) const {
    if (!is_vector(column_.type)) {
      return std::ranges::any_of(segments, [&](const SearchedSegment& segment) {
        return check_first_value(open(segment, /*may_sketch=*/false));
      });
    }
    if (segments.empty() || column_.dimension == 0) return false;
    if (column_.dimension != dimension_) refuse_dimension(dimension_, column_.dimension);
    return true;
  }

  void scan(std::span<const SearchedSegment> segments) {
    const auto opened =
        map_ordered(context_, segments.size(), [&](size_t i) { return open(segments[i], /*may_sketch=*/true); });
    std::vector<VectorBlock> blocks;
    for (const std::vector<OpenBlock>& of_segment : opened)
      for (const OpenBlock& open : of_segment)
        if (open.first_candidate()) blocks.push_back(open.block);
    topk_.scan(blocks, context_);
  }

  /// Returns the stored vectors of a segment and, if some are patched, their new values as a second block.
  std::vector<OpenBlock> open(const SearchedSegment& searched, bool may_sketch) const {
    const SegmentView& view = *searched.view;
    const std::vector<uint64_t> rows = searched.rows();
    const bool wants_sketch = may_sketch && count_bits(rows.data(), view.segment->rows()) >= kFewestSketchedRows;
    std::vector<OpenBlock> blocks;
    blocks.push_back(open_stored(*view.segment, wants_sketch));
    blocks[0].keep(rows.data());
    if (const ColumnPatch* patch = view.column_patch(number_)) {
      blocks.emplace_back(std::make_shared<Chunk>(patch->codes ? patch->codes : patch->values, column_), dimension_);
      blocks[1].block.row_numbers = patch->rows.data();
      for (uint32_t cell = 0; cell < patch->rows.size(); ++cell) {
        blocks[0].remove_row(patch->rows[cell]);
        if (!get_bit(rows.data(), patch->rows[cell])) blocks[1].remove_row(cell);
      }
    }
    for (OpenBlock& open : blocks) open.block.first_position = number_of(view.first_position);
    return blocks;
  }

  OpenBlock open_stored(const Segment& segment, bool wants_sketch) const {
    SketchCache& cache = SketchCache::of(segment, number_);
    const SketchCache::Entry* cached = cache.find();
    OpenBlock stored(cached && cached->decompressed ? cached->decompressed : segment.chunk(number_), dimension_);
    if (!wants_sketch || !stored.first_candidate()) return stored;
    if (!cached && (topk_.uses_sketches(stored.block.codec) || stored.chunk().is_decompressed()))
      cached = cache.record_miss(queries_, stored.block, stored.chunk(), column_, context_);
    // The values of a Binary column may have several dimensions, and only one of them is sketched.
    if (cached && cached->sketch.dimension == dimension_) stored.block.sketch = &cached->sketch;
    return stored;
  }

  int number_;
  const Column& column_;
  size_t queries_;
  size_t dimension_;
  VectorTopk topk_;
  CallContext& context_;
};

}  // namespace

int find_vector_column(const TableSchema& schema, std::string_view name) {
  const std::optional<size_t> column = schema.column_index_by_name(name);
  if (!column && name != kIdColumnName) throw Error{ErrorKind::invalid_input, "column '", name, "' not found"};
  const ColumnType type = column ? schema.columns[*column].type : ColumnType::int64;
  if (!is_vector(type) && type != ColumnType::binary)
    throw Error{ErrorKind::invalid_input, "column '", name, "' is not a vector column"};
  return *column;
}

std::vector<TopkHits> batch_topk_vectors(const Snapshot& snapshot, int column, const std::vector<Selection>* passed,
                                         std::span<const PreparedQuery> queries, uint64_t k, Scoring scoring,
                                         CallContext& context) {
  return SnapshotSearch(snapshot, column, queries, k, scoring, context).run(searched_segments(snapshot, passed));
}

TopkHits topk_arrow_column(const ArrayPtr& vectors, const PreparedQuery& query, uint64_t k, CallContext& context) {
  const bool has_lists = vectors->type_id() == arrow::Type::FIXED_SIZE_LIST;
  if (has_lists) {
    const auto& type = static_cast<const arrow::FixedSizeListType&>(*vectors->type());
    if (type.list_size() != std::ssize(query.values)) refuse_dimension(query.values.size(), type.list_size());
    if (type.value_type()->id() != arrow::Type::FLOAT)
      throw Error{ErrorKind::invalid_input, "FixedSizeList child must be Float32Array"};
  }
  const OpenBlock open(std::make_shared<Chunk>(vectors), query.values.size());
  if (!has_lists) check_first_value({&open, 1});
  VectorTopk topk({&query, 1}, k, Scoring::decoded);
  topk.scan({&open.block, 1}, context);
  return std::move(std::move(topk).finish().front());
}

RowPlace place_of(const Snapshot& snapshot, const TopkHit& hit) {
  const auto view =
      std::ranges::upper_bound(snapshot.segments, RowPosition{hit.position}, {}, &SegmentView::first_position) - 1;
  return {uint32_t(view - snapshot.segments.begin()), uint32_t(hit.position - number_of(view->first_position))};
}

}  // namespace quorvane
