#include "query/operators/explode.h"

#include <arrow/record_batch.h>
#include <arrow/type.h>

#include "data/array_writer.h"
#include "data/row_selection.h"
#include "data/take_rows.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

struct Element {
  std::string_view text;
  int64_t position;  // Negative for a NULL list.
};

BatchPtr batch_of(const arrow::RecordBatch& lists, std::span<const uint32_t> rows, std::span<const Element> elements,
                  const Explosion& explosion, const ArrowSchemaPtr& schema) {
  FixedWriter<int64_t> positions(arrow::int64(), rows.size());
  TextWriter texts(rows.size());
  for (size_t i = 0; i < elements.size(); ++i) {
    if (elements[i].position < 0) {
      positions.set_null(i);
      texts.add_null();
    } else {
      positions[i] = elements[i].position;
      texts.add(elements[i].text);
    }
  }
  std::vector<ArrayPtr> columns;
  for (int column : explosion.repeated) columns.push_back(take_rows(*lists.column(column), rows));
  if (explosion.with_positions) columns.push_back(positions.finish());
  columns.push_back(texts.finish());
  return make_batch(schema, rows.size(), std::move(columns));
}

bool explode_batch(const arrow::RecordBatch& batch, const Explosion& explosion, const ArrowSchemaPtr& schema,
                   Emit emit) {
  std::vector<uint32_t> rows;
  std::vector<Element> elements;
  auto flush = [&] {
    bool wants_more = rows.empty() || emit(batch_of(batch, rows, elements, explosion, schema));
    rows.clear();
    elements.clear();
    return wants_more;
  };
  auto add = [&](uint32_t row, Element element) {
    rows.push_back(row);
    elements.push_back(element);
    return std::ssize(rows) < kMorselRows || flush();
  };

  const TextColumn lists(*batch.column(explosion.list));
  for (uint32_t row = 0; row < lists.size(); ++row) {
    if (lists.is_null(row)) {
      if (explosion.keeps_null_lists && !add(row, {{}, -1})) return false;
      continue;
    }
    std::string_view list = lists[row];
    int64_t position = 0;
    for (size_t start = 0, end; start <= list.size(); start = end + 1) {
      end = std::min(list.find('\0', start), list.size());
      if (!add(row, {list.substr(start, end - start), position++})) return false;
    }
  }
  return flush();
}

}  // namespace

Stream explode(Stream lists, Explosion explosion) {
  arrow::FieldVector fields;
  for (int column : explosion.repeated) fields.push_back(lists.schema->field(column));
  if (explosion.with_positions) fields.push_back(arrow::field("", arrow::int64()));
  fields.push_back(arrow::field("", arrow::utf8()));
  ArrowSchemaPtr schema = arrow::schema(std::move(fields));
  return {schema, lists.morsels,
          [produce = std::move(lists.produce), explosion = std::move(explosion), schema](size_t morsel, Emit emit) {
            produce(morsel, [&](const BatchPtr& batch) { return explode_batch(*batch, explosion, schema, emit); });
          }};
}

}  // namespace quorvane
