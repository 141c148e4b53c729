#include "fts/index_state.h"

#include <algorithm>

#include "base/sorted.h"
#include "fts/build_layer.h"
#include "storage/snapshot/sealed_blocks.h"

namespace quorvane::fts {
namespace {

Ordinals all_live_documents(const FtsLayer& layer) {
  Ordinals documents;
  documents.reserve(layer.live_documents);
  for (uint32_t document = 0; document < layer.index->document_count(); ++document)
    if (layer.is_live(document)) documents.push_back(document);
  return documents;
}

Ordinals find_live_documents(const FtsLayer& layer, std::span<const DocId> ids) {
  Ordinals documents;
  for (DocId id : ids)
    if (auto document = layer.index->find_document(id); document && layer.is_live(*document))
      documents.push_back(*document);
  return documents;
}

}  // namespace

uint64_t FtsLayer::count_live(std::span<const uint32_t> documents) const {
  if (!superseded_docs) return documents.size();
  return std::ranges::count_if(documents, [&](uint32_t document) { return is_live(document); });
}

PostingPtr FtsLayer::fts_term_postings(std::string_view term) const {
  const std::optional<uint32_t> found = index->lookup_mapped_term(term);
  return found ? index->cached_mapped_posting(*found) : nullptr;
}

DocIds IndexChange::ids() const {
  DocIds ids = removed;
  for (const DocumentBlock& block : documents)
    for (const DocumentBlock::Document& document : block.documents) ids.push_back(document.id);
  return ids;
}

void FtsIndexState::fts_remove_documents(std::span<const DocId> ids) {
  for (FtsLayer& layer : layers) {
    const Ordinals found = find_live_documents(layer, ids);
    if (found.empty()) continue;
    auto bits = layer.superseded_docs ? *layer.superseded_docs
                                      : std::vector<uint64_t>(words_for_bits(layer.index->document_count()));
    for (uint32_t document : sorted_without_repeats(found)) {
      set_bit(bits.data(), document);
      --layer.live_documents;
      --documents;
      tokens -= layer.index->length(document);
    }
    layer.superseded_docs = std::make_shared<const std::vector<uint64_t>>(std::move(bits));
  }
  std::erase_if(layers, [](const FtsLayer& layer) { return layer.live_documents == 0; });
}

void FtsIndexState::apply(IndexChange change, CallContext& context) {
  rows.update(std::move(change.rows));
  if (!layers.empty()) fts_remove_documents(change.ids());
  std::erase_if(change.documents, [](const DocumentBlock& block) { return block.documents.empty(); });
  if (change.documents.empty()) return;

  const FtsLayer& added = layers.emplace_back(build_layer(std::move(change.documents), context));
  documents += added.live_documents;
  tokens += added.index->token_count();
  const size_t count = blocks_to_merge(layers.size(), UINT32_MAX, [&](size_t i) { return layers[i].live_documents; });
  if (count > 1) merge_layers_from(layers.size() - count, context);
}

void FtsIndexState::merge_layers_from(size_t first, CallContext& context) {
  std::vector<DocumentBlock> blocks;
  for (const FtsLayer& layer : std::span(layers).subspan(first)) {
    context.check_cancelled();
    blocks.push_back(layer.index->documents(all_live_documents(layer)));
  }
  layers.erase(layers.begin() + first, layers.end());
  layers.emplace_back(build_layer(std::move(blocks), context));
}

void FtsIndexState::compact(CallContext& context) {
  if (!is_compact()) merge_layers_from(0, context);
}

IndexChange FtsIndexState::extract(std::span<const DocId> ids) const {
  IndexChange change;
  for (const FtsLayer& layer : layers)
    if (const Ordinals found = find_live_documents(layer, ids); !found.empty())
      change.documents.push_back(layer.index->documents(found));
  const DocIds live = sorted_without_repeats(change.ids());
  std::ranges::set_difference(ids, live, std::back_inserter(change.removed));
  for (DocId id : ids) change.rows.push_back({id, rows.find(id)});
  return change;
}

uint64_t FtsIndexState::count_documents_with(std::string_view term) const {
  uint64_t count = 0;
  for (const FtsLayer& layer : layers)
    if (const PostingPtr posting = layer.fts_term_postings(term)) count += layer.count_live(posting->documents());
  return count;
}

uint64_t FtsIndexState::count_terms(CallContext& context) const {
  std::vector<std::string_view> terms;
  for (const FtsLayer& layer : layers) {
    for (uint32_t index = 0; index < layer.index->term_count(); ++index) {
      context.check_cancelled();
      if (!layer.superseded_docs || layer.count_live(layer.index->decode_mapped_posting(index)) > 0)
        terms.push_back(layer.index->term(index));
    }
  }
  return sorted_without_repeats(std::move(terms)).size();
}

}  // namespace quorvane::fts
