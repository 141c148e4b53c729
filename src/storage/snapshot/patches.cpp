#include "storage/snapshot/patches.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/assert.h"
#include "base/lazy.h"
#include "data/cell.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "storage/snapshot/sealed_blocks.h"
#include "storage/snapshot/shared_state_context.h"

namespace quorvane {
namespace {

using Layer = std::shared_ptr<const ColumnPatch>;

/// The cell that a row takes, as a position in the concatenation of all layers.
struct Pick {
  uint32_t row;
  uint32_t cell;
};

/// If several layers patch a row, the newest wins.
std::vector<Pick> pick_cells(std::span<const Layer> layers) {
  std::vector<Pick> picks, layer_picks, merged;
  uint32_t end = 0;
  for (const Layer& layer : layers) end += layer->rows.size();
  for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer) {
    end -= (*layer)->rows.size();
    layer_picks.clear();
    for (uint32_t cell = end; uint32_t row : (*layer)->rows) layer_picks.push_back({row, cell++});
    merged.clear();
    std::ranges::set_union(picks, layer_picks, std::back_inserter(merged), {}, &Pick::row, &Pick::row);
    picks.swap(merged);
  }
  return picks;
}

ColumnPatch merge(std::span<const Layer> layers, CallContext& context) {
  ColumnPatch merged;
  std::vector<uint32_t> cells;
  for (Pick pick : pick_cells(layers)) {
    merged.rows.push_back(pick.row);
    cells.push_back(pick.cell);
  }
  for (ArrayPtr ColumnPatch::*form : {&ColumnPatch::values, &ColumnPatch::codes}) {
    if (!(*layers[0].*form)) continue;
    std::vector<ArrayPtr> parts;
    for (const Layer& layer : layers) parts.push_back(*layer.*form);
    merged.*form = take_rows(*concatenate(parts[0]->type(), parts, context), cells);
  }
  return merged;
}

}  // namespace

struct Patches::ColumnLayers {
  std::vector<Layer> layers;  // The newest comes last.
  Lazy<ColumnPatch> merged;

  uint64_t size() const {
    uint64_t cells = 0;
    for (const Layer& layer : layers) cells += layer->rows.size();
    return cells;
  }
};

PatchesPtr Patches::add(const PatchesPtr& earlier, int column, ColumnPatch cells, CallContext& context) {
  QV_ASSERT(std::ranges::adjacent_find(cells.rows, std::greater_equal{}) == cells.rows.end());
  auto patches = earlier ? std::make_shared<Patches>(*earlier) : std::make_shared<Patches>();
  auto next = std::make_shared<ColumnLayers>();
  std::vector<Layer>& layers = next->layers;
  if (patches->touches(column)) {
    const ColumnLayers& old = *patches->columns_[column];
    layers.reserve(old.layers.size() + 1);
    layers = old.layers;
    patches->size_ -= old.size();
  }
  layers.push_back(std::make_shared<const ColumnPatch>(std::move(cells)));

  size_t count = blocks_to_merge(layers.size(), UINT64_MAX, [&](size_t i) { return layers[i]->rows.size(); });
  if (count > 1) {
    Layer merged = std::make_shared<const ColumnPatch>(merge(std::span(layers).last(count), context));
    layers.resize(layers.size() - count + 1);
    layers.back() = std::move(merged);
  }
  patches->size_ += next->size();
  patches->columns_.resize(std::max<size_t>(patches->columns_.size(), column + 1));
  patches->columns_[column] = std::move(next);
  return patches;
}

bool Patches::touches(int column) const { return static_cast<size_t>(column) < columns_.size() && columns_[column]; }

const ColumnPatch* Patches::cells(int column) const {
  if (!touches(column)) return nullptr;
  const auto& [layers, merged] = *columns_[column];
  if (layers.size() == 1) return layers[0].get();
  return &merged.get([&] {
    SharedStateContext context;
    return merge(columns_[column]->layers, context);
  });
}

std::optional<Value> Patches::cell(int column, uint32_t row) const {
  if (!touches(column)) return std::nullopt;
  const std::vector<Layer>& layers = columns_[column]->layers;
  for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer) {
    const std::vector<uint32_t>& rows = (*layer)->rows;
    auto found = std::ranges::lower_bound(rows, row);
    if (found != rows.end() && *found == row) return value_from_array(*(*layer)->values, found - rows.begin());
  }
  return std::nullopt;
}

std::vector<uint32_t> Patches::rows_not_shared_with(const Patches* other) const {
  std::vector<uint32_t> rows;
  for (int column = 0; column < std::ssize(columns_); ++column) {
    if (!touches(column)) continue;
    for (const Layer& layer : columns_[column]->layers) {
      if (other && other->touches(column) && std::ranges::count(other->columns_[column]->layers, layer)) continue;
      rows.insert(rows.end(), layer->rows.begin(), layer->rows.end());
    }
  }
  return rows;
}

}  // namespace quorvane
