// Functions of vectors: distances, norm, dimension and text. A vector is a fixed-size list of float32, or bytes that
// hold packed float32 numbers; the distance functions also read texts like '[1, 2]'. A row that is no vector gives
// NULL.

#include "query/expressions/functions/vectors.h"

#include <cmath>

#include "base/error.h"
#include "compute/vector_distance.h"
#include "data/text.h"
#include "query/ast/expression.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/function.h"

namespace quorvane {
namespace {

using std::optional;
using Floats = std::vector<float>;

class DimensionlessVectorColumn final : public BoundExpr {
 public:
  explicit DimensionlessVectorColumn(int number) : BoundExpr(arrow::utf8(), {}), number_(number) {
    sole_text_column_ = kOtherColumns;
  }

  optional<int> column() const override { return number_; }

 private:
  ArrayPtr compute(const Block& block) const override { return block.scope.values(number_, block.rows); }

  int number_;
};

/// Returns the type of lists, or null for any other type.
const arrow::FixedSizeListType* as_list(const arrow::DataType& type) {
  return type.id() == arrow::Type::FIXED_SIZE_LIST ? static_cast<const arrow::FixedSizeListType*>(&type) : nullptr;
}

bool holds_floats(const arrow::FixedSizeListType& list) { return list.value_type()->id() == arrow::Type::FLOAT; }

bool is_vector_operand(const BoundExpr& operand) {
  return as_list(*operand.type()) || operand.type()->id() == arrow::Type::BINARY || operand.kind() == Kind::null ||
         dynamic_cast<const DimensionlessVectorColumn*>(&operand);
}

/// Reads the rows of an argument as packed floats, whatever its form. A single value serves for every row.
class VectorCells {
 public:
  explicit VectorCells(const arrow::Array& array) : array_(array), is_text_(is_text(*array.type())) {
    if (is_text_ || is_bytes(*array.type())) texts_.emplace(array);
    if (const auto* list = as_list(*array.type()); list && holds_floats(*list)) {
      const auto& lists = static_cast<const arrow::FixedSizeListArray&>(array);
      width_ = list->list_size() * sizeof(float);
      lists_ = reinterpret_cast<const char*>(lists.values()->data()->GetValues<float>(1) + lists.value_offset(0));
    }
  }

  /// The result is valid until the next call. Bytes come as they are, so they may end within a float.
  optional<Text> operator[](int64_t row) {
    if (array_.length() == 1) row = 0;
    if (lists_) return array_.IsNull(row) ? std::nullopt : optional(Text(lists_ + row * width_, width_));
    if (!texts_ || texts_->is_null(row)) return std::nullopt;
    if (!is_text_) return (*texts_)[row];
    parsed_ = parse_vector_literal((*texts_)[row]).value_or(Floats());
    if (parsed_.empty()) return std::nullopt;
    return Text(reinterpret_cast<const char*>(parsed_.data()), parsed_.size() * sizeof(float));
  }

 private:
  const arrow::Array& array_;
  bool is_text_;
  optional<TextColumn> texts_;
  const char* lists_ = nullptr;
  size_t width_ = 0;
  Floats parsed_;
};

optional<Floats> whole_floats(optional<Text> bytes) {
  return bytes && bytes->size() % sizeof(float) == 0 ? optional(f32s_from_le_bytes(*bytes)) : std::nullopt;
}

optional<PreparedQuery> as_query(optional<Text> bytes, VectorMetric metric) {
  optional<Floats> values = whole_floats(bytes);
  return values && !values->empty() ? optional(PreparedQuery(*std::move(values), metric)) : std::nullopt;
}

[[noreturn]] void refuse_query() { throw Error{ErrorKind::invalid_input, "Cannot extract query vector from argument"}; }

void check_dimension(const arrow::DataType& vectors, const PreparedQuery& query) {
  if (const auto* list = as_list(vectors); list && list->list_size() != std::ssize(query.values))
    throw Error{ErrorKind::invalid_input, "array_distance: FixedSizeList dim ", list->list_size(), " != query dim ",
                query.values.size()};
}

/// Computes the distance of each row of the first argument to `query_of(row)`, which may be null.
ArrayPtr vector_distance_column(const Arguments& arguments, FunctionRef<const PreparedQuery*(int64_t)> query_of) {
  VectorCells vectors(arguments[0]);
  FixedWriter<double> out(arguments.result_type, arguments.rows);
  for (int64_t row = 0; row < arguments.rows; ++row) {
    const optional<Text> vector = vectors[row];
    const PreparedQuery* query = vector ? query_of(row) : nullptr;
    if (query && vector->size() == query->values.size() * sizeof(float)) {
      out[row] = row_distance(*query, vector->data());
    } else {
      if (query) check_dimension(*arguments[0].type(), *query);
      out.set_null(row);
    }
  }
  return out.finish();
}

/// The second argument has one value for all rows, which must be a vector.
ArrayPtr distances_to_one_query(const Arguments& arguments, VectorMetric metric) {
  const optional<PreparedQuery> query = as_query(VectorCells(arguments[1])[0], metric);
  if (!query && is_text(*arguments[1].type())) refuse_query();
  if (!query) throw Error{ErrorKind::invalid_data, "Empty or invalid binary vector"};
  check_dimension(*arguments[0].type(), *query);
  return vector_distance_column(arguments, [&](int64_t) { return &*query; });
}

ArrayPtr distances_row_by_row(const Arguments& arguments, VectorMetric metric) {
  VectorCells queries(arguments[1]);
  optional<PreparedQuery> query;
  return vector_distance_column(arguments, [&](int64_t row) {
    query = as_query(queries[row], metric);
    return query ? &*query : nullptr;
  });
}

/// Makes one packed vector of all the floats of a column that aren't NULL.
class ColumnAsVector final : public BoundExpr {
 public:
  explicit ColumnAsVector(BoundPtr floats) : BoundExpr(arrow::binary(), {std::move(floats)}) {
    needs_all_rows_ = true;
    volatile_ = false;
    sole_text_column_ = kNoColumn;
  }

  ArrayPtr total(const Block& all) const override {
    const ArrayPtr numbers = evaluate(*operands()[0], all);
    Floats values;
    for (optional<double> number : static_cast<const arrow::DoubleArray&>(*numbers))
      if (number) values.push_back(static_cast<float>(*number));
    if (values.empty()) refuse_query();
    return make_constant(Value::fixed_list(values))->constant();
  }

 private:
  ArrayPtr compute(const Block& block) const override { return block.totals->at(this); }
};

/// Returns the numbers of a query that is written as [1, 2] or '[1, 2]'.
optional<Floats> literal_query(const sql::SqlExpr& written) {
  if (const auto* array = written.as<sql::ArrayLiteral>()) return Floats(array->values.begin(), array->values.end());
  const auto* literal = written.as<sql::Literal>();
  if (!literal || !literal->value.is_string()) return std::nullopt;
  const Text text = trim(literal->value.as_bytes());
  if (!text.starts_with('[') || !text.ends_with(']'))
    throw Error{ErrorKind::invalid_input, "Vector literal must be a JSON array string like '[1.0,2.0]'"};
  return parse_vector_elements(text.substr(1, text.size() - 2));
}

/// Returns an expression whose values are the queries, as bytes or as text.
BoundPtr computed_query(BoundPtr argument) {
  if (argument->kind() == Kind::floating) return std::make_shared<ColumnAsVector>(std::move(argument));
  if (argument->kind() != Kind::text && argument->type()->id() != arrow::Type::BINARY) refuse_query();
  return argument;
}

BoundPtr bind_distance(FunctionCall& call, VectorMetric metric) {
  if (call.size() != 2)
    throw Error{ErrorKind::invalid_input, "Vector distance function requires exactly 2 arguments, got ", call.size()};
  BoundPtr vectors = call.argument(0);
  optional<Floats> literal = literal_query(call.written_argument(1));
  BoundPtr queries = literal ? nullptr : computed_query(call.argument(1));
  if (!is_vector_operand(*vectors) && vectors->kind() != Kind::text)
    throw Error{ErrorKind::invalid_input,
                "array_distance: first argument must be a Binary (vector), FixedSizeList, or String column"};

  if (queries) {
    auto* distances = queries->is_uniform() ? distances_to_one_query : distances_row_by_row;
    return make_call(arrow::float64(), {vectors, queries},
                     [distances, metric](const Arguments& arguments) { return distances(arguments, metric); });
  }
  const PreparedQuery query(*std::move(literal), metric);
  check_dimension(*vectors->type(), query);
  return make_call(arrow::float64(), {vectors}, [query](const Arguments& arguments) {
    return vector_distance_column(arguments, [&](int64_t) { return &query; });
  });
}

ScalarFunction distance(VectorMetric metric, std::vector<Text> names) {
  return {
      std::move(names), 0, kAnyNumber, "", "", [metric](FunctionCall& call) { return bind_distance(call, metric); }};
}

BoundPtr vector_argument(FunctionCall& call, Text function) {
  if (is_vector_operand(*call.argument(0))) return call.argument(0);
  throw Error{ErrorKind::invalid_input, function, " requires a binary or fixed-size list vector column"};
}

/// Binds a function of the numbers of each vector.
template <class Result>
BindCall of_numbers(Text name, Result (*function)(std::span<const float>)) {
  return [name, function](FunctionCall& call) {
    BoundPtr vectors = vector_argument(call, name);
    if (const auto* list = as_list(*vectors->type()); list && !holds_floats(*list))
      throw Error{ErrorKind::invalid_input, name, ": FixedSizeList must contain Float32"};
    return make_call(ResultWriter<Result>::type(), {vectors}, [function](const Arguments& arguments) {
      VectorCells cells(arguments[0]);
      ResultWriter<optional<Result>> writer(arguments);
      for (int64_t row = 0; row < arguments.rows; ++row) {
        const optional<Floats> values = whole_floats(cells[row]);
        writer.add(row, values ? optional(function(*values)) : std::nullopt);
      }
      return writer.out.finish();
    });
  };
}

double vector_norm(std::span<const float> values) {
  double squares = 0;
  for (double value : values) squares += value * value;
  return std::sqrt(squares);
}

ArrayPtr dimensions(const Arguments& arguments) {
  const auto* list = as_list(*arguments[0].type());
  VectorCells cells(arguments[0]);
  FixedWriter<int64_t> out(arguments.result_type, arguments.rows);
  for (int64_t row = 0; row < arguments.rows; ++row)
    out[row] = list ? list->list_size() : cells[row].value_or("").size() / sizeof(float);
  return out.finish(valid_in_all(arguments).buffer());
}

BoundPtr bind_dimension(FunctionCall& call) {
  return make_call(arrow::int64(), {vector_argument(call, "VECTOR_DIM")}, dimensions);
}

}  // namespace

BoundPtr make_dimensionless_vector_column(int number) { return std::make_shared<DimensionlessVectorColumn>(number); }

FunctionFamily vector_functions() {
  using enum VectorMetric;
  // clang-format off
  return {
      distance(euclidean, {"ARRAY_DISTANCE", "L2_DISTANCE", "EUCLIDEAN_DISTANCE", "ARRAY_L2_DISTANCE"}),
      distance(squared_euclidean, {"SQUARED_L2", "L2_SQUARED_DISTANCE"}),
      distance(manhattan, {"L1_DISTANCE", "MANHATTAN_DISTANCE", "ARRAY_L1_DISTANCE"}),
      distance(chebyshev, {"LINF_DISTANCE", "CHEBYSHEV_DISTANCE", "ARRAY_LINF_DISTANCE"}),
      distance(inner_product, {"DOT_PRODUCT", "INNER_PRODUCT", "ARRAY_INNER_PRODUCT"}),
      distance(negative_inner_product, {"NEGATIVE_INNER_PRODUCT", "ARRAY_NEGATIVE_INNER_PRODUCT"}),
      distance(cosine_similarity, {"COSINE_SIMILARITY", "ARRAY_COSINE_SIMILARITY"}),
      distance(cosine_distance, {"COSINE_DISTANCE", "ARRAY_COSINE_DISTANCE"}),
      {{"VECTOR_NORM", "L2_NORM"}, 1, 1, "VECTOR_NORM requires 1 argument", "", of_numbers("VECTOR_NORM", vector_norm)},
      {{"VECTOR_DIM", "ARRAY_LENGTH"}, 1, 1, "VECTOR_DIM requires 1 argument", "", bind_dimension},
      {{"VECTOR_TO_STRING", "ARRAY_TO_STRING"}, 1, 1, "VECTOR_TO_STRING requires 1 argument", "",
       of_numbers("VECTOR_TO_STRING", vector_to_text)},
  };
  // clang-format on
}

}  // namespace quorvane
