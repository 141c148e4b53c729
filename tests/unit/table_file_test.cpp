// What the layers above rely on, and Python cannot see: sharing, staging, lossless copies.
#include <arrow/array.h>
#include <arrow/json/from_string.h>
#include <arrow/record_batch.h>
#include <doctest/doctest.h>

#include <numeric>

#include "base/error.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "scratch_directory.h"
#include "storage/format/column_stats.h"
#include "storage/format/stale_temporaries.h"
#include "storage/format/stored_values.h"
#include "storage/format/table_file_writer.h"

namespace quorvane {
namespace {

ArrayPtr array_of(const TypePtr& type, const std::string& json) {
  return take(arrow::json::ArrayFromJSONString(type, json));
}

BatchPtr batch_of(const std::vector<ArrayPtr>& columns) {
  arrow::FieldVector fields;
  for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
  return arrow::RecordBatch::Make(arrow::schema(fields), columns[0]->length(), columns);
}

/// Returns rows whose one column repeats their id.
BatchPtr numbers(const std::string& ids) { return batch_of(std::vector(2, array_of(arrow::int64(), ids))); }

ArrayPtr ids_up_to(int64_t last) {
  FixedWriter<int64_t> ids(arrow::int64(), last);
  std::iota(ids.data(), ids.data() + last, 1);
  return ids.finish();
}

struct TableFile {
  ImagePtr write(BatchPtr rows, WriteOptions options = {}) {
    return write_table(
        path, schema, [&] { return std::exchange(rows, nullptr); }, options, context);
  }
  ImagePtr append(const ImagePtr& now, BatchPtr rows) {
    return publish(now, {{{{}, std::move(rows)}}}, Sync::no, context);
  }

  ScratchDirectory directory;
  Path path = directory.path / "t.vrel";
  TableSchema schema{{{"n", ColumnType::int64}}};
  CallContext context;
};

TEST_CASE_FIXTURE(TableFile, "an image shares what is unchanged, and outlives every change") {
  const ImagePtr first = write(numbers("[1, 2]"));
  const ImagePtr second = append(first, numbers("[3]"));
  const ImagePtr reopened = open_table_file(path, first);
  CHECK(reopened->header == second->header);
  CHECK(reopened->stamp == second->stamp);
  CHECK(reopened->segments[0] == first->segments[0]);
  CHECK(reopened->map == first->map);

  write(numbers("[1, 7]"));
  CHECK(open_table_file(path, first)->segments[0]->id(1) == RowId{7});
  CHECK(first->segments[0]->id(1) == RowId{2});
  CHECK_THROWS_WITH(append(second, numbers("[4]")), doctest::Contains("was replaced"));
  CHECK_THROWS_AS(write(numbers("[9]"), {.exclusive = true}), Error);
  CHECK(list_directory(directory.path) == std::vector<std::string>{"t.vrel", "t.vrel.stats"});
}

TEST_CASE_FIXTURE(TableFile, "staged groups are seen by their writer alone until they are published") {
  StreamingChange change(write(numbers("[1]")), Sync::no, context);
  change.add({{{{}, numbers("[2, 3]")}}});
  const ImagePtr staged = change.unpublished();
  CHECK(staged->segments.at(1)->find(RowId{3}) == 1);
  CHECK(open_table_file(path)->header.live_rows == 1);

  publish(staged, {.flags = kLogCompactedFlag}, Sync::no, context);
  const ImagePtr published = open_table_file(path);
  CHECK(published->header.live_rows == 3);
  CHECK(published->header.flags == kLogCompactedFlag);
  CHECK(publish(published, {.flags = 0}, Sync::no, context)->stamp.size == published->stamp.size);
  CHECK(open_table_file(path)->header.flags == 0);
}

TEST_CASE_FIXTURE(TableFile, "a schema may grow in place, but not shrink or change a type") {
  const ImagePtr now = write(numbers("[1]"));
  auto with = [&](std::vector<Column> columns) {
    return publish(now, {.schema = std::make_shared<TableSchema>(std::move(columns))}, Sync::no, context);
  };
  CHECK_THROWS_AS(with({}), Error);
  CHECK_THROWS_AS(with({{"n", ColumnType::float64}}), Error);
  const ImagePtr grown = with({{"renamed", ColumnType::int64}, {"added", ColumnType::string}});
  CHECK(grown->segments[0] == now->segments[0]);
  CHECK(grown->segments[0]->chunk(1)->to_arrow({0, 1}, arrow::utf8())->IsNull(0));
  CHECK(*open_table_file(path)->footer.schema == *grown->footer.schema);
}

TEST_CASE_FIXTURE(TableFile, "rows copied in their stored form lose nothing and store no blob again") {
  schema.columns = {{"v", ColumnType::turbo_quant2_vector}, {"b", ColumnType::blob}};
  const ArrayPtr ids = ids_up_to(2);
  const ImagePtr first =
      write(batch_of({ids, array_of(arrow_type_of(ColumnType::float32_vector, 3), "[null, [1, 2, 5]]"),
                      array_of(arrow::large_binary(), concat("[\"", std::string(70'000, 'x'), "\", null]"))}));
  schema = *first->footer.schema;
  auto rows_of = [&](const ImagePtr& image, auto type_of) {
    const Segment& segment = *image->segments[0];
    return batch_of({ids, segment.chunk(0)->to_arrow({0, 2}, std::invoke(type_of, schema.columns[0])),
                     segment.chunk(1)->to_arrow({0, 2}, std::invoke(type_of, schema.columns[1]))});
  };
  const BatchPtr stored = rows_of(first, stored_type);
  std::vector<BatchPtr> rest{nullptr, stored->Slice(1), stored->Slice(0, 1)};
  auto next = [&] {
    BatchPtr batch = rest.back();
    rest.pop_back();
    return batch;
  };
  const ImagePtr copy = write_table(path, schema, next, {}, context);
  CHECK(rows_of(copy, &Column::arrow_type)->Equals(*rows_of(first, &Column::arrow_type)));
  CHECK(file_stamp(directory.path / "t.blobs/packed.blob")->size == 70'000);
}

TEST_CASE_FIXTURE(TableFile, "text keeps its dictionary where that is allowed and worth it") {
  schema.columns = {{"t", ColumnType::string}};
  std::vector<uint32_t> picks(1000);
  for (uint32_t i = 0; i < picks.size(); ++i) picks[i] = i % 3;
  const ArrayPtr texts = take_rows(*array_of(arrow::utf8(), R"(["Oslo", null, ""])"), picks);
  ChunkPtr chunk = write(batch_of({ids_up_to(1000), texts}), {.flags = 2})->segments[0]->chunk(0);
  CHECK(chunk->to_arrow({1, 99}, arrow::utf8(), true)->Equals(texts->Slice(1, 99)));
  CHECK(chunk->to_arrow({1, 100}, arrow::utf8(), false)->Equals(texts->Slice(1, 100)));

  const ArrayPtr coded = chunk->to_arrow({1, 100}, arrow::utf8(), true);
  CHECK(coded->data()->dictionary == chunk->to_arrow({500, 300}, arrow::utf8(), true)->data()->dictionary);
  chunk.reset();
  check(coded->ValidateFull());
  CHECK(coded->type_id() == arrow::Type::DICTIONARY);
  CHECK(without_dictionary(coded)->Equals(texts->Slice(1, 100)));
}

TEST_CASE("a segment finds its ids in any order") {
  for (const char* json : {"[4, 5, 6]", "[2, 5, 9]", "[9, 2, 5]", "[4, 6, 5]"}) {
    const BatchPtr rows = numbers(json);
    const SegmentPtr segment = make_segment(rows);
    const std::span ids(rows->column_data(0)->GetValues<RowId>(1), 3);
    for (uint64_t id = 0; id < 11; ++id) {
      const size_t row = std::ranges::find(ids, RowId{id}) - ids.begin();
      CHECK(segment->find(RowId{id}).value_or(3) == row);
      if (row < 3) CHECK(segment->id(row) == RowId{id});
    }
  }
}

TEST_CASE_FIXTURE(TableFile, "statistics count only for the state that they were made of") {
  const ImagePtr first = write(numbers("[1, 5]"));
  const std::string bytes = *read_file(column_stats_path(path));
  CHECK(read_column_stats_file(*first).at(0).sum == 6);

  const ImagePtr appended = append(first, numbers("[6]"));
  replace_file(column_stats_path(path), bytes, Sync::no);
  CHECK(read_column_stats_file(*appended).empty());
  replace_file(column_stats_path(path), bytes.substr(0, bytes.size() - 1), Sync::no);
  CHECK(read_column_stats_file(*first).empty());
  write(numbers("[1, 6]"));
  CHECK(read_column_stats_file(*first).empty());
}

TEST_CASE_FIXTURE(TableFile, "the sweep removes only temporaries that are old and unlocked") {
  auto make_old = [](const Path& file) {
    std::filesystem::last_write_time(file, std::chrono::file_clock::now() - std::chrono::seconds(61));
  };
  make_directories(directory.path / "t.blobs/objects");
  const std::vector<std::pair<Path, bool>> files = {{"t.vrel.99.7.tmp", false},
                                                    {"u.vrel.deltastore.+1.2.tmp", false},
                                                    {"t.blobs/objects/a.blob.1.2.tmp", false},
                                                    {"t.vrel.x.7.tmp", true},
                                                    {"t.vrel.99.7.8.tmp", true},
                                                    {"t.vrel.4294967296.7.tmp", true},
                                                    {"t.vrel.99.tmp", true},
                                                    {"notes.1.2.tmp", true}};
  for (const auto& [name, stays] : files) make_old(File(directory.path / name, File::Mode::create).path());
  const File young(directory.path / "t.vrel.1.1.tmp", File::Mode::create);
  TemporaryFile in_use(path);
  make_old(in_use.file().path());

  remove_stale_temp_files(directory.path);
  for (const auto& [name, stays] : files) CHECK_MESSAGE(file_stamp(directory.path / name).has_value() == stays, name);
  CHECK(file_stamp(young.path()));
  CHECK(file_stamp(in_use.file().path()));
}

}  // namespace
}  // namespace quorvane
