// Query signatures and the caches of the read paths.
#include "probe.h"
#include "query/session/statement_cache.h"
#include "storage/format/page_cache.h"
#include "storage/format/segment_cache.h"

namespace quorvane::python {
namespace {

Object signature(std::string_view text) {
  const SqlText classified(text);
  const QuerySignature& found = classified.signature();
  return Dict()
      .set("kind", static_cast<int64_t>(found.kind))
      .set("table", found.target ? found.target->table : found.table)
      .set("is_early_write", found.write.has_value());
}

void reset_read_caches(std::optional<uint64_t> bytes) {
  PageCache::of_process().reset(bytes.value_or(PageCache::kDefaultCapacity));
  SegmentCache::reset(bytes.value_or(SegmentCache::kDefaultCapacity));
}

Object page_cache_statistics() {
  const auto [bytes, decompressions] = PageCache::of_process().statistics();
  return Dict().set("bytes", bytes).set("decompressions", decompressions);
}

const Functions kFunctions{
    function<signature>("query_signature(text)"),
    function<reset_read_caches>("reset_read_caches(bytes=None)",
                                "Empties the page cache and the segment cache, and gives each this capacity."),
    function<page_cache_statistics>("page_cache_statistics()"),
};

}  // namespace
}  // namespace quorvane::python
