// The loops that decode a chunk. Every reader of the system goes through them.
#include <algorithm>

#include "base/bits.h"
#include "base/numbers.h"
#include "base/platform.h"
#include "base/prefetch.h"
#include "data/array_writer.h"
#include "storage/format/encoding/bit_packing.h"
#include "storage/format/encoding/chunk.h"

namespace quorvane {
namespace {

/// Selected texts lie far apart. Prefetching many before copying any lets the cache misses overlap.
constexpr int64_t kTextsFetchedTogether = 128;

/// Calls visit(i, rows[i]), in one loop for a range and another for a selection vector; the first can be vectorised.
template <class Visit>
QUORVANE_ALWAYS_INLINE void for_each_row(RowSelection rows, Visit visit) {
  if (rows.selected) {
    for (int64_t i = 0; i < rows.count; ++i) visit(i, rows.first + rows.selected[i]);
  } else {
    for (int64_t i = 0; i < rows.count; ++i) visit(i, rows.first + i);
  }
}

/// Calls visit(i, the item of rows[i]), and keeps the loads from memory ahead of it.
template <class T, class Visit>
QUORVANE_ALWAYS_INLINE void for_each_item(const char* items, RowSelection rows, Visit visit) {
  const char* first = items + rows.first * sizeof(T);
  if (rows.selected) {
#pragma GCC unroll 4
    for (int64_t i = 0; i < rows.count; ++i) {
      prefetch_ahead(first + rows.selected[i] * sizeof(T));
      visit(i, load<T>(first + rows.selected[i] * sizeof(T)));
    }
    return;
  }
  constexpr int64_t kStretch = 4 * kCacheLineBytes / sizeof(T);
  int64_t i = 0;
  for (; i + kStretch <= rows.count; i += kStretch) {
    for (size_t line = 0; line < 4; ++line) prefetch_ahead(first + i * sizeof(T) + line * kCacheLineBytes);
    for (int64_t j = i; j < i + kStretch; ++j) visit(j, load<T>(first + j * sizeof(T)));
  }
  for (; i < rows.count; ++i) visit(i, load<T>(first + i * sizeof(T)));
}

/// Calls visit(i, the code of rows[i]).
template <class Visit>
QUORVANE_ALWAYS_INLINE void for_each_code(const ChunkLayout& chunk, RowSelection rows, Visit visit) {
  const char* codes = chunk.values.data();
  if (chunk.width == 1) return for_each_item<uint8_t>(codes, rows, visit);
  if (chunk.width == 2) return for_each_item<uint16_t>(codes, rows, visit);
  for_each_item<uint32_t>(codes, rows, visit);
}

void read_bits(const char* source, RowSelection rows, uint64_t* out) {
  if (!source || rows.count == 0) return void(std::fill_n(out, words_for_bits(rows.count), 0));
  if (!rows.selected && rows.first % 8 == 0) {
    out[(rows.count - 1) / 64] = 0;
    std::memcpy(out, source + rows.first / 8, divide_up(rows.count, 8));
    if (rows.count % 64) out[rows.count / 64] &= (uint64_t{1} << rows.count % 64) - 1;
    return;
  }
  for (int64_t done = 0; done < rows.count; done += 64) {
    uint64_t word = 0;
    for_each_row(rows.slice(done, std::min<int64_t>(64, rows.count - done)),
                 [&](int64_t i, uint64_t row) { word |= uint64_t(source[row / 8] >> row % 8 & 1) << i; });
    out[done / 64] = word;
  }
}

template <class T>
QUORVANE_ALWAYS_INLINE void read_plain(const char* values, RowSelection rows, T* out) {
  for_each_item<T>(values, rows, [=](int64_t i, T value) { out[i] = value; });
}

}  // namespace

void Chunk::read_nulls(RowSelection rows, uint64_t* bits) const {
  if (encoding() == ChunkForm::absent) return set_all_bits(bits, rows.count);
  read_bits(nulls_, rows, bits);
}

void Chunk::read_booleans(RowSelection rows, uint64_t* bits) const {
  read_bits(encoding() == ChunkForm::absent ? nullptr : layout_.values.data(), rows, bits);
}

QUORVANE_HOT_LOOP void Chunk::read(RowSelection rows, int64_t* out) const {
  const char* values = layout_.values.data();
  const uint64_t base = layout_.base;
  const auto width = static_cast<unsigned>(layout_.width);
  switch (encoding()) {
    case ChunkForm::plain:
      return read_plain(values, rows, out);
    case ChunkForm::sequence:
      return for_each_row(rows, [&](int64_t i, int64_t row) { out[i] = static_cast<int64_t>(base + row); });
    case ChunkForm::runs:
      return read_runs(rows, out);
    case ChunkForm::bit_packed:
      if (!rows.selected && rows.count > 1)
        return unpack_bits(values, width, rows.first, layout_.base, {out, out + rows.count});
      return for_each_row(rows, [=](int64_t i, int64_t row) {
        prefetch_ahead(values + row * width / 8);
        out[i] = static_cast<int64_t>(base + unpack_one(values, width, row));
      });
    case ChunkForm::absent:
    case ChunkForm::dictionary:
      std::fill_n(out, rows.count, 0);
  }
}

QUORVANE_HOT_LOOP void Chunk::read_runs(RowSelection rows, int64_t* out) const {
  constexpr int64_t kShortRun = 8;
  if (rows.count == 0) return;
  size_t run = std::ranges::upper_bound(run_ends_, rows[0]) - run_ends_.begin();
  for (int64_t done = 0; done < rows.count; ++run) {
    int64_t end = std::min(rows.count, run_ends_[run] - rows.first);
    if (rows.selected) {
      for (end = done; end < rows.count && rows[end] < run_ends_[run];) ++end;
    }
    const auto value = load<int64_t>(layout_.values.data() + run * kIntegerRunSize);
    // A fixed count has no branch to mispredict, and the next run overwrites what is too much.
    if (end - done <= kShortRun && done + kShortRun <= rows.count)
      std::fill_n(out + done, kShortRun, value);
    else
      std::fill(out + done, out + end, value);
    done = end;
  }
}

QUORVANE_HOT_LOOP void Chunk::read(RowSelection rows, double* out) const {
  if (encoding() == ChunkForm::absent) return void(std::fill_n(out, rows.count, 0.0));
  if (encoding() == ChunkForm::plain) return read_plain(layout_.values.data(), rows, out);
  const std::string_view entries = layout_.entries;
  for_each_code(layout_, rows, [&](int64_t i, size_t code) {
    out[i] = code * sizeof(double) < entries.size() ? load<double>(entries.data() + code * sizeof(double)) : 0.0;
  });
}

QUORVANE_HOT_LOOP void Chunk::read_differences(RowSelection rows, uint32_t* out) const {
  const char* packed = layout_.values.data();
  const auto width = static_cast<unsigned>(layout_.width);
  if (!rows.selected) return unpack_bits(packed, width, rows.first, {out, out + rows.count});
  for_each_row(rows, [&](int64_t i, int64_t row) { out[i] = static_cast<uint32_t>(unpack_one(packed, width, row)); });
}

QUORVANE_HOT_LOOP void Chunk::read_codes(RowSelection rows, uint32_t* out) const {
  for_each_code(layout_, rows, [&](int64_t i, uint32_t code) { out[i] = code; });
}

void Chunk::read_vectors(RowSelection rows, float* out) const {
  const size_t dimension = layout_.dimension;
  for_each_row(rows, [&](int64_t i, int64_t row) {
    std::span vector(out + i * dimension, dimension);
    if (is_null(row)) return void(std::ranges::fill(vector, 0.0f));
    decode_vector(traits(type_).codec, layout_.values.data() + row * layout_.width, vector);
  });
}

/// Calls visit(i, start, end) with the place of the text of rows[i] in the entries.
template <class Visit>
QUORVANE_ALWAYS_INLINE void Chunk::for_each_text(RowSelection rows, Visit visit) const {
  auto offset = [offsets = layout_.offsets.data(), large = large_offsets_](int64_t i) {
    return large ? load<uint64_t>(offsets + i * 8) : load<uint32_t>(offsets + i * 4);
  };
  if (encoding() == ChunkForm::plain) {
    for_each_row(rows, [&](int64_t i, int64_t row) { visit(i, offset(row), offset(row + 1)); });
  } else {
    for_each_code(layout_, rows, [&](int64_t i, uint32_t code) { visit(i, offset(code - (code != 0)), offset(code)); });
  }
}

QUORVANE_HOT_LOOP void Chunk::read_lengths(RowSelection rows, int64_t* out) const {
  if (encoding() == ChunkForm::absent) return void(std::fill_n(out, rows.count, 0));
  if (encoding() == ChunkForm::plain && !large_offsets_ && !rows.selected) {
    const char* ends = layout_.offsets.data() + (rows.first + 1) * sizeof(uint32_t);
    return for_each_item<uint32_t>(layout_.offsets.data(), rows, [=](int64_t i, uint32_t start) {
      out[i] = load<uint32_t>(ends + i * sizeof(uint32_t)) - start;
    });
  }
  for_each_text(rows, [&](int64_t i, uint64_t start, uint64_t end) { out[i] = end - start; });
}

uint64_t Chunk::text_size(RowSelection rows) const {
  if (encoding() == ChunkForm::absent) return 0;
  if (encoding() == ChunkForm::plain && !rows.selected) return offset(rows.first + rows.count) - offset(rows.first);
  uint64_t size = 0;
  for_each_text(rows, [&](int64_t, uint64_t start, uint64_t end) { size += end - start; });
  return size;
}

template <class Offset>
void Chunk::read_texts(RowSelection rows, std::span<char> out, Offset start, char* ends) const {
  auto store_end = [=](int64_t i, uint64_t end) { store(ends + i * sizeof(Offset), static_cast<Offset>(start + end)); };
  if (out.empty()) return for_each_row(rows, [&](int64_t i, int64_t) { store_end(i, 0); });

  const char* bytes = layout_.entries.data();
  if (encoding() == ChunkForm::plain && !rows.selected) {
    const uint64_t first = offset(rows.first);
    std::memcpy(out.data(), bytes + first, out.size());
    return for_each_text(rows, [&](int64_t i, uint64_t, uint64_t end) { store_end(i, end - first); });
  }

  const char* readable_end = layout_.entries.end() + (array_ ? 0 : kSpareBytes);
  char* next = out.data();
  for (int64_t done = 0; done < rows.count; done += kTextsFetchedTogether) {
    const RowSelection some = rows.slice(done, std::min(kTextsFetchedTogether, rows.count - done));
    if (encoding() == ChunkForm::plain)
      for_each_text(some, [&](int64_t, uint64_t first, uint64_t) { __builtin_prefetch(bytes + first); });
    for_each_text(some, [&, out](int64_t i, uint64_t first, uint64_t end) {
      next = copy_text({bytes + first, end - first}, readable_end, next, out.data() + out.size());
      store_end(done + i, next - out.data());
    });
  }
}

template void Chunk::read_texts(RowSelection, std::span<char>, uint32_t, char*) const;
template void Chunk::read_texts(RowSelection, std::span<char>, uint64_t, char*) const;

}  // namespace quorvane
