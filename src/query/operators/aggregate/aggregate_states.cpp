#include "query/operators/aggregate/aggregate_states.h"

#include <arrow/array.h>
#include <arrow/compute/cast.h>

#include <vector>

#include "base/assert.h"
#include "base/pool_vector.h"
#include "compute/aggregate_rules.h"
#include "data/array_writer.h"
#include "data/text_column.h"
#include "query/operators/columns.h"

namespace quorvane {

struct StatesRequest {
  AggregateStyle style;
  TypePtr input;  // As the states read it. Null if they read no values.
  TypePtr result;
  int partition_bits;
};

namespace {

/// Returns an object whose operator[] gives the input of a row.
template <class Input>
auto reader_of(const arrow::Array* values) {
  struct Nothing {
    IgnoredValue operator[](size_t) const { return {}; }
  };
  if constexpr (std::is_same_v<Input, IgnoredValue>)
    return Nothing{};
  else if constexpr (std::is_same_v<Input, std::string_view>)
    return TextColumn(*values);
  else
    return values->data()->GetValues<Input>(1);
}

/// Calls visit(i, input) for each row `first` + i that isn't NULL.
template <class Input, class Visit>
QUORVANE_ALWAYS_INLINE void for_each_value(const arrow::Array* values, size_t first, size_t count, Visit visit) {
  const auto reader = reader_of<Input>(values);
  if (!values || !values->data()->MayHaveNulls()) {
#pragma GCC unroll 4
    for (size_t i = 0; i < count; ++i) visit(i, reader[first + i]);
    return;
  }
  const uint8_t* validity = values->null_bitmap_data();
  const size_t first_bit = values->offset() + first;
  for (size_t i = 0; i < count; ++i)
    if (arrow::bit_util::GetBit(validity, first_bit + i)) visit(i, reader[first + i]);
}

/// Writes results row after row, and converts them to the aggregate's result type.
template <class T>
class ResultWriter {
 public:
  explicit ResultWriter(size_t rows) : numbers_(arrow::CTypeTraits<T>::type_singleton(), rows) {}

  void add(const std::optional<T>& result) {
    if (result)
      numbers_[row_++] = *result;
    else
      numbers_.set_null(row_++);
  }

  ArrayPtr finish(const TypePtr& type) {
    if (type->id() != arrow::Type::DOUBLE) return narrowed(numbers_.finish(), type);
    return take(arrow::compute::Cast(*numbers_.finish(), type, arrow::compute::CastOptions::Unsafe()));
  }

 private:
  FixedWriter<T> numbers_;
  size_t row_ = 0;
};

template <>
class ResultWriter<std::string_view> {
 public:
  explicit ResultWriter(size_t rows) : texts_(rows) {}

  void add(const std::optional<std::string_view>& result) {
    if (result) return texts_.add(*result);
    texts_.add_null();
  }
  ArrayPtr finish(const TypePtr& type) { return is_text(*type) ? texts_.finish() : texts_.finish_bytes(); }

 private:
  TextWriter texts_;
};

template <class Rule>
class StatesOf final : public AggregateStates {
  using Input = typename Rule::Input;
  using State = typename Rule::State;
  using Writer = ResultWriter<typename decltype(std::declval<Rule>().result(State{}))::value_type>;

 public:
  StatesOf(Rule rule, TypePtr type, int partition_bits)
      : rule_(rule), type_(std::move(type)), partition_bits_(partition_bits), partitions_(1 << partition_bits) {}

  void grow(size_t partition, size_t groups) override {
    if (groups > partitions_[partition].states.size()) partitions_[partition].states.resize(groups, State{});
  }

  void update(size_t partition, std::span<const uint32_t> groups, const arrow::Array* values, size_t first) override {
    State* states = partitions_[partition].states.data();
    for_each_value<Input>(values, first, groups.size(),
                          [=](size_t i, Input value) { Rule::add(states[groups[i]], value); });
  }

  void update_first(const arrow::Array* values, size_t rows) override {
    State& kept = partitions_[0].states[0];
    if constexpr (requires { &Rule::add_all; })
      if (values->null_count() == 0) return Rule::add_all(kept, reader_of<Input>(values), rows);
    State state{};
    for_each_value<Input>(values, 0, rows, [&](size_t, Input value) { Rule::add(state, value); });
    Rule::merge(kept, state);
  }

  void merge(size_t partition, std::span<const uint32_t> groups, const AggregateStates& later,
             const uint32_t* sources) override {
    State* states = partitions_[partition].states.data();
    const State* from = static_cast<const StatesOf&>(later).partitions_[0].states.data();
    for (size_t i = 0; i < groups.size(); ++i) Rule::merge(states[groups[i]], from[sources[i]]);
  }

  ArrayPtr finish(std::span<const uint32_t> ids) const override {
    Writer writer(ids.size());
    const size_t last_partition = partitions_.size() - 1;
    for (uint32_t id : ids) writer.add(rule_.result(partitions_[id & last_partition].states[id >> partition_bits_]));
    return writer.finish(type_);
  }

  ArrayPtr finish_tallies(std::span<const Tally> tallies) const override {
    if constexpr (requires { Rule::from(tallies[0]); }) {
      Writer writer(tallies.size());
      for (const Tally& tally : tallies) writer.add(rule_.result(Rule::from(tally)));
      return writer.finish(type_);
    }
    unreachable();
  }

  ArrayPtr finish_partitions(const arrow::Array* values, std::span<const uint32_t> partition_ends,
                             bool cumulative) const override {
    Writer writer(partition_ends.empty() ? 0 : partition_ends.back());
    size_t written = 0;
    for (const uint32_t end : partition_ends) {
      State state{};
      auto write_until = [&](size_t row) {
        for (; written < row; ++written) writer.add(rule_.result(state));
      };
      const size_t first = written;
      for_each_value<Input>(values, first, end - first, [&](size_t i, Input value) {
        if (cumulative) write_until(first + i);
        Rule::add(state, value);
      });
      write_until(end);
    }
    return writer.finish(type_);
  }

 private:
  struct alignas(64) Partition {
    PoolVector<State> states;
  };

  Rule rule_;
  TypePtr type_;
  int partition_bits_;
  std::vector<Partition> partitions_;
};

/// Returns the type that the states read. An input that the aggregate can't compute with is read as all NULLs.
TypePtr state_input_type(StateInput reads, const TypePtr& input) {
  const TypePtr type = plain_type(input);
  const bool takes_any_order = reads == StateInput::ordered;
  if (takes_any_order && (is_text(*type) || is_bytes(*type))) return type;
  const TypePtr wide = widened_type(type);
  return arrow::is_numeric((takes_any_order ? wide : type)->id()) ? wide : arrow::null();
}

template <class Rule>
std::unique_ptr<AggregateStates> states_with(Rule rule, const StatesRequest& request) {
  return std::make_unique<StatesOf<Rule>>(rule, request.result, request.partition_bits);
}

/// Returns states with the rule that `rule_for` makes, given a number of the input's type.
std::unique_ptr<AggregateStates> number_states(const StatesRequest& request, auto rule_for) {
  if (request.input->id() == arrow::Type::DOUBLE) return states_with(rule_for(double{}), request);
  if (request.input->id() == arrow::Type::UINT64) return states_with(rule_for(uint64_t{}), request);
  return states_with(rule_for(int64_t{}), request);
}

std::unique_ptr<AggregateStates> counted_sum_states(const StatesRequest& request, bool divides) {
  const auto without_values = request.style == AggregateStyle::item ? std::optional(0.0) : std::nullopt;
  return number_states(request, [&]<class T>(T) { return CountedSumRule<T>{divides, without_values}; });
}

template <bool Largest>
std::unique_ptr<AggregateStates> extreme_states(const StatesRequest& request) {
  if (is_text(*request.input) || is_bytes(*request.input)) return states_with(TextExtremeRule<Largest>{}, request);
  return number_states(request, []<class T>(T) { return ExtremeRule<T, Largest>{}; });
}

}  // namespace

std::unique_ptr<AggregateStates> count_states(const StatesRequest& request) {
  return states_with(CountRule{}, request);
}

std::unique_ptr<AggregateStates> sum_states(const StatesRequest& request) {
  if (request.style == AggregateStyle::expression) return counted_sum_states(request, false);
  return number_states(request, []<class T>(T) { return SumRule<T>{}; });
}

std::unique_ptr<AggregateStates> average_states(const StatesRequest& request) {
  return counted_sum_states(request, true);
}
std::unique_ptr<AggregateStates> minimum_states(const StatesRequest& request) { return extreme_states<false>(request); }
std::unique_ptr<AggregateStates> maximum_states(const StatesRequest& request) { return extreme_states<true>(request); }

ArrayPtr state_input(const Aggregate& aggregate, const ArrayPtr& column) {
  const StateInput reads = definition_of(aggregate.kind).reads;
  if (reads == StateInput::rows) return nullptr;
  const ArrayPtr values = with_plain_nulls(column);
  if (reads == StateInput::validity) {
    if (values->null_count() == 0) return nullptr;
    const BufferPtr& validity = values->null_bitmap();
    return std::make_shared<arrow::BooleanArray>(values->length(), validity, validity, values->null_count(),
                                                 values->offset());
  }
  if (state_input_type(reads, values->type())->id() != arrow::Type::NA) return widened(values);
  return make_null_array(arrow::int64(), values->length());
}

std::unique_ptr<AggregateStates> make_states(const Aggregate& aggregate, const TypePtr& input, int partition_bits) {
  const AggregateDefinition& definition = definition_of(aggregate.kind);
  const TypePtr read_as = input ? state_input_type(definition.reads, input) : nullptr;
  return definition.make_states({aggregate.style, read_as, aggregate_type(aggregate, input), partition_bits});
}

}  // namespace quorvane
