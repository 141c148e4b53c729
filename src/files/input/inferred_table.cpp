#include "files/input/inferred_table.h"

#include <arrow/type.h>

#include <algorithm>
#include <mutex>

#include "base/bounded_cache.h"
#include "base/fork.h"

namespace quorvane {
namespace {

/// The columns of whole files, weighed by their number.
class TypeCache {
 public:
  static TypeCache& instance() {
    static TypeCache* current = [] {
      after_fork([] { current = new TypeCache; });
      return new TypeCache;
    }();
    return *current;
  }

  std::optional<InferredColumns> find(const std::string& key) {
    const std::lock_guard lock(mutex_);
    const InferredColumns* found = cache_.find(key);
    return found ? std::optional(*found) : std::nullopt;
  }

  void put(const std::string& key, const InferredColumns& columns) {
    const std::lock_guard lock(mutex_);
    cache_.put(key, columns, columns.size() + 16);
  }

 private:
  std::mutex mutex_;  // Guards the cache.
  BoundedCache<std::string, InferredColumns> cache_{100'000};
};

}  // namespace

ColumnType SeenValues::type(ColumnType without_values) const {
  if (kinds == none) return without_values;
  if (kinds == boolean) return ColumnType::boolean;
  if (kinds == integer) return ColumnType::int64;
  return (kinds & ~(integer | huge_integer)) == floating ? ColumnType::float64 : ColumnType::string;
}

InferredTable::InferredTable(FileRequest request, InputFile file, ColumnType without_values)
    : request_(std::move(request)), file_(std::move(file)), without_values_(without_values) {}

void InferredTable::start_from_sample(InferredColumns sample, bool is_whole_file, CallContext& context) {
  auto cached = is_whole_file ? std::nullopt : TypeCache::instance().find(cache_key());
  is_exact_ = is_whole_file || cached;
  set_columns(cached ? *std::move(cached) : std::move(sample));

  // Every value fits a text column, so no scan would notice that this one should hold floats.
  auto is_undecided = [&](const InferredColumn& column) {
    return column.seen.may_become_float() && !request_.target_column(column.name);
  };
  if (std::ranges::any_of(columns_, is_undecided)) make_types_exact(context);
}

FileTable::MorselReader InferredTable::scan(FileScan scan, CallContext& context) const {
  auto is_verified = std::make_shared<std::vector<std::atomic<bool>>>(morsels());
  const bool depends_on_types = !scan.columns.empty();
  if (depends_on_types) unverified_morsels_ += morsels();
  return [=, this, scan = std::move(scan), &context](size_t morsel, Emit emit) {
    const BatchPtr batch = read(morsel, scan, context);
    if (depends_on_types && !(*is_verified)[morsel].exchange(true)) --unverified_morsels_;
    if (batch) emit(batch);
  };
}

bool InferredTable::make_types_exact(CallContext& context) {
  if (is_exact_) return false;
  const ArrowSchemaPtr before = schema_;
  set_columns(examine_all(context));
  is_exact_ = true;
  // A small file is examined quickly, and could be rewritten within one tick of the clock that stamps it.
  if (morsels() > 1) TypeCache::instance().put(cache_key(), columns_);
  return !schema_->Equals(*before);
}

void InferredTable::set_columns(InferredColumns columns) {
  columns_ = std::move(columns);
  arrow::FieldVector fields;
  for (size_t i = 0; i < columns_.size(); ++i) {
    const Column* target = request_.target_column(columns_[i].name);
    fields.push_back(arrow::field(columns_[i].name, target ? target->arrow_type() : arrow_type_of(inferred_type(i))));
  }
  schema_ = arrow::schema(std::move(fields));
}

std::string InferredTable::cache_key() const {
  const FileStamp& stamp = file_.stamp();
  std::string key = concat(stamp.device, ' ', stamp.inode, ' ', stamp.size, ' ', stamp.modified_nanoseconds, ' ',
                           file_.size(), ' ', static_cast<int>(request_.format), ' ', request_.target ? 1 : 0);
  for (const auto& [name, value] : request_.options)
    key += concat(' ', name.size(), ' ', name, value.size(), ' ', value);
  return key;
}

}  // namespace quorvane
